# How a folder becomes part of the build.
#
# Sources are picked up by name, so nobody edits a list to add one:
#   *.cpp                   the folder's code
#   tests/*_test.cpp        its tests, one ctest entry per file
#   tests/*_bench.cpp       its benchmarks
#   tests/*.cpp             what both need beside
#   tests/*/CMakeLists.txt  test programs that are linked in another way
#
# A test file may say in one of its first lines how it wants to run:
#   // run: simhost --speed 20 --scenario many_ports.scn
#   // run: threads
# The first runs it on a simulated host of its own, the second also takes it into the runs under the
# thread sanitizer. Both lines may stand in one file. Tests with the first refuse to run on the machine itself.
#
# So do benchmarks whose head tells how to run them on a simulated host:
#   //     simhost --scenario many_ports.scn -- discovery_bench

# For the thread sanitizer only the files with that mark are built, and what they need.
if(SANITIZE STREQUAL "thread")
    set(THREADS_ONLY TRUE)
    set(FOLDER_OPTIONS EXCLUDE_FROM_ALL)
    add_custom_target(threaded_tests ALL)
endif()

# Seconds after which a test file is taken to hang. Most need a few, but many times as long on a busy machine.
set(TEST_TIMEOUT 600)
if(THREADS_ONLY)  # there time runs as on the machine, whatever --speed says
    set(TEST_TIMEOUT 1200)
endif()

# What a program links that is for a simulated host alone, and would change the machine.
add_library(hostonly OBJECT simulation/testing/HostOnly.cpp)

# The tests' own code compiles in a fraction of the time: not optimised, checked only for its addresses and threads, and
# with the headers that all of it reads compiled once, together with the main function of its programs.
if(BUILD_TESTS)
    set(TEST_OPTIONS -O0 -fno-sanitize=undefined -fPIC -fpch-preprocess)
    add_library(test_headers OBJECT simulation/testing/Main.cpp)
    target_link_libraries(test_headers PRIVATE GTest::gmock)
    target_compile_options(test_headers PRIVATE ${TEST_OPTIONS})
    target_precompile_headers(test_headers PRIVATE <gmock/gmock.h> <chrono> <condition_variable> <filesystem> <fstream>
                              <future> <mutex> <span> <thread>)
    set_target_properties(test_headers PROPERTIES POSITION_INDEPENDENT_CODE OFF)
endif()

# folder_objects(NAME): the object library of the current folder.
function(folder_objects name)
    file(GLOB sources CONFIGURE_DEPENDS *.cpp)
    add_library(${name} OBJECT ${sources})
    target_link_libraries(${name} PUBLIC Threads::Threads)
endfunction()

# sources_below(VARIABLE): the code of the current folder and of the rooms in it.
function(sources_below variable)
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS RELATIVE ${CMAKE_CURRENT_SOURCE_DIR} *.cpp)
    list(FILTER sources EXCLUDE REGEX "(^|/)tests/")
    set(${variable} ${sources} PARENT_SCOPE)
endfunction()

# sources_in_tests(FOLDER KIND FOUND FIXTURES): the folder's *_KIND.cpp, and the sources that are of neither kind.
function(sources_in_tests folder kind found fixtures)
    file(GLOB all CONFIGURE_DEPENDS ${folder}/*.cpp)
    set(others ${all})
    list(FILTER all INCLUDE REGEX "_${kind}\\.cpp$")
    list(FILTER others EXCLUDE REGEX "_(test|bench)\\.cpp$")
    set(${found} ${all} PARENT_SCOPE)
    set(${fixtures} ${others} PARENT_SCOPE)
endfunction()

# keep_threaded(VARIABLE): leaves those in the list of test files that have the mark.
function(keep_threaded variable)
    foreach(source ${${variable}})
        file(STRINGS ${source} mark REGEX "^// run: threads")
        if(NOT mark)
            list(REMOVE_ITEM ${variable} ${source})
        endif()
    endforeach()
    set(${variable} ${${variable}} PARENT_SCOPE)
endfunction()

# room_tests(ROOM NAME LIBRARY...): the program NAME with the tests of a room, linked with the libraries (object libraries
# bring their objects, hidden functions included). folder_tests(NAME LIBRARY...) is the same for the current folder.
function(room_tests room name)
    if(NOT BUILD_TESTS)
        return()
    endif()
    test_program(${room}/tests ${name} ${ARGN})
    file(GLOB others CONFIGURE_DEPENDS ${room}/tests/*/CMakeLists.txt)
    foreach(other ${others})
        get_filename_component(other ${other} DIRECTORY)
        add_subdirectory(${other})
    endforeach()
