#!/usr/bin/env bash
# Tries the 32-bit library beside 64-bit programs, on a simulated host without adapters: proofs.sh BUILD-FOLDER
set -eu
build=$1
project=$(cd "$(dirname "$0")/../.." && pwd)
. "$project/simulation/testing/expect.sh"
PATH=$build/release/bin:$PATH
cd /tmp
ln -s "$build" builds # the host's files take no path with a blank

# run WIDTH PROGRAM ARGUMENT...: replaces the shell. Not every kernel starts 32-bit programs, so an emulator does.
run() {
    [ "$1" = 64 ] && exec "${@:2}"
    exec qemu-i386 -E LD_LIBRARY_PATH="$build/i386/system" "$build/i386/bin/$2" "${@:3}"
}

# A 32-bit process cannot use the adapters of a 64-bit one: giveHost WIDTH FOLDER makes them anew.
giveHost() {
    (run "$1" adapterctl create "$project/simulation/scenarios/lab_1.scn")
    echo "simulated /tmp/builds/$2/lib/libsimhba.so" >/etc/hba.conf
}

sh "$project/cmake/exports.sh" "$build/i386/lib/libdudivarid.so" "$build/release/exports/dudivarid.txt"
echo "ok: it exports what the 64-bit library does"

DESTDIR=/tmp/stage cmake --install "$build/i386" --prefix /usr/local >/dev/null
expect "it is installed beside that one" usr/local/lib/i386-linux-gnu/libdudivarid.so \
    "$(find stage/usr ! -type d ! -name '*.h' -printf 'usr/%P\n')"

for first in 32 64; do
    second=$((96 - first))
    rm -f /dev/shm/*RizHbaSem*
    exec {said}< <(run $first holdport keep)
    holder=$!
    read -r -u "$said"
    expect "$second bits wait for $first" 64 "$(run $second holdport try)"
    kill -KILL "$holder"
    expect "$second bits take over from $first" 0 "$(run $second holdport try)"

    echo 0 >turns
    run $first holdport turns turns &
    other=$!
    (run $second holdport turns turns)
    wait "$other"
    expect "two threads of each width take turns, $first bits first" 800 "$(<turns)"
done

exec {agent}< <(exec simhost --net i386=10.32.32.2 --scenario lab_2.scn -- testagent 1)
read -r -u "$agent"

giveHost 32 i386
expect "a driver parameter is set on another host" 17 "$(run 32 setparameter 10.32.32.2 nodev-tmo 17)"
giveHost 64 release
expect "a 64-bit program reads it there" 17 "$(run 64 setparameter 10.32.32.2 nodev-tmo)"

# The simulated counters stand still, so nothing may differ but the machine, which the emulator calls i686.
for host in "32 i386" "64 release"; do
    giveHost $host
    for format in csv xml; do (run "${host% *}" writereport $format "${host% *}.$format" 10.32.32.2); done
done
for format in csv xml; do
    expect "the $format report has ports of both hosts" 2 "$(grep -oi 'd0:f0:[12]0:00:00' 32.$format | sort -u | wc -l)"
    expect "the $format report is the same in both widths" "" "$(sed 's/ i686 / x86_64 /' 32.$format | diff - 64.$format)"
done
