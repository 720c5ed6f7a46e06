// CTest runs this file on a simulated host.
#include "rmapi/adapters/flash/ConfigRegions.h"

#include <algorithm>
#include <string>
#include <vector>

#include "common/Log.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/config/port/FwParamFeatures.h"
#include "simulation/adapters/Control.h"
#include "simulation/adapters/Names.h"
#include "simulation/driverlibrary/config/ConfigSettings.h"
#include "simulation/testing/LocalAdapters.h"

namespace {

using Bytes = std::vector<uint8_t>;

// Mailbox commands. UPDATE_REGION writes a region, and also creates the space for it.
constexpr int ERASE_SECTOR = 0x01, READ_NAMES = 0x02, WRITE_NAMES = 0x03, DUMP_MEMORY = 0x17, UPDATE_REGION = 0x1B;

// The function of the driver library that reads and writes the contents of a region. Only older adapters need it.
constexpr char CALL_WITH_DATA[] = "KDL_IssueMboxWithRetryEx";
// The function that sends all other commands to older adapters.
constexpr char CALL_WITHOUT_DATA[] = "KDL_IssueMboxWithRetry";
// The function that reads a region of a newer adapter.
constexpr char DUMP_CALL[] = "KDL_IssueDumpMBox";
constexpr int32_t DUMP_UNREADABLE = 5;  // a result of KDL_IssueDumpMBox: the region cannot be read

constexpr int32_t MAILBOX_FAILED = 2;       // the call has failed; the mailbox status is the reason
constexpr uint32_t NEVER_WRITTEN = 0xFFF7;  // a mailbox status: the region was never written

// The adapter's memory contains a linked list of its programs. The position of the regions in flash depends on the
// address of the first program.
constexpr uint32_t PROGRAM_LIST = 0x79C;  // address of the list
constexpr uint32_t PROGRAM_ADDRESS = 8;   // offset of the program's flash address in a node of the list

constexpr uint8_t HARD_ADDRESS = 0x23;  // an AL_PA

// The names that a port uses until it loses its power. They differ from the names in its flash.
constexpr sim::NvParameters VOLATILE_NAMES = {.wwpn = {0x10, 9, 9, 9, 9, 9, 9, 9}, .wwnn = {0x20, 9, 9, 9, 9, 9, 9, 9}};

// Converts a name to bytes that tests can compare and print.
Bytes toBytes(const uint8_t (&name)[8])
{
    return {std::begin(name), std::end(name)};
}

// Returns test data for a region: the bytes first, first + 1, first + 2 and so on.
Bytes createImage(size_t size, int first)
{
    Bytes bytes(size);
    std::generate(bytes.begin(), bytes.end(), [&first] { return uint8_t(first++); });
    return bytes;
}

// The regions that contain settings for booting.
struct BootRegion {
    int number;
    size_t size;
    RM_STATUS (*read)(int board, void* image);
    RM_STATUS (*write)(int board, const void* image);
};
constexpr BootRegion BOOT_REGIONS[] = {
    {8, 60, BFS_ReadConfigRegion8_X86, BFS_WriteConfigRegion8_X86},
    {9, 88, BFS_ReadConfigRegion9, BFS_WriteConfigRegion9},
    {10, 256, BFS_ReadConfigRegion10, BFS_WriteConfigRegion10},
};
constexpr size_t REGION_8_SIZE = 60, REGION_9_SIZE = 88;
constexpr size_t REGION_8_SHORT_SIZE = 40;  // Region 8 has a second form, which is shorter.

class Regions : public StartedAdapterTest {
protected:
    Regions() { restoreDefaultOptions(); }
    ~Regions() override { restoreDefaultOptions(); }

    // Calls check(port) for each port that the driver library lists.
    template <typename Check>
    void forEachPort(Check check)
    {
        for (int i = 0; i < simulatedAdapters().portCount(); ++i) {
            sim::Port& port = simulatedAdapters().port(i);
            if (port->board < 0)
                continue;
            SCOPED_TRACE(port->model);
            check(port);
        }
    }

    static Bytes readStoredRegion(const sim::Port& port, int region)
    {
        Bytes content;
        port.readBlob("region/" + std::to_string(region), content);
        return content;
    }
    // From now on, the flash of the adapter has no space reserved for this region.
    static void removeRegion(const sim::Port& port, int region)
    {
        port.changeSetting("missing-regions", std::to_string(region));
    }
    // From now on, the adapter says that it has returned this number of bytes, whatever it really returns.
    static void setReportedLength(const sim::Port& port, size_t length)
    {
        port.changeSetting("claimed-length", std::to_string(length));
    }
    static void writeMemory(const sim::Port& port, uint32_t address, const std::vector<uint32_t>& words)
    {
        char name[32];
        snprintf(name, sizeof name, "memory/%08x", address);
        port.writeBlob(name, words.data(), words.size() * sizeof(uint32_t));
    }
    static bool hasWrittenNames(const sim::Port& port) { return sim::callCount(port->board, "", WRITE_NAMES) != 0; }
    static bool isConverged(const sim::Port& port) { return port->deviceId == BRONDEL_FCOE; }
};

}  // namespace

