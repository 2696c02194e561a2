#!/usr/bin/env bash
# The card is pulled and put back while programs run. They sign again, but not without the PIN.
source "$(dirname "$0")/prepare.sh"

# The agent keeps the keys of a card that has gone until it is told to drop them.
start_agent
ssh-add -s "$library"
ssh-keygen -D "$library" | head -1 >key.pub
sign() { ssh-keygen -Y sign -f key.pub -n file <letter; }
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
# Asks until the program has noticed what happened to the card.
expect() {
    local answer=$3
    while [ "$answer" = "$3" ]; do
        echo "$1" >&"${COPROC[1]}"
        read -r answer <&"${COPROC[0]}"
    done
    [ "$answer" = "$2" ]
}
pin=$(<pin)
expect "" refused
expect "$pin" signed
expect "" signed
for i in 1 2; do
    move_card pull
    expect "" "no card" signed
    move_card insert
    expect "" refused "no card"
    expect "$pin" signed
done
