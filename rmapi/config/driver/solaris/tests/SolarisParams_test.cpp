// run: simhost
#include "rmapi/config/driver/solaris/SolarisParams.h"

#include <sys/mount.h>

#include <thread>

#include "rmapi/config/driver/solaris/SolarisFiles.h"
#include "simulation/testing/DriverParamsTest.h"
#include "simulation/testing/Sweep.h"

namespace fs = std::filesystem;

namespace {

constexpr char PRIMARY[] = "/etc/driver/drv/trvxs.conf", LEGACY[] = "/kernel/drv/trvxs.conf";
constexpr uint32_t FOR_ALL = SET_PARAM_PERMANENT | SET_PARAM_GLOBAL, FOR_ONE = SET_PARAM_PERMANENT;

// The port is instance 1 of the driver, which one other port has too.
class Solaris : public DriverParamsTest {
protected:
    Solaris()
    {
        install();
        startLocalAdapters();
    }

    void install()
    {
        for (sim::Port* each : {&adapter, &sibling}) {
            each->changeSetting("driver-type", "20");
            strcpy((*each)->driverName, "trvxs");
        }
        adapter.changeSetting("driver-instance", "1");
        setRelease("5.11");
        for (const std::string file : {PRIMARY, LEGACY})
            fs::remove(file), fs::remove(file + ".old");
    }
    static void setRelease(const std::string& version) { write("/etc/os-release", "VERSION_ID=" + version + "\n"); }

    static const RM_DriverParam* staged(const std::string& name, uint32_t count)
    {
        const RM_DriverParam *begin = gDriverParamsBuf1, *end = begin + count;
        const auto* found = std::find_if(begin, end, [&](const RM_DriverParam& each) { return each.name == name; });
        return found == end ? nullptr : found;
    }

    sim::Port &adapter = port(0xE200), &sibling = port(0xF100);
    const HBA_NAME name = wwpnOf(adapter);
};

}  // namespace

TEST_F(Solaris, FilesBeforeAndAfter)
{
    const struct {
        const char* what;
        const char* release;
        const char* request;
        uint32_t flags;
        std::string primary, legacy, primaryAfter, legacyAfter;
    } rows[] = {
        {"a new global entry is decimal", "5.11", "nodev-tmo=0x3c", FOR_ALL, "# all", "", "# all\nnodev-tmo=60;\n", ""},
        {"a rewritten one has the request's form; other names and bindings stay", "5.11", "log-verbose=0xffffffff",
         FOR_ALL,
         "trvxs0-log-verbose=1;\nlog-verbose=2;\nlog-verbose=3;\n#log-verbose=4;\nx-log-verbose=5;\nb=\"1:frfc0t0\";\n",
         "", "log-verbose=0xffffffff;\n#log-verbose=4;\nx-log-verbose=5;\nb=\"1:frfc0t0\";\n", ""},
        {"the default clears both files", "5.11", "nodev-tmo=30", FOR_ALL,
         "nodev-tmo=5; automap=0;\ntrvxs1-nodev-tmo=6;\n", "nodev-tmo=7;\ntrvxs2-nodev-tmo=8;\nautomap=1;\n",
         "automap=0;\n", "nodev-tmo=30;\nautomap=1;\n"},
        {"a single file keeps the default", "5.10", "nodev-tmo=30", FOR_ALL, "nodev-tmo=1;\n", "", "nodev-tmo=1;\n",
         "nodev-tmo=30;\n"},
        {"an instance stands behind the global entry, in its form", "5.11", "nodev-tmo=60", FOR_ONE,
         "nodev-tmo=0x10;\ntrvxs10-nodev-tmo=1;\nautomap=0;\n", "trvxs1-nodev-tmo=2;\ntrvxs10-nodev-tmo=3;\n",
         "nodev-tmo=0x10;\ntrvxs1-nodev-tmo=0x3c;\ntrvxs10-nodev-tmo=1;\nautomap=0;\n", "trvxs10-nodev-tmo=3;\n"},
        {"in a single file at the end", "5.10", "nodev-tmo=60", FOR_ONE, "", "nodev-tmo=16;\nautomap=0;\n", "",
         "nodev-tmo=16;\nautomap=0;\ntrvxs1-nodev-tmo=60;\n"},
        {"its first entry is rewritten", "5.11", "nodev-tmo=255", FOR_ONE, "trvxs1-nodev-tmo=1;\ntrvxs1-nodev-tmo=2;\n",
         "", "trvxs1-nodev-tmo=255;\n", ""},
        {"the value of all needs none", "5.11", "nodev-tmo=16", FOR_ONE,
         "trvxs1-nodev-tmo=1;\nnodev-tmo=0x10;\nnodev-tmo=2;\n", "", "nodev-tmo=0x10;\n", ""},
        {"nor does the default", "5.11", "nodev-tmo=30", FOR_ONE, "trvxs1-nodev-tmo=1;\n", "", "", ""},
        {"one that waits for a reboot", "5.11", "automap=0", FOR_ONE, "", "", "trvxs1-automap=0;\n", ""},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        setRelease(row.release);
        write(PRIMARY, row.primary);
        write(LEGACY, row.legacy);
        EXPECT_EQ(SetDriverParamSolaris(name, row.request, row.flags), 0u);
        EXPECT_EQ(contentOf(PRIMARY), row.primaryAfter);
        EXPECT_EQ(contentOf(LEGACY), row.legacyAfter);
        for (const auto& [file, before] :
             {std::pair<std::string, std::string>{PRIMARY, row.primary}, {LEGACY, row.legacy}})
            if (contentOf(file) != before) {
                EXPECT_EQ(contentOf(file + ".old"), before);
            }
    }
}

