#include "policy/stored_policy.h"

#include "policy/policy_tables.h"
#include "policy/predefined.h"
#include "policy/rows.h"

namespace vireo {

namespace {

constexpr uint32_t print_services = category_print | category_newer_print,
                   management_services = category_management | category_newer_management;

// ---------------------------------------------------------------------------------------------------------- services

class StoredServices {
public:
    void update();

private:
    void findTemplates();
    void bring(PmService& service);
    void addMissing();
    void add(int template_row, PmService service);
    void add(int template_row, const char* name, uint32_t role, uint32_t protocol, uint32_t low, uint32_t high,
             uint32_t origin, uint32_t categories);
    void registerAll();

    int peripheral_template_ = -1, print_template_ = -1;
    bool had_old_port_ = false, has_wins_client_ = false, has_wins_server_ = false, has_colour_ = false,
         has_web_print_ = false;
};

void StoredServices::findTemplates() {
    for (int row = 0; row < pm_service_template_rows; ++row) {
        PmServicePolicy stored;
        if (!readRow(0, key_service_templates, row, &stored)) continue;
        if (stored.word == category_peripheral) peripheral_template_ = row;
        if (stored.word == category_print || stored.word == category_newer_print) print_template_ = row;
    }
}

// What one service says today.
void StoredServices::bring(PmService& service) {
    constexpr uint32_t old_port = 4242, port = 4244, wins_port = 137, old_web_print = 5357, web_print = 5226;
    const PmPorts any{pm_any_port, 0, 0};
    if (service.origin == pm_of_printer && service.local.low == old_port) {
        service.local.low = port;
        had_old_port_ = true;
    }
    if (sameName(service.name, "WINS") && service.origin == pm_of_device) {
        service.categories |= category_peripheral;
        has_wins_client_ |= service.remote.kind == pm_single_port && service.remote.low == wins_port;
        has_wins_server_ |= service.local.kind == pm_single_port && service.local.low == wins_port;
    }
    service.categories |= pm_every_service;
    if (service.categories & category_print) service.categories |= category_newer_print;
    if (service.categories & category_management) service.categories |= category_newer_management;

    const bool has_ports = service.protocol == pm_tcp || service.protocol == pm_udp;
    if (!has_ports && service.local.kind != pm_single_port) service.local = service.remote = {};
    for (PmPorts* side : {&service.local, &service.remote})
        if (has_ports && side->kind == pm_no_port) *side = any;
    if (sameName(service.name, "mDNS")) std::strcpy(service.name, "Bonjour");
    if (sameName(service.name, "Web Services Print")) {
        has_web_print_ = true;
        if (service.remote.low == old_web_print) {
            service.role = pm_server;
            service.local = {pm_single_port, web_print, 0};
            service.remote = any;
        }
    }
    has_colour_ |= sameName(service.name, "Color and Paper Management");
}

void StoredServices::add(int template_row, PmService service) {
    PmServicePolicy stored;
    const int row = pmAddOneIpsecService(0, service);
    if (row < 0 || !readRow(0, key_service_templates, template_row, &stored)) return;
    if (pmAddServiceToTemplate(&stored, row) == 0) writeRow(0, key_service_templates, template_row, stored);
}

void StoredServices::add(int template_row, const char* name, uint32_t role, uint32_t protocol, uint32_t low,
                         uint32_t high, uint32_t origin, uint32_t categories) {
    PmService service;
    pmSetSimpleService(&service, name, role, low, high, protocol, origin, categories);
    service.status = pm_registered;
    add(template_row, service);
}

// Services that printer and device have got since.
void StoredServices::addMissing() {
    if (peripheral_template_ >= 0 && had_old_port_) {
        const int row = peripheral_template_;
        add(row, "WXS", pm_client, pm_tcp, 139, 139, pm_of_printer, pm_name_service);
        if (!has_wins_client_) add(row, "WINS", pm_client, pm_udp, 137, 137, pm_of_device, pm_name_service);
        if (!has_wins_server_) add(row, "WINS", pm_server, pm_udp, 137, 137, pm_of_device, pm_name_service);
    }
    if (peripheral_template_ >= 0 && !has_colour_) {
        const int row = peripheral_template_;
        add(row, "Color and Paper Management", pm_server, pm_tcp, 8085, 8086, pm_of_printer, pm_name_service);
        add(row, "QV Careline - QV Printer Utility", pm_server, pm_tcp, 8090, 8090, pm_of_printer,
            pm_name_service);
    }
    if (print_template_ >= 0 && !has_web_print_) {
        const PmPorts any{pm_any_port, 0, 0};
        for (const auto& [role, port] : {std::pair{pm_client, 5226u}, {pm_server, 3910u}}) {
            PmService service;
            pmSetService(&service, role, "Web Services Print", pm_tcp, any.kind, 0, 0, pm_single_port, port, 0,
                         pm_registered, pm_of_device, pm_print_service);
            add(print_template_, service);
        }
    }
}

void StoredServices::registerAll() {
    int registered = 0;
    for (int row = 0; row < pm_service_rows; ++row) {
        PmService service;
        if (readRow(0, key_ipsec_services, row, &service) && service.name[0])
            writeRow(0, key_registered_services, registered++, service);
    }
}

void StoredServices::update() {
    findTemplates();
    for (int row = 0; row < pm_service_rows; ++row) {
        PmService service;
        if (!readRow(0, key_ipsec_services, row, &service)) return;
        if (!service.name[0]) continue;
        bring(service);
        writeRow(0, key_ipsec_services, row, service);
    }
    addMissing();
    registerAll();
}

// --------------------------------------------------------------------------------------------------------- addresses

void updateAddresses() {
    constexpr char last_ipv6[] = "FFFF:FFFF:FFFF:FFFF:FFFF:FFFF:FFFF:FFFF";
    for (int row = 0; row < pm_address_template_rows; ++row) {
        PmIdPolicy stored;
        if (!readRow(0, key_address_templates, row, &stored)) return;
        for (PmIpId* id : {&stored.local, &stored.remote}) {
            if (stored.word == all_ipv6 && !std::strcmp(id->second, "128")) std::strcpy(id->second, last_ipv6);
            if (stored.word == other_ipv6 && !std::strcmp(id->first, "FE81::"))
                std::strcpy(id->first, "FEC0::");
        }
        writeRow(0, key_address_templates, row, stored);
    }
}

// ------------------------------------------------------------------------------------------------------------- rules

void updateRules() {
    bool has_default = false;
    for (int row = 0; row < pm_rule_rows; ++row) {
        PmRule rule;
        if (!readRow(0, key_policy_rules, row, &rule)) return;
        has_default |= rule.kind == 1 || rule.kind == 2;
        if (rule.action != pm_unused && rule.state == pm_free_state) {
            rule.state = pm_active;
            writeRow(0, key_policy_rules, row, rule);
        }
    }
    if (has_default) return;
    writeRow(0, key_policy_rules, 0, defaultRule(1));
    writeRow(0, key_policy_rules, 1, defaultRule(2));
}

} // namespace

void updateStoredPolicy() {
    StoredServices().update();
    updateAddresses();
    updateRules();
}

} // namespace vireo
