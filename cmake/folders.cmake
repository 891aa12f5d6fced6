# One library target a folder of src/.
#
#   lumidrax_folder(FOLDER [USES folder...] [LIBRARIES library...])
#
# Takes all sources below src/FOLDER, leaving out the folders inside it that are targets of their
# own. USES names the folders whose headers it may include; what those use comes along. The tests
# (*_test.cpp) become one program, FOLDER_test, and each test file one entry of CTest. Slashes in
# names become underscores in targets: bitmap/kernels is bitmap_kernels.

# The main program of all tests. What links it also finds the sources and the build, and shows the
# values of checks that fail.
add_library(test_main OBJECT ${CMAKE_SOURCE_DIR}/cmake/test_main.cpp)
target_compile_definitions(test_main INTERFACE
                           SOURCE_DIR="${CMAKE_SOURCE_DIR}" BUILD_DIR="${CMAKE_BINARY_DIR}")
target_compile_options(test_main INTERFACE -include ${CMAKE_SOURCE_DIR}/cmake/test_values.h)

function(lumidrax_sources folder result)
    file(GLOB_RECURSE files CONFIGURE_DEPENDS
         ${CMAKE_SOURCE_DIR}/src/${folder}/*.cpp ${CMAKE_SOURCE_DIR}/src/${folder}/*.c)
    foreach(inner ${LUMIDRAX_INNER_FOLDERS})
        if(inner MATCHES "^${folder}/")
            list(FILTER files EXCLUDE REGEX "^${CMAKE_SOURCE_DIR}/src/${inner}/")
        endif()
    endforeach()
    set(${result} ${files} PARENT_SCOPE)
endfunction()

function(lumidrax_folder folder)
    cmake_parse_arguments(ARG "" "" "USES;LIBRARIES" ${ARGN})
    string(REPLACE / _ target ${folder})
    list(TRANSFORM ARG_USES REPLACE / _)

    lumidrax_sources(${folder} sources)
    set(tests ${sources})
    list(FILTER tests INCLUDE REGEX "_test\\.cpp$")
    list(FILTER sources EXCLUDE REGEX "_test\\.cpp$")

    if(sources)
        add_library(${target} STATIC ${sources})
        set(kind PUBLIC)
    else()
        add_library(${target} INTERFACE)
        set(kind INTERFACE)
    endif()
    target_include_directories(${target} ${kind} ${CMAKE_SOURCE_DIR}/src)
    target_link_libraries(${target} ${kind} ${ARG_USES} ${ARG_LIBRARIES})

    if(tests)
        add_executable(${target}_test ${tests})
        target_link_libraries(${target}_test PRIVATE ${target} test_main)
        foreach(file ${tests})
            file(RELATIVE_PATH name ${CMAKE_SOURCE_DIR}/src ${file})
            string(REPLACE _test.cpp "" name ${name})
            add_test(NAME ${name} COMMAND ${target}_test --source-file=*/${name}_test.cpp)
            set_tests_properties(${name} PROPERTIES FAIL_REGULAR_EXPRESSION "test cases: +0 ")
        endforeach()
    endif()
endfunction()
