// run: simhost
// run: threads
#include <map>
#include <thread>

#include "common/Log.h"
#include "rmapi/diag/dumps/DumpSections.h"
#include "rmapi/diag/dumps/tests/DumpTest.h"
#include "rmapi/events/tests/PortEventsTest.h"
#include "simulation/driverlibrary/DumpContents.h"
#include "simulation/testing/Processes.h"

using testing::HasSubstr;
using testing::Not;

namespace {

// A file of records as a support tool reads it: those of the host by their legends, those of the port by address.
struct Records {
    std::map<std::string, std::string> ofHost;
    std::map<uint32_t, std::string> ofPort;

    explicit Records(const std::string& file)
    {
        ByteReader in(file.data(), file.size());
        const auto data = [&](size_t size) {
            const uint8_t* bytes = in.take(size);
            return bytes ? std::string(bytes, bytes + size) : "";
        };
        const auto sizeOf = [&](bool isArray) {
            const size_t low = in.u8(), high = in.u16le();
            return isArray ? low * (high ? high : 256) : low | high << 8;
        };
        EXPECT_EQ(in.u32le(), 0x80u);
        for (uint8_t type; (type = in.u8()) != 0x82 && in.ok();) {
            if (type != 0x83) {
                const size_t size = sizeOf(type & 0x20);
                const uint32_t address = in.u32le();
                ofPort[address] = data(size);
                continue;
            }
            const uint8_t id = in.u8();
            std::string legend;
            while (const char character = char(in.u8()))
                legend += character;
            EXPECT_EQ(in.u8(), id);
            ofHost[legend] = data(sizeOf(id == 169));
            if (id >= 144 && id <= 146)
                in.skip(-in.position() % 4);
        }
        EXPECT_TRUE(in.ok() && in.remaining() == 0) << "it ends at " << in.position() << " of " << file.size();
    }
};

std::string memory(const sim::Port& port, uint32_t address, uint32_t size)
{
    std::string bytes(size, 0);
    for (uint32_t at = 0; at < size; at += 4)
        storeLe(&bytes[at], sim::dumpedWord(port->board, address + at));
    return bytes;
}

class Dumps : public DumpTest {};

}  // namespace

TEST_F(Dumps, EachKindGetsItsFiles)
{
    const struct {
        uint16_t kind;
        bool isBySerial;
        const char *ofUser, *ofDriver;
    } kinds[] = {
        {0xF900, false, ".dmp.txt", ".dmp.txt"}, {0xF100, false, ".dmp.txt", ".dmp.txt"},
        {0xE100, false, ".dmp.txt", ".dmp.txt"}, {0xFE05, false, ".cee.dmp.txt", ".cee.dmp.txt"},
        {0xE200, true, ".bin.txt", ""},          {0xE300, true, ".bin.txt", ""},
        {0xE260, true, ".bin.txt", ""},          {0xF400, true, ".bin.txt", ""},
        {0xF500, true, ".bin.txt", ""},
    };
    for (const auto& each : kinds) {
        SCOPED_TRACE(testing::Message() << std::hex << each.kind);
        const sim::Port& adapter = port(each.kind);
        clearDumps();
        ASSERT_EQ(generateDump(adapter), 0u);
        EXPECT_EQ(listExtensions(), each.ofUser);
        EXPECT_THAT(
            listDumpFiles()[0],
            HasSubstr("_" + (each.isBySerial ? adapter->serialNumber : formatPortDumpId(wwpnOf(adapter))) + "_"));
        EXPECT_TRUE(readSingleDumpFile(".txt").ends_with("Dump File End\n"));
        EXPECT_TRUE(isOnline(adapter));

        clearDumps();
        EXPECT_EQ(generateDriverDump(adapter), 0u);
        EXPECT_EQ(listExtensions(), each.ofDriver);
        EXPECT_EQ(sim::environmentOf(adapter),
                  each.isBySerial ? sim::AdapterState::Online : sim::AdapterState::WarmStart);
        if (!each.isBySerial) {
            EXPECT_EQ(Records(readSingleDumpFile(".dmp")).ofPort.size(), each.kind == 0xF900 ? 0u : 4u);
        }
    }
}

