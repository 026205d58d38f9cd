#pragma once

// What the kit knows besides its connections: everything that was registered.

#include "kits/http/context.h"

#include <list>
#include <map>
#include <vector>

namespace http {

struct Secondary {
    void* application;
    bool open = false;
    EwsContext* current = nullptr;
    std::deque<EwsContext*> waiting;

    // The reply that comes in for `current`.
    std::string head_text;
    ReplyHead head;
    BodyReader body;
    bool in_body = false;
    bool stopped = false;  // reading from the server is flow-controlled
    bool full = false;     // the server takes no more of the request for now
    bool unwanted = false; // it has sent what makes its connection useless
};

struct Kit {
    Hooks hooks;

    struct HookEntry {
        int handle, position;
        UrlHook hook;
    };
    std::vector<HookEntry> url_hooks; // in the order in which they run
    std::map<int, FileSystem> file_systems;
    std::map<std::string, bool, std::less<>> realms; // whether they are protected
    std::map<int, Secondary> secondaries;
    int last_handle = 0;

    struct InstalledArchive {
        const __INTERNALARCHIVE* archive;
        std::unordered_map<std::string_view, Document> documents;
    };
    std::list<InstalledArchive> archives;

    std::vector<std::unique_ptr<EwsConnection>> connections;

    struct Resume {
        EwsContext* context;
        int error;
    };
    std::vector<Resume> resumed; // guarded by ewaTaskLock

    // The document of a path, links followed, or null.
    const Document* find(std::string_view path) const;
    bool isProtected(const char* realm) const;
};

// The one kit of the program, from ewsInit to ewsEnd.
Kit& kit();

// secondary.cpp, for requests that belong to a secondary server.
bool forwardRequest(EwsContext& context); // a step of the machine, until the reply begins
void tendRelay(EwsContext& context);      // before more of the reply is sent to the client
void leaveSecondary(EwsContext& context); // the request needs the server no more
void closeSecondary(Secondary& server);
void closeUnwantedSecondaries();

} // namespace http
