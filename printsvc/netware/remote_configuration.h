#pragma once

// The records by which NetWare's tools read and write the card's settings. Each stands in the data store under a key of its own, and
// begins with the code of the request that carries it.

#include "settings/key.h"

namespace vireo {

enum ConfigurationRequest : uint8_t {
    write_unit_name = 0,
    read_unit = 1,
    write_unit = 2,
    read_unit_name = 7,
    configuration_level = 9,
    restart_ipx_request = 11,
    read_details = 12,
    write_details = 13,
    read_protocols = 14,
    write_protocols = 15,
    open_print_connection = 16,
    read_more_servers = 19,
    write_more_servers = 20
};

struct ConfigurationRecord {
    ConfigurationRequest request;
    Key key;
    int size;
    bool is_read, is_written; // both: written, and read again as the answer
};
const ConfigurationRecord* configurationRecord(int request); // null when there is none

int createConfigurationRecords(); // start-up only

} // namespace vireo
