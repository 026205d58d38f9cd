#include "printsvc/netware/tree_printers.h"

#include "platform/bytes.h"

namespace vireo {

namespace {

constexpr size_t most_queues = 64, most_readers = 32;

// Everything here is missing now and then. The rest is served all the same.
class Search {
public:
    Search(Tree& tree, Tree::Server asked) : tree_(tree), asked_(std::move(asked)) {}
    TreePrinters result();

private:
    void lookAt(const TreeName& printer);
    void attachTo(const TreeName& queue);
    void missed(NetwareStatus what) { found_.status = what; }

    Tree& tree_;
    const Tree::Server asked_;
    TreePrinters found_;
};

TreePrinters Search::result() {
    const auto printers = namesIn(asked_->attribute(asked_->ownEntry(), "Printer"));
    if (printers.empty()) missed(netware_no_printers);
    for (const WeighedName& printer : printers)
        if (asked_->isConnected()) lookAt(printer.name);
    return std::move(found_);
}

void Search::lookAt(const TreeName& printer) {
    const auto place = tree_.find(printer, asked_);
    if (!place) return missed(netware_printer_not_found);
    for (const WeighedName& reader : namesIn(place->server->attribute(place->number, "Notify"))) {
        if (found_.readers.size() == most_readers) break;
        const bool is_printer = reader.name == printer; // stands for whose job it is
        found_.readers.push_back({{.name = textOf(reader.name),
                                   .kind = is_printer ? NoticeReader::job_owner : NoticeReader::user,
                                   .first_seconds = reader.level & 0xFFFF,
                                   .next_seconds = reader.interval & 0xFFFF},
                                  reader.name});
    }
    const auto queues = namesIn(place->server->attribute(place->number, "Queue"));
    if (queues.empty()) missed(netware_printer_has_no_queue);
    for (const WeighedName& queue : queues)
        if (found_.queues.size() < most_queues) attachTo(queue.name);
}

// A queue's jobs lie on one server, wherever the tree keeps what it knows of the queue.
void Search::attachTo(const TreeName& queue) {
    const auto place = tree_.find(queue, asked_);
    const auto hosts =
        place ? namesIn(place->server->attribute(place->number, "Host Server")) : std::vector<WeighedName>();
    if (hosts.empty()) return missed(netware_name_not_found);
    const Tree::Server host = tree_.connectTo(hosts[0].name, place->server);
    if (!host) return missed(tree_.status());
    if (!host->license()) return missed(netware_not_licensed);
    const auto there = host->resolve(queue, find_here);
    if (!there || there->elsewhere) return missed(netware_name_not_found);
    const uint32_t number = DirectoryServer::objectOf(there->number);
    const bool is_attached = attachToQueue(*host, number);
    if (!is_attached || host->completion() != 0) missed(netware_no_queue); // or only halted
    if (is_attached) found_.queues.push_back({host, number});
}

} // namespace

TreePrinters findPrinters(Tree& tree, const Tree::Server& asked) {
    return Search(tree, asked).result();
}

// --------------------------------------------------------------------------------------------------------------- messages

static void tellUser(Tree& tree, const Tree::Place& user, const TreeName& name, std::string_view text) {
    constexpr uint8_t bindery = 23, connections_of = 0x1F;
    constexpr size_t count_at = 8, connections_at = 10;
    const auto servers = namesIn(user.server->attribute(user.number, "Message Server"));
    const Tree::Server server = servers.empty() ? nullptr : tree.connectTo(servers[0].name, user.server);
    if (!server || !server->license()) return;
    const auto there = server->resolve(name, find_here);
    const auto list =
        there && !there->elsewhere
            ? server->ask(bindery, connections_of,
                          RequestBytes().number(DirectoryServer::objectOf(there->number)).number(0))
            : std::nullopt;
    std::vector<uint32_t> stations;
    if (list && server->completion() == 0)
        for (size_t i = 0; i < swap16(list->word(count_at)) && connections_at + i * 4 + 4 <= list->size(); ++i)
            stations.push_back(list->number(connections_at + i * 4));
    server->sendMessage(stations, text);
    server->unlicense();
}

void tellInTree(Tree& tree, const Tree::Server& asked, const TreeName& name, std::string_view text) {
    const auto kindOf = [](const Tree::Place& place) {
        const auto entry = place.server->entry(place.number);
        return entry ? entry->kind : TreeName();
    };
    const auto place = tree.find(name, asked);
    const TreeName kind = place ? kindOf(*place) : TreeName();
    if (kind == u"User") tellUser(tree, *place, name, text);
    if (kind != u"Group") return;
    for (const WeighedName& member : namesIn(place->server->attribute(place->number, "Member"))) {
        const auto user = tree.find(member.name, asked);
        if (user && kindOf(*user) == u"User") tellUser(tree, *user, member.name, text);
    }
}

void tellOwnerInTree(Tree& tree, const Tree::Server& asked, const QueueJob& job, std::string_view text) {
    const auto owner = asked->entry(DirectoryServer::objectOf(job.owner));
    if (owner) tellInTree(tree, asked, owner->name, text);
}

} // namespace vireo
