#include "datastore/log/log_modules.h"

#include "datastore/log/self_tests.h"
#include "platform/bounded_text.h"
#include "platform/errors.h"

#include <vector>

namespace vireo {

namespace {

constexpr LogCode report_registered = 0x15010740;
constexpr uint32_t own_module = 4;

struct Module {
    uint32_t id;
    char name[40];
};

std::vector<Module>& modules() {
    static std::vector<Module> modules{{own_module, "Logging Mgr"}};
    return modules;
}

void add(uint32_t id, const char* name, size_t longest_name) {
    Module module{id, ""};
    BoundedText(module.name, longest_name + 1).add(name);
    modules().push_back(module);
}

} // namespace

int lmcRegister(uint32_t id, const char* name, ModuleTest, uint32_t) {
    if (id != 0 && nameOfLogModule(id)) {
        lmcLog(log_error, report_registered, nullptr, report_registered & 0xFFFF, own_module, 0,
               cause_bad_argument, "module 0x%x is registered already, not again as \"%s\"", id, name);
        return fail(error_module_registered);
    }
    constexpr size_t longest_name = 18;
    add(id, name, longest_name);
    return 0;
}

const char* nameOfLogModule(uint32_t id) {
    for (const Module& module : modules())
        if (module.id == id && id != 0) return module.name;
    return nullptr;
}

void qvLogModuleRegister(uint32_t* id, const char* name, ModuleTest self_test) {
    constexpr int most_modules = 40, in_first_range = 28;
    constexpr uint32_t first_range = 0xC0000000, second_range = 0xE0000000;
    static int registered = 0;
    if (registered == most_modules) return;
    *id = registered < in_first_range ? first_range + (1u << registered)
                                      : second_range + (1u << (registered - in_first_range));
    ++registered;
    add(*id, name, sizeof Module::name - 1);
    moduleTestRegister(name, self_test);
}

} // namespace vireo
