#pragma once

// What a printer understands, by the command set of its device ID.

namespace vireo {

bool is_pdl_postscript(int port = 0);
bool is_pdl_pcl(int port = 0);
bool is_pdl_pclxl(int port = 0);
bool is_pdl_qv_gl(int port = 0);
bool is_binary_ps(int port = 0); // takes PostScript with bytes of all values
bool is_tbcp(int port = 0);      // the same with control characters quoted

} // namespace vireo
