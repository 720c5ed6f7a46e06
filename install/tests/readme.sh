#!/usr/bin/env bash
# Runs the commands of README.md and docs/installing.md on a simulated host: readme.sh BUILD-FOLDER COMPILER [OPTION...]
#
# The commands are the code blocks that begin with ```sh. They run in the order of the documents. When a document starts
# watchports, this script does what the reader is asked to do: it unplugs a cable, and presses Ctrl+C after the change.
set -eu
build=$1
compiler=("${@:2}")
project=$(cd "$(dirname "$0")/../.." && pwd)
. "$project/simulation/testing/expect.sh"
cd "$project"

# The documents expect the build in build/release. Files that the commands create in build disappear with the host.
mkdir /tmp/build
mount -t tmpfs none /tmp/build
for place in release "${build#"$project/build/"}"; do
    mkdir -p "/tmp/build/$place"
    mount --bind "$build" "/tmp/build/$place"
done
mount --move /tmp/build build

# standIn PROGRAM COMMAND...: creates a program that runs the command. The simulated host has no sudo, and a build with
# sanitizers needs more options than the documents show. The programs are in build, because hosts that the documents
# start on this host share only this folder.
programs=$project/build/stand-ins
mkdir build/stand-ins
standIn() { printf '#!/bin/sh\nexec %s "$@"\n' "${*:2}" >"$programs/$1" && chmod 755 "$programs/$1"; }
standIn sudo env
standIn c++ "$(command -v c++)" "${compiler[@]:1}"
standIn cc "${compiler[@]}"
standIn java env ASAN_OPTIONS=detect_leaks=0:handle_segv=0:intercept_tls_get_addr=0 \
    "LD_PRELOAD=$("${compiler[@]}" -print-file-name=libasan.so)" "$(command -v java)"
PATH=$programs:$PATH

# codeBlocks LANGUAGE DOCUMENT: prints the code blocks of the document that are written in the language. Blocks that
# belong to a list are indented by 3 spaces.
codeBlocks() {
    awk -v first="\`\`\`$1" '$1 == "```" { inside = 0 }
                             inside { print substr($0, indent) }
                             $1 == first { inside = 1; indent = index($0, first) }' "$2"
}

# waitForLine TEXT: waits until a program has printed the text at the end of a line.
waitForLine() { until grep -q "$1\$" /tmp/output; do sleep 1; done; }

# Unplugs the second cable while watchports is running, and then ends watchports. The commands of the README unplug the
# first cable, but perhaps before watchports is ready.
useWatchports() {
    waitForLine "^Changes"
    "$build/bin/adapterctl" link 1 unplugged
    waitForLine ":10:00:01  link down.*"
    kill -INT "$(pidof watchports)"
    "$build/bin/adapterctl" link 1 up
}

# run DOCUMENT: runs all commands of the document, and stops at the first one that fails.
run() {
    local commands
    commands=$(codeBlocks sh "$1")
    expect "$1 has commands" yes "${commands:+yes}"
    : >/tmp/output
    useWatchports &
    bash -euxc "$commands" </dev/null >>/tmp/output
    wait $!
}

expect "the host has no driver library" "" "$(ldconfig -p | grep libkdl)"
program=$(sed 's/^    //' examples/listports.c)
expect "README.md shows a part of listports" yes "$([[ $program = *"$(codeBlocks c README.md)"* ]] && echo yes)"
run README.md
expect "showports and ShowStorage print 4 ports each" 8 "$(grep -c KZ /tmp/output)"
expect "listports prints 4 ports" 4 "$(grep -cx '10:00:02:d0:f0:10:00:0[0-3]' /tmp/output)"

# Now the host loses its simulated installation, and gets a driver library.
/opt/dovove/vorevuzad/scripts/stop_vorevuzad.sh -g
rm -r /etc/dovove /opt/dovove /var/opt/dovove
cp "$build"/lib/lib{kdl,simadapters}.so /usr/local/lib
run docs/installing.md
expect "localports, showports and ShowStorage print 4 ports each" 12 "$(grep -c KZ /tmp/output)"
expect "the driver reports 4 ports" 4 "$(grep -c port_name:0x /tmp/output)"
expect "writereport writes a report" yes "$([ -s build/report.csv ] && echo yes)"
expect "the light of a port goes on and off" "on: status 0 off: status 0" "$(grep -E '^(on|off): ' /tmp/output | xargs)"
expect "secure management is enabled" SecureManagement:enabled \
    "$(grep ^SecureManagement: /etc/dovove/vorevuzad/dovoveRMConfig)"
expect "the groups have access" yes "$([ -e /etc/dovove/vorevuzad/dovoveRootPaths ] && echo yes)"
