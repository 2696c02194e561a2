#!/usr/bin/env bash
# What `cmake --install` leaves for the whole machine and for one user, who then names a new card type.
# Arguments: the build directory and the program that puts cards into the readers.
set -euo pipefail
build=$1
testcard=$2
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
cd "$work"
unset VC_PATH VC_SYSTEM_PATH
set -x

(umask 077 && DESTDIR=$work/machine cmake --install "$build" --prefix /usr)
[ -z "$(find machine/* ! -perm -004)" ]
module=machine$(pkg-config --variable=p11_module_configs p11-kit-1)/p11mux.module
[ -f "machine$(sed -n 's/^module: //p' "$module")" ]
[ -f "machine$(sed -n 's/^Name: //p' machine/etc/VellumClient/p11mux/*_IAS_V4_Module/conf)" ]
[ "$(stat -c %a machine/etc/VellumClient/Settings)" = 1777 ]
if grep -rF -e "$build" -e "$work" machine; then exit 1; fi

own=$work/own
cmake --install "$build" --prefix "$own"
[ -x "$(sed -n 's/^usr: //p' "$own/etc/VellumClient/libconf")/bin/PinPrompter" ]
[ -x "$own/bin/BioPrompter" ]

# As the README tells.
atr=3B8F8001804F0CA0000003060300030000000068 aid=F04941532D41504C4554
cd "$own/etc/VellumClient"
printf '%s\n' 'Card: my card' "ATR: $atr" "ATRMASK: ${atr//?/F}" >>atr.cnf
echo 'Card: my card' >>SCU/SCUIasVellumV4/SupportedSmartCards/conf
touch "SCU/SCUIasVellumV4/SupportedAIDs/$aid"
cd "$work"

cp -r own/etc settings
cmake --install "$build" --prefix "$own"
diff -r settings own/etc

export GNUTLS_PIN=1234
p11tool="p11tool --provider $(sed -n 's/^module: //p' own/share/p11-kit/modules/p11mux.module)"
"$testcard" "$p11tool --list-tokens | grep 'Label: Test card' &&
    $p11tool --login --test-sign 'pkcs11:object=RSA%20key;type=private'"
