#pragma once

// What a directory tree knows of the card's printers: their queues, and whom to tell of their troubles.

#include "printsvc/netware/notices.h"
#include "printsvc/netware/tree.h"

namespace vireo {

struct TreeQueue {
    Tree::Server server; // licensed
    uint32_t number;     // for requests to that server
};

struct TreePrinters {
    std::vector<TreeQueue> queues;
    struct Reader : NoticeReader {
        TreeName tree_name;
    };
    std::vector<Reader> readers;
    NetwareStatus status = netware_logged_in; // or what was missing last: it may come later
};
TreePrinters findPrinters(Tree& tree, const Tree::Server& asked);

// To the screens where a user, or the members of a group, are logged in. Objects of other kinds have none.
void tellInTree(Tree& tree, const Tree::Server& asked, const TreeName& name, std::string_view text);
void tellOwnerInTree(Tree& tree, const Tree::Server& asked, const QueueJob& job, std::string_view text);

} // namespace vireo