TEST_F(Regions, AreWrittenAndReadBackOnEachPort)
{
    forEachPort([&](const sim::Port& port) {
        for (const BootRegion& region : BOOT_REGIONS) {
            SCOPED_TRACE("region " + std::to_string(region.number));
            Bytes read(region.size);
            EXPECT_EQ(region.read(port->board, read.data()), RM_STATUS_ERROR_REGION_NOT_INITIALIZED)
                << "the region was never written";

            const Bytes written = createImage(region.size, region.number);
            EXPECT_EQ(region.write(port->board, written.data()), RM_STATUS_OK);
            EXPECT_EQ(readStoredRegion(port, region.number), written);
            EXPECT_EQ(region.read(port->board, read.data()), RM_STATUS_OK);
            EXPECT_EQ(read, written);
        }

        // The shorter form of region 8 is stored as big-endian words. So the first stored byte is the fourth byte of
        // the image.
        const Bytes written = createImage(REGION_8_SHORT_SIZE, 0x40);
        EXPECT_EQ(BFS_WriteConfigRegion8_OB(port->board, written.data()), RM_STATUS_OK);
        EXPECT_EQ(readStoredRegion(port, 8).size(), REGION_8_SHORT_SIZE);
        EXPECT_EQ(readStoredRegion(port, 8)[0], written[3]);
        Bytes read(REGION_8_SHORT_SIZE);
        EXPECT_EQ(BFS_ReadConfigRegion8_OB(port->board, read.data()), RM_STATUS_OK);
        EXPECT_EQ(read, written);
    });
}

TEST_F(Regions, AreCreatedOnceIfMissing)
{
    // The flash of an adapter needs reserved space for each region. In this test, there is no space for region 8.
    for (const uint16_t deviceId : {PELLIX, CASKEL}) {
        sim::Port& adapter = port(deviceId);
        SCOPED_TRACE(adapter->model);
        const Bytes image8 = createImage(REGION_8_SIZE, 8), image9 = createImage(REGION_9_SIZE, 9);
        ASSERT_EQ(BFS_WriteConfigRegion9(adapter->board, image9.data()), RM_STATUS_OK);
        removeRegion(adapter, 8);

        // BFS_WriteConfigRegionV2() does not create the space, and fails.
        EXPECT_EQ(BFS_WriteConfigRegionV2(adapter->board, 8, REGION_8_SIZE, image8.data()),
                  RM_STATUS_ERROR_REGION_MISSING);

        // BFS_WriteConfigRegion8_X86() fails to write the region, creates the space, and writes the region again.
        // Region 9, which follows in the flash, must keep its contents. The command UPDATE_REGION without data creates
        // the space.
        sim::resetCallCounts();
        EXPECT_EQ(BFS_WriteConfigRegion8_X86(adapter->board, image8.data()), RM_STATUS_OK);
        EXPECT_EQ(readStoredRegion(adapter, 8), image8);
        EXPECT_EQ(readStoredRegion(adapter, 9), image9);
        EXPECT_EQ(sim::callCount(adapter->board, "", ERASE_SECTOR), 1u)
            << "each region has a sector of its own, which must be erased before the space is created";
        EXPECT_EQ(sim::callCount(adapter->board, CALL_WITH_DATA, UPDATE_REGION), 2u)
            << "one command fails, and the other one writes the region";

        // The space now exists. So the next write must not erase it again.
        EXPECT_EQ(BFS_WriteConfigRegion8_X86(adapter->board, image8.data()), RM_STATUS_OK);
        EXPECT_EQ(sim::callCount(adapter->board, "", ERASE_SECTOR), 1u);
    }
}

TEST_F(Regions, AreNotWrittenIfAdapterCreatesNoSpace)
{
    sim::Port& adapter = port(PELLIX);
    removeRegion(adapter, 8);

    // The library sends commands that create the space for the region. They succeed, but have no effect.
    sim::injectFault({.board = adapter->board,
                      .call = CALL_WITHOUT_DATA,
                      .command = UPDATE_REGION,
                      .times = sim::ALL_CALLS,
                      .result = 0});
    sim::resetCallCounts();

    const Bytes image = createImage(REGION_8_SIZE, 0);
    EXPECT_EQ(BFS_WriteConfigRegion8_X86(adapter->board, image.data()), RM_STATUS_ERROR_REGION_MISSING);
    EXPECT_EQ(sim::callCount(adapter->board, CALL_WITH_DATA, UPDATE_REGION), 2u)
        << "one attempt before the commands, and one after them";
}

TEST_F(Regions, AreNotErasedIfTheirPositionIsUnknown)
{
    // To create the space for a region, the library must erase a part of the flash. Its position depends on the address
    // of the first program, which is invalid here.
    constexpr uint32_t UNKNOWN_ADDRESS = 0x130000;
    sim::Port& adapter = port(PELLIX);
    removeRegion(adapter, 8);
    uint32_t firstNode = 0;
    ASSERT_EQ(ReadMem(adapter->board, &firstNode, PROGRAM_LIST, sizeof firstNode), 0);
    writeMemory(adapter, firstNode + PROGRAM_ADDRESS, {UNKNOWN_ADDRESS});

    const Bytes image = createImage(REGION_8_SIZE, 0);
    EXPECT_EQ(BFS_WriteConfigRegion8_X86(adapter->board, image.data()), RM_STATUS_ERROR_REGION_UPDATE);
    EXPECT_EQ(sim::callCount(adapter->board, "", ERASE_SECTOR), 0u);
}

