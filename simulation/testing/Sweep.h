// A sweep tests how an operation handles failures. It repeats the operation once for each of its calls, and makes this
// call fail.
//
//     sim::testWithEachCallFailing({
//         .prepare = [&] { simulatedAdapters().restoreInitialState(); port->linkDown = true; },
//         .operation = [&] { return RM_SetPortEnabled(LOCAL_HOST, name, 1, &activation); },
//         .check = [&](const sim::Outcome& outcome) { EXPECT_EQ(outcome.status == RM_STATUS_OK, !port->linkDown); },
//     });
//
// All calls work again when the check runs. So the check can read values, or repeat the operation.
//
// By default, calls to the driver library and to the HBA API fail. The option `sources` can name other sources of
// calls: an agent (AgentSweep.h), the management service (TestService.h), or any other CallSource.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <map>
#include <span>
#include <string>
#include <string_view>
#include <tuple>
#include <vector>

#include "simulation/adapters/CallJournal.h"
#include "simulation/adapters/Faults.h"
#include "simulation/adapters/Store.h"

namespace sim {

// ---- Sources of calls

class CallSource {
public:
    virtual ~CallSource() = default;

    virtual void clearCalls() = 0;
    virtual std::vector<Call> calls() const = 0;  // all calls since clearCalls(), in their order, including failed ones
    // Makes this call fail after it has succeeded `skip` times. If `lasting` is true, it also
    // fails each time after that.
    virtual void injectFailure(const Call& call, uint32_t skip, bool lasting) = 0;
    virtual void removeFailure() = 0;  // lets all calls succeed again
};

// The calls to the driver library and the HBA API of this host, by all processes.
class AdapterCalls : public CallSource {
public:
    // A function that returns a fault to make this call fail. injectFailure() sets the members board, call, command and
    // skip of the fault.
    using Failure = std::function<Fault(const Call& call)>;
    explicit AdapterCalls(Failure failure = createGeneralFailure) : m_failure(std::move(failure)) {}

    // Returns a fault with which the call has no effect and reports a general error. Callers handle more specific
    // errors, such as "busy", in a different way.
    static Fault createGeneralFailure(const Call& call)
    {
        if (call.command >= 0)
            return {.result = call.name == "IssueMbox" ? 1 : 2, .status = 1, .responseStatus = 1};
        return {.result = getDefaultFailure(call.name)};
    }
    // Returns a failure for an outage: the call fails, and so do all calls of any kind after it, until this number of
    // calls has failed.
    static Failure createOutage(uint32_t calls)
    {
        return [=](const Call&) { return Fault{.times = calls, .startsOutage = true}; };
    }

