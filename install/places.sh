# places.sh PREFIX FOLDER...: makes the folders below the prefix, which CMake would leave to the caller's umask; and the
# directories and files that the libraries look for at fixed places, whatever the prefix. All below $DESTDIR when it is
# set. What is there stays as it is, with its owner and its access list.
set -eu
umask 022

settings=/etc/dovove/vorevuzad
install=/opt/dovove/vorevuzad
opt=/var/opt/dovove/vorevuzad
repository=RepositoryDir:$install/repository
root=${DESTDIR:-}

isThere() { [ -e "$root$1" ] || [ -L "$root$1" ]; }

# directory MODE PATH
directory() {
    isThere "$2" && return
    echo "-- Creating: $root$2"
    mkdir -p -m "$1" "$root$2"
}

# file PATH CONTENT
file() {
    isThere "$1" && return
    echo "-- Creating: $root$1"
    (umask 117 && printf %b "$2" >"$root$1")
}

prefix=$1
shift
for folder; do directory 755 "$prefix/$folder"; done

directory 755 $settings
directory 700 $install/misc # whoever can open a lock file can hold its lock
directory 755 $install/repository
directory 755 $install/scripts
directory 755 $opt/logs
directory 744 $opt/Dump

file $settings/dovoveRMConfig "InstallDir:$install/\nOptDir:$opt\n$repository\n"
# Every start complains without the first, and members of the management groups could not make the others.
for name in rm.conf dovoveDiscConfig dovoveRMOptions dovoveRMPref; do file $settings/$name ""; done

grep -qs '^RepositoryDir:.' "$root$settings/dovoveRMConfig" ||
    echo "$root$settings/dovoveRMConfig is kept, but the libraries start only with a line such as $repository" >&2

case " $* " in
*" sbin "*) # the daemon's place: the libraries start it with this script
    starter=$install/scripts/start_tvxdiscovery.sh
    daemon=$(realpath -ms "$prefix")/sbin/varezuderozuv # whatever folder the script is run from
    if ! isThere $starter; then
        echo "-- Creating: $root$starter"
        install -m 755 /dev/null "$root$starter.new" # there is a whole one or none, wherever this ends
        printf "#!/bin/sh\nsetsid -f '%s'\n" "$daemon" >"$root$starter.new"
        mv "$root$starter.new" "$root$starter"
    fi
    grep -qsF "$daemon" "$root$starter" ||
        echo "$root$starter is kept, but does not name the daemon that is installed now, $daemon" >&2
    ;;
esac
