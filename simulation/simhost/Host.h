// Paths that only a simulated host has. Tests use them.
#pragma once

namespace sim {

// The scripts of the management software do nothing on a simulated host. Each run only adds a line to this file: the
// name of the script and its arguments, separated by blanks.
inline constexpr char STARTED_SCRIPTS_FILE[] = "/run/simhost/started";

// The build to which simhost belongs. Settings files of the host use this path, because it contains no blanks, and
// every user can read it. The folder is read-only here.
inline constexpr char BUILD_DIR[] = "/run/simhost/build";

// The number of device events that the kernel has reported. On a simulated host, only changes of the simulated adapters
// count.
inline constexpr char DEVICE_EVENT_COUNT_FILE[] = "/sys/kernel/uevent_seqnum";

}  // namespace sim
