// Virtual ports and virtual functions of the agent's host. The library has no local calls for them yet, so they are
// asked of the simulated adapters.
#include <algorithm>
#include <mutex>

#include "platform/adapters/Scsi.h"
#include "platform/adapters/Targets.h"
#include "platform/adapters/VirtualPorts.h"
#include "platform/agent/Handlers.h"

namespace agent {

static constexpr uint8_t MORE_DATA = 22;
static constexpr RM_STATUS UNKNOWN_PORT = 3;

// ---- 0x1D7: virtual ports of the port at byte 8. The list has the room that byte 24 says.

static void listVirtualPorts(const Request& request, Reply& reply)
{
    constexpr size_t STATUS = 140, ENTRY_SIZE = 24;
    sim::Port* port = findPort(request.name(8));
    if (!port) {
        reply.refuse(VENDOR_SPECIFIC);
        return reply.wordAt(STATUS, UNKNOWN_PORT);
    }
    const std::lock_guard lock(*port);
    const auto all = sim::virtualPorts(*port);
    if (all.size() > request.number(24))
        reply.refuse(MORE_DATA);
    reply.count(8, uint32_t(all.size()));
    for (size_t i = 0; i < all.size() && all.size() <= request.number(24); ++i) {
        const size_t entry = 12 + i * ENTRY_SIZE;
        reply.bytes(entry, all[i].wwpn, 8);
        reply.bytes(entry + 8, all[i].wwnn, 8);
        reply.number(entry + 16, 0x010000 + uint32_t(i));  // its address in the fabric
        reply.number(entry + 20, 0);
    }
}
static const Handler virtualPorts(0x1D7, listVirtualPorts);

// ---- 0x1D8: what the virtual port at byte 24 sees, an entry for each LUN, from the one on that byte 40 says

namespace {
struct SeenLun {
    sim::Target target;
    sim::Lun lun;
};
}  // namespace

static std::vector<SeenLun> lunsOf(sim::Port& port)
{
    std::vector<SeenLun> seen;
    for (const sim::Target& target : sim::targets(port))
        for (const sim::Lun& lun : sim::luns(port, target))
            if (!lun.isNamespace)
                seen.push_back({target, lun});
    return seen;
}

static void putLun(Reply& reply, size_t entry, const SeenLun& seen)
{
    const std::string device = std::string("/dev/") + seen.lun.device;
    uint8_t fcpLun[8];
    sim::storeLun(fcpLun, seen.lun.number);
    const uint8_t nothing[256] = {};
    reply.bytes(entry, nothing, sizeof nothing);
    reply.bytes(entry, device.data(), device.size());
    reply.number(entry + 256, 0);  // bus
    reply.number(entry + 260, uint32_t(seen.target.scsiId));
    reply.number(entry + 264, seen.lun.number);
    reply.number(entry + 268, 0);
    reply.number(entry + 272, seen.target.fcId);
    reply.bytes(entry + 276, seen.target.wwnn, 8);
    reply.bytes(entry + 284, seen.target.wwpn, 8);
    reply.number(entry + 292, 0);
    reply.bytes(entry + 296, fcpLun, sizeof fcpLun);
}

static void listTargets(const Request& request, Reply& reply)
{
    constexpr size_t STATUS = 120, ENTRY_SIZE = 304, PAGE = 29;
    constexpr uint32_t MORE_FOLLOW = 1u << 31;
    sim::Port* port = findPort(request.name(8));
    if (!port || !sim::findVirtualPort(*port, request.name(24).wwn)) {
        reply.refuse(VENDOR_SPECIFIC);
        return reply.wordAt(STATUS, UNKNOWN_PORT);
    }
    const std::lock_guard lock(*port);
    const std::vector<SeenLun> all = lunsOf(*port);
    if (all.size() > request.number(32)) {
        reply.refuse(MORE_DATA);
        return reply.number(8, uint32_t(all.size()));
    }
    const size_t first = std::min<size_t>(request.number(40), all.size()), end = std::min(first + PAGE, all.size());
    reply.count(8, uint32_t(end - first) | (end < all.size() ? MORE_FOLLOW : 0));
    reply.number(12, 0);
    for (size_t i = first; i < end; ++i)
        putLun(reply, 16 + (i - first) * ENTRY_SIZE, all[i]);
}
static const Handler targets(0x1D8, listTargets);

// ---- 0x501: virtual functions of the function at byte 8, invented ones. A port's setting says how many there are.

static void listVirtualFunctions(const Request& request, Reply& reply)
{
    constexpr RM_STATUS TOO_SMALL = 7, NO_NIC_FUNCTION = 251;
    const sim::Port* port = findPort(request.name(8));
    const uint32_t count = port ? uint32_t(port->settingNumber("virtual-functions")) : 0;
    if (count == 0)
        return reply.refuseWith(NO_NIC_FUNCTION);
    const bool fits = count <= request.number(24);
    if (!fits)
        reply.refuseWith(TOO_SMALL);
    reply.count(8, count);
    for (uint32_t i = 0; i < count && fits; ++i) {
        const uint8_t address[8] = {0x02, 0, 0, 0, uint8_t(i >> 8), uint8_t(i)};
        reply.bytes(12 + i * sizeof address, address, sizeof address);
    }
}
static const Handler virtualFunctions(0x501, listVirtualFunctions);

}  // namespace agent
