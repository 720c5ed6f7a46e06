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
constexpr std::chrono::milliseconds HOLDING_PAUSE{20};

struct Slot {
    int32_t number;  // 0: free
    char call[CALL_LENGTH];
    Fault fault;  // its text is the one above
    bool isHolding;
};

struct Count {
    int32_t board;
    int32_t command;
    char call[CALL_LENGTH];
    uint32_t calls;
    uint32_t next;  // in its bucket: index + 1
};

// Zero is the state of a new host.
struct FaultState {
    int32_t lastNumber;
    Slot slots[MAX_FAULTS];
};

struct CountState {
    uint32_t used;
    uint32_t buckets[BUCKETS];  // index + 1
    Count counts[MAX_COUNTS];
    uint64_t made;
    uint16_t journal[MAX_JOURNAL];  // the first calls, as indexes of their counts
    pid_t callers[MAX_JOURNAL];
};

FaultState& faultState(const Store& store)
{
    return store.record<FaultState>("faults");
}

CountState& countState(const Store& store)
{
    return store.record<CountState>("calls");
}

[[noreturn]] void die(const char* what)
{
    fprintf(stderr, "simulated adapters: %s\n", what);
    abort();
}

bool matches(int board, const char* call, int command, int otherBoard, const char* otherCall, int otherCommand)
{
    return (board < 0 || board == otherBoard) && (!call[0] || strcmp(call, otherCall) == 0) &&
           (command < 0 || command == otherCommand);
}

// Returns the index of the count.
uint32_t count(CountState& state, int board, const char* call, int command)
{
    const size_t hash =
        std::hash<std::string_view>()(call) + static_cast<size_t>(board) * 31 + static_cast<size_t>(command) * 1009;
    uint32_t& bucket = state.buckets[hash % BUCKETS];
    for (uint32_t i = bucket; i; i = state.counts[i - 1].next) {
        Count& known = state.counts[i - 1];
        if (known.board == board && known.command == command && strcmp(known.call, call) == 0) {
            ++known.calls;
            return i - 1;
        }
    }
    if (state.used == MAX_COUNTS)
        die("too many different calls to count");
    Count& fresh = state.counts[state.used];
    fresh = {.board = board, .command = command, .calls = 1, .next = bucket};
    copyText(fresh.call, call);
    bucket = ++state.used;
    return state.used - 1;
}

void note(CountState& state, int board, const char* call, int command)
{
    const uint32_t index = count(state, board, call, command);
    if (state.made < MAX_JOURNAL) {
        state.journal[state.made] = static_cast<uint16_t>(index);
        state.callers[state.made] = getpid();
    }
    ++state.made;
}

void failAsDocumented(Fault& fault, std::string_view call, int command)
{
    constexpr int32_t UNREADABLE = 3;
    fault.result = call == "KDL_IssueDumpMBox" ? UNREADABLE : defaultFailureOf(call);
    if (command < 0)
        fault.status = EIO;
    else if (fault.status == OUTAGE_BUSY && call.starts_with("KDL_IssueMbox"))  // IssueMbox tells it in the mailbox
        fault.result = OUTAGE_BUSY;
}

// The number of the first fault that is this call's turn, or 0.
int takeFault(FaultState& state, int board, const char* call, int command, Fault& fault)
{
    for (Slot& slot : state.slots) {
        if (!slot.number || slot.isHolding ||
            !matches(slot.fault.board, slot.call, slot.fault.command, board, call, command))
            continue;
        if (slot.fault.skip) {
            --slot.fault.skip;
            continue;
        }
        if (slot.fault.startsOutage) {
            slot.call[0] = 0;
            slot.fault.command = -1;
        }
        fault = slot.fault;
        fault.call = call;
        if (!slot.call[0] && fault.command < 0 && !fault.takesEffect)
            failAsDocumented(fault, call, command);
        const int number = slot.number;
        slot.isHolding = fault.blocksCall;
        if (!fault.blocksCall && slot.fault.times && --slot.fault.times == 0)
            slot.number = 0;
        return number;
    }
    return 0;
}

