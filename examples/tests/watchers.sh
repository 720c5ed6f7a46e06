#!/usr/bin/env bash
# Tests the examples in situations that the demonstration does not always show: watchers.sh FOLDER-OF-PROGRAMS
set -eu
PATH=$1:$PATH
. "$(dirname "$0")/../lab.sh"
. "$(dirname "$0")/../../simulation/testing/expect.sh"

# If a part of the system is missing, showports prints a warning and continues.

# Prints the hosts and ports that showports finds, without their attributes. Writes its warnings to /tmp/warnings.
listPorts() { showports 2>/tmp/warnings | grep -E '^(Host|.*KZ)' | cut -c 1-22; }
all_ports=$(listPorts)
expect "showports prints no warning if nothing is missing" "" "$(</tmp/warnings)"

mv /etc/hba.conf /etc/hba.conf.away
expect "showports counts the ports without the HBA API" "${all_ports%%$'\n'*}" "$(listPorts | head -n 1)"
expect "showports warns that the HBA API is missing" "showports: warning: some adapters cannot be used" \
    "$(</tmp/warnings)"
mv /etc/hba.conf.away /etc/hba.conf

settings=/etc/dovove/vorevuzad/dovoveRMConfig
mv $settings $settings.away
expect "showports prints no ports if the library cannot start" "" "$(listPorts)"
mv $settings.away $settings

# The library creates a missing setting, but not in a read-only file.
sed -i /^SecureManagement/d $settings
mount --bind $settings $settings
mount -o remount,bind,ro $settings
expect "showports prints all ports without the setting of secure management" "$all_ports" "$(listPorts)"
expect "showports warns that this setting is missing" \
    "showports: warning: cannot read the setting of secure management, so it is off" "$(</tmp/warnings)"
umount $settings

# countUpdatedPorts SCENARIO FILE FAMILY VERSION...: creates a firmware file, and updates the adapters of a simulated
# host. Prints how many ports updatefirmware has updated.
countUpdatedPorts() {
    local scenario=$1
    shift
    simhost --scenario "$scenario" -- sh -c 'makeimage "$@"; updatefirmware "$1"' sh "$@" |
        grep -c "the new firmware is running"
}
expect "updatefirmware updates each port of an older adapter" 2 \
    "$(countUpdatedPorts two_ports_each.scn /tmp/kz8.all 0xF100 2.10a3 5.40a1)"
expect "updatefirmware updates a newer adapter only once" 1 \
    "$(countUpdatedPorts two_ports_each.scn /tmp/kz16.grp 0xE200 14.2.455.11)"
expect "updatefirmware updates all adapters, also if they are on the same card or have no serial number" 6 \
    "$(countUpdatedPorts similar_adapters.scn /tmp/kz16.grp 0xE200 14.2.455.11)"

startProgram watchalone
waitForText "Changes"
adapterctl link 0 unplugged
waitForText "link down"
stopProgram
expect "watchalone does not start the discovery daemon" "" "$(grep discovery /run/simhost/started)"

startProgram listchanges
waitForText "10:00:01  found: link up"
adapterctl link 1 unplugged
waitForText "10:00:01  changed: link down"
stopProgram

switchOnLab2
echo "fd01::2 only-ipv6" >>/etc/hosts
expect "showports reads a host that has only an IPv6 address" "Host lab-2, 3 ports" \
    "$(showports only-ipv6 | grep lab-2)"

# Now lab-2 is switched off while the daemon reads it: the daemon has requested the targets of its first port, and the
# agent does not reply.
startProgram watchports 10.1.0.2
waitForText "lab-2"
stopProgram
startProgram watchports
waitForText "Changes"
targets_request=178 # the hexadecimal code of the request for targets
expect "the agent accepts both orders" okok "$(sendOrder "silent $targets_request" && sendOrder forget)"
# The order "opcodes" prints the codes of all requests that the agent has received.
until sendOrder opcodes | grep -q $targets_request; do sleep 0.1; done
switchOffLab2
change=$(waitForText lab-2 | tail -n 1)
expect "watchports reports the lost host in one line" "lab-2  not reachable any more, 3 ports lost" "${change#*  }"
stopProgram
