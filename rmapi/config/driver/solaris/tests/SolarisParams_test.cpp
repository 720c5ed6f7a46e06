// CTest runs this file on a simulated host.
#include "rmapi/config/driver/solaris/SolarisParams.h"

#include <sys/mount.h>

#include <thread>

#include "rmapi/config/driver/solaris/SolarisFiles.h"
#include "simulation/testing/DriverParamsTest.h"
#include "simulation/testing/Sweep.h"

namespace fs = std::filesystem;

namespace {

// The configuration files of the driver. Release 5.11 of Solaris uses both files, release 5.10 only the legacy file.
constexpr char PRIMARY[] = "/etc/driver/drv/trvxs.conf", LEGACY[] = "/kernel/drv/trvxs.conf";

// The flags of changes for all ports or for one port. A temporary change is lost when the driver is loaded again.
constexpr uint32_t FOR_ALL_PERMANENTLY = SET_PARAM_PERMANENT | SET_PARAM_GLOBAL;
constexpr uint32_t FOR_ONE_PERMANENTLY = SET_PARAM_PERMANENT, FOR_ONE_TEMPORARILY = 0;
constexpr uint32_t UNUSED_FLAGS = 0;

// Most tests only use `adapter`. The other port, `portWithSameDriver`, shows that a change for all ports reaches all
// ports of the driver.
class Solaris : public DriverParamsTest {
protected:
    Solaris()
    {
        install();
        initializeLocalAdapters();
    }

    // Installs the driver on release 5.11 of Solaris, without configuration files.
    void install()
    {
        constexpr char SOLARIS_DRIVER[] = "20";
        for (sim::Port* each : {&adapter, &portWithSameDriver}) {
            each->changeSetting("driver-type", SOLARIS_DRIVER);
            strcpy((*each)->driverName, "trvxs");
        }
        // In the configuration files, the names of entries for `adapter` contain this number, such as
        // "trvxs1-nodev-tmo". No test uses the instance of the other port.
        adapter.changeSetting("driver-instance", "1");
        setRelease("5.11");
        for (const std::string file : {PRIMARY, LEGACY})
            for (const char* ending : {"", ".old"})
                fs::remove(file + ending);
    }
    static void setRelease(const std::string& version) { write("/etc/os-release", "VERSION_ID=" + version + "\n"); }

    // Returns null if the list does not contain the parameter.
    static const RM_DriverParam* findListedParam(const std::string& name, uint32_t count)
    {
        const RM_DriverParam *begin = gDriverParamsBuf1, *end = begin + count;
        const auto* found = std::find_if(begin, end, [&](const RM_DriverParam& each) { return each.name == name; });
        return found == end ? nullptr : found;
    }

    sim::Port &adapter = port(DIREZOV_G5), &portWithSameDriver = port(PELLIX);
    const HBA_NAME portName = wwpnOf(adapter);
};

}  // namespace

