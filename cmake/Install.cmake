# `cmake --install` copies the build's folder bin as it is to <prefix>/lib/nevaro, apart from what only tests and the build
# need. So whatever a target puts there is installed without a rule of its own, and the programs find each other as in the build.
set(NEVARO_PROGRAM_FOLDER lib/nevaro)

# The targets of this folder and all below it.
function(nevaro_targets_below folder result)
    get_directory_property(targets DIRECTORY ${folder} BUILDSYSTEM_TARGETS)
    get_directory_property(folders DIRECTORY ${folder} SUBDIRECTORIES)
    foreach(inner ${folders})
        nevaro_targets_below(${inner} inner_targets)
        list(APPEND targets ${inner_targets})
    endforeach()
    set(${result} ${targets} PARENT_SCOPE)
endfunction()

set(test_targets stand_ins write_sample_flows)
if(NEVARO_TESTS)
    nevaro_targets_below(${CMAKE_SOURCE_DIR}/tests targets)
    list(APPEND test_targets ${targets})
endif()
list(JOIN test_targets "|" test_names)

# The umask of whoever installs may close new folders to others, and other programs use some of these, too.
install(CODE "set(folders bin lib share/applications share/doc/nevaro share/icons/hicolor/scalable/apps)
    list(TRANSFORM folders PREPEND \"\$ENV{DESTDIR}\${CMAKE_INSTALL_PREFIX}/\")
    execute_process(COMMAND sh -c [[umask 022 && mkdir -p \"$@\"]] sh \${folders} COMMAND_ERROR_IS_FATAL ANY)")

install(DIRECTORY ${CMAKE_RUNTIME_OUTPUT_DIRECTORY}/ DESTINATION ${NEVARO_PROGRAM_FOLDER} USE_SOURCE_PERMISSIONS
    REGEX "/bin/(lib)?(${test_names})(\\.so)?$" EXCLUDE)
install(DIRECTORY ${CMAKE_SOURCE_DIR}/examples DESTINATION share/doc/nevaro)
install(FILES ${CMAKE_SOURCE_DIR}/src/services/quillon.h ${CMAKE_BINARY_DIR}/src/services/quillon.wsdl DESTINATION share/doc/nevaro)
install(FILES ${CMAKE_SOURCE_DIR}/resources/desktop/nevaro.desktop DESTINATION share/applications)
install(FILES ${CMAKE_SOURCE_DIR}/resources/icons/application-icon.svg DESTINATION share/icons/hicolor/scalable/apps RENAME nevaro.svg)

# The service runs as another user than the one who built, whatever the umask was.
install(CODE "set(programs \"\$ENV{DESTDIR}\${CMAKE_INSTALL_PREFIX}/${NEVARO_PROGRAM_FOLDER}\")
    execute_process(COMMAND chmod -R a+rX,go-w \"\${programs}\" COMMAND_ERROR_IS_FATAL ANY)
    foreach(program Nevaro NevaroWatchdog pdfsplitmerge)
        file(CREATE_LINK ../${NEVARO_PROGRAM_FOLDER}/\${program} \"\$ENV{DESTDIR}\${CMAKE_INSTALL_PREFIX}/bin/\${program}\" SYMBOLIC)
    endforeach()")

# The service's unit file is written by the program. An update renews it, or no later mend of it would reach anybody.
install(CODE "file(GLOB units /etc/systemd/system/*-watchdog.service)
    set(watchdog \"\${CMAKE_INSTALL_PREFIX}/${NEVARO_PROGRAM_FOLDER}/NevaroWatchdog\")
    foreach(unit \${units})
        file(READ \"\${unit}\" text)
        string(FIND \"\${text}\" \"ExecStart=\\\"\${watchdog}\\\"\" place)
        if(\"\$ENV{DESTDIR}\" STREQUAL \"\" AND NOT place EQUAL -1)
            execute_process(COMMAND env -u NEVARO_ROOT \"\${watchdog}\" install COMMAND_ERROR_IS_FATAL ANY)
        endif()
    endforeach()")
