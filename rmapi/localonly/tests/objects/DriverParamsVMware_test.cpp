// run: simhost
#include <future>

#include "platform/simhost/Host.h"
#include "platform/testing/DriverParamsTest.h"

using LocalVMwareParams = DriverParamsTest;

TEST_F(LocalVMwareParams, TheRunningDriversValuesCountAndNoToolIsRun)
{
    const sim::Port& adapter = port(0xE200);
    write(MODPROBE_FILE, "options frfc frfc_nodev_tmo=16\n");
    const AdapterLock lock(adapter->board);  // the whole library would wait for it
    ASSERT_TRUE(lock);

    uint32_t count = 0;
    ASSERT_EQ(std::async(std::launch::async, GetDriverParamsGlobalVMware, nameOf(adapter), &count).get(), 0u);
    const RM_DriverParam* param =
        std::find_if(gDriverParamsBuf1, gDriverParamsBuf1 + count,
                     [](const RM_DriverParam& each) { return each.name == std::string("nodev-tmo"); });
    ASSERT_NE(param, gDriverParamsBuf1 + count);
    EXPECT_EQ(param->current, 30u);
    EXPECT_EQ(contentOf(sim::STARTED_SCRIPTS), "");
}
