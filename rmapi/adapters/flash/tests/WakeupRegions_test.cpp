// CTest runs this file on a simulated host.
#include <algorithm>
#include <numeric>
#include <string>
#include <vector>

#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/adapters/flash/Wakeup.h"
#include "simulation/adapters/Names.h"
#include "simulation/testing/LocalAdapters.h"
#include "simulation/testing/TestFolder.h"

namespace {

using Bytes = std::vector<uint8_t>;

constexpr uint32_t SUCCESS = 0;        // the functions under test return 0 if they succeed
constexpr uint16_t PLAIN_REGION = 12;  // the functions under test have no special rules for this region
constexpr uint32_t WORD_SIZE = 4;

class WakeupRegions : public StartedAdapterTest {
protected:
    // Writes a region without the functions under test, and returns its contents.
    Bytes writeRegion(const sim::Port& port, int region, size_t size)
    {
        Bytes content(size);
        std::iota(content.begin(), content.end(), static_cast<uint8_t>(region));
        port.writeBlob("region/" + std::to_string(region), content.data(), size);
        return content;
    }
    // Reads a part of a region into the buffer. The offset is in bytes.
    uint32_t read(const sim::Port& port, uint16_t region, uint32_t words, uint16_t offset = 0)
    {
        return DumpConfigurationData(port->board, buffer, region, words, offset, &size);
    }

    sim::Port& sli3 = port(PELLIX);
    uint8_t buffer[400] = {};
    uint32_t size = 0;  // number of bytes that were read into the buffer
};

}  // namespace

TEST_F(WakeupRegions, AreReadFromOffset)
{
    // The test reads 15 words from the middle of a region. read() stores the data in "buffer", and their length in
    // "size".
    constexpr uint32_t WORDS = 15, LENGTH = WORDS * WORD_SIZE;
    constexpr uint16_t OFFSET = 20;
    for (const uint16_t deviceId : {PELLIX, DIREZOV_G6}) {
        const sim::Port& adapter = port(deviceId);
        SCOPED_TRACE(adapter->model);
        const Bytes content = writeRegion(adapter, PLAIN_REGION, 300);
        EXPECT_EQ(read(adapter, PLAIN_REGION, WORDS, OFFSET), SUCCESS);
        EXPECT_EQ(size, LENGTH);
        EXPECT_EQ(Bytes(buffer, buffer + LENGTH), Bytes(&content[OFFSET], &content[OFFSET + LENGTH]));
        EXPECT_EQ(buffer[LENGTH], 0) << "only the requested bytes must be written to the buffer";
    }

    constexpr uint16_t EMPTY_REGION = 13;
    EXPECT_EQ(read(port(DIREZOV_G6), EMPTY_REGION, WORDS), uint32_t{KDL_DUMP_NEVER_WRITTEN});
}

TEST_F(WakeupRegions, ReturnOnlyRequestedDataThatFitIntoMailbox)
{
    // An older adapter returns the data in a mailbox, after a header. The caller requests more words than the mailbox
    // can contain.
    constexpr uint32_t MAILBOX_SIZE = 256, HEADER_SIZE = 20, TOO_MANY_WORDS = 80;
    writeRegion(sli3, PLAIN_REGION, 300);
    EXPECT_EQ(read(sli3, PLAIN_REGION, TOO_MANY_WORDS), SUCCESS);
    EXPECT_EQ(size, MAILBOX_SIZE - HEADER_SIZE);

    // The adapter says that it has returned 4000 bytes. Only the requested 60 bytes must be copied.
    constexpr uint32_t WORDS = 15, LENGTH = WORDS * WORD_SIZE;
    constexpr uint8_t UNCHANGED = 0xEE;
    sli3.changeSetting("claimed-length", "4000");
    std::fill(std::begin(buffer), std::end(buffer), UNCHANGED);
    EXPECT_EQ(read(sli3, PLAIN_REGION, WORDS), SUCCESS);
    EXPECT_EQ(size, LENGTH);
    EXPECT_EQ(buffer[LENGTH], UNCHANGED);
}

TEST_F(WakeupRegions, AreReadInPiecesIfLong)
{
    // Region 21 does not fit into a mailbox, so several commands are needed to read it. The function always returns the
    // whole region, whatever length was requested.
    constexpr uint16_t LONG_REGION = 21;
    constexpr uint32_t LONG_SIZE = 324, ANY_LENGTH = 1;
    const Bytes content = writeRegion(sli3, LONG_REGION, LONG_SIZE);
    EXPECT_EQ(read(sli3, LONG_REGION, ANY_LENGTH), SUCCESS);
    EXPECT_EQ(size, LONG_SIZE);
    EXPECT_EQ(Bytes(buffer, buffer + LONG_SIZE), content);

    // The region is read in three pieces. The second piece cannot be read.
    sim::injectFault({.board = sli3->board, .skip = 1, .status = MAILBOX_STATUS_HARD_FAILURE});
    EXPECT_EQ(read(sli3, LONG_REGION, ANY_LENGTH), uint32_t{MAILBOX_STATUS_HARD_FAILURE});
    EXPECT_EQ(gErrorData.load(), (ErrorData{MBX_DUMP_MEMORY, MAILBOX_STATUS_HARD_FAILURE}));
}

