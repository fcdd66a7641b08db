# Every folder is one target. Sources are found by name, so a new file needs no line here.
#
#   nevaro_target(corekit SHARED FOLDERS base text LINKS platform Qt6::Core)
#
# KIND is SHARED, STATIC, PROGRAM or PLUGIN. NO_QT targets get no moc, and with clang only C++'s own precompiled headers;
# WIDGETS ones get those with Qt Widgets. FOLDERS narrows the search to these subfolders, SOURCES names further files; a program
# with SOURCES consists of these alone. A main.cpp belongs to programs only.
set(NEVARO_CORE_HEADERS <algorithm> <array> <atomic> <chrono> <functional> <map> <memory> <mutex> <optional> <set>
    <stop_token> <string> <thread> <unordered_map> <utility> <variant> <vector>
    <QByteArray> <QCoreApplication> <QDateTime> <QDir> <QFile> <QFileInfo> <QHash> <QList> <QMap> <QObject> <QRegularExpression>
    <QSaveFile> <QSet> <QString> <QStringList> <QTemporaryDir> <QVariant>)

function(nevaro_precompiled_header kind)
    cmake_parse_arguments(ARG "" "" "LINKS;HEADERS" ${ARGN})
    set(name ${kind}_headers)
    file(GENERATE OUTPUT ${CMAKE_CURRENT_BINARY_DIR}/${name}.cpp CONTENT "")
    add_library(${name} OBJECT EXCLUDE_FROM_ALL ${CMAKE_CURRENT_BINARY_DIR}/${name}.cpp)
    set_target_properties(${name} PROPERTIES AUTOMOC OFF UNITY_BUILD OFF)
    if(CCACHE)
        set_target_properties(${name} PROPERTIES CXX_COMPILER_LAUNCHER ${CMAKE_SOURCE_DIR}/cmake/precompile)
    endif()
    target_link_libraries(${name} PRIVATE ${ARG_LINKS})
    target_precompile_headers(${name} PRIVATE ${ARG_HEADERS})
endfunction()

set(widget_headers <QtGui> <QtWidgets>)
nevaro_precompiled_header(plain HEADERS <algorithm> <array> <charconv> <cmath> <functional> <map> <memory> <optional> <set>
    <span> <string> <string_view> <unordered_map> <vector>)
nevaro_precompiled_header(core LINKS Qt6::Core HEADERS ${NEVARO_CORE_HEADERS})
nevaro_precompiled_header(widget LINKS Qt6::Widgets HEADERS ${NEVARO_CORE_HEADERS} ${widget_headers})
if(NEVARO_TESTS)
    nevaro_precompiled_header(core_test LINKS Qt6::Core GTest::gtest HEADERS ${NEVARO_CORE_HEADERS} <gtest/gtest.h>)
    nevaro_precompiled_header(widget_test LINKS Qt6::Widgets GTest::gtest
        HEADERS ${NEVARO_CORE_HEADERS} ${widget_headers} <gtest/gtest.h>)
endif()

# Most folders have nothing for moc, and what it would make for them costs as much as a source. A first Q_OBJECT in a file that
# exists already is seen when CMake runs again.
function(nevaro_needs_moc target result)
    get_target_property(files ${target} SOURCES)
    list(FILTER files INCLUDE REGEX "\\.(h|cpp)$")
    list(TRANSFORM files PREPEND ${CMAKE_CURRENT_SOURCE_DIR}/ REGEX "^[^/$]")
    execute_process(COMMAND grep -lsE "^ *Q_(OBJECT|GADGET|NAMESPACE)" ${files} OUTPUT_VARIABLE found)
    if(found)
        set(${result} ON PARENT_SCOPE)
    else()
        set(${result} OFF PARENT_SCOPE)
    endif()
endfunction()

function(nevaro_prepare target)
    cmake_parse_arguments(ARG "NO_QT;WIDGETS;TEST" "" "LINKS" ${ARGN})
    target_include_directories(${target} PUBLIC ${CMAKE_SOURCE_DIR}/src)
    target_link_libraries(${target} PUBLIC ${ARG_LINKS})
    if(ARG_NO_QT)
        # g++ 12 warns of faults in the library's own headers when they are precompiled.
        if(CMAKE_CXX_COMPILER_ID STREQUAL Clang)
            target_precompile_headers(${target} REUSE_FROM plain_headers)
        endif()
        return()
    endif()
    nevaro_needs_moc(${target} needs_moc)
    set_target_properties(${target} PROPERTIES AUTOMOC ${needs_moc} AUTORCC ON)
    set(headers core)
    if(ARG_WIDGETS)
        set(headers widget)
    endif()
    if(ARG_TEST)
        string(APPEND headers _test)
        # Every test must see the same printers, or the linker may pick the byte dump of a file that lacks them.
        target_compile_options(${target} PRIVATE
            "$<$<COMPILE_LANGUAGE:CXX>:SHELL:-include ${CMAKE_SOURCE_DIR}/tests/support/printers.h>")
    endif()
    target_precompile_headers(${target} REUSE_FROM ${headers}_headers)