TEST_F(Regions, AreCreatedOnNewerAdaptersIfMissing)
{
    const Bytes image = createImage(REGION_8_SIZE, 8);

    // The flash of a converged adapter has no space for region 8 yet. The driver library can reserve this space.
    sim::Port& converged = port(BRONDEL_FCOE);
    removeRegion(converged, 8);
    EXPECT_EQ(BFS_WriteConfigRegion8_X86(converged->board, image.data()), RM_STATUS_OK);
    EXPECT_EQ(readStoredRegion(converged, 8), image);

    // To create the space on a newer Fibre Channel adapter, the library must know the flash address of the first
    // firmware program. This adapter has no list of programs, so the write fails.
    sim::Port& adapter = port(DIREZOV_G6);
    removeRegion(adapter, 8);
    EXPECT_EQ(BFS_WriteConfigRegion8_X86(adapter->board, image.data()), RM_STATUS_ERROR_REGION_UPDATE);

    // Now the adapter has a list, which contains one program at a known address. So the library can create the space
    // for region 8.
    constexpr uint32_t NODE = 0x8000, KNOWN_ADDRESS = 0x120000;
    writeMemory(adapter, PROGRAM_LIST, {NODE});
    writeMemory(adapter, NODE, {PROGRAM_LIST, 0, KNOWN_ADDRESS});  // next node, unused, address of the program
    EXPECT_EQ(BFS_WriteConfigRegion8_X86(adapter->board, image.data()), RM_STATUS_OK);
    EXPECT_EQ(readStoredRegion(adapter, 8), image);
}

TEST_F(Regions, HaveOneStatusForEachFailure)
{
    // In each row, one function of the driver library fails while region 8 or the names of the port are read or
    // written.
    const auto read = [](int board) {
        uint8_t bytes[REGION_8_SIZE];
        uint32_t length = sizeof bytes;
        return BFS_ReadConfigRegion(board, 8, sizeof bytes, &length, bytes);
    };
    const auto write = [](int board) {
        return BFS_WriteConfigRegion8_X86(board, createImage(REGION_8_SIZE, 1).data());
    };
    const auto readNames = [](int board) {
        NvParams names;
        return BFS_ReadNvParms(board, &names);
    };
    const auto writeNames = [](int board) {
        const NvParams names{.alPa = 1};
        return BFS_WriteNvParms(board, &names);
    };

    // Results of the driver library, and mailbox statuses with the reason for a failure.
    constexpr int32_t OVERHEATED = 3, BUSY = 253, OTHER_FAILURE = -1;
    constexpr uint32_t FAILED = 0x01, UNKNOWN_COMMAND = 0x12, NOT_SUPPORTED = 0xE0, BUSY_REASON = 0xFD,
                       NO_SUCH_REGION = 0xFFFD;
    constexpr int32_t DUMP_FAILED = 1, DUMP_NOT_SUPPORTED = 2, DUMP_UNREADABLE_3 = 3, DUMP_NEVER_WRITTEN = 4,
                      DUMP_UNREADABLE_6 = 6, UPDATE_FAILED = 2;
    // The functions of the driver library for newer adapters.
    constexpr char UPDATE[] = "KDL_IssueUpdateCfgMBox", EXTENDED[] = "KDL_IssueMboxWithRetryV2";
    const struct {
        uint16_t deviceId;
        const char* call;  // the function of the driver library that fails
        int32_t result;    // what this function returns
        uint32_t reason;   // the status in its mailbox; 0 if the function has no mailbox
        RM_STATUS expected;
        RM_STATUS (*operation)(int board);
    } rows[] = {
        // An older adapter has the same status for a missing region and for a region that was never written. The reason
        // counts only after MAILBOX_FAILED and OTHER_FAILURE.
        {PELLIX, CALL_WITH_DATA, MAILBOX_FAILED, NEVER_WRITTEN, RM_STATUS_ERROR_REGION_NOT_INITIALIZED, read},
        {PELLIX, CALL_WITH_DATA, OTHER_FAILURE, NO_SUCH_REGION, RM_STATUS_ERROR_REGION_NOT_INITIALIZED, read},
        {PELLIX, CALL_WITH_DATA, MAILBOX_FAILED, NOT_SUPPORTED, RM_STATUS_ERROR_NOT_SUPPORTED, read},
        {PELLIX, CALL_WITH_DATA, MAILBOX_FAILED, FAILED, RM_STATUS_ERROR, read},
        {PELLIX, CALL_WITH_DATA, OVERHEATED, NEVER_WRITTEN, RM_STATUS_ERROR, read},
        {PELLIX, CALL_WITH_DATA, MAILBOX_FAILED, FAILED, RM_STATUS_ERROR, write},
        {PELLIX, CALL_WITHOUT_DATA, MAILBOX_FAILED, NEVER_WRITTEN, RM_STATUS_ERROR_REGION_NOT_INITIALIZED, readNames},
        {PELLIX, CALL_WITHOUT_DATA, MAILBOX_FAILED, NO_SUCH_REGION, RM_STATUS_ERROR_REGION_NOT_INITIALIZED, writeNames},
        {PELLIX, CALL_WITHOUT_DATA, BUSY, BUSY_REASON, RM_STATUS_ERROR, writeNames},
        // Reading a region of a newer adapter has its own results, and no mailbox.
        {DIREZOV_G6, DUMP_CALL, DUMP_NOT_SUPPORTED, 0, RM_STATUS_ERROR_NOT_SUPPORTED, read},
        {DIREZOV_G6, DUMP_CALL, DUMP_UNREADABLE_3, 0, RM_STATUS_ERROR_REGION_UNREADABLE, read},
        {DIREZOV_G6, DUMP_CALL, DUMP_UNREADABLE, 0, RM_STATUS_ERROR_REGION_UNREADABLE, read},
        {DIREZOV_G6, DUMP_CALL, DUMP_UNREADABLE_6, 0, RM_STATUS_ERROR_REGION_UNREADABLE, read},
        {DIREZOV_G6, DUMP_CALL, DUMP_NEVER_WRITTEN, 0, RM_STATUS_ERROR_REGION_NOT_INITIALIZED, read},
        {DIREZOV_G6, DUMP_CALL, DUMP_FAILED, 0, RM_STATUS_ERROR, read},
        {DIREZOV_G6, UPDATE, UPDATE_FAILED, 0, RM_STATUS_ERROR_REGION_UPDATE, write},
        {DIREZOV_G6, EXTENDED, MAILBOX_FAILED, NEVER_WRITTEN, RM_STATUS_ERROR_REGION_NOT_INITIALIZED, readNames},
        {DIREZOV_G6, EXTENDED, MAILBOX_FAILED, UNKNOWN_COMMAND, RM_STATUS_ERROR, writeNames},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << row.call << " returns " << row.result << ", reason 0x" << std::hex
                                        << row.reason);
        const int board = port(row.deviceId)->board;
        sim::injectFault({.board = board, .call = row.call, .result = row.result, .status = row.reason});
        EXPECT_EQ(row.operation(board), row.expected);
    }
}