// The driver has a primary and a legacy file on release 5.11, but only the legacy file on release 5.10. The default
// value of nodev-tmo is 30. "trvxs1-nodev-tmo" is an entry for a single instance of the driver.
TEST_F(Solaris, PermanentChangesAreWrittenToTheConfigurationFiles)
{
    // On release 5.11, a change is written to the primary file. On release 5.10, it is written to the legacy file, and
    // the primary file is ignored.
    //
    // The changed port is instance 1 of its driver. So entries for this port begin with "trvxs1-".
    const struct {
        const char* description;
        const char* release;
        const char* request;
        uint32_t flags;
        std::string primary = "", legacy = "";  // the files before the change
        std::string primaryAfter = "", legacyAfter = "";
    } cases[] = {
        // Changes for all ports. The legacy file then only gets the default value, and loses its entries for single
        // instances.
        {.description = "a new global entry has a decimal value",
         .release = "5.11",
         .request = "nodev-tmo=0x3c",
         .flags = FOR_ALL_PERMANENTLY,
         .primary = "# all",
         .primaryAfter = "# all\nnodev-tmo=60;\n"},
        // A change for all ports also removes the entries for single instances, such as "trvxs0-log-verbose", and a
        // second global entry. The remaining lines set other parameters, or are comments.
        {.description = "a changed entry has the form of the request; lines for other parameters remain",
         .release = "5.11",
         .request = "log-verbose=0xffffffff",
         .flags = FOR_ALL_PERMANENTLY,
         .primary = "trvxs0-log-verbose=1;\nlog-verbose=2;\nlog-verbose=3;\n"
                    "#log-verbose=4;\nx-log-verbose=5;\nb=\"1:frfc0t0\";\n",
         .primaryAfter = "log-verbose=0xffffffff;\n#log-verbose=4;\nx-log-verbose=5;\nb=\"1:frfc0t0\";\n"},
        {.description = "a default value is removed from the primary file, and reset in the legacy file",
         .release = "5.11",
         .request = "nodev-tmo=30",
         .flags = FOR_ALL_PERMANENTLY,
         .primary = "nodev-tmo=5; automap=0;\ntrvxs1-nodev-tmo=6;\n",
         .legacy = "nodev-tmo=7;\ntrvxs2-nodev-tmo=8;\nautomap=1;\n",
         .primaryAfter = "automap=0;\n",
         .legacyAfter = "nodev-tmo=30;\nautomap=1;\n"},
        {.description = "if there is only one file, it contains the default value",
         .release = "5.10",
         .request = "nodev-tmo=30",
         .flags = FOR_ALL_PERMANENTLY,
         .primary = "nodev-tmo=1;\n",
         .primaryAfter = "nodev-tmo=1;\n",
         .legacyAfter = "nodev-tmo=30;\n"},
        // Changes for one port. The legacy file loses its entry for this port.
        {.description = "an entry for an instance follows the global entry, and has the same form",
         .release = "5.11",
         .request = "nodev-tmo=60",
         .flags = FOR_ONE_PERMANENTLY,
         .primary = "nodev-tmo=0x10;\ntrvxs10-nodev-tmo=1;\nautomap=0;\n",
         .legacy = "trvxs1-nodev-tmo=2;\ntrvxs10-nodev-tmo=3;\n",
         .primaryAfter = "nodev-tmo=0x10;\ntrvxs1-nodev-tmo=0x3c;\ntrvxs10-nodev-tmo=1;\nautomap=0;\n",
         .legacyAfter = "trvxs10-nodev-tmo=3;\n"},
        {.description = "if there is only one file, the entry for an instance is in this file",
         .release = "5.10",
         .request = "nodev-tmo=60",
         .flags = FOR_ONE_PERMANENTLY,
         .legacy = "nodev-tmo=16;\nautomap=0;\n",
         .legacyAfter = "nodev-tmo=16;\nautomap=0;\ntrvxs1-nodev-tmo=60;\n"},
        {.description = "if an instance has two entries, one remains",
         .release = "5.11",
         .request = "nodev-tmo=255",
         .flags = FOR_ONE_PERMANENTLY,
         .primary = "trvxs1-nodev-tmo=1;\ntrvxs1-nodev-tmo=2;\n",
         .primaryAfter = "trvxs1-nodev-tmo=255;\n"},
        {.description = "an instance with the global value needs no entry",
         .release = "5.11",
         .request = "nodev-tmo=16",
         .flags = FOR_ONE_PERMANENTLY,
         .primary = "trvxs1-nodev-tmo=1;\nnodev-tmo=0x10;\nnodev-tmo=2;\n",
         .primaryAfter = "nodev-tmo=0x10;\n"},
        {.description = "an instance with the default value needs no entry",
         .release = "5.11",
         .request = "nodev-tmo=30",
         .flags = FOR_ONE_PERMANENTLY,
         .primary = "trvxs1-nodev-tmo=1;\n"},
        {.description = "a parameter that the running driver cannot change is stored",
         .release = "5.11",
         .request = "automap=0",
         .flags = FOR_ONE_PERMANENTLY,
         .primaryAfter = "trvxs1-automap=0;\n"},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.description);
        setRelease(row.release);
        write(PRIMARY, row.primary);
        write(LEGACY, row.legacy);

        EXPECT_EQ(SetDriverParamSolaris(portName, row.request, row.flags), RM_STATUS_OK);
        EXPECT_EQ(readFileContent(PRIMARY), row.primaryAfter);
        EXPECT_EQ(readFileContent(LEGACY), row.legacyAfter);
        // Each file that has changed has a backup.
        if (row.primaryAfter != row.primary) {
            EXPECT_EQ(readFileContent(std::string(PRIMARY) + ".old"), row.primary);
        }
        if (row.legacyAfter != row.legacy) {
            EXPECT_EQ(readFileContent(std::string(LEGACY) + ".old"), row.legacy);
        }
    }
}

