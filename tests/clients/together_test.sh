#!/usr/bin/env bash
# A mail program signs without end while others change the card, or are killed while they use it.
source "$(dirname "$0")/prepare.sh"

use_nss
yes "$(<pin)" | "$(dirname "$2")/nss-sign" profile "Test card:${certificates[0]}" >answers &
mail=$!

export GNUTLS_PIN=$(<pin)
card=(p11tool --provider "$library" --batch --login)
openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -keyout /dev/null \
    -out new.pem -subj /CN=New
for i in 1 2 3; do
    "${card[@]}" --write --load-certificate new.pem --label new$i --id 0$i pkcs11:
    "${card[@]}" --export "pkcs11:object=new$i;type=cert" | diff -B - new.pem
    "${card[@]}" --delete "pkcs11:object=new$i"
done

for i in {1..20}; do
    "${card[@]}" --test-sign "pkcs11:object=${keys[0]// /%20};type=private" &
    sleep 0.$((RANDOM % 2))$((RANDOM % 10))
    kill -9 $! || true
    wait $! || true
done
before=$(wc -l <answers)
until [ "$(wc -l <answers)" -gt $((before + 2)) ]; do sleep 0.1; done
kill $mail
[ "$(sort -u answers)" = signed ]
