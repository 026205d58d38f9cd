#pragma once

// How NetWare stations find servers: they ask everybody on the network (SAP), and servers answer.

#include "datastore/waiter.h"
#include "printsvc/netware/file_server.h"

#include <optional>
#include <string>
#include <vector>

namespace vireo {

inline constexpr uint16_t sap_socket = 0x0452;
enum SapPacket : uint16_t {
    sap_general_query = 1,
    sap_general_answer = 2,
    sap_nearest_query = 3,
    sap_nearest_answer = 4
};
inline constexpr int sap_entry_size = 64, sap_name_size = 48;
inline constexpr uint16_t sap_directory_tree = 0x0278; // a type beside those of NetwareObject
inline constexpr uint16_t sap_out_of_reach = 16;       // hops

struct SapEntry {
    uint16_t type;
    std::string name;
    sockaddr_nw address;
    uint16_t hops;
};
std::vector<SapEntry> sapEntries(std::string_view packet, uint8_t frame_type); // those in reach, if it has any

int sapOpen(uint16_t number = 0); // a socket that may send to everybody, or -1
// On each network whose number is known.
void sapQuery(int descriptor, SapPacket query, uint16_t server_type);

// Finds file servers by name, by asking everybody, and by asking whoever answers; or a server of a directory tree. Several names are
// looked for together, for some minutes at most.
class ServerSearch {
public:
    explicit ServerSearch(FileServer::Wait wait, uint16_t type = object_file_server)
        : wait_(std::move(wait)), type_(type) {}
    ~ServerSearch() { stop(); }

    void start(std::vector<std::string> names);
    void stop();
    bool isRunning() const { return descriptor_ >= 0; }

    void addTo(Waiter& waiter) const;
    struct Found {
        std::string name;
        sockaddr_nw address;
    };
    std::vector<Found> serve(const Waiter& waiter);

    static std::string nameOfTree(std::string_view tree); // as its servers announce it

private:
    void ask();
    void askForOthers(const SapEntry& server, std::vector<Found>& found);

    FileServer::Wait wait_;
    const uint16_t type_;
    std::vector<std::string> names_;
    int descriptor_ = -1;
    size_t phase_ = 0;
    uint64_t next_at_ = 0;
};

} // namespace vireo
