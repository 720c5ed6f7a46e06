#!/usr/bin/env bash
# Builds the libraries and programs into build/release, and demonstrates them on simulated hosts.
set -u
cd -P "$(dirname "$0")" || exit 1
. cmake/build.sh

need_hosts
install_packages "${packages[@]}"
build release -DCMAKE_BUILD_TYPE=Release
programs=$PWD/build/release/bin
"$programs/simhost" --net lab=10.1.0.1 --scenario lab_1.scn -- examples/demonstration.sh "$programs" ||
    fail "the demonstration failed; its output above shows the reason"
