# places.sh PREFIX FOLDER...: creates the folders and the settings files that an installation needs.
#
# - The FOLDERs below PREFIX. CMake would create them too, but with access rights that depend on the umask of the caller.
# - The folders and files that the libraries expect at fixed places, whatever the prefix is.
#
# If the variable DESTDIR is set, everything is created below that folder. Existing folders and files are not changed.
set -eu
umask 022

settings=/etc/dovove/vorevuzad
install=/opt/dovove/vorevuzad
opt=/var/opt/dovove/vorevuzad
repository=RepositoryDir:$install/repository
root=${DESTDIR:-}

# exists PATH: succeeds also for a symbolic link that leads nowhere.
exists() { [ -e "$root$1" ] || [ -L "$root$1" ]; }

# createFolder MODE PATH
createFolder() {
    exists "$2" && return
    echo "-- Creating: $root$2"
    mkdir -p -m "$1" "$root$2"
}

# createFile PATH CONTENT: creates a file that only its owner and its group can read and write.
createFile() {
    exists "$1" && return
    echo "-- Creating: $root$1"
    (umask 117 && printf %b "$2" >"$root$1")
}

prefix=$1
shift
for folder; do createFolder 755 "$prefix/$folder"; done

createFolder 755 $settings
createFolder 700 $install/misc # contains lock files: a user who can open such a file can block all other programs
createFolder 755 $install/repository
createFolder 755 $install/scripts
createFolder 755 $opt/logs
createFolder 744 $opt/Dump

createFile $settings/dovoveRMConfig "InstallDir:$install/\nOptDir:$opt\n$repository\n"
# These files can be empty, but they must exist. Without rm.conf, the libraries log an error at each start. The others
# are written by members of the management groups, who cannot create files in this folder.
for name in rm.conf dovoveDiscConfig dovoveRMOptions dovoveRMPref; do createFile $settings/$name ""; done

grep -qs '^RepositoryDir:.' "$root$settings/dovoveRMConfig" ||
    echo "$root$settings/dovoveRMConfig is kept, but the libraries start only with a line such as $repository" >&2

case " $* " in
*" sbin "*) # the installation contains the discovery daemon, which the libraries start with this script
    starter=$install/scripts/start_tvxdiscovery.sh
    daemon=$(realpath -ms "$prefix")/sbin/varezuderozuv # an absolute path, because the script can run in any folder
    if ! exists $starter; then
        echo "-- Creating: $root$starter"
        # The script gets its name only when it is complete. So an interrupted installation leaves no incomplete script.
        install -m 755 /dev/null "$root$starter.new"
        printf "#!/bin/sh\nsetsid -f '%s'\n" "$daemon" >"$root$starter.new"
        mv "$root$starter.new" "$root$starter"
    fi
    grep -qsF "$daemon" "$root$starter" ||
        echo "$root$starter is kept, but does not name the daemon that is installed now, $daemon" >&2
    ;;
esac
