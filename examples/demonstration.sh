#!/usr/bin/env bash
# What run.sh shows, on a simulated host: demonstration.sh FOLDER-OF-PROGRAMS
# Everything that it starts ends with the host.
set -eu
PATH=$1:$PATH

# A second host, whose management agent says when it is ready.
read -r < <(simhost --net lab=10.1.0.2 --scenario lab_2.scn -- testagent 1)

showports 10.1.0.2