TEST_F(Regions, AreEmptyIfAdapterRepliesButBootRegionIsUnreadable)
{
    // On a newer adapter, a missing region is unreadable. While the adapter does not reply, all regions are unreadable.
    // So an unreadable region counts as empty only if the adapter replies.
    for (const BootRegion& region : BOOT_REGIONS) {
        for (const uint16_t deviceId : {DIREZOV_G6, ZEVUDE, BRONDEL_FCOE}) {
            const sim::Port& adapter = port(deviceId);
            SCOPED_TRACE(testing::Message() << "region " << region.number << " of " << adapter->model);
            const Bytes written = createImage(region.size, 1);
            ASSERT_EQ(region.write(adapter->board, written.data()), RM_STATUS_OK);

            // Two reads fail. The third attempt must return the contents.
            Bytes read(region.size);
            sim::injectFault({.board = adapter->board, .call = DUMP_CALL, .times = 2, .result = DUMP_UNREADABLE});
            EXPECT_EQ(region.read(adapter->board, read.data()), RM_STATUS_OK);
            EXPECT_EQ(read, written);

            // Now the adapter does not reply to several calls. The library makes up to four calls: two attempts to read
            // the region, a read of another region to find out whether the adapter replies, and the last attempt. If
            // all of them fail, the contents are unknown, and the region must not count as empty.
            const struct {
                uint32_t failingCalls;
                RM_STATUS status;
            } outages[] = {
                {3, RM_STATUS_OK},  // the last attempt succeeds
                {4, RM_STATUS_ERROR_REGION_UNREADABLE},
                {sim::ALL_CALLS, RM_STATUS_ERROR_REGION_UNREADABLE},
            };
            for (const auto& row : outages) {
                SCOPED_TRACE(testing::Message() << "failing calls: " << row.failingCalls);
                const int outage = sim::injectFault({.board = adapter->board, .times = row.failingCalls});
                read.assign(region.size, 0);
                EXPECT_EQ(region.read(adapter->board, read.data()), row.status);
                EXPECT_EQ(read == written, row.status == RM_STATUS_OK);
                sim::removeFault(outage);
            }

            // The adapter replies, but does not have the region. So the region counts as empty.
            removeRegion(adapter, region.number);
            read.assign(region.size, 0);
            EXPECT_EQ(region.read(adapter->board, read.data()), RM_STATUS_OK);
            EXPECT_EQ(read, Bytes(region.size));
            adapter.changeSetting("missing-regions", "");
        }
    }
}

TEST_F(Regions, AreLimitedTo1024Bytes)
{
    // The region has 2000 bytes, but older adapters return at most 1024 bytes.
    constexpr int REGION = 12;
    constexpr size_t MAX_LENGTH = 1024;
    const sim::Port& adapter = port(PELLIX);
    const Bytes content = createImage(2000, 0);
    adapter.writeBlob("region/12", content.data(), content.size());

    // So only the first part of the region is read. The rest of the buffer must not change.
    constexpr uint8_t UNCHANGED = 0xEE;
    Bytes read(content.size(), UNCHANGED);
    uint32_t length = 0;
    EXPECT_EQ(BFS_ReadConfigRegion(adapter->board, REGION, uint32_t(read.size()), &length, read.data()), RM_STATUS_OK);
    EXPECT_EQ(length, MAX_LENGTH);
    EXPECT_EQ(Bytes(read.begin(), read.begin() + MAX_LENGTH), Bytes(content.begin(), content.begin() + MAX_LENGTH));
    EXPECT_EQ(read[MAX_LENGTH], UNCHANGED);

    // No more than 1024 bytes can be written.
    EXPECT_EQ(BFS_WriteConfigRegion(adapter->board, REGION, MAX_LENGTH + 4, content.data()),
              RM_STATUS_ERROR_INVALID_ARG);

    // The test requests 60 bytes, and the adapter says that it has returned 4000. Only the requested bytes count.
    setReportedLength(adapter, 4000);
    EXPECT_EQ(BFS_ReadConfigRegion(adapter->board, REGION, 60, &length, read.data()), RM_STATUS_OK);
    EXPECT_EQ(length, 60u);
}

