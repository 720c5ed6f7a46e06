// Requests for the virtual ports and virtual functions of this host. Byte 8 of each request contains the
// physical port or function.
#include <algorithm>

#include "RmVirtualPorts.h"
#include "simulation/adapters/Store.h"
#include "simulation/testagent/Handlers.h"
#include "simulation/testagent/Orders.h"

namespace agent {

// Refuses the request if `status` is a failure. Returns whether the request was refused. `position` is the offset of
// the status from the start of the message. It is different for each request.
static bool refuseOnFailure(Reply& reply, size_t position, RM_STATUS status)
{
    if (status) {
        reply.refuse(VENDOR_SPECIFIC);
        reply.writeMessageWord(position, status);
    }
    return status;
}

// ---- Requests for one virtual port. Its record has 344 bytes.

// Reads the version and the two names from a record. The library does not use the other fields.
static RM_VPORT_ATTRIBUTES readVirtualPortRecord(const Request& request, size_t offset)
{
    return {.version = request.byte(offset), .wwpn = request.name(offset + 4), .wwnn = request.name(offset + 12)};
}

static void replyVirtualPortRecord(Reply& reply, const RM_VPORT_ATTRIBUTES& record, RM_STATUS status)
{
    constexpr size_t RECORD = 8, STATUS_POSITION = 456;
    // Offsets of the numbers in the record.
    constexpr size_t RESERVED_1 = 276, FC_ID = 280, DRIVER_VALUE = 288, RESERVED_2 = 296, READINESS = 308;
    reply.writeBytes(RECORD, &record, sizeof record);
    // Write the numbers of the record again, in network byte order.
    reply.writeNumber(RECORD + RESERVED_1, record.reserved1);
    reply.writeNumber(RECORD + FC_ID, record.fcId);
    reply.writeNumberOfWidth(RECORD + DRIVER_VALUE, record.driverValue, 8);
    reply.writeNumber(RECORD + RESERVED_2, record.reserved2);
    reply.writeNumber(RECORD + READINESS, record.readiness);
    refuseOnFailure(reply, STATUS_POSITION, status);
}

// Requests 0x1D5 and 0x1DC: the record is at byte 24, and a text that describes the virtual port at byte 368.
template <auto CREATE>
static void createVirtualPort(const Request& request, Reply& reply)
{
    RM_VPORT_ATTRIBUTES record = readVirtualPortRecord(request, 24);
    const RM_STATUS status = CREATE(request.name(8), &record, request.text(368, 100).c_str());
    replyVirtualPortRecord(reply, record, status);
}

// Request 0x1DD: the name of the virtual port is at byte 24, the record at byte 32.
static void replyVirtualPortAttributes(const Request& request, Reply& reply)
{
    RM_VPORT_ATTRIBUTES record = readVirtualPortRecord(request, 32);
    const RM_STATUS status = LRM_VPGetAttributes(request.name(8), request.name(24), &record);
    replyVirtualPortRecord(reply, record, status);
}

// Request 0x1D6: the name of the virtual port is at byte 24.
static void removeVirtualPort(const Request& request, Reply& reply)
{
    constexpr size_t STATUS_POSITION = 112;
    refuseOnFailure(reply, STATUS_POSITION, LRM_VPDelete(request.name(8), request.name(24)));
}

static void replyNamesForNextVirtualPort(const Request& request, Reply& reply)
{
    constexpr size_t STATUS_POSITION = 128;
    HBA_NAME names[2];
    const RM_STATUS status = LRM_VPAutoGenGetNext(request.name(8), &names[0], &names[1]);
    if (!refuseOnFailure(reply, STATUS_POSITION, status))
        reply.writeBytes(8, names, sizeof names);
}

static void replyReadinessForNewVirtualPort(const Request& request, Reply& reply)
{
    constexpr size_t STATUS_POSITION = 120;
    uint32_t readiness = 0;
    int32_t supported = 0;
    const RM_STATUS status = LRM_VPReadyStatus(request.name(8), &readiness, &supported);
    if (refuseOnFailure(reply, STATUS_POSITION, status))
        return;
    reply.writeNumber(8, readiness);
    reply.writeNumber(12, uint32_t(supported));
}

// ---- Lists

namespace {
// A list that `read` has filled in, with all its entries.
template <typename List>
class CompleteList {
public:
    explicit CompleteList(auto read)
    {
        uint32_t capacity = 0;
        // If the buffer is too small, `read` returns the number of all entries. Then repeat the call with a larger
        // buffer.
        do {
            m_words.assign((sizeof(List) + capacity * sizeof get()->entries[0]) / sizeof(uint64_t) + 1, 0);
            get()->count = capacity;
            status = read(get());
            capacity = get()->count;
        } while (status == RM_STATUS_ERROR_MORE_DATA);
    }

    List* get() { return reinterpret_cast<List*>(m_words.data()); }
    List* operator->() { return get(); }

