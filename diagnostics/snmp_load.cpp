// Walks through the printer's management objects.

#include "diagnostics/embedded_tests.h"
#include "printerlink/pml_access.h"

#include <cerrno>

namespace vireo {

namespace {

class SnmpTest final : public LoadJob {
public:
    SnmpTest() : LoadJob("tSNMPJobTask") {}

    std::vector<std::string> statistics() const override {
        return {"SNMP TEST:", countLine("Number of GET-NEXT requests issued", requests_),
                countLine("Number of GET-NEXT requests failed", failures_),
                countLine("Number of GET-NEXT requests retried", retries_)};
    }

private:
    void run() override {
        constexpr int most_retries = 4;
        constexpr uint32_t last_branch = 3, patience = 2'000'000;
        requests_ = failures_ = retries_ = 0;
        taskDelay(2 * sysClkRateGet());
        uint32_t branch = 1, object[most_pml_components] = {branch}, count = 1;
        for (int silences = 0; !stopping();) {
            randomDelay(25, 75);
            uint8_t type, value[1500];
            ++requests_;
            const bool answered = pmlAccessNext(object, &count, &type, value, sizeof value, patience) != -1;
            const bool silent = !answered && errno == cPmlObjTimeout,
                       ends = !answered && errno == cPmlObjNotFound;
            silences = silent ? silences + 1 : 0;
            if (silent && silences <= most_retries) {
                ++retries_;
            } else if (silent || ends) {
                failures_ += silent;
                silences = 0;
                object[0] = branch = branch % last_branch + 1;
                count = 1;
            }
        }
    }

    int requests_ = 0, failures_ = 0, retries_ = 0;
};

} // namespace

std::unique_ptr<LoadJob> snmpTest() {
    return std::make_unique<SnmpTest>();
}

} // namespace vireo
