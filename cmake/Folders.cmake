# Functions that add a folder to the build.
#
# These functions find the sources by their names, so there is no list of files to edit:
#   *.cpp                   the code of the folder
#   tests/*_test.cpp        its tests; each file is one entry in CTest
#   tests/*_bench.cpp       its benchmarks
#   tests/*.cpp             code that the tests and the benchmarks share
#   tests/*/CMakeLists.txt  test programs that are linked in another way
#
# Lines in a test file say how CTest runs the file. One file can contain both lines:
#   // CTest runs this file on a simulated host: --clock-speed 20 --scenario many_ports.scn
#   // ./test.sh tsan also runs this file, to find data races.
# The first line gives the file a simulated host of its own, with these options of simhost. The second line also runs
# the file under the thread sanitizer.
# Tests on a simulated host change this host, so they refuse to run anywhere else.
#
# Benchmarks refuse too, if the comment at the top of their file contains such a command:
#   //     simhost --scenario many_ports.scn -- discovery_bench

# A build for the thread sanitizer contains only the test files with the second line, and the code that they need.
if(SANITIZE STREQUAL "thread")
    set(THREADS_ONLY TRUE)
    set(FOLDER_OPTIONS EXCLUDE_FROM_ALL)
    add_custom_target(threaded_tests ALL)
endif()

# Seconds after which CTest ends a test file. Most files need a few seconds, but much longer on a busy machine.
set(TEST_TIMEOUT 600)
if(THREADS_ONLY)  # simhost ignores --clock-speed under the thread sanitizer, so the tests take longer
    set(TEST_TIMEOUT 1200)
endif()

# Programs that change the host link this library. They then refuse to run outside a simulated host.
add_library(hostonly OBJECT simulation/testing/HostOnly.cpp)

# These options make the code of the tests compile several times faster: no optimisation, no check for undefined
# behaviour, and precompiled headers. All test programs share one main function, which is compiled here too.
if(BUILD_TESTS)
    set(TEST_OPTIONS -O0 -fno-sanitize=undefined -fPIC -fpch-preprocess)
    add_library(test_headers OBJECT simulation/testing/Main.cpp)
    target_link_libraries(test_headers PRIVATE GTest::gmock)
    target_compile_options(test_headers PRIVATE ${TEST_OPTIONS})
    target_precompile_headers(test_headers PRIVATE <gmock/gmock.h> <chrono> <condition_variable> <filesystem> <fstream>
                              <future> <mutex> <span> <thread>)
    set_target_properties(test_headers PROPERTIES POSITION_INDEPENDENT_CODE OFF)
endif()

# folder_objects(NAME): adds an object library with the sources of the current folder.
function(folder_objects name)
    file(GLOB sources CONFIGURE_DEPENDS *.cpp)
    add_library(${name} OBJECT ${sources})
    target_link_libraries(${name} PUBLIC Threads::Threads)
endfunction()

# sources_below(VARIABLE): lists the sources of the current folder and its subfolders, without tests.
function(sources_below variable)
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS RELATIVE ${CMAKE_CURRENT_SOURCE_DIR} *.cpp)
    list(FILTER sources EXCLUDE REGEX "(^|/)tests/")
    set(${variable} ${sources} PARENT_SCOPE)
endfunction()

# sources_in_tests(FOLDER KIND FOUND FIXTURES): stores two lists of files in the variables FOUND and FIXTURES: the
# folder's *_KIND.cpp, where KIND is "test" or "bench", and the sources that are neither tests nor benchmarks.
function(sources_in_tests folder kind found fixtures)
    file(GLOB all CONFIGURE_DEPENDS ${folder}/*.cpp)
    set(others ${all})
    list(FILTER all INCLUDE REGEX "_${kind}\\.cpp$")
    list(FILTER others EXCLUDE REGEX "_(test|bench)\\.cpp$")
    set(${found} ${all} PARENT_SCOPE)
    set(${fixtures} ${others} PARENT_SCOPE)
endfunction()

# keep_threaded(VARIABLE): removes the test files that ./test.sh tsan does not run from the list.
function(keep_threaded variable)
    foreach(source ${${variable}})
        file(STRINGS ${source} mark REGEX "^// ./test.sh tsan also runs this file")
        if(NOT mark)
            list(REMOVE_ITEM ${variable} ${source})
        endif()
    endforeach()
    set(${variable} ${${variable}} PARENT_SCOPE)
endfunction()

# subfolder_tests(SUBFOLDER NAME LIBRARY...): adds the program NAME with the tests of a subfolder, and links it with the
# libraries. Tests can call functions that a library does not export, if they link its object library.
# folder_tests(NAME LIBRARY...): does this for the current folder.
function(subfolder_tests subfolder name)
    if(NOT BUILD_TESTS)
        return()
    endif()
    test_program(${subfolder}/tests ${name} ${ARGN})
    file(GLOB others CONFIGURE_DEPENDS ${subfolder}/tests/*/CMakeLists.txt)
    foreach(other ${others})
        get_filename_component(other ${other} DIRECTORY)
        add_subdirectory(${other})
    endforeach()
