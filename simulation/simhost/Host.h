// The places of a simulated host that a real one does not have. Tests read them.
#pragma once

namespace sim {

// Scripts that the management software starts are stand-ins on a simulated host. Each run adds a line here: the
// script's name and its arguments, apart by blanks.
inline constexpr char STARTED_SCRIPTS_FILE[] = "/run/simhost/started";

// The build that the host comes from, and by whose name its files know it: a path without blanks, which every account
// can enter. Nobody can change it there.
inline constexpr char BUILD_DIR[] = "/run/simhost/build";

// How many events the kernel has told of devices; on a simulated host, of its adapters alone.
inline constexpr char DEVICE_EVENT_COUNT_FILE[] = "/sys/kernel/uevent_seqnum";

}  // namespace sim
