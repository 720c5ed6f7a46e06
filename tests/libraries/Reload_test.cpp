// CTest runs this file on a simulated host: --scenario small_host.scn
//
// A program can load, use and unload a library several times.
#include <atomic>

#include "common/Files.h"
#include "simulation/testing/ChildProcess.h"
#include "tests/libraries/LibrariesTest.h"

class ReloadedLibrary : public LibrariesTest {
protected:
    void loadUseAndUnloadLibrary() const
    {
        const Library library(GetParam());
        EXPECT_EQ(library.start(), RM_STATUS_OK);
        EXPECT_TRUE(library.canReadAttributes(firstPort));
        EXPECT_EQ(library.end(), RM_STATUS_OK);
    }
};

TEST_P(ReloadedLibrary, LeavesNoFilesOpen)
{
    // After the first use of the library, some files may stay open. But each further use must leave the number of open
    // files as it is.
    const auto countOpenFiles = [] { return listDirectory("/proc/self/fd").size(); };
    ChildProcess program([&] {
        loadUseAndUnloadLibrary();
        const size_t openFilesAfterFirstUse = countOpenFiles();
        for (int round = 0; round < 3; ++round)
            loadUseAndUnloadLibrary();
        EXPECT_EQ(countOpenFiles(), openFilesAfterFirstUse);
    });
    EXPECT_TRUE(program.waitForSuccess());
}

TEST_P(ReloadedLibrary, StillReportsPortEventsAfterItIsUnloaded)
{
    // A program registers a callback, and then unloads the library without calling its end function. When an adapter
    // becomes too hot, the library must still call the callback.
    static std::atomic<bool> isReported;
    const auto registerForTemperatures = [&](const Library& library) {
        const CNA_PortEventType_s type = PORT_EVENT_TEMPERATURE;
        const auto callback = [](HBA_NAME, CNA_PortEventType_s, void*, uint32_t) {
            isReported = true;
            isReported.notify_all();
        };
        void* handle;
        EXPECT_EQ(library.start(), RM_STATUS_OK);
        EXPECT_EQ(LIBRARY_CALL(library, LRM_RegisterForAdapterPortEvents)(callback, firstPort, &type, &handle),
                  RM_STATUS_OK);
    };

    // The temporary object Library(GetParam()) is destroyed at the end of its line, which unloads the library. If the
    // library does not call the callback after that, isReported.wait() waits until the test is cancelled.
    constexpr int CELSIUS = 100;
    constexpr bool IS_OVERHEATED = true;
    ChildProcess program([&] {
        registerForTemperatures(Library(GetParam()));
        sim::setTemperature(port(DIREZOV_G5), CELSIUS, IS_OVERHEATED);
        isReported.wait(false);
    });
    EXPECT_TRUE(program.waitForSuccess());
}

INSTANTIATE_TEST_SUITE_P(Of, ReloadedLibrary, bothLibraries, nameOfLibrary);
