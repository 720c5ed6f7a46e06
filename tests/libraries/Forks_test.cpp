// run: simhost --scenario small_host.scn --speed 20
//
// A process is forked while another of its threads starts or ends the library, or opens an adapter.
#include <unistd.h>

#include <functional>
#include <future>
#include <set>

#include "common/Files.h"
#include "rmapi/fabric/Fabric.h"
#include "simulation/adapters/CallJournal.h"
#include "simulation/adapters/HeldCall.h"
#include "simulation/testing/ChildProcess.h"
#include "simulation/testing/ForkedChild.h"
#include "simulation/testing/TestFolder.h"
#include "tests/libraries/LibrariesTest.h"

namespace {

class Forks : public LibrariesTest {
protected:
    static uint32_t startLoopback(const Library& library, HBA_NAME port, bool isEndless)
    {
        uint32_t handle = 0;
        EXPECT_EQ(LIBRARY_CALL(library, LRM_DiagLoopBackTestV2)(port, 1, 1, 0, &handle, isEndless, ""), 0u);
        return handle;
    }
    static rm_diag_results resultsOf(const Library& library, HBA_NAME port, uint32_t handle)
    {
        rm_diag_results results{};
        LIBRARY_CALL(library, LRM_DiagGetResults)(port, handle, &results);
        return results;
    }
    static bool passesTest(const Library& library, HBA_NAME port)
    {
        const uint32_t handle = startLoopback(library, port, false);
        rm_diag_results results;
        while ((results = resultsOf(library, port, handle)).DiagState <= RM_DIAG_STATE_PAUSED)
            usleep(1000);
        return results.DiagState == RM_DIAG_STATE_COMPLETE && results.DiagStatus == RM_DIAG_STATUS_OK;
    }
    static bool hasPortEvents(const Library& library, HBA_NAME port)
    {
        const CNA_PortEventType_s type = PORT_EVENT_TEMPERATURE;
        void* handle;
        return LIBRARY_CALL(library, LRM_RegisterForAdapterPortEvents)(
                   [](HBA_NAME, CNA_PortEventType_s, void*, uint32_t) {}, port, &type, &handle) == 0;
    }
    static bool canReadNames(const Library& library, HBA_NAME port)
    {
        HBA_NAME wwpn, wwnn;
        RM_WWN_STATUS status;
        return LIBRARY_CALL(library, LRM_ReadWWN)(port, WWN_READ_CURRENT, &wwpn, &wwnn, &status) == 0;
    }
    static bool canChangeNames(const Library& library, HBA_NAME port)
    {
        constexpr HBA_NAME WWPN = {{0x10, 0, 1, 2, 3, 4, 5, 6}}, WWNN = {{0x20, 0, 1, 2, 3, 4, 5, 6}};
        RM_STATUS result;
        RM_WWN_STATUS status;
        while ((result = LIBRARY_CALL(library, LRM_ChangeWWN)(port, WWPN, WWNN, WWN_CHANGE_NON_VOLATILE, &status)) ==
               RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS)
            usleep(1000);
        return result == 0;
    }
    void expectChildToBeginAnew(const Library& library) const
    {
        EXPECT_TRUE(runInChild([&] {
            return library.start() == 0 && library.canRead(other) && passesTest(library, other) &&
                   canReadNames(library, other) && hasPortEvents(library, name) && library.end() == 0 &&
                   !library.canRead(other) && library.start() == 0 && library.canRead(other);
        }));
    }

    // Forks while the work waits in that call.
    void forkIn(sim::Fault call, RM_STATUS (Library::*work)() const, const Library& library) const
    {
        sim::HeldCall held(call);
        auto done = std::async(std::launch::async, [=, &library] { return (library.*work)(); });
        held.waitUntilMade();
        expectChildToBeginAnew(library);
        held.release();
        EXPECT_EQ(done.get(), 0u);
    }
    void inProgram(const std::function<void(const Library&)>& part) const
    {
        ChildProcess program([&] { part(Library(GetParam())); });
        EXPECT_TRUE(program.waitForSuccess());
    }
    static bool is(const char* library) { return GetParam().library == std::string(library); }

    const HBA_NAME other = wwpnOf(port(0xE200, 1));
};

}  // namespace

TEST_P(Forks, DuringAStartBeginAnew)
{
    inProgram([](const Library& library) { EXPECT_EQ(library.start(), 0u); });
    std::set<std::pair<std::string, int>> kinds;
    for (const sim::Call& call : sim::callsMade())
        kinds.emplace(call.name, call.command);
    EXPECT_GT(kinds.size(), 5u);
    for (const auto& [name, command] : kinds) {
        SCOPED_TRACE(testing::Message() << name << ", command " << command);
        inProgram([&](const Library& library) {
            forkIn({.call = name.c_str(), .command = command}, &Library::start, library);
        });
    }
}

TEST_P(Forks, DuringAScriptOfTheStartBeginAnew)
{
    constexpr char SCRIPT[] = "/opt/dovove/vorevuzad/scripts/convert_conf_file.sh", HELD[] = "/tmp/held";
    if (!is("dudivarid"))
        GTEST_SKIP() << "it runs none";
    const std::string former = contentOf(SCRIPT);
    ASSERT_TRUE(
        replaceFile(SCRIPT, "#!/bin/sh\nmkdir /tmp/held || exit 0\nwhile [ -e /tmp/held ]; do sleep 0.1; done\n"));
    inProgram([&](const Library& library) {
        auto status = std::async(std::launch::async, [&] { return library.start(); });
        while (access(HELD, F_OK) != 0)
            usleep(1000);
        expectChildToBeginAnew(library);
        rmdir(HELD);
        EXPECT_EQ(status.get(), 0u);
    });
    ASSERT_TRUE(replaceFile(SCRIPT, former));
}