endfunction()

function(folder_tests name)
    room_tests(${CMAKE_CURRENT_SOURCE_DIR} ${name} ${ARGN})
endfunction()

# test_program(FOLDER NAME LIBRARY...): the program NAME with the tests that stand in the folder. They run in their room.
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
    if(THREADS_ONLY AND sources)  # one without is never built, but its room may go on to describe it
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
    string(REGEX REPLACE "/tests(/.*)?$" "" room ${folder})
    string(REPLACE "/tests" "" folder ${folder})
    set(rows "")
    foreach(source ${sources})
        # The file's suites select its tests in the common program; a file without any is a mistake.
        file(STRINGS ${source} lines REGEX "^(TYPED_)?TEST(_F|_P)?\\(|^// run: ")
        set(suites "")
        set(host nullptr)
        set(command $<TARGET_FILE:${name}>)
        set(labels "")
        set(network "")
        foreach(line ${lines})
            if(line MATCHES "^(TYPED_)?TEST(_F|_P)?\\( *([A-Za-z0-9_]+)")
                list(APPEND suites ${CMAKE_MATCH_3})
            elseif(line MATCHES "^// run: simhost *(.*)$")
                set(host "\"${CMAKE_MATCH_1}\"")
                separate_arguments(options UNIX_COMMAND "${CMAKE_MATCH_1}")
                set(command $<TARGET_FILE:simhost> ${options} -- $<TARGET_FILE:${name}>)
                list(APPEND labels simhost)
                if(line MATCHES "--net ([^ =]+)=")
                    set(network "network ${CMAKE_MATCH_1}")
                endif()
            elseif(line MATCHES "^// run: threads")
                list(APPEND labels threads)
            else()
                message(FATAL_ERROR "${source}: cannot read '${line}'")
            endif()
        endforeach()
        if(NOT suites)
            message(FATAL_ERROR "${source} holds no test")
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
                 WORKING_DIRECTORY ${CMAKE_SOURCE_DIR}/${room})
        set_tests_properties(${folder}/${stem} PROPERTIES LABELS "${labels}" TIMEOUT ${TEST_TIMEOUT})
        if(THREADS_ONLY)  # a race in a daemon or an agent must fail the test, though nobody looks at their output
            set_tests_properties(${folder}/${stem} PROPERTIES
                                 ENVIRONMENT_MODIFICATION "TSAN_OPTIONS=string_prepend:halt_on_error=1 ")
        endif()
        if(network)  # tests that name one network take turns, or they would meet in it
            set_tests_properties(${folder}/${stem} PROPERTIES RESOURCE_LOCK "${network}")
        endif()
    endforeach()
    file(CONFIGURE OUTPUT ${table} @ONLY CONTENT
         "#include \"simulation/testing/Suites.h\"\n\nconst sim::Suite sim::SUITES[] = {\n${rows}    {},\n};\n")
endfunction()

# room_benchmarks(ROOM NAME LIBRARY...), folder_benchmarks(NAME LIBRARY...): the program NAME with the benchmarks of a
# room, or of the current folder. It is run by hand.
function(room_benchmarks room name)
    if(NOT BUILD_BENCHMARKS)
        return()
    endif()
    sources_in_tests(${room}/tests bench sources fixtures)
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
    room_benchmarks(${CMAKE_CURRENT_SOURCE_DIR} ${name} ${ARGN})
endfunction()

# export_list(LIBRARY FILE...): the library exports what the files list, one name per line ("#" begins a
# comment), and nothing else. A test of its own compares the built library with the joined list.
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
