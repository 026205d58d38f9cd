#pragma once

// When and how this image was built, as texts. Empty where there is nothing to say.

namespace vireo {

const char* get_build_cpu();
const char* get_build_view();
const char* get_build_date(); // MM/DD/YYYY
const char* get_build_time(); // HH:MM:SS
const char* get_build_options();
const char* get_build_comment();

} // namespace vireo
