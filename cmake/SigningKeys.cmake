# The public keys with which the libraries check signed configuration files are compiled in.

find_program(OPENSSL_COMMAND openssl REQUIRED)

# Gives the target the header "<name>_signature_key.h" with VC::<name>_signature_key, a 512-bit RSA
# public key: the signed files have room for no other size.
#
# The key comes from the PEM file that the cache variable VC_<NAME>_PUBLIC_KEY names. Without one the
# build makes a key pair of its own, and <name>_private_key is set to the file with the private key,
# for tests that sign; otherwise that variable is empty.
function(vc_embed_signature_key target name)
    string(TOUPPER VC_${name}_PUBLIC_KEY option)
    set(${option} "" CACHE FILEPATH "PEM file with the public key that checks the signed ${name}")
    set(directory ${CMAKE_CURRENT_BINARY_DIR}/signature-keys)
    set(public_key "${${option}}")
    set(private_key "")
    if(NOT public_key)
        message(STATUS "${option} isn't set: the ${name} is checked with a key made for this build")
        set(private_key ${directory}/${name}-private.pem)
        set(public_key ${directory}/${name}-public.pem)
        if(NOT EXISTS ${public_key})
            file(MAKE_DIRECTORY ${directory})
            execute_process(COMMAND ${OPENSSL_COMMAND} genrsa -out ${private_key} 512
                            ERROR_QUIET COMMAND_ERROR_IS_FATAL ANY)
            execute_process(COMMAND ${OPENSSL_COMMAND} rsa -in ${private_key} -pubout -out ${public_key}
                            ERROR_QUIET COMMAND_ERROR_IS_FATAL ANY)
        endif()
    endif()
    set(${name}_private_key "${private_key}" PARENT_SCOPE)
    set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${public_key})

    execute_process(COMMAND ${OPENSSL_COMMAND} rsa -pubin -in ${public_key} -noout -modulus -text
                    OUTPUT_VARIABLE description ERROR_QUIET)
    string(REGEX MATCH "Modulus=([0-9A-F]+)" found "${description}")
    set(modulus "${CMAKE_MATCH_1}")
    string(REGEX MATCH "Exponent: [0-9]+ \\(0x([0-9a-f]+)\\)" found "${description}")
    set(exponent "0000000${CMAKE_MATCH_1}")
    string(LENGTH "${exponent}" digits)
    if(NOT description MATCHES "\\(512 bit\\)" OR NOT found OR digits GREATER 15)
        message(FATAL_ERROR "${option}: ${public_key} holds no 512-bit RSA public key "
                            "with an exponent of at most 32 bits")
    endif()
    math(EXPR surplus "${digits} - 8")
    string(SUBSTRING "${exponent}" ${surplus} 8 exponent)

    string(REGEX REPLACE "(..)" "0x\\1, " modulus "${modulus}")
    string(REGEX REPLACE "(..)" "0x\\1, " exponent "${exponent}")
    file(CONFIGURE OUTPUT ${directory}/include/${name}_signature_key.h CONTENT
"#pragma once

#include \"Platform/text_signature.h\"

namespace VC {
constexpr SignatureKey ${name}_signature_key = {{${modulus}}, {${exponent}}};
}
")
    target_include_directories(${target} PRIVATE ${directory}/include)
endfunction()
