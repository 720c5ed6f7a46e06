// The calls that the adapters of a simulated host were asked, in their order. They are those that Faults.h counts.
#pragma once

#include <sys/types.h>

#include <string>
#include <vector>

namespace sim {

// Its members are those of a Fault.
struct Call {
    std::string name;
    int command = -1;
    int board = -1;

    auto operator<=>(const Call&) const = default;
};

struct CallOfProcess : Call {
    pid_t process;
};

// Since resetCallCounts().
std::vector<Call> callsMade();
std::vector<CallOfProcess> callsOfProcesses();

}  // namespace sim