// It waits for a test, whose worker waits for the port.
TEST_P(Forks, DuringAnEndBeginAnew)
{
    inProgram([&](const Library& library) {
        EXPECT_EQ(library.start(), 0u);
        EXPECT_TRUE(canReadNames(library, name));
        uint32_t handle = startLoopback(library, name, true);
        sim::HeldCall cycle({.board = port(0xE200)->board});
        cycle.waitUntilMade();
        auto status = std::async(std::launch::async, [&] { return library.end(); });
        while (resultsOf(library, name, handle).DiagState != RM_DIAG_STATE_CANCELING)
            usleep(1000);
        expectChildToBeginAnew(library);
        cycle.release();
        EXPECT_EQ(status.get(), 0u);
    });
}

TEST_P(Forks, DuringAnEndOfPortEventsBeginAnew)
{
    if (!is("admlocal"))
        GTEST_SKIP() << "its end leaves them";
    inProgram([&](const Library& library) {
        EXPECT_EQ(library.start(), 0u);
        EXPECT_TRUE(hasPortEvents(library, name));
        forkIn({.call = "KDL_unRegisterForEvent"}, &Library::end, library);
    });
}

TEST_P(Forks, WhileAnEventIsToldHaveTheirOwn)
{
    static std::promise<void> told, release;
    inProgram([&](const Library& library) {
        EXPECT_EQ(library.start(), 0u);
        const CNA_PortEventType_s type = PORT_EVENT_TEMPERATURE;
        void* handle;
        EXPECT_EQ(LIBRARY_CALL(library, LRM_RegisterForAdapterPortEvents)(
                      [](HBA_NAME, CNA_PortEventType_s, void*, uint32_t) {
                          told.set_value();
                          release.get_future().wait();
                      },
                      name, &type, &handle),
                  0u);
        adapterctl("temperature " + std::to_string(port(0xE200)->board) + " 95");
        told.get_future().wait();
        EXPECT_TRUE(runInChild([&] {
            LIBRARY_CALL(library, LRM_UnRegisterForAdapterPortEvents)(handle);
            return hasPortEvents(library, name) && library.end() == 0;
        }));
        release.set_value();
    });
}

TEST_P(Forks, AfterATestRunTheirOwn)
{
    inProgram([&](const Library& library) {
        EXPECT_EQ(library.start(), 0u);
        EXPECT_TRUE(passesTest(library, name));
        EXPECT_TRUE(runInChild([&] { return passesTest(library, other) && library.end() == 0; }));
        EXPECT_EQ(library.end(), 0u);
    });
}

// The manager of names reads all other ports on a thread of its own.
TEST_P(Forks, WhileNamesAreReadChangeTheirOwn)
{
    inProgram([&](const Library& library) {
        EXPECT_EQ(library.start(), 0u);
        sim::HeldCall held({.board = port(0xE200, 1)->board, .call = "KDL_GetDrvInfo"});
        EXPECT_TRUE(canReadNames(library, name));
        held.waitUntilMade();
        EXPECT_TRUE(runInChild([&] { return canReadNames(library, other) && canChangeNames(library, other); }));
    });
}

TEST_P(Forks, DuringACallKeepTheLibrary)
{
    const struct {
        const char* held;
        std::function<bool(const Library&)> work;
    } calls[] = {
        {"HBA_OpenAdapter",
         [&](const Library& library) {
             uint32_t type;
             return LIBRARY_CALL(library, LRM_GetDriverType)(name, &type) == 0;
         }},
        {"HBA_OpenAdapter",
         [&](const Library& library) { return LIBRARY_CALL(library, MapRemoteToLocalHba)(name.wwn) < 2; }},
        {"HBA_GetFcpTargetMapping",
         [&](const Library& library) {
             uint32_t block[2048], size = sizeof block;
             return LIBRARY_CALL(library, LRM_GetLunAttributes)(
                        name, other, 0, reinterpret_cast<RM_AttributeBlock*>(block), &size) == 0;
         }},
        {"KDL_GetDrvInfo",
         [&](const Library& library) {
             uint32_t value;
             return LIBRARY_CALL(library, LRM_GetHBAFeature)(name, FEATURE_NVME_SUPPORTED, &value) == 0;
         }},
    };
    for (const auto& [call, work] : calls) {
        SCOPED_TRACE(call);
        inProgram([&](const Library& library) {
            EXPECT_EQ(library.start(), 0u);
            sim::HeldCall held({.call = call});
            auto isDone = std::async(std::launch::async, work, std::cref(library));
            held.waitUntilMade();
            EXPECT_TRUE(runInChild([&] { return work(library) && library.end() == 0 && !library.canRead(name); }));
            held.release();
            EXPECT_TRUE(isDone.get());
        });
    }
}

INSTANTIATE_TEST_SUITE_P(Of, Forks, bothLibraries, nameOfLibrary);
