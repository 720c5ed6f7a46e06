// CTest runs this file on a simulated host.
// ./test.sh tsan also runs this file, to find data races.
#include <filesystem>
#include <map>
#include <thread>
#include <vector>

#include "rmapi/adapters/boards/Sysfs.h"
#include "rmapi/adapters/inventory/Inventory.h"
#include "simulation/adapters/Driver.h"
#include "simulation/adapters/VirtualPorts.h"
#include "simulation/testing/DriverParamsTest.h"

static constexpr HBA_NAME UNKNOWN_PORT{{0x10, 0, 0, 0, 0, 0, 0, 9}};

// The flags of SetDriverParam() for a temporary change: it applies to one port, until the driver is loaded again.
static constexpr uint32_t TEMPORARILY = 0;

static constexpr uint32_t NO_SUCH_PARAM = ~0u;  // is returned by readCurrentValue()

// Formats the listed parameters, for example "nodev-tmo=30 at once", with one parameter in each line. The text after
// the value says when a change of this parameter takes effect.
static std::string formatListedParams(uint32_t count)
{
    const std::map<int, std::string> activations = {{PARAM_AT_ONCE, "at once"},
                                                    {PARAM_AFTER_REBOOT, "after reboot"},
                                                    {PARAM_AFTER_RELOAD, "after reload"},
                                                    {PARAM_AFTER_RESET, "after reset"}};
    std::string text;
    for (uint32_t i = 0; i < count; ++i) {
        const RM_DriverParam& param = gDriverParamsBuf1[i];
        text += param.name + ('=' + std::to_string(param.current)) + ' ' + activations.at(param.activation) + '\n';
    }
    return text;
}

TEST_F(DriverParamsTest, ListsTheCurrentValuesOfOnePort)
{
    const sim::Port& port = this->port(DIREZOV_G5);
    ASSERT_EQ(SetDriverParam(wwpnOf(port), "nodev-tmo=17", TEMPORARILY), RM_STATUS_OK);

    // GetDriverParams() writes the list to gDriverParamsBuf1. Each thread has its own buffer. So the list remains
    // unchanged when another thread lists other parameters.
    uint32_t count = 0;
    ASSERT_EQ(GetDriverParams(wwpnOf(port), &count), RM_STATUS_OK);
    std::thread([&] {
        uint32_t others = 0;
        EXPECT_EQ(GetDriverParamsGlobal(wwpnOf(port), &others), RM_STATUS_OK);
    }).join();

    // Each line contains the value of a parameter, and says when a change of this parameter takes effect.
    EXPECT_EQ(formatListedParams(count),
              "log-verbose=0 at once\n"
              "automap=1 after reboot\n"
              "fcp-bind-method=2 after reboot\n"
              "nodev-tmo=17 at once\n"
              "enable-auth=0 after reset\n"
              "ras-fwlog-level=0 at once\n"
              "ras-fwlog-buffsize=0 after reload\n"
              "topology=0 after reset\n");
    constexpr int NODEV_TMO = 3;  // the index of this parameter in the list
    EXPECT_STREQ(gDriverParamsBuf1[NODEV_TMO].help, "Seconds before a lost device fails its I/O");
}

