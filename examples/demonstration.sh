#!/usr/bin/env bash
# Demonstrates the examples on two simulated hosts: demonstration.sh FOLDER-OF-PROGRAMS
#
# run.sh starts this script on the first host, lab-1. The script starts the second host, lab-2.
set -euo pipefail
PATH=$1:$PATH
build=$(dirname "$1")
. "$(dirname "$0")/lab.sh"

# showChapter TITLE TEXT: prints the title of a chapter, and what the chapter shows.
showChapter() { printf '\n\n== %s\n%s\n' "$1" "$2"; }
# showEvent TEXT: prints what happens to the simulated hosts while a program is running.
showEvent() { echo "          ($1)"; }
showCommand() { printf '\n$ %s\n' "$*"; }
run() { showCommand "$@" && "$@"; }
start() { showCommand "$@" && startProgram "$@"; }

echo
echo "This demonstration uses two simulated hosts, which are connected to the same storage network."
echo "The commands run on lab-1. The other host, lab-2, has the address 10.1.0.2 and runs the management agent."
switchOnLab2

showChapter "1. Ports" "showports prints the adapter ports of this host and of lab-2. It uses the same calls for both."
run showports 10.1.0.2

showChapter "2. Discovery" "watchports prints each change of a port. A daemon reads both hosts every $interval seconds."
start watchports 10.1.0.2
waitForText "Changes"
showEvent "now a cable of lab-1 is unplugged"
adapterctl link 0 unplugged
waitForText ":10:00:00  link down" # with the port, because watchports can first print that it has found lab-2
showEvent "now the cable is plugged in again"
adapterctl link 0 up
waitForText ":10:00:00  link up"
stopProgram
/opt/dovove/vorevuzad/scripts/stop_vorevuzad.sh -g # stops the daemon, because an update waits while it reads a port

showChapter "3. Firmware" "updatefirmware writes a firmware file to all adapters that the file fits."
echo "The first file fits adapters of both hosts. The second file fits only the oldest adapter of lab-2."
echo 'The messages "Incompatible Image" and "Bad Checksum" mean here that a file is for other adapters.'
makeimage /tmp/kz16.grp 0xE200 14.2.455.11
makeimage /tmp/kz8.all 0xF100 2.10a3 5.40a1
run updatefirmware /tmp/kz16.grp 10.1.0.2
run updatefirmware /tmp/kz8.all 10.1.0.2
run showports 10.1.0.2

showChapter "4. Report" "writereport writes a report about the adapters, ports, targets and LUNs of both hosts."
for format in csv xml; do
    run writereport $format "$build/report.$format" 10.1.0.2
    echo "The report has $(wc -l <"$build/report.$format") lines. It begins like this:"
    head -n 5 "$build/report.$format" | cut -c 1-116
done

showChapter "5. Java" "ShowStorage is a Java program. It reads adapters and storage, and prints the next change of a link."
sendOrder "routes 2" >/dev/null # gives lab-2 two multipath routes
java() {
    exec "$build/java" --enable-native-access=ALL-UNNAMED -Djava.library.path="$build/lib" \
        -cp "$build/lib/frontend.jar:$build/bin" "$@"
}
start java ShowStorage 10.1.0.2
waitForText "Waiting for a link to change"
showEvent "now another cable of lab-1 is unplugged"
adapterctl link 1 unplugged
waitForText "link down"
wait "$process"

showChapter "6. A host that fails" "watchports also reports when a remote host cannot be reached any more."
start watchports
waitForText "Changes" | tail -n 1
showEvent "now lab-2 is switched off"
switchOffLab2
waitForText "not reachable any more"
stopProgram

printf '\nThe demonstration has ended. The source code of the programs is in the folder examples.\n'
printf 'The reports are %s/report.csv and report.xml.\n' "$build"
