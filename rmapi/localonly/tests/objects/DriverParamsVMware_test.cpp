// run: simhost
#include <future>

#include "simulation/simhost/Host.h"
#include "simulation/testing/DriverParamsTest.h"

using LocalVMwareParams = DriverParamsTest;

static uint32_t globalValue(HBA_NAME port, const std::string& name)
{
    uint32_t count = 0;
    EXPECT_EQ(GetDriverParamsGlobalVMware(port, &count), 0u);
    for (uint32_t i = 0; i < count; ++i)
        if (gDriverParamsBuf1[i].name == name)
            return gDriverParamsBuf1[i].current;
    return ~0u;
}

TEST_F(LocalVMwareParams, TheRunningDriversValuesCountAndNoToolIsRun)
{
    const sim::Port& adapter = port(0xE200);
    ASSERT_EQ(readCurrentValue(adapter, "nodev-tmo"), 30u);  // the driver runs before its options change
    write(MODPROBE_FILE, "options frfc frfc_nodev_tmo=16\n");
    const AdapterLock lock(adapter->board);  // the whole library would wait for it
    ASSERT_TRUE(lock);

    EXPECT_EQ(std::async(std::launch::async, globalValue, wwpnOf(adapter), "nodev-tmo").get(), 30u);
    EXPECT_EQ(contentOf(sim::STARTED_SCRIPTS_FILE), "");
}
