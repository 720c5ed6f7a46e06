// CTest runs this file on a simulated host.
// ./test.sh tsan also runs this file, to find data races.
#include <gtest/gtest.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <string>
#include <thread>

#include "RmAdapterInfo.h"
#include "RmCim.h"
#include "RmLibrary.h"
#include "common/Files.h"
#include "common/Settings.h"
#include "common/locks/Semaphores.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/remote/ct/CtFrame.h"
#include "simulation/simhost/Host.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/LivingThreads.h"
#include "simulation/testing/TestFolder.h"

// The linker replaces the library's call of RM_InitCimLookupTable() by __wrap_RM_InitCimLookupTable() (see
// CMakeLists.txt). So a test can make this call fail.
static bool initCimLookupTableFails;
extern "C" RM_STATUS __real_RM_InitCimLookupTable();
extern "C" RM_STATUS __wrap_RM_InitCimLookupTable()
{
    return initCimLookupTableFails ? RM_STATUS_ERROR_BUFFER_ALLOC : __real_RM_InitCimLookupTable();
}

namespace {

constexpr char SEMAPHORE_OF_FIRST_PORT[] = "/dev/shm/sem.RizHbaSem_000";

size_t countOccurrences(const std::string& text, const std::string& part)
{
    size_t count = 0;
    for (size_t at = text.find(part); at != std::string::npos; at = text.find(part, at + 1))
        ++count;
    return count;
}

// The resources that the library is using in this process.
struct UsedResources {
    size_t threads = countLivingThreads();
    size_t semaphores = countOccurrences(readFileContent("/proc/self/maps"), "/sem.RizHbaSem_");
    bool hasCimTable = [] {
        uint32_t count;
        return RM_GetCimCount(&count) == RM_STATUS_OK;
    }();

    bool operator==(const UsedResources&) const = default;
    friend void PrintTo(const UsedResources& used, std::ostream* out)
    {
        *out << used.threads << " threads, " << used.semaphores << " semaphores, "
             << (used.hasCimTable ? "a table" : "no table") << " of CIM hosts";
    }
};

class Library : public AdapterTest {
protected:
    Library()
    {
        // The first start creates simulated adapters, which remain in the process. So this start must come before the
        // test counts the resources.
        static const bool hasStartedBefore = RM_InitLib() == RM_STATUS_OK && RM_ExitLib() == RM_STATUS_OK;
        EXPECT_TRUE(hasStartedBefore);
    }
    ~Library() override
    {
        // A test can have started the library several times. The table of CIM hosts exists until the library stops.
        while (UsedResources().hasCimTable)
            RM_ExitLib();
    }

    const UsedResources m_whileStopped;  // what the process uses while the library is not running
};

void setMainSetting(const char* key, const char* value)
{
    ASSERT_EQ(replaceKeyValue(MAIN_SETTINGS_FILE, key, value), RM_STATUS_OK);
}

}  // namespace

TEST_F(Library, StartsAgainAfterItWasStopped)
{
    ASSERT_EQ(RM_InitLib(), RM_STATUS_OK);
    // This object counts the threads and semaphores that the library is using now.
    const UsedResources whileStarted;
    EXPECT_GT(whileStarted.semaphores, 10u) << "the library opens a semaphore for each port";
    EXPECT_TRUE(whileStarted.hasCimTable);

    // Each stop releases everything, and each start uses the same resources again.
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(RM_ExitLib(), RM_STATUS_OK);
        EXPECT_EQ(UsedResources(), m_whileStopped);
        EXPECT_EQ(RM_InitLib(), RM_STATUS_OK);
        EXPECT_EQ(UsedResources(), whileStarted);
    }
    EXPECT_EQ(gTransactionId, 1u) << "each start resets the number of the next request";

    // The board map and the semaphores work after the last start.
    const HBA_NAME name = wwpnOf(port(DIREZOV_G5));
    uint32_t isLocal = 0;
    EXPECT_EQ(RM_IsLocalHBA(name, &isLocal), RM_STATUS_OK);
    EXPECT_EQ(isLocal, 1u);
    EXPECT_EQ(acquireHbaSemaphore(name), RM_STATUS_OK);
    EXPECT_EQ(releaseHbaSemaphore(name), RM_STATUS_OK);
}

TEST_F(Library, RunsStartScriptsOnceAndStopsWithLastCallOfExitLib)
{
    EXPECT_EQ(RM_ExitLib(), RM_STATUS_OK) << "a stop without a start must have no effect";
    EXPECT_EQ(RM_InitLib(), RM_STATUS_OK);
    // This object counts the threads and semaphores that the library is using now.
    const UsedResources whileStarted;
    const std::string scripts = readFileContent(sim::STARTED_SCRIPTS_FILE);
    EXPECT_TRUE(scripts.ends_with("convert_conf_file.sh -hba.conf\n")) << scripts;

    // A second start only increments the use count, and reads the settings again: DIREZE_MISC_DIR follows the changed
    // setting InstallDir. The start scripts do not run again.
    setMainSetting("InstallDir", "/opt/other/");
    EXPECT_EQ(RM_InitLib(), RM_STATUS_OK);
    EXPECT_STREQ(DIREZE_MISC_DIR, "/opt/other//misc");  // the setting ends with a slash, too
    setMainSetting("InstallDir", "/opt/dovove/vorevuzad/");
    EXPECT_EQ(readFileContent(sim::STARTED_SCRIPTS_FILE), scripts);

    // After two starts, only the second stop has an effect.
    EXPECT_EQ(RM_ExitLib(), RM_STATUS_OK);
    EXPECT_EQ(UsedResources(), whileStarted);
    EXPECT_EQ(RM_ExitLib(), RM_STATUS_OK);
    EXPECT_EQ(UsedResources(), m_whileStopped);
}

