# vireo_pages(TARGET FOLDER): compiles a folder of web pages (tools/mkarchive/README.md) into a library that exists
# already. The archive's header has the folder's name: pages in web/pages/main are `#include "web/pages/main.h"`.
function(vireo_pages target folder)
    get_filename_component(folder ${folder} ABSOLUTE)
    file(RELATIVE_PATH name ${CMAKE_SOURCE_DIR} ${folder})
    set(out ${CMAKE_BINARY_DIR}/generated/${name})
    get_filename_component(out_folder ${out} DIRECTORY)
    file(MAKE_DIRECTORY ${out_folder})
    file(GLOB_RECURSE pages CONFIGURE_DEPENDS ${folder}/*)
    add_custom_command(
        OUTPUT ${out}.cpp ${out}.h
        COMMAND mkarchive ${folder} ${out}
        DEPENDS mkarchive ${pages}
        COMMENT "Compiling the pages of ${name}"
        VERBATIM)
    target_sources(${target} PRIVATE ${out}.cpp ${out}.h)
    target_include_directories(${target} PUBLIC ${CMAKE_BINARY_DIR}/generated)
    target_link_libraries(${target} PUBLIC http_kit)
endfunction()
