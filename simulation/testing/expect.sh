# For tests that are scripts. They change the host that they run on.
[ -e /run/simhost/started ] || { echo "$0: only for a simulated host, which ./test.sh starts" >&2; exit 1; }

# expect WHAT WANTED FOUND
expect() {
    [ "$2" = "$3" ] && echo "ok: $1" && return
    echo "FAILED: $1: \"$3\" in place of \"$2\"" >&2
    exit 1
}
