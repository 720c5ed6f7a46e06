// run: simhost
// run: threads
#include <filesystem>
#include <thread>
#include <vector>

#include "rmapi/adapters/boards/Sysfs.h"
#include "rmapi/adapters/inventory/Inventory.h"
#include "simulation/adapters/Driver.h"
#include "simulation/testing/DriverParamsTest.h"

static constexpr HBA_NAME UNKNOWN_PORT{{0x10, 0, 0, 0, 0, 0, 0, 9}};

// Formats the listed parameters: "name=value/activation " for each. The activation is a value of RM_ParamActivation.
static std::string formatListedParams(uint32_t count)
{
    std::string text;
    for (uint32_t i = 0; i < count; ++i) {
        const RM_DriverParam& param = gDriverParamsBuf1[i];
        text += param.name + ('=' + std::to_string(param.current)) + '/' + std::to_string(param.activation) + ' ';
    }
    return text;
}

TEST_F(DriverParamsTest, ListsTheCurrentValuesOfOnePort)
{
    const sim::Port& port = this->port(0xE200);
    ASSERT_EQ(SetDriverParam(wwpnOf(port), "nodev-tmo=17", 0), RM_STATUS_OK);

    // Another thread lists parameters at the same time. This must not change the list of this thread.
    uint32_t count = 0;
    ASSERT_EQ(GetDriverParams(wwpnOf(port), &count), RM_STATUS_OK);
    std::thread([&] {
        uint32_t others = 0;
        EXPECT_EQ(GetDriverParamsGlobal(wwpnOf(port), &others), RM_STATUS_OK);
    }).join();

    EXPECT_EQ(formatListedParams(count),
              "log-verbose=0/1 automap=1/3 fcp-bind-method=2/3 nodev-tmo=17/1 enable-auth=0/5 ras-fwlog-level=0/1 "
              "ras-fwlog-buffsize=0/4 topology=0/5 ");
    EXPECT_STREQ(gDriverParamsBuf1[3].help, "Seconds before a lost device fails its I/O");
}

TEST_F(DriverParamsTest, ListsTheGlobalValuesThatTheDriverWillRead)
{
    // Both configuration files contain options, comments and values that are not numbers.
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
    ASSERT_EQ(SetDriverParam(port, "nodev-tmo=17", 0), RM_STATUS_OK);

    // New drivers read their options from the file of modprobe.
    uint32_t count = 0;
    ASSERT_EQ(GetDriverParamsGlobal(port, &count), RM_STATUS_OK);
    EXPECT_EQ(formatListedParams(count),
              "log-verbose=64/1 log-verbose-console=1/1 lun-queue-depth=30/4 automap=1/3 fcp-bind-method=2/3 "
              "link-speed=0/5 nodev-tmo=46/1 enable-fc4-type=1/3 max-luns=255/3 topology=2/5 ");

    // Older drivers read their options from FRFC_CONF_FILE.
    setDriverVersion("7.4.14");
    ASSERT_EQ(GetDriverParamsGlobal(port, &count), RM_STATUS_OK);
    EXPECT_EQ(formatListedParams(count),
              "log-verbose=8/1 log-verbose-console=1/1 lun-queue-depth=30/4 automap=1/3 fcp-bind-method=2/3 "
              "link-speed=0/5 nodev-tmo=20/1 enable-fc4-type=1/3 max-luns=255/3 topology=0/5 ");

    // Without a file, the list contains the default values.
    std::filesystem::remove(FRFC_CONF_FILE);
    ASSERT_EQ(GetDriverParamsGlobal(port, &count), RM_STATUS_OK);
    EXPECT_NE(formatListedParams(count).find("nodev-tmo=30/1"), std::string::npos);
}

