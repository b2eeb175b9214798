# How a library, its tests and the benchmarks are declared. Sources are collected by pattern,
# sub-folders included, and the end of a file's name says where it belongs:
#   *_test.cpp       a test program
#   *_fixture.cpp    set-up that all test programs and benchmarks share
#   *_benchmark.cpp  the benchmark program
#   any other        the library

function(zmu_collect result ending)
    file(GLOB_RECURSE files CONFIGURE_DEPENDS RELATIVE ${PROJECT_SOURCE_DIR} ${ARGN})
    list(FILTER files INCLUDE REGEX "${ending}\\.cpp$")
    set(${result} ${files} PARENT_SCOPE)
endfunction()

# ONLY and EXCEPT are regular expressions over the path below the checkout, with a leading slash.
function(zmu_library name)
    cmake_parse_arguments(ARG "" "ONLY;EXCEPT" "SOURCES;PUBLIC_INCLUDES;PRIVATE_INCLUDES;LINKS"
                          ${ARGN})
    zmu_collect(sources "" ${ARG_SOURCES})
    list(FILTER sources EXCLUDE REGEX "_(test|fixture)\\.cpp$")
    list(TRANSFORM sources PREPEND /)
    if(ARG_ONLY)
        list(FILTER sources INCLUDE REGEX ${ARG_ONLY})
    endif()
    if(ARG_EXCEPT)
        list(FILTER sources EXCLUDE REGEX ${ARG_EXCEPT})
    endif()
    list(TRANSFORM sources PREPEND ${PROJECT_SOURCE_DIR})
    add_library(${name} STATIC ${sources} cmake/empty.cpp)
    target_include_directories(${name} PUBLIC ${ARG_PUBLIC_INCLUDES} PRIVATE ${ARG_PRIVATE_INCLUDES})
    target_link_libraries(${name} PUBLIC ${ARG_LINKS})
endfunction()

# Precompiles cmake/HEADER with the flags of `like`, into a folder called `name`. The targets that
# zmu_use_precompiled it find it on their include path, where ccache does not look for one: it
# hashes only what a file includes itself, and so its entries hold in every clone.
function(zmu_precompile name header like)
    set(folder ${CMAKE_BINARY_DIR}/precompiled/${name})
    configure_file(cmake/${header} ${folder}/precompiled.h COPYONLY)
    add_custom_command(
        OUTPUT ${folder}/precompiled.h.gch
        COMMAND ${CMAKE_CXX_COMPILER} -std=c++${CMAKE_CXX_STANDARD}
                $<TARGET_PROPERTY:${like},COMPILE_OPTIONS>
                "$<$<BOOL:$<TARGET_PROPERTY:${like},COMPILE_DEFINITIONS>>:-D$<JOIN:$<TARGET_PROPERTY:${like},COMPILE_DEFINITIONS>,$<SEMICOLON>-D>>"
                -x c++-header ${folder}/precompiled.h -o ${folder}/precompiled.h.gch
        DEPENDS ${folder}/precompiled.h ${CMAKE_CXX_COMPILER}
        COMMAND_EXPAND_LISTS VERBATIM)
    add_custom_target(precompiled_${name} DEPENDS ${folder}/precompiled.h.gch)
endfunction()

function(zmu_use_precompiled target name)
    target_include_directories(${target} PRIVATE ${CMAKE_BINARY_DIR}/precompiled/${name})
    set_property(TARGET ${target} APPEND_STRING PROPERTY COMPILE_FLAGS " -include precompiled.h")
    add_dependencies(${target} precompiled_${name})
endfunction()

# Whoever links the fixtures sees every library, the private headers too.
function(zmu_fixtures top_libraries)
    find_package(GTest REQUIRED GLOBAL)
    zmu_collect(sources _fixture ${ARGN})
    add_library(fixtures STATIC EXCLUDE_FROM_ALL ${sources})
    target_include_directories(fixtures PUBLIC sdk/vek sdk/vek/src sdk/vek/adapters sdk/tulm/src)
    target_link_libraries(fixtures PUBLIC ${top_libraries} GTest::gtest)
    if(ZMU_SANITIZERS)  # else they serve the benchmarks
        target_compile_options(fixtures PRIVATE -O0 -g1)
    endif()
    zmu_precompile(tests precompiled_tests.h fixtures)
    zmu_use_precompiled(fixtures tests)
    add_custom_target(tests)
endfunction()

# The program bin/NAME_test. A build with the thread sanitizer takes only the files that hold a
# suite called ...Threads.
function(zmu_tests name)
    zmu_collect(files _test ${ARGN})
    set(sources)
    foreach(file IN LISTS files)
        if(ZMU_SANITIZERS STREQUAL "thread")
            set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${file})
            file(STRINGS ${file} suites REGEX "^TEST[_A-Z]*\\([A-Za-z0-9]*Threads,")
            if(NOT suites)
                continue()
            endif()
        endif()
        list(APPEND sources ${file})
    endforeach()
    if(NOT sources)
        return()
    endif()

    add_executable(${name}_test EXCLUDE_FROM_ALL ${sources})
    target_compile_options(${name}_test PRIVATE -O0 -g1)
    target_link_libraries(${name}_test PRIVATE fixtures GTest::gtest_main)
    set_target_properties(${name}_test PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)
    zmu_use_precompiled(${name}_test tests)
    if(name STREQUAL "zmu")
        add_dependencies(zmu_test zmu)
    endif()
    add_dependencies(tests ${name}_test)
endfunction()

function(zmu_benchmarks)
    find_package(benchmark QUIET)
    zmu_collect(sources _benchmark ${ARGN})
    if(NOT benchmark_FOUND OR NOT sources)
        return()
    endif()
    add_executable(benchmarks EXCLUDE_FROM_ALL ${sources})
    target_link_libraries(benchmarks PRIVATE fixtures benchmark::benchmark_main)
    set_target_properties(benchmarks PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)
    add_dependencies(benchmarks zmu)
endfunction()
