#!/usr/bin/env bash
# Shows the card in the reader and signs a letter with it, for ./demo. Takes the PKCS#11 library and the
# labels of an RSA key on the card and of its certificate; the PIN is in GNUTLS_PIN.
set -euo pipefail
library=$1
key="pkcs11:object=${2// /%20};type=private"
certificate="pkcs11:object=${3// /%20};type=cert"
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT

echo
p11tool --provider "$library" --list-tokens | grep -E "^Token|Label|Serial"
p11tool --provider "$library" --login --list-all | grep -E "^Object|Type|Label"
p11tool --provider "$library" --export "$certificate" --outfile "$work/certificate"

verify() {
    openssl cms -verify -binary -inform PEM -in "$work/signature" -CAfile "$work/certificate" \
        -content "$work/letter" -out /dev/null 2>/dev/null
}

echo
echo "I owe you 10 euros." | tee "$work/letter"
certtool --provider "$library" --p7-detached-sign --load-privkey "$key" \
    --load-certificate "$work/certificate" --infile "$work/letter" --outfile "$work/signature"
verify
echo "  Signed with the card's RSA key. OpenSSL finds the signature good."
echo "I owe you 99 euros." | tee "$work/letter"
if verify; then
    echo "  The signature is good for this letter too!"
    exit 1
fi
echo "  OpenSSL refuses the same signature for this letter."
