# Gives a test a card and a directory of its own. Sourced with the test's arguments: the PKCS#11
# library, nss-derive, and testtoken-setup for a card made of files. Without that with-ias-card runs
# the test. The test ends at the first command that fails, which is the last one that it prints.
set -euo pipefail

library=$1
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
cd "$work"

if [ $# = 3 ]; then
    export VC_PATH=$work/configuration
    "$3" "$VC_PATH"
    echo 123456 >pin
    certificate=
    curve=secp384r1
    rsa_id=01
else
    echo 1234 >pin
    certificate=" certificate" # stands behind the key's name
    curve=secp256r1 # of the card's free place for a key
    rsa_id=45
fi
echo 999999 >wrong-pin
echo "I owe you 10 euros." >letter
echo "I owe you 99 euros." >forged-letter

# An abort or a crash is no refusal.
refuses() {
    local status=0
    "$@" || status=$?
    case $status in 0 | 134 | 139) return 1 ;; esac
}

# OpenSSH's agent, which is ended with the test.
start_agent() {
    # How it asks for a PIN without a terminal.
    export SSH_ASKPASS=$work/ask SSH_ASKPASS_REQUIRE=force
    printf '#!/bin/sh\ncat "%s/${PIN_FILE-pin}"\n' "$work" >ask
    chmod +x ask
    eval "$(ssh-agent -P "$(realpath "$library")")"
    trap 'kill $SSH_AGENT_PID; rm -rf "$work"' EXIT
}

# The directory "profile", as programs with NSS have one.
use_nss() {
    mkdir profile
    certutil -N -d profile --empty-password
    modutil -dbdir profile -force -add p11mux -libfile "$library" -mechanisms FRIENDLY
}

# "pull" or "insert", for a card in a reader.
move_card() {
    echo "$1" >"$VC_PATH/reader"
    read -r <"$VC_PATH/moved"
}

set -x
