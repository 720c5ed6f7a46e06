// Requests for LUN masking: the operating system does not find a masked LUN. The library does not support LUN masking
// for local ports, so the agent stores the masks. A rescan copies the stored masks of a target to the active ones.
//
// With the setting "lun-0-maskable = 0", LUN 0 cannot be masked.
#include "simulation/testagent/replies/storage/LunMasks.h"

#include <map>
#include <mutex>
#include <optional>

#include "simulation/adapters/Scsi.h"
#include "simulation/testagent/Handlers.h"

namespace agent {
namespace {

// The masks of one target. If the target has no setting, the setting of the port applies. If a LUN has no setting, the
// setting of its target applies.
struct TargetMasks {
    std::optional<bool> unmasked;   // false if all LUNs of the target are masked
    std::map<uint32_t, bool> luns;  // says for each LUN number whether the LUN is unmasked
};

struct Masks {
    bool unmasked = true;  // false if all LUNs behind the port are masked
    std::map<HBA_NAME, TargetMasks> targets;

    bool isUnmasked(HBA_NAME target) { return targets[target].unmasked.value_or(unmasked); }
    bool isUnmasked(HBA_NAME target, uint32_t lun)
    {
        const auto& luns = targets[target].luns;
        return luns.contains(lun) ? luns.at(lun) : isUnmasked(target);
    }
};

enum Selector { ACTIVE = 0, STORED = 1 };

Masks& getLunMasks(HBA_NAME port, uint32_t selector)
{
    static std::map<HBA_NAME, Masks> activeMasks, storedMasks;
    return selector == ACTIVE ? activeMasks[port] : storedMasks[port];
}

// Returns the numbers of the target's LUNs. If there is no such port or target, the function refuses the request and
// returns std::nullopt.
std::optional<std::vector<uint32_t>> listLunNumbersOrRefuse(HBA_NAME name, HBA_NAME targetName, Reply& reply)
{
    sim::Port* port = findPort(name);
    if (!port) {
        reply.refuseWith(RM_STATUS_ERROR_WWN_FORMAT);
        return std::nullopt;
    }
    const std::lock_guard lock(*port);
    const sim::Target* target = sim::findTarget(*port, targetName.wwn);
    if (!target) {
        reply.refuseWith(RM_STATUS_ERROR_TARGET_NOT_FOUND);
        return std::nullopt;
    }
    std::vector<uint32_t> numbers;
    for (const sim::Lun& lun : sim::luns(*port, *target))
        if (!lun.isNamespace)
            numbers.push_back(lun.number);
    return numbers;
}

// Refuses the request if there is no such port or target. Returns whether the request was refused.
bool refuseIfTargetIsUnknown(HBA_NAME port, HBA_NAME target, Reply& reply)
{
    return !listLunNumbersOrRefuse(port, target, reply);
}

// Request 0x1E1 lists the LUNs of a target. Byte 4 selects the active or the stored masks. LUNs that do not fit into
// the reply are left out.
void listLuns(const Request& request, Reply& reply)
{
    constexpr size_t FIRST_ENTRY = 16, ENTRY_SIZE = 12, MAX_ENTRIES = (MAX_PAYLOAD_SIZE - FIRST_ENTRY) / ENTRY_SIZE;
    const HBA_NAME port = request.name(16), target = request.name(24);
    const auto luns = listLunNumbersOrRefuse(port, target, reply);
    if (!luns)
        return;
    reply.writeCount(8, uint32_t(luns->size()));
    reply.writeNumber(12, uint32_t(findPort(port)->getNumericSetting("lun-0-maskable", 1)));
    for (size_t i = 0; i < luns->size() && i < MAX_ENTRIES; ++i) {
        uint8_t fcpLun[8];
        sim::encodeLun(fcpLun, (*luns)[i]);
        const uint32_t unmasked = getLunMasks(port, request.number(4)).isUnmasked(target, (*luns)[i]);
        const size_t entry = FIRST_ENTRY + i * ENTRY_SIZE;
        reply.writeBytes(entry, fcpLun, sizeof fcpLun);
        // The entry contains this value twice: in the field maskState (2 bytes), and in the last byte of the entry.
        reply.writeNumber(entry + sizeof fcpLun, unmasked << 16 | unmasked);
    }
}
const Handler list(0x1E1, listLuns);

// Says which LUNs a request masks or unmasks: single LUNs, all LUNs of a target, or all LUNs of a port.
enum Level : uint32_t { LUNS = 1, TARGET = 2, PORT = 4 };

// Masks or unmasks LUNs. `masks` are the active or the stored masks of a port. `first` and `count` are only used for
// the level LUNS.
void setLunMasks(Masks& masks, Level level, HBA_NAME target, uint32_t first, uint32_t count, bool unmasked)
{
    if (level == PORT)
        masks = {.unmasked = unmasked, .targets = {}};
    else if (level == TARGET)
        masks.targets[target] = {.unmasked = unmasked, .luns = {}};
    else
        for (uint32_t i = 0; i < count && i <= UINT8_MAX; ++i)
            masks.targets[target].luns[first + i] = unmasked;
}

// Request 0x1E2 masks or unmasks LUNs:
// - Byte 4 selects the active masks, the stored masks, or both.
// - Bytes 8 and 12 contain the first LUN, and the number of LUNs.
// - Byte 16 selects single LUNs, a target or a port (see Level), and contains the flag MASK.
void maskOrUnmaskLuns(const Request& request, Reply& reply)
{
    enum ListBit : uint32_t { STORED_LIST = 0x1, ACTIVE_LIST = 0x2, BOTH_LISTS = 0x3 };
    constexpr uint32_t MASK = 1u << 31;
    const uint32_t lists = request.number(4), first = request.number(8), count = request.number(12);
    const auto level = Level(request.number(16) & ~MASK);
    const bool unmasked = !(request.number(16) & MASK);
    const HBA_NAME port = request.name(32), target = request.name(40);
    if (lists == 0 || lists > BOTH_LISTS || !findPort(port))
        return reply.refuseWith(RM_STATUS_ERROR_LUN_MASK_SET);
    if (level != PORT && refuseIfTargetIsUnknown(port, target, reply))
        return;
    if (lists & ACTIVE_LIST)
        setLunMasks(getLunMasks(port, ACTIVE), level, target, first, count, unmasked);
    if (lists & STORED_LIST)
        setLunMasks(getLunMasks(port, STORED), level, target, first, count, unmasked);
}
const Handler mask(0x1E2, maskOrUnmaskLuns);

constexpr uint16_t PORT_MASK = 0x1E3;

// Requests 0x1E3 (for a port) and 0x1E4 (for a target): byte 4 selects the active or the stored masks. The reply
// contains 1 for unmasked.
void replyWhetherLunsAreUnmasked(const Request& request, Reply& reply)
{
    Masks& masks = getLunMasks(request.name(16), request.number(4));
    if (!findPort(request.name(16)))
        reply.refuseWith(RM_STATUS_ERROR_WWN_FORMAT);
    else if (request.opcode() == PORT_MASK)
        reply.writeNumber(4, masks.unmasked);
    else if (!refuseIfTargetIsUnknown(request.name(16), request.name(24), reply))
        reply.writeNumber(4, masks.isUnmasked(request.name(24)));
}
const Handler ofPort(PORT_MASK, replyWhetherLunsAreUnmasked), ofTarget(0x1E4, replyWhetherLunsAreUnmasked);

// Request 0x1E5 lets the port search for the LUNs of a target again. The stored masks of the target and of its LUNs
// become the active ones.
void rescanTarget(const Request& request, Reply& reply)
{
    const HBA_NAME port = request.name(16), target = request.name(24);
    if (refuseIfTargetIsUnknown(port, target, reply))
        return;
    Masks& stored = getLunMasks(port, STORED);
    getLunMasks(port, ACTIVE).targets[target] = {stored.isUnmasked(target), stored.targets[target].luns};
}
const Handler rescanning(0x1E5, rescanTarget);

}  // namespace

bool isLunMasked(HBA_NAME port, HBA_NAME target, uint64_t fcpLun)
{
    return !getLunMasks(port, ACTIVE).isUnmasked(target, sim::decodeLun(&fcpLun));
}

}  // namespace agent
