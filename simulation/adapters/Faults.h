// Lets calls to the simulated driver library and HBA API fail, or delays them. Tests and adapterctl use this file.
//
//     sim::injectFault({.board = 2, .call = "IssueMbox", .command = 0x17, .skip = 1, .times = 1,
//                       .result = 1, .status = 0xFA});
//
// lets the second mailbox command 0x17 to board 2 fail, and no other one. A fault without a call and a command is an
// outage:
//
//     sim::injectFault({.board = 2, .times = 4});
//
// Now the next four calls to board 2 fail, whatever they are. Each returns the failure that its documentation
// describes.
//
// The handlers of commands do not have to deal with faults: the two libraries check for faults before they call a
// handler. They also count all calls, including failed ones, so that a test can check which calls the product has made.
#pragma once

#include <cstdint>
#include <string_view>

namespace sim {

// A fault can also kill the process that makes the call, before the call or after its effect.
enum class Kill : uint32_t { None, BeforeCall, AfterEffect };

// With this status, the commands in an outage report that the adapter is busy.
constexpr uint32_t OUTAGE_BUSY = 0xFF;

struct Fault {
    int board = -1;               // -1 for any board
    const char* call = "";        // name of a function of the driver library or the HBA API; "" for any function
    int command = -1;             // mailbox command, or subsystem << 8 | opcode of a configuration command; -1 for any
    uint32_t skip = 0;            // number of calls that succeed first
    uint32_t times = 1;           // number of calls that then fail; 0 for all
    int32_t result = 0;           // return value of the call; ignored in an outage
    uint32_t status = 0;          // mailbox status, or errno if the function reports its error in errno
    uint32_t responseStatus = 0;  // status of a configuration command
    uint32_t additionalStatus = 0;  // additional status of a configuration command; a second one in bits 8-15
    uint32_t delayMs = 0;
    bool takesEffect = false;   // the command takes effect before it fails; if result and status are 0, the call
                                // succeeds after the delay
    bool blocksCall = false;    // the call waits until the fault is removed
    bool startsOutage = false;  // an outage begins with this call
    Kill kill = Kill::None;
};

// Returns the value by which this function reports a general error.
int32_t getDefaultFailure(std::string_view call);

// Returns a number for removeFault(). The name of the call can have at most 47 characters.
int injectFault(const Fault& fault);
void removeFault(int number);
void removeAllFaults();
// Returns whether a call is waiting because of this fault, see Fault::blocksCall.
bool isHoldingCall(int number);

// The libraries call this before each call. Records the call, and waits for the delay of a matching fault. Returns true
// if the call must fail. Then, fault contains its results.
bool applyFaultBeforeCall(int board, const char* call, int command, Fault& fault);
// The libraries call this with the same fault after a call that can have an effect. No lock may be held.
void applyFaultAfterCall(const Fault& fault);

// Returns the number of matching calls since the last reset. A board or command of -1 and a call of "" match
// everything.
uint32_t callCount(int board, const char* call = "", int command = -1);
void resetCallCounts();

}  // namespace sim