TEST_F(Regions, AreRejectedIfIncomplete)
{
    // The adapter returns no bytes of a region, or only some of them. The region 8 is complete with 40 bytes, because
    // it also has a short form. All other regions are longer.
    for (const uint16_t deviceId : {PELLIX, DIREZOV_G6, BRONDEL_FCOE}) {
        const sim::Port& adapter = port(deviceId);
        for (const BootRegion& region : BOOT_REGIONS) {
            EXPECT_EQ(region.write(adapter->board, createImage(region.size, 1).data()), RM_STATUS_OK);
            const RM_STATUS statusFor40Bytes = region.number == 8 ? RM_STATUS_OK : RM_STATUS_ERROR_BAD_DATA;
            const struct {
                size_t returnedLength;
                RM_STATUS status;
            } rows[] = {
                {0, RM_STATUS_ERROR_REGION_NOT_INITIALIZED},
                {REGION_8_SHORT_SIZE - 4, RM_STATUS_ERROR_BAD_DATA},
                {REGION_8_SHORT_SIZE, statusFor40Bytes},
            };
            for (const auto& row : rows) {
                SCOPED_TRACE(testing::Message()
                             << row.returnedLength << " bytes of region " << region.number << " of " << adapter->model);
                Bytes read(region.size);
                setReportedLength(adapter, row.returnedLength);
                EXPECT_EQ(region.read(adapter->board, read.data()), row.status);
            }
        }
    }
}

namespace {

// The results of the next reads:
// - "whole": the read returns the whole region
// - "empty": the read succeeds, but returns no bytes
// - "unreadable": the read fails
// - "reply" or "no reply": whether the adapter replies to the read of another region, by which the library checks the
//   adapter after two unreadable results
std::vector<std::string> nextResults;
size_t readCount;
constexpr uint8_t CONTENT = 7;  // each byte of a whole region

// Takes the place of the function that reads a region from an adapter. Returns the next element of nextResults.
RM_STATUS returnNextResult(int, int, uint32_t size, uint32_t* length, void* image)
{
    const std::string& result = nextResults.at(readCount);
    ++readCount;
    const bool returnsData = result == "whole" || result == "reply";
    const bool fails = result == "unreadable" || result == "no reply";
    *length = returnsData ? size : 0;
    memset(image, CONTENT, *length);
    return fails ? RM_STATUS_ERROR_REGION_UNREADABLE : RM_STATUS_OK;
}

}  // namespace

TEST_F(Regions, CountAsEmptyOrMissingOnlyAfterThreeReads)
{
    // The library reads a region up to three times, until it receives the contents. The region counts as empty only if
    // all three reads are empty. It counts as missing (RM_STATUS_ERROR_NOT_SUPPORTED) only if all three are unreadable,
    // and if the adapter replies to a check before the third read. Otherwise the region is unreadable.
    const struct {
        std::vector<std::string> results;
        RM_STATUS status;
    } rows[] = {
        {{"empty", "whole"}, RM_STATUS_OK},
        {{"unreadable", "unreadable", "reply", "whole"}, RM_STATUS_OK},
        {{"unreadable", "unreadable", "no reply", "whole"}, RM_STATUS_OK},
        {{"empty", "empty", "empty"}, RM_STATUS_ERROR_REGION_NOT_INITIALIZED},
        {{"unreadable", "unreadable", "reply", "unreadable"}, RM_STATUS_ERROR_NOT_SUPPORTED},
        {{"unreadable", "unreadable", "no reply", "unreadable"}, RM_STATUS_ERROR_REGION_UNREADABLE},
        {{"unreadable", "unreadable", "reply", "empty"}, RM_STATUS_ERROR_REGION_UNREADABLE},
        // "whole" would be the result of a fourth read, which the library must not make.
        {{"empty", "empty", "unreadable", "whole"}, RM_STATUS_ERROR_REGION_UNREADABLE},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::PrintToString(row.results));
        nextResults = row.results;
        readCount = 0;
        constexpr int ANY_BOARD = 0;
        constexpr uint32_t SIZE = 8;
        Bytes image(SIZE);
        EXPECT_EQ(readWholeRegion(ANY_BOARD, REGION_EFI, image.data(), SIZE, SIZE, returnNextResult), row.status);
        EXPECT_EQ(image, Bytes(SIZE, row.status == RM_STATUS_OK ? CONTENT : 0));
    }
}

using TransceiverPage = Regions;

TEST_F(TransceiverPage, MustBeReadAsAWhole)
{
    // A page of the transceiver has 256 bytes. With a smaller buffer, BFS_GenericDumpV2() fails.
    constexpr int PAGE = 0xA0;
    constexpr uint32_t PAGE_SIZE = 256;
    const int board = port(DIREZOV_G6)->board;
    uint8_t page[PAGE_SIZE];
    uint32_t length = 0;
    EXPECT_EQ(BFS_GenericDumpV2(board, KDL_DUMP_TRANSCEIVER, PAGE, PAGE_SIZE, &length, page), RM_STATUS_OK);
    EXPECT_EQ(BFS_GenericDumpV2(board, KDL_DUMP_TRANSCEIVER, PAGE, PAGE_SIZE / 2, &length, page),
              RM_STATUS_ERROR_BAD_DATA);
}

// ---- Region 0 contains the names and the hard address (AL_PA) of the port.
// BFS_UpdateConfigRegion0 changes only the address.

using NamesInFlash = Regions;

