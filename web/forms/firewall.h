#pragma once

// The firewall's pages: its rules, and the wizard that makes new ones out of templates for addresses and for services.

#include "web/named_values.h"

#include <string>

namespace vireo {

// /ipsec_main.htm and /ipsec_delete.htm. Rows of a {{repeat}} ask for the rule that they show.
// The main page's frame; it reloads while rules come into force.
const char* firewallPage(http::EwsContext* context);
int firewallRules();
std::string ruleAddresses(http::EwsContext* context);
std::string ruleServices(http::EwsContext* context);
bool ruleAllows(http::EwsContext* context);

// ------------------------------------------------------------------------------------------------------- the wizard

bool canModifyTemplate(); // the one that is viewed: predefined ones stay as they are
NamedValues addressDetails(http::EwsContext* context);
NamedValues serviceDetails(http::EwsContext* context); // each service of the template that is viewed
std::string templateToDelete(http::EwsContext* context);

NamedValues chosenServices(http::EwsContext* context); // for the template that is being made

// Rows of the page that chooses them: people's own services first, then the device's
int ownServices();
int deviceServices();
std::string ownServiceName(http::EwsContext* context);
std::string deviceServiceName(http::EwsContext* context);

bool hasPendingRule(http::EwsContext* context); // {{each}}
std::string pendingAddresses(http::EwsContext* context);
std::string pendingServices(http::EwsContext* context);
bool pendingAllows(http::EwsContext* context);

} // namespace vireo
