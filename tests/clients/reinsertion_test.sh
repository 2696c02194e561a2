#!/usr/bin/env bash
# The card is pulled and put back while programs run. They sign again, but not without the PIN.
source "$(dirname "$0")/prepare.sh"

# The agent keeps the keys of a card that has gone until it is told to drop them.
start_agent
ssh-add -s "$library"
ssh-keygen -D "$library" | head -1 >key.pub
sign() { ssh-keygen -Y sign -f key.pub -n file <letter >signature; }
sign
move_card pull
refuses sign
move_card insert
refuses sign
ssh-add -e "$library"
PIN_FILE=wrong-pin refuses ssh-add -s "$library"
ssh-add -s "$library"
sign

use_nss
coproc "$(dirname "$2")/nss-sign" profile "Test card:RSA key$certificate"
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
