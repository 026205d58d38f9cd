// What clients may send to the data service: requests, and the tickets within them. The first byte chooses.

#include "webservices/data/device_data.h"
#include "webservices/data/operations.h"

#include "board/kernel/kernel.h"
#include "datastore/dm.h"
#include "datastore/nm.h"
#include "platform/alarm.h"
#include "policy/policy.h"
#include "settings/names.h"
#include "tests/support/end_of_tests.h"
#include "tests/support/network/wire_port.h"
#include "web/xml.h"

#include <cstdlib>

using namespace vireo;

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    kernel::start({.clock = kernel::Clock::jumping});
    startPlatform();
    endAsTestsDo();
    tmInit();
    nmInit();
    dmInit(1, dm_mode_no_writer);
    TransactionManagerInit();
    dmKeepString(key_admin_password, "", 17);
    if (!pmCreateDmKeys()) std::abort();
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    const std::string_view text(reinterpret_cast<const char*>(data) + 1, size - 1);
    std::string answer;
    if (data[0] % 2 == 0) {
        ServiceSessions sessions;
        sessions.addPlace();
        answer = answerDataRequest(text, sessions);
    } else {
        const IntentResult result = changeDeviceData(role_default, text);
        if (!result.is_processed) return 0;
        answer = result.text;
    }
    if (!readXml(answer, {})) std::abort(); // whatever stood in the question
    return 0;
}
