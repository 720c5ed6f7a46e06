// CTest runs this file on a simulated host: --scenario none
// Tests how the library for LUN encryption is loaded. A library remains loaded, so each case runs in a new process.
#include <gtest/gtest.h>

#include "RmEncryption.h"
#include "simulation/encryptionlibrary/Seal.h"
#include "simulation/testing/Processes.h"

namespace fs = std::filesystem;

namespace {

constexpr HBA_NAME HOST = {}, PORT = {};  // the functions ignore these arguments

class EncryptionLoading : public testing::Test {
protected:
    EncryptionLoading()
    {
        if (!fs::exists("/run/simhost/machine"))  // otherwise the test would replace the library of this machine
            throw std::runtime_error("the test needs a simulated host");
    }
    ~EncryptionLoading() override { install(seal::BUILT_LIBRARY); }

    // Replaces the installed library by another library from the build folder.
    static void install(const char* library)
    {
        // Process 1 of a simulated host is the program simhost, which is in the folder `bin` of the build.
        const fs::path programs = fs::read_symlink("/proc/1/exe").parent_path();
        fs::remove(seal::INSTALLED_LIBRARY);
        fs::create_symlink(programs / "../lib" / library, seal::INSTALLED_LIBRARY);
    }
    // Runs a part of the test in a new process. If a check fails in this process, the test fails.
    static void runInNewProcess(void (*steps)())
    {
        EXPECT_TRUE(runInOtherProcess([&] {
            steps();
            fflush(stdout);
            return !HasFailure();
        }));
    }
};

// Checks that functions report that the encryption library is not loaded. RM_CloseRizSecLibrary() is an exception: it
// succeeds, because there is nothing to close.
void expectNoLibrary()
{
    EXPECT_EQ(RM_ProvisionELun(HOST, PORT, "lun"), RM_STATUS_ERROR_RIZSEC_MODULE);
    EXPECT_EQ(RM_ListELuns(HOST, PORT, nullptr, nullptr), RM_STATUS_ERROR_RIZSEC_MODULE);
    EXPECT_STREQ(RM_GetRizSecErrorString(HOST, PORT), "RizSec library load failed");
    EXPECT_EQ(RM_CloseRizSecLibrary(), RM_STATUS_OK);
}

}  // namespace

TEST_F(EncryptionLoading, LibraryIsOnlyLoadedOnRequest)
{
    // The library is installed, but this process has not called RM_LoadRizSecLibrary().
    runInNewProcess(expectNoLibrary);
}

TEST_F(EncryptionLoading, CallsFailIfTheLibraryIsNotInstalled)
{
    fs::remove(seal::INSTALLED_LIBRARY);
    runInNewProcess([] {
        EXPECT_EQ(RM_LoadRizSecLibrary(), RM_STATUS_ERROR);
        expectNoLibrary();
    });
}

TEST_F(EncryptionLoading, OnlyMissingFunctionsOfAnOlderLibraryFail)
{
    // The older library does not have the function that erases the data of a LUN.
    install(seal::OLDER_LIBRARY);
    runInNewProcess([] {
        EXPECT_EQ(RM_LoadRizSecLibrary(), RM_STATUS_OK);
        EXPECT_EQ(RM_ShredELun(HOST, PORT, "lun"), RM_STATUS_ERROR_RIZSEC_MODULE);
        EXPECT_EQ(RM_ProvisionELun(HOST, PORT, "lun"), RM_STATUS_OK);
    });
}

TEST_F(EncryptionLoading, AllCallsFailIfTheLibraryCannotBeInitialized)
{
    // The library is loaded, but it cannot start. All later calls return the status of the failed start.
    runInNewProcess([] {
        constexpr int32_t START_FAILED = -10016;
        seal::getEncryptionSimulationState().failures["LibraryInitialize"] = START_FAILED;
        EXPECT_EQ(RM_LoadRizSecLibrary(), RM_STATUS_OK);
        EXPECT_EQ(int32_t(RM_ListELuns(HOST, PORT, nullptr, nullptr)), START_FAILED);
        EXPECT_STREQ(RM_GetRizSecErrorString(HOST, PORT), "RizSec library initialization failed.");
    });
}
