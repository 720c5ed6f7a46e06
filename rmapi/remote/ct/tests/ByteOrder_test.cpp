#include "rmapi/remote/ct/ByteOrder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <utility>
#include <vector>

#include "RmAttributes.h"
#include "common/AttributeList.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/remote/ct/tests/WireSamples.h"

using testing::ElementsAre;
using testing::ElementsAreArray;

// Values of gHostEndian.
static constexpr int LITTLE_ENDIAN_HOST = 0, BIG_ENDIAN_HOST = 1;

// Results of SwapRcvdGftmData() and SwapBindingData().
static constexpr int SUCCESS = 1, FAILURE = 0;

// Callers of IssueMgmtCmd() write the first words of a payload in host order. The number of these words depends on the
// opcode.
TEST(SwapCounts, DependOnTheOpcode)
{
    // The results of getSwapCounts() for these opcodes (see the tables in rmapi/remote/requests). They must not change,
    // because other programs prepare their requests according to them.
    struct Opcodes {
        uint16_t first;
        uint16_t last;
        Opcodes(int only) : Opcodes(only, only) {}
        Opcodes(int from, int to) : first(uint16_t(from)), last(uint16_t(to)) {}
    };
    struct WordCounts {
        uint32_t request, reply;
    };
    const std::pair<WordCounts, std::vector<Opcodes>> rows[] = {
        {{.request = 1, .reply = 2}, {0x134, 0x186, 0x1E5, 0x1F7}},
        {{.request = 2, .reply = 1},
         {{0x101, 0x103}, 0x105, 0x109, 0x10A, 0x10C, 0x112,          0x113,          {0x119, 0x11B}, 0x11E, 0x121,
          0x122,          0x124, 0x126, 0x128, 0x129, {0x141, 0x148}, {0x162, 0x167}, {0x172, 0x177}, 0x179, 0x17A,
          0x17B,          0x180, 0x182, 0x187, 0x1B6, 0x201,          0x707,          0x760}},
        {{.request = 2, .reply = 2},
         {0x107,          0x108, 0x10B,          0x117,          0x118,          0x123, 0x127,
          0x12D,          0x151, {0x1D5, 0x1D8}, {0x1DB, 0x1DE}, 0x1E1,          0x1E3, 0x1E4,
          0x1E9,          0x1EA, {0x1F8, 0x1FA}, 0x200,          0x302,          0x303, 0x305,
          0x307,          0x308, 0x30A,          0x30B,          {0x315, 0x319}, 0x31F, 0x320,
          0x324,          0x325, 0x329,          {0x32A, 0x32E}, {0x330, 0x33A}, 0x33C, 0x451,
          {0x456, 0x45A}, 0x45C, {0x601, 0x604}, {0x703, 0x706}, 0x720,          0x721, 0x740,
          0x741,          0x761, 0x773,          0x774}},
        {{.request = 2, .reply = 3}, {0x12C, 0x33B, 0x441, 0x450, 0x452, 0x455}},
        {{.request = 2, .reply = 4}, {0x606}},
        {{.request = 3, .reply = 1}, {0x188}},
        {{.request = 3, .reply = 2}, {0x31A, 0x32F}},
        {{.request = 3, .reply = 3}, {0x304, 0x306, 0x309, 0x30C, 0x431, 0x432}},
        {{.request = 3, .reply = 5}, {0x152}},
        {{.request = 4, .reply = 1}, {0x133}},
        {{.request = 4, .reply = 2}, {0x125, 0x1E6, 0x1E7}},
        {{.request = 4, .reply = 3}, {0x301}},
        {{.request = 4, .reply = 4}, {0x106, 0x10E, 0x11C, 0x12A, 0x161, 0x171, 0x178, 0x1FF}},
        {{.request = 5, .reply = 2}, {0x131, 0x1E2}},
        {{.request = 7, .reply = 3}, {0x45B}},
    };
    std::map<uint32_t, WordCounts> expected;
    for (const auto& [counts, ranges] : rows)
        for (const Opcodes& opcodes : ranges)
            for (uint32_t opcode = opcodes.first; opcode <= opcodes.last; ++opcode)
                expected[opcode] = counts;

    // All other opcodes have one word in the request, and one in the reply.
    for (uint32_t opcode = 0; opcode <= UINT16_MAX; ++opcode) {
        const auto row = expected.find(opcode);
        const WordCounts wanted = row == expected.end() ? WordCounts{.request = 1, .reply = 1} : row->second;
        WordCounts counts;
        getSwapCounts(uint16_t(opcode), &counts.request, &counts.reply);
        EXPECT_EQ(counts.request, wanted.request) << "opcode 0x" << std::hex << opcode;
        EXPECT_EQ(counts.reply, wanted.reply) << "opcode 0x" << std::hex << opcode;
    }
}