TEST_F(WakeupRegions, AreWrittenFromFiles)
{
    // The file is at least as long as each region. The regions 8 and 17 cannot be written from a file.
    const TestFolder folder;
    const std::string path = folder.write("region", std::string(68, 'r'));
    const struct {
        uint16_t region;
        uint32_t result;
        size_t size;
    } rows[] = {{4, SUCCESS, 60},
                {7, SUCCESS, 68},
                {15, SUCCESS, 12},
                {16, SUCCESS, 8},
                {8, NO_REGION_IMAGE | 8, 0},
                {17, NO_REGION_IMAGE | 17, 0}};
    for (const auto& row : rows) {
        SCOPED_TRACE("region " + std::to_string(row.region));
        EXPECT_EQ(LoadConfigImage(sli3->board, path.c_str(), row.region), row.result);
        Bytes stored;
        sli3.readBlob("region/" + std::to_string(row.region), stored);
        EXPECT_EQ(stored, Bytes(row.size, 'r'));
    }

    // The file does not exist, it is too short, or it is a pipe. A function that reads a pipe would wait forever.
    constexpr uint16_t REGION = 4;
    EXPECT_EQ(LoadConfigImage(sli3->board, folder.path("none").c_str(), REGION), IMAGE_CANNOT_OPEN);
    EXPECT_EQ(LoadConfigImage(sli3->board, folder.write("short", "r").c_str(), REGION), IMAGE_END_OF_FILE);
    ASSERT_EQ(mkfifo(folder.path("pipe").c_str(), 0600), 0);
    EXPECT_EQ(LoadConfigImage(sli3->board, folder.path("pipe").c_str(), REGION), IMAGE_CANNOT_OPEN);
}

TEST_F(WakeupRegions, AreEmptyAfterTheyAreCreatedAgain)
{
    // The test writes a region, and then creates it again. It also sends the clean-up request, which must succeed.
    // After that, the adapter reports that the region was never written.
    constexpr uint32_t SIZE = 60, FAILED = 0xFFFFFFFF;
    constexpr uint16_t NEVER_WRITTEN = 0xFFF7;  // a mailbox status
    writeRegion(sli3, PLAIN_REGION, SIZE);
    EXPECT_EQ(InitializeRegion(sli3->board, PLAIN_REGION, SIZE), SUCCESS);
    EXPECT_EQ(CleanupRegionConfig(sli3->board), SUCCESS);
    EXPECT_EQ(read(sli3, PLAIN_REGION, SIZE / WORD_SIZE), FAILED);
    EXPECT_EQ(gErrorData.load(), (ErrorData{MBX_DUMP_MEMORY, NEVER_WRITTEN}));
}

TEST_F(WakeupRegions, NamesOfPortAreReadFromNvram)
{
    constexpr size_t NAME_OFFSET = 20;  // offset of the port name in both mailboxes

    // An older adapter returns each half of the name as a word. The test compares the first half.
    SliMailbox mailbox;
    EXPECT_EQ(ReadNvramParams(sli3->board, &mailbox), SUCCESS);
    EXPECT_EQ(mailbox.word(NAME_OFFSET / WORD_SIZE), loadBe<uint32_t>(sim::readNvParametersFromFlash(sli3).wwpn));

    // A newer adapter returns the bytes of the name in their normal order.
    const sim::Port& sli4 = port(DIREZOV_G6);
    Sli4Mailbox extended;
    EXPECT_EQ(ReadNvramParamsSLI4(sli4->board, &extended), SUCCESS);
    EXPECT_EQ(loadBe<uint64_t>(extended.bytes + NAME_OFFSET),
              loadBe<uint64_t>(sim::readNvParametersFromFlash(sli4).wwpn));

    // The adapter refuses the command.
    constexpr uint16_t UNKNOWN_COMMAND = 0x12;
    sim::injectFault(
        {.board = sli4->board, .command = MBX_READ_NV, .result = KDL_MAILBOX_FAILED, .status = UNKNOWN_COMMAND});
    EXPECT_EQ(ReadNvramParamsSLI4(sli4->board, &extended), uint32_t{KDL_MAILBOX_FAILED});
    EXPECT_EQ(gErrorData.load(), (ErrorData{MBX_READ_NV, UNKNOWN_COMMAND}));
}