TEST_F(Solaris, RequestsAreChecked)
{
    EXPECT_EQ(SetDriverParamSolaris(name, "automap=0", 0), 157u);
    EXPECT_EQ(SetDriverParamSolaris(name, "automap=2", FOR_ALL), 156u);
    EXPECT_EQ(SetDriverParamSolaris(name, "nodev-tmo=x", FOR_ONE), 21u);
    EXPECT_EQ(SdpSolarisPermGlobal(name, "ddi-forceattach2=1", 0), 208u);
    EXPECT_FALSE(fs::exists(PRIMARY));
    EXPECT_EQ(SdpSolarisPermGlobal(name, "ddi-forceattach=7", 0), 0u);
    EXPECT_EQ(contentOf(PRIMARY), "ddi-forceattach=7;\n");

    EXPECT_EQ(SetDriverParamSolaris(name, "nodev-tmo=9", SET_PARAM_GLOBAL), 0u);
    EXPECT_EQ(readCurrentValue(sibling, "nodev-tmo"), 9u);
    const sim::Port& other = port(0xF400);
    EXPECT_EQ(readCurrentValue(other, "nodev-tmo"), 30u) << "it has another driver";
    EXPECT_EQ(SetDriverParamSolaris(wwpnOf(other), "nodev-tmo=9", FOR_ALL), 160u) << "whose file is not made";
    write("/kernel/drv/frfc.conf", "nodev-tmo=1;\n");
    EXPECT_EQ(SetDriverParamSolaris(wwpnOf(other), "nodev-tmo=9", FOR_ALL), 0u);
    EXPECT_EQ(contentOf("/kernel/drv/frfc.conf"), "nodev-tmo=9;\n");
}

TEST_F(Solaris, ListsHaveTheValuesOfTheDriverOrOfTheFiles)
{
    ASSERT_EQ(SetDriverParamSolaris(name, "topology=4", 0), 0u);
    uint32_t count = 0;
    ASSERT_EQ(GetDriverParamsSolaris(name, &count), 0u);
    EXPECT_EQ(staged("topology", count)->current, 4u);
    EXPECT_EQ(staged("automap", count)->activation, 0);
    EXPECT_EQ(staged("ras-fwlog-buffsize", count)->activation, 5);
    EXPECT_TRUE(staged("cr-delay", count));
    EXPECT_FALSE(staged("max-luns", count));

    write(PRIMARY, "nodev-tmo=1;\nnodev-tmo=0x10;\ntrvxs1-automap=0;\nlog-verbose-console=1;\n");
    write(LEGACY, "nodev-tmo=2;\nmax-luns=7;\n");
    ASSERT_EQ(GetDriverParamsGlobalSolaris(name, &count), 0u);
    for (const auto& [param, value] :
         {std::pair{"nodev-tmo", 16u}, {"max-luns", 7}, {"automap", 1}, {"log-verbose", 0}, {"topology", 0}})
        EXPECT_EQ(staged(param, count)->current, value) << param;
}