[[noreturn]] void endProcess()
{
    kill(getpid(), SIGKILL);
    for (;;)
        pause();
}

}  // namespace

int32_t defaultFailureOf(std::string_view call)
{
    if (call == "GetCfgParam" || call == "KDL_RegisterForEvent")  // a count, and a number
        return 0;
    return call == "KDL_SetDumpEnv" || call == "InitDiagEnv" ? -1 : 1;  // a state, and a count
}

int injectFault(const Fault& fault)
{
    Store* store = Store::get();
    if (!store)
        die("a fault for a host without adapters");
    if (strlen(fault.call) >= CALL_LENGTH)
        die("the name of a call is too long");
    std::lock_guard guard(*store);
    FaultState& state = faultState(*store);
    for (Slot& slot : state.slots) {
        if (slot.number)
            continue;
        slot = {.number = ++state.lastNumber, .fault = fault};
        copyText(slot.call, fault.call);
        return slot.number;
    }
    die("too many faults at once");
}

void removeFault(int number)
{
    Store* store = Store::get();
    if (!store)
        return;
    std::lock_guard guard(*store);
    for (Slot& slot : faultState(*store).slots) {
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
    for (Slot& slot : faultState(*store).slots)
        slot.number = 0;
}

bool isHoldingCall(int number)
{
    Store& store = *Store::get();
    std::lock_guard guard(store);
    return std::ranges::any_of(faultState(store).slots,
                               [=](const Slot& slot) { return slot.number == number && slot.isHolding; });
}

bool applyFaultBeforeCall(int board, const char* call, int command, Fault& fault)
{
    Store* store = Store::get();
    if (!store)
        return false;
    int number = 0;
    {
        std::lock_guard guard(*store);
        note(countState(*store), board, call, command);
        number = takeFault(faultState(*store), board, call, command, fault);
    }
    if (!number)
        return false;
    while (fault.blocksCall && isHoldingCall(number))
        std::this_thread::sleep_for(HOLDING_PAUSE);
    std::this_thread::sleep_for(std::chrono::milliseconds(fault.delayMs));
    if (fault.kill == Kill::BeforeCall)
        endProcess();
    if (fault.kill == Kill::AfterEffect)
        return false;
    return !fault.takesEffect || fault.result || fault.status || fault.responseStatus || fault.additionalStatus;
}

void applyFaultAfterCall(const Fault& fault)
{
    if (fault.kill == Kill::AfterEffect)
        endProcess();
}

HeldCall::HeldCall(Fault call)
{
    call.takesEffect = call.blocksCall = true;
    m_fault = injectFault(call);
}

void HeldCall::waitUntilMade() const
{
    while (!isHoldingCall(m_fault))
        std::this_thread::sleep_for(HOLDING_PAUSE);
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
    const CountState& state = countState(*store);
    uint32_t sum = 0;
    for (uint32_t i = 0; i < state.used; ++i) {
        const Count& known = state.counts[i];
        if (matches(board, call, command, known.board, known.call, known.command))
            sum += known.calls;
    }
    return sum;
}

std::vector<CallOfProcess> callsOfProcesses()
{
    Store* store = Store::get();
    if (!store)
        return {};
    std::lock_guard guard(*store);
    const CountState& state = countState(*store);
    if (state.made > MAX_JOURNAL)
        die("too many calls to tell their order");
    std::vector<CallOfProcess> calls;
    for (uint64_t i = 0; i < state.made; ++i) {
        const Count& known = state.counts[state.journal[i]];
        calls.push_back({{known.call, known.command, known.board}, state.callers[i]});
    }
    return calls;
}

std::vector<Call> callsMade()
{
    const std::vector<CallOfProcess> calls = callsOfProcesses();
    return {calls.begin(), calls.end()};
}

void resetCallCounts()
{
    Store* store = Store::get();
    if (!store)
        return;
    std::lock_guard guard(*store);
    CountState& state = countState(*store);
    state.used = 0;
    state.made = 0;
    memset(state.buckets, 0, sizeof state.buckets);
}

}  // namespace sim