TEST_F(Solaris, ChecksRequestsAndChangesOnlyPortsWithTheSameDriver)
{
    // Invalid requests create no file. The running driver cannot change "automap", whose valid values are 0 and 1.
    EXPECT_EQ(SetDriverParamSolaris(portName, "automap=0", FOR_ONE_TEMPORARILY), RM_STATUS_ERROR_PARAM_NOT_DYNAMIC);
    EXPECT_EQ(SetDriverParamSolaris(portName, "automap=2", FOR_ALL_PERMANENTLY), RM_STATUS_ERROR_PARAM_RANGE);
    EXPECT_EQ(SetDriverParamSolaris(portName, "nodev-tmo=x", FOR_ONE_PERMANENTLY), RM_STATUS_ERROR_PARAM_VALUE);
    EXPECT_EQ(SdpSolarisPermGlobal(portName, "ddi-forceattach2=1", UNUSED_FLAGS), RM_STATUS_ERROR_PARAM_NAME);
    EXPECT_FALSE(fs::exists(PRIMARY));

    // This option of the operating system is valid, although the driver has no such parameter.
    EXPECT_EQ(SdpSolarisPermGlobal(portName, "ddi-forceattach=7", UNUSED_FLAGS), RM_STATUS_OK);
    EXPECT_EQ(readFileContent(PRIMARY), "ddi-forceattach=7;\n");

    // A global change affects only the ports that have the same driver. The port of the other driver keeps
    // the default value 30.
    EXPECT_EQ(SetDriverParamSolaris(portName, "nodev-tmo=9", SET_PARAM_GLOBAL), RM_STATUS_OK);
    EXPECT_EQ(readCurrentValue(portWithSameDriver, "nodev-tmo"), 9u);
    const sim::Port& portOfOtherDriver = port(ZEVUDE);
    EXPECT_EQ(readCurrentValue(portOfOtherDriver, "nodev-tmo"), 30u);

    // The file of the other driver, "frfc", is changed if it exists, but it is not created.
    const HBA_NAME otherName = wwpnOf(portOfOtherDriver);
    EXPECT_EQ(SetDriverParamSolaris(otherName, "nodev-tmo=9", FOR_ALL_PERMANENTLY), RM_STATUS_ERROR_PARAM_FILE_OPEN);
    write("/kernel/drv/frfc.conf", "nodev-tmo=1;\n");
    EXPECT_EQ(SetDriverParamSolaris(otherName, "nodev-tmo=9", FOR_ALL_PERMANENTLY), RM_STATUS_OK);
    EXPECT_EQ(readFileContent("/kernel/drv/frfc.conf"), "nodev-tmo=9;\n");
}

