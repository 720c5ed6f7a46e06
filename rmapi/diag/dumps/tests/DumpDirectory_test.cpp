// CTest runs this file on a simulated host.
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

// The name of a dump file consists of the name of the host, the id of an adapter or port, and a time: in "h_S1_9.txt",
// the id is "S1".
class DumpDirectory : public StartedAdapterTest, public DumpFiles {
protected:
    // The id in the name of a dump file is the serial number of a newer adapter, or the WWPN of an older adapter's
    // port.
    static constexpr uint16_t NEWER_ADAPTER = ZEVUDE, OTHER_NEWER_ADAPTER = DIREZOV_G5, OLDER_ADAPTER = PELLIX;

    // Creates empty files. The first file is the oldest. If a name begins with '!', the function removes this character
    // from the name, and makes the file read-only.
    static void createFiles(const Names& names)
    {
        time_t time = 1000;
        for (const std::string& nameWithMark : names) {
            const bool isReadOnly = nameWithMark[0] == '!';
            const std::string name = nameWithMark.substr(isReadOnly);
            writeDumpFile(name);
            const utimbuf times{time, time};
            ++time;
            utime(getDumpPath(name).c_str(), &times);
            chmod(getDumpPath(name).c_str(), isReadOnly ? 0444 : 0644);
        }
    }

    // The list of the dump files that the library returns. It has a capacity of two names.
    class FileList {
    public:
        FileList() { m_list->count = 2; }
        RM_STATUS read() { return RM_GetDumpFileNames(LOCAL_HOST, {}, m_list); }
        uint32_t count() const { return m_list->count; }
        std::string name(int index) const { return m_list->names[index]; }

    private:
        std::vector<uint32_t> m_buffer = std::vector<uint32_t>(2 + 2 * 64);  // two words, and two names of 256 bytes
        RM_DUMP_FILE_LIST* m_list = reinterpret_cast<RM_DUMP_FILE_LIST*>(m_buffer.data());
    };
};

