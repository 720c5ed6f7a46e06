// Requests for the FIP parameters and the FCoE forwarders of a port. The handlers read these data from the driver,
// because the description of the converged adapters does not contain them.
#include <algorithm>
#include <vector>

#include "RmFcoe.h"
#include "simulation/testagent/Handlers.h"

namespace agent {

// ---- FIP parameters. The record has 12 bytes. Its only number is the VLAN id, whose byte order must be converted.

// Request 0x40B: the port is at byte 4. The record begins at byte 4 of the reply.
static void replyFipParameters(const Request& request, Reply& reply)
{
    RM_FCOE_FIP_PARAMS params{};
    if (const RM_STATUS status = LRM_CNA_FCOE_GetFIPParams(request.name(4), &params))
        return reply.refuseWith(status);
    constexpr size_t RECORD = 4, VLAN_ID = RECORD + 8;
    reply.writeBytes(RECORD, &params, sizeof params);
    reply.writeNumberOfWidth(VLAN_ID, params.VLanId, 2);  // writes this number again, in network byte order
}
static const Handler fip(0x40B, replyFipParameters);

// Request 0x40C sets the FIP parameters. The agent accepts the request even if the change fails, and reports the status
// in the vendor byte.
static void setFipParameters(const Request& request, Reply& reply)
{
    const RM_FCOE_FIP_PARAMS params{.version = request.byte(4),
                                    .FCMap = {request.byte(8), request.byte(9), request.byte(10)},
                                    .VLanValid = request.byte(11),
                                    .VLanId = request.halfWord(12)};
    reply.acceptAndReportStatus(LRM_CNA_FCOE_SetFIPParams(request.name(16), &params));
}
static const Handler newFip(0x40C, setFipParameters);

// ---- The connect list: the FCoE forwarders that a port may use. It has a head of 4 single bytes and entries of 28
// bytes. A port stores only one entry.

namespace {
struct ConnectList {
    uint32_t head;
    RM_FCF_CONNECT_ENTRY entry;

    RM_FCF_CONNECT_LIST* get() { return reinterpret_cast<RM_FCF_CONNECT_LIST*>(this); }
};
}  // namespace

// Request 0x40D reads the FCoE forwarders that a port may use. The port is at byte 4. The list begins at byte 4 of the
// reply.
static void replyAllowedFcoeForwarders(const Request& request, Reply& reply)
{
    ConnectList list{};
    if (const RM_STATUS status = LRM_CNA_FCOE_GetFCFConnectList(request.name(4), list.get()))
        return reply.refuseWith(status);
    reply.writeBytes(4, &list, sizeof list);
    if (list.get()->numberOfEntries == 0)
        return;
    // Writes the two numbers of the entry again, in network byte order. The head of the list contains only single
    // bytes, so it needs no conversion.
    reply.writeNumber(8, list.entry.flags);
    reply.writeNumberOfWidth(12, list.entry.vlan_id, 2);
}
static const Handler connectList(0x40D, replyAllowedFcoeForwarders);

// Request 0x40E sets the FCoE forwarders that a port may use. The port is at byte 4, the list at byte 20.
static void setAllowedFcoeForwarders(const Request& request, Reply& reply)
{
    ConnectList list{request.numberLe(20),  // four single bytes, which must keep their order
                     {.flags = request.number(24),
                      .vlan_id = request.halfWord(28),
                      .fabric_name = request.name(32),
                      .switch_name = request.name(40)}};
    list.get()->numberOfEntries = std::min<uint8_t>(list.get()->numberOfEntries, 1);  // a port stores only one entry
    if (const RM_STATUS status = LRM_CNA_FCOE_SetFCFConnectList(request.name(4), list.get()))
        reply.refuseWith(status);
}
static const Handler newConnectList(0x40E, setAllowedFcoeForwarders);

// ---- Request 0x40F: byte 4 contains the capacity of the caller's list. The reply contains the forwarders only if they
// fit into this list.

static void listFcoeForwarders(const Request& request, Reply& reply)
{
    constexpr uint32_t FORWARDER_SIZE = 552, MAX_FORWARDERS = 64;
    constexpr size_t STATE = 22, KEEP_ALIVE_PERIOD = 540, PRIORITY = 546;  // offsets of the numbers of a forwarder
    std::vector<uint32_t> words((sizeof(RM_FCF_LIST) + MAX_FORWARDERS * FORWARDER_SIZE) / sizeof(uint32_t));
    auto* list = reinterpret_cast<RM_FCF_LIST*>(words.data());
    list->count = MAX_FORWARDERS;
    if (const RM_STATUS status = LRM_CNA_FCOE_GetFcfList(request.name(8), list))
        return reply.refuseWith(status);
    reply.writeCount(4, list->count);
    reply.writeNumber(8, list->ActiveFCFs);
    if (list->count > request.number(4))
        return;  // the caller's list is too small, and the reply only contains the two numbers
    for (uint32_t i = 0; i < list->count; ++i) {
        const RM_FCF_ENTRY& forwarder = list->entries[i];
        const size_t entry = 12 + FORWARDER_SIZE * i;
        reply.writeBytes(entry, &forwarder, FORWARDER_SIZE);
        // The numbers are written again in network byte order.
        reply.writeNumberOfWidth(entry + STATE, forwarder.State, 2);
        reply.writeNumber(entry + KEEP_ALIVE_PERIOD, forwarder.LKA_Period);
        reply.writeNumberOfWidth(entry + PRIORITY, forwarder.Priority, 2);
    }
}
static const Handler forwarders(0x40F, listFcoeForwarders);

}  // namespace agent