TEST_F(NamesInFlash, RemainIfHardAddressChanges)
{
    forEachPort([&](const sim::Port& port) {
        const sim::NvParameters before = sim::readNvParametersFromFlash(port);
        // Region 0 contains the hard address together with the names of the port. If the address changes, the volatile
        // names must not be written to the flash.
        sim::writeVolatileNames(port, VOLATILE_NAMES);
        EXPECT_EQ(BFS_UpdateConfigRegion0(port->board, HARD_ADDRESS), RM_STATUS_OK);

        // Converged adapters do not have region 0. For them, BFS_UpdateConfigRegion0() does nothing.
        const sim::NvParameters& after = sim::readNvParametersFromFlash(port);
        EXPECT_EQ(after.hardAlpa, isConverged(port) ? before.hardAlpa : HARD_ADDRESS);
        EXPECT_EQ(toBytes(after.wwpn), toBytes(before.wwpn));
        EXPECT_EQ(toBytes(after.wwnn), toBytes(before.wwnn));
    });
}

TEST_F(NamesInFlash, AreNotOverwrittenIfUnreadable)
{
    // To change the hard address, the library reads region 0 with the names and the address, and writes the region
    // back. In this test, the region cannot be read.
    const struct {
        uint16_t deviceId;
        const char* readingCall;
    } rows[] = {{PELLIX, CALL_WITH_DATA}, {DIREZOV_G6, DUMP_CALL}};
    for (const auto& row : rows) {
        const sim::Port& adapter = port(row.deviceId);
        SCOPED_TRACE(adapter->model);

        // The region cannot be read at all, or only a part of it.
        sim::injectFault({.board = adapter->board, .call = row.readingCall, .result = 1});
        EXPECT_EQ(BFS_UpdateConfigRegion0(adapter->board, HARD_ADDRESS), RM_STATUS_ERROR);
        setReportedLength(adapter, sizeof(sim::NvParameters) - 8);
        EXPECT_EQ(BFS_UpdateConfigRegion0(adapter->board, HARD_ADDRESS), RM_STATUS_ERROR_BAD_DATA);
        EXPECT_FALSE(hasWrittenNames(adapter));
    }
}

TEST_F(NamesInFlash, AreNeverTakenFromVolatileNames)
{
    // Region 0 contains the names and the hard address. A new address can only be written together with the names.
    // These must be the port's own names, and not volatile names.
    const sim::Port& adapter = port(DIREZOV_G6);
    const auto setHardAddress = [&](uint8_t address) {
        sim::resetCallCounts();
        return BFS_UpdateConfigRegion0(adapter->board, address);
    };
    const sim::NvParameters own = sim::readNvParametersFromFlash(adapter);
    ASSERT_EQ(toBytes(own.wwpn), toBytes(adapter->factoryWwpn));

    // Region 0 cannot be read. So the port's own names are unknown, and nothing must be written.
    const int fault = sim::injectFault(
        {.board = adapter->board, .call = DUMP_CALL, .times = sim::ALL_CALLS, .result = DUMP_UNREADABLE});
    EXPECT_EQ(setHardAddress(HARD_ADDRESS), RM_STATUS_ERROR_REGION_UNREADABLE);
    EXPECT_FALSE(hasWrittenNames(adapter));
    EXPECT_EQ(sim::readNvParametersFromFlash(adapter).hardAlpa, 0);
    sim::removeFault(fault);

    // From now on, the adapter always reports region 0 as missing, even after a write. The port uses its factory names.
    // They are written together with the address.
    removeRegion(adapter, 0);
    EXPECT_EQ(setHardAddress(HARD_ADDRESS), RM_STATUS_OK);
    EXPECT_TRUE(hasWrittenNames(adapter));
    EXPECT_EQ(sim::readNvParametersFromFlash(adapter).hardAlpa, HARD_ADDRESS);
    EXPECT_EQ(toBytes(sim::readNvParametersFromFlash(adapter).wwpn), toBytes(own.wwpn));
    sim::writeNvParametersToFlash(adapter, own);  // removes the hard address again

    // Now the port uses volatile names. So its own names are unknown, and nothing must be written.
    sim::writeVolatileNames(adapter, VOLATILE_NAMES);
    EXPECT_EQ(setHardAddress(HARD_ADDRESS), RM_STATUS_ERROR_REGION_UNREADABLE);
    EXPECT_FALSE(hasWrittenNames(adapter));
    EXPECT_EQ(sim::readNvParametersFromFlash(adapter).hardAlpa, 0);

    // The port already has no hard address. So there is nothing to write, and the call succeeds.
    EXPECT_EQ(setHardAddress(0), RM_STATUS_OK);
    EXPECT_FALSE(hasWrittenNames(adapter));
    EXPECT_EQ(sim::readNvParametersFromFlash(adapter).hardAlpa, 0);
}

