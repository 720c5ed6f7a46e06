// Requests for attributes and statistics of the host and its ports. The settings "diagnostic-level" and
// "management-version" of a port replace an attribute, and the value "none" removes it.
#include "simulation/testagent/replies/Attributes.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <cstring>
#include <string>

#include "RmAttributes.h"
#include "RmLunAttributes.h"
#include "common/Bytes.h"
#include "simulation/adapters/Store.h"
#include "simulation/testagent/Handlers.h"
#include "simulation/testagent/Orders.h"
#include "simulation/testagent/converged/Functions.h"

namespace agent {

// Tags of the attributes that contain a number. All other attributes contain text or bytes, whose order does not
// change when they are sent.
static constexpr struct {
    uint16_t first, last;
} NUMBER_TAGS[] = {
    {262, 263}, {266, 266}, {523, 524}, {526, 527}, {532, 532},   {544, 544},   {549, 552},   {554, 562},
    {584, 585}, {772, 775}, {778, 780}, {782, 782}, {784, 786},   {800, 802},   {805, 805},   {823, 823},
    {827, 831}, {833, 839}, {850, 852}, {855, 855}, {1024, 1073}, {1082, 1087}, {1096, 1279}, {1540, 1541},
};

static constexpr size_t BLOCK_OFFSET = 4;  // where an attribute block begins in the payload

static bool hasNumberAsValue(uint16_t tag)
{
    return std::ranges::any_of(NUMBER_TAGS, [tag](const auto& tags) { return tags.first <= tag && tag <= tags.last; });
}

static uint16_t readHalfWordLe(const uint8_t* bytes)
{
    return uint16_t(bytes[0] | bytes[1] << 8);
}

// Converts an attribute block from the byte order of this host to network byte order.
static void convertBlockToNetworkOrder(uint8_t* block, size_t size)
{
    std::reverse(block, block + 4);
    for (size_t at = 4; at + 4 <= size;) {
        uint8_t* const entry = block + at;
        const uint16_t tag = readHalfWordLe(entry), length = readHalfWordLe(entry + 2);
        std::reverse(entry, entry + 2);
        std::reverse(entry + 2, entry + 4);
        if (hasNumberAsValue(tag))
            std::reverse(entry + 4, entry + 4 + length);
        at += 4u + length;
    }
}

void writeAttributeBlock(Reply& reply, Bytes block)
{
    convertBlockToNetworkOrder(block.data(), block.size());
    reply.writeBytes(BLOCK_OFFSET, block.data(), block.size());
}

RM_STATUS readLocalAttributeBlock(BlockReader read, HBA_NAME port, Bytes& block)
{
    block.resize(MAX_PAYLOAD_SIZE - BLOCK_OFFSET);
    uint32_t size = uint32_t(block.size());
    const RM_STATUS status = read(port, reinterpret_cast<RM_AttributeBlock*>(block.data()), &size);
    // If the adapter has stopped because it is too hot, `read` also fills the block.
    block.resize(status == RM_STATUS_OK || status == RM_STATUS_ERROR_HBA_OVERHEAT ? size : 0);
    return status;
}

// Replaces the value of an attribute by the value of a setting, or removes the attribute if the setting is "none". Does
// nothing if the block does not contain the attribute.
static void replaceAttribute(Bytes& block, uint16_t tag, const std::string& setting)
{
    // Remove the attribute. An entry consists of the tag, the length of the value (2 bytes each), and the value.
    constexpr size_t FIRST_ENTRY = 4, ENTRY_HEAD = 4;
    size_t at = FIRST_ENTRY;
    while (at + ENTRY_HEAD <= block.size() && readHalfWordLe(&block[at]) != tag)
        at += ENTRY_HEAD + readHalfWordLe(&block[at + 2]);
    if (at + ENTRY_HEAD > block.size())
        return;
    const auto entry = block.begin() + ptrdiff_t(at);
    block.erase(entry, entry + ptrdiff_t(ENTRY_HEAD + readHalfWordLe(&block[at + 2])));
    if (setting == "none") {
        --block[0];  // decrements the number of entries, which is always below 256
        return;
    }

    // Add an attribute with the new value. A text ends with at least one zero, and its size is a multiple of 4 bytes.
    Bytes value(hasNumberAsValue(tag) ? 4 : setting.size() / 4 * 4 + 4);
    if (hasNumberAsValue(tag))
        value[0] = uint8_t(std::stoul(setting));  // little-endian; tests only use numbers below 256
    else
        std::ranges::copy(setting, value.begin());
    const uint16_t header[] = {tag, uint16_t(value.size())};
    storeBytes(block, block.size(), header, sizeof header);
    storeBytes(block, block.size(), value.data(), value.size());
}

// Replaces or removes the attributes for which the port has a setting, see replaceAttribute().
static void applyPortSettingsToAttributes(HBA_NAME name, Bytes& block)
{
    constexpr std::pair<const char*, uint16_t> SETTINGS[] = {{"diagnostic-level", DiagVersion},
                                                             {"management-version", RemoteManagerVersion}};
    const sim::Port* port = findPort(name);
    if (!port)
        return;
    for (const auto& [key, tag] : SETTINGS) {
        const std::string setting = port->setting(key);
        if (!setting.empty())
            replaceAttribute(block, tag, setting);
    }
}

// Sends an attribute block of the port whose name is at byte 8 of the request. If the adapter is too hot, the request
// is refused, but the refusal contains the block.
static void replyAttributeBlock(BlockReader read, const Request& request, Reply& reply)
{
    Bytes block;
    const RM_STATUS status = readLocalAttributeBlock(read, request.name(8), block);
    // A refusal contains the status both as the explanation and as the vendor byte.
    if (status)
        reply.refuse(VENDOR_SPECIFIC, uint8_t(status), uint8_t(status));
    applyPortSettingsToAttributes(request.name(8), block);
    if (!block.empty())
        writeAttributeBlock(reply, std::move(block));
}

template <BlockReader READ>
static void readAndReplyAttributeBlock(const Request& request, Reply& reply)
{
    replyAttributeBlock(READ, request, reply);
}

static RM_STATUS readServerAttributes(HBA_NAME port, RM_AttributeBlock* block, uint32_t* size)
{
    const RM_STATUS status = LRM_GetServerAttributes(port, block, size);
    uint16_t length;
    if (void* value = status ? nullptr : RM_GetAttributeValue(block, ServerLocalPortCount, &length, nullptr)) {
        // On this host, the library finds no NIC and iSCSI functions. So add their number.
        const auto isNetworkFunction = [](const Function& function) { return function.kind != FCOE; };
        const auto count = loadLe<uint32_t>(value) + uint32_t(std::ranges::count_if(pciFunctions(), isNetworkFunction));
        memcpy(value, &count, sizeof count);
    }
    return status;
}
static const Handler serverAttributes(0x101, readAndReplyAttributeBlock<readServerAttributes>);

static const Handler hbaAttributes(0x102, readAndReplyAttributeBlock<LRM_GetHBAAttributes>);
static const Handler portAttributes(0x103, readAndReplyAttributeBlock<LRM_GetPortAttributes>);
static const Handler originalStatistics(0x105, readAndReplyAttributeBlock<LRM_GetPortStatistics>);
static const Handler statistics(0x109, readAndReplyAttributeBlock<LRM_GetPortStatistics>);
static const Handler discoveryAttributes(0x1B6, readAndReplyAttributeBlock<LRM_GetDiscoveryAttributes>);

// Request 0x10A: the LUN is at byte 8, the port at byte 16 and the target at byte 24.
static void replyLunAttributes(const Request& request, Reply& reply)
{
    const auto lun = std::bit_cast<uint64_t>(request.name(8));  // a LUN has 8 bytes, like the name of a port
    Bytes block(4096);
    auto size = uint32_t(block.size());
    if (LRM_GetLunAttributes(request.name(16), request.name(24), lun,
                             reinterpret_cast<RM_AttributeBlock*>(block.data()), &size))
        return reply.refuse(VENDOR_SPECIFIC);
    block.resize(size);
    writeAttributeBlock(reply, std::move(block));
}
static const Handler lunAttributes(0x10A, replyLunAttributes);

static std::string readAttributesOfPort(const std::string& port)
{
    // The argument is the name of the port in 16 hexadecimal digits.
    HBA_NAME name;
    for (size_t i = 0; i < sizeof name; ++i)
        name.wwn[i] = uint8_t(strtoul(port.substr(2 * i, 2).c_str(), nullptr, 16));
    Bytes block;
    readLocalAttributeBlock(LRM_GetHBAAttributes, name, block);
    return {block.begin(), block.end()};
}
static const ControlCommand attributesQuery("attributes", readAttributesOfPort);

// Request 0x11F: the port is at byte 4.
static void clearPhyCounters(const Request& request, Reply& reply)
{
    if (const RM_STATUS status = LRM_Clear10GBaseTCounter(request.name(4)))
        reply.refuseWith(status);
}
static const Handler phyCounters(0x11F, clearPhyCounters);

// Request 0x180: the port is at byte 8.
static void replyDriverType(const Request& request, Reply& reply)
{
    uint32_t type = 0;
    if (const RM_STATUS status = LRM_GetDriverType(request.name(8), &type))
        return reply.refuseWith(status);
    reply.writeNumber(4, type);
}
static const Handler driverType(0x180, replyDriverType);

}  // namespace agent
