// CTest runs this file on a simulated host.
// ./test.sh tsan also runs this file, to find data races.
#include <map>
#include <thread>

#include "common/Log.h"
#include "rmapi/diag/dumps/DumpSections.h"
#include "rmapi/diag/dumps/DumpWriters.h"
#include "rmapi/diag/dumps/tests/DumpTest.h"
#include "rmapi/events/tests/PortEventsTest.h"
#include "simulation/driverlibrary/DumpContents.h"
#include "simulation/testing/Processes.h"

using testing::HasSubstr;
using testing::Not;

namespace {

// Reads the records of a binary dump file. DumpWriters.h describes their format.
struct Records {
    std::map<std::string, std::string> ofHost;  // the key is the legend of the record, such as "HEADING: LABEL"
    std::map<uint32_t, std::string> ofPort;     // the key is an address in the memory of the adapter

    explicit Records(const std::string& file)
    {
        constexpr uint8_t RINGS_ID = 169;        // the only array among the records of the host
        constexpr uint8_t ARRAY_OF_PORT = 0x20;  // this bit is set in the type of an array
        ByteReader in(file.data(), file.size());
        const auto readData = [&](size_t size) {
            const uint8_t* bytes = in.take(size);
            return bytes ? std::string(bytes, bytes + size) : "";
        };
        const auto readSize = [&](bool isArray) {
            const size_t firstByte = in.u8(), otherBytes = in.u16le();
            return isArray ? firstByte * (otherBytes ? otherBytes : 256) : firstByte | otherBytes << 8;
        };
        EXPECT_EQ(in.u32le(), uint32_t{SID_BEGIN});
        for (uint8_t type = in.u8(); type != SID_END && in.ok(); type = in.u8()) {
            if (type != SID_LEGEND) {
                const size_t size = readSize(type & ARRAY_OF_PORT);
                const uint32_t address = in.u32le();
                ofPort[address] = readData(size);
                continue;
            }
            const uint8_t id = in.u8();
            std::string legend;
            while (const char character = char(in.u8()))
                legend += character;
            EXPECT_EQ(in.u8(), id) << "the id follows again after the legend";
            ofHost[legend] = readData(readSize(id == RINGS_ID));
            if (id >= SID_REVISION && id <= SID_DRIVER_PARAMS)  // texts, with zeros up to a multiple of 4 bytes
                in.skip(-in.position() % 4);
        }
        EXPECT_TRUE(in.ok() && in.remaining() == 0)
            << "the records end at byte " << in.position() << " of " << file.size();
    }
};

std::string getMemory(const sim::Port& port, uint32_t address, uint32_t size)
{
    std::string bytes(size, 0);
    for (uint32_t offset = 0; offset < size; offset += 4)
        storeLe(&bytes[offset], sim::dumpedWord(port->board, address + offset));
    return bytes;
}

class Dumps : public DumpTest {
protected:
    struct ExpectedImage {
        std::string text;  // says who has requested the dump
        uint32_t size;
        uint8_t content;  // the simulated firmware fills the dump with this byte
    };
    // Checks the image file of a newer adapter's dump. DumpObject.h describes the format of this file.
    static void expectImageFile(const std::string& name, const ExpectedImage& image)
    {
        constexpr size_t WORD_SIZE = 4;
        const auto roundUpToWords = [](size_t size) { return (size + WORD_SIZE - 1) / WORD_SIZE * WORD_SIZE; };
        const std::string file = readDumpFile(name);
        const size_t textSize = roundUpToWords(1 + image.text.size() + 2);  // SID_TEXT, the text, at least two zeros
        const size_t sizeOffset = textSize + WORD_SIZE;                     // after SID_IMAGE, which marks the image
        const size_t imageOffset = sizeOffset + WORD_SIZE;
        const size_t paddedSize = roundUpToWords(image.size);
        ASSERT_EQ(file.size(), imageOffset + paddedSize + WORD_SIZE) << name;
        EXPECT_EQ(file.c_str(), "\xF0" + image.text);
        EXPECT_EQ(loadLe<uint32_t>(&file[sizeOffset]), paddedSize);
        EXPECT_EQ(file.substr(imageOffset + image.size - 1),
                  char(image.content) + std::string(paddedSize - image.size, 0) + std::string("\x82\0\0\0", WORD_SIZE))
            << "the last byte of the image, and what follows it";
    }
};

}  // namespace

