#!/usr/bin/env bash
# Mail that NSS signs with new keys on the card.
source "$(dirname "$0")/prepare.sh"

use_nss

check_mail() {
    cmsutil -S -d profile -N "Test card:$1" -f pin -H SHA256 -T -i letter -o signature
    verify=(openssl cms -verify -binary -inform DER -in signature -CAfile authority.pem)
    "${verify[@]}" -content letter
    refuses "${verify[@]}" -content forged-letter
}

# Keys that NSS makes on the card, with certificates of an authority.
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