    void clearCalls() override { resetCallCounts(); }
    std::vector<Call> calls() const override { return listRecordedCalls(); }
    void injectFailure(const Call& call, uint32_t skip, bool lasting) override
    {
        Fault fault = m_failure(call);
        fault.board = call.board;
        fault.call = call.name.c_str();
        fault.command = call.command;
        fault.skip = skip;
        if (lasting)
            fault.times = ALL_CALLS;
        m_fault = injectFault(fault);
    }
    void removeFailure() override { removeFault(m_fault); }

private:
    const Failure m_failure;
    int m_fault = 0;
};

// ---- The description of a sweep, and its results

struct Outcome {
    Call failedCall;
    uint32_t callsBefore;  // number of equal calls that succeeded before the failed one
    uint32_t status;       // what the operation returned
    // Whether the call took effect before the process was killed; only set by a kill sweep (KillSweep.h).
    bool tookEffect = false;
};

struct SweepPlan {
    // Restores the state that the operation needs. Called before each run.
    std::function<void()> prepare = [] { Store::get()->restoreInitialState(); };
    std::function<uint32_t()> operation;
    std::function<void(const Outcome& outcome)> check;
    std::vector<CallSource*> sources = {};  // default: the driver library and the HBA API
    uint32_t expectedStatus = 0;            // what the operation returns if no call fails
    // Saves time if an operation repeats a call more often than this number: only the first, the middle and the last of
    // these calls fail.
    size_t maxSimilarCalls = SIZE_MAX;
    bool isLasting = false;                             // true if the call also fails when the operation repeats it
    std::function<bool(const Call& call)> filter = {};  // returns false for calls that shall not fail
};

// ---- The steps of a sweep

namespace sweeping {

// A call that the operation makes. The sweep repeats the operation, and makes this call fail.
struct TestedCall {
    Call call;
    uint32_t callsBefore;  // number of equal calls that the operation makes before this one
};

inline std::vector<TestedCall> countEqualCallsBeforeEach(const std::vector<Call>& calls)
{
    std::map<Call, uint32_t> equalCalls;
    std::vector<TestedCall> result;
    for (const Call& call : calls) {
        result.push_back({call, equalCalls[call]});
        ++equalCalls[call];
    }
    return result;
}

// Adds calls of a phase to `chosen`. If the phase contains more than `maxCount` equal calls, adds only the first, the
// middle and the last of them.
inline void chooseCallsToTestInPhase(std::span<const TestedCall> phase, size_t maxCount,
                                     std::vector<TestedCall>& chosen)
{
    std::map<Call, size_t> counts, nextIndex;
    for (const TestedCall& tested : phase)
        ++counts[tested.call];
    for (const TestedCall& tested : phase) {
        const size_t count = counts[tested.call];
        const size_t index = nextIndex[tested.call]++;
        const bool isFirstMiddleOrLast = index == 0 || index == count / 2 || index == count - 1;
        if (count <= maxCount || isFirstMiddleOrLast)
            chosen.push_back(tested);
    }
}

// Chooses the calls that shall fail: all rare calls, which the operation makes at most `maxCount` times, and some of
// the frequent calls.
//
// Each rare call begins a new phase with its own frequent calls. For example, an operation sends 50 pieces of a file,
// restarts the adapter, and sends 50 pieces of the next file.
inline std::vector<TestedCall> chooseCallsToTest(const std::vector<TestedCall>& calls, size_t maxCount)
{
    std::map<Call, size_t> counts;
    for (const TestedCall& tested : calls)
        ++counts[tested.call];
    const auto isRareCall = [&](const TestedCall& tested) { return counts[tested.call] <= maxCount; };

    std::vector<TestedCall> chosen;
    auto phaseBegin = calls.begin();
    while (phaseBegin != calls.end()) {
        const auto nextPhase = std::find_if(phaseBegin + 1, calls.end(), isRareCall);
        chooseCallsToTestInPhase({phaseBegin, nextPhase}, maxCount, chosen);
        phaseBegin = nextPhase;
    }
    return chosen;
}

inline std::string describe(const TestedCall& tested)
{
    testing::Message text;
    text << "call " << tested.callsBefore + 1 << " of " << tested.call.name;
    if (tested.call.board >= 0)
        text << " on board " << tested.call.board;
    if (tested.call.command >= 0)
        text << ", command 0x" << std::hex << tested.call.command;
    return text.GetString();
}

// Runs the operation twice without a failure, and returns the calls that shall fail later. Leaves out calls that occur
// in only one of the runs, for example those that fill a cache.
inline std::vector<TestedCall> runOperationAndChooseCallsToTest(const SweepPlan& plan, CallSource& source)
{
    std::vector<Call> before, calls;
    for (int run = 0; run < 2; ++run) {
        before = std::move(calls);
        plan.prepare();
        source.clearCalls();
        EXPECT_EQ(plan.operation(), plan.expectedStatus) << "the operation must succeed if no call fails";
        calls = source.calls();
    }
    std::erase_if(calls, [&](const Call& call) {
        return !std::ranges::count(before, call) || (plan.filter && !plan.filter(call));
    });
    return chooseCallsToTest(countEqualCallsBeforeEach(calls), plan.maxSimilarCalls);
}

// Runs the operation with a failure of the call `failing`, and then the check. Returns false without a check if the
// operation did not make this call this time, for example because it needed fewer polls.
inline bool runWithFailingCallAndCheck(const SweepPlan& plan, CallSource& source, const TestedCall& failing)
{
    SCOPED_TRACE("with " + describe(failing) + " failing");
    plan.prepare();
    source.clearCalls();
    source.injectFailure(failing.call, failing.callsBefore, plan.isLasting);
    const uint32_t status = plan.operation();
    const auto equalCalls = size_t(std::ranges::count(source.calls(), failing.call));
    source.removeFailure();
    EXPECT_GT(equalCalls, 0u) << "the operation did not repeat a call: prepare() must restore its initial state";
    if (equalCalls <= failing.callsBefore)
        return false;
    plan.check({failing.call, failing.callsBefore, status});
    return true;
}

}  // namespace sweeping

// Runs a sweep (see the beginning of this file). Returns how often the check has run. The test fails if the check has
// never run.
inline size_t testWithEachCallFailing(const SweepPlan& plan)
{
    AdapterCalls adapters;
    size_t checked = 0;
    for (CallSource* source : plan.sources.empty() ? std::vector<CallSource*>{&adapters} : plan.sources)
        for (const sweeping::TestedCall& failing : sweeping::runOperationAndChooseCallsToTest(plan, *source))
            checked += sweeping::runWithFailingCallAndCheck(plan, *source, failing);
    EXPECT_GT(checked, 0u) << "the operation must make a call that can fail";
    return checked;
}

}  // namespace sim
