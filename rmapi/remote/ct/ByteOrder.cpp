#include "rmapi/remote/ct/ByteOrder.h"

#include <algorithm>
#include <iterator>
#include <span>

#include "RmAttributes.h"
#include "common/Bytes.h"
#include "common/HexText.h"
#include "common/Log.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/remote/ct/RecordFields.h"

// ---- Words of CT requests

// The number of 32-bit words that IssueMgmtCmd() converts between host order and network order. For commands that are
// not in this list, it converts one word of the request and one of the reply.
static constexpr struct {
    uint16_t firstOpcode;
    uint16_t lastOpcode;
    uint8_t requestWords;
    uint8_t replyWords;
} SWAP_COUNTS[] = {
    {0x101, 0x103, 2, 1}, {0x105, 0x105, 2, 1}, {0x106, 0x106, 4, 4}, {0x107, 0x108, 2, 2}, {0x109, 0x10A, 2, 1},
    {0x10B, 0x10B, 2, 2}, {0x10C, 0x10C, 2, 1}, {0x10E, 0x10E, 4, 4}, {0x112, 0x113, 2, 1}, {0x117, 0x118, 2, 2},
    {0x119, 0x11B, 2, 1}, {0x11C, 0x11C, 4, 4}, {0x11E, 0x11E, 2, 1}, {0x121, 0x122, 2, 1}, {0x123, 0x123, 2, 2},
    {0x124, 0x124, 2, 1}, {0x125, 0x125, 4, 2}, {0x126, 0x126, 2, 1}, {0x127, 0x127, 2, 2}, {0x128, 0x129, 2, 1},
    {0x12A, 0x12A, 4, 4}, {0x12C, 0x12C, 2, 3}, {0x12D, 0x12D, 2, 2}, {0x131, 0x131, 5, 2}, {0x133, 0x133, 4, 1},
    {0x134, 0x134, 1, 2}, {0x141, 0x148, 2, 1}, {0x151, 0x151, 2, 2}, {0x152, 0x152, 3, 5}, {0x161, 0x161, 4, 4},
    {0x162, 0x167, 2, 1}, {0x171, 0x171, 4, 4}, {0x172, 0x177, 2, 1}, {0x178, 0x178, 4, 4}, {0x179, 0x17B, 2, 1},
    {0x180, 0x180, 2, 1}, {0x182, 0x182, 2, 1}, {0x186, 0x186, 1, 2}, {0x187, 0x187, 2, 1}, {0x188, 0x188, 3, 1},
    {0x1B6, 0x1B6, 2, 1}, {0x1D5, 0x1D8, 2, 2}, {0x1DB, 0x1DE, 2, 2}, {0x1E1, 0x1E1, 2, 2}, {0x1E2, 0x1E2, 5, 2},
    {0x1E3, 0x1E4, 2, 2}, {0x1E5, 0x1E5, 1, 2}, {0x1E6, 0x1E7, 4, 2}, {0x1E9, 0x1EA, 2, 2}, {0x1F7, 0x1F7, 1, 2},
    {0x1F8, 0x1FA, 2, 2}, {0x1FF, 0x1FF, 4, 4}, {0x200, 0x200, 2, 2}, {0x201, 0x201, 2, 1}, {0x301, 0x301, 4, 3},
    {0x302, 0x303, 2, 2}, {0x304, 0x304, 3, 3}, {0x305, 0x305, 2, 2}, {0x306, 0x306, 3, 3}, {0x307, 0x308, 2, 2},
    {0x309, 0x309, 3, 3}, {0x30A, 0x30B, 2, 2}, {0x30C, 0x30C, 3, 3}, {0x315, 0x319, 2, 2}, {0x31A, 0x31A, 3, 2},
    {0x31F, 0x320, 2, 2}, {0x324, 0x325, 2, 2}, {0x329, 0x32E, 2, 2}, {0x32F, 0x32F, 3, 2}, {0x330, 0x33A, 2, 2},
    {0x33B, 0x33B, 2, 3}, {0x33C, 0x33C, 2, 2}, {0x431, 0x432, 3, 3}, {0x441, 0x441, 2, 3}, {0x450, 0x450, 2, 3},
    {0x451, 0x451, 2, 2}, {0x452, 0x452, 2, 3}, {0x455, 0x455, 2, 3}, {0x456, 0x45A, 2, 2}, {0x45B, 0x45B, 7, 3},
    {0x45C, 0x45C, 2, 2}, {0x601, 0x604, 2, 2}, {0x606, 0x606, 2, 4}, {0x703, 0x706, 2, 2}, {0x707, 0x707, 2, 1},
    {0x720, 0x721, 2, 2}, {0x740, 0x741, 2, 2}, {0x760, 0x760, 2, 1}, {0x761, 0x761, 2, 2}, {0x773, 0x774, 2, 2},
};

