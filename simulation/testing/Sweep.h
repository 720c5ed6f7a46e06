// A sweep tests how an operation handles failures. It first runs the operation without a failure, and records its
// calls. Then it repeats the operation once for each of these calls, and makes this call fail. This includes calls that
// only read something.
//
//     sim::testWithEachCallFailing({
//         .prepare = [&] { simulatedAdapters().restoreInitialState(); port->linkDown = true; },
//         .operation = [&] { return RM_SetPortEnabled(LOCAL_HOST, name, 1, &activation); },
//         .check = [&](const sim::Outcome& outcome) { EXPECT_EQ(outcome.status == RM_STATUS_OK, !port->linkDown); },
//     });
//
// All calls work again when the check runs. So the check can read values, or repeat the operation. If an expectation of
// the check fails, the message names the call that had failed.
//
// By default, the sweep records calls to the driver library and to the HBA API, and makes them fail. The plan can name
// other sources of calls instead: an agent (AgentSweep.h), the management service (TestService.h), or any other
// CallSource. In this example, requests to an agent fail. If the operation sends the same request more than 5 times
// (`sampleAbove`), only the first, the middle and the last of these requests fail, to save time:
//
//     sim::AgentCalls requests(agent);
//     sim::testWithEachCallFailing({.operation = ..., .check = ..., .sources = {&requests}, .sampleAbove = 5});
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

    virtual void clearCalls() = 0;                // forgets all recorded calls
    virtual std::vector<Call> calls() const = 0;  // all calls since clearCalls(), in their order, including failed ones
    // Makes this call fail after it has succeeded `skip` times. If `lasting` is true, it also
    // fails each time after that.
    virtual void injectFailure(const Call& call, uint32_t skip, bool lasting) = 0;
    virtual void removeFailure() = 0;  // lets all calls succeed again
};

// The calls to the driver library and the HBA API of this host, by all processes.
class AdapterCalls : public CallSource {
public:
    // Returns the fault that is used when this call fails. The members board, call, command and skip are set later.
    using Failure = std::function<Fault(const Call& call)>;
    explicit AdapterCalls(Failure failure = createGeneralFailure) : m_failure(std::move(failure)) {}

    // Returns a fault with which the call has no effect and reports a general error. The fault does not report the
    // errors "busy", "too hot" or "not supported", because callers handle these errors specially.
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
    // Saves time if an operation repeats the same calls many times, for example to send data in pieces. If the
    // operation repeats a call more often than this number, only the first, the middle and the last of these calls
    // fail.
    size_t sampleAbove = SIZE_MAX;
    bool isLasting = false;                             // true if the call also fails when the operation repeats it
    std::function<bool(const Call& call)> filter = {};  // returns false for calls that shall not fail
};

// ---- The steps of a sweep

namespace sweeping {

// One repetition of the operation that is tested, and the call that fails in this repetition.
struct Repetition {
    Call call;
    uint32_t callsBefore;  // number of equal calls that succeed before this call
};

// Plans to repeat the operation once for each of these calls, so that each time a different one of them fails.
inline std::vector<Repetition> createRepetitionForEachCall(const std::vector<Call>& calls)
{
    std::map<Call, uint32_t> counts;
    std::vector<Repetition> repetitions;
    for (const Call& call : calls)
        repetitions.push_back({call, counts[call]++});
    return repetitions;
}

// Leaves out some of the repetitions if the operation makes the same call more often than `maxCount` (see
// SweepPlan::sampleAbove).
//
// An operation can have several phases with the same frequent call. For example, it sends 50 pieces of a file, restarts
// the adapter, and sends 50 pieces of the next file. A rare call, such as the restart, marks the beginning of a new
// phase. From each phase, the function keeps the repetitions for the first, the middle and the last of equal calls.
inline std::vector<Repetition> limitRepetitionsOfSameCall(const std::vector<Repetition>& repetitions, size_t maxCount)
{
    std::map<Call, size_t> total;
    for (const Repetition& repetition : repetitions)
        ++total[repetition.call];
    const auto isRareCall = [&](const Repetition& repetition) { return total[repetition.call] <= maxCount; };

    std::vector<Repetition> chosen;
    auto begin = repetitions.begin();
    while (begin != repetitions.end()) {
        const auto end = std::find_if(begin + 1, repetitions.end(), isRareCall);
        const std::span phase(begin, end);
        std::map<Call, size_t> countInPhase, nextIndex;
        for (const Repetition& repetition : phase)
            ++countInPhase[repetition.call];
        for (const Repetition& repetition : phase) {
            const size_t count = countInPhase[repetition.call];
            const size_t index = nextIndex[repetition.call]++;
            const bool isFirstMiddleOrLast = index == 0 || index == count / 2 || index == count - 1;
            if (count <= maxCount || isFirstMiddleOrLast)
                chosen.push_back(repetition);
        }
        begin = end;
    }
    return chosen;
}

inline std::string describe(const Repetition& repetition)
{
    testing::Message text;
    text << "call " << repetition.callsBefore + 1 << " of " << repetition.call.name;
    if (repetition.call.board >= 0)
        text << " on board " << repetition.call.board;
    if (repetition.call.command >= 0)
        text << ", command 0x" << std::hex << repetition.call.command;
    return text.GetString();
}

// Runs the operation twice without a failure, and returns a repetition for each call that occurs in both runs. Some
// calls occur only once: those that fill a cache, and those of threads that read other ports shortly after the start of
// the library.
inline std::vector<Repetition> runOperationAndPlanRepetitions(const SweepPlan& plan, CallSource& source)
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
    return limitRepetitionsOfSameCall(createRepetitionForEachCall(calls), plan.sampleAbove);
}

// Runs the operation of the plan again while the call of this repetition fails, and then runs the check of the plan.
// Returns false without a check if the operation did not make this call. For example, an operation that polls can need
// fewer polls than before.
inline bool runWithFailingCallAndCheck(const SweepPlan& plan, CallSource& source, const Repetition& repetition)
{
    SCOPED_TRACE("with " + describe(repetition) + " failing");
    plan.prepare();
    source.clearCalls();
    source.injectFailure(repetition.call, repetition.callsBefore, plan.isLasting);
    const uint32_t status = plan.operation();
    const auto occurrences = size_t(std::ranges::count(source.calls(), repetition.call));
    source.removeFailure();
    EXPECT_GT(occurrences, 0u) << "the operation did not repeat a call: prepare() must restore its initial state";
    if (occurrences <= repetition.callsBefore)
        return false;
    plan.check({repetition.call, repetition.callsBefore, status});
    return true;
}

}  // namespace sweeping

// Runs a sweep: repeats the operation once for each call that it makes. Each time, a different call fails, and then the
// check runs. Returns how often the check has run. The test fails if the check has never run.
inline size_t testWithEachCallFailing(const SweepPlan& plan)
{
    AdapterCalls adapters;
    size_t checked = 0;
    for (CallSource* source : plan.sources.empty() ? std::vector<CallSource*>{&adapters} : plan.sources)
        for (const sweeping::Repetition& repetition : sweeping::runOperationAndPlanRepetitions(plan, *source))
            checked += sweeping::runWithFailingCallAndCheck(plan, *source, repetition);
    EXPECT_GT(checked, 0u) << "the operation must make a call that can fail";
    return checked;
}

}  // namespace sim