TEST_F(DriverParamsTest, ChangesTheRunningDriverOrReportsWhyNot)
{
    constexpr uint32_t ONE_PORT = 0;  // flags for a temporary change of one port
    const sim::Port& port = this->port(0xE200);
    const struct {
        const char* request;
        uint32_t flags;
        RM_STATUS status;
        uint32_t value;  // the value of "nodev-tmo" after the request
    } cases[] = {
        {"nodev-tmo=17", ONE_PORT, RM_STATUS_OK, 17},
        {"NODEV-TMO=0x1e", ONE_PORT, RM_STATUS_OK, 30},
        {"nodev-tmo=0X1E", ONE_PORT, RM_STATUS_OK, 0},
        {"nodev-tmo=255", ONE_PORT, RM_STATUS_OK, 255},
        {"nodev-tmo=256", ONE_PORT, RM_STATUS_ERROR_PARAM_RANGE, 255},
        {"nodev-tmo=-1", ONE_PORT, RM_STATUS_ERROR_PARAM_RANGE, 255},
        {"poll=4", ONE_PORT, RM_STATUS_ERROR_PARAM_RANGE, 255},
        {"poll=0", ONE_PORT, RM_STATUS_OK, 255},  // 0 is the default, although it is outside the limits
        {"nodev-tmo=4294967297", ONE_PORT, RM_STATUS_ERROR_PARAM_VALUE, 255},
        {"nodev-tmo=soon", ONE_PORT, RM_STATUS_ERROR_PARAM_VALUE, 255},
        {"nodev-tmo=", ONE_PORT, RM_STATUS_ERROR_PARAM_VALUE, 255},
        {"nodev-tmo", ONE_PORT, RM_STATUS_ERROR_PARAM_VALUE, 255},
        {nullptr, ONE_PORT, RM_STATUS_ERROR_PARAM_VALUE, 255},
        {"nodev_tmo=17", ONE_PORT, RM_STATUS_ERROR_PARAM_NAME, 255},
        {"nodev=17", ONE_PORT, RM_STATUS_ERROR_PARAM_NAME, 255},
        {"cr-count=2", ONE_PORT, RM_STATUS_ERROR_PARAM_NAME, 255},  // no board has this parameter
        {"cr-count=2", SET_PARAM_GLOBAL, RM_STATUS_ERROR_PARAM_NAME, 255},
        {"automap=0", ONE_PORT, RM_STATUS_ERROR_PARAM_NOT_DYNAMIC, 255},
        {"automap=0", SET_PARAM_GLOBAL, RM_STATUS_ERROR_PARAM_NOT_DYNAMIC, 255},
        {"lun-queue-depth=16", ONE_PORT, RM_STATUS_ERROR_PARAM_NOT_DYNAMIC, 255},
        {"lun-queue-depth=16", SET_PARAM_GLOBAL, RM_STATUS_ERROR_PARAM_NOT_DYNAMIC, 255},
        // The configuration file of this driver cannot contain values for single ports.
        {"nodev-tmo=18", SET_PARAM_PERMANENT, RM_STATUS_ERROR_NOT_SUPPORTED, 255},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.request ? row.request : "null");
        EXPECT_EQ(SetDriverParam(wwpnOf(port), row.request, row.flags), row.status);
        EXPECT_EQ(readCurrentValue(port, "nodev-tmo"), row.value);
    }

    // Another port has kept its value, until a request changes all ports.
    EXPECT_EQ(readCurrentValue(this->port(0xE300), "nodev-tmo"), 30u);
    EXPECT_EQ(SetDriverParam(wwpnOf(port), "nodev-tmo=19", SET_PARAM_GLOBAL), RM_STATUS_OK);
    EXPECT_EQ(readCurrentValue(this->port(0xE300), "nodev-tmo"), 19u);
}