static RM_AttributeBlock* toBlock(Bytes& bytes)
{
    return reinterpret_cast<RM_AttributeBlock*>(bytes.data());
}

// An attribute block in network order: the number of attributes, and then the tag, the length and the value of each
// one.
// clang-format off
static const Bytes SENT_BLOCK = {
    0, 0, 0, 7,
    0x02, 0x01, 0, 8, 'h', 'o', 's', 't', 0, 0, 0, 0,     // HostName, a text
    0x02, 0x25, 0, 4, 0, 0, 0, 3,                         // SliMode, 32 bits
    0x02, 0x26, 0, 8, 1, 2, 3, 4, 5, 6, 7, 8,             // DriverFeatureList, 64 bits
    0x02, 0x27, 0, 4, 0, 0, 0, 41,                        // HBATemperature, 32 bits
    0x04, 0x01, 0, 8, 0, 0, 0, 0, 0, 0, 0x01, 0x02,       // SecondsSinceLastReset, a statistic
    0x03, 0x04, 0, 3, 0x0A, 0x0B, 0x0C,                   // PortFcId, a number with a wrong length
    0x01, 0x06, 0, 4, 0, 0, 0, 9,                         // ServerOsType, which is not aligned because of the length above
};
// clang-format on

TEST(AttributeBlocks, AreConvertedInBothDirections)
{
    // SENT_BLOCK contains seven attributes in network order. Convert it into host order. The function returns the
    // number of attributes.
    Bytes bytes = SENT_BLOCK;
    EXPECT_EQ(swapAttrBlock(toBlock(bytes), uint32_t(bytes.size()), SWAP_RECEIVED), 7u);

    // The result must be the same as if the attributes had been written on this host.
    Bytes expected(bytes.size());
    AttributeWriter list(expected.data(), uint32_t(expected.size()));
    list.addBytes(HostName, "host\0\0\0", 8);
    list.addNumber32(SliMode, 3);
    list.addNumber64(DriverFeatureList, 0x0102030405060708);
    list.addNumber32(HBATemperature, 41);
    list.addNumber64(SecondsSinceLastReset, 0x102);
    list.addBytes(PortFcId, "\x0A\x0B\x0C", 3);
    list.addNumber32(ServerOsType, 9);
    ASSERT_EQ(list.listLength(), bytes.size());
    EXPECT_THAT(bytes, ElementsAreArray(expected));

    // Convert the block back into network order.
    EXPECT_EQ(swapAttrBlock(toBlock(bytes), uint32_t(bytes.size()), SWAP_TO_SEND), 7u);
    EXPECT_THAT(bytes, ElementsAreArray(SENT_BLOCK));
}

