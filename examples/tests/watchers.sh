#!/usr/bin/env bash
# What the demonstration does not show, or only by chance: watchers.sh FOLDER-OF-PROGRAMS
set -eu
PATH=$1:$PATH
. "$(dirname "$0")/../lab.sh"
. "$(dirname "$0")/../../simulation/testing/expect.sh"

# What the library lacks is told, and the rest goes on.
ports() { showports 2>/tmp/told | grep -E '^(Host|.*KZ)' | cut -c 1-22; }
listed=$(ports)
expect "a whole library has nothing to tell" "" "$(</tmp/told)"
mv /etc/hba.conf /etc/hba.conf.away
expect "without the HBA API ports are known" "${listed%%$'\n'*}" "$(ports | head -n 1)"
expect "and the lack is told" "showports: warning: some adapters cannot be used" "$(</tmp/told)"
mv /etc/hba.conf.away /etc/hba.conf
settings=/etc/dovove/vorevuzad/dovoveRMConfig
mv $settings $settings.away
expect "a library that is down ends it" "" "$(ports)"
mv $settings.away $settings
sed -i /^SecureManagement/d $settings
mount --bind $settings $settings
mount -o remount,bind,ro $settings
expect "without a setting all ports are shown" "$listed" "$(ports)"
expect "and that is told" \
    "showports: warning: cannot read the setting of secure management, so it is off" "$(</tmp/told)"
umount $settings

# updated FILE FAMILY VERSION...: how many ports of an adapter with two get the new firmware.
updated() {
    simhost --scenario two_ports_each.scn -- sh -c 'makeimage "$@"; updatefirmware "$1"' sh "$@" |
        grep -c "the new firmware is running"
}
expect "each port of an older adapter has firmware of its own" 2 "$(updated /tmp/kz8.all 0xF100 2.10a3 5.40a1)"
expect "those of a newer one share it" 1 "$(updated /tmp/kz16.grp 0xE200 14.2.455.11)"

follow watchalone
await "Changes"
adapterctl link 0 unplugged
await "link down"
interrupt
expect "watchalone needs no daemon" "" "$(grep discovery /run/simhost/started)"

follow listchanges
await "10:00:01  found: link up"
adapterctl link 1 unplugged
await "10:00:01  changed: link down"
interrupt

# The host goes while the daemon waits for the targets of its first port.
switchOnLab2
echo "fd01::2 only-ipv6" >>/etc/hosts
expect "a host may have IPv6 only" "Host lab-2, 3 ports" "$(showports only-ipv6 | grep lab-2)"
follow watchports 10.1.0.2
await "lab-2"
interrupt
follow watchports
await "Changes"
targets=178 # the opcode of that request
expect "the agent holds them back" okok "$(tellAgent "silent $targets" && tellAgent forget)"
until tellAgent opcodes | grep -q $targets; do sleep 0.1; done
switchOffLab2
told=$(await lab-2 | tail -n 1)
expect "a host goes in one step" "lab-2  not reachable any more, 3 ports lost" "${told#*  }"
interrupt
