// run: simhost --scenario small_host.scn
//
// A program loads, uses and unloads a library in turn.
#include <atomic>

#include "common/Files.h"
#include "simulation/testing/ChildProcess.h"
#include "tests/libraries/LibrariesTest.h"

using Reload = LibrariesTest;

TEST_P(Reload, CostsNoDescriptors)
{
    const auto openFiles = [] { return listDirectory("/proc/self/fd").size(); };
    ChildProcess program([&] {
        expectUsable(Library(GetParam()));
        const size_t afterFirst = openFiles();
        for (int round = 0; round < 3; ++round)
            expectUsable(Library(GetParam()));
        EXPECT_EQ(openFiles(), afterFirst);
    });
    EXPECT_TRUE(program.waitForSuccess());
}

TEST_P(Reload, IsSurvivedByRegistrationsForPortEvents)
{
    static std::atomic<bool> isTold;
    const auto registerForIt = [&](const Library& library) {
        const CNA_PortEventType_s type = PORT_EVENT_TEMPERATURE;
        const auto tell = [](HBA_NAME, CNA_PortEventType_s, void*, uint32_t) {
            isTold = true;
            isTold.notify_all();
        };
        void* handle;
        EXPECT_EQ(library.start(), 0u);
        EXPECT_EQ(LIBRARY_CALL(library, LRM_RegisterForAdapterPortEvents)(tell, name, &type, &handle), 0u);
    };
    ChildProcess program([&] {
        registerForIt(Library(GetParam()));
        sim::setTemperature(port(0xE200), 100, true);
        isTold.wait(false);
    });
    EXPECT_TRUE(program.waitForSuccess());
}

INSTANTIATE_TEST_SUITE_P(Of, Reload, bothLibraries, nameOfLibrary);
