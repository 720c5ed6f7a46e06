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

// The linker leads the library's call here (see CMakeLists.txt).
static bool tableFails;
extern "C" RM_STATUS __real_RM_InitCimLookupTable();
extern "C" RM_STATUS __wrap_RM_InitCimLookupTable()
{
    return tableFails ? RM_STATUS_ERROR_BUFFER_ALLOC : __real_RM_InitCimLookupTable();
}

namespace {

constexpr char ADAPTER_SEMAPHORE[] = "/dev/shm/sem.RizHbaSem_000";

size_t countOf(const std::string& text, const std::string& part)
{
    size_t count = 0;
    for (size_t at = text.find(part); at != std::string::npos; at = text.find(part, at + 1))
        ++count;
    return count;
}

// What a running library holds in its process.
struct Holdings {
    size_t threads = countLivingThreads();
    size_t semaphores = countOf(contentOf("/proc/self/maps"), "/sem.RizHbaSem_");
    bool table = [] {
        uint32_t count;
        return RM_GetCimCount(&count) == RM_STATUS_OK;
    }();

    bool operator==(const Holdings&) const = default;
};

class Library : public AdapterTest {
protected:
    Library()
    {
        // Once before the first measurement: simulated adapters stay in the process.
        static const bool startedBefore = RM_InitLib() == RM_STATUS_OK && RM_ExitLib() == RM_STATUS_OK;
        EXPECT_TRUE(startedBefore);
    }
    ~Library() override
    {
        while (Holdings().table)
            RM_ExitLib();
    }

    const Holdings m_stopped;
};

void setMainSetting(const char* key, const char* value)
{
    ASSERT_EQ(replaceKeyValue(MAIN_SETTINGS_FILE, key, value), 0u);
}

}  // namespace

TEST_F(Library, StartsAndEndsAgainAndAgain)
{
    ASSERT_EQ(RM_InitLib(), 0u);
    const Holdings started;
    EXPECT_GT(started.semaphores, 10u);
    EXPECT_TRUE(started.table);
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(RM_ExitLib(), 0u);
        EXPECT_EQ(Holdings(), m_stopped);
        EXPECT_EQ(RM_InitLib(), 0u);
        EXPECT_EQ(Holdings(), started);
    }
    EXPECT_EQ(gTransactionId, 1u);

    const HBA_NAME name = wwpnOf(port(0xE200));
    uint32_t local = 0;
    EXPECT_EQ(RM_IsLocalHBA(name, &local), 0u);
    EXPECT_EQ(local, 1u);
    EXPECT_EQ(acquireHbaSemaphore(name), 0u);
    EXPECT_EQ(releaseHbaSemaphore(name), 0u);
}

TEST_F(Library, StaysForItsLastUser)
{
    EXPECT_EQ(RM_ExitLib(), 0u);
    EXPECT_EQ(RM_InitLib(), 0u);
    const Holdings started;
    const std::string scripts = contentOf(sim::STARTED_SCRIPTS_FILE);
    EXPECT_TRUE(scripts.ends_with("convert_conf_file.sh -hba.conf\n")) << scripts;

    setMainSetting("InstallDir", "/opt/other/");
    EXPECT_EQ(RM_InitLib(), 0u);
    EXPECT_STREQ(DIREZE_MISC_DIR, "/opt/other//misc");  // every user reads the settings
    setMainSetting("InstallDir", "/opt/dovove/vorevuzad/");
    EXPECT_EQ(contentOf(sim::STARTED_SCRIPTS_FILE), scripts);

    EXPECT_EQ(RM_ExitLib(), 0u);
    EXPECT_EQ(Holdings(), started);
    EXPECT_EQ(RM_ExitLib(), 0u);
    EXPECT_EQ(Holdings(), m_stopped);
}

TEST_F(Library, KeepsItsPathsWhileFurtherUsersComeAndGo)
{
    ASSERT_EQ(RM_InitLib(), 0u);
    std::atomic<bool> done = false;
    std::thread other([&] {
        int32_t handle;
        while (!done && RM_OpenGlobalLock(HOST_LIST_LOCK, &handle) == RM_STATUS_OK)
            RM_CloseGlobalLock(handle);
        EXPECT_TRUE(done) << "the path was not there";
    });
    for (int i = 0; i < 100; ++i) {
        EXPECT_EQ(RM_InitLib(), 0u);
        EXPECT_EQ(RM_ExitLib(), 0u);
    }
    done = true;
    other.join();
}

TEST_F(Library, HoldsNothingAfterAFailedStart)
{
    setMainSetting("RepositoryDir", "/no/such/place");
    EXPECT_EQ(RM_InitLib(), 1u);
    EXPECT_EQ(Holdings(), m_stopped);
    setMainSetting("RepositoryDir", "/tmp/repository");

    tableFails = true;
    EXPECT_EQ(RM_InitLib(), 193u);
    EXPECT_EQ(Holdings(), m_stopped);
    tableFails = false;

    EXPECT_EQ(RM_InitLib(), 0u);
    EXPECT_STREQ(REP_DIR_DEFAULT, "/tmp/repository/");
    EXPECT_NE(Holdings(), m_stopped);
}

// A port without its semaphore cannot be used, all others can.
TEST_F(Library, IsUpWithoutAllSemaphores)
{
    unlink(ADAPTER_SEMAPHORE);
    mkdir(ADAPTER_SEMAPHORE, 0700);
    EXPECT_EQ(RM_InitLib(), 1u);
    EXPECT_EQ(RM_InitLib(), 0u);
    EXPECT_EQ(acquireHbaSemaphoreByBoardNumber(1), 0u);
    EXPECT_EQ(releaseHbaSemaphoreByBoardNumber(1), 0u);
    rmdir(ADAPTER_SEMAPHORE);
}

TEST_F(Library, OffersNamedLocksToProcesses)
{
    ASSERT_EQ(RM_InitLib(), 0u);
    int32_t mine = -1, other = -1;
    ASSERT_EQ(RM_OpenGlobalLock(HOST_LIST_LOCK, &mine), 0u);
    ASSERT_EQ(RM_OpenGlobalLock(HOST_LIST_LOCK, &other), 0u);
    EXPECT_EQ(RM_GetGlobalLock(mine), 0u);
    EXPECT_NE(flock(other, LOCK_EX | LOCK_NB), 0);
    EXPECT_EQ(RM_ReleaseGlobalLock(mine), 0u);
    EXPECT_EQ(flock(other, LOCK_EX | LOCK_NB), 0);
    for (const int32_t handle : {mine, other}) {
        EXPECT_EQ(RM_CloseGlobalLock(handle), 0u);
        EXPECT_EQ(RM_ReleaseGlobalLock(handle), 1u);
    }
    EXPECT_EQ(RM_OpenGlobalLock("no/such/place", &mine), 1u);
}
