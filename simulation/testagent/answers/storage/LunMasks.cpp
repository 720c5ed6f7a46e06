// LUN masking, which the library does not offer: the agent keeps the masks itself. A port has two lists, the one in
// force (selector 0, bit 0x2 of a scope) and the stored one (selector 1, bit 0x1), which a rescan brings into force.
// With "lun-0-maskable = 0" a port says that LUN 0 cannot be masked.
#include <map>
#include <mutex>
#include <optional>

#include "simulation/adapters/Scsi.h"
#include "simulation/testagent/Handlers.h"

namespace agent {
namespace {

// What is said of a LUN holds over what is said of its target, and that over what is said of the port.
struct TargetMasks {
    std::optional<bool> unmasked;
    std::map<uint32_t, bool> luns;
};

struct Masks {
    bool unmasked = true;
    std::map<HBA_NAME, TargetMasks> targets;

    bool isUnmasked(HBA_NAME target) { return targets[target].unmasked.value_or(unmasked); }
    bool isUnmasked(HBA_NAME target, uint32_t lun)
    {
        const auto& luns = targets[target].luns;
        return luns.contains(lun) ? luns.at(lun) : isUnmasked(target);
    }
};

enum Selector { IN_FORCE = 0, STORED = 1 };

Masks& masksOf(HBA_NAME port, uint32_t selector)
{
    static std::map<HBA_NAME, Masks> all[2];
    return all[selector != IN_FORCE][port];
}

// The numbers of the target's LUNs. Refuses when there is no such port or target.
std::optional<std::vector<uint32_t>> lunsOf(HBA_NAME name, HBA_NAME targetName, Reply& reply)
{
    sim::Port* port = findPort(name);
    if (!port)
        return reply.refuseWith(RM_STATUS_ERROR_WWN_FORMAT), std::nullopt;
    const std::lock_guard lock(*port);
    const sim::Target* target = sim::findTarget(*port, targetName.wwn);
    if (!target)
        return reply.refuseWith(RM_STATUS_ERROR_TARGET_NOT_FOUND), std::nullopt;
    std::vector<uint32_t> numbers;
    for (const sim::Lun& lun : sim::luns(*port, *target))
        if (!lun.isNamespace)
            numbers.push_back(lun.number);
    return numbers;
}

// 0x1E1: the selector at byte 4, port and target at 16. The list goes back from byte 8, as far as a reply holds it.
void listLuns(const Request& request, Reply& reply)
{
    constexpr size_t ENTRY_SIZE = 12, MOST = (MAX_REPLY_SIZE - 120) / ENTRY_SIZE;
    const HBA_NAME port = request.name(16), target = request.name(24);
    const auto luns = lunsOf(port, target, reply);
    if (!luns)
        return;
    reply.count(8, uint32_t(luns->size()));
    reply.number(12, uint32_t(findPort(port)->settingNumber("lun-0-maskable", 1)));
    for (size_t i = 0; i < luns->size() && i < MOST; ++i) {
        uint8_t fcpLun[8];
        sim::storeLun(fcpLun, (*luns)[i]);
        const uint32_t unmasked = masksOf(port, request.number(4)).isUnmasked(target, (*luns)[i]);
        reply.bytes(16 + i * ENTRY_SIZE, fcpLun, sizeof fcpLun);
        reply.number(24 + i * ENTRY_SIZE, unmasked << 16 | unmasked);
    }
}
const Handler list(0x1E1, listLuns);

// 0x1E2: scope, first LUN, their number and the operation from byte 4, port and target at 32.
void setMask(const Request& request, Reply& reply)
{
    enum Level : uint32_t { LUNS = 1, TARGET = 2, PORT = 4 };
    constexpr uint32_t MASK = 1u << 31;
    const uint32_t scope = request.number(4), first = request.number(8), level = request.number(16) & ~MASK;
    const bool unmasked = !(request.number(16) & MASK);
    const HBA_NAME port = request.name(32), target = request.name(40);
    if (scope < 1 || scope > 3 || !findPort(port))
        return reply.refuseWith(RM_STATUS_ERROR_LUN_MASK_SET);
    if (level != PORT && !lunsOf(port, target, reply))
        return;
    for (const Selector selector : {IN_FORCE, STORED}) {
        if (!(scope & (selector == STORED ? 0x1 : 0x2)))
            continue;
        Masks& masks = masksOf(port, selector);
        if (level == PORT)
            masks = {unmasked, {}};
        else if (level == TARGET)
            masks.targets[target] = {unmasked, {}};
        else
            for (uint32_t i = 0; i < request.number(12) && i <= UINT8_MAX; ++i)
                masks.targets[target].luns[first + i] = unmasked;
    }
}
const Handler mask(0x1E2, setMask);

// 0x1E3: the selector at byte 4, the port at 16. 0x1E4: a target behind it. Whether it is unmasked goes back at byte 4.
void tellOverride(const Request& request, Reply& reply)
{
    Masks& masks = masksOf(request.name(16), request.number(4));
    if (!findPort(request.name(16)))
        reply.refuseWith(RM_STATUS_ERROR_WWN_FORMAT);
    else if (request.opcode() == 0x1E3)
        reply.number(4, masks.unmasked);
    else if (lunsOf(request.name(16), request.name(24), reply))
        reply.number(4, masks.isUnmasked(request.name(24)));
}
const Handler ofPort(0x1E3, tellOverride), ofTarget(0x1E4, tellOverride);

// 0x1E5: port and target at byte 16.
void rescan(const Request& request, Reply& reply)
{
    const HBA_NAME port = request.name(16), target = request.name(24);
    if (!lunsOf(port, target, reply))
        return;
    Masks& stored = masksOf(port, STORED);
    masksOf(port, IN_FORCE).targets[target] = {stored.isUnmasked(target), stored.targets[target].luns};
}
const Handler rescanning(0x1E5, rescan);

}  // namespace
}  // namespace agent
