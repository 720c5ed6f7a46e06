#include "simulation/adapters/Faults.h"

#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <thread>

#include "common/Bytes.h"
#include "simulation/adapters/CallJournal.h"
#include "simulation/adapters/HeldCall.h"
#include "simulation/adapters/Store.h"

namespace sim {
namespace {

constexpr size_t CALL_LENGTH = 48;
constexpr uint32_t MAX_FAULTS = 64;
constexpr uint32_t MAX_COUNTS = 16384;
constexpr uint32_t BUCKETS = 4096;
constexpr uint32_t MAX_JOURNAL = 1 << 18;
constexpr std::chrono::milliseconds POLL_INTERVAL{20};

struct Slot {
    int32_t number;  // number of the fault; 0 if the slot is free
    char call[CALL_LENGTH];
    Fault fault;  // its member "call" is not used, because a pointer is valid only in one process; see the array above
    bool hasWaitingCall;  // true while a call waits because of this fault
};

// Counts the calls with the same board, function and command.
struct Count {
    int32_t board;
    int32_t command;
    char call[CALL_LENGTH];
    uint32_t calls;
    uint32_t next;  // index of the next count in the same bucket, plus 1
};

struct FaultState {
    int32_t lastNumber;
    Slot slots[MAX_FAULTS];
};

struct CountState {
    uint32_t usedCounts;          // number of elements of `counts` that are in use
    uint32_t hashTable[BUCKETS];  // index in `counts` of the first count in each bucket, plus 1; 0 for an empty bucket
    Count counts[MAX_COUNTS];
    uint64_t totalCalls;
    uint16_t journal[MAX_JOURNAL];  // the calls in their order; each element is an index in `counts`
    pid_t callers[MAX_JOURNAL];     // the processes that made these calls
};

FaultState& getInjectedFaults(const Store& store)
{
    return store.record<FaultState>("faults");
}

CountState& getRecordedCalls(const Store& store)
{
    return store.record<CountState>("calls");
}

[[noreturn]] void abortWithError(const char* what)
{
    fprintf(stderr, "simulated adapters: %s\n", what);
    abort();
}

// Returns whether a call matches the first three arguments. A negative number or an empty name matches all calls.
bool isMatchingCall(int board, const char* call, int command, int actualBoard, const char* actualCall,
                    int actualCommand)
{
    return (board < 0 || board == actualBoard) && (!call[0] || strcmp(call, actualCall) == 0) &&
           (command < 0 || command == actualCommand);
}

// Increments the count for this board, function and command. Returns the index of the count.
uint32_t incrementCallCount(CountState& state, int board, const char* call, int command)
{
    const size_t hash =
        std::hash<std::string_view>()(call) + static_cast<size_t>(board) * 31 + static_cast<size_t>(command) * 1009;
    uint32_t& bucket = state.hashTable[hash % BUCKETS];
    // The counts of a bucket form a list. Its links are indexes plus 1, so that 0 marks the end.
    for (uint32_t i = bucket; i; i = state.counts[i - 1].next) {
        Count& entry = state.counts[i - 1];
        if (entry.board == board && entry.command == command && strcmp(entry.call, call) == 0) {
            ++entry.calls;
            return i - 1;
        }
    }
    if (state.usedCounts == MAX_COUNTS)
        abortWithError(
            "Too many different calls were made. Call resetCallCounts() more often, or increase MAX_COUNTS.");
    Count& newCount = state.counts[state.usedCounts];
    newCount = {.board = board, .command = command, .calls = 1, .next = bucket};
    copyText(newCount.call, call);
    bucket = ++state.usedCounts;
    return state.usedCounts - 1;
}

void recordCall(CountState& state, int board, const char* call, int command)
{
    const uint32_t index = incrementCallCount(state, board, call, command);
    if (state.totalCalls < MAX_JOURNAL) {
        state.journal[state.totalCalls] = static_cast<uint16_t>(index);
        state.callers[state.totalCalls] = getpid();
    }
    // `totalCalls` also counts the calls that do not fit into the journal. So listRecordedCallsWithProcesses() notices
    // when calls are missing.
    ++state.totalCalls;
}

// Sets the return value and the status by which `call` usually reports a failure. `command` is -1 if `call` does not
// send a command.
void setDefaultFailureOfCall(Fault& fault, std::string_view call, int command)
{
    constexpr int32_t UNREADABLE = 3;
    fault.result = call == "KDL_IssueDumpMBox" ? UNREADABLE : getDefaultFailure(call);
    if (command < 0)
        fault.status = EIO;
    else if (fault.status == OUTAGE_BUSY && call.starts_with("KDL_IssueMbox"))
        // Functions whose names begin with KDL_IssueMbox return the status of the mailbox. The older function IssueMbox
        // does not: it only writes this status to the mailbox.
        fault.result = OUTAGE_BUSY;
}

// An outage is a fault that applies to all functions and commands.
bool isFaultForAllCalls(const Slot& slot)
{
    return !slot.call[0] && slot.fault.command < 0;
}

void extendFaultToAllCalls(Slot& slot)
{
    slot.call[0] = 0;
    slot.fault.command = -1;
}

// Counts a call to which the fault in this slot applies. After the last of these calls, removes the fault.
void countCallAndRemoveUsedUpFault(Slot& slot)
{
    if (slot.fault.blocksCall) {
        slot.hasWaitingCall = true;  // the call waits until the test removes the fault
    } else if (slot.fault.times != ALL_CALLS) {
        --slot.fault.times;
        if (slot.fault.times == 0)
            slot.number = 0;  // removes the fault
    }
}

// Finds the first fault that applies to this call, and copies it to `fault`. Returns the number of the fault, or 0 if
// the call is not affected.
int findFaultAndCountCall(FaultState& state, int board, const char* call, int command, Fault& fault)
{
    for (Slot& slot : state.slots) {
        if (!slot.number || slot.hasWaitingCall)  // the slot is free, or its fault already blocks another call
            continue;
        if (!isMatchingCall(slot.fault.board, slot.call, slot.fault.command, board, call, command))
            continue;
        if (slot.fault.skip) {  // the fault lets its first calls succeed
            --slot.fault.skip;
            continue;
        }
        if (slot.fault.startsOutage)
            extendFaultToAllCalls(slot);  // from now on, the fault applies to all functions and commands
        fault = slot.fault;
        fault.call = call;
        // Each function reports a failure in its own way. So the results of an outage depend on the function.
        if (isFaultForAllCalls(slot) && !fault.callTakesEffect)
            setDefaultFailureOfCall(fault, call, command);
        const int number = slot.number;
        countCallAndRemoveUsedUpFault(slot);  // can free the slot
        return number;
    }
    return 0;
}

[[noreturn]] void killOwnProcess()
{
    kill(getpid(), SIGKILL);
    for (;;)
        pause();
}

}  // namespace

int32_t getDefaultFailure(std::string_view call)
{
    // These functions return a count or a number, which is 0 after a failure.
    if (call == "GetCfgParam" || call == "KDL_RegisterForEvent")
        return 0;
    // These functions return a state or a count, which is -1 after a failure. All other functions return 1.
    return call == "KDL_SetDumpEnv" || call == "InitDiagEnv" ? -1 : 1;
}

int injectFault(const Fault& fault)
{
    Store* store = Store::get();
    if (!store)
        abortWithError("Faults need a simulated host with adapters.");
    if (strlen(fault.call) >= CALL_LENGTH)
        abortWithError("The name of the call in a fault is too long.");
    std::lock_guard guard(*store);
    FaultState& state = getInjectedFaults(*store);
    for (Slot& slot : state.slots) {
        if (slot.number)
            continue;
        slot = {.number = ++state.lastNumber, .fault = fault};
        copyText(slot.call, fault.call);
        return slot.number;
    }
    abortWithError("There are too many faults. Remove some, or increase MAX_FAULTS.");
}

void removeFault(int number)
{
    Store* store = Store::get();
    if (!store)
        return;
    std::lock_guard guard(*store);
    for (Slot& slot : getInjectedFaults(*store).slots) {
        if (slot.number == number)
            slot.number = 0;
    }
}

void removeAllFaults()
{
    Store* store = Store::get();
    if (!store)
        return;
    std::lock_guard guard(*store);
    for (Slot& slot : getInjectedFaults(*store).slots)
        slot.number = 0;
}

bool isFaultBlockingCall(int faultNumber)
{
    Store& store = *Store::get();
    std::lock_guard guard(store);
    return std::ranges::any_of(getInjectedFaults(store).slots,
                               [=](const Slot& slot) { return slot.number == faultNumber && slot.hasWaitingCall; });
}

// Returns whether the call must fail.
bool recordCallAndApplyFault(int board, const char* call, int command, Fault& fault)
{
    Store* store = Store::get();
    if (!store)
        return false;
    int faultNumber = 0;
    {
        std::lock_guard guard(*store);
        recordCall(getRecordedCalls(*store), board, call, command);
        faultNumber = findFaultAndCountCall(getInjectedFaults(*store), board, call, command, fault);
    }
    if (!faultNumber)
        return false;
    while (fault.blocksCall && isFaultBlockingCall(faultNumber))
        std::this_thread::sleep_for(POLL_INTERVAL);
    std::this_thread::sleep_for(std::chrono::milliseconds(fault.delayMs));
    if (fault.kill == Kill::BeforeCall)
        killOwnProcess();
    // Kill::AfterEffect lets the call take effect first. Then killProcessIfFaultRequiresIt() kills the process.
    if (fault.kill == Kill::AfterEffect)
        return false;
    // A call without effect always counts as failed, because some functions return 0 after a failure.
    const bool hasFailureStatus = fault.result || fault.status || fault.responseStatus || fault.additionalStatus;
    return !fault.callTakesEffect || hasFailureStatus;
}

void killProcessIfFaultRequiresIt(const Fault& fault)
{
    if (fault.kill == Kill::AfterEffect)
        killOwnProcess();
}

HeldCall::HeldCall(Fault call)
{
    call.blocksCall = true;
    call.callTakesEffect = true;  // after its release, the call succeeds
    m_fault = injectFault(call);
}

void HeldCall::waitUntilCallIsMade() const
{
    while (!isFaultBlockingCall(m_fault))
        std::this_thread::sleep_for(POLL_INTERVAL);
}

void HeldCall::release()
{
    removeFault(m_fault);
}

uint32_t callCount(int board, const char* call, int command)
{
    Store* store = Store::get();
    if (!store)
        return 0;
    std::lock_guard guard(*store);
    const CountState& state = getRecordedCalls(*store);
    uint32_t sum = 0;
    for (uint32_t i = 0; i < state.usedCounts; ++i) {
        const Count& entry = state.counts[i];
        if (isMatchingCall(board, call, command, entry.board, entry.call, entry.command))
            sum += entry.calls;
    }
    return sum;
}

std::vector<CallOfProcess> listRecordedCallsWithProcesses()
{
    Store* store = Store::get();
    if (!store)
        return {};
    std::lock_guard guard(*store);
    const CountState& state = getRecordedCalls(*store);
    if (state.totalCalls > MAX_JOURNAL)
        abortWithError(
            "Too many calls were made to record their order. Call resetCallCounts() before the calls that you need.");
    std::vector<CallOfProcess> calls;
    for (uint64_t i = 0; i < state.totalCalls; ++i) {
        const Count& entry = state.counts[state.journal[i]];
        calls.push_back({{entry.call, entry.command, entry.board}, state.callers[i]});
    }
    return calls;
}

std::vector<Call> listRecordedCalls()
{
    const std::vector<CallOfProcess> calls = listRecordedCallsWithProcesses();
    return {calls.begin(), calls.end()};  // copies only the members of struct Call, without the process
}

void resetCallCounts()
{
    Store* store = Store::get();
    if (!store)
        return;
    std::lock_guard guard(*store);
    CountState& state = getRecordedCalls(*store);
    state.usedCounts = 0;
    state.totalCalls = 0;
    memset(state.hashTable, 0, sizeof state.hashTable);
}

}  // namespace sim
