// run: simhost
// run: threads
#include <filesystem>
#include <thread>
#include <vector>

#include "rmapi/adapters/boards/Sysfs.h"
#include "rmapi/adapters/inventory/Inventory.h"
#include "simulation/adapters/Driver.h"
#include "simulation/testing/DriverParamsTest.h"

static constexpr HBA_NAME STRANGER{{0x10, 0, 0, 0, 0, 0, 0, 9}};

// "name=value/activation" of what a list call left.
static std::string staged(uint32_t count)
{
    std::string text;
    for (uint32_t i = 0; i < count; ++i) {
        const RM_DriverParam& param = gDriverParamsBuf1[i];
        text += param.name + ('=' + std::to_string(param.current)) + '/' + std::to_string(param.activation) + ' ';
    }
    return text;
}

TEST_F(DriverParamsTest, PortsOfferTheirOwn)
{
    const sim::Port& port = this->port(0xE200);
    ASSERT_EQ(SetDriverParam(wwpnOf(port), "nodev-tmo=17", 0), 0u);
    uint32_t count = 0;
    ASSERT_EQ(GetDriverParams(wwpnOf(port), &count), 0u);
    std::thread([&] {
        uint32_t others = 0;
        EXPECT_EQ(GetDriverParamsGlobal(wwpnOf(port), &others), 0u);
    }).join();
    EXPECT_EQ(staged(count),
              "log-verbose=0/1 automap=1/3 fcp-bind-method=2/3 nodev-tmo=17/1 enable-auth=0/5 ras-fwlog-level=0/1 "
              "ras-fwlog-buffsize=0/4 topology=0/5 ");
    EXPECT_STREQ(gDriverParamsBuf1[3].help, "Seconds before a lost device fails its I/O");
}

TEST_F(DriverParamsTest, AllAdaptersHaveWhatTheDriverWillRead)
{
    write(MODPROBE_FILE,
          "#options frfc frfc_max_luns=7\n"
          "alias scsi_hostadapter frfc\n"
          "options frfc frfc_log_verbose_console=1 frfc_nodev_tmo=45 \\\n"
          "    frfc_topology=2 # frfc_automap=0\n"
          "options frfc frfc_log_verbose=0x40 frfc_nodev_tmo=46 frfc_link_speed=x\n");
    write(FRFC_CONF_FILE,
          "# int frfc_max_luns = 7;\n"
          "int frfc_log_verbose_console = 1;\n"
          "int frfc0_automap = 0;\n"
          "int frfc_nodev_tmo=20; /* not 0x14 */\n"
          "int frfc_log_verbose = 0x8;");
    const HBA_NAME port = wwpnOf(this->port(0xF100));
    ASSERT_EQ(SetDriverParam(port, "nodev-tmo=17", 0), 0u);
    uint32_t count = 0;
    ASSERT_EQ(GetDriverParamsGlobal(port, &count), 0u);
    EXPECT_EQ(staged(count),
              "log-verbose=64/1 log-verbose-console=1/1 lun-queue-depth=30/4 automap=1/3 fcp-bind-method=2/3 "
              "link-speed=0/5 nodev-tmo=46/1 enable-fc4-type=1/3 max-luns=255/3 topology=2/5 ");

    setDriverVersion("7.4.14");
    ASSERT_EQ(GetDriverParamsGlobal(port, &count), 0u);
    EXPECT_EQ(staged(count),
              "log-verbose=8/1 log-verbose-console=1/1 lun-queue-depth=30/4 automap=1/3 fcp-bind-method=2/3 "
              "link-speed=0/5 nodev-tmo=20/1 enable-fc4-type=1/3 max-luns=255/3 topology=0/5 ");

    std::filesystem::remove(FRFC_CONF_FILE);
    ASSERT_EQ(GetDriverParamsGlobal(port, &count), 0u);
    EXPECT_NE(staged(count).find("nodev-tmo=30/1"), std::string::npos) << "the default";
}

