// run: simhost --speed 20
#include <future>
#include <map>

#include "simulation/simhost/Host.h"
#include "simulation/testing/DriverParamsTest.h"

using VMwareParams = DriverParamsTest;

static std::map<std::string, uint32_t> globalValues(HBA_NAME port)
{
    uint32_t count = 0;
    EXPECT_EQ(GetDriverParamsGlobalVMware(port, &count), 0u);
    std::map<std::string, uint32_t> values;
    for (uint32_t i = 0; i < count; ++i)
        values[gDriverParamsBuf1[i].name] = gDriverParamsBuf1[i].current;
    return values;
}

TEST_F(VMwareParams, TheToolsOptionsHoldOverThoseOfTheRunningDriver)
{
    const sim::Port& adapter = port(0xE200);
    const HBA_NAME name = wwpnOf(adapter);
    ASSERT_EQ(SetDriverParam(name, "topology=4", 0), 0u);
    write(MODPROBE_FILE, "options frfc frfc_log_verbose_console=1 frfc_scan_down=0 frfc_nodev_tmo=0x10\n");
    auto values = globalValues(name);
    EXPECT_EQ(contentOf(sim::STARTED_SCRIPTS_FILE), "esxcfg-module -g frfc\n");
    EXPECT_EQ(values.at("nodev-tmo"), 16u);
    EXPECT_EQ(values.at("scan-down"), 0u);
    EXPECT_EQ(values.at("log-verbose"), 0u);
    EXPECT_EQ(values.at("topology"), 4u);
    EXPECT_FALSE(values.contains("enable-auth"));

    std::filesystem::remove("/usr/local/sbin/esxcfg-module");
    EXPECT_EQ(globalValues(name).at("nodev-tmo"), 30u);

    uint32_t count;
    const AdapterLock lock(adapter->board);
    ASSERT_TRUE(lock);
    EXPECT_EQ(std::async(std::launch::async, GetDriverParamsGlobalVMware, name, &count).get(), 8u);
}

TEST_F(VMwareParams, TheHostsFileIsRead)
{
    int32_t value = 0;
    EXPECT_EQ(*readVMwareConfFile("frfc_a", &value), -1);
    std::filesystem::create_directories("/etc/vmware");
    write("/etc/vmware/esx.conf",
          "/module/other/options = \"c=9\"\n"
          "/module/frfc/options = \"frfc_a=1 frfc_a=010 frfc_a_b=3\tfrfc_b=0x10\"\n");
    for (const auto& [name, expected] : {std::pair{"frfc_a", 8}, {"b", 16}, {"c", -1}})
        EXPECT_EQ(*readVMwareConfFile(name, &value), expected) << name;
}
