// run: simhost
#include <future>

#include "simulation/simhost/Host.h"
#include "simulation/testing/DriverParamsTest.h"

using LocalVMwareParams = DriverParamsTest;

// Returns the value of a global driver parameter, or ~0 if there is no such parameter.
static uint32_t readGlobalValue(HBA_NAME port, const std::string& name)
{
    uint32_t count = 0;
    EXPECT_EQ(GetDriverParamsGlobalVMware(port, &count), RM_STATUS_OK);
    for (uint32_t i = 0; i < count; ++i)
        if (gDriverParamsBuf1[i].name == name)
            return gDriverParamsBuf1[i].current;
    return ~0u;
}

TEST_F(LocalVMwareParams, AreReadFromTheDriverLibraryWithoutAnotherProgram)
{
    const sim::Port& adapter = port(0xE200);
    ASSERT_EQ(readCurrentValue(adapter, "nodev-tmo"),
              30u);  // before the options change: the driver does not read them again
    write(MODPROBE_FILE, "options frfc frfc_nodev_tmo=16\n");
    const AdapterLock lock(adapter->board);  // libdudivarid would wait for the port, because it reads the options, too
    ASSERT_TRUE(lock);

    EXPECT_EQ(std::async(std::launch::async, readGlobalValue, wwpnOf(adapter), "nodev-tmo").get(), 30u);
    EXPECT_EQ(contentOf(sim::STARTED_SCRIPTS_FILE), "");
}