void getSwapCounts(uint16_t opcode, uint32_t* requestWords, uint32_t* replyWords)
{
    const auto* row = std::ranges::find_if(SWAP_COUNTS, [opcode](const auto& counts) {
        return counts.firstOpcode <= opcode && opcode <= counts.lastOpcode;
    });
    // For a command that is not in the list, only the first word of each payload is converted.
    const bool isListed = row != std::end(SWAP_COUNTS);
    *requestWords = isListed ? row->requestWords : 1;
    *replyWords = isListed ? row->replyWords : 1;
}

// ---- Attribute blocks

namespace {
// A range of attribute tags. The values of these attributes are numbers.
struct NumberTags {
    uint16_t first;
    uint16_t last;
    uint8_t width;  // size of each number in bytes
};
}  // namespace

static constexpr NumberTags NUMBER_TAGS[] = {
    {ServerOsType, ServerAttr263, 4},
    {ServerLocalPortCount, ServerLocalPortCount, 4},
    {VendorId, NumberOfPorts, 4},
    {DeviceId, FamilyCode, 4},
    {BootBiosState, BootBiosState, 4},
    {DiagVersion, DiagVersion, 4},
    {SliMode, SliMode, 4},
    {DriverFeatureList, DriverFeatureList, 8},
    {HBATemperature, AttributeLevel, 4},
    {TargetMode, FirmwareStatus, 4},
    {VNTagState, ExtendedAttrSupport, 4},
    {PortFcId, PortSupportedClassofService, 4},
    {PortSupportedSpeed, PortMaxFrameSize, 4},
    {NumberofDiscoveredPorts, NumberofDiscoveredPorts, 4},
    {CnaPortAttr784, CnaPortAttr786, 4},
    {CNAType, PhysicalPortState, 4},
    {NicPortAttr805, NicPortAttr805, 4},
    {PfcThrottleState, PfcThrottleState, 4},
    {CnaPortStat827, CnaPortStat831, 4},
    {CnaPortStat833, CnaPortStat836, 4},
    {CnaPortStat837, CnaPortStat838, 8},
    {CnaPortStat839, CnaPortStat839, 4},
    {CnaPortAttr850, CnaPortAttr852, 4},
    {CnaPortStat855, CnaPortStat855, 4},
    {0x400, 0x4FF, 8},  // all statistics
    {LunBlockLength, LunBlockLength, 4},
    {LunLastBlock, LunLastBlock, 8},
};

// The tags of numbers in attribute blocks of version 2. A tag has a different meaning in each kind of block.
static constexpr NumberTags ADAPTER_NUMBER_TAGS[] = {{0x1003, 0x1006, 4}, {0x100B, 0x100B, 4}, {0x1011, 0x1011, 4}};
static constexpr NumberTags PORT_NUMBER_TAGS[] = {{2, 4, 4}, {0x1004, 0x1007, 4}, {0x1009, 0x1009, 4}};
static constexpr NumberTags STATISTICS_TAGS[] = {{0, UINT16_MAX, 8}};

// Returns the size of the number that belongs to a tag, or 0 if the value is not a number.
static size_t findNumberSizeInBytes(std::span<const NumberTags> numbers, uint16_t tag)
{
    const auto row =
        std::ranges::find_if(numbers, [tag](const NumberTags& tags) { return tags.first <= tag && tag <= tags.last; });
    return row == numbers.end() ? 0 : row->width;
}

// Converts the byte order of an attribute block in place. `numbers` contains the tags of the values that are numbers.
// `direction` is a SwapDirection.
static uint32_t convertBlockByteOrder(RM_AttributeBlock* block, size_t size, int direction,
                                      std::span<const NumberTags> numbers)
{
    constexpr size_t COUNT_SIZE = sizeof block->count;
    constexpr size_t ENTRY_HEAD_SIZE = 2 * sizeof(uint16_t);  // tag and length
    if (size < COUNT_SIZE)
        return 0;

    uint8_t* const bytes = reinterpret_cast<uint8_t*>(block);
    const bool received = direction == SWAP_RECEIVED;
    const auto load16 = received ? loadBe<uint16_t> : loadLe<uint16_t>;
    const uint32_t count = received ? loadBe<uint32_t>(bytes) : loadLe<uint32_t>(bytes);

    uint32_t converted = 0;
    for (size_t position = COUNT_SIZE; converted < count && size - position >= ENTRY_HEAD_SIZE; ++converted) {
        uint8_t* const entry = bytes + position;
        const uint16_t tag = load16(entry);
        const uint16_t length = load16(entry + sizeof tag);
        position += ENTRY_HEAD_SIZE;
        if (size - position < length)
            break;
        std::reverse(entry, entry + sizeof tag);
        std::reverse(entry + sizeof tag, entry + ENTRY_HEAD_SIZE);
        // A value whose length does not match its tag stays unchanged, because it cannot be the expected number.
        if (length == findNumberSizeInBytes(numbers, tag))
            std::reverse(entry + ENTRY_HEAD_SIZE, entry + ENTRY_HEAD_SIZE + length);
        position += length;
    }
    if (received)
        storeLe(bytes, converted);
    else
        storeBe(bytes, converted);
    return converted;
}