TEST_F(Library, KeepsPathsValidDuringFurtherStarts)
{
    // Each start reads the paths from the settings again. Meanwhile, another thread uses the path of a lock file.
    ASSERT_EQ(RM_InitLib(), RM_STATUS_OK);
    std::atomic<bool> isDone = false;
    std::thread otherThread([&] {
        int32_t handle;
        while (!isDone && RM_OpenGlobalLock(HOST_LIST_LOCK, &handle) == RM_STATUS_OK)
            RM_CloseGlobalLock(handle);
        EXPECT_TRUE(isDone) << "the lock could not be opened, because its path was not valid";
    });
    for (int i = 0; i < 100; ++i) {
        EXPECT_EQ(RM_InitLib(), RM_STATUS_OK);
        EXPECT_EQ(RM_ExitLib(), RM_STATUS_OK);
    }
    isDone = true;
    otherThread.join();
}

TEST_F(Library, ReleasesEverythingIfStartFails)
{
    // The settings name a folder that cannot be used.
    setMainSetting("RepositoryDir", "/no/such/place");
    EXPECT_EQ(RM_InitLib(), RM_STATUS_ERROR);
    EXPECT_EQ(UsedResources(), m_whileStopped);
    setMainSetting("RepositoryDir", "/tmp/repository");

    // A later step of the start fails, because there is not enough memory.
    initCimLookupTableFails = true;
    EXPECT_EQ(RM_InitLib(), RM_STATUS_ERROR_BUFFER_ALLOC);
    EXPECT_EQ(UsedResources(), m_whileStopped);
    initCimLookupTableFails = false;

    // The next start succeeds, and uses the new settings.
    EXPECT_EQ(RM_InitLib(), RM_STATUS_OK);
    EXPECT_STREQ(REP_DIR_DEFAULT, "/tmp/repository/");
    EXPECT_NE(UsedResources(), m_whileStopped);
}

TEST_F(Library, StartsForOtherPortsIfSemaphoreIsMissing)
{
    // The semaphore of the first port cannot be opened, because a folder has the name of its file.
    unlink(SEMAPHORE_OF_FIRST_PORT);
    mkdir(SEMAPHORE_OF_FIRST_PORT, 0700);
    EXPECT_EQ(RM_InitLib(), RM_STATUS_ERROR);
    EXPECT_EQ(RM_InitLib(), RM_STATUS_OK) << "the library is running, so only the first call reports the failure";

    constexpr int SECOND_PORT = 1;
    EXPECT_EQ(acquireHbaSemaphoreByBoardNumber(SECOND_PORT), RM_STATUS_OK);
    EXPECT_EQ(releaseHbaSemaphoreByBoardNumber(SECOND_PORT), RM_STATUS_OK);
    rmdir(SEMAPHORE_OF_FIRST_PORT);
}

TEST_F(Library, HoldsNamedLockUntilItIsReleased)
{
    // Open the same lock twice. While the first handle holds the lock, the second handle cannot lock it. A handle is
    // the descriptor of the lock file.
    ASSERT_EQ(RM_InitLib(), RM_STATUS_OK);
    int32_t firstHandle = -1, secondHandle = -1;
    ASSERT_EQ(RM_OpenGlobalLock(HOST_LIST_LOCK, &firstHandle), RM_STATUS_OK);
    ASSERT_EQ(RM_OpenGlobalLock(HOST_LIST_LOCK, &secondHandle), RM_STATUS_OK);
    const auto tryToLockSecondHandle = [&] { return flock(secondHandle, LOCK_EX | LOCK_NB) == 0; };
    EXPECT_EQ(RM_GetGlobalLock(firstHandle), RM_STATUS_OK);
    EXPECT_FALSE(tryToLockSecondHandle());
    EXPECT_EQ(RM_ReleaseGlobalLock(firstHandle), RM_STATUS_OK);
    EXPECT_TRUE(tryToLockSecondHandle());

    // A closed handle is invalid.
    for (const int32_t handle : {firstHandle, secondHandle}) {
        EXPECT_EQ(RM_CloseGlobalLock(handle), RM_STATUS_OK);
        EXPECT_EQ(RM_ReleaseGlobalLock(handle), RM_STATUS_ERROR);
    }
}

TEST_F(Library, NamedLockThatCannotBeOpenedCannotBeAcquired)
{
    // Before the call, the variable contains the descriptor of an open file, as 0 does in most programs.
    ASSERT_EQ(RM_InitLib(), RM_STATUS_OK);
    int32_t openFile = -1;
    ASSERT_EQ(RM_OpenGlobalLock(HOST_LIST_LOCK, &openFile), RM_STATUS_OK);
    int32_t handle = openFile;
    EXPECT_EQ(RM_OpenGlobalLock("no/such/place", &handle), RM_STATUS_ERROR);
    EXPECT_EQ(RM_GetGlobalLock(handle), RM_STATUS_ERROR) << "the lock must not be a different file";
    EXPECT_EQ(RM_CloseGlobalLock(openFile), RM_STATUS_OK);
}
