#!/usr/bin/env bash
# The card is pulled and put back. The same agent signs again, but not without the PIN.
source "$(dirname "$0")/prepare.sh"

start_agent
ssh-add -s "$library"
ssh-keygen -D "$library" | head -1 >key.pub
sign() { ssh-keygen -Y sign -f key.pub -n file <letter >signature; }
sign
move_card pull
refuses sign
move_card insert
refuses sign
# The agent keeps the keys of a card that has gone until it is told to drop them.
ssh-add -e "$library"
PIN_FILE=wrong-pin refuses ssh-add -s "$library"
ssh-add -s "$library"
sign
