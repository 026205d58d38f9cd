#pragma once

// The card tells the NetWare network every minute that it is there, and answers who asks for it.

namespace vireo {

int sapNovInit(); // 0 or -1
int sapNovActv();

} // namespace vireo
