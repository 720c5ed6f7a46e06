#!/usr/bin/env bash
# Runs the commands of the README as they stand, on a simulated host: readme.sh BUILD-FOLDER COMPILER [OPTION...]
set -eu
build=$1
compiler=("${@:2}")
project=$(cd "$(dirname "$0")/../.." && pwd)
. "$project/simulation/testing/expect.sh"
cd "$project"

# The build lies where the README has it, and what the commands leave there goes with the host.
mkdir /tmp/build
mount -t tmpfs none /tmp/build
for place in release "${build#"$project/build/"}"; do
    mkdir -p "/tmp/build/$place"
    mount --bind "$build" "/tmp/build/$place"
done
mount --move /tmp/build build

# standIn PROGRAM COMMAND...: what a host without it, or a sanitized build, asks for.
standIn() { printf '#!/bin/sh\nexec %s "$@"\n' "${*:2}" >"/usr/local/bin/$1" && chmod 755 "/usr/local/bin/$1"; }
standIn sudo env
standIn cc "${compiler[@]}"
standIn java env ASAN_OPTIONS=detect_leaks=0:handle_segv=0:intercept_tls_get_addr=0 \
    "LD_PRELOAD=$("${compiler[@]}" -print-file-name=libasan.so)" "$(command -v java)"
PATH=/usr/local/bin:$PATH

# run WORDS: the commands below the line of the README that has the words.
run() {
    local commands
    commands=$(awk -v words="$1" '/^    / && found { print substr($0, 5); begun = 1; next }
                                  begun { exit }
                                  index($0, words) { found = 1 }' README.md)
    expect "there are commands for \"$1\"" yes "${commands:+yes}"
    bash -euxc "$commands"
}

expect "the host has no driver library" "" "$(ldconfig -p | grep libkdl)"
run "Without it a simulated host" >/tmp/ports
expect "a program runs on a simulated host" 4 "$(grep -c KZ /tmp/ports)"

cp "$build"/lib/lib{kdl,simadapters}.so /usr/local/lib
run "This installs the software" >/tmp/ports
expect "two run on this host" 8 "$(grep -c KZ /tmp/ports)"
