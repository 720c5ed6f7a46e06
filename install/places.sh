# Makes the directories and the settings file that the libraries look for at fixed places, whatever the prefix; below
# $DESTDIR when that is set. What is there stays as it is, with its owner and its access list.
set -eu
umask 022

settings=/etc/dovove/vorevuzad/dovoveRMConfig
install=/opt/dovove/vorevuzad
opt=/var/opt/dovove/vorevuzad
root=${DESTDIR:-}

isThere() { [ -e "$root$1" ] || [ -L "$root$1" ]; }

# directory MODE PATH
directory() {
    isThere "$2" && return
    echo "-- Creating: $root$2"
    mkdir -p -m "$1" "$root$2"
}

directory 755 "${settings%/*}"
directory 700 $install/misc # whoever can open a lock file can hold its lock
directory 755 $install/repository
directory 755 $install/scripts
directory 755 $opt/logs
directory 744 $opt/Dump

if ! isThere $settings; then
    echo "-- Creating: $root$settings"
    umask 117
    printf '%s\n' InstallDir:$install/ OptDir:$opt RepositoryDir:$install/repository >"$root$settings"
elif grep -qs '^RepositoryDir:.' "$root$settings"; then
    echo "-- Keeping: $root$settings"
else
    echo "$root$settings is kept, but the libraries start only with a line such as RepositoryDir:$install/repository" >&2
fi
