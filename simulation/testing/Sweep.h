// The sweep: runs an operation once for every call that it makes, reads too, with that call failing.
//
//     sim::sweep({
//         .prepare = [&] { store().reset(); port->linkDown = true; },
//         .operation = [&] { return RM_SetPortEnabled(LOCAL, name, 1, &activation); },
//         .check = [&](const sim::Outcome& outcome) { EXPECT_EQ(outcome.status == 0, !port->linkDown); },
//     });
//
// The operation first runs without a failure, to learn its calls. A check runs when all calls work again, so it can
// read, or repeat the operation; what it reports names the call that had failed.
//
// Calls to the driver library and the HBA API are swept unless the plan names other sources: an agent (AgentSweep.h),
// or anything else that is a CallSource.
//
//     sim::AgentCalls requests(agent);
//     sim::sweep({.operation = ..., .check = ..., .sources = {&requests}, .sampleAbove = 5});
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <tuple>
#include <vector>

#include "simulation/adapters/CallJournal.h"
#include "simulation/adapters/Faults.h"
#include "simulation/adapters/Store.h"

namespace sim {

// ---- Where calls go

class CallSource {
public:
    virtual ~CallSource() = default;

    virtual void clearCalls() = 0;                // the calls so far
    virtual std::vector<Call> calls() const = 0;  // since then, in their order, failed ones too
    // Lets so many calls like this one pass, and fails the next; when lasting, all that follow it too.
    virtual void injectFailure(const Call& call, uint32_t skip, bool lasting) = 0;
    virtual void removeFailure() = 0;  // takes that back
};

// The driver library and the HBA API of this host, from whichever process.
class AdapterCalls : public CallSource {
public:
    // How a call fails; board, call, command and skip of the fault are filled in.
    using Failure = std::function<Fault(const Call& call)>;
    explicit AdapterCalls(Failure failure = plainFailure) : m_failure(std::move(failure)) {}

    // Without effect, and without a reason that callers treat specially (busy, hot, not supported).
    static Fault plainFailure(const Call& call)
    {
        if (call.command >= 0)
            return {.result = call.name == "IssueMbox" ? 1 : 2, .status = 1, .responseStatus = 1};
        return {.result = defaultFailureOf(call.name)};
    }
    // The call is the first of so many that fail, whatever follows it.
    static Failure outage(uint32_t calls)
    {
        return [=](const Call&) { return Fault{.times = calls, .startsOutage = true}; };
    }

    void clearCalls() override { resetCallCounts(); }
    std::vector<Call> calls() const override { return callsMade(); }
    void injectFailure(const Call& call, uint32_t skip, bool lasting) override
    {
        Fault fault = m_failure(call);
        fault.board = call.board;
        fault.call = call.name.c_str();
        fault.command = call.command;
        fault.skip = skip;
        if (lasting)
            fault.times = 0;
        m_fault = injectFault(fault);
    }
    void removeFailure() override { removeFault(m_fault); }

private:
    const Failure m_failure;
    int m_fault = 0;
};

// ---- What a test says and gets

struct Outcome {
    Call failedCall;
    uint32_t callsBefore;     // calls like it that had worked
    uint32_t status;          // of the operation
    bool tookEffect = false;  // the call; only a sweep of kills (KillSweep.h) tells
};

struct SweepPlan {
    // Makes the state that the operation starts from, before each run.
    std::function<void()> prepare = [] { Store::get()->reset(); };
    std::function<uint32_t()> operation;
    std::function<void(const Outcome& outcome)> check;
    std::vector<CallSource*> sources = {};  // none: the adapters
    uint32_t expectedStatus = 0;            // the status when nothing fails
    // Of a run of more calls than this that are alike (data pieces, polls, also in turns), only the first, a middle
    // and the last one are failed.
    size_t sampleAbove = SIZE_MAX;
    bool isLasting = false;                             // trying the call again does not help
    std::function<bool(const Call& call)> filter = {};  // leaves the other calls out
};

// ---- Its steps

namespace sweeping {

struct Turn {
    Call call;
    uint32_t callsBefore;
};

inline std::vector<Turn> turnsOf(const std::vector<Call>& calls)
{
    std::map<Call, uint32_t> seen;
    std::vector<Turn> turns;
    for (const Call& call : calls)
        turns.push_back({call, seen[call]++});
    return turns;
}

// A run ends where a call comes that is rare in the whole operation.
inline std::vector<Turn> sampleTurns(const std::vector<Turn>& turns, size_t maxCount)
{
    std::map<Call, size_t> total;
    for (const Turn& turn : turns)
        ++total[turn.call];
    const auto isRare = [&](const Turn& turn) { return total[turn.call] <= maxCount; };

    std::vector<Turn> chosen;
    for (auto begin = turns.begin(), end = begin; begin != turns.end(); begin = end) {
        end = std::find_if(begin + 1, turns.end(), isRare);
        std::map<Call, size_t> length, passed;
        std::for_each(begin, end, [&](const Turn& turn) { ++length[turn.call]; });
        std::copy_if(begin, end, std::back_inserter(chosen), [&](const Turn& turn) {
            const size_t place = passed[turn.call]++, count = length[turn.call];
            return count <= maxCount || place == 0 || place == count / 2 || place == count - 1;
        });
    }
    return chosen;
}

inline std::string describe(const Turn& turn)
{
    testing::Message text;
    text << "call " << turn.callsBefore + 1 << " of " << turn.call.name;
    if (turn.call.board >= 0)
        text << " on board " << turn.call.board;
    if (turn.call.command >= 0)
        text << ", command 0x" << std::hex << turn.call.command;
    return text.GetString();
}

// What two runs have in common counts: the first may fill caches, with calls that never come again, and the library's
// own threads may still read other ports after its start.
inline std::vector<Turn> recordTurns(const SweepPlan& plan, CallSource& source)
{
    std::vector<Call> before, calls;
    for (int run = 0; run < 2; ++run) {
        before = std::move(calls);
        plan.prepare();
        source.clearCalls();
        EXPECT_EQ(plan.operation(), plan.expectedStatus) << "without a failure";
        calls = source.calls();
    }
    std::erase_if(calls, [&](const Call& call) {
        return !std::ranges::count(before, call) || (plan.filter && !plan.filter(call));
    });
    return sampleTurns(turnsOf(calls), plan.sampleAbove);
}

// False when the call did not come this time, as the last of a number of polls may not.
inline bool runWithFailure(const SweepPlan& plan, CallSource& source, const Turn& turn)
{
    SCOPED_TRACE("with " + describe(turn) + " failing");
    plan.prepare();
    source.clearCalls();
    source.injectFailure(turn.call, turn.callsBefore, plan.isLasting);
    const uint32_t status = plan.operation();
    const auto made = size_t(std::ranges::count(source.calls(), turn.call));
    source.removeFailure();
    EXPECT_GT(made, 0u) << "the operation did not start from the same state";
    if (made <= turn.callsBefore)
        return false;
    plan.check({turn.call, turn.callsBefore, status});
    return true;
}

}  // namespace sweeping

// Returns how many outcomes were checked. A sweep without any fails.
inline size_t testWithEachCallFailing(const SweepPlan& plan)
{
    AdapterCalls adapters;
    size_t checked = 0;
    for (CallSource* source : plan.sources.empty() ? std::vector<CallSource*>{&adapters} : plan.sources)
        for (const sweeping::Turn& turn : sweeping::recordTurns(plan, *source))
            checked += sweeping::runWithFailure(plan, *source, turn);
    EXPECT_GT(checked, 0u) << "the operation makes no call that could fail";
    return checked;
}

}  // namespace sim
