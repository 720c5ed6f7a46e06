#!/usr/bin/env bash
# Tests whether 32-bit and 64-bit programs can be used on the same host. Run it on a simulated host without adapters.
# Usage: proofs.sh BUILD-FOLDER
set -eu
build=$1
project=$(cd "$(dirname "$0")/../.." && pwd)
. "$project/simulation/testing/expect.sh"
PATH=$build/release/bin:$PATH
cd /tmp
ln -s "$build" builds  # the path of the build folder may contain blanks, which /etc/hba.conf does not support

# run 32|64 PROGRAM ARGUMENT... starts the 32-bit or the 64-bit version of a program in place of the current shell.
# 32-bit programs run in an emulator, because not every kernel can start them.
run() {
    [ "$1" = 64 ] && exec "${@:2}"
    exec qemu-i386 -E LD_LIBRARY_PATH="$build/i386/system" "$build/i386/bin/$2" "${@:3}"
}

# createAdapters 32|64 FOLDER creates new simulated adapters on the host, for 32-bit or for 64-bit programs. They cannot
# use the same ones. FOLDER is the build folder that contains the simulated libraries.
createAdapters() {
    (run "$1" adapterctl create "$project/simulation/scenarios/lab_1.scn")
    echo "simulated /tmp/builds/$2/lib/libsimhba.so" >/etc/hba.conf
}

sh "$project/cmake/exports.sh" "$build/i386/lib/libdudivarid.so" "$build/release/exports/dudivarid.txt"
echo "ok: the 32-bit library exports the same functions as the 64-bit library"

DESTDIR=/tmp/stage cmake --install "$build/i386" --prefix /usr/local >/dev/null
expect "the 32-bit library is installed in its own folder" usr/local/lib/i386-linux-gnu/libdudivarid.so \
    "$(find stage/usr ! -type d ! -name '*.h' -printf 'usr/%P\n')"

port_is_busy=64  # the value of RM_STATUS_ERROR_HBA_BUSY
for first in 32 64; do
    second=$((96 - first))  # 64 or 32
    rm -f /dev/shm/*RizHbaSem*
    exec {holder_output}< <(run $first holdport keep)
    holder=$!
    read -r -u "$holder_output"
    expect "a $second-bit program cannot acquire a port that a $first-bit program holds" $port_is_busy "$(run $second holdport try)"
    kill -KILL "$holder"
    expect "a $second-bit program acquires the port when the $first-bit program was killed" 0 "$(run $second holdport try)"

    # Each of the two programs has two threads, and each thread adds 1 for 200 times.
    echo 0 >turns
    run $first holdport turns turns &
    other=$!
    (run $second holdport turns turns)
    wait "$other"
    expect "no addition is lost if a $first-bit and a $second-bit program use the port in turns" 800 "$(<turns)"
done

exec {agent}< <(exec simhost --net i386=10.32.32.2 --scenario lab_2.scn -- testagent 1)
read -r -u "$agent"

createAdapters 32 i386
expect "a 32-bit program sets a driver parameter of a remote host" 17 "$(run 32 setparameter 10.32.32.2 nodev-tmo 17)"
createAdapters 64 release
expect "a 64-bit program reads the same value" 17 "$(run 64 setparameter 10.32.32.2 nodev-tmo)"

# The counters of the simulated adapters do not change, so the reports must be equal. Only the type of the machine is
# different, because the emulator reports i686.
for host in "32 i386" "64 release"; do
    createAdapters $host
    for format in csv xml; do (run "${host% *}" writereport $format "${host% *}.$format" 10.32.32.2); done
done
for format in csv xml; do
    expect "the $format report contains ports of both hosts" 2 "$(grep -oi 'd0:f0:[12]0:00:00' 32.$format | sort -u | wc -l)"
    expect "32-bit and 64-bit programs write the same $format report" "" "$(sed 's/ i686 / x86_64 /' 32.$format | diff - 64.$format)"
done
