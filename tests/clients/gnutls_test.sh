#!/usr/bin/env bash
# GnuTLS: p11tool and certtool.
source "$(dirname "$0")/prepare.sh"

card() { p11tool --provider "$library" --batch "$@"; }
export GNUTLS_PIN=$(<pin)

card --list-tokens | grep "Label: Test card"
[ "$(card --list-all | grep -c "Type: Private key")" = 0 ]
[ "$(card --login --list-all | grep -c "Type: Private key")" = ${#keys[@]} ]
for i in 1 2; do GNUTLS_PIN=$(<wrong-pin) refuses card --login --list-all; done
card --list-tokens | grep "Final uPIN attempt"

for i in "${!keys[@]}"; do
    key="pkcs11:object=${keys[i]// /%20};type=private"
    card --export "pkcs11:object=${certificates[i]// /%20};type=cert" --outfile certificate
    certtool --provider "$library" --p7-detached-sign --load-certificate certificate \
        --load-privkey "$key" --infile letter --outfile signature
    verify=(openssl cms -verify -binary -inform PEM -in signature -CAfile certificate)
    "${verify[@]}" -content letter
    refuses "${verify[@]}" -content forged-letter
done
if $signs_pss; then
    card --login --sign-params RSA-PSS --test-sign "pkcs11:object=${keys[0]// /%20};type=private"
fi

card --login --list-all | grep Label >before
card --login --generate-privkey "${new_key[@]}" --label new --outfile new.pub pkcs11:
card --login --test-sign "pkcs11:object=new;type=private"
[ "$(card --login --list-all | grep -c "Label: new")" = 2 ]
card --login --delete "pkcs11:object=new"
card --login --list-all | grep Label | diff before -
