#!/usr/bin/env bash
# Builds with sanitizers and runs the tests:
#   ./test.sh            everything, under the address and undefined-behaviour sanitizers
#   ./test.sh tsan       the threaded tests, under the thread sanitizer
# Further arguments go to ctest, such as -R common/Settings.
set -u
cd "$(dirname "$0")" || exit 1
. cmake/build.sh

sanitizer=address
folder=test
select=()
if [ "${1:-}" = tsan ]; then
    shift
    sanitizer=thread
    folder=tsan
    select=(-L threads)
fi

install_packages "${packages[@]}" "${test_packages[@]}"
build $folder -DCMAKE_BUILD_TYPE=None -DCMAKE_CXX_FLAGS="-O0 -g1" -DCMAKE_C_FLAGS="-O0 -g1" \
    -DSANITIZE=$sanitizer -DBUILD_TESTS=ON
[ "$(id -u)" = 0 ] || sudo -v || fail "simulated hosts need root or sudo"
exec ctest --test-dir build/$folder --parallel "${JOBS:-$(nproc)}" --output-on-failure "${select[@]}" "$@"
