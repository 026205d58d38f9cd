# vireo_pages(TARGET FOLDER): compiles a folder of web pages (tools/mkarchive/README.md) into a library that exists
# already. Its code, and that of libraries which use it, can include the archive's header: FOLDER's name with ".h".
function(vireo_pages target folder)
    get_filename_component(folder ${folder} ABSOLUTE)
    get_filename_component(name ${folder} NAME)
    file(GLOB_RECURSE pages CONFIGURE_DEPENDS ${folder}/*)
    set(out ${CMAKE_CURRENT_BINARY_DIR}/pages/${name})
    file(MAKE_DIRECTORY ${CMAKE_CURRENT_BINARY_DIR}/pages)
    add_custom_command(
        OUTPUT ${out}.cpp ${out}.h
        COMMAND mkarchive ${folder} ${out}
        DEPENDS mkarchive ${pages}
        COMMENT "Compiling the pages of ${name}"
        VERBATIM)
    target_sources(${target} PRIVATE ${out}.cpp ${out}.h)
    target_include_directories(${target} PUBLIC ${CMAKE_CURRENT_BINARY_DIR}/pages)
    target_link_libraries(${target} PUBLIC http_kit)
endfunction()
