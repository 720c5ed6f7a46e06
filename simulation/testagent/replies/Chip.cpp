// Requests for the FCoE chip: parameters, tests, DCB and FIP.
#include <algorithm>
#include <cstring>
#include <span>

#include "RmChip.h"
#include "simulation/adapters/Faults.h"
#include "simulation/adapters/FcoeChip.h"
#include "simulation/testagent/Handlers.h"
#include "simulation/testagent/Orders.h"

namespace agent {

// Writes fields into a reply one after the other, beginning at byte 4.
class Fields {
public:
    explicit Fields(Reply& reply) : m_reply(reply) {}

    void writeBytes(const void* from, size_t count)
    {
        m_reply.writeBytes(m_offset, from, count);
        m_offset += count;
    }
    void writeNumber(uint32_t value, size_t width = 4)
    {
        m_reply.writeNumberOfWidth(m_offset, value, width);
        m_offset += width;
    }
    void writeCount(uint32_t value)
    {
        m_reply.writeCount(m_offset, value);
        m_offset += 4;
    }
    void writeZerosUntil(size_t offset)
    {
        while (m_offset < offset)
            writeNumber(0, 1);
    }

private:
    Reply& m_reply;
    size_t m_offset = 4;
};

// ---- Requests with the port at byte 16. Byte 4 contains the number of a parameter or test, byte 8 a value.

// Request 0x10E: the parameters begin at byte 32 of the reply. They are sent as 18 numbers of 32 bits.
static void replyFcoeChipParameters(const Request& request, Reply& reply)
{
    ZozoviParams params;
    if (const RM_STATUS status = LRM_GetZozoviParams(request.name(16), &params))
        return reply.refuseWith(status);
    uint32_t words[18];
    memcpy(words, &params, sizeof words);
    for (size_t i = 0; i < 18; ++i)
        reply.writeNumber(32 + 4 * i, words[i]);
}
static const Handler parameters(0x10E, replyFcoeChipParameters);

static void setFcoeChipParameter(const Request& request, Reply& reply)
{
    reply.refuseOnFailure(LRM_SetZozoviParam(request.name(16), request.number(4), request.number(8)));
}
static const Handler parameter(0x11C, setFcoeChipParameter);

// Request 0x12A runs a test command of the FCoE chip (see RM_ZozoviTest() in RmChip.h). The request contains no
// arguments, so they are all 0.
static void runChipCommand(const Request& request, Reply& reply)
{
    reply.refuseOnFailure(LRM_ZozoviTest(request.name(16), request.number(4), 0, 0, 0, 0, 0, 0));
}
static const Handler test(0x12A, runChipCommand);

// ---- Requests with the port at byte 4. Values to set begin at byte 20.

// Request 0x134: the version is sent with its least significant byte first, unlike the other numbers.
static void replyPfcFlagAndDcbxMode(const Request& request, Reply& reply)
{
    RM_CEE_ADDL_PARAMS params;
    if (const RM_STATUS status = LRM_CEE_GetAddlParams(request.name(4), &params))
        return reply.refuseWith(status);
    Fields out(reply);
    for (size_t i = 0; i < 4; ++i)
        out.writeNumber(params.version >> 8 * i, 1);
    out.writeNumber(params.PfcFlag);
    out.writeNumber(params.DcbxMode);
}
static const Handler additional(0x134, replyPfcFlagAndDcbxMode);

// Request 0x135 returns the fields of RM_ETS_PG_INFO in the order of their declaration. But the library also expects
// the number of groups before each record of groups.
static void replyPriorityGroups(const Request& request, Reply& reply)
{
    RM_ETS_PG_INFO info;
    if (const RM_STATUS status = LRM_GetEtsPgInfo(request.name(4), &info))
        return reply.refuseWith(status);
    Fields out(reply);
    out.writeNumber(info.groupCount);
    out.writeNumber(info.inSync);
    for (const RM_ETS_PG& groups : {info.operational, info.configured}) {
        out.writeNumber(groups.groupCount);  // before the record
        out.writeNumber(groups.groupCount);  // in the record
        out.writeBytes(groups.PgBitMap, 8);
        out.writeBytes(groups.PgBandwidth, 8);
    }
    for (const uint8_t* row : {info.priorities, info.fixed, info.fixed2})
        out.writeBytes(row, 8);
}
static const Handler groups(0x135, replyPriorityGroups);

// Request 0x136: byte 20 contains the number of groups. Their bitmaps begin at byte 24, and their bandwidths at byte
// 32.
static void setPriorityGroups(const Request& request, Reply& reply)
{
    RM_ETS_PG wanted{request.number(20)};
    for (size_t i = 0; i < 8; ++i) {
        wanted.PgBitMap[i] = request.byte(24 + i);
        wanted.PgBandwidth[i] = request.byte(32 + i);
    }
    reply.refuseOnFailure(LRM_SetEtsPgInfo(request.name(4), &wanted));
}
static const Handler newGroups(0x136, setPriorityGroups);

// Request 0x137: on the network, the name of the fabric precedes the name of the switch, unlike in the record of the
// library. The payload has at least 40 bytes.
static void replyFipParameters(const Request& request, Reply& reply)
{
    RM_CHIP_FIP_PARAMS params{};
    if (const RM_STATUS status = LRM_GetFcoeFipParams(request.name(4), &params))
        return reply.refuseWith(status);
    Fields out(reply);
    out.writeNumber(params.version);
    out.writeNumber(params.FipMode, 1);
    if (params.FipMode == 1) {
        out.writeBytes(params.on.FabricName.wwn, 8);
        out.writeBytes(params.on.SwitchName.wwn, 8);
        out.writeNumber(params.on.supportedAddressing, 1);
        out.writeNumber(params.on.preferredAddressing, 1);
        out.writeNumber(params.on.value, 2);
        out.writeNumber(params.on.VlanId, 2);
    } else {
        out.writeNumber(params.off.FcMap);
        out.writeNumber(params.off.value, 2);
    }
    out.writeZerosUntil(40);
}
static const Handler fip(0x137, replyFipParameters);

static void setFipParameters(const Request& request, Reply& reply)
{
    RM_CHIP_FIP_PARAMS params{.version = request.number(20), .FipMode = request.byte(24)};
    if (params.FipMode == 1)
        params.on = {.SwitchName = request.name(33),
                     .FabricName = request.name(25),
                     .supportedAddressing = request.byte(41),
                     .preferredAddressing = request.byte(42),
                     .value = request.halfWord(43),
                     .VlanId = request.halfWord(45)};
    else
        params.off = {.FcMap = request.number(25), .value = request.halfWord(29)};
    reply.refuseOnFailure(LRM_SetFcoeFipParams(request.name(4), &params));
}
static const Handler newFip(0x138, setFipParameters);

// Request 0x139: byte 20 contains the capacity of the caller's list. If the list is too small, the reply only contains
// the number of entries.
static void listFcoeForwarders(const Request& request, Reply& reply)
{
    alignas(RM_CHIP_FCF_LIST) uint8_t buffer[sizeof(RM_CHIP_FCF_LIST) + 256 * sizeof(RM_CHIP_FCF_ENTRY)] = {};
    auto* const list = reinterpret_cast<RM_CHIP_FCF_LIST*>(buffer);
    list->count = std::min(request.number(20), 256u);
    const RM_STATUS status = LRM_GetFcfList(request.name(4), list);
    if (status && status != RM_STATUS_ERROR_MORE_DATA)
        return reply.refuseWith(status);
    Fields out(reply);
    out.writeCount(list->count);
    if (status == RM_STATUS_ERROR_MORE_DATA)
        return;
    out.writeNumber(list->value);
    // The meaning of the fields that are called "value" is not known.
    for (const RM_CHIP_FCF_ENTRY& entry : std::span(list->entries, list->count)) {
        out.writeBytes(entry.Mac, 6);
        out.writeNumber(entry.value, 2);
        out.writeBytes(entry.name.wwn, 8);
        out.writeBytes(entry.name2.wwn, 8);
        out.writeNumber(entry.value2);
        out.writeNumber(entry.value3);
        out.writeNumber(entry.value4, 2);
        out.writeNumber(entry.value5, 2);
        out.writeNumber(entry.value7);  // in messages, this field comes before value6, and has 4 bytes
        out.writeNumber(entry.value6, 2);
    }
}
static const Handler forwarders(0x139, listFcoeForwarders);

// ---- Order of the test

// Carries out the order "chip-refuses". The program adapterctl can do the same, but it is too slow for tests with many
// such faults.
static std::string injectFcoeChipFault(const std::string& commandsBefore)
{
    constexpr uint32_t ANY_FAILURE = 9;
    sim::injectFault({.call = sim::CHIP_CALL, .skip = uint32_t(std::stoul(commandsBefore)), .status = ANY_FAILURE});
    return DONE_REPLY;
}
static const ControlCommand refusalOrder("chip-refuses", injectFcoeChipFault);

}  // namespace agent