TEST_F(DriverParamsTest, RequestsForTheRunningDriver)
{
    const sim::Port& port = this->port(0xE200);
    const struct {
        const char* request;
        uint32_t flags;
        RM_STATUS status;
        uint32_t value;
    } cases[] = {
        {"nodev-tmo=17", 0, 0, 17},
        {"NODEV-TMO=0x1e", 0, 0, 30},
        {"nodev-tmo=0X1E", 0, 0, 0},
        {"nodev-tmo=255", 0, 0, 255},
        {"nodev-tmo=256", 0, 156, 255},
        {"nodev-tmo=-1", 0, 156, 255},
        {"poll=4", 0, 156, 255},
        {"poll=0", 0, 0, 255},  // the default, below the range
        {"nodev-tmo=4294967297", 0, 21, 255},
        {"nodev-tmo=soon", 0, 21, 255},
        {"nodev-tmo=", 0, 21, 255},
        {"nodev-tmo", 0, 21, 255},
        {nullptr, 0, 21, 255},
        {"nodev_tmo=17", 0, 208, 255},
        {"nodev=17", 0, 208, 255},
        {"cr-count=2", 0, 208, 255},  // excluded on every board
        {"cr-count=2", SET_PARAM_GLOBAL, 208, 255},
        {"automap=0", 0, 157, 255},
        {"automap=0", SET_PARAM_GLOBAL, 157, 255},
        {"lun-queue-depth=16", 0, 157, 255},
        {"lun-queue-depth=16", SET_PARAM_GLOBAL, 157, 255},
        {"nodev-tmo=18", SET_PARAM_PERMANENT, 2, 255},  // the file has no entries for single ports
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.request ? row.request : "none");
        EXPECT_EQ(SetDriverParam(wwpnOf(port), row.request, row.flags), row.status);
        EXPECT_EQ(readCurrentValue(port, "nodev-tmo"), row.value);
    }
    EXPECT_EQ(readCurrentValue(this->port(0xE300), "nodev-tmo"), 30u);
    EXPECT_EQ(SetDriverParam(wwpnOf(port), "nodev-tmo=19", SET_PARAM_GLOBAL), 0u);
    EXPECT_EQ(readCurrentValue(this->port(0xE300), "nodev-tmo"), 19u);
}

// Only a file of drivers up to version 7 can lack the line that a change needs.
TEST_F(DriverParamsTest, WhatIsSetForGoodIsWhatTheDriverHoldsAfterAReload)
{
    enum Lines { NONE, OF_ALL = 1, OF_PORT = 2, BOTH };
    constexpr uint32_t PORT = SET_PARAM_PERMANENT, ALL = SET_PARAM_PERMANENT | SET_PARAM_GLOBAL;
    constexpr char OLD[] = "7.4.14", NEW[] = "12.8.351.47";
    const struct {
        const char* driver;
        int lines;
        uint32_t flags;
        RM_STATUS status;
    } cases[] = {{OLD, BOTH, ALL, 0},  {OLD, OF_ALL, ALL, 0},   {OLD, OF_PORT, ALL, 159}, {OLD, NONE, ALL, 159},
                 {OLD, BOTH, PORT, 0}, {OLD, OF_PORT, PORT, 0}, {OLD, OF_ALL, PORT, 159}, {OLD, NONE, PORT, 159},
                 {NEW, NONE, ALL, 0},  {NEW, NONE, PORT, 2}};

    const sim::Port &port = this->port(0xE200), &older = this->port(0xF100);
    const std::string instance = std::to_string(sim::driverInstanceOf(port)), backup = "/etc/frfc/frfc.conf.old";
    RM_DriverParam params[MAX_DRIVER_PARAMS];
    uint32_t count = 0;
    ASSERT_EQ(GetCfgParamUnix(port->board, {}, params, &count), 0u);
    for (const auto& row : cases) {
        setDriverVersion(row.driver);
        int changed = 0;
        for (const RM_DriverParam& param : std::span(params, count)) {
            if (param.flags & PARAM_EXCLUDED || (row.flags == ALL && readCurrentValue(older, param.name) == ~0u))
                continue;  // a change for all adapters is for those that all have
            SCOPED_TRACE(std::string(row.driver) + ' ' + param.name + ' ' + std::to_string(row.lines + 10 * row.flags));
            std::string name = param.name, lines = "int frfc_other = 1;\n";
            std::ranges::replace(name, '-', '_');
            if (row.lines & OF_ALL)
                lines += "int frfc_" + name + " = " + std::to_string(param.defaultValue) + ";\n";
            if (row.lines & OF_PORT)
                lines += "int frfc" + instance + '_' + name + " = -1;\n";
            createConfigFiles();
            write(FRFC_CONF_FILE, lines);
            std::filesystem::remove(backup);
            sim::reloadDriver();
            ASSERT_EQ(readCurrentValue(port, param.name), param.defaultValue);

            const uint32_t value = param.defaultValue < param.high ? param.defaultValue + 1 : param.low;
            const std::string request = param.name + ('=' + std::to_string(value));
            EXPECT_EQ(SetDriverParam(wwpnOf(port), request.c_str(), row.flags), row.status);
            sim::reloadDriver();
            EXPECT_EQ(readCurrentValue(port, param.name), row.status ? param.defaultValue : value);
            if (row.status) {
                EXPECT_EQ(contentOf(FRFC_CONF_FILE), lines);
                EXPECT_FALSE(std::filesystem::exists(backup));
            }
            ++changed;
        }
        EXPECT_GT(changed, 10);
    }
}

