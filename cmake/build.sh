# Shared by run.sh and test.sh: installs what is missing and builds. Every failure ends with one line.

umask 022 # other accounts load the libraries

packages=(g++ cmake ninja-build ccache mold libhbaapi-dev libhbaapi2 libpam0g-dev libpam-modules acl libacl1-dev
          iproute2 login passwd default-jdk-headless)
test_packages=(libgtest-dev libgmock-dev libssl-dev libcrypt-dev python3 libxml2-utils mount locales)

fail() { echo "$0: $*" >&2; exit 1; }

as_root() {
    if [ "$(id -u)" = 0 ]; then "$@"; else sudo "$@"; fi
}

# Ends the script where nobody can make a simulated host.
need_hosts() {
    [ "$(id -u)" = 0 ] || sudo true || fail "simulated hosts need root or sudo"
    as_root unshare --mount true 2>/dev/null ||
        fail "simulated hosts need the right to mount: start this container with it, such as by --privileged"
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
    as_root env DEBIAN_FRONTEND=noninteractive \
        apt-get install -y -qq --no-install-recommends "${missing[@]}" >/dev/null || fail "cannot install ${missing[*]}"
}

# Reads what Ninja prints, and tells each further twentieth of its work with the folder that it has come to.
tell_progress() {
    local line told=0 step='^\[([0-9]+)/([0-9]+)\] Building [A-Z]+ object (.*)/CMakeFiles/'
    while IFS= read -r line; do
        [[ $line =~ $step ]] || continue
        local percent=$((BASH_REMATCH[1] * 20 / BASH_REMATCH[2] * 5))
        ((percent > told)) || continue
        told=$percent
        printf '%4d %%  after %d:%02d  %s\n' $percent $((SECONDS / 60)) $((SECONDS % 60)) "${BASH_REMATCH[3]}"
    done
}

# build FOLDER OPTION...: configures and builds into build/FOLDER. Warnings are errors where .ci/run has built: another
# compiler finds other things, and nobody's first build fails for them.
build() {
    local folder=build/$1
    shift
    [ -z "${WARNINGS_ARE_ERRORS:-}" ] || set -- -DCMAKE_COMPILE_WARNING_AS_ERROR=ON "$@"
    # After the project was moved.
    grep -qsxF "CMAKE_HOME_DIRECTORY:INTERNAL=$PWD" "$folder/CMakeCache.txt" || set -- --fresh "$@"
    mkdir -p "$folder"
    local log=$folder/build.log
    echo "Building into $folder. The first time this takes some minutes; all output goes to $log."
    { cmake -S . -B "$folder" -G Ninja "$@" && cmake --build "$folder" ${JOBS:+--parallel "$JOBS"}; } 2>&1 |
        tee "$log" | tell_progress
    [ "${PIPESTATUS[0]}" = 0 ] && return
    grep -aE -A12 'error:|Error[ :]|undefined reference|FAILED:|not found' "$log" | head -n 60 >&2
    fail "the build failed; all of its output is in $log"
}

# fetch_i386 FOLDER: puts the 32-bit libraries that ours needs into the folder. They are only unpacked, with package
# lists of their own: installing libhbaapi2:i386 would remove the 64-bit package. Without a network, stand-ins serve.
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
        echo "The 32-bit system libraries cannot be downloaded: ours is tried with stand-ins, not with the real ones."
        for library in "${libraries[@]}"; do
            gcc -m32 -shared -fPIC -Iinclude "simulation/i386/system/${library%%.*}.c" -Wl,-soname,$library \
                -o "$1/$library" || fail "cannot build the stand-in for $library"
        done
    fi
    rm -r "$work"
    for library in "${libraries[@]}"; do ln -sf $library "$1/${library%.*}"; done
}

# Builds the 32-bit library into build/i386/lib, with the simulated adapters that it needs to run here.
build_i386() {
    install_packages "${packages[@]}" g++-multilib
    fetch_i386 build/i386/system
    build i386 -DCMAKE_BUILD_TYPE=Release --toolchain "$PWD/cmake/i386.cmake"
}
