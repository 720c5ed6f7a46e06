# Functions that run.sh and test.sh share: they install missing packages and build the project.

umask 022 # users other than the one who builds must be able to load the libraries

packages=(g++ cmake ninja-build ccache mold libhbaapi-dev libhbaapi2 libpam0g-dev libpam-modules acl libacl1-dev
          iproute2 login passwd default-jdk-headless)
test_packages=(libgtest-dev libgmock-dev libssl-dev libcrypt-dev python3 libxml2-utils mount locales)

# Prints an error and ends the script.
fail() { echo "$0: $*" >&2; exit 1; }

as_root() {
    if [ "$(id -u)" = 0 ]; then "$@"; else sudo "$@"; fi
}

# Ends the script if this machine does not allow simulated hosts.
need_hosts() {
    [ "$(id -u)" = 0 ] || sudo true || fail "simulated hosts need root: run this as root, or install sudo"
    as_root unshare --mount true 2>/dev/null ||
        fail "simulated hosts must be allowed to mount file systems: start this container with --privileged"
}

install_packages() {
    local missing=()
    for package in "$@"; do
        dpkg-query -W -f='${db:Status-Abbrev}' "$package" 2>/dev/null | grep -q '^ii' || missing+=("$package")
    done
    [ ${#missing[@]} = 0 ] && return
    command -v apt-get >/dev/null || fail "this is not a Debian system: install these packages yourself: ${missing[*]}"
    [ "$(id -u)" = 0 ] || command -v sudo >/dev/null || fail "packages are missing: run this as root, or install ${missing[*]}"
    echo "Installing ${missing[*]}"
    as_root apt-get update -qq >/dev/null || fail "apt-get update failed: check the network and the package sources"
    as_root env DEBIAN_FRONTEND=noninteractive \
        apt-get install -y -qq --no-install-recommends "${missing[@]}" >/dev/null || fail "cannot install ${missing[*]}"
}

# Reads the output of Ninja, and prints a line whenever another 5 % of the files have been compiled.
print_progress() {
    local line printed=0 step='^\[([0-9]+)/([0-9]+)\] Building [A-Z]+ object (.*)/CMakeFiles/'
    while IFS= read -r line; do
        [[ $line =~ $step ]] || continue
        local percent=$((BASH_REMATCH[1] * 20 / BASH_REMATCH[2] * 5))
        ((percent > printed)) || continue
        printed=$percent
        printf '%4d %%  after %d:%02d  %s\n' $percent $((SECONDS / 60)) $((SECONDS % 60)) "${BASH_REMATCH[3]}"
    done
}

# build FOLDER OPTION...: configures and builds the project into build/FOLDER. Only .ci/run makes warnings errors: other
# compilers have other warnings, and these must not stop a user's build.
build() {
    local folder=build/$1
    shift
    [ -z "${WARNINGS_ARE_ERRORS:-}" ] || set -- -DCMAKE_COMPILE_WARNING_AS_ERROR=ON "$@"
    # CMake refuses a build folder that was configured before the project was moved.
    grep -qsxF "CMAKE_HOME_DIRECTORY:INTERNAL=$PWD" "$folder/CMakeCache.txt" || set -- --fresh "$@"
    mkdir -p "$folder"
    local log=$folder/build.log
    echo "Building into $folder. The first time this takes some minutes; all output goes to $log."
    { cmake -S . -B "$folder" -G Ninja "$@" && cmake --build "$folder" ${JOBS:+--parallel "$JOBS"}; } 2>&1 |
        tee "$log" | print_progress
    [ "${PIPESTATUS[0]}" = 0 ] && return
    grep -aE -A12 'error:|Error[ :]|undefined reference|FAILED:|not found' "$log" | head -n 60 >&2
    fail "the build failed; all of its output is in $log"
}

# fetch_i386 FOLDER: puts the 32-bit system libraries that the 32-bit build needs into the folder. The packages are only
# unpacked, because installing libhbaapi2:i386 would remove the 64-bit package. If they cannot be downloaded, the
# function builds stand-ins.
fetch_i386() {
    [ -e "$1/libaudit.so.1" ] && return
    local work=$PWD/$1.packages libraries=(libHBAAPI.so.2 libpam.so.0 libacl.so.1)
    mkdir -p "$work/lists/partial" "$1"
    local apt=(apt-get -qq -o APT::Architectures=i386 -o APT::Architecture=i386 -o Dir::State::Lists="$work/lists"
               -o Dir::State::status=/dev/null -o Dir::Cache="$work" -o APT::Sandbox::User="$(id -un)"
               -o Debug::NoLocking=true)
    if (cd "$work" && "${apt[@]}" update && "${apt[@]}" download libhbaapi2 libpam0g libaudit1 libcap-ng0 libacl1) \
        >/dev/null; then
        for package in "$work"/*.deb; do dpkg-deb -x "$package" "$work/files" || fail "cannot unpack $package"; done
        find "$work/files" -name 'lib*.so.*' -exec cp -P {} "$1" \;
    else
        echo "The 32-bit system libraries cannot be downloaded. The 32-bit library is tested with stand-ins for them."
        for library in "${libraries[@]}"; do
            gcc -m32 -shared -fPIC -Iinclude "simulation/i386/system/${library%%.*}.c" -Wl,-soname,$library \
                -o "$1/$library" || fail "cannot build the stand-in for $library"
        done
    fi
    rm -r "$work"
    for library in "${libraries[@]}"; do ln -sf $library "$1/${library%.*}"; done
}

# Builds the 32-bit library into build/i386/lib, with the 32-bit simulated adapters that its tests need.
build_i386() {
    install_packages "${packages[@]}" g++-multilib
    fetch_i386 build/i386/system
    build i386 -DCMAKE_BUILD_TYPE=Release --toolchain "$PWD/cmake/i386.cmake"
}