TEST_F(Solaris, ListsContainTheValuesOfTheDriverOrOfTheFiles)
{
    // The list for one port contains the values of the running driver.
    ASSERT_EQ(SetDriverParamSolaris(portName, "topology=4", FOR_ONE_TEMPORARILY), RM_STATUS_OK);
    uint32_t count = 0;
    ASSERT_EQ(GetDriverParamsSolaris(portName, &count), RM_STATUS_OK);
    EXPECT_EQ(findListedParam("topology", count)->current, 4u);
    EXPECT_EQ(findListedParam("automap", count)->activation, PARAM_ACTIVATION_UNKNOWN);
    EXPECT_EQ(findListedParam("ras-fwlog-buffsize", count)->activation, PARAM_AFTER_RESET);
    EXPECT_TRUE(findListedParam("cr-delay", count)) << "a parameter of single ports";
    EXPECT_FALSE(findListedParam("max-luns", count)) << "a parameter that only exists for all ports together";

    // The global list contains the values of the files. The primary file has priority.
    write(PRIMARY, "nodev-tmo=1;\nnodev-tmo=0x10;\ntrvxs1-automap=0;\nlog-verbose-console=1;\n");
    write(LEGACY, "nodev-tmo=2;\nmax-luns=7;\n");
    ASSERT_EQ(GetDriverParamsGlobalSolaris(portName, &count), RM_STATUS_OK);
    EXPECT_EQ(findListedParam("nodev-tmo", count)->current, 16u) << "the last value in the primary file";
    EXPECT_EQ(findListedParam("max-luns", count)->current, 7u) << "the value in the legacy file";
    EXPECT_EQ(findListedParam("automap", count)->current, 1u) << "the default, because only one instance has an entry";
    EXPECT_EQ(findListedParam("log-verbose", count)->current, 0u) << "only an entry with a longer name exists";
    EXPECT_EQ(findListedParam("topology", count)->current, 0u) << "the value of the running driver must not be listed";
}

TEST_F(Solaris, ConfigurationFilesAreNotDamagedIfTheDiskIsFull)
{
    // The request sets a new value in the primary file, and resets the legacy file to the default value 30. The legacy
    // file is written first.
    const struct {
        const char* fullFolder;
        const char* expectedLegacyFile;
    } rows[] = {
        {"/kernel/drv", "nodev-tmo=2;\n"},       // the folder of LEGACY
        {"/etc/driver/drv", "nodev-tmo=30;\n"},  // the folder of PRIMARY
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.fullFolder);
        // The file and its backup fit into this file system, but not a new file.
        ASSERT_EQ(mount("full", row.fullFolder, "tmpfs", 0, "size=8k"), 0);
        write(PRIMARY, "nodev-tmo=1;\n");
        write(LEGACY, "nodev-tmo=2;\n");
        EXPECT_EQ(SetDriverParamSolaris(portName, "nodev-tmo=3", FOR_ALL_PERMANENTLY),
                  RM_STATUS_ERROR_PARAM_FILE_WRITE);
        EXPECT_EQ(readFileContent(PRIMARY), "nodev-tmo=1;\n");
        EXPECT_EQ(readFileContent(LEGACY), row.expectedLegacyFile);
        ASSERT_EQ(umount(row.fullFolder), 0);
    }
}

TEST_F(Solaris, SimultaneousChangesAreAllKept)
{
    // Changes a parameter several times, and checks that the file contains each value.
    const auto changeRepeatedly = [&](const std::string& param) {
        for (int value = 1; value <= 20; ++value) {
            const std::string entry = param + "=" + std::to_string(value);
            ASSERT_EQ(SdpSolarisPermGlobal(portName, entry.c_str(), UNUSED_FLAGS), RM_STATUS_OK);
            ASSERT_NE(readFileContent(PRIMARY).find(entry + ";"), std::string::npos)
                << "the file does not contain " << entry;
        }
    };
    std::jthread otherThread(changeRepeatedly, "nodev-tmo");
    changeRepeatedly("max-luns");
}

