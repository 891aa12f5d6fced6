# Builds the files below resources/ into a target: resources/TYPE/NAME is found at run time by its
# type and name (src/platform/resources.h).

function(lumidrax_embed_resources target)
    file(GLOB files CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/resources/*/*)
    set(data "")
    set(table "")
    set(number 0)
    foreach(file ${files})
        get_filename_component(name ${file} NAME)
        get_filename_component(folder ${file} DIRECTORY)
        get_filename_component(type ${folder} NAME)
        string(APPEND data
               ".balign 16\nbegin${number}: .incbin \"${file}\"\nend${number}:\n"
               "type${number}: .asciz \"${type}\"\nname${number}: .asciz \"${name}\"\n")
        string(APPEND table
               ".quad type${number}, name${number}, begin${number}, end${number} - begin${number}\n")
        math(EXPR number "${number} + 1")
    endforeach()

    set(source ${CMAKE_BINARY_DIR}/resources.S)
    file(CONFIGURE OUTPUT ${source} @ONLY CONTENT "\
.section .rodata\n@data@\
.section .data.rel.ro, \"aw\"\n.balign 8\n\
.globl platformResources\n.hidden platformResources\nplatformResources:\n@table@\
.quad 0, 0, 0, 0\n\
.section .note.GNU-stack, \"\", @progbits\n")
    set_source_files_properties(${source} PROPERTIES OBJECT_DEPENDS "${files}")
    target_sources(${target} PRIVATE ${source})
endfunction()