TEST_F(DriverParamsTest, ListsTheGlobalValuesThatTheDriverWillRead)
{
    // The last value of an option counts. Comments, options of a single port ("frfc0") and values that are not numbers
    // are ignored.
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
    // The running driver has another value of "nodev-tmo", which the global list must not contain.
    const HBA_NAME port = wwpnOf(this->port(PELLIX));
    ASSERT_EQ(SetDriverParam(port, "nodev-tmo=17", TEMPORARILY), RM_STATUS_OK);

    // New drivers read their options from the file of modprobe. Here it contains log-verbose, log-verbose-console,
    // nodev-tmo and topology. All other parameters have their default values. The text after a value, such as "at
    // once", says when a change takes effect.
    uint32_t count = 0;
    ASSERT_EQ(GetDriverParamsGlobal(port, &count), RM_STATUS_OK);
    EXPECT_EQ(formatListedParams(count),
              "log-verbose=64 at once\n"
              "log-verbose-console=1 at once\n"
              "lun-queue-depth=30 after reload\n"
              "automap=1 after reboot\n"
              "fcp-bind-method=2 after reboot\n"
              "link-speed=0 after reset\n"
              "nodev-tmo=46 at once\n"
              "enable-fc4-type=1 after reboot\n"
              "max-luns=255 after reboot\n"
              "topology=2 after reset\n");

    // Older drivers read their options from FRFC_CONF_FILE, which does not contain the topology.
    setDriverVersion("7.4.14");
    ASSERT_EQ(GetDriverParamsGlobal(port, &count), RM_STATUS_OK);
    EXPECT_EQ(formatListedParams(count),
              "log-verbose=8 at once\n"
              "log-verbose-console=1 at once\n"
              "lun-queue-depth=30 after reload\n"
              "automap=1 after reboot\n"
              "fcp-bind-method=2 after reboot\n"
              "link-speed=0 after reset\n"
              "nodev-tmo=20 at once\n"
              "enable-fc4-type=1 after reboot\n"
              "max-luns=255 after reboot\n"
              "topology=0 after reset\n");

    // Without a file, the list contains the default values.
    std::filesystem::remove(FRFC_CONF_FILE);
    ASSERT_EQ(GetDriverParamsGlobal(port, &count), RM_STATUS_OK);
    EXPECT_NE(formatListedParams(count).find("nodev-tmo=30 at once"), std::string::npos);

    // A link that leads nowhere is a missing file, too.
    std::filesystem::remove(MODPROBE_FILE);
    std::filesystem::create_symlink("missing.conf", MODPROBE_FILE);
    EXPECT_EQ(GetDriverParamsGlobalLinuxV2(port, &count), RM_STATUS_OK);

    // If a file exists but cannot be read, the values are unknown. Here, directories replace the files.
    for (const char* file : {FRFC_CONF_FILE, MODPROBE_FILE}) {
        std::filesystem::remove(file);
        std::filesystem::create_directory(file);
    }
    EXPECT_EQ(GetDriverParamsGlobalLinuxV1(port, &count), RM_STATUS_ERROR_PARAM_FILE_OPEN);
    EXPECT_EQ(GetDriverParamsGlobalLinuxV2(port, &count), RM_STATUS_ERROR_PARAM_FILE_OPEN);
    std::filesystem::remove(MODPROBE_FILE);
}

