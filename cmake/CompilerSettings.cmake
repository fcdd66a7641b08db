# One language level and one set of flags for every target, so that the precompiled headers fit everywhere.
set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_CXX_COMPILE_OPTIONS_PIE -fPIC)  # programs like libraries: one precompiled header serves both
set(CMAKE_UNITY_BUILD_BATCH_SIZE 8)
set(CMAKE_UNITY_BUILD_UNIQUE_ID NEVARO_UNITY_ID)

set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)
set(CMAKE_LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)

option(NEVARO_TESTS "Build the tests" ON)

add_compile_options(-Wall -Wextra -Wno-missing-field-initializers)
add_compile_options($<$<COMPILE_LANGUAGE:CXX>:-Woverloaded-virtual>)
# What newer versions of Qt call deprecated has no successor yet in the oldest that we support.
add_compile_definitions(QT_WARN_DEPRECATED_UP_TO=0x060400)
if(CMAKE_CXX_COMPILER_ID STREQUAL Clang)
    # g++ 12's std::stable_sort uses what it calls deprecated itself. What is deprecated for us, the release's compiler tells.
    add_compile_options($<$<COMPILE_LANGUAGE:CXX>:-Wno-deprecated-declarations>)
endif()
if(CMAKE_CXX_COMPILER_ID STREQUAL GNU)
    # g++ 13 takes each handle to an object for a temporary, though the object's container keeps it.
    add_compile_options($<$<COMPILE_LANGUAGE:CXX>:-Wno-dangling-reference>)
    if(CMAKE_UNITY_BUILD)
        # A batch looks like a header to the compiler.
        add_compile_options($<$<COMPILE_LANGUAGE:CXX>:-Wno-subobject-linkage>)
    endif()
    # When it optimises, g++ 12 sees an overlap in every "text" + std::string.
    add_compile_options($<$<CONFIG:Release>:-Wno-restrict>)
endif()

# g++ takes 1 GB at times, and 0.25 GB on average: 4 GB of memory have room for six, however many processors there are.
cmake_host_system_information(RESULT memory QUERY TOTAL_PHYSICAL_MEMORY)
math(EXPR compilers "1 + ${memory} / 700")
set_property(GLOBAL PROPERTY JOB_POOLS compilers=${compilers})
set(CMAKE_JOB_POOL_COMPILE compilers)

find_program(MOLD mold)
if(MOLD)
    # Where segments share pages, version 1.10 makes a program now and then that can't start: "cannot apply additional memory
    # protection after relocation".
    add_link_options(-fuse-ld=mold -Wl,-z,separate-loadable-segments)
endif()
# What a child process runs before it becomes another program has 4 KB of stack. To look functions up there would take most of it.
add_link_options(-Wl,-z,now)
find_program(CCACHE ccache)
if(CCACHE)
    # Work trees share one cache: paths are taken relative to the tree.
    # Without the inode cache, the precompiled header is read and hashed anew for every source.
    set(CMAKE_CXX_COMPILER_LAUNCHER ${CMAKE_COMMAND} -E env CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=1
        CCACHE_INODECACHE=1 CCACHE_PCH_EXTSUM=1 CCACHE_SLOPPINESS=pch_defines,time_macros ${CCACHE})
    set(CMAKE_C_COMPILER_LAUNCHER ${CMAKE_CXX_COMPILER_LAUNCHER})
    if(CMAKE_CXX_COMPILER_ID STREQUAL GNU)
        add_compile_options($<$<COMPILE_LANGUAGE:CXX>:-fpch-preprocess>)
    else()
        # As CMake has it, but without a full path behind -Xclang, where ccache can't take it relative to the tree.
        set(CMAKE_CXX_COMPILE_OPTIONS_USE_PCH -include-pch <PCH_FILE>)
    endif()
endif()
