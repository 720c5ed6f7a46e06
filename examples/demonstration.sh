#!/usr/bin/env bash
# What run.sh shows, on a simulated host: demonstration.sh FOLDER-OF-PROGRAMS
# Everything that it starts ends with the host.
set -eu
PATH=$1:$PATH
interval=5 # seconds, the shortest that the daemon takes
patience=30

# await TEXT: shows what the program that watches prints, up to the line with the text.
await() {
    local line
    while IFS= read -r -t "$patience" -u "$changes" line; do
        echo "$line"
        [[ $line = *"$1"* ]] && return
    done
    echo "$0: nobody tells \"$1\"" >&2
    exit 1
}

# A second host, whose management agent says when it is ready.
exec {agent}< <(exec simhost --net lab=10.1.0.2 --scenario lab_2.scn -- testagent 1)
host=$!
read -r -u "$agent"

echo "showports reads the adapter ports of two hosts."
showports 10.1.0.2

echo
echo "updatefirmware writes a file to every adapter that it fits: one for both hosts, one for the old adapter."
makeimage /tmp/kz16.grp 0xE200 14.2.455.11
makeimage /tmp/kz8.all 0xF100 2.10a3 5.40a1
for file in /tmp/kz16.grp /tmp/kz8.all; do
    printf '\n%s\n' "$file"
    updatefirmware "$file" 10.1.0.2
done
showports 10.1.0.2

echo
echo "writereport writes all that both hosts tell of their adapters, ports, targets and LUNs."
for format in csv xml; do
    report=$(dirname "$1")/report.$format
    writereport "$format" "$report" 10.1.0.2
    echo "    $report: $(wc -l <"$report") lines"
done

printf '%s:%d\n' DISC_INTERVAL "$interval" OOB_DISC_INTERVAL "$interval" >>/etc/dovove/vorevuzad/dovoveDiscConfig

echo
echo "ShowStorage is a Java program. It asks through the bridge, which starts the discovery daemon."
printf 'routes 2' >/dev/tcp/10.1.0.2/23335 # an order to the simulated agent
exec {changes}< <(exec "$1/../java" -Djava.library.path="$1/../lib" -cp "$1/../lib/frontend.jar:$1" ShowStorage 10.1.0.2)
watcher=$!
await "Listening"
echo "          (a cable of lab-1 is pulled)"
adapterctl link 1 unplugged
await "link down"
wait "$watcher"

echo
echo "watchports registers with the daemon too, which looks at both hosts every $interval seconds."
exec {changes}< <(exec watchports 10.1.0.2)
watcher=$!
await "Changes"

echo "          (a cable of lab-1 is pulled)"
adapterctl link 0 unplugged
await "link down"
echo "          (it is plugged in again)"
adapterctl link 0 up
await "link up"
echo "          (lab-2 is switched off)"
kill "$host"
await "lab-2  gone"

kill "$watcher"
wait "$watcher"