// ---- Queue depth: the driver takes it when it is loaded, the kernel for each disk at once

// The files of all disks behind a port.
static std::vector<std::string> queueDepthsOf(const sim::Port& port)
{
    std::vector<std::string> files;
    for (const std::string& disk : listDirectory("/sys/class/scsi_disk"))
        if (disk.starts_with(std::to_string(port->scsiHost) + ':'))
            files.push_back("/sys/class/scsi_disk/" + disk + "/device/queue_depth");
    return files;
}

TEST_F(DriverParamsTest, QueueDepthReachesTheDisksOfAllPorts)
{
    // No port's disk, but its host's number begins like that of one.
    const std::string other = "/sys/class/scsi_disk/20:0:0:0";
    std::filesystem::create_directories(other + "/device");
    write((other + "/device/queue_depth").c_str(), "30");

    ASSERT_EQ(SetDriverParam(wwpnOf(port(0xE200)), "lun-queue-depth=5", SET_PARAM_GLOBAL | SET_PARAM_PERMANENT), 0u);
    EXPECT_EQ(contentOf(other + "/device/queue_depth"), "30");
    std::filesystem::remove_all(other);
    int disks = 0;
    for (int i = 0; i < store().portCount(); ++i) {
        const sim::Port& port = store().port(i);
        for (const std::string& file : queueDepthsOf(port)) {
            char depth[24];
            EXPECT_EQ(readSysfsNode(file.c_str(), depth, sizeof depth), 0);
            EXPECT_STREQ(depth, port->board >= 0 ? "5" : "30") << file;
            ++disks;
        }
    }
    EXPECT_GT(disks, store().portCount());
    EXPECT_EQ(contentOf(MODPROBE_FILE), "# Dovove frfc options\noptions frfc frfc_lun_queue_depth=5\n");
}

TEST_F(DriverParamsTest, QueueDepthThatNoDiskTakesIsAFailure)
{
    const sim::Port& port = this->port(0xE200);
    const std::vector<std::string> files = queueDepthsOf(port);
    ASSERT_GT(files.size(), 1u);
    const auto rename = [](const std::string& from, const std::string& to) { std::filesystem::rename(from, to); };
    for (const std::string& file : files)
        rename(file, file + ".gone");
    EXPECT_EQ(SetLunQueueDepthUnixSysfs(-1, wwpnOf(port), 5), 163u);
    EXPECT_EQ(SetLunQueueDepthUnixSysfs(port->board, STRANGER, 5), 163u);
    rename(files[0] + ".gone", files[0]);
    EXPECT_EQ(SetLunQueueDepthUnixSysfs(-1, wwpnOf(port), 5), 0u);
    for (size_t i = 1; i < files.size(); ++i)
        rename(files[i] + ".gone", files[i]);
    EXPECT_EQ(SetLunQueueDepthUnixSysfs(-1, STRANGER, 5), 3u);
}

