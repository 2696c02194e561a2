# Settings that every target shares, and the functions with which the folders declare their targets.

option(VC_SANITIZE "Build with AddressSanitizer and UndefinedBehaviorSanitizer" OFF)

if(NOT CMAKE_BUILD_TYPE)
    set(CMAKE_BUILD_TYPE RelWithDebInfo CACHE STRING "Build type" FORCE)
endif()

# Where programs and p11-kit find everything without being told.
if(CMAKE_INSTALL_PREFIX_INITIALIZED_TO_DEFAULT)
    set(CMAKE_INSTALL_PREFIX /usr CACHE PATH "Install path prefix" FORCE)
endif()

set(CMAKE_CXX_STANDARD 17)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_LIBRARY_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/lib)
set(CMAKE_ARCHIVE_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/lib)
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/bin)

# Several deliverables carry the same libraries into one host process. Each must see only its own
# copy of their statics, and must leave the process when it is closed: a symbol that is exported or
# marked unique would be shared between them and would pin the library.
set(CMAKE_C_VISIBILITY_PRESET hidden)
set(CMAKE_CXX_VISIBILITY_PRESET hidden)
set(CMAKE_VISIBILITY_INLINES_HIDDEN ON)
if(CMAKE_CXX_COMPILER_ID STREQUAL "GNU")
    add_compile_options($<$<COMPILE_LANGUAGE:CXX>:-fno-gnu-unique>)
endif()

# A warning that only a newer compiler gives must not end a user's build.
set(CMAKE_COMPILE_WARNING_AS_ERROR $ENV{VC_WARNINGS_ARE_ERRORS})
add_compile_options(-Wall -Wextra -Wpedantic -Wshadow -Wformat=2
                    $<$<COMPILE_LANGUAGE:CXX>:-Wnon-virtual-dtor> -fstack-protector-strong)

# What only debuggers want takes the compiler a fifth of its time. Debug builds keep it.
add_compile_options($<$<CONFIG:RelWithDebInfo>:-g1>)

# Where programs and libraries call each other is settled at the start, and can't be changed afterwards.
add_link_options(-Wl,-z,relro -Wl,-z,now)

# Some compilers add libraries that aren't needed. With p11-kit behind ours, programs would find its
# functions instead.
add_link_options(-Wl,--as-needed)

if(VC_SANITIZE)
    add_compile_options(-fsanitize=address,undefined -fno-sanitize-recover=all -fno-omit-frame-pointer)
    # Optimising the checks makes compiling take three times as long.
    add_compile_options($<$<NOT:$<CONFIG:Debug>>:-O0>)
    add_link_options(-fsanitize=address,undefined)
    # The leak checker stumbles over thread-local data of libraries that were closed.
    set(VC_TEST_ENVIRONMENT ASAN_OPTIONS=intercept_tls_get_addr=0)
    # From GCC 14 on, what the sanitizer notes of global variables while a library is loaded can
    # overwrite what it notes of threads that start meanwhile.
    if(CMAKE_CXX_COMPILER_VERSION VERSION_GREATER_EQUAL 14)
        string(APPEND VC_TEST_ENVIRONMENT :report_globals=0)
    endif()
else()
    add_compile_definitions($<$<NOT:$<CONFIG:Debug>>:_FORTIFY_SOURCE=2>)
endif()

# A shared library that programs load at run time.
function(vc_add_deliverable name)
    add_library(${name} SHARED ${ARGN})
    target_link_options(${name} PRIVATE -Wl,-Bsymbolic)
    if(NOT VC_SANITIZE)
        target_link_options(${name} PRIVATE -Wl,--no-undefined)
    endif()
endfunction()

# What tests print that the system doesn't allow.
set(VC_SKIPPED "  SKIPPED |the right to make user namespaces")

# A GoogleTest program; each of its tests runs in a process of its own, side by side with the others.
# EXCLUSIVE names something that the machine has only once: tests that name the same don't overlap.
function(vc_add_test name)
    cmake_parse_arguments(ARG "" "EXCLUSIVE" "SOURCES;LIBRARIES" ${ARGN})
    add_executable(${name} ${ARG_SOURCES})
    target_link_libraries(${name} PRIVATE ${ARG_LIBRARIES} TestSupport GTest::gtest_main)
    set(properties TIMEOUT 120 SKIP_REGULAR_EXPRESSION "${VC_SKIPPED}")
    if(VC_SANITIZE)
        # Else each process starts by adjusting millions of addresses.
        target_link_options(${name} PRIVATE -no-pie)
        list(APPEND properties ENVIRONMENT ${VC_TEST_ENVIRONMENT})
    else()
        # Tests take longer to compile than to run.
        target_compile_options(${name} PRIVATE $<$<NOT:$<CONFIG:Debug>>:-O1>)
    endif()
    if(ARG_EXCLUSIVE)
        # They start first, or they would be left over and run one by one at the end.
        list(APPEND properties RESOURCE_LOCK ${ARG_EXCLUSIVE} COST 1)
    endif()
    gtest_discover_tests(${name} PROPERTIES ${properties} DISCOVERY_TIMEOUT 60)
endfunction()
