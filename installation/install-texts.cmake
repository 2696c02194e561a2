# Installs the settings and the file for p11-kit. Both name the prefix, which is only known now.
get_filename_component(prefix "${CMAKE_INSTALL_PREFIX}" ABSOLUTE)

# The libraries look there: see config_file.h.
set(settings "${prefix}/etc/VellumClient")
if(prefix STREQUAL "/usr")
    set(settings /etc/VellumClient)
endif()

function(install_text template target)
    get_filename_component(directory "${target}" DIRECTORY)
    file(INSTALL "${template}" DESTINATION "${directory}") # also below DESTDIR
    file(READ "${template}" text)
    string(CONFIGURE "${text}" text @ONLY)
    file(WRITE "$ENV{DESTDIR}${target}" "${text}")
endfunction()

install_text("${templates}/p11mux.module" "${prefix}/${p11kit_modules}/p11mux.module")

# What the administrator has stays as it is.
file(GLOB_RECURSE names RELATIVE "${templates}/settings" "${templates}/settings/*")
foreach(name ${names})
    if(NOT EXISTS "$ENV{DESTDIR}${settings}/${name}")
        install_text("${templates}/settings/${name}" "${settings}/${name}")
    endif()
endforeach()

# Each user makes a file of his own there.
set(users "$ENV{DESTDIR}${settings}/Settings")
if(NOT EXISTS "${users}")
    execute_process(COMMAND install -d -m 1777 "${users}" COMMAND_ERROR_IS_FATAL ANY)
endif()
