# Shared by run.sh and test.sh: installs what is missing and builds. Every failure ends with one line.

packages=(g++ cmake ninja-build ccache mold libhbaapi-dev libhbaapi2 libpam0g-dev libpam-modules acl libacl1-dev
          iproute2 login passwd openjdk-17-jdk-headless)
test_packages=(libgtest-dev libgmock-dev libssl-dev)

fail() { echo "$0: $*" >&2; exit 1; }

as_root() {
    if [ "$(id -u)" = 0 ]; then "$@"; else sudo "$@"; fi
}

install_packages() {
    local missing=()
    for package in "$@"; do
        dpkg-query -W -f='${db:Status-Abbrev}' "$package" 2>/dev/null | grep -q '^ii' || missing+=("$package")
    done
    [ ${#missing[@]} = 0 ] && return
    command -v apt-get >/dev/null || fail "needs a Debian system, or these packages: ${missing[*]}"
    [ "$(id -u)" = 0 ] || command -v sudo >/dev/null || fail "needs root or sudo to install ${missing[*]}"
    echo "Installing ${missing[*]}"
    as_root apt-get update -qq >/dev/null || fail "cannot read the list of packages"
    DEBIAN_FRONTEND=noninteractive as_root apt-get install -y -qq --no-install-recommends "${missing[@]}" >/dev/null ||
        fail "cannot install ${missing[*]}"
}

# build FOLDER OPTION...: configures and builds into build/FOLDER.
build() {
    local folder=build/$1
    shift
    mkdir -p "$folder"
    local log=$folder/build.log
    { cmake -S . -B "$folder" -G Ninja "$@" && cmake --build "$folder" ${JOBS:+--parallel "$JOBS"}; } >"$log" 2>&1 && return
    grep -aE -A12 'error:|Error |undefined reference|FAILED:|not found' "$log" | head -n 60 >&2
    fail "the build failed; all of its output is in $log"
}
