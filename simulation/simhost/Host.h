// Paths that exist only on simulated hosts, or whose content on a simulated host is different from that on a real host.
// Tests use these paths.
#pragma once

namespace sim {

// On a simulated host, each script of the management software adds a line to this file when it starts: its name and its
// arguments, separated by blanks. Most scripts do nothing else. But start_tvxdiscovery.sh also starts the discovery
// daemon, and "stop_vorevuzad.sh -g" also stops the daemon.
inline constexpr char STARTED_SCRIPTS_FILE[] = "/run/simhost/started";

// The build folder to which the program simhost belongs, mounted read-only. The settings files of the host contain this
// path and not the original one, which can contain blanks, or be in a folder that other users cannot read.
inline constexpr char BUILD_DIR[] = "/run/simhost/build";

// The kernel counts its device events in this file. On a simulated host, the file only counts changes
// of the simulated adapters.
inline constexpr char DEVICE_EVENT_COUNT_FILE[] = "/sys/kernel/uevent_seqnum";

}  // namespace sim
