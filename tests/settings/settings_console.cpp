// What the program knows of its settings, at the console:
//
//     listSettings             0x8801102b number 0 3600 idle-timeout .1.3.6.1.4.1.32473.2.4.3.5.10.0 12/56
//     addToFile ipp:0          a piece of a fleet's file, for a line here is short
//     applyFile                what DHCP does with it; prints what is wrong
//     settle                   returns when the services have come to rest
//     ask "dmPrint 0x8801102b"  any routine of the console; what it prints comes in one piece, between <answer> and </answer>.
//                              Other tasks print there, too. An apostrophe stands for a quotation mark.
//
// The list has the key, what its values are, the least and the greatest (of texts: how short and how long), and the names of the
// setting on telnet, over SNMP and in the printer's menu, page by page: "-" where it has none there, and where its object has a
// routine. Those without any name are left out. Lists and structures are a "table".

#include "datastore/setting_facts.h"
#include "datastore/tm.h"
#include "frontpanel/menu.h"
#include "line/keywords.h"
#include "line/parameter_file.h"
#include "platform/debug_console.h"
#include "platform/device.h"
#include "platform/symbols.h"
#include "platform/task_record.h"
#include "snmp/mib2.h"
#include "snmp/private_mib.h"
#include "snmp/trap_destinations.h"

#include <algorithm>
#include <string>

namespace vireo {
namespace {

constexpr char none[] = "-";

std::string keywordOf(Key key) {
    const auto names = [key](const qvLoamOpt& row) {
        return row.command == line_setting && row.key == key && !row.value && row.has(by_telnet) &&
               !row.has(read_only) && qvUtilTcpPackageKeyCheck(row);
    };
    const auto row = std::ranges::find_if(loam_command_line_table, names);
    return row == loam_command_line_table.end() ? none : std::string(row->keyword());
}

// Of several objects one that shows the value as it is.
std::string objectOf(Key key) {
    std::string name = none;
    for (const ObjectMib* mib :
         {&system_mib, &private_mib, &snmp_group_mib, &trap_destinations_mib, &inet_traps_mib})
        for (const MibObject& object : mib->objects)
            if (object.value.key == key && object.access == access_both && !object.value.rows &&
                (name == none || !object.value.read))
                name = std::string(".") + mib->root + "." + object.arcs + ".0";
    return name;
}

std::string menuPathOf(Key key, const MenuPage& page) {
    for (const MenuElement& element : page.elements()) {
        const std::string handle = std::to_string(element.handle());
        if (!element.page() && element.row().key == key) return handle;
        const std::string below = element.page() ? menuPathOf(key, *element.page()) : none;
        if (below != none) return handle + '/' + below;
    }
    return none;
}

std::string menuPathOf(Key key) {
    uint32_t last_handle = 4; // the root's
    return menuPathOf(key, MenuPage(full_menu, &last_handle));
}

bool takes(const SettingFacts& facts, uint32_t word) {
    return isAcceptable(facts, {facts.key, &word, sizeof word});
}

// Some rules are narrower than the range, but none by more than these.
std::pair<int64_t, int64_t> rangeOf(const SettingFacts& facts) {
    constexpr int64_t usual = 0xFFFF;
    int64_t least = std::max<int64_t>(facts.least, 0), most = facts.key.is_switch ? 1 : facts.most;
    if (!takes(facts, static_cast<uint32_t>(most))) most = std::min(most, usual);
    while (least < most && !takes(facts, static_cast<uint32_t>(least)))
        ++least;
    while (most > least && !takes(facts, static_cast<uint32_t>(most)))
        --most;
    return {least, most};
}

void list(const SettingFacts& facts, const char* kind, int64_t least, int64_t most) {
    const std::string keyword = keywordOf(facts.key), object = objectOf(facts.key), row = menuPathOf(facts.key);
    if (keyword != none || object != none || row != none)
        printf("0x%08x %s %lld %lld %s %s %s\n", facts.key.key, kind, static_cast<long long>(least),
               static_cast<long long>(most), keyword.c_str(), object.c_str(), row.c_str());
}

void listSettings() {
    for (const SettingFacts* facts : allSettings()) {
        if (dmNumObjects(facts->key) > 1 || isType(type_struct, facts->key)) {
            list(*facts, "table", 0, 1);
        } else if (isType(type_ip_address, facts->key)) {
            list(*facts, "address", 0, UINT32_MAX);
        } else if (isWord(facts->key)) {
            const auto [least, most] = rangeOf(*facts);
            list(*facts, "number", least, most);
        } else if (isType(type_string, facts->key)) {
            list(*facts, "text", 0, facts->size - 1);
        } else if (isType(type_unicode, facts->key)) {
            list(*facts, "text", 0, facts->size);
        }
    }
}

// ------------------------------------------------------------------------------------------------------ a fleet's file

std::string file;

void addToFile(const char* piece) {
    file += piece;
}

void applyFile() {
    int detail = 0;
    LineSession line{.mode = mode_parameter_file};
    while (!(line.session = tmOpenSession(source_tftp | session_read_write, &detail)))
        taskDelay(1); // somebody else configures
    applyParameterFile(std::exchange(file, "") + "\n", line,
                       [](const FileProblem& problem) { printf("%s\n", problem.text.c_str()); });
    if (commitLines(line) < 0) printf("None is used\n");
}

// All others run before the console does. Some wait a little for the network in between.
void settle() {
    constexpr int seconds = 5;
    taskDelay(ticksOf(seconds));
}

// ------------------------------------------------------------------------------------------------------------- answers

std::string answer;
int collector = -1; // the descriptor that adds to it

int addToAnswer(const void* text, int length) {
    answer.append(static_cast<const char*>(text), static_cast<size_t>(length));
    return length;
}

void ask(const char* line) {
    constexpr char name[] = "/dev/answer";
    if (collector < 0 && GenericIfaceDeviceInit(name, nullptr, addToAnswer, nullptr) == 0)
        collector = open(name, open_write_only);
    std::string command = line;
    std::ranges::replace(command, '\'', '"');
    int& output = currentTask().standard[stdout_number];
    const int console = std::exchange(output, collector);
    consoleCommand(command.data());
    output = console;
    printf("<answer>%s</answer>\n", std::exchange(answer, "").c_str());
}

const ConsoleRoutine offers[] = {{"listSettings", listSettings},
                                 {"addToFile", addToFile},
                                 {"applyFile", applyFile},
                                 {"settle", settle},
                                 {"ask", ask}};

} // namespace
} // namespace vireo
