// The record of all calls to the adapters of the simulated host, in their order. These are the same calls that Faults.h
// counts.
#pragma once

#include <sys/types.h>

#include <string>
#include <vector>

namespace sim {

// A call to the driver library or the HBA API. `command` has the same format as Fault::command. `command` and `board`
// are -1 if the call has none.
struct Call {
    std::string name;
    int command = -1;
    int board = -1;

    auto operator<=>(const Call&) const = default;
};

struct CallOfProcess : Call {
    pid_t process;
};

// Returns all calls to the adapters that were made since resetCallCounts().
std::vector<Call> listRecordedCalls();
// Like listRecordedCalls(), but also returns which process has made each call.
std::vector<CallOfProcess> listRecordedCallsWithProcesses();

}  // namespace sim
