#!/usr/bin/env bash
# NSS, the crypto library of Firefox, Thunderbird and Chromium.
source "$(dirname "$0")/prepare.sh"
derive=$2

use_nss
# It ends with a failure where a reader has no card.
(modutil -dbdir profile -list p11mux || true) | grep "Token Name: Test card"

certutil -L -d profile -h all >listed
certutil -K -d profile -h all -f pin >keys
for i in "${!keys[@]}"; do
    grep -E "^Test card:${certificates[i]} +u,u,u" listed
    grep -E "^<.*(rsa|ec) .* ${keys[i]}$" keys
done
refuses certutil -K -d profile -h "Test card" -f wrong-pin

if [ ${#keys[@]} = 2 ]; then
    "$derive" profile "Test card:${certificates[1]}" "$(<pin)"
fi

# RSA-PSS, as in TLS 1.3.
if $signs_pss; then
    certutil -S -x -d profile -h "Test card" -k $rsa_id --pss-sign -n pss -s CN=pss -t ,, -m 1 -f pin
    certutil -L -d profile -n "Test card:pss" -a >pss.pem
    openssl verify -check_ss_sig -CAfile pss.pem pss.pem
fi
