#!/usr/bin/env bash
# Builds the system into build/release (libraries in lib, programs in bin) and shows it at work on a simulated host.
set -u
cd "$(dirname "$0")" || exit 1
. cmake/build.sh

install_packages "${packages[@]}"
build release -DCMAKE_BUILD_TYPE=Release
build/release/bin/simhost -- build/release/bin/listadapters || fail "the demonstration failed"
