# For tests that are scripts.

# expect WHAT WANTED FOUND
expect() {
    [ "$2" = "$3" ] && echo "ok: $1" && return
    echo "FAILED: $1: \"$3\" in place of \"$2\"" >&2
    exit 1
}