// Changes each parameter permanently, and then loads the driver again. Drivers up to version 7 have a file that must
// already contain a line for the option. Without this line, the change fails.
TEST_F(DriverParamsTest, PermanentChangesRemainWhenTheDriverIsLoadedAgain)
{
    enum Lines { NONE, FOR_ALL = 1, FOR_PORT = 2, BOTH };
    constexpr uint32_t PORT = SET_PARAM_PERMANENT, ALL = SET_PARAM_PERMANENT | SET_PARAM_GLOBAL;
    constexpr char OLD[] = "7.4.14", NEW[] = "12.8.351.47";
    constexpr RM_STATUS OK = RM_STATUS_OK, NO_LINE = RM_STATUS_ERROR_PARAM_FILE_WRITE;
    const struct {
        const char* driverVersion;
        int lines;  // the lines that the file contains before the change
        uint32_t flags;
        RM_STATUS status;
    } cases[] = {
        {OLD, BOTH, ALL, OK},
        {OLD, FOR_ALL, ALL, OK},
        {OLD, FOR_PORT, ALL, NO_LINE},
        {OLD, NONE, ALL, NO_LINE},
        {OLD, BOTH, PORT, OK},
        {OLD, FOR_PORT, PORT, OK},
        {OLD, FOR_ALL, PORT, NO_LINE},
        {OLD, NONE, PORT, NO_LINE},
        {NEW, NONE, ALL, OK},  // the file is created if necessary
        {NEW, NONE, PORT, RM_STATUS_ERROR_NOT_SUPPORTED},
    };

    const sim::Port &port = this->port(0xE200), &older = this->port(0xF100);
    const std::string instance = std::to_string(sim::driverInstanceOf(port)), backup = "/etc/frfc/frfc.conf.old";
    RM_DriverParam params[MAX_DRIVER_PARAMS];
    uint32_t count = 0;
    ASSERT_EQ(GetCfgParamUnix(port->board, {}, params, &count), RM_STATUS_OK);
    for (const auto& row : cases) {
        setDriverVersion(row.driverVersion);
        int testedParams = 0;
        for (const RM_DriverParam& param : std::span(params, count)) {
            if (param.flags & PARAM_EXCLUDED || (row.flags == ALL && readCurrentValue(older, param.name) == ~0u))
                continue;  // only parameters that all adapters have can be changed for all ports
            SCOPED_TRACE(std::string(row.driverVersion) + ' ' + param.name + ' ' +
                         std::to_string(row.lines + 10 * row.flags));

            // The driver runs with its default values, and the file contains some lines.
            std::string name = param.name, lines = "int frfc_other = 1;\n";
            std::ranges::replace(name, '-', '_');
            if (row.lines & FOR_ALL)
                lines += "int frfc_" + name + " = " + std::to_string(param.defaultValue) + ";\n";
            if (row.lines & FOR_PORT)
                lines += "int frfc" + instance + '_' + name + " = -1;\n";
            createConfigFiles();
            write(FRFC_CONF_FILE, lines);
            std::filesystem::remove(backup);
            sim::reloadDriver();
            ASSERT_EQ(readCurrentValue(port, param.name), param.defaultValue);

            // Change the parameter, and load the driver again.
            const uint32_t value = param.defaultValue < param.high ? param.defaultValue + 1 : param.low;
            const std::string request = param.name + ('=' + std::to_string(value));
            EXPECT_EQ(SetDriverParam(wwpnOf(port), request.c_str(), row.flags), row.status);
            sim::reloadDriver();
            EXPECT_EQ(readCurrentValue(port, param.name), row.status ? param.defaultValue : value);
            if (row.status) {
                EXPECT_EQ(contentOf(FRFC_CONF_FILE), lines);
                EXPECT_FALSE(std::filesystem::exists(backup));
            }
            ++testedParams;
        }
        EXPECT_GT(testedParams, 10);
    }
}

// ---- Queue depth. The driver reads this parameter only when it is loaded, but the kernel can change it for each disk.

// Returns the paths of the files in /sys that contain the queue depths of a port's disks.
static std::vector<std::string> listQueueDepthFiles(const sim::Port& port)
{
    std::vector<std::string> files;
    for (const std::string& disk : listDirectory("/sys/class/scsi_disk"))
        if (disk.starts_with(std::to_string(port->scsiHost) + ':'))
            files.push_back("/sys/class/scsi_disk/" + disk + "/device/queue_depth");
    return files;
}

TEST_F(DriverParamsTest, QueueDepthIsSetForTheDisksOfAllPorts)
{
    // This disk belongs to another SCSI host, whose number begins with the same digit as the number of a port's host.
    const std::string other = "/sys/class/scsi_disk/20:0:0:0";
    std::filesystem::create_directories(other + "/device");
    write((other + "/device/queue_depth").c_str(), "30");

    ASSERT_EQ(SetDriverParam(wwpnOf(port(0xE200)), "lun-queue-depth=5", SET_PARAM_GLOBAL | SET_PARAM_PERMANENT),
              RM_STATUS_OK);

    // The disks of our ports have the new value. The other disk, and disks of ports without a board, keep the old
    // value.
    EXPECT_EQ(contentOf(other + "/device/queue_depth"), "30");
    std::filesystem::remove_all(other);
    int disks = 0;
    for (int i = 0; i < store().portCount(); ++i) {
        const sim::Port& port = store().port(i);
        for (const std::string& file : listQueueDepthFiles(port)) {
            char depth[24];
            EXPECT_EQ(readSysfsNode(file.c_str(), depth, sizeof depth), 0);
            EXPECT_STREQ(depth, port->board >= 0 ? "5" : "30") << file;
            ++disks;
        }
    }
    EXPECT_GT(disks, store().portCount());
    EXPECT_EQ(contentOf(MODPROBE_FILE), "# Dovove frfc options\noptions frfc frfc_lun_queue_depth=5\n");
}