TEST_F(Dumps, HaveFilesThatAdapterKindNeeds)
{
    const char* const TEXT_AND_RECORDS = ".dmp.txt";
    const char* const TEXT_RECORDS_AND_CHIP_LOG = ".cee.dmp.txt";
    const char* const TEXT_AND_IMAGE = ".bin.txt";
    const char* const NO_FILES = "";  // the firmware has not stored a dump
    const struct {
        uint16_t deviceId;
        bool isNewer;
        const char* expectedFiles;        // the extensions of the files if a user requests the dump
        const char* expectedDriverFiles;  // the extensions of the files if the driver requests the dump
    } rows[] = {
        {.deviceId = DRAXIL,
         .isNewer = false,
         .expectedFiles = TEXT_AND_RECORDS,
         .expectedDriverFiles = TEXT_AND_RECORDS},
        {.deviceId = PELLIX,
         .isNewer = false,
         .expectedFiles = TEXT_AND_RECORDS,
         .expectedDriverFiles = TEXT_AND_RECORDS},
        {.deviceId = SILVAR,
         .isNewer = false,
         .expectedFiles = TEXT_AND_RECORDS,
         .expectedDriverFiles = TEXT_AND_RECORDS},
        {.deviceId = TAMREL,
         .isNewer = false,
         .expectedFiles = TEXT_RECORDS_AND_CHIP_LOG,
         .expectedDriverFiles = TEXT_RECORDS_AND_CHIP_LOG},
        {.deviceId = DIREZOV_G5, .isNewer = true, .expectedFiles = TEXT_AND_IMAGE, .expectedDriverFiles = NO_FILES},
        {.deviceId = DIREZOV_G6, .isNewer = true, .expectedFiles = TEXT_AND_IMAGE, .expectedDriverFiles = NO_FILES},
        {.deviceId = DIREZOV_FCOE, .isNewer = true, .expectedFiles = TEXT_AND_IMAGE, .expectedDriverFiles = NO_FILES},
        {.deviceId = ZEVUDE, .isNewer = true, .expectedFiles = TEXT_AND_IMAGE, .expectedDriverFiles = NO_FILES},
        {.deviceId = ZEVUDE_PLUS, .isNewer = true, .expectedFiles = TEXT_AND_IMAGE, .expectedDriverFiles = NO_FILES},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "device id 0x" << std::hex << row.deviceId);
        const sim::Port& adapter = port(row.deviceId);

        // A user requests the dump. The names of its files contain the id of the adapter or port.
        clearDumps();
        ASSERT_EQ(generateDump(adapter), RM_STATUS_OK);
        EXPECT_EQ(listExtensions(), row.expectedFiles);
        const std::string id = row.isNewer ? adapter->serialNumber : formatPortDumpId(wwpnOf(adapter));
        EXPECT_THAT(listDumpFiles()[0], HasSubstr("_" + id + "_"));
        EXPECT_TRUE(readSingleDumpFile(".txt").ends_with("Dump File End\n"));
        EXPECT_TRUE(isOnline(adapter));

        // The driver requests the dump, and restarts an older adapter afterwards.
        clearDumps();
        EXPECT_EQ(generateDriverDump(adapter), RM_STATUS_OK);
        EXPECT_EQ(listExtensions(), row.expectedDriverFiles);
        EXPECT_EQ(sim::getAdapterStateAfterRestart(adapter),
                  row.isNewer ? sim::AdapterState::Online : sim::AdapterState::WarmStart);

        // The dump of an older adapter has a record for each area of memory that the dump table of the adapter lists.
        // The simulated tables list four areas that can be read.
        if (!row.isNewer) {
            const size_t areasInDumpTable = row.deviceId == ADAPTER_WITHOUT_DUMP_TABLE ? 0 : 4;
            EXPECT_EQ(Records(readSingleDumpFile(".dmp")).ofPort.size(), areasInDumpTable);
        }
    }
}

