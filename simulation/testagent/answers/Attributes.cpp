// Attributes and statistics of the host and of its ports. What older software would tell are settings of a port:
// "diagnostic-level" and "management-version". With "none" the attribute is left out.
#include "simulation/testagent/answers/Attributes.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <string>

#include "RmAttributes.h"
#include "RmLunAttributes.h"
#include "simulation/adapters/Store.h"
#include "simulation/testagent/Handlers.h"
#include "simulation/testagent/Orders.h"

namespace agent {

// Attributes whose values are numbers. All others are texts and bytes and travel as they are.
static constexpr struct {
    uint16_t first, last;
} NUMBERS[] = {
    {262, 263}, {266, 266}, {523, 524}, {526, 527}, {532, 532},   {544, 544},   {549, 552},   {554, 562},
    {584, 585}, {772, 775}, {778, 780}, {782, 782}, {784, 786},   {800, 802},   {805, 805},   {823, 823},
    {827, 831}, {833, 839}, {850, 852}, {855, 855}, {1024, 1073}, {1082, 1087}, {1096, 1279}, {1540, 1541},
};

static bool isNumber(uint16_t tag)
{
    return std::ranges::any_of(NUMBERS, [tag](const auto& tags) { return tags.first <= tag && tag <= tags.last; });
}

static uint16_t halfWordAt(const uint8_t* bytes)
{
    return uint16_t(bytes[0] | bytes[1] << 8);
}

// Turns a block of this host into one of the wire: the most significant byte of a number comes first there.
static void reverseNumbers(uint8_t* block, size_t size)
{
    std::reverse(block, block + 4);
    for (size_t at = 4; at + 4 <= size;) {
        uint8_t* const entry = block + at;
        const uint16_t tag = halfWordAt(entry), length = halfWordAt(entry + 2);
        std::reverse(entry, entry + 2);
        std::reverse(entry + 2, entry + 4);
        if (isNumber(tag))
            std::reverse(entry + 4, entry + 4 + length);
        at += 4u + length;
    }
}

void putAttributeBlock(Reply& reply, Bytes block)
{
    reverseNumbers(block.data(), block.size());
    reply.bytes(4, block.data(), block.size());
}

RM_STATUS readLocalAttributeBlock(BlockReader read, HBA_NAME port, Bytes& block)
{
    block.resize(MAX_REPLY_SIZE - 108);
    uint32_t size = uint32_t(block.size());
    const RM_STATUS status = read(port, reinterpret_cast<RM_AttributeBlock*>(block.data()), &size);
    block.resize(status == RM_STATUS_OK || status == RM_STATUS_ERROR_HBA_OVERHEAT ? size : 0);
    return status;
}

// In a block of this host that has the attribute.
static void replaceAttribute(Bytes& block, uint16_t tag, const std::string& setting)
{
    size_t at = 4;
    while (at + 4 <= block.size() && halfWordAt(&block[at]) != tag)
        at += 4u + halfWordAt(&block[at + 2]);
    if (at + 4 > block.size())
        return;
    const auto entry = block.begin() + ptrdiff_t(at);
    block.erase(entry, entry + 4 + halfWordAt(&block[at + 2]));
    if (setting == "none") {
        --block[0];  // of the count: no block has 256 entries
        return;
    }
    Bytes value(isNumber(tag) ? 4 : setting.size() / 4 * 4 + 4);
    if (isNumber(tag))
        value[0] = uint8_t(std::stoul(setting));
    else
        std::ranges::copy(setting, value.begin());
    const uint16_t head[] = {tag, uint16_t(value.size())};
    putBytes(block, block.size(), head, sizeof head);
    putBytes(block, block.size(), value.data(), value.size());
}

static void followSettings(HBA_NAME name, Bytes& block)
{
    constexpr std::pair<const char*, uint16_t> SETTINGS[] = {{"diagnostic-level", DiagVersion},
                                                             {"management-version", RemoteManagerVersion}};
    const sim::Port* port = findPort(name);
    for (const auto& [key, tag] : SETTINGS)
        if (const std::string setting = port ? port->setting(key) : ""; !setting.empty())
            replaceAttribute(block, tag, setting);
}

// For the port of the name at byte 8. The block stands at byte 4, also in a refusal.
static void answerWithBlock(BlockReader read, const Request& request, Reply& reply)
{
    Bytes block;
    if (const RM_STATUS status = readLocalAttributeBlock(read, request.name(8), block))
        reply.refuse(VENDOR_SPECIFIC, uint8_t(status), uint8_t(status));
    followSettings(request.name(8), block);
    if (!block.empty())
        putAttributeBlock(reply, std::move(block));
}

template <BlockReader READ>
static void blockHandler(const Request& request, Reply& reply)
{
    answerWithBlock(READ, request, reply);
}
static const Handler serverAttributes(0x101, blockHandler<LRM_GetServerAttributes>);
static const Handler hbaAttributes(0x102, blockHandler<LRM_GetHBAAttributes>);
static const Handler portAttributes(0x103, blockHandler<LRM_GetPortAttributes>);
static const Handler originalStatistics(0x105, blockHandler<LRM_GetPortStatistics>);
static const Handler statistics(0x109, blockHandler<LRM_GetPortStatistics>);
static const Handler discoveryAttributes(0x1B6, blockHandler<LRM_GetDiscoveryAttributes>);

// 0x10A: the LUN at byte 8, the port at 16, the target at 24.
static void tellLun(const Request& request, Reply& reply)
{
    Bytes block(4096);
    auto size = uint32_t(block.size());
    if (LRM_GetLunAttributes(request.name(16), request.name(24), std::bit_cast<uint64_t>(request.name(8)),
                             reinterpret_cast<RM_AttributeBlock*>(block.data()), &size))
        return reply.refuse(VENDOR_SPECIFIC);
    block.resize(size);
    putAttributeBlock(reply, std::move(block));
}
static const Handler lunAttributes(0x10A, tellLun);

static std::string localAttributes(const std::string& port)
{
    HBA_NAME name;
    for (size_t i = 0; i < sizeof name; ++i)
        name.wwn[i] = uint8_t(strtoul(port.substr(2 * i, 2).c_str(), nullptr, 16));
    Bytes block;
    readLocalAttributeBlock(LRM_GetHBAAttributes, name, block);
    return {block.begin(), block.end()};
}
static const Query attributesQuestion("attributes", localAttributes);

// 0x11F: the port stands at byte 4.
static void clearPhyCounters(const Request& request, Reply& reply)
{
    if (const RM_STATUS status = LRM_Clear10GBaseTCounter(request.name(4)))
        reply.refuseWith(status);
}
static const Handler phyCounters(0x11F, clearPhyCounters);

// 0x180
static void tellDriverType(const Request& request, Reply& reply)
{
    uint32_t type = 0;
    if (const RM_STATUS status = LRM_GetDriverType(request.name(8), &type))
        return reply.refuseWith(status);
    reply.number(4, type);
}
static const Handler driverType(0x180, tellDriverType);

}  // namespace agent