TEST_F(DumpDirectory, RemovesOldestFilesBeforeNewDump)
{
    // Before each new dump, the oldest files with the same id are removed. If three files are allowed, two old files
    // can stay.
    const Names threeFiles = {"h_S1_9.txt", "other_S1_5.txt", "h_S1_7.txt"};
    // The library never creates a name that contains ".txt" twice. So it ignores the file h.txt_S1_1.txt.
    const Names filesOfOtherIdsOrKinds = {"h_S12_1.txt",    "h_XS1_1.txt",    "S1_fwlog_1.txt",
                                          "h_S1_1.txt.bak", "h.txt_S1_1.txt", "h_S1_1.dmp"};
    const struct {
        const char* situation;
        const char* preference;  // follows "DumpFileRetentionCount" in the preferences
        DumpFileKind kind;
        Names files, removed;  // the first file is the oldest
    } rows[] = {
        // Files with another host name ("other") are counted, too.
        {.situation = "three files, four allowed",
         .preference = ":4",
         .kind = DUMP_TEXT,
         .files = threeFiles,
         .removed = {}},
        {.situation = "three files, three allowed",
         .preference = ":3",
         .kind = DUMP_TEXT,
         .files = threeFiles,
         .removed = {"h_S1_9.txt"}},
        {.situation = "three files, two allowed",
         .preference = ": 2 files",
         .kind = DUMP_TEXT,
         .files = threeFiles,
         .removed = {"h_S1_9.txt", "other_S1_5.txt"}},
        {.situation = "three files, none allowed",
         .preference = ":0",
         .kind = DUMP_TEXT,
         .files = threeFiles,
         .removed = threeFiles},
        {.situation = "files with other ids or of other kinds",
         .preference = ":0",
         .kind = DUMP_TEXT,
         .files = filesOfOtherIdsOrKinds,
         .removed = {}},

        // Read-only files (marked by "!") are counted, but not removed.
        {.situation = "one of three files is read-only",
         .preference = ":2",
         .kind = DUMP_TEXT,
         .files = {"!h_S1_1.txt", "h_S1_2.txt", "h_S1_3.txt"},
         .removed = {"h_S1_2.txt", "h_S1_3.txt"}},
        {.situation = "all files are read-only",
         .preference = ":1",
         .kind = DUMP_TEXT,
         .files = {"!h_S1_1.txt", "!h_S1_2.txt"},
         .removed = {}},

        // The allowed number normally includes the file of the next dump. But the next dump creates no file with
        // failure-analysis data (FAT), so all allowed FAT files can stay.
        {.situation = "as many FAT files as allowed",
         .preference = ":2",
         .kind = DUMP_FAT,
         .files = {"h_S1_1.fat", "h_S1_2.fat"},
         .removed = {}},
        {.situation = "one FAT file more than allowed",
         .preference = ":2",
         .kind = DUMP_FAT,
         .files = {"h_S1_1.fat", "h_S1_2.fat", "h_S1_3.fat"},
         .removed = {"h_S1_1.fat"}},

        // Without a valid number, the default of 10 files is allowed.
        {.situation = "no number", .preference = ":none", .kind = DUMP_TEXT, .files = threeFiles, .removed = {}},
        {.situation = "a number of more than 32 bits",
         .preference = ":4294967296",
         .kind = DUMP_TEXT,
         .files = threeFiles,
         .removed = {}},
        {.situation = "a negative number", .preference = ":-5", .kind = DUMP_TEXT, .files = threeFiles, .removed = {}},
        {.situation = "no colon", .preference = "", .kind = DUMP_TEXT, .files = threeFiles, .removed = {}},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.situation);
        clearDumps();
        createFiles(row.files);
        Names expectedFiles = listDumpFiles();
        std::erase_if(expectedFiles, [&](const std::string& name) { return std::ranges::count(row.removed, name); });
        // The comment must have no effect, although it contains the key.
        std::ofstream(PREF_SETTINGS_FILE) << " # DumpFileRetentionCount: 1 is too small\n"
                                          << "Other:0\nDumpFileRetentionCount" << row.preference << "\n";

        EXPECT_EQ(Dump_PurgeDumpFilesUnix("S1", row.kind), RM_STATUS_OK);

        EXPECT_EQ(listDumpFiles(), expectedFiles);
    }

    // Values above 500 are not valid, so the default of 10 dumps is used. Nine old files stay, because the next dump
    // will be the tenth.
    clearDumps();
    for (int i = 0; i < 12; ++i)
        writeDumpFile("h_S1_" + std::to_string(i) + ".bin");
    ASSERT_EQ(RM_SetDumpRetentionCount(LOCAL_HOST, {}, 600), RM_STATUS_OK);
    EXPECT_EQ(Dump_PurgeDumpFiles("S1", NEWER_ADAPTER), RM_STATUS_OK);
    EXPECT_EQ(listDumpFiles().size(), DEFAULT_RETENTION_COUNT - 1);

    // Users who are not root can write the file with the preferences. So this file can be very large, but must not use
    // up the memory of the process. It cannot be read, so the allowed number is unknown, and all ten dumps must stay.
    writeDumpFile("h_S1_new.bin");
    constexpr off_t ONE_TERABYTE = off_t(1) << 40;
    ASSERT_EQ(truncate(PREF_SETTINGS_FILE, ONE_TERABYTE), 0);
    EXPECT_EQ(Dump_PurgeDumpFiles("S1", NEWER_ADAPTER), RM_STATUS_OK);
    EXPECT_EQ(listDumpFiles().size(), DEFAULT_RETENTION_COUNT);

    // A directory in place of the file contains no number, so the default is used: one file makes room for a new dump.
    std::filesystem::remove(PREF_SETTINGS_FILE);
    std::filesystem::create_directory(PREF_SETTINGS_FILE);
    EXPECT_EQ(Dump_PurgeDumpFiles("S1", NEWER_ADAPTER), RM_STATUS_OK);
    EXPECT_EQ(listDumpFiles().size(), DEFAULT_RETENTION_COUNT - 1);
}

