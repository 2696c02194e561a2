#!/bin/bash
# Prints one section of credentials.conf; credentials.md tells its arguments.
set -euo pipefail

section=$1 key=$2 certificate=${3-} holder=${4-}
cat "${@:2}" > /dev/null # ends here when a file is missing

entry() { # name, hexadecimal digits
    local i
    for ((i = 0; i == 0 || i * 200 < ${#2}; ++i)); do
        echo "$1.$((i + 1)) = ${2:i * 200:200}"
    done
}

file_entry() { # name, file
    entry "$1" "$(od -An -v -tx1 "$2" | tr -d ' \n')"
}

numbers() { # of the DER on standard input, those with that type
    openssl asn1parse -inform DER | sed -n "s/.*$1.*://p"
}

# Hides a private number by the public value, as whoever reads the section undoes it.
masked_entry() { # name, digits, public value, length of the mask in digits
    local start=$((16#${3: -2} % 16 * 2)) i result=
    local mask=00${3:start + 2:$4 - 4}00 # from its end on
    for ((i = 0; i < ${#2}; i += 2)); do
        printf -v result '%s%02x' "$result" $((16#${2:i:2} ^ 16#${mask:$4 - 2 - i % $4:2}))
    done
    entry "$1" "$result"
}

rsa_terminal() {
    local values names=(version modulus publicExponent privateExponent p q dP dQ qInv) i
    mapfile -t values < <(openssl rsa -in "$key" -traditional -outform DER 2> /dev/null | numbers INTEGER)
    entry modulus "${values[1]}"
    entry publicExponent "${values[2]}"
    for i in {3..8}; do
        masked_entry "${names[i]}" "${values[i]}" "${values[1]}" $((${#values[1]} / 2))
    done
    file_entry certificate "$certificate"
    file_entry holder "$holder"
}

rsa_card() {
    local values
    mapfile -t values < <(openssl rsa -pubin -in "$key" -RSAPublicKey_out -outform DER 2> /dev/null | numbers INTEGER)
    entry modulus "${values[0]}"
    entry publicExponent "${values[1]}"
}

ec_point() { # more arguments for openssl
    openssl ec -in "$key" "$@" -pubout -conv_form uncompressed -outform DER 2> /dev/null |
        tail -c $((2 * size + 1)) | od -An -v -tx1 | tr -d ' \n'
}

ec_terminal() {
    local point scalar
    point=$(ec_point)
    scalar=$(openssl ec -in "$key" -outform DER 2> /dev/null | numbers 'OCTET STRING' | head -n 1)
    entry x "${point:2:2 * size}"
    entry y "${point:2 + 2 * size}"
    masked_entry d "$scalar" "${point:2}" $((2 * size))
    file_entry certificate "$certificate"
}

echo "[$section]"
size=$(((${section##*[_p]} + 7) / 8)) # of a coordinate
case $section in
    terminal_p*) ec_terminal ;;
    terminal_*) rsa_terminal ;;
    card_p*) entry point "$(ec_point -pubin)" ;;
    card_*) rsa_card ;;
esac
