// Paths that exist only on simulated hosts, or whose content on a simulated host is different from that on a real host.
// Tests use these paths.
#pragma once

namespace sim {

// Each script of the management software on a simulated host adds its name and its arguments to this file.
// start_tvxdiscovery.sh also starts the discovery daemon, and "stop_vorevuzad.sh -g" stops it.
inline constexpr char STARTED_SCRIPTS_FILE[] = "/run/simhost/started";

// The build folder to which simhost belongs, mounted read-only. Settings files contain this path, because the original
// path can contain blanks, or be unreadable for other users.
inline constexpr char BUILD_DIR[] = "/run/simhost/build";

// The kernel counts its device events in this file. On a simulated host, the file only counts changes
// of the simulated adapters.
inline constexpr char DEVICE_EVENT_COUNT_FILE[] = "/sys/kernel/uevent_seqnum";

}  // namespace sim