TEST_F(DumpDirectory, DeletesAllFilesOfPortAndNoOthers)
{
    const HBA_NAME newer = wwpnOf(port(NEWER_ADAPTER)), older = wwpnOf(port(OLDER_ADAPTER)),
                   fcoe = wwpnOf(port(BRONDEL_FCOE));
    const std::string serial = port(NEWER_ADAPTER)->serialNumber, wwpn = formatPortDumpId(older);
    createFiles({
        // The five files of the newer adapter: only the text about a temperature event has the WWPN in its name. The
        // character '!' makes a file read-only.
        "a_" + serial + "_1.txt",
        "b_" + serial + "_1.bin",
        serial + "_fwlog_1.txt",
        "a_" + formatPortDumpId(newer) + "_1.txt",
        "!a_" + serial + "_2.txt",
        // A file of a different adapter, whose serial number has one more digit
        "a_" + serial + "0_1.txt",
        // Two files of the older adapter
        "a_" + wwpn + "_1.dmp",
        "a_" + wwpn + "_1.cee",
        // One file of the FCoE port
        "a_" + formatPortDumpId(fcoe) + "_1.txt",
        // An unfinished file, a read-only unfinished file, and a file with a similar name
        "h_1.core.part",
        "!h_2.core.part",
        "h_3.core.part.1",
    });

    // Five of the twelve files are deleted: the file of the FCoE port, and four files of the newer adapter. The
    // read-only dump stays.
    EXPECT_EQ(RM_DeleteDumpFiles(LOCAL_HOST, fcoe), RM_STATUS_OK);
    EXPECT_EQ(RM_DeleteDumpFiles(LOCAL_HOST, newer), RM_STATUS_OK);
    EXPECT_THAT(listDumpFiles(), testing::SizeIs(12 - 5));

    // Now the files of the older adapter and the unfinished file are deleted. Four files remain.
    EXPECT_EQ(RM_DeleteDumpFiles(LOCAL_HOST, older), RM_STATUS_OK);
    EXPECT_EQ(Dump_CleanupDumpDir(), RM_STATUS_OK);
    EXPECT_THAT(listDumpFiles(),
                ElementsAre("a_" + serial + "0_1.txt", "a_" + serial + "_2.txt", "h_2.core.part", "h_3.core.part.1"));

    // These serial numbers would make a file name ambiguous. So the id is the same as without a serial number.
    for (const char* invalidSerial : {"", "N/A", "A B", "A_B"})
        EXPECT_EQ(formatSerialNumberAsDumpId(invalidSerial), "NO_SERIAL_NUM") << '"' << invalidSerial << '"';
}

TEST_F(DumpDirectory, KeepsFilesOfOtherAdaptersIfSerialNumberCannotBeRead)
{
    // All adapters without a serial number have the same id in their file names, NO_SERIAL_NUM. So if a serial number
    // cannot be read, files with this id may belong to other adapters.
    const HBA_NAME name = wwpnOf(port(NEWER_ADAPTER));
    const std::string serial = port(NEWER_ADAPTER)->serialNumber;
    const std::string fileWithSerial = "h_" + serial + "_1.txt", fileWithoutSerial = "h_NO_SERIAL_NUM_1.txt";
    const struct {
        const char* description;
        std::string serial;
        bool isReadable;
        RM_STATUS expectedDeleteStatus;
        Names remainingFiles;  // after a new dump has replaced the old one, and after a user has deleted all dumps
    } rows[] = {
        {.description = "adapter with a serial number",
         .serial = serial,
         .isReadable = true,
         .expectedDeleteStatus = RM_STATUS_OK,
         .remainingFiles = {fileWithoutSerial}},
        {.description = "adapter without a serial number",
         .serial = "",
         .isReadable = true,
         .expectedDeleteStatus = RM_STATUS_OK,
         .remainingFiles = {fileWithSerial}},
        {.description = "the serial number cannot be read",
         .serial = serial,
         .isReadable = false,
         .expectedDeleteStatus = RM_STATUS_ERROR_MAILBOX_FAILED,
         .remainingFiles = {fileWithoutSerial, fileWithSerial}},
    };
    std::ofstream(PREF_SETTINGS_FILE) << RETENTION_KEY << ":1\n";  // so that a new dump replaces the old dump
    for (const auto& row : rows) {
        SCOPED_TRACE(row.description);
        simulatedAdapters().restoreInitialState();
        copyText(port(NEWER_ADAPTER)->serialNumber, row.serial);
        if (!row.isReadable)
            sim::injectFault({.board = port(NEWER_ADAPTER)->board,
                              .call = "GetVPDInfo",
                              .times = sim::ALL_CALLS,
                              .result = KDL_FAILED});
        initializeLocalAdapters();  // reads the serial number again

        // A new dump replaces the old dump of this adapter. The names of the old files end with "_1.txt".
        clearDumps();
        createFiles({fileWithSerial, fileWithoutSerial});
        EXPECT_EQ(RM_GenerateDump(LOCAL_HOST, name), RM_STATUS_OK);
        EXPECT_THAT(listDumpFiles("_1.txt"), testing::UnorderedElementsAreArray(row.remainingFiles));

        // A user deletes all dumps of this adapter.
        clearDumps();
        createFiles({fileWithSerial, fileWithoutSerial});
        EXPECT_EQ(RM_DeleteDumpFiles(LOCAL_HOST, name), row.expectedDeleteStatus);
        EXPECT_THAT(listDumpFiles("_1.txt"), testing::UnorderedElementsAreArray(row.remainingFiles));

        sim::removeAllFaults();
    }
}

