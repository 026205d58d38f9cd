// The keys of the policy, and what earlier firmware stored in them.

#include "policy/high_level.h"
#include "policy/policy.h"
#include "policy/policy_tables.h"
#include "policy/predefined.h"
#include "policy/rows.h"
#include "policy/stored_policy.h"
#include "policy/validators.h"

#include "datastore/setting_facts.h"
#include "net/system_manager.h"

namespace vireo {

template<class Record>
static bool createTable(Key key, int rows, const Record& free_row, DmValidateFunction validate) {
    return dmKeepStruct(key, &free_row, sizeof free_row, validate, rows) >= 0;
}

static bool createHighLevelTables() {
    return createTable(key_high_service_templates, pm_service_template_rows, freeServiceTemplate(),
                       validatePmServicePolicy) &&
           createTable(key_high_services, pm_service_rows, pmGetDefaultService(), validatePmService) &&
           createTable(key_high_address_templates, pm_high_rows, freeAddressTemplate(), validatePmIdPolicy) &&
           createTable(key_high_rules, pm_high_rows, free_rule, validatePmRule);
}

constexpr SettingFacts settings[] = {
    {.key = key_fail_safe},       {.key = key_policy_state},  {.key = key_policy_restarts},
    {.key = key_policy_modified}, {.key = key_policy_failed}, {.key = key_policy_log_code, .most = 3},
};

bool pmCreateDmKeys() {
    constexpr uint32_t on = 1;
    static uint32_t offered = category_print | category_management | category_peripheral;
    constexpr SysMgrCommand no_command{.command = 0, .reason = 3, .flags = 0, .session = 0};
    const bool created =
        dmCreateUint32(key_offered_categories, dmGetDefault, nullptr, nullptr, offered, &offered) >= 0 &&
        keepSettings(settings) == 0 && createTable(key_pass_through, pass_through_rows, on, validatePmBool) &&
        createTable(key_service_templates, pm_service_template_rows, freeServiceTemplate(),
                    validatePmServicePolicy) &&
        createTable(key_ipsec_services, pm_service_rows, pmGetDefaultService(), validatePmService) &&
        createTable(key_registered_services, pm_registered_rows, pmGetDefaultService(), validatePmService) &&
        createTable(key_address_templates, pm_address_template_rows, freeAddressTemplate(),
                    validatePmIdPolicy) &&
        createTable(key_policy_rules, pm_rule_rows, free_rule, validatePmRule) && createHighLevelTables() &&
        createTable(key_policy_command, 1, no_command, nullptr);
    if (!created) return false;
    updateStoredPolicy();
    createHighLevelServices();
    if (!pmUpdateHiLvlRules(0)) return false;
    pmUpdateServiceStatus();
    return true;
}

} // namespace vireo
