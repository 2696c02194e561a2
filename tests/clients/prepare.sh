# Gives a test a card and a directory of its own. Sourced with the test's arguments: the PKCS#11
# library and testtoken-setup. The test ends at the first command that fails, which is the last one
# that it prints.
set -euo pipefail

library=$1
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
cd "$work"

export VC_PATH=$work/configuration
"$2" "$VC_PATH"
echo 123456 >pin
echo 999999 >wrong-pin
echo "I owe you 10 euros." >letter
echo "I owe you 99 euros." >forged-letter

# An abort or a crash is no refusal.
refuses() {
    local status=0
    "$@" || status=$?
    case $status in 0 | 134 | 139) return 1 ;; esac
}

set -x
