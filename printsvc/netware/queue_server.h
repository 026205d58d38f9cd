#pragma once

// The card fetches print jobs from the queues of file servers. It logs in to each server of its list as a print server, finds the
// queues that it may serve, and asks them for jobs every few seconds.

#include "settings/setting.h"

#include <cstdint>

namespace vireo {

enum FileServerType : uint8_t { no_server = 0, bindery_server = 1, tree_server = 2 };

// How the file servers are, for management: the overall status first, then those that there are.
struct FileServerStatus {
    uint32_t nds_completion;
    uint32_t status; // NetwareStatus
    FileServerType type;
    uint8_t completion, connection_status;
    char name[49];
};
struct FileServerStatuses {
    uint32_t overall;
    FileServerStatus servers[16];
};
static_assert(sizeof(FileServerStatuses) == 964);
inline constexpr Setting<FileServerStatuses> key_file_server_statuses{0x10031001};

int qsInit(); // 0 or -1
int qsRun();

} // namespace vireo
