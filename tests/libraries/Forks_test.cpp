// CTest runs this file on a simulated host: --scenario small_host.scn --clock-speed 20
//
// A process can fork while its other threads use a library. The child must then be able to use the library, although it
// has none of these threads: their work stays unfinished, and their locks stay locked.
//
// Each test starts a new process, the program, which loads the library. Lambdas for runInChild() run in a forked child
// of this program.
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

class ForkedLibrary : public LibrariesTest {
protected:
    static bool isTestedLibrary(const char* library) { return GetParam().library == std::string(library); }

    // Runs a program that loads the library and calls `use`.
    void runProgram(const std::function<void(const Library&)>& use) const
    {
        ChildProcess program([&] { use(Library(GetParam())); });
        EXPECT_TRUE(program.waitForSuccess());
    }

    // ---- Calls of the library. The "can" functions return true if the call succeeds.

    enum TestLength : int32_t { ONE_CYCLE = 0, ENDLESS = 1 };

    static uint32_t startLoopbackTest(const Library& library, HBA_NAME port, TestLength length)
    {
        constexpr uint8_t INTERNAL = 1, CONTINUE_AFTER_ERROR = 0;
        constexpr uint32_t CYCLES = 1;
        constexpr char USUAL_DATA[] = "";
        uint32_t handle = 0;
        EXPECT_EQ(LIBRARY_CALL(library, LRM_DiagLoopBackTestV2)(port, INTERNAL, CYCLES, CONTINUE_AFTER_ERROR, &handle,
                                                                length, USUAL_DATA),
                  RM_STATUS_OK);
        return handle;
    }
    static rm_diag_results readTestResults(const Library& library, HBA_NAME port, uint32_t handle)
    {
        rm_diag_results results{};
        LIBRARY_CALL(library, LRM_DiagGetResults)(port, handle, &results);
        return results;
    }
    static bool passesLoopbackTest(const Library& library, HBA_NAME port)
    {
        const uint32_t handle = startLoopbackTest(library, port, ONE_CYCLE);
        rm_diag_results results = readTestResults(library, port, handle);
        while (results.DiagState <= RM_DIAG_STATE_PAUSED) {  // waiting, running or paused
            usleep(1000);
            results = readTestResults(library, port, handle);
        }
        return results.DiagState == RM_DIAG_STATE_COMPLETE && results.DiagStatus == RM_DIAG_STATUS_OK;
    }
    static bool canRegisterForPortEvents(const Library& library, HBA_NAME port)
    {
        const CNA_PortEventType_s type = PORT_EVENT_TEMPERATURE;
        const auto ignoreEvent = [](HBA_NAME, CNA_PortEventType_s, void*, uint32_t) {};
        void* handle;
        return LIBRARY_CALL(library, LRM_RegisterForAdapterPortEvents)(ignoreEvent, port, &type, &handle) ==
               RM_STATUS_OK;
    }
    // The first call also starts a thread of the library, which reads the names of all other ports.
    static bool canReadNames(const Library& library, HBA_NAME port)
    {
        HBA_NAME wwpn, wwnn;
        RM_WWN_STATUS details;
        return LIBRARY_CALL(library, LRM_ReadWWN)(port, WWN_READ_CURRENT, &wwpn, &wwnn, &details) == RM_STATUS_OK;
    }
    // Waits until no other thread of the library is reading names, and then changes the names of the port. Returns true
    // if the change succeeds.
    static bool changeNames(const Library& library, HBA_NAME port)
    {
        constexpr HBA_NAME WWPN = {{0x10, 0, 1, 2, 3, 4, 5, 6}}, WWNN = {{0x20, 0, 1, 2, 3, 4, 5, 6}};
        for (;;) {
            RM_WWN_STATUS details;
            const RM_STATUS status =
                LIBRARY_CALL(library, LRM_ChangeWWN)(port, WWPN, WWNN, WWN_CHANGE_NON_VOLATILE, &details);
            if (status != RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS)
                return status == RM_STATUS_OK;
            usleep(1000);
        }
    }

    // ---- Forks

    // Returns true if a forked child can start the library, use it, end it, and start it again.
    bool childCanStartLibrary(const Library& library) const
    {
        return runInChild([&] {
            // The child must read the list of ports again, because its parent may have been changing this list.
            constexpr int ANY_BOARD = -1;
            sim::resetCallCounts();
            const bool isUsable = library.start() == RM_STATUS_OK && sim::callCount(ANY_BOARD, "InitDiagEnv") > 0 &&
                                  library.canReadAttributes(secondPort) && passesLoopbackTest(library, secondPort) &&
                                  canReadNames(library, secondPort) && canRegisterForPortEvents(library, firstPort);
            const bool hasEnded = isUsable && library.end() == RM_STATUS_OK && !library.canReadAttributes(secondPort);
            return hasEnded && library.start() == RM_STATUS_OK && library.canReadAttributes(secondPort);
        });
    }

