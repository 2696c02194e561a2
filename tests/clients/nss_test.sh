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

check_mail() {
    cmsutil -S -d profile -N "Test card:$1" -f pin -H SHA256 -T -i letter -o signature
    verify=(openssl cms -verify -binary -inform DER -in signature -CAfile authority.pem)
    "${verify[@]}" -content letter
    refuses "${verify[@]}" -content forged-letter
}

# Signed mail, with keys that NSS makes on the card and certificates of an authority.
openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -keyout authority.key \
    -out authority.pem -subj /CN=Authority -addext keyUsage=keyCertSign
certutil -A -d profile -n Authority -t ,C, -i authority.pem
head -c 100 /dev/urandom >noise
for key in "${new_nss_keys[@]}"; do
    name=${key%% *}
    certutil -R -d profile -h "Test card" -k $key -s CN=$name -z noise -f pin -a -o request
    openssl x509 -req -in request -CA authority.pem -CAkey authority.key -out $name.pem
    certutil -A -d profile -h "Test card" -n $name -t ,, -i $name.pem -f pin
    check_mail $name
done
openssl cms -encrypt -binary -in letter -outform DER -out enciphered rsa.pem
cmsutil -D -d profile -f pin -i enciphered | cmp - letter

# A key that was made elsewhere, in the place of the one made here.
certutil -F -d profile -h "Test card" -f pin -n "Test card:rsa"
openssl req -newkey rsa:2048 -nodes -keyout backup.key -subj /CN=backup |
    openssl x509 -req -CA authority.pem -CAkey authority.key -out backup.pem
openssl pkcs12 -export -inkey backup.key -in backup.pem -name backup -passout file:pin -out backup
pk12util -i backup -d profile -h "Test card" -k pin -w pin
check_mail backup
# And one made here in its place again: nothing of the other is left.
certutil -F -d profile -h "Test card" -f pin -n "Test card:backup"
certutil -G -d profile -h "Test card" -k rsa -g 2048 -f pin -z noise

if [ ${#keys[@]} = 2 ]; then
    "$derive" profile "Test card:${certificates[1]}" "$(<pin)"
fi

# RSA-PSS, as in TLS 1.3.
if $signs_pss; then
    certutil -S -x -d profile -h "Test card" -k $rsa_id --pss-sign -n pss -s CN=pss -t ,, -m 1 -f pin
    certutil -L -d profile -n "Test card:pss" -a >pss.pem
    openssl verify -check_ss_sig -CAfile pss.pem pss.pem
fi
