#!/usr/bin/env bash
# GnuTLS: p11tool and certtool.
source "$(dirname "$0")/prepare.sh"

card() { p11tool --provider "$library" --batch "$@"; }
export GNUTLS_PIN=$(<pin)

card --list-tokens | grep "Label: Test card"
[ "$(card --list-all | grep -c "Type: Private key")" = 0 ]
[ "$(card --login --list-all | grep -c "Type: Private key")" = 2 ]
for i in 1 2; do GNUTLS_PIN=$(<wrong-pin) refuses card --login --list-all; done
card --list-tokens | grep "Final uPIN attempt"

for key in RSA EC; do
    card --export "pkcs11:object=$key%20key${certificate// /%20};type=cert" --outfile $key.pem
    certtool --provider "$library" --p7-detached-sign --load-certificate $key.pem \
        --load-privkey "pkcs11:object=$key%20key;type=private" --infile letter --outfile signature
    verify=(openssl cms -verify -binary -inform PEM -in signature -CAfile $key.pem)
    "${verify[@]}" -content letter
    refuses "${verify[@]}" -content forged-letter
done
card --login --sign-params RSA-PSS --test-sign "pkcs11:object=RSA%20key;type=private"

card --login --generate-privkey ecdsa --curve $curve --label new --outfile new.pub pkcs11:
card --login --test-sign "pkcs11:object=new;type=private"
[ "$(card --login --list-all | grep -c "Label: new")" = 2 ]
card --login --delete "pkcs11:object=new"
[ "$(card --login --list-all | grep -c "Label: .* key")" = 6 ]
