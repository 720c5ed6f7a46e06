# How a folder becomes part of the build.
#
# Sources are picked up by name, so nobody edits a list to add one:
#   *.cpp        the folder's code
#   *_test.cpp   its tests, one ctest entry per file
#   *_bench.cpp  its benchmarks
#
# A test file may say in one of its first lines how it wants to run:
#   // run: simhost --speed 20 --scenario many_ports.scn
#   // run: threads
# The first runs it on a simulated host of its own, the second also takes it into the runs under the
# thread sanitizer. Both lines may stand in one file.

# folder_objects(NAME): the object library of the current folder.
function(folder_objects name)
    file(GLOB sources CONFIGURE_DEPENDS *.cpp)
    list(FILTER sources EXCLUDE REGEX "_(test|bench)\\.cpp$")
    add_library(${name} OBJECT ${sources})
    target_link_libraries(${name} PUBLIC Threads::Threads)
endfunction()

# folder_tests(NAME LIBRARY...): the program NAME with all tests of the current folder, linked with the
# libraries (object libraries bring their objects, hidden functions included).
function(folder_tests name)
    if(NOT BUILD_TESTS)
        return()
    endif()
    file(GLOB sources CONFIGURE_DEPENDS *_test.cpp)
    if(NOT sources)
        return()
    endif()
    find_package(GTest REQUIRED)
    add_executable(${name} ${sources})
    target_link_libraries(${name} PRIVATE ${ARGN} GTest::gmock GTest::gtest GTest::gtest_main)
    set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/tests)
    if(SANITIZE)
        target_compile_options(${name} PRIVATE -O0)  # the tests' own code compiles in a third of the time
    endif()

    file(RELATIVE_PATH folder ${CMAKE_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR})
    foreach(source ${sources})
        # The file's suites select its tests in the common program; a file without any is a mistake.
        set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${source})
        file(STRINGS ${source} lines REGEX "^(TYPED_)?TEST(_F|_P)?\\(|^// run: ")
        set(filter "")
        set(command $<TARGET_FILE:${name}>)
        set(labels "")
        set(network "")
        foreach(line ${lines})
            if(line MATCHES "^(TYPED_)?TEST(_F|_P)?\\( *([A-Za-z0-9_]+)")
                list(APPEND filter "${CMAKE_MATCH_3}.*" "${CMAKE_MATCH_3}/*" "*/${CMAKE_MATCH_3}.*")
            elseif(line MATCHES "^// run: simhost *(.*)$")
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
        if(NOT filter)
            message(FATAL_ERROR "${source} holds no test")
        endif()
        list(REMOVE_DUPLICATES filter)
        list(JOIN filter ":" filter)
        get_filename_component(stem ${source} NAME_WE)
        string(REGEX REPLACE "_test$" "" stem ${stem})
        add_test(NAME ${folder}/${stem} COMMAND ${command} --gtest_brief=1 --gtest_filter=${filter}
                 WORKING_DIRECTORY ${CMAKE_CURRENT_SOURCE_DIR})
        set_tests_properties(${folder}/${stem} PROPERTIES LABELS "${labels}" TIMEOUT 120)
        if(network)  # tests that name one network take turns, or they would meet in it
            set_tests_properties(${folder}/${stem} PROPERTIES RESOURCE_LOCK "${network}")
        endif()
    endforeach()
endfunction()

# folder_benchmarks(NAME LIBRARY...): the program NAME with the folder's benchmarks, run by hand.
function(folder_benchmarks name)
    file(GLOB sources CONFIGURE_DEPENDS *_bench.cpp)
    if(NOT BUILD_BENCHMARKS OR NOT sources)
        return()
    endif()
    find_package(benchmark REQUIRED)
    add_executable(${name} ${sources})
    target_link_libraries(${name} PRIVATE ${ARGN} benchmark::benchmark_main)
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
    list(JOIN names "\n" list)
    file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/exports/${library}.txt CONTENT "${list}\n" @ONLY)
    list(JOIN names ";\n" list)
    file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/exports/${library}.map CONTENT "{\nglobal:\n${list};\nlocal: *;\n};\n" @ONLY)
    target_link_options(${library} PRIVATE -Wl,--version-script=${CMAKE_BINARY_DIR}/exports/${library}.map)
    set_property(TARGET ${library} APPEND PROPERTY LINK_DEPENDS ${CMAKE_BINARY_DIR}/exports/${library}.map)
    if(BUILD_TESTS)
        file(RELATIVE_PATH folder ${CMAKE_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR})
        add_test(NAME ${folder}/${library}.exports
                 COMMAND sh ${CMAKE_SOURCE_DIR}/cmake/exports.sh $<TARGET_FILE:${library}>
                         ${CMAKE_BINARY_DIR}/exports/${library}.txt)
    endif()
endfunction()
