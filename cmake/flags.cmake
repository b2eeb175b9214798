# Every compiler and linker flag of the project.

set(ZMU_SANITIZERS "" CACHE STRING "What -fsanitize= gets; empty: an optimised build")

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)

add_compile_options(-Wall -Wextra -Wno-unused-parameter -Wshadow -Wcast-qual -Wformat=2 -Wundef
                    -Wvla)
# No object knows where the checkout lies, so that all clones share the compiler's cache.
add_compile_options(-ffile-prefix-map=${PROJECT_SOURCE_DIR}/=)

if(WIN32)
    # No macros called min and max; a printf that knows %zu, as the gnu_printf checks assume.
    add_compile_definitions(NOMINMAX __USE_MINGW_ANSI_STDIO=1)
    # The compiler's own libraries lie on no user's path.
    add_link_options(-static)
endif()

if(ZMU_SANITIZERS)
    add_compile_options(-O1 -g1 -fno-omit-frame-pointer -fsanitize=${ZMU_SANITIZERS}
                        -fno-sanitize-recover=all)
    add_link_options(-fsanitize=${ZMU_SANITIZERS})
else()
    add_compile_options(-O2)
endif()

find_program(ZMU_CCACHE ccache NO_CMAKE_SYSTEM_PATH)  # cmake/compile looks on the PATH only
if(ZMU_CCACHE AND NOT WIN32)
    set(CMAKE_CXX_COMPILER_LAUNCHER ${PROJECT_SOURCE_DIR}/cmake/compile)
endif()

find_program(ZMU_LLD ld.lld NO_CMAKE_SYSTEM_PATH)
if(ZMU_LLD AND NOT WIN32)
    add_link_options(-fuse-ld=lld)
endif()
