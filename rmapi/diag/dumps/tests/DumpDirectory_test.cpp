// run: simhost
#include "rmapi/diag/dumps/DumpDirectory.h"

#include <sys/stat.h>
#include <utime.h>

#include <future>

#include "rmapi/diag/dumps/DumpFileSet.h"
#include "rmapi/diag/dumps/DumpSettings.h"
#include "rmapi/diag/dumps/tests/DumpFiles.h"
#include "simulation/adapters/HeldCall.h"
#include "simulation/testing/ChildProcess.h"
#include "simulation/testing/LocalAdapters.h"

using testing::ElementsAre;

class DumpDirectory : public StartedAdapterTest, public DumpFiles {
protected:
    // The first is the oldest. A name behind '!' is read-only.
    static void plantAll(const Names& names)
    {
        time_t time = 1000;
        for (const std::string& given : names) {
            const std::string name = given.substr(given[0] == '!');
            writeDumpFile(name);
            const utimbuf times{time, time++};
            utime(getDumpPath(name).c_str(), &times);
            chmod(getDumpPath(name).c_str(), given[0] == '!' ? 0444 : 0644);
        }
    }
};

TEST_F(DumpDirectory, ThePurgeMakesRoomForOneMore)
{
    const Names three = {"h_S1_9.txt", "other_S1_5.txt", "h_S1_7.txt"};
    const Names strangers = {"h_S12_1.txt",    "h_XS1_1.txt",    "S1_fwlog_1.txt",
                             "h_S1_1.txt.bak", "h.txt_S1_1.txt", "h_S1_1.dmp"};
    const struct {
        const char* preference;
        DumpFileKind kind;
        Names planted, gone;
    } cases[] = {
        {":4", DUMP_TEXT, three, {}},
        {":3", DUMP_TEXT, three, {"h_S1_9.txt"}},
        {": 2 files", DUMP_TEXT, three, {"h_S1_9.txt", "other_S1_5.txt"}},
        {":0", DUMP_TEXT, three, three},
        {":0", DUMP_TEXT, strangers, {}},
        {":2", DUMP_TEXT, {"!h_S1_1.txt", "h_S1_2.txt", "h_S1_3.txt"}, {"h_S1_2.txt", "h_S1_3.txt"}},
        {":1", DUMP_TEXT, {"!h_S1_1.txt", "!h_S1_2.txt"}, {}},
        {":2", DUMP_FAT, {"h_S1_1.fat", "h_S1_2.fat"}, {}},
        {":2", DUMP_FAT, {"h_S1_1.fat", "h_S1_2.fat", "h_S1_3.fat"}, {"h_S1_1.fat"}},
        {":none", DUMP_TEXT, three, {}},
        {":4294967296", DUMP_TEXT, three, {}},
        {":-5", DUMP_TEXT, three, {}},
        {"", DUMP_TEXT, three, {}},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.preference + (" " + each.planted[0]));
        clearDumps();
        plantAll(each.planted);
        Names left = listDumpFiles();
        std::erase_if(left, [&](const std::string& name) { return std::ranges::count(each.gone, name); });
        std::ofstream(PREF_SETTINGS_FILE) << "Other:0\nDumpFileRetentionCount" << each.preference << "\n";
        EXPECT_EQ(Dump_PurgeDumpFilesUnix("S1", each.kind), 0u);
        EXPECT_EQ(listDumpFiles(), left);
    }

    clearDumps();
    for (int i = 0; i < 12; ++i)
        writeDumpFile("h_S1_" + std::to_string(i) + ".bin");
    ASSERT_EQ(RM_SetDumpRetentionCount(LOCAL_HOST, {}, 600), 0u);
    EXPECT_EQ(Dump_PurgeDumpFiles("S1", 0xF400), 0u);
    EXPECT_EQ(listDumpFiles().size(), 9u);

    ASSERT_EQ(truncate(PREF_SETTINGS_FILE, off_t(1) << 40), 0);  // as members of the management groups may do
    EXPECT_EQ(Dump_PurgeDumpFiles("S1", 0xF400), 0u);
}

TEST_F(DumpDirectory, TheDeletionTakesAllOfOnePort)
{
    const HBA_NAME newer = wwpnOf(port(0xF400)), older = wwpnOf(port(0xF100)), fcoe = wwpnOf(port(0x0714));
    const std::string serial = port(0xF400)->serialNumber, wwpn = formatPortDumpId(older);
    plantAll({"a_" + serial + "_1.txt", "b_" + serial + "_1.bin", serial + "_fwlog_1.txt", "!a_" + serial + "_2.txt",
              "a_" + serial + "0_1.txt", "a_" + wwpn + "_1.dmp", "a_" + wwpn + "_1.cee", "h_1.core.part",
              "!h_2.core.part", "h_3.core.part.1", "a_" + formatPortDumpId(fcoe) + "_1.txt",
              "a_" + formatPortDumpId(newer) + "_1.txt"});  // the last tells of heat
    EXPECT_EQ(RM_DeleteDumpFiles(LOCAL_HOST, fcoe), 0u);
    EXPECT_EQ(RM_DeleteDumpFiles(LOCAL_HOST, newer), 0u);
    EXPECT_EQ(listDumpFiles().size(), 7u);
    EXPECT_EQ(RM_DeleteDumpFiles(LOCAL_HOST, older), 0u);
    EXPECT_EQ(Dump_CleanupDumpDir(), 0u);
    EXPECT_THAT(listDumpFiles(),
                ElementsAre("a_" + serial + "0_1.txt", "a_" + serial + "_2.txt", "h_2.core.part", "h_3.core.part.1"));

    for (const char* unfit : {"", "N/A", "A B", "A_B"})
        EXPECT_EQ(formatSerialDumpId(unfit), "NO_SERIAL_NUM");
}