endfunction()

function(folder_tests name)
    subfolder_tests(${CMAKE_CURRENT_SOURCE_DIR} ${name} ${ARGN})
endfunction()

# test_program(FOLDER NAME LIBRARY...): adds the program NAME with the tests in FOLDER. The working directory of the
# tests is the folder whose code they test.
function(test_program tests name)
    get_filename_component(tests ${tests} ABSOLUTE)
    sources_in_tests(${tests} test sources fixtures)
    if(NOT sources)
        return()
    endif()
    set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${sources})
    if(THREADS_ONLY)
        keep_threaded(sources)
    endif()
    set(table ${CMAKE_CURRENT_BINARY_DIR}/${name}_suites.cpp)
    add_executable(${name} ${sources} ${fixtures} ${table})
    # A program without such tests is not built. Its target still exists, because other CMake commands refer to it.
    if(THREADS_ONLY AND sources)
        add_dependencies(threaded_tests ${name})
    endif()
    add_dependencies(${name} simhost simhba adapterctl)
    target_link_libraries(${name} PRIVATE test_headers ${ARGN} GTest::gmock GTest::gtest)
    set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/tests
                          POSITION_INDEPENDENT_CODE OFF)
    target_compile_options(${name} PRIVATE ${TEST_OPTIONS})
    target_precompile_headers(${name} REUSE_FROM test_headers)
    set_source_files_properties(${table} PROPERTIES SKIP_PRECOMPILE_HEADERS ON)

    file(RELATIVE_PATH folder ${CMAKE_SOURCE_DIR} ${tests})
    string(REGEX REPLACE "/tests(/.*)?$" "" tested_folder ${folder})
    string(REPLACE "/tests" "" folder ${folder})
    set(rows "")
    foreach(source ${sources})
        # All test files of a folder are linked into one program. CTest selects the tests of one file by their suites.
        file(STRINGS ${source} lines REGEX "^(TYPED_)?TEST(_F|_P)?\\(|^// (CTest runs this file|./test.sh tsan also runs this file)")
        set(suites "")
        set(host nullptr)
        set(command $<TARGET_FILE:${name}>)
        set(labels "")
        set(network "")
        foreach(line ${lines})
            if(line MATCHES "^(TYPED_)?TEST(_F|_P)?\\( *([A-Za-z0-9_]+)")
                list(APPEND suites ${CMAKE_MATCH_3})
            elseif(line MATCHES "^// CTest runs this file on a simulated host[.:] *(.*)$")
                set(host "\"${CMAKE_MATCH_1}\"")
                separate_arguments(options UNIX_COMMAND "${CMAKE_MATCH_1}")
                set(command $<TARGET_FILE:simhost> ${options} -- $<TARGET_FILE:${name}>)
                list(APPEND labels simhost)
                if(line MATCHES "--net ([^ =]+)=")
                    set(network "network ${CMAKE_MATCH_1}")
                endif()
            elseif(line MATCHES "^// ./test.sh tsan also runs this file")
                list(APPEND labels threads)
            else()
                message(FATAL_ERROR "${source}: the line '${line}' must be '// CTest runs this file on a simulated host.' or "
                                    "'// ./test.sh tsan also runs this file, to find data races.'")
            endif()
        endforeach()
        if(NOT suites)
            message(FATAL_ERROR "${source} contains no test: add one, or rename the file so that it does not end in _test.cpp")
        endif()
        list(REMOVE_DUPLICATES suites)
        set(filter "")
        foreach(suite ${suites})
            list(APPEND filter "${suite}.*" "${suite}/*" "*/${suite}.*")
            string(APPEND rows "    {\"${suite}\", ${host}},\n")
        endforeach()
        list(JOIN filter ":" filter)
        get_filename_component(stem ${source} NAME_WE)
        string(REGEX REPLACE "_test$" "" stem ${stem})
        add_test(NAME ${folder}/${stem} COMMAND ${command} --gtest_brief=1 --gtest_filter=${filter}
                 WORKING_DIRECTORY ${CMAKE_SOURCE_DIR}/${tested_folder})
        set_tests_properties(${folder}/${stem} PROPERTIES LABELS "${labels}" TIMEOUT ${TEST_TIMEOUT})
        if(THREADS_ONLY)  # a data race ends the process, so that the test also fails for a race in a daemon or an agent
            set_tests_properties(${folder}/${stem} PROPERTIES
                                 ENVIRONMENT_MODIFICATION "TSAN_OPTIONS=string_prepend:halt_on_error=1 ")
        endif()
        if(network)  # tests with the same network run one after the other, because they use the same addresses
            set_tests_properties(${folder}/${stem} PROPERTIES RESOURCE_LOCK "${network}")
        endif()
    endforeach()
    file(CONFIGURE OUTPUT ${table} @ONLY CONTENT
         "#include \"simulation/testing/Suites.h\"\n\nconst sim::Suite sim::SUITES[] = {\n${rows}    {},\n};\n")
