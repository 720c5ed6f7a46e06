#!/usr/bin/env bash
# Installs a build on a simulated host and uses it there: installation.sh BUILD-FOLDER COMPILER [OPTION...]
set -eu
build=$1
compiler=("${@:2}")
project=$(cd "$(dirname "$0")/../.." && pwd)
. "$project/simulation/testing/expect.sh"
export LC_ALL=C
cd /tmp

settings=/etc/dovove/vorevuzad/dovoveRMConfig
install=/opt/dovove/vorevuzad
settingsFiles=$(printf '/etc/dovove/vorevuzad/%s\n' dovove{DiscConfig,RMConfig,RMOptions,RMPref} rm.conf)
libraries=(admlocal daruzirurazed dudivarid portscan ruruvoriva zedozidizor zizuvadaz)

# installBelow DESTDIR: by an administrator who is careful with his own files.
installBelow() { (umask 077 && DESTDIR=$1 cmake --install "$build" --prefix /usr/local >/dev/null); }

# The host has never seen the software. It has a driver library, and nothing else of the build is within reach.
places=(/etc/dovove /opt/dovove /var/opt/dovove /usr/local/{include/vorevuzad,lib/libdudivarid.so,sbin/varezuderozuv})
rm -rf "${places[@]}"
mkdir driver
cp "$build"/lib/lib{kdl,simadapters}.so driver
export LD_LIBRARY_PATH=/tmp/driver

installBelow /tmp/stage
expect "DESTDIR leaves the host alone" "" "$(ls -d "${places[@]}" 2>/dev/null)"
expect "deliverables, headers, settings and the daemon's script are installed, and nothing else" \
    "$(echo "$settingsFiles"
       echo $install/scripts/start_tvxdiscovery.sh
       ls "$project/include" | sed 's,^,/usr/local/include/vorevuzad/,'
       printf '/usr/local/lib/lib%s.so\n' "${libraries[@]}"
       echo /usr/local/sbin/varezuderozuv)" \
    "$(find stage ! -type d -printf '/%P\n' | sort)"
expect "the settings do not name DESTDIR" "" "$(grep stage "stage$settings")"
expect "only settings and locks are closed to others" "$(printf 'stage%s\n' $settingsFiles $install/misc)" \
    "$(find stage/* ! -perm -o+r | sort)"
for file in stage/usr/local/lib/* stage/usr/local/sbin/*; do
    needs=$(readelf -d "$file" | grep -E 'NEEDED|PATH')
    expect "${file##*/} names neither build nor simulation" "" "$(grep -F -e '[/' -e libsim <<<"$needs")"
    expect "${file##*/} looks only beside itself" "" "$(grep PATH <<<"$needs" | grep -vE '\[\$ORIGIN(/\.\./lib)?]')"
    expect "${file##*/} finds what it needs" "" "$(ldd "$file" 2>&1 | grep -F -e 'not found' -e "$build/lib")"
done

installBelow ""
expect "a script that starts another daemon is told" /tmp/stage/usr/sbin/varezuderozuv \
    "$(sh "$project/install/places.sh" stage/usr sbin 2>&1 >/dev/null | awk '{ print $NF }')"
headers=()
for header in /usr/local/include/vorevuzad/*; do headers+=(-include "$header"); done
for standard in c99 c++11 c++14 c++17 c++20; do
    options=(-std=$standard -Wall -Wextra -fsyntax-only "${headers[@]}" -x ${standard%%[0-9]*})
    expect "$standard takes the headers" "" "$("${compiler[@]}" "${options[@]}" /dev/null 2>&1)"
done
# compile PROGRAM SOURCE LIBRARY...
compile() {
    "${compiler[@]}" -std=c11 -Wall -Wextra -pedantic -Werror -I/usr/local/include/vorevuzad "${headers[@]}" -o "$@" \
        -L/usr/local/lib -Wl,-rpath,/usr/local/lib
}
compile readport "$project/install/tests/ReadPort.c" -ldaruzirurazed -ldudivarid
expect "a C program reads a port, and hears from the daemon" "KZ35002, 4 ports" "$(./readport)"
compile localports "$project/examples/localports.c" -ladmlocal
expect "another one does with the local library" 4 "$(./localports | grep -c KZ)"

echo ManagementHost:true >>$settings
setfacl -m g:vtmadmin:rwX $settings $install $install/misc $install/repository
state() { cat $settings && getfacl -pR /etc/dovove /opt/dovove; }
before=$(state)
installBelow ""
expect "a second installation keeps settings and rights" "$before" "$(state)"

# The steps of "Users without root" in docs/installing.md.
compile startlibrary "$project/install/tests/StartLibrary.c" -ldudivarid
setfacl -bR $install $settings
startAs() { (set +e; runuser -u "$1" ./startlibrary >/dev/null; echo $?); }
for group in vtmadmin vtmlocaladmin vtmuser vtmlocaluser; do groupadd -f $group; done
useradd -M -G vtmlocaluser member
useradd -M stranger
expect "only root can use the library" 65 "$(startAs member)"
sed -i '/^SecureManagement:/d; $a SecureManagement:enabled' $settings
./startlibrary and-open-it >/dev/null
expect "members of the groups can as well" 0 "$(startAs member)"
expect "others cannot" 65 "$(startAs stranger)"
