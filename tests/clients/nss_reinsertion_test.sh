#!/usr/bin/env bash
# The card is pulled and put back while a mail program is open. That signs again, but not without
# the PIN.
source "$(dirname "$0")/prepare.sh"

use_nss
coproc "$(dirname "$2")/nss-sign" profile "Test card:${certificates[0]}"
# Asks with that PIN until the answer is the second argument: programs notice what happens to a card
# a moment later. They sign only where they should.
expect() {
    local answer=
    until
        echo "$1" >&"${COPROC[1]}"
        read -r answer <&"${COPROC[0]}" || exit 1
        [ "$answer" = "$2" ]
    do
        [ "$answer" != signed ]
        sleep 0.1
    done
}
pin=$(<pin)
expect "" refused
expect "$pin" signed
expect "" signed
for i in 1 2; do
    move_card pull
    expect "" "no card"
    move_card insert
    expect "" refused
    expect "$pin" signed
done
# Before the program has looked.
move_card pull
move_card insert
expect "" refused
expect "$pin" signed
