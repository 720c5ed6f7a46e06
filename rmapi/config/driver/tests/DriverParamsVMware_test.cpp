// CTest runs this file on a simulated host: --clock-speed 20
#include <future>
#include <map>

#include "simulation/simhost/Host.h"
#include "simulation/testing/DriverParamsTest.h"

using VMwareParams = DriverParamsTest;

// Returns the names and the values of the global parameters, which apply to all ports.
static std::map<std::string, uint32_t> readGlobalValues(HBA_NAME port)
{
    uint32_t count = 0;
    EXPECT_EQ(GetDriverParamsGlobalVMware(port, &count), RM_STATUS_OK);
    std::map<std::string, uint32_t> values;
    for (uint32_t i = 0; i < count; ++i)
        values[gDriverParamsBuf1[i].name] = gDriverParamsBuf1[i].current;
    return values;
}

TEST_F(VMwareParams, OptionsOfTheHostReplaceTheValuesOfTheRunningDriver)
{
    // "topology" has a new value only in the running driver. Other parameters are options of the host: the simulated
    // tool esxcfg-module prints the options from MODPROBE_FILE.
    constexpr uint32_t TEMPORARILY = 0;
    const sim::Port& adapter = port(DIREZOV_G5);
    const HBA_NAME name = wwpnOf(adapter);
    ASSERT_EQ(SetDriverParam(name, "topology=4", TEMPORARILY), RM_STATUS_OK);
    write(MODPROBE_FILE, "options frfc frfc_log_verbose_console=1 frfc_scan_down=0 frfc_nodev_tmo=0x10\n");

    const auto values = readGlobalValues(name);
    EXPECT_EQ(readFileContent(sim::STARTED_SCRIPTS_FILE), "esxcfg-module -g frfc\n");
    EXPECT_EQ(values.at("nodev-tmo"), 16u);
    EXPECT_EQ(values.at("scan-down"), 0u);
    EXPECT_EQ(values.at("topology"), 4u) << "the value of the running driver, because the host has no such option";
    EXPECT_EQ(values.at("log-verbose"), 0u) << "only the option with the longer name is set";
    EXPECT_FALSE(values.contains("enable-auth")) << "a parameter of single ports must not be in the global list";

    // Without the tool esxcfg-module, the options of the host cannot be read, and the list contains the values of the
    // running driver.
    constexpr uint32_t DEFAULT_NODEV_TMO = 30;  // the running driver still uses the default value
    std::filesystem::remove("/usr/local/sbin/esxcfg-module");
    EXPECT_EQ(readGlobalValues(name).at("nodev-tmo"), DEFAULT_NODEV_TMO);

    // To find the name of the driver, whose options it must read, the library needs the port's semaphore. This thread
    // holds the semaphore, so GetDriverParamsGlobalVMware() fails in another thread.
    const AdapterLock lock(adapter->board);
    ASSERT_TRUE(lock);
    uint32_t count;
    auto otherThread = std::async(std::launch::async, GetDriverParamsGlobalVMware, name, &count);
    EXPECT_EQ(otherThread.get(), RM_STATUS_ERROR_NO_RESOURCE);
}

TEST_F(VMwareParams, ReadsOptionsFromTheConfigurationFileOfTheHost)
{
    // readVMwareConfFile() returns the pointer to `value`. Without the file, no option is found.
    constexpr int32_t NOT_FOUND = -1;
    int32_t value = 0;
    EXPECT_EQ(*readVMwareConfFile("frfc_a", &value), NOT_FOUND);

    // The last value of an option counts. Values can be octal or hexadecimal. Options of other drivers are ignored.
    std::filesystem::create_directories("/etc/vmware");
    write("/etc/vmware/esx.conf",
          "/module/other/options = \"c=9\"\n"
          "/module/frfc/options = \"frfc_a=1 frfc_a=010 frfc_a_b=3\tfrfc_b=0x10\"\n");
    EXPECT_EQ(*readVMwareConfFile("frfc_a", &value), 8);
    EXPECT_EQ(*readVMwareConfFile("b", &value), 16) << "the name can be given without \"frfc_\"";
    EXPECT_EQ(*readVMwareConfFile("c", &value), NOT_FOUND);
}
