#pragma once

// The menus of telnet: sections of settings to look at, and to edit in place.

#include "line/telnet_shell.h"

#include <string>
#include <vector>

namespace vireo {

enum MenuResult : int { // besides the values of ReaderResult
    menu_stays = 0,
    menu_to_commands = 2,
    menu_ends = 4 // the whole session
};

class TcpTelnetMenu {
public:
    explicit TcpTelnetMenu(TcpTelnet& shell) : shell_(shell), terminal_(shell.terminal_) {}

    int RunMainMenu();

private:
    int RunTcpMenu(qvLoamEMenuNum);
    int RunSnmpMenu(qvLoamEMenuNum);
    int RunMenu(qvLoamEMenuNum section);
    int RunDiagnosticsMenu(qvLoamEMenuNum section);
    int exitMenu(); // `menu_ends`, or menu_stays when saving failed

    void DisplayHeader();
    void DisplaySubHeader(qvLoamEMenuNum section);
    void show(qvLoamEMenuNum section);
    int edit(qvLoamEMenuNum section); // a ReaderResult
    int editValue(const qvLoamOpt& row);
    int editList(const qvLoamOpt& row);
    void runTyped(const std::string& line);
    int choose(const std::string& entries, int lines, std::string* choice);

    TcpTelnet& shell_;
    Terminal& terminal_;
};

} // namespace vireo
