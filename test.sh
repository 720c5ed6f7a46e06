#!/usr/bin/env bash
# Builds the project for tests, and runs them:
#   ./test.sh            runs all tests with the address sanitizer and the undefined-behaviour sanitizer
#   ./test.sh tsan       runs the tests that use several threads, with the thread sanitizer
#   ./test.sh i386       builds the 32-bit library, and tests it together with 64-bit programs
#   ./test.sh reference  checks the comments of the public headers, and writes their reference to build/reference
#   ./test.sh bench      builds the benchmarks into build/release/bin; the comment in each source says how to run it
# The first two pass further arguments to ctest, such as -R common/Settings.
set -u
cd -P "$(dirname "$0")" || exit 1
. cmake/build.sh

if [ "${1:-}" = reference ]; then
    install_packages doxygen
    for header in include/*.h; do
        grep -qF "| ${header##*/} |" docs/reference/mainpage.md ||
            fail "add ${header##*/} to the list of headers in docs/reference/mainpage.md"
    done
    rm -rf build/reference
    mkdir -p build
    if ! problems=$(doxygen docs/reference/Doxyfile 2>&1); then
        sort -uV <<<"$problems" >&2 # Doxygen can report a place several times
        fail "Doxygen has found errors in the comments above"
    fi
    echo "The reference begins at build/reference/index.html."
    exit
fi

if [ "${1:-}" = i386 ]; then
    need_hosts
    install_packages "${packages[@]}" qemu-user
    build release -DCMAKE_BUILD_TYPE=Release
    build_i386
    exec build/release/bin/simhost --scenario none --net i386=10.32.32.1 -- simulation/i386/proofs.sh "$PWD/build"
fi

if [ "${1:-}" = bench ]; then
    install_packages "${packages[@]}" "${test_packages[@]}" libbenchmark-dev
    build release -DCMAKE_BUILD_TYPE=Release -DBUILD_BENCHMARKS=ON
    exit
fi

sanitizer=address
folder=test
select=()
if [ "${1:-}" = tsan ]; then
    shift
    sanitizer=thread
    folder=tsan
    select=(-L threads)
elif [[ ${1:--} != -* ]]; then
    fail "unknown argument \"$1\"; use tsan, i386, reference, bench, or options of ctest"
fi

need_hosts
install_packages "${packages[@]}" "${test_packages[@]}"
build $folder -DCMAKE_BUILD_TYPE=None -DCMAKE_CXX_FLAGS="-O0 -g1" -DCMAKE_C_FLAGS="-O0 -g1" \
    -DSANITIZE=$sanitizer -DBUILD_TESTS=ON
need_hosts # asks for the password of sudo again, if it has expired during the build
exec ctest --test-dir build/$folder --parallel "${JOBS:-$(nproc)}" --output-on-failure --no-tests=error \
    "${select[@]}" "$@"