TEST_F(Dumps, TheRecordsHoldTheAdaptersMemory)
{
    const sim::Port& adapter = port(0xF100);
    adapter.changeSetting("event-log-piece", "1024");
    write(MODPROBE_FILE, "\noptions other a=1\noptions frfc frfc_link_speed=4\n");
    ASSERT_EQ(generateDump(adapter), 0u);

    Records records(readSingleDumpFile(".dmp"));
    const std::map<uint32_t, std::string> regions = {{0x800000, memory(adapter, 0x800000, 500)},
                                                     {0x810000, memory(adapter, 0x810000, 256)},
                                                     {0x820000, memory(adapter, 0x820000, 512)},
                                                     {0xC0003800, memory(adapter, 0x830000, 96)}};
    EXPECT_TRUE(records.ofPort == regions);
    EXPECT_EQ(records.ofHost["SLI Interface Structures: Cmd/Rsp Rings"], memory(adapter, 0x60000, 640));
    EXPECT_EQ(records.ofHost["SLI Interface Structures: Mailbox"], memory(adapter, 0x30000, 256));
    EXPECT_EQ(records.ofHost["HBA Information: Adapter Serial Number"],
              "Adapter Serial Number: " + std::string(adapter->serialNumber) + '\0');
    EXPECT_EQ(records.ofHost["Config Region Data: Config Region 4: Wake-up Params"].size(), 60u);
    std::string events;
    while (events.size() < 2600)
        events += char(sim::loggedByte(events.size()));
    EXPECT_EQ(records.ofHost["Non-Volatile Log Data: "], events);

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

TEST_F(Dumps, SectionsAreLeftOutOnRequestOrWhenTheyCannotBeRead)
{
    const sim::Port& adapter = port(0xF100);
    Options.debugMode = 0x70;
    sim::injectFault({.command = 0x37, .result = 0xFC, .status = 0xFC});
    EXPECT_EQ(generateDump(adapter), 0u);
    Options.debugMode = 0;
    EXPECT_EQ(Records(readSingleDumpFile(".dmp")).ofHost.size(), 9u);
    EXPECT_THAT(readSingleDumpFile(".txt"),
                testing::AllOf(HasSubstr(": NV Log not supported by the driver\n"), Not(HasSubstr("Dump Table")),
                               Not(HasSubstr("Config Region"))));

    const std::vector<uint32_t> endless(3000, 0x01000000);
    uint32_t words = 0;
    EXPECT_EQ(Dump_CheckDumpTable(adapter->board, &words), 0u);
    EXPECT_EQ(words, 12u);
    adapter.writeBlob("memory/00003000", endless.data(), 4 * endless.size());
    EXPECT_EQ(Dump_CheckDumpTable(adapter->board, &words), 36u);
    EXPECT_EQ(Dump_CheckDumpTable(port(0xF900)->board, &words), 36u);
}

TEST_F(Dumps, TheChipTellsItsLogsAndWorksAgain)
{
    const sim::Port& adapter = port(0xFE05);
    adapter.changeSetting("fcoe-chip.log-lines", "6");
    const std::string line = "\n" + std::string(75, '-');
    ASSERT_EQ(generateDump(adapter), 0u);
    EXPECT_TRUE(hasInOrder(readSingleDumpFile(".cee"),
                           {"(CEE) Log: \n \n\nLogId   Entries   Size   Name\n-----",
                            "\n\nLog 0: ", line + "\n  0: ", "\n  5: ", "\n\nLog 1: ", line + "\n  2: ", "\n  3: ",
                            "\n  0: ", "\n  1: ", "\n\nPanic Log Registers" + line + "\nType         = ",
                            "\nRegsGp[1f]   = ", "\n\nPanic Log Entries", "\n\nDump File End\n"}));
    for (const char* damage : {"table-size", "log-count", "log-head", "panic-size", "panic-entries", "texts"}) {
        adapter.changeSetting("fcoe-chip.damage", damage);
        EXPECT_EQ(generateDump(adapter), 0u) << damage;
        EXPECT_FALSE(sim::fcoeChipOf(adapter).isInMaintenance) << damage;
    }
}

TEST_F(Dumps, EachWaitingDumpGetsItsOwnFiles)
{
    const sim::Port& adapter = port(0xE200);
    const auto expectImage = [](const std::string& name, const std::string& text, uint32_t size, uint8_t fill) {
        const std::string file = readDumpFile(name);
        const size_t image = (text.size() + 6) / 4 * 4 + 8, padded = (size + 3) / 4 * 4;
        ASSERT_EQ(file.size(), image + padded + 4) << name;
        EXPECT_EQ(file.c_str(), "\xF0" + text);
        EXPECT_EQ(loadLe<uint32_t>(&file[image - 4]), padded);
        EXPECT_EQ(file.substr(image + size - 1),
                  char(fill) + std::string(padded - size, 0) + std::string("\x82\0\0\0", 4));
    };
    crashFirmware(adapter, 3001);
    crashFirmware(adapter, 70002);
    adapter.changeSetting("dump-size", "4000");
    ASSERT_EQ(generateDump(adapter), 0u);
    ASSERT_EQ(listExtensions(), ".bin.txt.bin.txt.bin.txt");
    const std::string byUser = "Dump initiated and retrieved by Dovove Quellon.";
    expectImage(listDumpFiles()[0], byUser, 3001, 0xD5);
    expectImage(listDumpFiles()[2], byUser, 70002, 0xD6);
    expectImage(listDumpFiles()[4], byUser, 4000, 0xD7);
    EXPECT_TRUE(hasInOrder(readDumpFile(listDumpFiles()[1]),
                           {"\n Service Processor Firmware Name: ", "\n FC FCODE Version: "}));

    clearDumps();
    crashFirmware(adapter, 3003);
    crashFirmware(adapter, 3004);
    ASSERT_EQ(generateDriverDump(adapter), 0u);
    ASSERT_EQ(listExtensions(), ".bin.txt.bin.txt");
    expectImage(listDumpFiles()[2], "Dump initiated by firmware and retrieved by Dovove Quellon.", 3004, 0xD9);
    EXPECT_FALSE(hasWaitingDump(adapter));
}

TEST_F(Dumps, AClientHearsOfTheDriversDumpWhenItIsWritten)
{
    const sim::Port& adapter = port(0xF400);
    Registrations client;
    ASSERT_EQ(client.add(wwpnOf(adapter), PORT_EVENT_DUMP), 0u);
    crashFirmware(adapter, 4000);
    ASSERT_EQ(adapterctl("dump " + std::to_string(adapter->board)), 0);
    ASSERT_TRUE(waitForEvent());
    EXPECT_EQ(listExtensions(), ".bin.txt");
}

TEST_F(Dumps, ATemperatureEventDuringAUsersDumpSpoilsNeither)
{
    const sim::Port &slow = port(0xFE00), &hot = port(0xF100);
    sim::injectFault({.call = "KDL_GetDriverDumpRegion", .delayMs = 300, .takesEffect = true});
    std::jthread user([&] { EXPECT_EQ(generateDump(slow), 0u); });
    while (sim::callCount(slow->board, "KDL_GetDriverDumpRegion") == 0)
        usleep(1000);
    EXPECT_EQ(Dump_TemperatureDumpEpt(hot->board, 2, 93), 0u);
    user.join();

    EXPECT_EQ(Records(readSingleDumpFile(".dmp")).ofPort.size(), 4u);
    const Names texts = listDumpFiles(".txt");
    ASSERT_EQ(texts.size(), 2u);
    EXPECT_TRUE(readDumpFile(texts[0]).starts_with(
        " WARNING: HBA Temperature Event:\n Event Type  = 2 (Threshold)\n Temperature = 93\n\nRevision Information"));

    clearDumps();
    sim::injectFault({.call = "HBA_GetAdapterAttributes", .result = 1});
    EXPECT_EQ(Dump_TemperatureDumpEpt(hot->board, 1, 101), 1u);
    EXPECT_EQ(readSingleDumpFile(".txt"),
              " Fatal Temperature Event; cannot obtain adapter information.\nDump File End\n");
}