// Converts an attribute block from host order to network order if direction is SWAP_TO_SEND, or from network order to
// host order if direction is SWAP_RECEIVED. Returns the number of converted attributes.
uint32_t swapAttrBlock(RM_AttributeBlock* block, uint32_t size, int direction)
{
    return convertBlockByteOrder(block, size, direction, NUMBER_TAGS);
}

// Like swapAttrBlock(), for a block of version 2. In these blocks, the kind of the block decides which tags belong to
// numbers.
uint32_t swapAttrBlock2(RM_AttributeBlock* block, uint32_t size, int direction, uint32_t kind)
{
    switch (kind) {
        case SWAP_ADAPTER_ATTRIBUTES:
            return convertBlockByteOrder(block, size, direction, ADAPTER_NUMBER_TAGS);
        case SWAP_PORT_ATTRIBUTES:
            return convertBlockByteOrder(block, size, direction, PORT_NUMBER_TAGS);
        case SWAP_PORT_STATISTICS:
            return convertBlockByteOrder(block, size, direction, STATISTICS_TAGS);
        default:
            return convertBlockByteOrder(block, size, direction, {});
    }
}

// ---- Target mappings

constexpr uint32_t LITTLE_ENDIAN_HOST = 0;  // a value of gHostEndian
constexpr int FAILURE = 0, SUCCESS = 1;     // results of the two functions below

SENT_FIELDS(RM_FcpScsiEntry, FIELD(OSDeviceName), FIELD_RANGE(ScsiBusNumber, ScsiOSLun), FIELD(FcId), FIELD(NodeWWN),
            FIELD(PortWWN), FIELD(FcpLun))

// Converts the target mappings that an agent has sent for RM_GetFcpTargetMapping() into host order. "RcvdGftm" stands
// for "received, get FCP target mapping".
int SwapRcvdGftmData(RM_FcpScsiEntry* to, const RM_FcpScsiEntry* from, uint32_t size)
{
    trace(TRACE_ENTRY, "\n\nSwapRcvdGftmData:");
    if (size % sizeof *from != 0) {
        rm_printf("\nSwapGftmData: Bad Buffer Length. Aborting");
        return FAILURE;
    }
    const bool isLittleEndian = gHostEndian == LITTLE_ENDIAN_HOST;
    for (size_t entry = 0; entry < size / sizeof *from; ++entry)
        convertFieldsByteOrder(to + entry, from + entry, SentFields<RM_FcpScsiEntry>::FIELDS, isLittleEndian);
    return SUCCESS;
}

// ---- Targets and bindings

SENT_FIELDS(RM_NodeInfoEntry, FIELD(Type), FIELD(OSDeviceName), FIELD_RANGE(pathID, d_id), FIELD(wwnn), FIELD(wwpn),
            FIELD(FcpLun), FIELD(LUID), FIELD(nodeState))

// Writes a target or binding to the log. `position` is "SOURCE" for the record before its conversion, and "DEST" for
// the result.
static void logNode(const char* position, const RM_NodeInfoEntry& node)
{
    if (!isTracing(TRACE_DETAIL))
        return;
    LogMessage2(LogFp, "\nSwapBindingData(%s): Type=%08x, pathID=%u, targetID=%u, lun=%u,nodeState=%08x, d_id=%08x",
                position, node.Type, node.pathID, node.targetID, node.lun, node.nodeState, node.d_id);
    LogMessage2(LogFp, "\nSwapBindingData(%s): wwpn=%s:", position, formatWwn(node.wwpn).c_str());
    LogMessage2(LogFp, "\nSwapBindingData(%s): wwnn= %s:", position, formatWwn(node.wwnn).c_str());
}

// Converts a list of targets or bindings into network order, or back. Always returns SUCCESS.
int SwapBindingData(RM_NodeInfoEntry* to, const RM_NodeInfoEntry* from, uint32_t size)
{
    const bool isLittleEndian = gHostEndian == LITTLE_ENDIAN_HOST;
    const size_t count = size / sizeof *from;
    trace(TRACE_DETAIL, "\nSwapBindingData: nLength = %08x, NumEntries=%08zx", size, count);
    for (size_t entry = 0; entry < count; ++entry) {
        logNode("SOURCE", from[entry]);
        convertFieldsByteOrder(to + entry, from + entry, SentFields<RM_NodeInfoEntry>::FIELDS, isLittleEndian);
        logNode("DEST", to[entry]);
    }
    return SUCCESS;
}
