#!/usr/bin/env bash
# What run.sh shows, on a simulated host: demonstration.sh FOLDER-OF-PROGRAMS
set -euo pipefail
PATH=$1:$PATH
build=$(dirname "$1")
. "$(dirname "$0")/lab.sh"

# chapter TITLE SENTENCE
chapter() { printf '\n\n== %s\n%s\n' "$1" "$2"; }
happens() { echo "          ($1)"; }
run() { printf '\n$ %s\n' "$*" && "$@"; }
start() { printf '\n$ %s\n' "$*" && follow "$@"; }

echo
echo "Two simulated hosts share a storage network. We sit at lab-1; lab-2 (10.1.0.2) runs a management agent."
switchOnLab2

chapter "1. Ports" "The same calls read the adapters of this host and of the other."
run showports 10.1.0.2

chapter "2. Discovery" "A daemon looks at both hosts every $interval seconds, and tells its clients what has changed."
start watchports 10.1.0.2
await "Changes"
happens "a cable of lab-1 is pulled"
adapterctl link 0 unplugged
await ":10:00:00  link down" # a slow lab-2 may be found only now, with links of its own
happens "it is plugged in again"
adapterctl link 0 up
await ":10:00:00  link up"
interrupt
/opt/dovove/vorevuzad/scripts/stop_vorevuzad.sh -g # the update is not to wait for an adapter that the daemon reads

chapter "3. Firmware" "A batch job writes a file to each adapter that it fits: one for both hosts, one for the oldest."
echo "Each port is asked first. To an old adapter, a file for a newer one looks damaged."
makeimage /tmp/kz16.grp 0xE200 14.2.455.11
makeimage /tmp/kz8.all 0xF100 2.10a3 5.40a1
run updatefirmware /tmp/kz16.grp 10.1.0.2
run updatefirmware /tmp/kz8.all 10.1.0.2
run showports 10.1.0.2

chapter "4. Report" "One call writes all that both hosts tell of their adapters, ports, targets and LUNs."
for format in csv xml; do
    run writereport $format "$build/report.$format" 10.1.0.2
    echo "It has $(wc -l <"$build/report.$format") lines, and begins:"
    head -n 5 "$build/report.$format" | cut -c 1-116
done

chapter "5. Java" "A front end asks through the bridge, and hears of changes through it."
tellAgent "routes 2" >/dev/null
java() {
    exec "$build/java" --enable-native-access=ALL-UNNAMED -Djava.library.path="$build/lib" \
        -cp "$build/lib/frontend.jar:$build/bin" "$@"
}
start java ShowStorage 10.1.0.2
await "Waiting for a link to change"
happens "another cable of lab-1 is pulled"
adapterctl link 1 unplugged
await "link down"
wait "$followed"

chapter "6. A host goes" "We watch once more."
start watchports
await "Changes" | tail -n 1
happens "lab-2 is switched off"
switchOffLab2
await "not reachable any more"
interrupt

printf '\nThat is all. The programs are in examples/, the two reports in %s.\n' "$build"