TEST_F(DumpDirectory, NeitherOverwritesFilesNorFollowsLinks)
{
    // Another user tries to make the library overwrite the file "victim", by links with the names that dumps of the
    // next minute would have.
    constexpr int SECONDS = 60;
    std::ofstream("/tmp/victim") << "precious";
    Names links;
    // The names contain the time in seconds. Each link uses the first free name, so the next link gets the name of the
    // next second.
    for (int i = 0; i < SECONDS; ++i) {
        constexpr const char* IMAGE[] = {".bin"};
        std::string base;
        ASSERT_EQ(findUnusedDumpPath(prependHostName("S1_"), IMAGE, base), RM_STATUS_OK);
        std::filesystem::create_symlink("/tmp/victim", links.emplace_back(base + ".bin"));
    }

    // Two dumps are created, each with a text and an image. Their files must get names that no link has.
    for (int i = 0; i < 2; ++i) {
        DumpFileSet files(OTHER_NEWER_ADAPTER);
        ASSERT_EQ(files.create("S1"), RM_STATUS_OK);
        fputs("image", files.image);
        EXPECT_EQ(files.flushImageToDisk(), RM_STATUS_OK);
    }
    EXPECT_EQ(listDumpFiles(".txt").size(), 2u);
    EXPECT_THAT(listDumpFiles().back(), testing::MatchesRegex(".+_S1_[0-9]{6}-[0-9]{6}\\.txt"));
    EXPECT_EQ(readDumpFile(listDumpFiles(".bin").back()), "image");
    EXPECT_EQ(std::filesystem::file_size("/tmp/victim"), strlen("precious"));

    // A file cannot be created if there already is a link or a file with its name.
    FILE* text = nullptr;
    EXPECT_EQ(Dump_CreateDumpFile(links[0].c_str(), &text), RM_STATUS_ERROR_CREATE_DUMP);

    // A dump of an older adapter also needs a file for records. Without a pointer for this file, no file is created.
    constexpr bool NOT_TEXT_ONLY = false;
    FILE** const noRecords = nullptr;
    EXPECT_EQ(Dump_CreateDumpFiles("S2", &text, noRecords, nullptr, nullptr, OLDER_ADAPTER, NOT_TEXT_ONLY),
              RM_STATUS_ERROR_CREATE_DUMP);
    constexpr size_t FILES_OF_TWO_DUMPS = 4;
    EXPECT_EQ(listDumpFiles().size(), SECONDS + FILES_OF_TWO_DUMPS) << "the links, and the files of the two dumps";
}