TEST_F(DriverParamsTest, ChangesTheRunningDriverOrReportsWhyNot)
{
    const sim::Port& port = this->port(DIREZOV_G5);

    // Each of these requests changes the parameter "nodev-tmo".
    const struct {
        const char* request;
        uint32_t expectedValue;
    } validRequests[] = {
        {"nodev-tmo=17", 17},
        {"NODEV-TMO=0x1e", 30},
        {"nodev-tmo=0X1F", 31},
        {"nodev-tmo=255", 255},
    };
    for (const auto& row : validRequests) {
        EXPECT_EQ(SetDriverParam(wwpnOf(port), row.request, TEMPORARILY), RM_STATUS_OK) << row.request;
        EXPECT_EQ(readCurrentValue(port, "nodev-tmo"), row.expectedValue) << row.request;
    }

    // The parameter "poll" must be from 1 to 3, but its default value 0 is also accepted.
    EXPECT_EQ(SetDriverParam(wwpnOf(port), "poll=4", TEMPORARILY), RM_STATUS_ERROR_PARAM_RANGE);
    EXPECT_EQ(SetDriverParam(wwpnOf(port), "poll=0", TEMPORARILY), RM_STATUS_OK);

    // These requests fail, and "nodev-tmo" keeps the value 255 of the last valid request.
    const struct {
        const char* request;
        uint32_t flags;
        RM_STATUS expectedStatus;
    } invalidRequests[] = {
        {"nodev-tmo=256", TEMPORARILY, RM_STATUS_ERROR_PARAM_RANGE},
        {"nodev-tmo=-1", TEMPORARILY, RM_STATUS_ERROR_PARAM_RANGE},
        {"nodev-tmo=4294967297", TEMPORARILY, RM_STATUS_ERROR_PARAM_VALUE},  // does not fit into 32 bits
        {"nodev-tmo=soon", TEMPORARILY, RM_STATUS_ERROR_PARAM_VALUE},
        {"nodev-tmo=", TEMPORARILY, RM_STATUS_ERROR_PARAM_VALUE},
        {"nodev-tmo", TEMPORARILY, RM_STATUS_ERROR_PARAM_VALUE},
        {nullptr, TEMPORARILY, RM_STATUS_ERROR_PARAM_VALUE},
        {"nodev_tmo=17", TEMPORARILY, RM_STATUS_ERROR_PARAM_NAME},
        {"nodev=17", TEMPORARILY, RM_STATUS_ERROR_PARAM_NAME},
        // No port has this parameter.
        {"cr-count=2", TEMPORARILY, RM_STATUS_ERROR_PARAM_NAME},
        {"cr-count=2", SET_PARAM_GLOBAL, RM_STATUS_ERROR_PARAM_NAME},
        // The running driver cannot change these parameters.
        {"automap=0", TEMPORARILY, RM_STATUS_ERROR_PARAM_NOT_DYNAMIC},
        {"automap=0", SET_PARAM_GLOBAL, RM_STATUS_ERROR_PARAM_NOT_DYNAMIC},
        {"lun-queue-depth=16", TEMPORARILY, RM_STATUS_ERROR_PARAM_NOT_DYNAMIC},
        {"lun-queue-depth=16", SET_PARAM_GLOBAL, RM_STATUS_ERROR_PARAM_NOT_DYNAMIC},
        // The configuration file of this driver cannot contain values for single ports.
        {"nodev-tmo=18", SET_PARAM_PERMANENT, RM_STATUS_ERROR_NOT_SUPPORTED},
    };
    for (const auto& row : invalidRequests) {
        SCOPED_TRACE(testing::Message() << (row.request ? row.request : "null") << ", flags " << row.flags);
        EXPECT_EQ(SetDriverParam(wwpnOf(port), row.request, row.flags), row.expectedStatus);
        EXPECT_EQ(readCurrentValue(port, "nodev-tmo"), 255u);
    }

    // Another port still has its old value. A request with SET_PARAM_GLOBAL changes all ports.
    EXPECT_EQ(readCurrentValue(this->port(DIREZOV_G6), "nodev-tmo"), 30u);
    EXPECT_EQ(SetDriverParam(wwpnOf(port), "nodev-tmo=19", SET_PARAM_GLOBAL), RM_STATUS_OK);
    EXPECT_EQ(readCurrentValue(this->port(DIREZOV_G6), "nodev-tmo"), 19u);

    // Older adapters do not have this parameter. The request changes it for all ports that have it.
    const HBA_NAME portWithoutParam = wwpnOf(this->port(PELLIX));
    EXPECT_EQ(readCurrentValue(this->port(PELLIX), "ras-fwlog-level"), NO_SUCH_PARAM);
    EXPECT_EQ(SetDriverParam(wwpnOf(port), "ras-fwlog-level=2", SET_PARAM_GLOBAL), RM_STATUS_OK);
    EXPECT_EQ(readCurrentValue(port, "ras-fwlog-level"), 2u);
    EXPECT_EQ(readCurrentValue(this->port(DIREZOV_G6), "ras-fwlog-level"), 2u);
    // If the caller chooses a port without this parameter, the request fails, and changes no port.
    EXPECT_EQ(SetDriverParam(portWithoutParam, "ras-fwlog-level=3", SET_PARAM_GLOBAL), RM_STATUS_ERROR_PARAM_NAME);
    EXPECT_EQ(readCurrentValue(port, "ras-fwlog-level"), 2u);
}

// Returns the line of FRFC_CONF_FILE that sets a parameter. `driver` is "frfc" for all ports, or for example "frfc1"
// for a single port. Names in this file contain '_' in place of '-'.
static std::string formatConfLine(const std::string& driver, std::string param, const std::string& value)
{
    std::ranges::replace(param, '-', '_');
    return "int " + driver + '_' + param + " = " + value + ";\n";
}

// Returns the content of FRFC_CONF_FILE before a change: another option, and the requested lines for the parameter.
static std::string formatConfFile(const RM_DriverParam& param, const std::string& driverInstance, bool hasGlobalLine,
                                  bool hasLineOfPort)
{
    constexpr char SAME_AS_ALL_PORTS[] = "-1";
    std::string lines = formatConfLine("frfc", "other", "1");
    if (hasGlobalLine)
        lines += formatConfLine("frfc", param.name, std::to_string(param.defaultValue));
    if (hasLineOfPort)
        lines += formatConfLine("frfc" + driverInstance, param.name, SAME_AS_ALL_PORTS);
    return lines;
}

// Returns a valid value of the parameter that differs from its default value.
static uint32_t chooseNewValue(const RM_DriverParam& param)
{
    return param.defaultValue < param.high ? param.defaultValue + 1 : param.low;
}

