#!/usr/bin/env bash
# One program signs without end while others use the card, too, or are killed while they do.
source "$(dirname "$0")/prepare.sh"

start_agent
ssh-add -s "$library"
ssh-keygen -D "$library" | head -1 >key.pub
sign() {
    while [ ! -e stop ]; do
        ssh-keygen -q -Y sign -f key.pub -n file <letter >signature
        echo >>signed
    done
}
sign &
signer=$!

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
    "${card[@]}" --test-sign "pkcs11:object=RSA%20key;type=private" &
    sleep 0.$((RANDOM % 2))$((RANDOM % 10))
    kill -9 $! || true
    wait $! || true
done
before=$(wc -l <signed)
until [ "$(wc -l <signed)" -gt $((before + 2)) ]; do sleep 0.1; done
touch stop
wait $signer
"${card[@]}" --test-sign "pkcs11:object=RSA%20key;type=private"
