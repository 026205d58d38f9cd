#pragma once

// The policy manager: it checks a policy before it is committed, and puts a committed one into force. It takes its turn when the
// system manager stops, changes and starts the network's configuration managers.
//
// For what front ends call see policy/policy_tables.h, for what services call policy/services.h.

#include "datastore/tm.h"

namespace vireo {

struct Semaphore;

// Start-up only, in this order, after the system manager's and the sessions'.
int pmInitVireo();                   // keys and registrations: 0, or -1
int pmActvVireo();                   // the task
extern Semaphore* pmIpsecStartupSem; // given once, when the stored policy is in force or could not be read

// All of it: the firewall, the manager, and waiting until no packet can pass that the stored policy forbids. 0, or -1.
int startPolicy();

// Registers the services of the ground floor, which is up before the policy. 0, or -1 when one found no place.
int registerBuiltInServices();

// ------------------------------------------------------------------------------------------- for the room itself

bool pmCreateDmKeys();
int pmPreCommitPolicy(TmSession session, int* reason); // a commit check: negative refuses, with `errno`
bool ztFirewallReconfig(); // the committed policy into the firewall. False when it cannot be read; then nothing changes
int pmUpdateWithXipInfo(); // when the versions of printer or device changed: 0, or -1

} // namespace vireo
