# Puts a library or program in the place of the old one in one step: others run that, or start just now.
# Without symbols for debuggers, which name the build directory.
function(install_program built directory mode)
    get_filename_component(name "${built}" NAME)
    set(target "${prefix}/${directory}/${name}")
    set(new "$ENV{DESTDIR}${target}.new")
    message(STATUS "Installing: $ENV{DESTDIR}${target}")
    execute_process(COMMAND install -s -m ${mode} "${built}" "${new}" COMMAND_ERROR_IS_FATAL ANY)
    file(RENAME "${new}" "$ENV{DESTDIR}${target}")
    set(CMAKE_INSTALL_MANIFEST_FILES ${CMAKE_INSTALL_MANIFEST_FILES} "${target}" PARENT_SCOPE)
endfunction()