TEST_F(Dumps, ContainMemoryAndInformationOfOlderAdapter)
{
    const sim::Port& adapter = port(PELLIX_ADAPTER);
    adapter.changeSetting("event-log-piece", "1024");  // so that the event log must be read in blocks
    write(MODPROBE_FILE, "\noptions other a=1\noptions frfc frfc_link_speed=4\n");
    ASSERT_EQ(generateDump(adapter), RM_STATUS_OK);
    Records records(readSingleDumpFile(".dmp"));

    // The file must have a record for each of the four areas in the adapter's dump table. The last entry contains an
    // indirect address: its highest bit says that the adapter stores the address of the area, 0x830000, at 0x3800. The
    // record also begins with the indirect address, but contains the memory from 0x830000 on.
    constexpr uint32_t INDIRECT_ADDRESS = 0xC0003800;
    const std::map<uint32_t, std::string> expectedMemory = {{0x800000, getMemory(adapter, 0x800000, 500)},
                                                            {0x810000, getMemory(adapter, 0x810000, 256)},
                                                            {0x820000, getMemory(adapter, 0x820000, 512)},
                                                            {INDIRECT_ADDRESS, getMemory(adapter, 0x830000, 96)}};
    EXPECT_TRUE(records.ofPort == expectedMemory) << "the records contain other memory";

    // The records also contain data structures of the driver. The simulated driver fills them with invented bytes,
    // which getMemory() returns for these two addresses. The sizes are those of the simulated driver.
    constexpr uint32_t RINGS = 0x60000, MAILBOX = 0x30000;
    constexpr uint32_t RINGS_SIZE = 640, MAILBOX_SIZE = 256;
    EXPECT_EQ(records.ofHost["SLI Interface Structures: Cmd/Rsp Rings"], getMemory(adapter, RINGS, RINGS_SIZE));
    EXPECT_EQ(records.ofHost["SLI Interface Structures: Mailbox"], getMemory(adapter, MAILBOX, MAILBOX_SIZE));

    // Other records contain data about the adapter, and data from its flash: a configuration region and the event log.
    EXPECT_EQ(records.ofHost["HBA Information: Adapter Serial Number"],
              "Adapter Serial Number: " + std::string(adapter->serialNumber) + '\0');
    constexpr size_t WAKEUP_RECORD_SIZE = 60;
    constexpr size_t EVENT_LOG_SIZE = 2600;  // of a simulated adapter
    EXPECT_EQ(records.ofHost["Config Region Data: Config Region 4: Wake-up Params"].size(), WAKEUP_RECORD_SIZE);
    std::string expectedEventLog;
    while (expectedEventLog.size() < EVENT_LOG_SIZE)
        expectedEventLog += char(sim::loggedByte(expectedEventLog.size()));
    EXPECT_EQ(records.ofHost["Non-Volatile Log Data: "], expectedEventLog);

    // The second file of the dump is a text. It has these sections, in this order. The section about the configuration
    // file only lists the options of our driver.
    EXPECT_TRUE(hasInOrder(readSingleDumpFile(".txt"),
                           {"Revision Information: OS Version\n ",
                            "Driver Version\n Driver Type: Linux frfc\n Driver Name: frfc\n",
                            " Dovove Quellon Version: 14.0.326.24\n KDL Lib Version: 2.0.14.0\n\n",
                            "HBA Information: Adapter Model\n Model: KZ8000\n Description: Dovove",
                            " Firmware Version: 2.02a2",
                            "\n Kernel FW Version: ",
                            " Boot Bios State: ",
                            " Port WWN: 10:00:",
                            "Link Module Serial Data: Page A2\n\n0000:",
                            " VendorOui:     ",
                            " nm\n\n Temperature: ",
                            "Driver Parameters: Table: \n IDX ",
                            "\n  00: ",
                            "Config File Entries: \n \n\n options frfc frfc_link_speed=4\n \n",
                            "Config Region 0: Non-volatile Params\n ",
                            "\n Flags       : ",
                            "Config Region 14: VPD\n Name: ",
                            " Non-Volatile Log Dump is included in the DMP file",
                            "Dump Table\n Addr=00000654: w0=00003000\n Addr=00003000: w0=01000000\n "
                            "Addr=00003004: w0=000001f4, w1=00800000",
                            "\n Addr=0000302c: w0=03000000\n\nDump File End\n"}));
}