TEST_F(Solaris, AFullDiskLeavesTheOldFiles)
{
    for (const char* full : {"/kernel/drv", "/etc/driver/drv"}) {
        ASSERT_EQ(mount("full", full, "tmpfs", 0, "size=8k"), 0);  // room for the file and its copy
        write(PRIMARY, "nodev-tmo=1;\n");
        write(LEGACY, "nodev-tmo=2;\n");
        EXPECT_EQ(SetDriverParamSolaris(name, "nodev-tmo=3", FOR_ALL), 159u);
        EXPECT_EQ(contentOf(PRIMARY), "nodev-tmo=1;\n");
        EXPECT_EQ(contentOf(LEGACY), full[1] == 'k' ? "nodev-tmo=2;\n" : "nodev-tmo=30;\n");
        ASSERT_EQ(umount(full), 0);
    }
}

TEST_F(Solaris, TwoSetsAtOnceLoseNothing)
{
    const auto count = [&](const std::string& param) {
        for (int value = 1; value <= 20; ++value) {
            const std::string entry = param + "=" + std::to_string(value);
            ASSERT_EQ(SdpSolarisPermGlobal(name, entry.c_str(), 0), 0u);
            ASSERT_NE(contentOf(PRIMARY).find(entry + ";"), std::string::npos);
        }
    };
    std::jthread other(count, "nodev-tmo");
    count("max-luns");
}

TEST_F(Solaris, AFailedCallIsNeverSuccess)
{
    for (const uint32_t flags : {FOR_ALL, FOR_ONE})
        sim::testWithEachCallFailing(
            {.prepare = [&] { store().reset(), install(); },
             .operation = [&] { return SetDriverParamSolaris(name, "nodev-tmo=9", flags); },
             .check =
                 [&](const sim::Outcome& outcome) {
                     EXPECT_EQ(outcome.status == 0, fs::exists(PRIMARY) && fs::file_size(PRIMARY) > 0);
                     EXPECT_TRUE(outcome.status != 0 || readCurrentValue(adapter, "nodev-tmo") == 9);
                     EXPECT_TRUE(outcome.status == 0 || outcome.failedCall.name != "KDL_GetDrvInfo");
                 }});
}

TEST_F(Solaris, LinesInSlots)
{
    write(PRIMARY, "trvxs0-a=1;\nb=2;\nc=3;\n");
    uint32_t count, width;
    char* lines;
    uint8_t* marks;
    ASSERT_EQ(SolarisReadConfFile(&count, &width, &lines, &marks, 3, SOLARIS_INITIATOR, "trvxs"), 0u);
    ASSERT_EQ(count, 3u);
    ASSERT_EQ(width, 13u);
    marks[2] = SLOT_DROPPED;
    strcpy(lines + 3 * width, "B=4;\n");
    strcpy(lines + 4 * width, "a=5;\n");
    strcpy(lines + 5 * width, "free=6;\n");
    marks[3] = marks[4] = SLOT_TO_WRITE;
    EXPECT_EQ(SolarisWriteConfFile(count, 3, width, lines, marks, SOLARIS_INITIATOR, "trvxs"), 0u);
    EXPECT_EQ(contentOf(PRIMARY), "a=5;\ntrvxs0-a=1;\nB=4;\n");
    EXPECT_EQ(SolarisWriteConfFile(0, 0, 0, nullptr, nullptr, SOLARIS_INITIATOR, "trvxs"), 186u);
}

TEST_F(Solaris, TargetMode)
{
    EXPECT_EQ(isTargetModeParamEnabled("trvxs"), 0);
    for (const auto& [content, isOn] : {std::pair{"a=0; trvxs3-target-mode=0x1;\ntarget-mode=0;\n", 1},
                                        {"target-mode=0; a=1; # b; target-mode=1;\nno-target-mode=1;\n", 0}}) {
        write(PRIMARY, content);
        EXPECT_EQ(isTargetModeParamEnabled("trvxs"), isOn) << content;
        EXPECT_EQ(isTargetModeParamEnabled("tvxfc"), 0);
    }
}