TEST(AttributeBlocks, AreConvertedUpToTheLastCompleteAttribute)
{
    // The offsets in SENT_BLOCK at which the attributes begin. Each attribute ends where the next one begins.
    constexpr size_t COUNT_SIZE = 4;
    const std::vector<size_t> borders = {COUNT_SIZE, 16, 24, 36, 44, 56, 63, 71};
    ASSERT_EQ(borders.back(), SENT_BLOCK.size());

    // Shorten the block to each size from 0 to its whole size. The count in the header of the block stays 7.
    for (size_t size = 0; size <= SENT_BLOCK.size(); ++size) {
        SCOPED_TRACE(testing::Message() << "a block of " << size << " bytes");
        Bytes shortened(SENT_BLOCK.begin(), SENT_BLOCK.begin() + ptrdiff_t(size));
        if (size < COUNT_SIZE) {
            EXPECT_EQ(swapAttrBlock(toBlock(shortened), uint32_t(size), SWAP_RECEIVED), 0u);
            continue;
        }

        // Complete attributes are converted and counted. The bytes after them do not change.
        const size_t bordersInBlock = size_t(std::ranges::upper_bound(borders, size) - borders.begin());
        const size_t completeCount = bordersInBlock - 1;  // n attributes have n + 1 borders
        EXPECT_EQ(swapAttrBlock(toBlock(shortened), uint32_t(size), SWAP_RECEIVED), completeCount);
        EXPECT_EQ(countCompleteAttributes(shortened.data(), size), completeCount);
        EXPECT_EQ(shortened[0], completeCount) << "the first byte of the count in host order";
        const ptrdiff_t end = ptrdiff_t(borders[completeCount]);
        EXPECT_EQ(Bytes(shortened.begin() + end, shortened.end()),
                  Bytes(SENT_BLOCK.begin() + end, SENT_BLOCK.begin() + ptrdiff_t(size)))
            << "an incomplete attribute must not change";

        // Convert the block back, with a count that is too large. The function must correct the count.
        shortened[0] = 0xFF;
        EXPECT_EQ(swapAttrBlock(toBlock(shortened), uint32_t(size), SWAP_TO_SEND), completeCount);
        EXPECT_EQ(shortened[3], completeCount) << "the last byte of the count in network order";
        EXPECT_EQ(Bytes(shortened.begin() + COUNT_SIZE, shortened.end()),
                  Bytes(SENT_BLOCK.begin() + COUNT_SIZE, SENT_BLOCK.begin() + ptrdiff_t(size)));
    }
}

TEST(AttributeBlocks, ConvertNumbersAccordingToTheKindOfTheBlock)
{
    // Each row contains a kind of attribute block, and the tags whose values are 32-bit numbers in such a block. Only
    // these values are converted.
    constexpr uint32_t UNKNOWN_KIND = 0;
    const struct {
        const char* title;
        uint32_t kind;
        std::vector<uint16_t> numberTags;
    } rows[] = {
        {"adapter", SWAP_ADAPTER_ATTRIBUTES, {0x1003, 0x1004, 0x1005, 0x1006, 0x100B, 0x1011}},
        {"port", SWAP_PORT_ATTRIBUTES, {2, 3, 4, 0x1004, 0x1005, 0x1006, 0x1007, 0x1009}},
        {"unknown kind", UNKNOWN_KIND, {}},
    };
    // Convert an attribute with each tag from 0 to 0x1F, and from 0x1000 to 0x101F. Only the values of numbers change.
    for (const auto& row : rows)
        for (int firstTag : {0, 0x1000})
            for (int tag = firstTag; tag < firstTag + 0x20; ++tag) {
                SCOPED_TRACE(testing::Message() << row.title << ", tag 0x" << std::hex << tag);
                // The number of attributes, and then the tag, the length and the value of a single attribute
                Bytes bytes = {0, 0, 0, 1, uint8_t(tag >> 8), uint8_t(tag), 0, 4, 1, 2, 3, 4};
                EXPECT_EQ(swapAttrBlock2(toBlock(bytes), uint32_t(bytes.size()), SWAP_RECEIVED, row.kind), 1u);
                const bool isNumber = std::ranges::count(row.numberTags, tag) != 0;
                const Bytes value(bytes.end() - 4, bytes.end());
                EXPECT_EQ(value, isNumber ? (Bytes{4, 3, 2, 1}) : (Bytes{1, 2, 3, 4}));
            }

    // All statistics are 64-bit numbers. The bytes of the count, the tag, the length and the value must be reversed.
    Bytes statistic = {0, 0, 0, 1, 0, 1, 0, 8, 1, 2, 3, 4, 5, 6, 7, 8};
    swapAttrBlock2(toBlock(statistic), uint32_t(statistic.size()), SWAP_RECEIVED, SWAP_PORT_STATISTICS);
    EXPECT_THAT(statistic, ElementsAreArray({1, 0, 0, 0, 1, 0, 8, 0, 8, 7, 6, 5, 4, 3, 2, 1}));
}