// Changes each parameter permanently, and then loads the driver again. In FRFC_CONF_FILE (for drivers up to version 7),
// the library can only change existing lines. To MODPROBE_FILE (for later drivers), it can also add options.
TEST_F(DriverParamsTest, PermanentChangesRemainWhenTheDriverIsLoadedAgain)
{
    constexpr uint32_t ONE_PORT = SET_PARAM_PERMANENT, ALL_PORTS = SET_PARAM_PERMANENT | SET_PARAM_GLOBAL;
    constexpr char OLD[] = "7.4.14", NEW[] = "12.8.351.47";
    constexpr RM_STATUS NO_LINE = RM_STATUS_ERROR_PARAM_FILE_WRITE;
    const struct {
        const char* title;
        const char* driverVersion;
        // Which lines FRFC_CONF_FILE contains before the change: a line for all ports, and a line for the changed port
        bool hasGlobalLine = false, hasLineOfPort = false;
        uint32_t flags;
        RM_STATUS expectedStatus;
    } cases[] = {
        {"old driver, change for all ports, both lines", OLD, true, true, ALL_PORTS, RM_STATUS_OK},
        {"old driver, change for all ports, global line", OLD, true, false, ALL_PORTS, RM_STATUS_OK},
        {"old driver, change for all ports, line of the port", OLD, false, true, ALL_PORTS, NO_LINE},
        {"old driver, change for all ports, no line", OLD, false, false, ALL_PORTS, NO_LINE},
        {"old driver, change for one port, both lines", OLD, true, true, ONE_PORT, RM_STATUS_OK},
        {"old driver, change for one port, line of the port", OLD, false, true, ONE_PORT, RM_STATUS_OK},
        {"old driver, change for one port, global line", OLD, true, false, ONE_PORT, NO_LINE},
        {"old driver, change for one port, no line", OLD, false, false, ONE_PORT, NO_LINE},
        {"new driver, change for all ports", NEW, false, false, ALL_PORTS, RM_STATUS_OK},
        {"new driver, change for one port", NEW, false, false, ONE_PORT, RM_STATUS_ERROR_NOT_SUPPORTED},
    };

    // Run each row of the table with each parameter that the driver lists for this port.
    constexpr char BACKUP[] = "/etc/frfc/frfc.conf.old";
    const sim::Port& port = this->port(DIREZOV_G5);
    const std::string driverInstance = std::to_string(sim::getDriverInstance(port));
    RM_DriverParam params[MAX_DRIVER_PARAMS];
    uint32_t count = 0;
    constexpr HBA_NAME UNUSED_NAME = {};  // the board already identifies the port
    ASSERT_EQ(GetCfgParamUnix(port->board, UNUSED_NAME, params, &count), RM_STATUS_OK);
    for (const auto& row : cases) {
        SCOPED_TRACE(row.title);
        setDriverVersion(row.driverVersion);
        int testedParams = 0;
        for (const RM_DriverParam& param : std::span(params, count)) {
            SCOPED_TRACE(param.name);
            const bool isMissing = param.flags & PARAM_EXCLUDED;  // listed, but the adapter does not have it
            if (isMissing)
                continue;

            // Load the driver with the default value of the parameter. Only an old driver reads FRFC_CONF_FILE; a new
            // driver reads MODPROBE_FILE, which is empty.
            const std::string lines = formatConfFile(param, driverInstance, row.hasGlobalLine, row.hasLineOfPort);
            createConfigFiles();
            write(FRFC_CONF_FILE, lines);
            std::filesystem::remove(BACKUP);
            sim::reloadDriver();
            ASSERT_EQ(readCurrentValue(port, param.name), param.defaultValue);

            // Change the parameter, and load the driver again.
            const uint32_t newValue = chooseNewValue(param);
            const std::string request = param.name + ('=' + std::to_string(newValue));
            EXPECT_EQ(SetDriverParam(wwpnOf(port), request.c_str(), row.flags), row.expectedStatus);
            sim::reloadDriver();
            if (row.expectedStatus == RM_STATUS_OK) {
                EXPECT_EQ(readCurrentValue(port, param.name), newValue);
            } else {
                EXPECT_EQ(readCurrentValue(port, param.name), param.defaultValue);
                EXPECT_EQ(readFileContent(FRFC_CONF_FILE), lines);
                EXPECT_FALSE(std::filesystem::exists(BACKUP)) << "a refused change must not write anything";
            }
            ++testedParams;
        }
        EXPECT_GT(testedParams, 10) << "nearly all parameters must be tested";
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
    // This disk belongs to the foreign SCSI host 20. The library must not confuse this host with our SCSI host 2.
    const std::string foreignDisk = "/sys/class/scsi_disk/20:0:0:0", foreignDepth = foreignDisk + "/device/queue_depth";
    std::filesystem::create_directories(foreignDisk + "/device");
    write(foreignDepth.c_str(), "30");

    // A virtual port of another port has the same WWPN as this port. Its SCSI host must not be used instead.
    sim::VirtualPort virtualPort{};
    std::ranges::copy(port(DIREZOV_G5)->wwpn, virtualPort.wwpn);
    {
        const std::lock_guard lock(port(DIREZOV_G6));
        ASSERT_TRUE(sim::addVirtualPort(port(DIREZOV_G6), virtualPort));
    }

    ASSERT_EQ(SetDriverParam(wwpnOf(port(DIREZOV_G5)), "lun-queue-depth=5", SET_PARAM_GLOBAL | SET_PARAM_PERMANENT),
              RM_STATUS_OK);

    // The foreign disk keeps its value.
    EXPECT_EQ(readFileContent(foreignDepth), "30");
    std::filesystem::remove_all(foreignDisk);

    // The disks of our ports have the new value, except for a port that the driver library does not list.
    int disks = 0;
    for (int i = 0; i < simulatedAdapters().portCount(); ++i) {
        const sim::Port& port = simulatedAdapters().port(i);
        for (const std::string& file : listQueueDepthFiles(port)) {
            char depth[24];
            EXPECT_EQ(readSysfsNode(file.c_str(), depth, sizeof depth), 0);
            const bool isListed = port->board >= 0;
            EXPECT_STREQ(depth, isListed ? "5" : "30") << file;
            ++disks;
        }
    }
    EXPECT_GT(disks, simulatedAdapters().portCount()) << "each port must have a disk";

    // The driver will also use the new value when it is loaded again.
    EXPECT_EQ(readFileContent(MODPROBE_FILE), "# Dovove frfc options\noptions frfc frfc_lun_queue_depth=5\n");
}

TEST_F(DriverParamsTest, SettingTheQueueDepthFailsOnlyIfItFailsForAllDisks)
{
    const sim::Port& port = this->port(DIREZOV_G5);
    const std::vector<std::string> files = listQueueDepthFiles(port);
    ASSERT_GT(files.size(), 1u);
    const auto rename = [](const std::string& from, const std::string& to) { std::filesystem::rename(from, to); };

    // No disk can be changed, because all files have other names. The second call identifies the port by its board, and
    // ignores the port's name.
    for (const std::string& file : files)
        rename(file, file + ".gone");
    EXPECT_EQ(SetLunQueueDepthUnixSysfs(BOARD_OF_PORT, wwpnOf(port), 5), RM_STATUS_ERROR_PARAM_IOCTL_SET);
    EXPECT_EQ(SetLunQueueDepthUnixSysfs(port->board, UNKNOWN_PORT, 5), RM_STATUS_ERROR_PARAM_IOCTL_SET);

    // One disk can be changed.
    rename(files[0] + ".gone", files[0]);
    EXPECT_EQ(SetLunQueueDepthUnixSysfs(BOARD_OF_PORT, wwpnOf(port), 5), RM_STATUS_OK);
    for (size_t i = 1; i < files.size(); ++i)
        rename(files[i] + ".gone", files[i]);

    // A port that does not exist is reported.
    EXPECT_EQ(SetLunQueueDepthUnixSysfs(BOARD_OF_PORT, UNKNOWN_PORT, 5), RM_STATUS_ERROR_INVALID_HANDLE);
}

TEST_F(DriverParamsTest, ReportsWhyAPortHasNoParameters)
{
    const sim::Port& port = this->port(DIREZOV_G5);
    const HBA_NAME name = wwpnOf(port);
    // Checks that all functions return this status for a port.
    const auto expectStatus = [](HBA_NAME name, RM_STATUS status) {
        uint32_t count = 0;
        EXPECT_EQ(GetDriverParams(name, &count), status);
        EXPECT_EQ(GetDriverParamsGlobal(name, &count), status);
        EXPECT_EQ(SetDriverParam(name, "nodev-tmo=17", TEMPORARILY), status);
    };

    expectStatus(UNKNOWN_PORT, RM_STATUS_ERROR_WWN_FORMAT);

    // The driver does not list its parameters. GetDriverParams() also sets the count to 0.
    sim::injectFault({.board = port->board, .call = "GetCfgParam", .times = sim::ALL_CALLS, .result = KDL_FAILED});
    expectStatus(name, RM_STATUS_ERROR_PARAM_IOCTL_GET);
    uint32_t count = 7;  // any number except for 0
    EXPECT_EQ(GetDriverParams(name, &count), RM_STATUS_ERROR_PARAM_IOCTL_GET);
    EXPECT_EQ(count, 0u);
    sim::removeAllFaults();

    // The driver rejects a change.
    sim::injectFault({.board = port->board, .call = "SetCfgParam", .times = 1, .result = KDL_FAILED});
    EXPECT_EQ(SetDriverParam(name, "nodev-tmo=17", TEMPORARILY), RM_STATUS_ERROR_PARAM_IOCTL_SET);

    // Another port loses the feature "driver parameters". The first calls read the features of the port, so that the
    // test can then change them.
    const sim::Port& otherPort = this->port(DIREZOV_G6);
    expectStatus(wwpnOf(otherPort), RM_STATUS_OK);
    auto& hasParams = getInventory().GetHbaPortObject(otherPort->board)->m_Features[FEATURE_DRVPARAMS];
    hasParams = 0;
    expectStatus(wwpnOf(otherPort), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    hasParams = 1;
}

// ---- Records

TEST(DriverParamRecords, CopiesHaveTerminatedTextsAndOptionallyAnotherByteOrder)
{
    // A remote host can send texts that fill their fields, without a null character. The copies lose
    // the last character.
    RM_DriverParam param{
        .low = 1, .high = 2, .defaultValue = 3, .current = 0x01020304, .flags = 0x0005, .activation = 0x0100};
    memset(param.name, 'n', sizeof param.name);
    memset(param.help, 'h', sizeof param.help);
    RM_DriverParam copy;
    EXPECT_EQ(CopyDriverParams(&copy, &param, 1), 1);
    EXPECT_EQ(copy.name, std::string(sizeof param.name - 1, 'n'));
    EXPECT_EQ(copy.help, std::string(sizeof param.help - 1, 'h'));

    // The bytes after the end of a text are not copied.
    strcpy(param.name, "short");
    CopyDriverParams(&copy, &param, 1);
    std::string expectedField = "short";
    expectedField.resize(sizeof copy.name);
    EXPECT_EQ(std::string(copy.name, sizeof copy.name), expectedField);

    // Swapping the byte order changes all numbers. Swapping it twice restores the record.
    RM_DriverParam swapped, restored;
    EXPECT_EQ(SwapDriverParams(&swapped, &copy, 1), 1);
    EXPECT_EQ(swapped.low, 0x01000000u);
    EXPECT_EQ(swapped.current, 0x04030201u);
    EXPECT_EQ(swapped.flags, 0x0500);
    EXPECT_EQ(swapped.activation, 0x0001);
    SwapDriverParams(&restored, &swapped, 1);
    EXPECT_EQ(memcmp(&restored, &copy, sizeof restored), 0);
}

TEST(DriverParamRecords, RecordsOfOlderDriversAreConverted)
{
    // Records of older drivers have this form and 116 bytes. The name in this record fills its field, without a null
    // character.
    struct {
        char name[16] = {'s', 'i', 'x', 't', 'e', 'e', 'n', '-', 'l', 'e', 't', 't', 'e', 'r', 's', '!'};
        uint32_t low = 1, high = 2, defaultValue = 3, current = 4;
        uint16_t flags = 5, activation = PARAM_AFTER_REBOOT;
        char help[80] = "Help";
    } const records[2];
    static_assert(sizeof records[0] == 116);

    RM_DriverParam params[2];
    ASSERT_EQ(ConvertDriverParamsToGeneralFormat(params, records, 2), 2);
    for (const RM_DriverParam& param : params) {
        EXPECT_STREQ(param.name, "sixteen-letters!");
        EXPECT_EQ(param.low, 1u);
        EXPECT_EQ(param.high, 2u);
        EXPECT_EQ(param.defaultValue, 3u);
        EXPECT_EQ(param.current, 4u);
        EXPECT_EQ(param.flags, 5);
        EXPECT_EQ(param.activation, PARAM_AFTER_REBOOT);
        EXPECT_STREQ(param.help, "Help");
    }
}
