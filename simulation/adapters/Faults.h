// Failures that a test (or the simhost tool) injects into single answers of a simulated host.
//
//     sim::inject({.board = 2, .call = "IssueMbox", .command = 0x17, .skip = 1, .times = 1,
//                  .result = 1, .status = 0xFA});
//
// makes the second mailbox command 0x17 of board 2 fail once. A fault that names neither call nor command is an outage:
//
//     sim::inject({.board = 2, .times = 4});
//
// The next four calls to board 2 fail, whatever they are, each as its documentation tells; then all work again.
//
// Handlers need not know of faults: the driver library and the HBA API ask before they hand a call on. Every call is
// also counted, failed or not, so that a test can tell what a piece of code asked of an adapter.
#pragma once

#include <cstdint>
#include <string_view>

namespace sim {

// A fault can end the process that makes the call, as a SIGKILL from outside would.
enum class Kill : uint32_t { None, BeforeCall, AfterEffect };

// The status of an outage in which commands say that the adapter is busy.
constexpr uint32_t OUTAGE_BUSY = 0xFF;

struct Fault {
    int board = -1;         // -1: any
    const char* call = "";  // name of the driver-library or HBA API call; "" = any
    int command = -1;       // mailbox command, or subsystem << 8 | opcode of a configuration command; -1 = any
    uint32_t skip = 0;      // let so many pass first
    uint32_t times = 1;     // then answer so many; 0 = all
    int32_t result = 0;     // of the call; an outage has its own ones
    uint32_t status = 0;    // mailbox status, or errno of a call that reports by it
    uint32_t responseStatus = 0;  // status, additional status (bits 8-15: a second one) of a configuration command
    uint32_t additionalStatus = 0;
    uint32_t delayMs = 0;
    bool takesEffect = false;  // the command takes effect all the same; with result and status 0 only the delay counts
    bool blocksCall = false;    // the call waits until the fault is taken back
    bool startsOutage = false;  // an outage begins with this call
    Kill kill = Kill::None;
};

// What a call returns that fails without a reason of its own.
int32_t defaultFailureOf(std::string_view call);

// Returns a number by which the fault can be taken back. The text must fit 47 characters.
int injectFault(const Fault& fault);
void removeFault(int number);
void removeAllFaults();
// Whether a call has come to this fault, and waits in it.
bool isHoldingCall(int number);

// Asked by the libraries before a call is carried out: true when a fault answers it. Waits out the delay.
bool applyFaultBeforeCall(int board, const char* call, int command, Fault& fault);
// Called with that fault after a call that can have an effect, with no lock held.
void applyFaultAfterCall(const Fault& fault);

// Calls since the last reset that match; "" and -1 match all.
uint32_t callCount(int board, const char* call = "", int command = -1);
void resetCallCounts();

}  // namespace sim