TEST_F(Dumps, OmitSectionsOnRequestOrWithoutValidData)
{
    constexpr int READ_EVENT_LOG_STATUS = 0x37;  // a mailbox command
    const sim::Port& adapter = port(PELLIX_ADAPTER);

    // The debug options omit three groups of sections, and the event log cannot be read. Nine records remain: three
    // about software versions, five about the adapter, and one with the driver parameters.
    Options.debugMode = DEBUG_NO_REGION_DUMP | DEBUG_NO_MEMORY_DUMP | DEBUG_NO_SLI_DUMP;
    sim::injectFault({.command = READ_EVENT_LOG_STATUS,
                      .result = MAILBOX_STATUS_HARD_FAILURE,
                      .status = MAILBOX_STATUS_HARD_FAILURE});
    EXPECT_EQ(generateDump(adapter), RM_STATUS_OK);
    Options.debugMode = 0;
    EXPECT_EQ(Records(readSingleDumpFile(".dmp")).ofHost.size(), 9u);
    EXPECT_THAT(readSingleDumpFile(".txt"),
                testing::AllOf(HasSubstr(": NV Log not supported by the driver\n"), Not(HasSubstr("Dump Table")),
                               Not(HasSubstr("Config Region"))));

    // A dump also omits the memory of the adapter if the adapter has no valid dump table, which lists the areas of this
    // memory. Dump_CheckDumpTable() checks the table. This table is valid.
    uint32_t words = 0;
    EXPECT_EQ(Dump_CheckDumpTable(adapter->board, &words), RM_STATUS_OK);
    EXPECT_EQ(words, std::size(sim::DUMP_TABLE));

    // Now the adapter has a table without an end mark. The search for the end must give up.
    const char* const MEMORY_OF_TABLE = "memory/00003000";  // the simulated memory from sim::DUMP_TABLE_ADDRESS on
    constexpr size_t MORE_THAN_ALLOWED = 3000;              // a table may have up to 1024 entries
    const std::vector<uint32_t> endlessTable(MORE_THAN_ALLOWED, sim::DUMP_TABLE[0]);
    adapter.writeBlob(MEMORY_OF_TABLE, endlessTable.data(), sizeof(uint32_t) * endlessTable.size());
    EXPECT_EQ(Dump_CheckDumpTable(adapter->board, &words), RM_STATUS_ERROR_DUMP_NO_TABLE);

    EXPECT_EQ(Dump_CheckDumpTable(port(ADAPTER_WITHOUT_DUMP_TABLE)->board, &words), RM_STATUS_ERROR_DUMP_NO_TABLE);
}

TEST_F(Dumps, ContainLogsOfFcoeChipAndLeaveItInService)
{
    const sim::Port& adapter = port(ADAPTER_WITH_FCOE_CHIP);
    adapter.changeSetting("fcoe-chip.log-lines", "6");

    // Each of the two logs has received six lines. Log 1 has space for only four lines, so the last two lines have
    // replaced the entries 0 and 1. The dump must print the oldest entry first: 0 to 5, and 2, 3, 0, 1.
    const std::string underline = "\n" + std::string(75, '-');  // follows each title
    ASSERT_EQ(generateDump(adapter), RM_STATUS_OK);
    EXPECT_TRUE(hasInOrder(readSingleDumpFile(".cee"),
                           {"(CEE) Log: \n \n\nLogId   Entries   Size   Name\n-----", "\n\nLog 0: ",
                            underline + "\n  0: ", "\n  5: ", "\n\nLog 1: ", underline + "\n  2: ", "\n  3: ",
                            "\n  0: ", "\n  1: ", "\n\nPanic Log Registers" + underline + "\nType         = ",
                            "\nRegsGp[1f]   = ", "\n\nPanic Log Entries", "\n\nDump File End\n"}));

    // The chip reports logs with wrong sizes or texts. The dump must succeed nevertheless, and bring the chip back into
    // service.
    for (const char* damage : {"table-size", "log-count", "log-head", "panic-size", "panic-entries", "texts"}) {
        SCOPED_TRACE(damage);
        adapter.changeSetting("fcoe-chip.damage", damage);
        EXPECT_EQ(generateDump(adapter), RM_STATUS_OK);
        EXPECT_FALSE(sim::getFcoeChip(adapter).isInMaintenance);
    }
}

TEST_F(Dumps, SaveEachStoredDumpInItsOwnFiles)
{
    // The simulated firmware fills its first dump with the byte 0xD5, the second one with 0xD6, and so on. The library
    // must add zeros up to a multiple of four bytes.
    const sim::Port& adapter = port(DIREZOV_G5);

    // The adapter already stores two dumps. Then a user requests a dump, for which the firmware creates a third one.
    // All three dumps are saved.
    crashFirmware(adapter, 3001);
    crashFirmware(adapter, 70002);
    adapter.changeSetting("dump-size", "4000");  // the size of the new dump
    ASSERT_EQ(generateDump(adapter), RM_STATUS_OK);
    ASSERT_EQ(listExtensions(), ".bin.txt.bin.txt.bin.txt");
    const std::string byUser = "Dump initiated and retrieved by Dovove Quellon.";
    expectImageFile(listDumpFiles()[0], {.text = byUser, .size = 3001, .content = 0xD5});
    expectImageFile(listDumpFiles()[2], {.text = byUser, .size = 70002, .content = 0xD6});
    expectImageFile(listDumpFiles()[4], {.text = byUser, .size = 4000, .content = 0xD7});
    EXPECT_TRUE(hasInOrder(readDumpFile(listDumpFiles()[1]),
                           {"\n Service Processor Firmware Name: ", "\n FC FCODE Version: "}));

    // The driver requests a dump. Only the two stored dumps are saved, because the firmware does not create a new dump
    // for the driver.
    clearDumps();
    crashFirmware(adapter, 3003);
    crashFirmware(adapter, 3004);
    ASSERT_EQ(generateDriverDump(adapter), RM_STATUS_OK);
    ASSERT_EQ(listExtensions(), ".bin.txt.bin.txt");
    const std::string byFirmware = "Dump initiated by firmware and retrieved by Dovove Quellon.";
    expectImageFile(listDumpFiles()[2], {.text = byFirmware, .size = 3004, .content = 0xD9});
    EXPECT_FALSE(hasWaitingDump(adapter));
}