// Adapters without a serial number share an id.
TEST_F(DumpDirectory, DumpsOfOthersStayWhileTheSerialNumberCannotBeRead)
{
    const HBA_NAME name = wwpnOf(port(0xF400));
    const std::string serial = port(0xF400)->serialNumber;
    const std::string own = "h_" + serial + "_1.txt", shared = "h_NO_SERIAL_NUM_1.txt";
    const struct {
        const char* what;
        std::string serial;
        bool isReadable;
        RM_STATUS status;
        Names left;  // by a dump, and by the deletion
    } rows[] = {
        {"has one", serial, true, 0, {shared}},
        {"has none", "", true, 0, {own}},
        {"could not be read", serial, false, 148, {shared, own}},
    };
    std::ofstream(PREF_SETTINGS_FILE) << RETENTION_KEY << ":1\n";
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        store().reset();
        copyText(port(0xF400)->serialNumber, row.serial);
        if (!row.isReadable)
            sim::injectFault({.board = port(0xF400)->board, .call = "GetVPDInfo", .times = 0, .result = 1});
        startLocalAdapters();
        const auto left = [&](RM_STATUS (*call)(HBA_NAME, HBA_NAME), RM_STATUS status) {
            clearDumps();
            plantAll({own, shared});
            EXPECT_EQ(call(LOCAL_HOST, name), status);
            return listDumpFiles("_1.txt");
        };
        EXPECT_THAT(left(RM_GenerateDump, 0), testing::UnorderedElementsAreArray(row.left));
        EXPECT_THAT(left(RM_DeleteDumpFiles, row.status), testing::UnorderedElementsAreArray(row.left));
        sim::removeAllFaults();
    }
}

TEST_F(DumpDirectory, NamesThatAreTakenArePassedOver)
{
    std::ofstream("/tmp/victim") << "precious";
    Names links;
    for (int i = 0; i < 60; ++i) {
        constexpr const char* IMAGE[] = {".bin"};
        std::string base;
        ASSERT_EQ(findFreeDumpFileBase(prependHostName("S1_"), IMAGE, base), 0u);
        std::filesystem::create_symlink("/tmp/victim", links.emplace_back(base + ".bin"));
    }
    for (int i = 0; i < 2; ++i) {
        DumpFileSet set(0xE200);
        ASSERT_EQ(set.create("S1", false), 0u);
        fputs("image", set.image);
        EXPECT_EQ(set.saveImage(), 0u);
    }
    EXPECT_EQ(listDumpFiles(".txt").size(), 2u);
    EXPECT_THAT(listDumpFiles().back(), testing::MatchesRegex(".+_S1_[0-9]{6}-[0-9]{6}\\.txt"));
    EXPECT_EQ(readDumpFile(listDumpFiles(".bin").back()), "image");
    EXPECT_EQ(std::filesystem::file_size("/tmp/victim"), 8u);

    FILE* text = nullptr;
    EXPECT_EQ(Dump_CreateDumpFile(links[0].c_str(), &text), 33u);
    EXPECT_EQ(Dump_CreateDumpFiles("S2", &text, nullptr, nullptr, nullptr, 0xF100, false), 33u);
    EXPECT_EQ(listDumpFiles().size(), 64u);
}

TEST_F(DumpDirectory, ADirectoryThatAMemberHasMadeALinkIsNotUsed)
{
    std::filesystem::create_directory("/tmp/elsewhere");
    std::ofstream("/tmp/elsewhere/h_S1_1.txt") << "precious";
    std::filesystem::remove(DUMP_PATH_DEFAULT);
    std::filesystem::create_symlink("/tmp/elsewhere", DUMP_PATH_DEFAULT);
    ASSERT_EQ(lchown(DUMP_PATH_DEFAULT, 1, 1), 0);
    uint32_t length = 0, size = 0;
    EXPECT_EQ(Dump_DeleteDumpFilesUnix("S1", DUMP_TEXT), 0u);
    EXPECT_EQ(RM_GenerateDump(LOCAL_HOST, wwpnOf(port(0xE200))), 33u);
    EXPECT_EQ(CRM_GetDumpFile("h_S1_1.txt", 0, &size, &length, &size), 178u);
    EXPECT_THAT(listDumpFiles(), ElementsAre("h_S1_1.txt"));

    std::filesystem::remove(DUMP_PATH_DEFAULT);
    RM_DUMP_FILE_LIST none{};
    EXPECT_EQ(RM_GetDumpFileNames(LOCAL_HOST, {}, &none), 178u);
    EXPECT_EQ(RM_GenerateDump(LOCAL_HOST, wwpnOf(port(0xE200))), 0u);
}

