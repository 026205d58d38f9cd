#pragma once

// The settings of the IPv4 configuration as one table: what each key holds, its default and its range. The
// objects behind the keys live here; the data store only keeps what is persistent.

#include "datastore/key.h"
#include "datastore/tm.h"

#include <string_view>

namespace vireo {

enum eTcpDataTypes : uint8_t {
    tcp_unsigned = 1, // with a range, as are the next
    tcp_signed = 2,
    tcp_text = 5,
    tcp_address = 7,
    tcp_flag = 9,
    tcp_record = 10,
    tcp_bytes = 11
};

// One row of the table.
struct TcpMgrMetaParam {
    Key key;
    eTcpDataTypes type;
    int64_t initial = 0, minimum = 0, maximum = 0;
    int instances = 1; // 0: one for each port of the printer
    int max_length = 4;
    std::string_view initial_bytes = {}; // of records; the rest is zeros

    bool validLength(int length) const;
    bool validValue(const void* value, int length) const; // the range, and the key's own rule
    int instanceCount() const;
};

const TcpMgrMetaParam* tcpMgrFindMetaParam(Key key); // null for another key
const TcpMgrMetaParam* tcpMgrMetaParams(int* count);

// The key's initial value; its length, or 0x90000005 for another key, 0x900C0000 when the buffer is too small.
int tcpMgrGetInitDataObjValue(Key key, void* buffer, int size);

uint32_t storedAddress(Key key); // what is in force, 0 when it cannot be read

// What a 0 in the precedence table's place stands for.
uint32_t builtInPrecedence(int index);

// Creates the keys; needs the printer's port count. Start-up only.
int TcpMgrParamInit();

// Registers the keys with the sessions: staging and reading go through the rules of the IPv4 manager.
void tcpTransMgrRegDataObjects();

// The counters and addresses that the print services and the manager show. Start-up only.
int tcpStat_init();

} // namespace vireo