TEST_F(DriverParamsTest, PortsWithoutThemAreRefused)
{
    const sim::Port& port = this->port(0xE200);
    const HBA_NAME name = wwpnOf(port);
    const auto expectAll = [](HBA_NAME name, RM_STATUS status) {
        uint32_t count = 7;
        EXPECT_EQ(GetDriverParams(name, &count), status);
        EXPECT_EQ(GetDriverParamsGlobal(name, &count), status);
        EXPECT_EQ(SetDriverParam(name, "nodev-tmo=17", 0), status);
    };
    expectAll(STRANGER, 5);

    sim::injectFault({.board = port->board, .call = "GetCfgParam", .times = 0, .result = KDL_FAILED});
    expectAll(name, 164);
    uint32_t count = 7;
    EXPECT_EQ(GetDriverParams(name, &count), 164u);
    EXPECT_EQ(count, 0u);
    sim::removeAllFaults();

    sim::injectFault({.board = port->board, .call = "SetCfgParam", .times = 1, .result = KDL_FAILED});
    EXPECT_EQ(SetDriverParam(name, "nodev-tmo=17", 0), 163u);

    expectAll(wwpnOf(this->port(0xE300)), 0);  // and asks for the capabilities
    auto& hasParams = mainFeatureList().GetHbaPortObject(this->port(0xE300)->board)->m_Features[FEATURE_DRVPARAMS];
    hasParams = 0;
    expectAll(wwpnOf(this->port(0xE300)), 251);
    hasParams = 1;
}

// ---- Records

TEST(DriverParamRecords, TextsOfOtherHostsEndWithTheirFields)
{
    RM_DriverParam param{{}, 1, 2, 3, 0x01020304, 0x0005, 0x0100, {}};
    memset(param.name, 'n', sizeof param.name);
    memset(param.help, 'h', sizeof param.help);
    RM_DriverParam copy, swapped, back;
    EXPECT_EQ(CopyDriverParams(&copy, &param, 1), 1);
    EXPECT_EQ(copy.name, std::string(31, 'n'));
    EXPECT_EQ(copy.help, std::string(79, 'h'));

    strcpy(param.name, "short");  // what is behind its end stays behind
    CopyDriverParams(&copy, &param, 1);
    EXPECT_EQ(std::string(copy.name, sizeof copy.name), "short" + std::string(27, '\0'));

    EXPECT_EQ(SwapDriverParams(&swapped, &copy, 1), 1);
    EXPECT_EQ(swapped.low, 0x01000000u);
    EXPECT_EQ(swapped.current, 0x04030201u);
    EXPECT_EQ(swapped.flags, 0x0500);
    EXPECT_EQ(swapped.activation, 0x0001);
    SwapDriverParams(&back, &swapped, 1);
    EXPECT_EQ(memcmp(&back, &copy, sizeof back), 0);
}

TEST(DriverParamRecords, OfOlderDriversGetTheGeneralForm)
{
    std::string bytes = "sixteen-letters!";
    for (char number : {1, 2, 3, 4})
        bytes += number + std::string(3, '\0');
    bytes += std::string("\x05\0\x03\0Help", 8) + std::string(76, '\0');
    ASSERT_EQ(bytes.size(), 116u);
    RM_DriverParam params[2];
    ASSERT_EQ(ConvertDriverParamsToGeneralFormat(params, (bytes + bytes).data(), 2), 2);
    for (const RM_DriverParam& param : params) {
        EXPECT_STREQ(param.name, "sixteen-letters!");
        EXPECT_EQ(param.low * 1000 + param.high * 100 + param.defaultValue * 10 + param.current, 1234u);
        EXPECT_EQ(param.flags, 5);
        EXPECT_EQ(param.activation, 3);
        EXPECT_STREQ(param.help, "Help");
    }
}