TEST_F(DumpDirectory, SettingsAndNames)
{
    int32_t count = 0;
    EXPECT_EQ(RM_GetDumpRetentionCount(LOCAL_HOST, {}, &count), 0u);
    EXPECT_EQ(count, 10);
    std::string stored;
    readWholeFile(PREF_SETTINGS_FILE, stored);
    EXPECT_EQ(stored, "DumpFileRetentionCount:10\n");
    EXPECT_EQ(RM_SetDumpRetentionCount(LOCAL_HOST, {}, 600), 0u);
    EXPECT_EQ(RM_GetDumpRetentionCount(LOCAL_HOST, {}, &count), 0u);
    EXPECT_EQ(count, 600);

    char directory[256];
    const auto least = uint32_t(strlen(LOG_DIR_DEFAULT) + 6);
    EXPECT_EQ(RM_GetDumpDirectoryA(LOCAL_HOST, {}, directory, least - 1), 191u);
    EXPECT_EQ(RM_GetDumpDirectoryA(LOCAL_HOST, {}, directory, least), 0u);
    EXPECT_EQ(directory, std::string(VAR_OPT_PATH) + "/Dump");
    EXPECT_EQ(RM_SetDumpDirectory(LOCAL_HOST, {}, "/tmp"), 2u);
    EXPECT_EQ(RM_GetDumpFile(LOCAL_HOST, {}, "a"), 2u);

    plantAll({"a", "b", "c"});
    std::filesystem::create_directory(getDumpPath("folder"));
    std::vector<uint32_t> room(2 + 2 * 64);
    auto* list = reinterpret_cast<RM_DUMP_FILE_LIST*>(room.data());
    list->count = 2;
    EXPECT_EQ(RM_GetDumpFileNames(LOCAL_HOST, {}, list), 191u);
    EXPECT_EQ(list->count, 3u);
    EXPECT_THAT(list->names[1], testing::MatchesRegex("[abc]"));
}

// Other hosts take a dump that is listed for done, and copy its files.
TEST_F(DumpDirectory, ADumpIsListedOnceItIsWritten)
{
    const auto listed = [] {
        std::vector<uint32_t> room(2 + 2 * 64);
        auto* list = reinterpret_cast<RM_DUMP_FILE_LIST*>(room.data());
        list->count = 2;
        EXPECT_EQ(RM_GetDumpFileNames(LOCAL_HOST, {}, list), 0u);
        return list->count;
    };
    sim::HeldCall memory({.call = "KDL_GetDriverDumpRegion"});
    auto status = std::async(std::launch::async, RM_GenerateDump, LOCAL_HOST, wwpnOf(port(0xFE00)));
    memory.waitUntilMade();
    EXPECT_EQ(listDumpFiles().size(), 2u);
    EXPECT_EQ(listed(), 0u);

    const ChildProcess child([] { pause(); });  // it has the files open, too
    memory.release();
    EXPECT_EQ(status.get(), 0u);
    EXPECT_EQ(listed(), 2u);
}

TEST_F(DumpDirectory, EachHostGetsOnlyTheFileThatItAskedFor)
{
    writeDumpFile("first", "aaaabb");
    writeDumpFile("second", "ccccdd");
    std::filesystem::create_symlink("first", getDumpPath("link"));
    std::filesystem::create_hard_link(getDumpPath("second"), getDumpPath("twin"));
    mkfifo(getDumpPath("pipe").c_str(), 0644);
    uint32_t size = 0;
    const auto piece = [&](const std::string& name, int offset) {
        char buffer[4];
        uint32_t length = sizeof buffer;
        const RM_STATUS status = CRM_GetDumpFile(name.c_str(), offset, buffer, &length, &size);
        return status ? std::to_string(status) : std::string(buffer, byteSwap(length));
    };
    for (const std::string& name : Names{"", ".", "..", "../x", "/etc/passwd", std::string(256, 'a')})
        EXPECT_EQ(piece(name, 0), "4");
    for (const char* name : {"link", "twin", "pipe", "missing"})
        EXPECT_EQ(piece(name, 0), "178");
    std::filesystem::remove(getDumpPath("twin"));

    EXPECT_EQ(piece("first", 4), "1");
    EXPECT_EQ(piece("first", 0), "aaaa");
    EXPECT_EQ(size, 0x06000000u);
    EXPECT_EQ(piece("second", 0), "cccc");
    EXPECT_EQ(piece("first", 4), "1");
    EXPECT_EQ(piece("second", 4), "dd");
    EXPECT_EQ(piece("second", 6), "");
}