TEST(TargetMappings, AreConvertedIntoHostOrder)
{
    // A target mapping, and the same mapping in network order. The function converts in both directions.
    auto entry = makeUnsetRecord<RM_FcpScsiEntry>();
    strncpy(entry.OSDeviceName, "/dev/sda", sizeof entry.OSDeviceName);
    entry.ScsiBusNumber = 1;
    entry.ScsiTargetNumber = 2;
    entry.ScsiOSLun = 3;
    entry.FcId = 0x010203;
    entry.NodeWWN = {{0x20, 1, 2, 3, 4, 5, 6, 7}};
    entry.PortWWN = {{0x10, 1, 2, 3, 4, 5, 6, 7}};
    entry.FcpLun = 0x0102030405060708;
    const WirePart padding = notConverted(4);
    const WireParts wire = {
        textField("/dev/sda", 256), "00000001 00000002 00000003", padding, "00010203",
        "2001020304050607",         "1001020304050607",           padding, "0102030405060708",
    };

    struct Two {
        RM_FcpScsiEntry entries[2];
    };
    const auto swap = [](Two* to, const Two* from) {
        EXPECT_EQ(SwapRcvdGftmData(to->entries, from->entries, sizeof *from), SUCCESS);
    };
    expectOnWire(swap, Two{{entry, entry}}, wire + wire);

    // The size is not a multiple of the entry size. So the function fails, and converts nothing.
    RM_FcpScsiEntry unchanged = entry;
    EXPECT_EQ(SwapRcvdGftmData(&unchanged, &unchanged, sizeof entry + 2), FAILURE);

    // Nothing needs to be converted on a big-endian host.
    gHostEndian = BIG_ENDIAN_HOST;
    EXPECT_EQ(SwapRcvdGftmData(&unchanged, &unchanged, sizeof entry), SUCCESS);
    gHostEndian = LITTLE_ENDIAN_HOST;
    EXPECT_EQ(bytesOf(unchanged), bytesOf(entry));
}

TEST(NodeEntries, AreConvertedIntoNetworkOrder)
{
    // Only the second of three entries has values.
    RM_NodeInfoEntry entries[3] = {};
    entries[1] = {.Type = 1,
                  .OSDeviceName = "name",
                  .pathID = 2,
                  .targetID = 3,
                  .lun = 4,
                  .d_id = 5,
                  .wwnn = {{1, 2}},
                  .wwpn = {{3, 4}},
                  .FcpLun = 6,
                  .LUID = "id",
                  .nodeState = 7,
                  .isNvme = 8};
    RM_NodeInfoEntry swapped[3] = {};
    memset(&swapped[2], 0xEE, sizeof swapped[2]);
    constexpr uint32_t WITHOUT_LAST_BYTE = sizeof entries - 1;  // so the third entry is incomplete
    EXPECT_EQ(SwapBindingData(swapped, entries, WITHOUT_LAST_BYTE), SUCCESS);

    // The bytes of each number are reversed, so that a small number is in the highest byte. `isNvme` is not copied, and
    // stays 0.
    const RM_NodeInfoEntry& node = swapped[1];
    EXPECT_THAT((std::vector{node.Type, node.pathID, node.targetID, node.lun, node.d_id, node.nodeState, node.isNvme}),
                ElementsAre(1u << 24, 2u << 24, 3u << 24, 4u << 24, 5u << 24, 7u << 24, 0u));
    EXPECT_EQ(node.FcpLun, 6ull << 56);
    EXPECT_STREQ(node.OSDeviceName, "name");
    EXPECT_STREQ(node.LUID, "id");
    EXPECT_EQ(node.wwnn, entries[1].wwnn);
    EXPECT_EQ(node.wwpn, entries[1].wwpn);
    EXPECT_EQ(swapped[2].Type, 0xEEEEEEEE) << "an incomplete entry must not be converted";

    // On a big-endian host, the entries are copied, but their numbers are not converted.
    gHostEndian = BIG_ENDIAN_HOST;
    SwapBindingData(swapped, entries, sizeof entries);
    gHostEndian = LITTLE_ENDIAN_HOST;
    EXPECT_EQ(swapped[1].Type, 1u);
}