TEST_F(Dumps, DoNotReplaceDumpThatAdapterHasStored)
{
    // Only one dump is allowed. After a fault, the adapter stores a dump, which shows the reason of the fault. When a
    // user requests a dump, the library saves the stored dump, and deletes it on the adapter. Then the firmware creates
    // a second dump, which must not replace the first one.
    constexpr uint32_t ONE_DUMP = 1;
    const sim::Port& adapter = port(NEWER_ADAPTER);
    ASSERT_EQ(RM_SetDumpRetentionCount(LOCAL_HOST, wwpnOf(adapter), ONE_DUMP), RM_STATUS_OK);
    writeDumpFile("h_" + std::string(adapter->serialNumber) + "_1.bin");
    crashFirmware(adapter, 3001);
    ASSERT_EQ(generateDump(adapter), RM_STATUS_OK);
    EXPECT_EQ(listExtensions(), ".bin.txt.bin.txt") << "only the older file must be removed";

    // The next request removes all older dumps.
    ASSERT_EQ(generateDump(adapter), RM_STATUS_OK);
    EXPECT_EQ(listExtensions(), ".bin.txt");
}

TEST_F(Dumps, AreCompleteWhenClientIsNotified)
{
    const sim::Port& adapter = port(NEWER_ADAPTER);
    Registrations registrations;
    ASSERT_EQ(registrations.add(wwpnOf(adapter), PORT_EVENT_DUMP), RM_STATUS_OK);

    // The firmware crashes, and the driver reports that a dump is due. The library saves the dump.
    ASSERT_EQ(runAdapterctl("dump " + std::to_string(adapter->board)), 0);

    ASSERT_TRUE(waitForEvent());
    EXPECT_EQ(listExtensions(), ".bin.txt") << "the files must exist when the client receives the event";
}

TEST_F(Dumps, DoNotDisturbEachOtherOnTwoThreads)
{
    const sim::Port &slowAdapter = port(OLDER_ADAPTER), &hotAdapter = port(PELLIX_ADAPTER);

    // One thread saves the memory of an adapter, which takes some time. Meanwhile, this thread saves a text about a
    // temperature event of a second adapter.
    constexpr uint32_t CELSIUS = 93;
    sim::injectFault({.call = "KDL_GetDriverDumpRegion", .delayMs = 300, .callTakesEffect = true});
    std::jthread user([&] { EXPECT_EQ(generateDump(slowAdapter), RM_STATUS_OK); });
    while (sim::callCount(slowAdapter->board, "KDL_GetDriverDumpRegion") == 0)
        usleep(1000);
    EXPECT_EQ(Dump_TemperatureDumpEpt(hotAdapter->board, KDL_TEMPERATURE_WARNING, CELSIUS), RM_STATUS_OK);
    user.join();

    EXPECT_EQ(Records(readSingleDumpFile(".dmp")).ofPort.size(), 4u) << "the dump must contain all areas of memory";
    // The file names contain the WWPNs of the ports, and are sorted. The hot adapter has the lower WWPN, so the text
    // about its event comes first.
    const Names texts = listDumpFiles(".txt");
    ASSERT_EQ(texts.size(), 2u);
    EXPECT_TRUE(readDumpFile(texts[0]).starts_with(
        " WARNING: HBA Temperature Event:\n Event Type  = 2 (Threshold)\n Temperature = 93\n\nRevision Information"));

    // The attributes of the hot adapter cannot be read. The text must mention the event nevertheless.
    clearDumps();
    sim::injectFault({.call = "HBA_GetAdapterAttributes", .result = HBA_STATUS_ERROR});
    EXPECT_EQ(Dump_TemperatureDumpEpt(hotAdapter->board, KDL_TEMPERATURE_CRITICAL, CELSIUS), RM_STATUS_ERROR);
    EXPECT_EQ(readSingleDumpFile(".txt"),
              " Fatal Temperature Event; cannot obtain adapter information.\nDump File End\n");
}