TEST_F(DumpDirectory, IsNotUsedIfAnotherUserHasReplacedItByLink)
{
    // A user who is not root has removed the dump directory, and has created a link with its name. The link leads to
    // another directory with a file.
    constexpr uid_t OTHER_USER = 1;
    std::filesystem::create_directory("/tmp/elsewhere");
    std::ofstream("/tmp/elsewhere/h_S1_1.txt") << "precious";
    std::filesystem::remove(DUMP_PATH_DEFAULT);
    std::filesystem::create_symlink("/tmp/elsewhere", DUMP_PATH_DEFAULT);
    ASSERT_EQ(lchown(DUMP_PATH_DEFAULT, OTHER_USER, OTHER_USER), 0);

    // The library must not follow the link. Deleting still returns RM_STATUS_OK, as it always does if there is nothing
    // to delete. listDumpFiles() follows the link, and finds the unchanged file.
    uint32_t buffer = 0, length = 0, size = 0;
    EXPECT_EQ(Dump_DeleteDumpFilesUnix("S1", DUMP_TEXT), RM_STATUS_OK);
    EXPECT_EQ(RM_GenerateDump(LOCAL_HOST, wwpnOf(port(OTHER_NEWER_ADAPTER))), RM_STATUS_ERROR_CREATE_DUMP);
    EXPECT_EQ(CRM_GetDumpFile("h_S1_1.txt", 0, &buffer, &length, &size), RM_STATUS_ERROR_FILE_NOT_FOUND);
    EXPECT_THAT(listDumpFiles(), ElementsAre("h_S1_1.txt"));

    // The link is removed. Now there is no dump directory, and the next dump creates it.
    std::filesystem::remove(DUMP_PATH_DEFAULT);
    RM_DUMP_FILE_LIST list{};
    EXPECT_EQ(RM_GetDumpFileNames(LOCAL_HOST, {}, &list), RM_STATUS_ERROR_FILE_NOT_FOUND);
    EXPECT_EQ(RM_GenerateDump(LOCAL_HOST, wwpnOf(port(OTHER_NEWER_ADAPTER))), RM_STATUS_OK);
}

TEST_F(DumpDirectory, ReportsItsSettingsAndFiles)
{
    constexpr HBA_NAME ANY_PORT{};  // these settings do not belong to a port

    // The number of dumps that are kept. Reading it for the first time stores the default. A number above 500 can be
    // stored, too, but then the next dump uses the default.
    int32_t count = 0;
    EXPECT_EQ(RM_GetDumpRetentionCount(LOCAL_HOST, ANY_PORT, &count), RM_STATUS_OK);
    EXPECT_EQ(count, int32_t{DEFAULT_RETENTION_COUNT});
    std::string preferences;
    readWholeFile(PREF_SETTINGS_FILE, preferences);
    EXPECT_EQ(preferences, "DumpFileRetentionCount:10\n");
    EXPECT_EQ(RM_SetDumpRetentionCount(LOCAL_HOST, ANY_PORT, 600), RM_STATUS_OK);
    EXPECT_EQ(RM_GetDumpRetentionCount(LOCAL_HOST, ANY_PORT, &count), RM_STATUS_OK);
    EXPECT_EQ(count, 600);

    // The path of the dump directory can be read, but not changed. RmDiag.h requires a buffer that is larger than the
    // path by this number of bytes.
    constexpr size_t REQUIRED_EXTRA_SIZE = 6;
    char directory[256];
    const auto smallestSize = uint32_t(strlen(DUMP_PATH_DEFAULT) + REQUIRED_EXTRA_SIZE);
    EXPECT_EQ(RM_GetDumpDirectoryA(LOCAL_HOST, ANY_PORT, directory, smallestSize - 1),
              RM_STATUS_ERROR_BUFFER_TOO_SMALL);
    EXPECT_EQ(RM_GetDumpDirectoryA(LOCAL_HOST, ANY_PORT, directory, smallestSize), RM_STATUS_OK);
    EXPECT_EQ(directory, std::string(VAR_OPT_PATH) + "/Dump");
    EXPECT_EQ(RM_SetDumpDirectory(LOCAL_HOST, ANY_PORT, "/tmp"), RM_STATUS_ERROR_NOT_SUPPORTED);

    // Dump files can be copied only from remote hosts.
    EXPECT_EQ(RM_GetDumpFile(LOCAL_HOST, ANY_PORT, "a"), RM_STATUS_ERROR_NOT_SUPPORTED);

    // The list of files. There are three files, and a directory, which does not count. The list has space for only two
    // names, but returns the number of all files.
    createFiles({"a", "b", "c"});
    std::filesystem::create_directory(getDumpPath("folder"));
    FileList files;
    EXPECT_EQ(files.read(), RM_STATUS_ERROR_BUFFER_TOO_SMALL);
    EXPECT_EQ(files.count(), 3u);
    EXPECT_THAT(files.name(1), testing::MatchesRegex("[abc]"));
}