TEST_F(Solaris, ReportsSuccessOnlyIfFileAndDriverHaveTheNewValue)
{
    // testWithEachCallFailing() below repeats the change. Each time, a different call to the driver library or the HBA
    // API fails, and then this check runs.
    const auto check = [&](const sim::Outcome& outcome) {
        const bool isSuccess = outcome.status == RM_STATUS_OK;
        const bool isInFile = fs::exists(PRIMARY) && fs::file_size(PRIMARY) > 0;
        // The file has the new value if the change reports success, and otherwise it has no content.
        EXPECT_EQ(isInFile, isSuccess);
        if (isSuccess) {
            EXPECT_EQ(readCurrentValue(adapter, "nodev-tmo"), 9u);
        } else {
            EXPECT_NE(outcome.failedCall.name, "KDL_GetDrvInfo") << "the library must repeat this call";
        }
    };
    for (const uint32_t flags : {FOR_ALL_PERMANENTLY, FOR_ONE_PERMANENTLY}) {
        SCOPED_TRACE(flags == FOR_ALL_PERMANENTLY ? "change for all ports" : "change for one port");
        sim::testWithEachCallFailing({
            .prepare =
                [&] {
                    simulatedAdapters().restoreInitialState();
                    install();
                },
            .operation = [&] { return SetDriverParamSolaris(portName, "nodev-tmo=9", flags); },
            .check = check,
        });
    }
}

// In the older interface of SolarisFiles.h, each line has a slot of the same width. The marks say which slots are
// written to the file.
TEST_F(Solaris, ConfigurationFilesCanBeChangedInSlots)
{
    // SolarisReadConfFile() returns one slot for each line. The extra slots at the end can take new lines.
    constexpr uint32_t EXTRA_SLOTS = 3;
    write(PRIMARY, "trvxs0-a=1;\nb=2;\nc=3;\n");
    uint32_t lineCount, width;
    char* slots;
    uint8_t* marks;
    ASSERT_EQ(SolarisReadConfFile(&lineCount, &width, &slots, &marks, EXTRA_SLOTS, SOLARIS_INITIATOR, "trvxs"),
              RM_STATUS_OK);
    ASSERT_EQ(lineCount, 3u);
    ASSERT_EQ(width, sizeof "trvxs0-a=1;\n") << "the longest line and a null character";

    // Remove the third line. Append two lines. Also write a line into the last slot, but do not mark this slot: this
    // line must not reach the file.
    const auto writeSlot = [&](int slot, const char* line) { strcpy(slots + slot * width, line); };
    marks[2] = SLOT_DROPPED;
    writeSlot(3, "B=4;\n");
    writeSlot(4, "a=5;\n");
    writeSlot(5, "free=6;\n");
    marks[3] = marks[4] = SLOT_TO_WRITE;
    EXPECT_EQ(SolarisWriteConfFile(lineCount, EXTRA_SLOTS, width, slots, marks, SOLARIS_INITIATOR, "trvxs"),
              RM_STATUS_OK);
    // The new lines "a=5;" and "B=4;" are for all instances. "a=5;" is inserted before the old line for one instance,
    // and "B=4;" replaces "b=2;". Upper and lower case do not matter.
    EXPECT_EQ(readFileContent(PRIMARY), "a=5;\ntrvxs0-a=1;\nB=4;\n");

    // Without the slots and their marks, the file is not written.
    EXPECT_EQ(SolarisWriteConfFile(0, 0, 0, nullptr, nullptr, SOLARIS_INITIATOR, "trvxs"), RM_STATUS_ERROR_NULL_BUFFER);
}

TEST_F(Solaris, TargetModeIsReadFromThePrimaryConfigurationFile)
{
    // Without a configuration file, the target mode is not enabled.
    EXPECT_EQ(isTargetModeParamEnabled("trvxs"), 0);

    // The target mode counts as enabled if it is enabled for one instance of the driver.
    write(PRIMARY, "a=0; trvxs3-target-mode=0x1;\ntarget-mode=0;\n");
    EXPECT_EQ(isTargetModeParamEnabled("trvxs"), 1);
    EXPECT_EQ(isTargetModeParamEnabled("tvxfc"), 0) << "another driver has another file";

    // Comments and options with similar names do not count.
    write(PRIMARY, "target-mode=0; a=1; # b; target-mode=1;\nno-target-mode=1;\n");
    EXPECT_EQ(isTargetModeParamEnabled("trvxs"), 0);
    EXPECT_EQ(isTargetModeParamEnabled("tvxfc"), 0);
}
