# Makes the directories, and installs the settings and the file for p11-kit. Both name the prefix, which
# is only known now.
get_filename_component(prefix "${CMAKE_INSTALL_PREFIX}" ABSOLUTE)

# The libraries look there: see config_file.h.
set(settings "${prefix}/etc/VellumClient")
if(prefix STREQUAL "/usr")
    set(settings /etc/VellumClient)
endif()

# Others can use it also where the umask of who installs gives them no rights.
function(make_directory directory mode)
    if(NOT EXISTS "$ENV{DESTDIR}${directory}")
        execute_process(COMMAND install -d -m ${mode} "$ENV{DESTDIR}${directory}"
                        COMMAND_ERROR_IS_FATAL ANY)
    endif()
endfunction()

function(install_text template target)
    get_filename_component(directory "${target}" DIRECTORY)
    make_directory("${directory}" 755)
    file(INSTALL "${template}" DESTINATION "${directory}") # also below DESTDIR
    file(READ "${template}" text)
    string(CONFIGURE "${text}" text @ONLY)
    file(WRITE "$ENV{DESTDIR}${target}" "${text}")
endfunction()

make_directory("${prefix}/bin" 755)
make_directory("${prefix}/lib/VellumClient" 755)
install_text("${templates}/p11mux.module" "${prefix}/${p11kit_modules}/p11mux.module")
list(APPEND CMAKE_INSTALL_MANIFEST_FILES "${prefix}/${p11kit_modules}/p11mux.module")

# What the administrator has stays as it is.
file(GLOB_RECURSE names RELATIVE "${templates}/settings" "${templates}/settings/*")
foreach(name ${names})
    if(NOT EXISTS "$ENV{DESTDIR}${settings}/${name}")
        install_text("${templates}/settings/${name}" "${settings}/${name}")
    endif()
    list(APPEND CMAKE_INSTALL_MANIFEST_FILES "${settings}/${name}")
endforeach()

# Each user makes a file of his own there.
make_directory("${settings}/Settings" 1777)
