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
// Calls to the driver library and the HBA API are swept unless the plan names other sources: an agent (AgentCalls.h),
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

#include "platform/adapters/CallJournal.h"
#include "platform/adapters/Faults.h"
#include "platform/adapters/Store.h"

namespace sim {

// ---- Where calls go

class CallSource {
public:
    virtual ~CallSource() = default;

    virtual void forget() = 0;                    // the calls so far
    virtual std::vector<Call> calls() const = 0;  // since then, in their order, failed ones too
    // Lets so many calls like this one pass, and fails the next; when lasting, all that follow it too.
    virtual void fail(const Call& call, uint32_t skip, bool lasting) = 0;
    virtual void heal() = 0;  // takes that back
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
            return {.result = call.name == "IssueMbox" ? 1 : 2, .status = 1, .response = 1};
        return {.result = failureOf(call.name)};
    }
    // The call is the first of so many that fail, whatever follows it.
    static Failure outage(uint32_t calls)
    {
        return [=](const Call&) { return Fault{.times = calls, .spreads = true}; };
    }

    void forget() override { resetCallCounts(); }
    std::vector<Call> calls() const override { return callsMade(); }
    void fail(const Call& call, uint32_t skip, bool lasting) override
    {
        Fault fault = m_failure(call);
        fault.board = call.board;
        fault.call = call.name.c_str();
        fault.command = call.command;
        fault.skip = skip;
        if (lasting)
            fault.times = 0;
        m_fault = inject(fault);
    }
    void heal() override { withdraw(m_fault); }

private:
    const Failure m_failure;
    int m_fault = 0;
};

// ---- What a test says and gets

struct Outcome {
    Call failed;
    uint32_t before;          // calls like it that had worked
    uint32_t status;          // of the operation
    bool tookEffect = false;  // the call; only a sweep of kills (KillSweep.h) tells
};

struct SweepPlan {
    // Makes the state that the operation starts from, before each run.
    std::function<void()> prepare = [] { Store::get()->reset(); };
    std::function<uint32_t()> operation;
    std::function<void(const Outcome& outcome)> check;
    std::vector<CallSource*> sources = {};  // none: the adapters
    uint32_t expected = 0;                  // the status when nothing fails
    // Of a run of more calls than this that are alike (data pieces, polls, also in turns), only the first, a middle
    // and the last one are failed.
    size_t sampleAbove = SIZE_MAX;
    bool lasting = false;                             // trying the call again does not help
    std::function<bool(const Call& call)> only = {};  // leaves the other calls out
};

// ---- Its steps

namespace sweeping {

struct Turn {
    Call call;
    uint32_t before;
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
inline std::vector<Turn> sample(const std::vector<Turn>& turns, size_t most)
{
    std::map<Call, size_t> total;
    for (const Turn& turn : turns)
        ++total[turn.call];
    const auto isRare = [&](const Turn& turn) { return total[turn.call] <= most; };

    std::vector<Turn> chosen;
    for (auto begin = turns.begin(), end = begin; begin != turns.end(); begin = end) {
        end = std::find_if(begin + 1, turns.end(), isRare);
        std::map<Call, size_t> length, passed;
        std::for_each(begin, end, [&](const Turn& turn) { ++length[turn.call]; });
        std::copy_if(begin, end, std::back_inserter(chosen), [&](const Turn& turn) {
            const size_t place = passed[turn.call]++, count = length[turn.call];
            return count <= most || place == 0 || place == count / 2 || place == count - 1;
        });
    }
    return chosen;
}

inline std::string describe(const Turn& turn)
{
    testing::Message text;
    text << "call " << turn.before + 1 << " of " << turn.call.name;
    if (turn.call.board >= 0)
        text << " on board " << turn.call.board;
    if (turn.call.command >= 0)
        text << ", command 0x" << std::hex << turn.call.command;
    return text.GetString();
}

// What two runs have in common counts: the first may fill caches, with calls that never come again, and the library's
// own threads may still read other ports after its start.
inline std::vector<Turn> learn(const SweepPlan& plan, CallSource& source)
{
    std::vector<Call> before, calls;
    for (int run = 0; run < 2; ++run) {
        before = std::move(calls);
        plan.prepare();
        source.forget();
        EXPECT_EQ(plan.operation(), plan.expected) << "without a failure";
        calls = source.calls();
    }
    std::erase_if(
        calls, [&](const Call& call) { return !std::ranges::count(before, call) || (plan.only && !plan.only(call)); });
    return sample(turnsOf(calls), plan.sampleAbove);
}

// False when the call did not come this time, as the last of a number of polls may not.
inline bool runFailing(const SweepPlan& plan, CallSource& source, const Turn& turn)
{
    SCOPED_TRACE("with " + describe(turn) + " failing");
    plan.prepare();
    source.forget();
    source.fail(turn.call, turn.before, plan.lasting);
    const uint32_t status = plan.operation();
    const auto made = size_t(std::ranges::count(source.calls(), turn.call));
    source.heal();
    EXPECT_GT(made, 0u) << "the operation did not start from the same state";
    if (made <= turn.before)
        return false;
    plan.check({turn.call, turn.before, status});
    return true;
}

}  // namespace sweeping

// Returns how many outcomes were checked. A sweep without any fails.
inline size_t sweep(const SweepPlan& plan)
{
    AdapterCalls adapters;
    size_t checked = 0;
    for (CallSource* source : plan.sources.empty() ? std::vector<CallSource*>{&adapters} : plan.sources)
        for (const sweeping::Turn& turn : sweeping::learn(plan, *source))
            checked += sweeping::runFailing(plan, *source, turn);
    EXPECT_GT(checked, 0u) << "the operation makes no call that could fail";
    return checked;
}

}  // namespace sim
