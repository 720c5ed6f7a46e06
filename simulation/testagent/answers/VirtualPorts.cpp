// Virtual ports and virtual functions of the agent's host.
#include <algorithm>

#include "RmVirtualPorts.h"
#include "simulation/adapters/Store.h"
#include "simulation/testagent/Handlers.h"
#include "simulation/testagent/Orders.h"

namespace agent {

// The port stands at byte 8 of all these requests. The byte at which a refusal has its status differs.
static bool refuses(Reply& reply, size_t position, RM_STATUS status)
{
    if (status) {
        reply.refuse(VENDOR_SPECIFIC);
        reply.wordAt(position, status);
    }
    return status;
}

// ---- One virtual port: a record of 344 bytes

// Its version and names are all that counts.
static RM_VPORT_ATTRIBUTES recordAt(const Request& request, size_t offset)
{
    return {.version = request.byte(offset), .wwpn = request.name(offset + 4), .wwnn = request.name(offset + 12)};
}

static void answerWith(Reply& reply, const RM_VPORT_ATTRIBUTES& record, RM_STATUS status)
{
    constexpr size_t RECORD = 8, STATUS = 456;
    reply.bytes(RECORD, &record, 344);
    reply.number(RECORD + 276, record.reserved1);
    reply.number(RECORD + 280, record.fcId);
    reply.numberOfWidth(RECORD + 288, record.driverValue, 8);
    reply.number(RECORD + 296, record.reserved2);
    reply.number(RECORD + 308, record.readiness);
    refuses(reply, STATUS, status);
}

// 0x1D5, 0x1DC: the record at byte 24, the name at 368.
template <auto CREATE>
static void create(const Request& request, Reply& reply)
{
    RM_VPORT_ATTRIBUTES record = recordAt(request, 24);
    const RM_STATUS status = CREATE(request.name(8), &record, request.text(368, 100).c_str());
    answerWith(reply, record, status);
}

// 0x1DD: its name at byte 24, the record at 32.
static void tellAttributes(const Request& request, Reply& reply)
{
    RM_VPORT_ATTRIBUTES record = recordAt(request, 32);
    const RM_STATUS status = LRM_VPGetAttributes(request.name(8), request.name(24), &record);
    answerWith(reply, record, status);
}

// 0x1D6
static void remove(const Request& request, Reply& reply)
{
    refuses(reply, 112, LRM_VPDelete(request.name(8), request.name(24)));
}

// 0x1DB
static void tellNextNames(const Request& request, Reply& reply)
{
    HBA_NAME names[2];
    if (!refuses(reply, 128, LRM_VPAutoGenGetNext(request.name(8), &names[0], &names[1])))
        reply.bytes(8, names, sizeof names);
}

// 0x1DE
static void tellReadiness(const Request& request, Reply& reply)
{
    uint32_t readiness = 0;
    int32_t supported = 0;
    if (refuses(reply, 120, LRM_VPReadyStatus(request.name(8), &readiness, &supported)))
        return;
    reply.number(8, readiness);
    reply.number(12, uint32_t(supported));
}

// ---- Lists

namespace {
// With all that a local call has to tell.
template <typename List>
class WholeList {
public:
    explicit WholeList(auto read)
    {
        uint32_t room = 0;
        do {
            m_words.assign((sizeof(List) + room * sizeof get()->entries[0]) / sizeof(uint64_t) + 1, 0);
            get()->count = room;
            status = read(get());
            room = get()->count;
        } while (status == RM_STATUS_ERROR_MORE_DATA);
    }

    List* get() { return reinterpret_cast<List*>(m_words.data()); }
    List* operator->() { return get(); }

    RM_STATUS status;

private:
    std::vector<uint64_t> m_words;
};
}  // namespace

// 0x1D7: the list has the room that byte 24 says.
static void listVirtualPorts(const Request& request, Reply& reply)
{
    constexpr size_t STATUS = 140, ENTRY_SIZE = 24;
    WholeList<RM_VPORT_LIST> all([&](auto* list) { return LRM_VPList(request.name(8), list); });
    if (refuses(reply, STATUS, all.status))
        return;
    reply.count(8, all->count);
    if (all->count > request.number(24) && orders().refusesShortLists)
        return reply.refuse(MORE_DATA);
    for (size_t i = 0; i < all->count; ++i) {
        const size_t entry = 12 + i * ENTRY_SIZE;
        reply.bytes(entry, &all->entries[i].wwpn, 8);
        reply.bytes(entry + 8, &all->entries[i].wwnn, 8);
        reply.number(entry + 16, all->entries[i].fcId);
        reply.number(entry + 20, 0);
    }
}

static void putLun(Reply& reply, size_t entry, const RM_FcpScsiEntry& lun)
{
    reply.text(entry, lun.OSDeviceName, 256);
    reply.number(entry + 256, lun.ScsiBusNumber);
    reply.number(entry + 260, lun.ScsiTargetNumber);
    reply.number(entry + 264, lun.ScsiOSLun);
    reply.number(entry + 272, lun.FcId);
    reply.bytes(entry + 276, &lun.NodeWWN, 8);
    reply.bytes(entry + 284, &lun.PortWWN, 8);
    reply.bytes(entry + 296, &lun.FcpLun, 8);
}

// 0x1D8: what the virtual port at byte 24 sees, an entry for each LUN, from the one on that byte 40 says.
static void listTargets(const Request& request, Reply& reply)
{
    constexpr size_t STATUS = 120, ENTRY_SIZE = 304;
    constexpr uint32_t PAGE = 29, MORE_FOLLOW = 1u << 31;
    WholeList<RM_VPORT_TARGET_LIST> all(
        [&](auto* list) { return LRM_VPListTargets(request.name(8), request.name(24), list); });
    if (refuses(reply, STATUS, all.status))
        return;
    if (all->count > request.number(32) && orders().refusesShortLists) {
        reply.refuse(MORE_DATA);
        return reply.number(8, all->count);
    }
    const uint32_t first = std::min(request.number(40), all->count), end = std::min(first + PAGE, all->count);
    reply.count(8, (end - first) | (end < all->count ? MORE_FOLLOW : 0));
    reply.number(12, 0);
    for (size_t i = first; i < end; ++i)
        putLun(reply, 16 + (i - first) * ENTRY_SIZE, all->entries[i]);
}

static const Handler HANDLERS[] = {
    {0x1D5, create<LRM_VPCreate>}, {0x1D6, remove},        {0x1D7, listVirtualPorts},
    {0x1D8, listTargets},          {0x1DB, tellNextNames}, {0x1DC, create<LRM_VPAutoGenCreate>},
    {0x1DD, tellAttributes},       {0x1DE, tellReadiness},
};

// ---- 0x501: virtual functions of the function at byte 8, invented ones. A port's setting says how many there are.

static void listVirtualFunctions(const Request& request, Reply& reply)
{
    const sim::Port* port = findPort(request.name(8));
    const uint32_t count = port ? uint32_t(port->settingNumber("virtual-functions")) : 0;
    if (count == 0)
        return reply.refuseWith(RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    const bool fits = count <= request.number(24) || !orders().refusesShortLists;
    if (!fits)
        reply.refuseWith(RM_STATUS_ERROR_MORE_DATA);
    reply.count(8, count);
    for (uint32_t i = 0; i < count && fits; ++i) {
        const uint8_t address[8] = {0x02, 0, 0, 0, uint8_t(i >> 8), uint8_t(i)};
        reply.bytes(12 + i * sizeof address, address, sizeof address);
    }
}
static const Handler virtualFunctions(0x501, listVirtualFunctions);

}  // namespace agent
