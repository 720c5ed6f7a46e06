// FIP parameters and forwarders. They are the driver's, so the local calls answer.
#include <algorithm>
#include <vector>

#include "RmFcoe.h"
#include "simulation/testagent/Handlers.h"

namespace agent {

// ---- FIP: 12 bytes, of which only the VLAN id is a number

// 0x40B
static void tellFip(const Request& request, Reply& reply)
{
    RM_FCOE_FIP_PARAMS params{};
    if (const RM_STATUS status = LRM_CNA_FCOE_GetFIPParams(request.name(4), &params))
        return reply.refuseWith(status);
    reply.bytes(4, &params, sizeof params);
    reply.numberOfWidth(12, params.VLanId, 2);
}
static const Handler fip(0x40B, tellFip);

// 0x40C: accepted whatever comes of it.
static void setFip(const Request& request, Reply& reply)
{
    const RM_FCOE_FIP_PARAMS params{.version = request.byte(4),
                                    .FCMap = {request.byte(8), request.byte(9), request.byte(10)},
                                    .VLanValid = request.byte(11),
                                    .VLanId = request.halfWord(12)};
    reply.acceptWith(LRM_CNA_FCOE_SetFIPParams(request.name(16), &params));
}
static const Handler newFip(0x40C, setFip);

// ---- The connect list: a head of 4 bytes, and entries of 28, of which a port keeps one

namespace {
struct ConnectList {
    uint32_t head;
    RM_FCF_CONNECT_ENTRY entry;

    RM_FCF_CONNECT_LIST* get() { return reinterpret_cast<RM_FCF_CONNECT_LIST*>(this); }
};
}  // namespace

// 0x40D
static void tellConnectList(const Request& request, Reply& reply)
{
    ConnectList list{};
    if (const RM_STATUS status = LRM_CNA_FCOE_GetFCFConnectList(request.name(4), list.get()))
        return reply.refuseWith(status);
    reply.bytes(4, &list, sizeof list);
    if (list.get()->numberOfEntries == 0)
        return;
    reply.number(8, list.entry.flags);
    reply.numberOfWidth(12, list.entry.vlan_id, 2);
}
static const Handler connectList(0x40D, tellConnectList);

// 0x40E
static void setConnectList(const Request& request, Reply& reply)
{
    ConnectList list{request.numberLe(20),
                     {.flags = request.number(24),
                      .vlan_id = request.halfWord(28),
                      .fabric_name = request.name(32),
                      .switch_name = request.name(40)}};
    list.get()->numberOfEntries = std::min<uint8_t>(list.get()->numberOfEntries, 1);
    if (const RM_STATUS status = LRM_CNA_FCOE_SetFCFConnectList(request.name(4), list.get()))
        reply.refuseWith(status);
}
static const Handler newConnectList(0x40E, setConnectList);

// ---- 0x40F: how many forwarders there are and how many in use; then they, when the room at byte 4 takes them

static void listForwarders(const Request& request, Reply& reply)
{
    constexpr uint32_t ENTRY = 552, ROOM = 64;
    std::vector<uint32_t> words((sizeof(RM_FCF_LIST) + ROOM * ENTRY) / sizeof(uint32_t));
    auto* list = reinterpret_cast<RM_FCF_LIST*>(words.data());
    list->count = ROOM;
    if (const RM_STATUS status = LRM_CNA_FCOE_GetFcfList(request.name(8), list))
        return reply.refuseWith(status);
    reply.count(4, list->count);
    reply.number(8, list->ActiveFCFs);
    for (uint32_t i = 0; i < list->count && list->count <= request.number(4); ++i) {
        const RM_FCF_ENTRY& forwarder = list->entries[i];
        const size_t entry = 12 + ENTRY * i;
        reply.bytes(entry, &forwarder, ENTRY);
        reply.numberOfWidth(entry + 22, forwarder.State, 2);
        reply.number(entry + 540, forwarder.LKA_Period);
        reply.numberOfWidth(entry + 546, forwarder.Priority, 2);
    }
}
static const Handler forwarders(0x40F, listForwarders);

}  // namespace agent