    // Starts or ends the library in a thread, and forks while this thread waits in the given call to an adapter. The
    // child must be able to start the library.
    void testStartInChildDuringCall(sim::Fault call, RM_STATUS (Library::*startOrEnd)() const,
                                    const Library& library) const
    {
        sim::HeldCall heldCall(call);
        auto status = std::async(std::launch::async, [=, &library] { return (library.*startOrEnd)(); });
        heldCall.waitUntilCallIsMade();
        EXPECT_TRUE(childCanStartLibrary(library));
        heldCall.release();
        EXPECT_EQ(status.get(), RM_STATUS_OK);
    }

    const HBA_NAME secondPort = wwpnOf(port(DIREZOV_G5, 1));
};

}  // namespace

TEST_P(ForkedLibrary, CanBeStartedByChildWhileParentIsStartingIt)
{
    // The first program only starts the library. The simulated host records its calls to the adapters.
    runProgram([](const Library& library) { EXPECT_EQ(library.start(), RM_STATUS_OK); });
    std::set<std::pair<std::string, int>> callsOfStart;
    for (const sim::Call& call : sim::listRecordedCalls())
        callsOfStart.emplace(call.name, call.command);
    constexpr size_t FEW_CALLS = 5;
    EXPECT_GT(callsOfStart.size(), FEW_CALLS) << "a start makes many different calls, and all must be recorded";

    // For each of these calls, run another program. It starts the library, and forks while this call is running.
    for (const auto& [name, command] : callsOfStart) {
        SCOPED_TRACE(testing::Message() << "fork during " << name << ", command " << command);
        runProgram([&](const Library& library) {
            testStartInChildDuringCall({.call = name.c_str(), .command = command}, &Library::start, library);
        });
    }
}

TEST_P(ForkedLibrary, CanBeStartedByChildWhileStartOfParentRunsScript)
{
    if (!isTestedLibrary("dudivarid"))
        GTEST_SKIP() << "the start of this library runs no script";

    // The script of the parent creates the folder HELD, and waits until the test has removed this folder. The script of
    // the child finds the folder, so it ends at once.
    constexpr char SCRIPT[] = "/opt/dovove/vorevuzad/scripts/convert_conf_file.sh", HELD[] = "/tmp/held";
    const std::string originalScript = readFileContent(SCRIPT);
    ASSERT_TRUE(
        replaceFile(SCRIPT, "#!/bin/sh\nmkdir /tmp/held || exit 0\nwhile [ -e /tmp/held ]; do sleep 0.1; done\n"));
    runProgram([&](const Library& library) {
        auto status = std::async(std::launch::async, [&] { return library.start(); });

        // Another thread of the program is starting the library, and waits for the script of the parent. Now the
        // program forks a child.
        while (access(HELD, F_OK) != 0)
            usleep(1000);
        EXPECT_TRUE(childCanStartLibrary(library));
        rmdir(HELD);
        EXPECT_EQ(status.get(), RM_STATUS_OK);
    });
    ASSERT_TRUE(replaceFile(SCRIPT, originalScript));
}

TEST_P(ForkedLibrary, CanBeStartedByChildWhileParentIsEndingIt)
{
    runProgram([&](const Library& library) {
        // The library runs a loopback test, which waits in a call to the adapter.
        EXPECT_EQ(library.start(), RM_STATUS_OK);
        EXPECT_TRUE(canReadNames(library, firstPort));
        uint32_t handle = startLoopbackTest(library, firstPort, ENDLESS);
        sim::HeldCall heldCall({.board = port(DIREZOV_G5)->board});
        heldCall.waitUntilCallIsMade();

        // Another thread ends the library. It cancels the loopback test, and must wait until this test has ended.
        auto status = std::async(std::launch::async, [&] { return library.end(); });
        while (readTestResults(library, firstPort, handle).DiagState != RM_DIAG_STATE_CANCELING)
            usleep(1000);

        EXPECT_TRUE(childCanStartLibrary(library));
        heldCall.release();
        EXPECT_EQ(status.get(), RM_STATUS_OK);
    });
}

TEST_P(ForkedLibrary, CanBeStartedByChildWhileParentIsEndingPortEvents)
{
    if (!isTestedLibrary("admlocal"))
        GTEST_SKIP() << "the end of this library keeps the registrations for port events";
    runProgram([&](const Library& library) {
        EXPECT_EQ(library.start(), RM_STATUS_OK);
        EXPECT_TRUE(canRegisterForPortEvents(library, firstPort));

        // The end of the library removes this registration by calling KDL_unRegisterForEvent(). The program forks while
        // this call is running.
        testStartInChildDuringCall({.call = "KDL_unRegisterForEvent"}, &Library::end, library);
    });
}