TEST_F(NamesInFlash, AreNotCreatedFromVolatileNames)
{
    // The flash of these ports contains no names, and the ports use volatile names.
    constexpr uint16_t DEVICE_IDS[] = {PELLIX, DIREZOV_FCOE, DIREZOV_G6};
    for (const uint16_t deviceId : DEVICE_IDS) {
        const sim::Port& adapter = port(deviceId);
        adapter.changeSetting("flash-names", "none");
        sim::writeVolatileNames(adapter, VOLATILE_NAMES);
    }
    sim::reloadDriver();  // now the ports use their volatile names
    initializeLocalAdapters();

    // A hard address can only be written together with names. Volatile names must not be written. So the function must
    // fail.
    for (const uint16_t deviceId : DEVICE_IDS) {
        const sim::Port& adapter = port(deviceId);
        SCOPED_TRACE(adapter->model);
        EXPECT_EQ(BFS_UpdateConfigRegion0(adapter->board, HARD_ADDRESS), RM_STATUS_ERROR_REGION_UNREADABLE);
        EXPECT_EQ(BFS_UpdateConfigRegion0(adapter->board, 0), RM_STATUS_OK) << "the port already has no hard address";
        EXPECT_FALSE(sim::hasPortNamesInFlash(adapter));
    }
}

TEST_F(NamesInFlash, AreWrittenCompletelyDespiteSmallMailboxSetting)
{
    // The file rm.conf can limit the size of the mailbox. The names end at word 9 of the mailbox. So the library must
    // ignore a limit of 6 words.
    const sim::Port& adapter = port(PELLIX);
    const sim::NvParameters before = sim::readNvParametersFromFlash(adapter);
    Options.regionReadInputWords = Options.regionReadOutputWords = 6;
    EXPECT_EQ(BFS_UpdateConfigRegion0(adapter->board, HARD_ADDRESS), RM_STATUS_OK);

    const sim::NvParameters& after = sim::readNvParametersFromFlash(adapter);
    EXPECT_EQ(toBytes(after.wwpn), toBytes(before.wwpn));
    EXPECT_EQ(toBytes(after.wwnn), toBytes(before.wwnn));
    EXPECT_EQ(after.hardAlpa, HARD_ADDRESS);
}

TEST_F(NamesInFlash, AreDerivedFromPortNameIfMissing)
{
    // The adapter reports that its names were never written to the flash. The library then writes the name that the
    // port is using, together with the hard address.
    const struct {
        uint16_t deviceId;
        int readingCommand;
    } rows[] = {{PELLIX, DUMP_MEMORY}, {DIREZOV_FCOE, DUMP_MEMORY}, {DIREZOV_G6, READ_NAMES}};
    for (const auto& row : rows) {
        const sim::Port& adapter = port(row.deviceId);
        SCOPED_TRACE(adapter->model);
        sim::writeNvParametersToFlash(adapter, {});
        sim::injectFault({.board = adapter->board,
                          .command = row.readingCommand,
                          .result = MAILBOX_FAILED,
                          .status = NEVER_WRITTEN});
        EXPECT_EQ(BFS_UpdateConfigRegion0(adapter->board, HARD_ADDRESS), RM_STATUS_OK);

        // The node name is the port name with a different first byte.
        Bytes expectedNodeName = toBytes(adapter->wwpn);
        expectedNodeName[0] = 0x20;
        const sim::NvParameters& names = sim::readNvParametersFromFlash(adapter);
        EXPECT_EQ(toBytes(names.wwpn), toBytes(adapter->wwpn));
        EXPECT_EQ(toBytes(names.wwnn), expectedNodeName);
        EXPECT_EQ(names.hardAlpa, HARD_ADDRESS);
    }
}

TEST_F(NamesInFlash, AreDerivedInByteOrderOfAdapter)
{
    // BFS_InitConfigRegion0Data() derives both names from the current port name. The node name has the first byte 0x20.
    // Adapters before SLI-4, such as Pellix, store the bytes of each half of a name in reverse order. All other members
    // of the image get the fill byte from rm.conf.
    constexpr uint8_t PORT_NAME[] = {0x10, 0, 0, 0, 0x11, 0x22, 0x33, 0x44};
    constexpr uint8_t FILL_BYTE = 0xF1;
    Options.fillByte = FILL_BYTE;
    const struct {
        uint16_t deviceId;
        Bytes wwpn, wwnn;
    } rows[] = {
        {PELLIX, {0, 0, 0, 0x10, 0x44, 0x33, 0x22, 0x11}, {0, 0, 0, 0x20, 0x44, 0x33, 0x22, 0x11}},
        {DIREZOV_FCOE, {0x10, 0, 0, 0, 0x11, 0x22, 0x33, 0x44}, {0x20, 0, 0, 0, 0x11, 0x22, 0x33, 0x44}},
        {DIREZOV_G6, {0x10, 0, 0, 0, 0x11, 0x22, 0x33, 0x44}, {0x20, 0, 0, 0, 0x11, 0x22, 0x33, 0x44}},
    };
    for (const auto& row : rows) {
        sim::Port& adapter = port(row.deviceId);
        SCOPED_TRACE(adapter->model);
        std::copy(std::begin(PORT_NAME), std::end(PORT_NAME), adapter->wwpn);
        initializeLocalAdapters();

        NvParams image;
        BFS_InitConfigRegion0Data(adapter->board, &image);
        EXPECT_EQ(toBytes(image.wwpn), row.wwpn);
        EXPECT_EQ(toBytes(image.wwnn), row.wwnn);
        EXPECT_EQ(image.alPa, FILL_BYTE);
        EXPECT_EQ(image.dId[2], FILL_BYTE);
        simulatedAdapters().restoreInitialState();  // the adapter gets its original name again
    }
}

