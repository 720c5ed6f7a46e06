// Lets calls to the simulated driver library and HBA API fail, or delays them. In this example, only the second mailbox
// command 0x17 to board 2 fails:
//
//     sim::injectFault({.board = 2, .call = "IssueMbox", .command = 0x17, .skip = 1, .result = 1, .status = 0xFA});
//
// A fault without a call and a command is an outage. In this example, the next four calls to board 2 fail, and each
// function reports the failure in its usual way:
//
//     sim::injectFault({.board = 2, .times = 4});
//
// The simulated libraries count all calls, including failed ones (see callCount()).
#pragma once

#include <cstdint>
#include <string_view>

namespace sim {

// A fault can also kill the process that makes the call, before the call or after its effect.
enum class Kill : uint32_t { None, BeforeCall, AfterEffect };

// If an outage has this status, commands fail because the adapter is busy.
constexpr uint32_t OUTAGE_BUSY = 0xFF;

constexpr uint32_t ALL_CALLS = 0;  // a value for Fault::times

struct Fault {
    int board = -1;         // -1 for any board
    const char* call = "";  // name of a function of the driver library or the HBA API; "" for any function
    int command = -1;       // mailbox command, or subsystem << 8 | opcode of a configuration command; -1 for any
    uint32_t skip = 0;      // number of calls that succeed first
    uint32_t times = 1;     // number of calls that then fail, or ALL_CALLS
    // Return value of the call. In an outage (see above), each function returns its usual failure instead.
    int32_t result = 0;
    uint32_t status = 0;            // mailbox status, or errno if the function reports its error in errno
    uint32_t responseStatus = 0;    // status of a configuration command
    uint32_t additionalStatus = 0;  // why a configuration command has failed: reason (lower byte), details (upper byte)
    uint32_t delayMs = 0;           // the call waits for this time before it fails or takes effect
    // If true, the function first does its work. If `result` and all statuses are 0, the fault then only delays the
    // call.
    bool callTakesEffect = false;
    bool blocksCall = false;    // the call waits until the fault is removed
    bool startsOutage = false;  // after the first matching call, the fault applies to all calls, like an outage
    Kill kill = Kill::None;
};

// Returns the value that the function with this name returns after a general error.
int32_t getDefaultFailure(std::string_view call);

// Adds a fault, and returns its number for removeFault(). `fault.call` can have at most 47 characters.
int injectFault(const Fault& fault);
void removeFault(int number);
void removeAllFaults();
// Returns whether a call is waiting because of this fault, see Fault::blocksCall.
bool isFaultBlockingCall(int faultNumber);

// The simulated libraries call this function at the start of each call. Returns true if the call must fail with the
// results in `fault`. First waits if the fault has a delay.
bool recordCallAndApplyFault(int board, const char* call, int command, Fault& fault);
// The simulated libraries call this function after the work of a call, when the port is unlocked. It kills the process
// if `fault` contains Kill::AfterEffect.
void killProcessIfFaultRequiresIt(const Fault& fault);

// Returns the number of calls since resetCallCounts(). A board or command of -1 includes all boards or commands, and ""
// includes all functions.
uint32_t callCount(int board, const char* call = "", int command = -1);
void resetCallCounts();

}  // namespace sim