    RM_STATUS status;

private:
    std::vector<uint64_t> m_words;
};
}  // namespace

// Returns whether the agent must refuse a request because the caller's list is too small. This happens only with the
// order "tight". Otherwise, the agent sends all entries.
static bool mustRefuseBecauseListIsTooSmall(uint32_t count, uint32_t capacity)
{
    return count > capacity && getTestOrders().refusesShortLists;
}

// Request 0x1D7: byte 24 contains the capacity of the caller's list.
static void listVirtualPorts(const Request& request, Reply& reply)
{
    constexpr size_t STATUS_POSITION = 140, ENTRY_SIZE = 24;
    CompleteList<RM_VPORT_LIST> all([&](auto* list) { return LRM_VPList(request.name(8), list); });
    if (refuseOnFailure(reply, STATUS_POSITION, all.status))
        return;
    reply.writeCount(8, all->count);
    if (mustRefuseBecauseListIsTooSmall(all->count, request.number(24)))
        return reply.refuse(MORE_DATA);
    for (size_t i = 0; i < all->count; ++i) {
        const size_t entry = 12 + i * ENTRY_SIZE;
        reply.writeBytes(entry, &all->entries[i].wwpn, 8);
        reply.writeBytes(entry + 8, &all->entries[i].wwnn, 8);
        reply.writeNumber(entry + 16, all->entries[i].fcId);
        reply.writeNumber(entry + 20, 0);
    }
}

static void writeLun(Reply& reply, size_t entry, const RM_FcpScsiEntry& lun)
{
    reply.writeText(entry, lun.OSDeviceName, 256);
    reply.writeNumber(entry + 256, lun.ScsiBusNumber);
    reply.writeNumber(entry + 260, lun.ScsiTargetNumber);
    reply.writeNumber(entry + 264, lun.ScsiOSLun);
    reply.writeNumber(entry + 272, lun.FcId);
    reply.writeBytes(entry + 276, &lun.NodeWWN, 8);
    reply.writeBytes(entry + 284, &lun.PortWWN, 8);
    reply.writeBytes(entry + 296, &lun.FcpLun, 8);
}

// Request 0x1D8 returns an entry for each LUN that a virtual port can see. Byte 32 contains the capacity of the
// caller's list, and byte 40 the index of the first entry to send.
static void listVirtualPortTargets(const Request& request, Reply& reply)
{
    constexpr size_t STATUS_POSITION = 120;  // only in a refusal, which contains no entries
    constexpr size_t FIRST_ENTRY = 16, ENTRY_SIZE = 304;
    constexpr uint32_t PAGE = 29, MORE_FOLLOW = 1u << 31;
    CompleteList<RM_VPORT_TARGET_LIST> all(
        [&](auto* list) { return LRM_VPListTargets(request.name(8), request.name(24), list); });
    if (refuseOnFailure(reply, STATUS_POSITION, all.status))
        return;
    if (mustRefuseBecauseListIsTooSmall(all->count, request.number(32))) {
        reply.refuse(MORE_DATA);
        return reply.writeNumber(8, all->count);
    }
    const uint32_t first = std::min(request.number(40), all->count), end = std::min(first + PAGE, all->count);
    reply.writeCount(8, (end - first) | (end < all->count ? MORE_FOLLOW : 0));
    reply.writeNumber(12, 0);  // a reserved field
    for (size_t i = first; i < end; ++i)
        writeLun(reply, FIRST_ENTRY + (i - first) * ENTRY_SIZE, all->entries[i]);
}

static const Handler HANDLERS[] = {
    {0x1D5, createVirtualPort<LRM_VPCreate>},
    {0x1D6, removeVirtualPort},
    {0x1D7, listVirtualPorts},
    {0x1D8, listVirtualPortTargets},
    {0x1DB, replyNamesForNextVirtualPort},
    {0x1DC, createVirtualPort<LRM_VPAutoGenCreate>},
    {0x1DD, replyVirtualPortAttributes},
    {0x1DE, replyReadinessForNewVirtualPort},
};

// ---- Request 0x501 lists the virtual functions of a function. They are invented: the setting "virtual-functions" of
// the port is their number.

static void listVirtualFunctions(const Request& request, Reply& reply)
{
    const sim::Port* port = findPort(request.name(8));
    const uint32_t count = port ? uint32_t(port->getNumericSetting("virtual-functions")) : 0;
    if (count == 0)
        return reply.refuseWith(RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    const bool isRefused = mustRefuseBecauseListIsTooSmall(count, request.number(24));
    if (isRefused)
        reply.refuseWith(RM_STATUS_ERROR_MORE_DATA);
    reply.writeCount(8, count);
    for (uint32_t i = 0; i < count && !isRefused; ++i) {
        // Each virtual function has an invented MAC address, which ends with its index.
        const uint8_t address[8] = {0x02, 0, 0, 0, uint8_t(i >> 8), uint8_t(i)};
        reply.writeBytes(12 + i * sizeof address, address, sizeof address);
    }
}
static const Handler virtualFunctions(0x501, listVirtualFunctions);

}  // namespace agent