TEST_F(NamesInFlash, AreWrittenAfterTheirMissingRegionIsCreated)
{
    // The adapter refuses to write the names, because their region is missing. To create the region, the library must
    // erase a part of the flash.
    const sim::Port& adapter = port(PELLIX);
    sim::injectFault(
        {.board = adapter->board, .command = WRITE_NAMES, .result = MAILBOX_FAILED, .status = NEVER_WRITTEN});

    // This adapter stores each group of four bytes in reverse order. So the name in the flash begins with 1.
    const NvParams names{.wwpn = {4, 3, 2, 1}, .alPa = 7};
    EXPECT_EQ(BFS_WriteConfigRegion0(adapter->board, &names), RM_STATUS_OK);
    EXPECT_EQ(sim::callCount(adapter->board, CALL_WITHOUT_DATA, ERASE_SECTOR), 1u);
    EXPECT_EQ(sim::readNvParametersFromFlash(adapter).hardAlpa, 7);
    EXPECT_EQ(sim::readNvParametersFromFlash(adapter).wwpn[0], 1);
}

TEST_F(NamesInFlash, RemainIfPortNameComesFromFabric)
{
    // The fabric can assign a name to a port. This name must not become permanent.
    const sim::Port& adapter = port(ZEVUDE);
    uint8_t config[252];
    ASSERT_EQ(ReadConfig4(adapter->board, config), 0);  // the simulated adapter creates its settings at the first read
    adapter.record<sim::PortSettings>("settings").fabricAssignsWwpn = 1;
    uint8_t isFromFabric = 0;
    ASSERT_EQ(CRM_GetFwParamFaPwwn(wwpnOf(adapter), &isFromFabric), RM_STATUS_OK);
    ASSERT_EQ(isFromFabric, 1);

    // The caller passes other names and an address. Only the address is written.
    const sim::NvParameters before = sim::readNvParametersFromFlash(adapter);
    const NvParams image{.wwpn = {0x20, 1, 2, 3, 4, 5, 6, 7}, .wwnn = {0x10, 1, 2, 3, 4, 5, 6, 7}, .alPa = 7};
    EXPECT_EQ(BFS_WriteConfigRegion0(adapter->board, &image), RM_STATUS_OK);
    const sim::NvParameters& after = sim::readNvParametersFromFlash(adapter);
    EXPECT_EQ(toBytes(after.wwpn), toBytes(before.wwpn));
    EXPECT_EQ(toBytes(after.wwnn), toBytes(before.wwnn));
    EXPECT_EQ(after.hardAlpa, 7);
}

TEST_F(NamesInFlash, CannotBeEmptyOnNewerAdapters)
{
    // Newer Fibre Channel adapters need names. So BFS_WriteNvParms() refuses to write empty names.
    const NvParams empty{};
    for (const uint16_t deviceId : {DIREZOV_G5, DIREZOV_G6, ZEVUDE}) {
        const sim::Port& adapter = port(deviceId);
        SCOPED_TRACE(adapter->model);
        EXPECT_EQ(BFS_WriteNvParms(adapter->board, &empty), RM_STATUS_ERROR_PARAM_VALUE);
        EXPECT_FALSE(hasWrittenNames(adapter));
    }

    // Older adapters accept empty names.
    EXPECT_EQ(BFS_WriteNvParms(port(PELLIX)->board, &empty), RM_STATUS_OK);
}

// ---- Region 4 contains the wake-up record. It says whether the host can boot from the adapter.

using BootSetting = Regions;

TEST_F(BootSetting, IsReadFromWakeupRecord)
{
    forEachPort([&](const sim::Port& port) {
        // The wake-up record says whether the host can boot from the adapter. For BRONDEL_FCOE, BFS_ReadWakeupParams()
        // does nothing. For DIREZOV_FCOE, it fails.
        const bool fails = port->deviceId == DIREZOV_FCOE;
        const bool hasRecord = !fails && port->deviceId != BRONDEL_FCOE;
        Bytes record(REGION_SIZE_WAKEUP);
        EXPECT_EQ(BFS_ReadWakeupParams(port->board, record.data()),
                  fails ? RM_STATUS_ERROR_REGION_NOT_INITIALIZED : RM_STATUS_OK);

        // The bytes 12 to 19 identify the boot code. They are 0 if the adapter does not boot.
        const bool boots = std::any_of(&record[12], &record[20], [](uint8_t byte) { return byte != 0; });
        const bool hasBootCode = port->optionRomVersion[0] != '\0';
        EXPECT_EQ(boots, hasBootCode && hasRecord);
    });
}

TEST_F(BootSetting, IsWrittenOnlyIfItChanges)
{
    // Booting from this adapter is already enabled. So the function sends no command when it is enabled again.
    constexpr int SET_BOOT_COMMAND = 0x143, ENABLE = 1, DISABLE = 0;
    const sim::Port& adapter = port(DIREZOV_G6);
    EXPECT_EQ(BFS_UpdateWakeupParams(adapter->board, ENABLE), RM_STATUS_OK);
    EXPECT_EQ(sim::callCount(adapter->board, "", SET_BOOT_COMMAND), 0u);

    EXPECT_EQ(BFS_UpdateWakeupParams(adapter->board, DISABLE), RM_STATUS_OK);
    EXPECT_EQ(adapter.record<sim::PortSettings>("settings").bootEnabled, 0);

    // These adapters do not have the setting. The call succeeds, but writes nothing.
    for (const uint16_t deviceId : {SILVAR, BRONDEL_FCOE}) {
        const int board = port(deviceId)->board;
        EXPECT_EQ(BFS_UpdateWakeupParams(board, DISABLE), RM_STATUS_OK);
        EXPECT_EQ(sim::callCount(board, "", UPDATE_REGION), 0u);
    }
}