endfunction()

# subfolder_benchmarks(SUBFOLDER NAME LIBRARY...): adds the program NAME with the benchmarks of a subfolder. CTest does
# not run them. folder_benchmarks(NAME LIBRARY...): does this for the current folder.
function(subfolder_benchmarks subfolder name)
    if(NOT BUILD_BENCHMARKS)
        return()
    endif()
    sources_in_tests(${subfolder}/tests bench sources fixtures)
    if(NOT sources)
        return()
    endif()
    add_executable(${name} ${sources} ${fixtures})
    add_dependencies(${name} simhost simhba adapterctl)
    target_link_libraries(${name} PRIVATE ${ARGN} benchmark::benchmark_main GTest::gmock)
    set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${sources})
    foreach(source ${sources})
        file(STRINGS ${source} mark REGEX "^// +simhost ")
        if(mark)
            target_link_libraries(${name} PRIVATE hostonly)
        endif()
    endforeach()
endfunction()

function(folder_benchmarks name)
    subfolder_benchmarks(${CMAKE_CURRENT_SOURCE_DIR} ${name} ${ARGN})
endfunction()

# export_list(LIBRARY FILE...): makes the library export exactly the functions that the files list. A line contains one
# name, or a comment that begins with "#". A test compares the exports of the built library with these lists.
function(export_list library)
    set(names "")
    foreach(file ${ARGN})
        set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${file})
        file(STRINGS ${file} lines REGEX "^[A-Za-z_]")
        list(APPEND names ${lines})
    endforeach()
    list(SORT names)
    list(REMOVE_DUPLICATES names)
    list(JOIN names "\n" list)
    file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/exports/${library}.txt CONTENT "${list}\n" @ONLY)
    list(JOIN names ";\n" list)
    file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/exports/${library}.map CONTENT "{\nglobal:\n${list};\nlocal: *;\n};\n" @ONLY)
    target_link_options(${library} PRIVATE -Wl,--version-script=${CMAKE_BINARY_DIR}/exports/${library}.map)
    set_property(TARGET ${library} APPEND PROPERTY LINK_DEPENDS ${CMAKE_BINARY_DIR}/exports/${library}.map)
    if(BUILD_TESTS AND NOT THREADS_ONLY)
        file(RELATIVE_PATH folder ${CMAKE_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR})
        add_test(NAME ${folder}/${library}.exports
                 COMMAND sh ${CMAKE_SOURCE_DIR}/cmake/exports.sh $<TARGET_FILE:${library}>
                         ${CMAKE_BINARY_DIR}/exports/${library}.txt)
    endif()
endfunction()
