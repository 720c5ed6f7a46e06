# Functions for tests that are shell scripts. These scripts change the host on which they run, so they refuse to run on
# a real one.
[ -e /run/simhost/started ] || { echo "$0 runs only on a simulated host. Use ./test.sh to run it." >&2; exit 1; }

# expect WHAT EXPECTED ACTUAL: ends the script with an error if the two values differ.
expect() {
    [ "$2" = "$3" ] && echo "ok: $1" && return
    echo "FAILED: $1: got \"$3\", expected \"$2\"" >&2
    exit 1
}
