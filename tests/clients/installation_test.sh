#!/usr/bin/env bash
# What `cmake --install` leaves for the whole machine and for one user, who then names two types of cards.
# Arguments: the build directory and the program that puts cards into the readers.
set -euo pipefail
readme=$(dirname "$0")/../../README.md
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
sed -n 's/^Name: //p' machine/etc/VellumClient/p11mux/*/conf >modules
[ "$(wc -l <modules)" = 2 ]
while read -r module; do [ -f "machine$module" ]; done <modules
[ "$(stat -c %a machine/etc/VellumClient/Settings)" = 1777 ]
if grep -rF -e "$build" -e "$work" machine; then exit 1; fi
diff <(find machine -type f -printf '/%P\n' | sort) <(sort "$build/install_manifest.txt")

eval "$(grep -o '^    sudo rm .*' "$readme" | sed 's/sudo //; s| /| machine/|g')"
[ -z "$(find machine/usr -type f)" ]

chmod a-w "$build/install_manifest.txt" # as one of root is for others
export own="$work/an own place"
cmake --install "$build" --prefix "$own"
[ -x "$(sed -n 's/^usr: //p' "$own/etc/VellumClient/libconf")/bin/PinPrompter" ]
[ -x "$own/bin/BioPrompter" ]
[ "$(readelf --dynamic "$own"/bin/* "$own"/lib/VellumClient/* | grep -c BIND_NOW)" = 5 ]

# What the README tells about new cards, also a second time.
name_card() {
    eval "$(sed -n '/^## Your cards/,/^## /s/^    //p' "$readme" |
        sed "s/sudo //; s|/etc|\"\$own\"&|; s/=SCUIasVellumV4/=$1/; s/3B \.\.\./$2/; s/A0 \.\.\./$3/")"
}
for i in 1 2; do
    name_card SCUIasVellumV4 "3B 8F 80 01 80 4F 0C A0 00 00 03 06 03 00 03 00 00 00 00 68" F04941532D41504C4554
    name_card SCUKestrelV2 "3B 88 80 01 4B 45 53 54 52 4C 56 32 7A" "F0 4B 45 53 54 52 45 4C 56 32"
done

cp -r "$own/etc" settings
# Programs may have the library open, so nobody writes to that file, even if it seems to be up to date.
installed=$own/lib/VellumClient/libp11mux.so
touch -r "$build/lib/libp11mux.so" "$installed"
ln "$installed" open-library
cmake --install "$build" --prefix "$own"
[ ! open-library -ef "$installed" ]
diff -r settings "$own/etc"

export GNUTLS_PIN=1234
p11tool="p11tool --provider '$(sed -n 's/^module: //p' "$own/share/p11-kit/modules/p11mux.module")'"
"$testcard" "[ \$($p11tool --list-tokens | grep -c 'Label: Test card') = 2 ] &&
    $p11tool --login --test-sign 'pkcs11:model=Vellum%20V3;object=RSA%20key;type=private' &&
    $p11tool --login --test-sign 'pkcs11:model=Vellum%20V2;object=Signing%20key;type=private'"
