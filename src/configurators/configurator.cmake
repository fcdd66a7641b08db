# Builds one plug-in into bin/plugins/<library>, with its application scripts in the folder "scripts" beside it.
#
#   nevaro_configurator(zeAcrobat acrobat Acrobat [SCRIPTS | SCRIPTS_FROM folder])
#
# The arguments are library, folder and element type. SCRIPTS_FROM takes the scripts of another configurator. What the folder holds,
# and what else a configurator needs, stands in CONTRIBUTING.md.

set(frame ${CMAKE_CURRENT_LIST_DIR}/frame)

function(read_template file result)
    set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${file})
    file(READ ${file} text)
    string(CONFIGURE "${text}" text @ONLY)
    set(${result} "${text}" PARENT_SCOPE)
endfunction()

# The six fields of a step that is set to "Use script".
function(step_fields STEP PURPOSE result)
    read_template(${frame}/definitions/step_fields.xml.in fields)
    set(${result} "${fields}" PARENT_SCOPE)
endfunction()

step_fields(Open opening OPEN_FIELDS)
step_fields(Command command COMMAND_FIELDS)
step_fields(SaveAs saving SAVE_AS_FIELDS)
read_template(${frame}/scripts/job_functions.js JOB_FUNCTIONS)

function(copy_scripts library folder)
    file(GLOB scripts CONFIGURE_DEPENDS ${folder}/scripts/*)
    foreach(script ${scripts} ${frame}/scripts/Command_None.js)
        cmake_path(GET script FILENAME name)
        string(REGEX REPLACE "\\.in$" "" name ${name})
        configure_file(${script} ${CMAKE_BINARY_DIR}/bin/plugins/${library}/scripts/${name} @ONLY)
    endforeach()
endfunction()

function(nevaro_configurator library folder ELEMENT)
    cmake_parse_arguments(ARG "SCRIPTS" "SCRIPTS_FROM" "" ${ARGN})
    if(ARG_SCRIPTS)
        set(ARG_SCRIPTS_FROM ${folder})
    endif()
    nevaro_target(${library} PLUGIN FOLDERS ${folder} LINKS configurator_frame)
    set_target_properties(${library} PROPERTIES PREFIX lib)
    add_dependencies(configurators ${library})

    file(GLOB template ${folder}/*.xml ${folder}/*.xml.in)
    set(definition ${CMAKE_CURRENT_BINARY_DIR}/${ELEMENT}.xml)
    configure_file(${template} ${definition} @ONLY)
    set_source_files_properties(${definition} PROPERTIES QT_RESOURCE_ALIAS ${ELEMENT}.xml)
    qt_add_resources(${library} ${folder} PREFIX /elements BASE ${folder} FILES ${definition} ${folder}/img_${ELEMENT}_Large.png)
    if(ARG_SCRIPTS_FROM)
        copy_scripts(${library} ${ARG_SCRIPTS_FROM})
    endif()
endfunction()
