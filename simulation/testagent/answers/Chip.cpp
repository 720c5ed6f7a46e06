// The FCoE chip: its parameters and tests, DCB and FIP.
#include <algorithm>
#include <cstring>
#include <span>

#include "RmChip.h"
#include "simulation/adapters/Faults.h"
#include "simulation/adapters/FcoeChip.h"
#include "simulation/testagent/Handlers.h"
#include "simulation/testagent/Orders.h"

namespace agent {

// Fields one behind the other, from byte 4.
class Fields {
public:
    explicit Fields(Reply& reply) : m_reply(reply) {}

    void bytes(const void* from, size_t count)
    {
        m_reply.bytes(m_offset, from, count);
        m_offset += count;
    }
    void number(uint32_t value, size_t width = 4)
    {
        m_reply.numberOfWidth(m_offset, value, width);
        m_offset += width;
    }
    void count(uint32_t value)
    {
        m_reply.count(m_offset, value);
        m_offset += 4;
    }
    void padTo(size_t offset)
    {
        while (m_offset < offset)
            number(0, 1);
    }

private:
    Reply& m_reply;
    size_t m_offset = 4;
};

// ---- A number at byte 4, a value at 8, the port at 16

// 0x10E: the record goes back at byte 32, word for word.
static void tellParameters(const Request& request, Reply& reply)
{
    ZozoviParams params;
    if (const RM_STATUS status = LRM_GetZozoviParams(request.name(16), &params))
        return reply.refuseWith(status);
    uint32_t words[18];
    memcpy(words, &params, sizeof words);
    for (size_t i = 0; i < 18; ++i)
        reply.number(32 + 4 * i, words[i]);
}
static const Handler parameters(0x10E, tellParameters);

static void setParameter(const Request& request, Reply& reply)
{
    reply.refuseOnFailure(LRM_SetZozoviParam(request.name(16), request.number(4), request.number(8)));
}
static const Handler parameter(0x11C, setParameter);

static void runTest(const Request& request, Reply& reply)
{
    reply.refuseOnFailure(LRM_ZozoviTest(request.name(16), request.number(4), 0, 0, 0, 0, 0, 0));
}
static const Handler test(0x12A, runTest);

// ---- The port at byte 4, a record at 20

// 0x134: the version goes back with its least significant byte first.
static void tellAdditional(const Request& request, Reply& reply)
{
    RM_CEE_ADDL_PARAMS params;
    if (const RM_STATUS status = LRM_CEE_GetAddlParams(request.name(4), &params))
        return reply.refuseWith(status);
    Fields out(reply);
    for (size_t i = 0; i < 4; ++i)
        out.number(params.version >> 8 * i, 1);
    out.number(params.PfcFlag);
    out.number(params.DcbxMode);
}
static const Handler additional(0x134, tellAdditional);

static void tellGroups(const Request& request, Reply& reply)
{
    RM_ETS_PG_INFO info;
    if (const RM_STATUS status = LRM_GetEtsPgInfo(request.name(4), &info))
        return reply.refuseWith(status);
    Fields out(reply);
    out.number(info.groupCount);
    out.number(info.inSync);
    for (const RM_ETS_PG& groups : {info.operational, info.configured}) {
        out.number(groups.groupCount);
        out.number(groups.groupCount);
        out.bytes(groups.PgBitMap, 8);
        out.bytes(groups.PgBandwidth, 8);
    }
    for (const uint8_t* row : {info.priorities, info.fixed, info.fixed2})
        out.bytes(row, 8);
}
static const Handler groups(0x135, tellGroups);

static void setGroups(const Request& request, Reply& reply)
{
    RM_ETS_PG wanted{request.number(20)};
    for (size_t i = 0; i < 8; ++i) {
        wanted.PgBitMap[i] = request.byte(24 + i);
        wanted.PgBandwidth[i] = request.byte(32 + i);
    }
    reply.refuseOnFailure(LRM_SetEtsPgInfo(request.name(4), &wanted));
}
static const Handler newGroups(0x136, setGroups);

// 0x137: the fabric's name stands before that of the switch, and the reply is filled up to 144 bytes.
static void tellFip(const Request& request, Reply& reply)
{
    RM_CHIP_FIP_PARAMS params{};
    if (const RM_STATUS status = LRM_GetFcoeFipParams(request.name(4), &params))
        return reply.refuseWith(status);
    Fields out(reply);
    out.number(params.version);
    out.number(params.FipMode, 1);
    if (params.FipMode == 1) {
        out.bytes(params.on.FabricName.wwn, 8);
        out.bytes(params.on.SwitchName.wwn, 8);
        out.number(params.on.supportedAddressing, 1);
        out.number(params.on.preferredAddressing, 1);
        out.number(params.on.value, 2);
        out.number(params.on.VlanId, 2);
    } else {
        out.number(params.off.FcMap);
        out.number(params.off.value, 2);
    }
    out.padTo(40);
}
static const Handler fip(0x137, tellFip);

static void setFip(const Request& request, Reply& reply)
{
    RM_CHIP_FIP_PARAMS params{request.number(20), request.byte(24)};
    if (params.FipMode == 1)
        params.on = {request.name(33), request.name(25),     request.byte(41),
                     request.byte(42), request.halfWord(43), request.halfWord(45)};
    else
        params.off = {request.number(25), request.halfWord(29)};
    reply.refuseOnFailure(LRM_SetFcoeFipParams(request.name(4), &params));
}
static const Handler newFip(0x138, setFip);

// 0x139: the room stands at byte 20. When it is too small, the count goes back alone.
static void tellForwarders(const Request& request, Reply& reply)
{
    alignas(RM_CHIP_FCF_LIST) uint8_t room[sizeof(RM_CHIP_FCF_LIST) + 256 * sizeof(RM_CHIP_FCF_ENTRY)] = {};
    auto* const list = reinterpret_cast<RM_CHIP_FCF_LIST*>(room);
    list->count = std::min(request.number(20), 256u);
    const RM_STATUS status = LRM_GetFcfList(request.name(4), list);
    if (status && status != RM_STATUS_ERROR_MORE_DATA)
        return reply.refuseWith(status);
    Fields out(reply);
    out.count(list->count);
    if (status)
        return;
    out.number(list->value);
    for (const RM_CHIP_FCF_ENTRY& entry : std::span(list->entries, list->count)) {
        out.bytes(entry.Mac, 6);
        out.number(entry.value, 2);
        out.bytes(entry.name.wwn, 8);
        out.bytes(entry.name2.wwn, 8);
        out.number(entry.value2);
        out.number(entry.value3);
        out.number(entry.value4, 2);
        out.number(entry.value5, 2);
        out.number(entry.value7);
        out.number(entry.value6, 2);
    }
}
static const Handler forwarders(0x139, tellForwarders);

// ---- Orders

// Much quicker than adapterctl, for those who go through all commands.
static std::string refuseCommand(const std::string& passing)
{
    sim::injectFault({.call = sim::CHIP_CALL, .skip = uint32_t(std::stoul(passing)), .status = 9});
    return "ok";
}
static const Query refusalOrder("chip-refuses", refuseCommand);

}  // namespace agent