endfunction()

# The options of the calling function, to be handed on.
macro(nevaro_flags result)
    set(${result} "")
    foreach(option NO_QT WIDGETS)
        if(ARG_${option})
            list(APPEND ${result} ${option})
        endif()
    endforeach()
endmacro()

# All sources and headers below these folders; below this one when none is named.
function(nevaro_sources result)
    set(patterns "")
    foreach(folder ${ARGN})
        list(APPEND patterns ${folder}/*.cpp ${folder}/*.h)
    endforeach()
    if(NOT patterns)
        set(patterns *.cpp *.h)
    endif()
    file(GLOB_RECURSE files CONFIGURE_DEPENDS ${patterns})
    set(${result} ${files} PARENT_SCOPE)
endfunction()

function(nevaro_target name kind)
    cmake_parse_arguments(ARG "NO_QT;WIDGETS" "" "FOLDERS;LINKS;SOURCES" ${ARGN})
    nevaro_flags(flags)
    if(NOT (ARG_SOURCES AND kind STREQUAL PROGRAM))
        nevaro_sources(files ${ARG_FOLDERS})
    endif()
    if(NOT kind STREQUAL PROGRAM)
        list(FILTER files EXCLUDE REGEX "/main\\.cpp$")
    endif()
    list(APPEND files ${ARG_SOURCES})
    if(kind STREQUAL PROGRAM)
        add_executable(${name} ${files})
        set_target_properties(${name} PROPERTIES INSTALL_RPATH "$ORIGIN" BUILD_WITH_INSTALL_RPATH ON)
        target_compile_definitions(${name} PRIVATE NEVARO_VERSION="${PROJECT_VERSION}")
    elseif(kind STREQUAL PLUGIN)
        add_library(${name} MODULE ${files})
        set_target_properties(${name} PROPERTIES PREFIX "" INSTALL_RPATH "$ORIGIN/../.." BUILD_WITH_INSTALL_RPATH ON
            LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin/plugins/${name})
    else()
        add_library(${name} ${kind} ${files})
        if(kind STREQUAL SHARED)
            set_target_properties(${name} PROPERTIES INSTALL_RPATH "$ORIGIN" BUILD_WITH_INSTALL_RPATH ON)
        endif()
    endif()
    set_target_properties(${name} PROPERTIES LINKER_LANGUAGE CXX)
    nevaro_prepare(${name} ${flags} LINKS ${ARG_LINKS})
endfunction()

# The tests of one folder: one binary from tests/<folder>, run with `ctest -L <folder>`. FOLDERS as above.
function(nevaro_test folder)
    cmake_parse_arguments(ARG "NO_QT;WIDGETS" "TIMEOUT" "FOLDERS;LINKS" ${ARGN})
    nevaro_flags(flags)
    nevaro_sources(files ${ARG_FOLDERS})
    string(REPLACE "/" "_" name ${folder})
    if(NOT ARG_NO_QT)
        list(APPEND files ${CMAKE_SOURCE_DIR}/tests/main.cpp)
        list(APPEND ARG_LINKS test_support)
    endif()
    add_executable(${name}_tests ${files})
    set_target_properties(${name}_tests PROPERTIES INSTALL_RPATH "$ORIGIN" BUILD_WITH_INSTALL_RPATH ON)
    nevaro_prepare(${name}_tests ${flags} TEST
        LINKS ${ARG_LINKS} $<IF:$<BOOL:${ARG_NO_QT}>,GTest::gtest_main,GTest::gtest>)
    target_include_directories(${name}_tests PRIVATE ${CMAKE_SOURCE_DIR}/tests)
    if(NOT ARG_TIMEOUT)
        set(ARG_TIMEOUT 120)
    endif()
    include(GoogleTest)
    gtest_discover_tests(${name}_tests TEST_PREFIX ${folder}/ DISCOVERY_TIMEOUT 60
        PROPERTIES LABELS ${folder} TIMEOUT ${ARG_TIMEOUT})
endfunction()
