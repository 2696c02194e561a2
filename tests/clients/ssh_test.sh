#!/usr/bin/env bash
# OpenSSH: the card's keys in the agent.
source "$(dirname "$0")/prepare.sh"

start_agent
PIN_FILE=wrong-pin refuses ssh-add -s "$library"
ssh-add -s "$library"
ssh-keygen -D "$library" | tee keys
[ "$(wc -l <keys)" = ${#keys[@]} ]
while read -r key; do
    echo "$key" >key.pub
    echo "me $key" >signers
    ssh-keygen -Y sign -f key.pub -n file letter
    verify=(ssh-keygen -Y verify -f signers -I me -n file -s letter.sig)
    "${verify[@]}" <letter
    refuses "${verify[@]}" <forged-letter
    rm letter.sig
done <keys
ssh-add -e "$library"
refuses ssh-add -l
