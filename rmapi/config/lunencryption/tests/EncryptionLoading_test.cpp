// run: simhost --scenario none
// A library stays loaded for good, so each case has a process of its own.
#include <gtest/gtest.h>

#include "RmEncryption.h"
#include "simulation/encryptionlibrary/Seal.h"
#include "simulation/testing/Processes.h"

namespace fs = std::filesystem;

namespace {

constexpr HBA_NAME ANY = {};

class EncryptionLoading : public testing::Test {
protected:
    EncryptionLoading()
    {
        if (!fs::exists("/run/simhost/machine"))  // or the machine's library would be replaced
            throw std::runtime_error("the test needs a simulated host");
    }
    ~EncryptionLoading() override { install(seal::BUILT_LIBRARY); }

    static void install(const char* library)
    {
        fs::remove(seal::INSTALLED_LIBRARY);
        fs::create_symlink(fs::read_symlink("/proc/1/exe").parent_path() / "../lib" / library, seal::INSTALLED_LIBRARY);
    }
    static void inNewProcess(void (*steps)())
    {
        EXPECT_TRUE(runInOtherProcess([&] {
            steps();
            fflush(stdout);
            return !HasFailure();
        }));
    }
};

void expectNoLibrary()
{
    EXPECT_EQ(RM_ProvisionELun(ANY, ANY, "lun"), 501u);
    EXPECT_EQ(RM_ListELuns(ANY, ANY, nullptr, nullptr), 501u);
    EXPECT_STREQ(RM_GetRizSecErrorString(ANY, ANY), "RizSec library load failed");
    EXPECT_EQ(RM_CloseRizSecLibrary(), 0u);
}

}  // namespace

TEST_F(EncryptionLoading, NothingLoadsItUnasked)
{
    inNewProcess(expectNoLibrary);
}

TEST_F(EncryptionLoading, WithoutTheFile)
{
    fs::remove(seal::INSTALLED_LIBRARY);
    inNewProcess([] {
        EXPECT_EQ(RM_LoadRizSecLibrary(), 1u);
        expectNoLibrary();
    });
}

TEST_F(EncryptionLoading, AnOlderOneLacksEntries)
{
    install(seal::OLDER_LIBRARY);
    inNewProcess([] {
        EXPECT_EQ(RM_LoadRizSecLibrary(), 0u);
        EXPECT_EQ(RM_ShredELun(ANY, ANY, "lun"), 501u);
        EXPECT_EQ(RM_ProvisionELun(ANY, ANY, "lun"), 0u);
    });
}

TEST_F(EncryptionLoading, AFailedStartBlocksAllCalls)
{
    inNewProcess([] {
        seal::stateOfInstalled().failures["LibraryInitialize"] = -10016;
        EXPECT_EQ(RM_LoadRizSecLibrary(), 0u);
        EXPECT_EQ(int32_t(RM_ListELuns(ANY, ANY, nullptr, nullptr)), -10016);
        EXPECT_STREQ(RM_GetRizSecErrorString(ANY, ANY), "RizSec library initialization failed.");
    });
}
