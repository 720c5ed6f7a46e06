// CTest runs this file on a simulated host.
#include <future>

#include "simulation/simhost/Host.h"
#include "simulation/testing/DriverParamsTest.h"

using LocalVMwareParams = DriverParamsTest;

// Reads the global driver parameters in the way that is used on VMware. Returns the value of one parameter, or ~0 if
// there is no such parameter.
static uint32_t readGlobalDriverParam(HBA_NAME port, const std::string& name)
{
    uint32_t count = 0;
    EXPECT_EQ(GetDriverParamsGlobalVMware(port, &count), RM_STATUS_OK);  // fills gDriverParamsBuf1
    for (uint32_t i = 0; i < count; ++i)
        if (gDriverParamsBuf1[i].name == name)
            return gDriverParamsBuf1[i].current;
    return ~0u;
}

TEST_F(LocalVMwareParams, AreReadFromTheDriverLibraryWithoutAnotherProgram)
{
    // This program tests libadmlocal, which must not run other programs. So libadmlocal only returns the values that
    // the driver library reports.

    // The running driver uses the value 30. The new value in its options is for the next start of the driver.
    const sim::Port& port = AdapterTest::port(DIREZOV_G5);
    ASSERT_EQ(readCurrentValue(port, "nodev-tmo"), 30u);
    write(MODPROBE_FILE, "options frfc frfc_nodev_tmo=16\n");

    // This thread holds the semaphore of the port, which is necessary to read the options. So another thread can only
    // read the parameter if it does not need the options.
    const AdapterLock lock(port->board);
    ASSERT_TRUE(lock);
    auto value = std::async(std::launch::async, readGlobalDriverParam, wwpnOf(port), "nodev-tmo");
    EXPECT_EQ(value.get(), 30u);
    EXPECT_EQ(readFileContent(sim::STARTED_SCRIPTS_FILE), "") << "no other program must have run";
}