TEST_P(ForkedLibrary, LetsChildRegisterForPortEventsDuringCallbackOfParent)
{
    static std::promise<void> callbackEntered, callbackMayReturn;
    runProgram([&](const Library& library) {
        // The parent registers a callback for temperatures. The callback does not return before the end of the test.
        EXPECT_EQ(library.start(), RM_STATUS_OK);
        const CNA_PortEventType_s type = PORT_EVENT_TEMPERATURE;
        const auto slowCallback = [](HBA_NAME, CNA_PortEventType_s, void*, uint32_t) {
            callbackEntered.set_value();
            callbackMayReturn.get_future().wait();
        };
        void* handle;
        EXPECT_EQ(LIBRARY_CALL(library, LRM_RegisterForAdapterPortEvents)(slowCallback, firstPort, &type, &handle),
                  RM_STATUS_OK);
        // The adapter of firstPort reports a warning from 90 degrees on, and so the library calls the callback.
        runAdapterctl("temperature " + std::to_string(port(DIREZOV_G5)->board) + " 95");
        callbackEntered.get_future().wait();

        // The child must be able to remove the registration of its parent, and to register its own callback.
        EXPECT_TRUE(runInChild([&] {
            LIBRARY_CALL(library, LRM_UnRegisterForAdapterPortEvents)(handle);
            return canRegisterForPortEvents(library, firstPort) && library.end() == RM_STATUS_OK;
        })) << "the child must be able to register a callback, and to end the library";
        callbackMayReturn.set_value();
    });
}

TEST_P(ForkedLibrary, LetsChildRunDiagnosticTestAfterTestOfParent)
{
    runProgram([&](const Library& library) {
        EXPECT_EQ(library.start(), RM_STATUS_OK);
        EXPECT_TRUE(passesLoopbackTest(library, firstPort));

        // The parent has run a loopback test. The child must also be able to run a test, and to end its library.
        EXPECT_TRUE(
            runInChild([&] { return passesLoopbackTest(library, secondPort) && library.end() == RM_STATUS_OK; }));
        EXPECT_EQ(library.end(), RM_STATUS_OK);
    });
}

TEST_P(ForkedLibrary, LetsChildChangeNamesWhileParentIsReadingNames)
{
    runProgram([&](const Library& library) {
        // A thread of the library reads the names of all other ports after the first request. The program forks while
        // this thread reads the names of the second port.
        EXPECT_EQ(library.start(), RM_STATUS_OK);
        sim::HeldCall heldCall({.board = port(DIREZOV_G5, 1)->board, .call = "KDL_GetDrvInfo"});
        EXPECT_TRUE(canReadNames(library, firstPort));
        heldCall.waitUntilCallIsMade();

        EXPECT_TRUE(runInChild([&] { return canReadNames(library, secondPort) && changeNames(library, secondPort); }));
    });
}

TEST_P(ForkedLibrary, StaysStartedInChildDuringCallOfParent)
{
    const auto canReadDriverType = [&](const Library& library) {
        uint32_t type;
        return LIBRARY_CALL(library, LRM_GetDriverType)(firstPort, &type) == RM_STATUS_OK;
    };
    const auto canFindBoard = [&](const Library& library) {
        constexpr int BOARD_COUNT = 2;  // small_host.scn has two ports, with the boards 0 and 1
        return LIBRARY_CALL(library, MapRemoteToLocalHba)(firstPort.wwn) < BOARD_COUNT;
    };
    const auto canReadLunAttributes = [&](const Library& library) {
        constexpr uint64_t FIRST_LUN = 0;
        const HBA_NAME anyTarget = secondPort;  // the call also succeeds if there is no such target
        uint32_t block[2048], size = sizeof block;
        return LIBRARY_CALL(library, LRM_GetLunAttributes)(
                   firstPort, anyTarget, FIRST_LUN, reinterpret_cast<RM_AttributeBlock*>(block), &size) == RM_STATUS_OK;
    };
    const auto canReadFeature = [&](const Library& library) {
        uint32_t value;
        return LIBRARY_CALL(library, LRM_GetHBAFeature)(firstPort, FEATURE_NVME_SUPPORTED, &value) == RM_STATUS_OK;
    };

    // In each row, a thread of the parent calls a function of the library, and waits in heldCall, a call to the
    // adapter. The parent forks during this call, while the thread can hold locks of the library.
    const struct {
        const char* title;
        const char* heldCall;
        std::function<bool(const Library&)> useLibrary;
    } cases[] = {
        {"driver type", "HBA_OpenAdapter", canReadDriverType},
        {"board of a port", "HBA_OpenAdapter", canFindBoard},
        {"attributes of a LUN", "HBA_GetFcpTargetMapping", canReadLunAttributes},
        {"feature of a port", "KDL_GetDrvInfo", canReadFeature},
    };
    for (const auto& [title, call, useLibrary] : cases) {
        SCOPED_TRACE(title);
        runProgram([&](const Library& library) {
            EXPECT_EQ(library.start(), RM_STATUS_OK);
            sim::HeldCall heldCall({.call = call});
            auto isUsable = std::async(std::launch::async, useLibrary, std::cref(library));
            heldCall.waitUntilCallIsMade();

            // The child inherits a started library. So it can use the library without starting it, and then end it. Its
            // own calls are not held, because HeldCall holds only one call.
            EXPECT_TRUE(runInChild([&] {
                return useLibrary(library) && library.end() == RM_STATUS_OK && !library.canReadAttributes(firstPort);
            }));
            heldCall.release();
            EXPECT_TRUE(isUsable.get());
        });
    }
}

INSTANTIATE_TEST_SUITE_P(Of, ForkedLibrary, bothLibraries, nameOfLibrary);
