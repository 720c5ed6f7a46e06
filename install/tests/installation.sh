#!/usr/bin/env bash
# Installs a build on a simulated host, and uses it there: installation.sh BUILD-FOLDER COMPILER [OPTION...]
set -eu
build=$1
compiler=("${@:2}")
project=$(cd "$(dirname "$0")/../.." && pwd)
. "$project/simulation/testing/expect.sh"
export LC_ALL=C
cd /tmp

settings=/etc/dovove/vorevuzad/dovoveRMConfig
install=/opt/dovove/vorevuzad
settings_files=$(printf '/etc/dovove/vorevuzad/%s\n' dovove{DiscConfig,RMConfig,RMOptions,RMPref} rm.conf)
libraries=(admlocal daruzirurazed dudivarid portscan ruruvoriva zedozidizor zizuvadaz)

# installBelow DESTDIR: installs the build below a folder. The umask 077 shows whether the installation sets the access
# rights itself: if it did not, other users could not read the new files.
installBelow() { (umask 077 && DESTDIR=$1 cmake --install "$build" --prefix /usr/local >/dev/null); }

# ---- A host on which the software was never installed

# The host gets a driver library, and nothing else of the build.
places=(/etc/dovove /opt/dovove /var/opt/dovove /usr/local/{include/vorevuzad,lib/libdudivarid.so,sbin/varezuderozuv})
rm -rf "${places[@]}"
mkdir driver
cp "$build"/lib/lib{kdl,simadapters}.so driver
export LD_LIBRARY_PATH=/tmp/driver

# ---- Installation below DESTDIR

installBelow /tmp/stage
expect "nothing is installed outside DESTDIR" "" "$(ls -d "${places[@]}" 2>/dev/null)"
expect "only settings, the script that starts the daemon, headers, libraries and the daemon are installed" \
    "$(echo "$settings_files"
       echo $install/scripts/start_tvxdiscovery.sh
       ls "$project/include" | sed 's,^,/usr/local/include/vorevuzad/,'
       printf '/usr/local/lib/lib%s.so\n' "${libraries[@]}"
       echo /usr/local/sbin/varezuderozuv)" \
    "$(find stage ! -type d -printf '/%P\n' | sort)"
expect "the settings do not contain DESTDIR" "" "$(grep stage "stage$settings")"
expect "other users can read everything except settings and lock files" \
    "$(printf 'stage%s\n' $settings_files $install/misc)" "$(find stage/* ! -perm -o+r | sort)"
for file in stage/usr/local/lib/* stage/usr/local/sbin/*; do
    needs=$(readelf -d "$file" | grep -E 'NEEDED|PATH')
    expect "${file##*/} refers neither to the build folder nor to the simulation" "" \
        "$(grep -F -e '[/' -e libsim <<<"$needs")"
    expect "${file##*/} searches for libraries only by relative paths" "" \
        "$(grep PATH <<<"$needs" | grep -vE '\[\$ORIGIN(/\.\./lib)?]')"
    expect "${file##*/} finds all libraries that it needs" "" \
        "$(ldd "$file" 2>&1 | grep -F -e 'not found' -e "$build/lib")"
done

# ---- Installation on the host

installBelow ""
expect "places.sh warns if the existing script starts another daemon" /tmp/stage/usr/sbin/varezuderozuv \
    "$(sh "$project/install/places.sh" stage/usr sbin 2>&1 >/dev/null | awk '{ print $NF }')"

headers=()
for header in /usr/local/include/vorevuzad/*; do headers+=(-include "$header"); done
for standard in c99 c++11 c++14 c++17 c++20; do
    options=(-std=$standard -Wall -Wextra -fsyntax-only "${headers[@]}" -x ${standard%%[0-9]*})
    expect "the headers compile as $standard without warnings" "" "$("${compiler[@]}" "${options[@]}" /dev/null 2>&1)"
done

# compile PROGRAM SOURCE LIBRARY...: compiles a program that includes all installed headers.
compile() {
    "${compiler[@]}" -std=c11 -Wall -Wextra -pedantic -Werror -I/usr/local/include/vorevuzad "${headers[@]}" -o "$@" \
        -L/usr/local/lib -Wl,-rpath,/usr/local/lib
}
compile readport "$project/install/tests/ReadPort.c" -ldaruzirurazed -ldudivarid
expect "a C program reads a port, and gets the ports of the discovery daemon" "KZ35002, 4 ports" "$(./readport)"
compile localports "$project/examples/localports.c" -ladmlocal
expect "a C program reads all ports with the library for this host" 4 "$(./localports | grep -c KZ)"

# ---- Second installation

# An administrator has changed settings and access rights since the first installation.
echo ManagementHost:true >>$settings
setfacl -m g:vtmadmin:rwX $settings $install $install/misc $install/repository
printSettingsAndRights() { cat $settings && getfacl -pR /etc/dovove /opt/dovove; }
before=$(printSettingsAndRights)
installBelow ""
expect "a second installation keeps settings and access rights" "$before" "$(printSettingsAndRights)"

# ---- Users without root, as docs/installing.md describes it

not_privileged=65 # RM_STATUS_ERROR_NOT_PRIVILEGED
compile startlibrary "$project/install/tests/StartLibrary.c" -ldudivarid
setfacl -bR $install $settings
# startAs USER: starts the library as this user, and prints the status.
startAs() { (set +e; runuser -u "$1" ./startlibrary >/dev/null; echo $?); }
for group in vtmadmin vtmlocaladmin vtmuser vtmlocaluser; do groupadd -f $group; done
useradd -M -G vtmlocaluser member
useradd -M stranger
expect "only root can use the library at first" $not_privileged "$(startAs member)"
sed -i -e '1i SecureManagement:enabled' -e '/^SecureManagement:/d' $settings
./startlibrary and-give-access >/dev/null
expect "members of the groups can use the library after secure management is enabled" 0 "$(startAs member)"
expect "other users still cannot use the library" $not_privileged "$(startAs stranger)"