TEST_F(DumpDirectory, ListsFilesOnlyAfterTheyAreComplete)
{
    // Other hosts copy the files that are listed, so the list must only contain complete files.
    const auto countListedFiles = [] {
        FileList files;
        EXPECT_EQ(files.read(), RM_STATUS_OK);
        return files.count();
    };

    // A dump on another thread has created two files (a text and the records), and is reading the memory of the
    // adapter.
    sim::HeldCall memoryRead({.call = "KDL_GetDriverDumpRegion"});
    auto status = std::async(std::launch::async, RM_GenerateDump, LOCAL_HOST, wwpnOf(port(CASKEL)));
    memoryRead.waitUntilCallIsMade();
    EXPECT_EQ(listDumpFiles().size(), 2u);
    EXPECT_EQ(countListedFiles(), 0u);

    // A child process inherits the open files, and keeps them open. After the dump is complete, its files must be
    // listed nevertheless.
    const ChildProcess child([] { pause(); });
    memoryRead.release();
    EXPECT_EQ(status.get(), RM_STATUS_OK);
    EXPECT_EQ(countListedFiles(), 2u);
}

TEST_F(DumpDirectory, SendsOnlyRequestedFileInPieces)
{
    writeDumpFile("first", "aaaabb");
    writeDumpFile("second", "ccccdd");
    std::filesystem::create_symlink("first", getDumpPath("link"));
    std::filesystem::create_hard_link(getDumpPath("second"), getDumpPath("twin"));
    mkfifo(getDumpPath("pipe").c_str(), 0644);

    // The result of readPiece(), which reads up to four bytes of a dump file.
    struct Piece {
        RM_STATUS status;
        std::string data;
        bool operator==(const Piece&) const = default;
    };
    // CRM_GetDumpFile() returns both sizes as big-endian numbers. The offset 0 stands for the first piece of the file,
    // and any other offset for the next piece.
    uint32_t fileSize = 0;
    const auto readPiece = [&](const std::string& name, int offset) -> Piece {
        char buffer[4];
        uint32_t length = sizeof buffer;
        const RM_STATUS status = CRM_GetDumpFile(name.c_str(), offset, buffer, &length, &fileSize);
        return {status, status == RM_STATUS_OK ? std::string(buffer, byteSwap(length)) : ""};
    };

    // Names that lead out of the directory, or are too long
    for (const std::string& name : Names{"", ".", "..", "../x", "/etc/passwd", std::string(256, 'a')})
        EXPECT_EQ(readPiece(name, 0).status, RM_STATUS_ERROR_INVALID_ARG) << name;

    // Links may lead to files that the user must not read. So the library opens neither symbolic links nor files with a
    // second name (hard links). It also refuses pipes and missing files.
    for (const char* name : {"link", "twin", "pipe", "missing"})
        EXPECT_EQ(readPiece(name, 0).status, RM_STATUS_ERROR_FILE_NOT_FOUND) << name;
    std::filesystem::remove(getDumpPath("twin"));

    // A file is opened when its first piece is read. So the second piece cannot be read first.
    EXPECT_EQ(readPiece("first", 4).status, RM_STATUS_ERROR) << "the file is not open";
    EXPECT_EQ(readPiece("first", 0), (Piece{RM_STATUS_OK, "aaaa"}));
    EXPECT_EQ(byteSwap(fileSize), 6u);

    // Only one file is open at a time. After the first piece of the second file was read, the first file can no longer
    // be continued.
    EXPECT_EQ(readPiece("second", 0), (Piece{RM_STATUS_OK, "cccc"}));
    EXPECT_EQ(readPiece("first", 4).status, RM_STATUS_ERROR) << "another file is open";
    EXPECT_EQ(readPiece("second", 4), (Piece{RM_STATUS_OK, "dd"}));
    EXPECT_EQ(readPiece("second", 6), (Piece{RM_STATUS_OK, ""})) << "the end of the file";
}
