# Gives a test a card and a directory of its own. Sourced with the test's arguments: the PKCS#11
# library, nss-derive, and the kind of card. That is "ias" or "p15" for a card in a reader, with which
# with-ias-card or with-p15-card runs the test, or the path of testtoken-setup for one made of files.
# The test ends at the first command that fails, which is the last one that it prints.
set -euo pipefail

library=$1
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
cd "$work"

# The labels of the card's keys, the RSA key first, and of their certificates in the same order.
keys=("RSA key" "EC key")
certificates=("RSA key certificate" "EC key certificate")
rsa_id=45
signs_pss=true
# What the card has free places for, as p11tool and certutil are told.
new_key=(ecdsa --curve secp256r1)
new_nss_keys=("rsa -g 2048" "ec -q nistp256")
echo 1234 >pin
case $3 in
    ias) ;;
    p15)
        keys=("Signing key")
        certificates=("Signing certificate")
        signs_pss=false
        new_key=(rsa --bits 2048)
        new_nss_keys=("rsa -g 2048")
        ;;
    *)
        export VC_PATH=$work/configuration
        "$3" "$VC_PATH"
        certificates=("${keys[@]}")
        rsa_id=01
        new_key=(ecdsa --curve secp384r1)
        echo 123456 >pin
        ;;
esac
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
    # Its socket's path has no quotes.
    eval "$(env -u TMPDIR ssh-agent -P "$(realpath "$library")")"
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
