// The fixture of tests of the MAL_* functions, which call the management service of converged adapters.
#pragma once

#include <gmock/gmock.h>

#include <set>

#include "rmapi/cna/mal/MalTexts.h"
#include "simulation/testing/TestService.h"

class MalOperations : public testing::Test {
protected:
    using Names = std::vector<std::string>;

    int32_t tag(std::string_view path) { return service.tag(path); }

    // Returns the properties that the tested code has not read yet. `paths` are the nodes whose properties are checked.
    Names listUnreadProperties(const service::Node& parent, std::initializer_list<const char*> paths)
    {
        const std::vector<sim::Call> calls = service.calls();
        Names names;
        for (const char* path : paths)
            for (const auto& [name, value] : parent.at(path).properties())
                if (name[0] != '.' && !std::ranges::count(calls, sim::Call{"get " + name}))
                    names.push_back(name);
        return names;
    }

    void hideNameFromClients(const char* name) { service.injectFault({.verb = "find", .name = name}); }
    void makePropertyBusy(const char* name)
    {
        service.injectFault({.verb = "get", .name = name, .status = MAL_ADAPTER_BUSY});
    }
    // Makes the next action fail. Then the service reports this code as its last status.
    void failNextAction(int32_t code) { service.injectFault({.verb = "do", .times = 1, .code = code}); }

    struct Change {
        const char* name;
        std::function<RM_STATUS()> operation;
        std::set<std::string> tolerated = {};  // if one of these calls fails, the operation may still succeed
        RM_STATUS success = RM_STATUS_OK;
        std::function<void()> prepare = [] {};
    };

    // Repeats each change once for each call that the change makes to the service. Each time, a different call fails.
    // The change must report this failure, and must succeed when it is repeated.
    void testWithEachCallFailing(const std::vector<Change>& changes)
    {
        for (const Change& change : changes) {
            SCOPED_TRACE(change.name);
            const auto check = [&](const sim::Outcome& outcome) {
                if (change.tolerated.contains(outcome.failedCall.name))
                    return;
                EXPECT_THAT(outcome.status, testing::AllOf(testing::Ne(0u), testing::Ne(change.success)));
                EXPECT_EQ(change.operation(), change.success);
            };
            const auto prepare = [&] {
                service.reset();
                change.prepare();
            };
            sim::testWithEachCallFailing({prepare, change.operation, check, {&service}, change.success});
        }
    }

    TestService service;
};

// The value of a 32-bit member that consists of the bytes 0x55.
constexpr int32_t UNTOUCHED = 0x55555555;

// Returns a record in which each byte is 0x55. After a call, the test can see which members the call has not changed:
// they still have the value UNTOUCHED.
template <typename Record>
Record createRecordFilledWith0x55()
{
    Record record;
    memset(static_cast<void*>(&record), 0x55, sizeof record);
    return record;
}