TEST_F(DriverParamsTest, SettingTheQueueDepthFailsOnlyIfItFailsForAllDisks)
{
    const sim::Port& port = this->port(0xE200);
    const std::vector<std::string> files = listQueueDepthFiles(port);
    ASSERT_GT(files.size(), 1u);
    const auto rename = [](const std::string& from, const std::string& to) { std::filesystem::rename(from, to); };

    // No disk can be changed. If a board is given, the name of the port has no effect.
    for (const std::string& file : files)
        rename(file, file + ".gone");
    EXPECT_EQ(SetLunQueueDepthUnixSysfs(BOARD_OF_PORT, wwpnOf(port), 5), RM_STATUS_ERROR_PARAM_IOCTL_SET);
    EXPECT_EQ(SetLunQueueDepthUnixSysfs(port->board, UNKNOWN_PORT, 5), RM_STATUS_ERROR_PARAM_IOCTL_SET);

    // One disk can be changed.
    rename(files[0] + ".gone", files[0]);
    EXPECT_EQ(SetLunQueueDepthUnixSysfs(BOARD_OF_PORT, wwpnOf(port), 5), RM_STATUS_OK);
    for (size_t i = 1; i < files.size(); ++i)
        rename(files[i] + ".gone", files[i]);

    // There is no such port.
    EXPECT_EQ(SetLunQueueDepthUnixSysfs(BOARD_OF_PORT, UNKNOWN_PORT, 5), RM_STATUS_ERROR_INVALID_HANDLE);
}

TEST_F(DriverParamsTest, ReportsWhyAPortHasNoParameters)
{
    const sim::Port& port = this->port(0xE200);
    const HBA_NAME name = wwpnOf(port);
    // Checks that all functions return this status for a port.
    const auto expectStatus = [](HBA_NAME name, RM_STATUS status) {
        uint32_t count = 7;
        EXPECT_EQ(GetDriverParams(name, &count), status);
        EXPECT_EQ(GetDriverParamsGlobal(name, &count), status);
        EXPECT_EQ(SetDriverParam(name, "nodev-tmo=17", 0), status);
    };

    // There is no such port.
    expectStatus(UNKNOWN_PORT, RM_STATUS_ERROR_WWN_FORMAT);

    // The driver does not list its parameters.
    sim::injectFault({.board = port->board, .call = "GetCfgParam", .times = 0, .result = KDL_FAILED});
    expectStatus(name, RM_STATUS_ERROR_PARAM_IOCTL_GET);
    uint32_t count = 7;
    EXPECT_EQ(GetDriverParams(name, &count), RM_STATUS_ERROR_PARAM_IOCTL_GET);
    EXPECT_EQ(count, 0u);
    sim::removeAllFaults();

    // The driver rejects a change.
    sim::injectFault({.board = port->board, .call = "SetCfgParam", .times = 1, .result = KDL_FAILED});
    EXPECT_EQ(SetDriverParam(name, "nodev-tmo=17", 0), RM_STATUS_ERROR_PARAM_IOCTL_SET);

    // The port does not have this feature. The first call reads the features of the port, which the test then changes.
    expectStatus(wwpnOf(this->port(0xE300)), RM_STATUS_OK);
    auto& hasParams = getInventory().GetHbaPortObject(this->port(0xE300)->board)->m_Features[FEATURE_DRVPARAMS];
    hasParams = 0;
    expectStatus(wwpnOf(this->port(0xE300)), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    hasParams = 1;
}

// ---- Records

TEST(DriverParamRecords, CopiesHaveTerminatedTexts)
{
    // A remote host can send texts that fill their fields, without a null character.
    RM_DriverParam param{
        .low = 1, .high = 2, .defaultValue = 3, .current = 0x01020304, .flags = 0x0005, .activation = 0x0100};
    memset(param.name, 'n', sizeof param.name);
    memset(param.help, 'h', sizeof param.help);
    RM_DriverParam copy, swapped, back;
    EXPECT_EQ(CopyDriverParams(&copy, &param, 1), 1);
    EXPECT_EQ(copy.name, std::string(31, 'n'));
    EXPECT_EQ(copy.help, std::string(79, 'h'));

    // The rest of the field is not copied.
    strcpy(param.name, "short");
    CopyDriverParams(&copy, &param, 1);
    EXPECT_EQ(std::string(copy.name, sizeof copy.name), "short" + std::string(27, '\0'));

    // Swapping the byte order twice restores the record.
    EXPECT_EQ(SwapDriverParams(&swapped, &copy, 1), 1);
    EXPECT_EQ(swapped.low, 0x01000000u);
    EXPECT_EQ(swapped.current, 0x04030201u);
    EXPECT_EQ(swapped.flags, 0x0500);
    EXPECT_EQ(swapped.activation, 0x0001);
    SwapDriverParams(&back, &swapped, 1);
    EXPECT_EQ(memcmp(&back, &copy, sizeof back), 0);
}

TEST(DriverParamRecords, RecordsOfOlderDriversAreConverted)
{
    // Two records of 116 bytes. The name fills its field.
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
