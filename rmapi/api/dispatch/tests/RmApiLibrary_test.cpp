// run: simhost
// run: threads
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

// The linker replaces the library's call of RM_InitCimLookupTable() by this function (see CMakeLists.txt). So a test
// can make this call fail.
static bool initCimLookupTableFails;
extern "C" RM_STATUS __real_RM_InitCimLookupTable();
extern "C" RM_STATUS __wrap_RM_InitCimLookupTable()
{
    return initCimLookupTableFails ? RM_STATUS_ERROR_BUFFER_ALLOC : __real_RM_InitCimLookupTable();
}

namespace {

constexpr char ADAPTER_SEMAPHORE[] = "/dev/shm/sem.RizHbaSem_000";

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
    size_t semaphores = countOccurrences(contentOf("/proc/self/maps"), "/sem.RizHbaSem_");
    bool hasCimTable = [] {
        uint32_t count;
        return RM_GetCimCount(&count) == RM_STATUS_OK;
    }();

    bool operator==(const UsedResources&) const = default;
};

class Library : public AdapterTest {
protected:
    Library()
    {
        // The first start creates simulated adapters, which remain in the process. So it must not be measured.
        static const bool hasStartedBefore = RM_InitLib() == RM_STATUS_OK && RM_ExitLib() == RM_STATUS_OK;
        EXPECT_TRUE(hasStartedBefore);
    }
    ~Library() override
    {
        while (UsedResources().hasCimTable)
            RM_ExitLib();
    }

    const UsedResources m_whileStopped;
};

void setMainSetting(const char* key, const char* value)
{
    ASSERT_EQ(replaceKeyValue(MAIN_SETTINGS_FILE, key, value), RM_STATUS_OK);
}

}  // namespace

TEST_F(Library, StartsAgainAfterItWasStopped)
{
    ASSERT_EQ(RM_InitLib(), RM_STATUS_OK);
    const UsedResources whileStarted;
    EXPECT_GT(whileStarted.semaphores, 10u);
    EXPECT_TRUE(whileStarted.hasCimTable);
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(RM_ExitLib(), RM_STATUS_OK);
        EXPECT_EQ(UsedResources(), m_whileStopped);
        EXPECT_EQ(RM_InitLib(), RM_STATUS_OK);
        EXPECT_EQ(UsedResources(), whileStarted);
    }
    EXPECT_EQ(gTransactionId, 1u);

    const HBA_NAME name = wwpnOf(port(0xE200));
    uint32_t isLocal = 0;
    EXPECT_EQ(RM_IsLocalHBA(name, &isLocal), RM_STATUS_OK);
    EXPECT_EQ(isLocal, 1u);
    EXPECT_EQ(acquireHbaSemaphore(name), RM_STATUS_OK);
    EXPECT_EQ(releaseHbaSemaphore(name), RM_STATUS_OK);
}

TEST_F(Library, StopsWithLastCallOfExitLib)
{
    EXPECT_EQ(RM_ExitLib(), RM_STATUS_OK) << "a call too many must have no effect";
    EXPECT_EQ(RM_InitLib(), RM_STATUS_OK);
    const UsedResources whileStarted;
    const std::string scripts = contentOf(sim::STARTED_SCRIPTS_FILE);
    EXPECT_TRUE(scripts.ends_with("convert_conf_file.sh -hba.conf\n")) << scripts;

    // The second call reads the settings again, but it does not run the start scripts again.
    setMainSetting("InstallDir", "/opt/other/");
    EXPECT_EQ(RM_InitLib(), RM_STATUS_OK);
    EXPECT_STREQ(DIREZE_MISC_DIR, "/opt/other//misc");
    setMainSetting("InstallDir", "/opt/dovove/vorevuzad/");
    EXPECT_EQ(contentOf(sim::STARTED_SCRIPTS_FILE), scripts);

    EXPECT_EQ(RM_ExitLib(), RM_STATUS_OK);
    EXPECT_EQ(UsedResources(), whileStarted);
    EXPECT_EQ(RM_ExitLib(), RM_STATUS_OK);
    EXPECT_EQ(UsedResources(), m_whileStopped);
}

TEST_F(Library, KeepsPathsValidDuringFurtherStarts)
{
    ASSERT_EQ(RM_InitLib(), RM_STATUS_OK);
    std::atomic<bool> isDone = false;
    std::thread otherThread([&] {
        int32_t handle;
        while (!isDone && RM_OpenGlobalLock(HOST_LIST_LOCK, &handle) == RM_STATUS_OK)
            RM_CloseGlobalLock(handle);
        EXPECT_TRUE(isDone) << "the path of the lock must always be valid";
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
    setMainSetting("RepositoryDir", "/no/such/place");
    EXPECT_EQ(RM_InitLib(), RM_STATUS_ERROR);
    EXPECT_EQ(UsedResources(), m_whileStopped);
    setMainSetting("RepositoryDir", "/tmp/repository");

    initCimLookupTableFails = true;
    EXPECT_EQ(RM_InitLib(), RM_STATUS_ERROR_BUFFER_ALLOC);
    EXPECT_EQ(UsedResources(), m_whileStopped);
    initCimLookupTableFails = false;

    EXPECT_EQ(RM_InitLib(), RM_STATUS_OK);
    EXPECT_STREQ(REP_DIR_DEFAULT, "/tmp/repository/");
    EXPECT_NE(UsedResources(), m_whileStopped);
}

// The semaphore of the first port cannot be opened, because a folder has the name of its file.
TEST_F(Library, StartsForOtherPortsIfSemaphoreIsMissing)
{
    unlink(ADAPTER_SEMAPHORE);
    mkdir(ADAPTER_SEMAPHORE, 0700);
    EXPECT_EQ(RM_InitLib(), RM_STATUS_ERROR);
    EXPECT_EQ(RM_InitLib(), RM_STATUS_OK);
    EXPECT_EQ(acquireHbaSemaphoreByBoardNumber(1), RM_STATUS_OK);
    EXPECT_EQ(releaseHbaSemaphoreByBoardNumber(1), RM_STATUS_OK);
    rmdir(ADAPTER_SEMAPHORE);
}

TEST_F(Library, HoldsNamedLockUntilItIsReleased)
{
    ASSERT_EQ(RM_InitLib(), RM_STATUS_OK);
    int32_t firstHandle = -1, secondHandle = -1;
    ASSERT_EQ(RM_OpenGlobalLock(HOST_LIST_LOCK, &firstHandle), RM_STATUS_OK);
    ASSERT_EQ(RM_OpenGlobalLock(HOST_LIST_LOCK, &secondHandle), RM_STATUS_OK);
    EXPECT_EQ(RM_GetGlobalLock(firstHandle), RM_STATUS_OK);
    EXPECT_NE(flock(secondHandle, LOCK_EX | LOCK_NB), 0);
    EXPECT_EQ(RM_ReleaseGlobalLock(firstHandle), RM_STATUS_OK);
    EXPECT_EQ(flock(secondHandle, LOCK_EX | LOCK_NB), 0);
    for (const int32_t handle : {firstHandle, secondHandle}) {
        EXPECT_EQ(RM_CloseGlobalLock(handle), RM_STATUS_OK);
        EXPECT_EQ(RM_ReleaseGlobalLock(handle), RM_STATUS_ERROR);
    }
    EXPECT_EQ(RM_OpenGlobalLock("no/such/place", &firstHandle), RM_STATUS_ERROR);
}
