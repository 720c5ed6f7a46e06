#include "simulation/adapters/Targets.h"

#include <algorithm>
#include <mutex>
#include <stdexcept>
#include <utility>

#include "common/Bytes.h"
#include "simulation/adapters/Bindings.h"
#include "simulation/adapters/Control.h"
#include "simulation/adapters/FcPort.h"
#include "simulation/adapters/Scenario.h"
#include "simulation/adapters/VirtualPorts.h"

namespace sim {
namespace {

// These names are invented. They do not contain the company id of the maker (02D0F0), so storage cannot be mistaken for
// its adapters.
constexpr uint64_t FIRST_NAME = 0x502A5A5000000000;
constexpr uint32_t FIRST_FC_ID = 0x400000;
// The driver uses the numbers 0 and 1 for the services of the fabric.
constexpr uint32_t FIRST_REMOTE_PORT = 2;
constexpr char VIRTUAL_PREFIX[] = "virtual.";

struct TargetState {
    uint32_t isRead;  // 1 after the targets of the scenario were added
    uint32_t nextNumber;
    uint32_t nextDisk;
    uint32_t targetCount;
    uint32_t lunCount;
    Target targets[MAX_TARGETS];
    Lun luns[MAX_LUNS];  // in the order of the targets
};

// Reads the settings of a target, LUN or namespace. The prefixes begin with the most specific one, and the first prefix
// for which the scenario contains the key is used.
class Settings {
public:
    Settings(const Port& port, std::vector<std::string> prefixes) : m_port(port), m_prefixes(std::move(prefixes)) {}

    std::string text(const char* key, const char* fallback) const
    {
        constexpr char ABSENT[] = "\n";
        for (const std::string& place : m_prefixes) {
            std::string value = m_port.setting((place + key).c_str(), ABSENT);
            if (value == ABSENT)
                value = Store::get()->setting((place + key).c_str(), ABSENT);
            if (value != ABSENT)
                return value;
        }
        return fallback;
    }
    uint64_t number(const char* key, uint64_t fallback) const
    {
        uint64_t value;
        return parseNumber(text(key, ""), value) ? value : fallback;
    }
    void name(const char* key, uint8_t (&name)[8], uint64_t fallback) const
    {
        if (!parseWwn(text(key, ""), name))
            storeBe(name, fallback);
    }

private:
    const Port& m_port;
    std::vector<std::string> m_prefixes;
};

// Gives the disk a name that no other disk of the host has. "sda" is the system disk of the host.
void nameDisk(const Port& port, Lun& lun)
{
    TargetState& state = port.record<TargetState>("targets");
    const int ports = Store::get()->portCount();
    std::string letters;
    for (int n = static_cast<int>(state.nextDisk++) * ports + port.index() + 2; n > 0; n = (n - 1) / 26)
        letters.insert(letters.begin(), static_cast<char>('a' + (n - 1) % 26));
    copyText(lun.deviceName, "sd" + letters);
}

// Returns the number in the target's binding. If there is no binding, returns the first number that is neither in use
// nor bound to another target.
int32_t scsiIdFor(const Port& port, const Target& target, std::span<const Target> others)
{
    const auto isUsed = [&](int32_t id) { return std::ranges::count(others, id, &Target::scsiId) != 0; };
    if (const Binding* binding = findBinding(port, target); binding && !isUsed(static_cast<int32_t>(binding->scsiId)))
        return static_cast<int32_t>(binding->scsiId);
    int32_t id = 0;
    while (isUsed(id) || std::ranges::count(bindings(port), static_cast<uint32_t>(id), &Binding::scsiId))
        ++id;
    return id;
}

bool appendTarget(const Port& port, TargetState& state, Target target, const std::vector<Lun>& luns)
{
    if (state.targetCount == MAX_TARGETS || state.lunCount + luns.size() > MAX_LUNS)
        return false;
    target.number = FIRST_REMOTE_PORT + state.nextNumber++;
    const bool hasLuns = std::any_of(luns.begin(), luns.end(), [](const Lun& lun) { return !lun.isNamespace; });
    target.scsiId = hasLuns ? scsiIdFor(port, target, {state.targets, state.targetCount}) : -1;
    target.firstLun = state.lunCount;
    target.lunCount = static_cast<uint32_t>(luns.size());
    for (const Lun& lun : luns) {
        Lun& entered = state.luns[state.lunCount++] = lun;
        if (!lun.isNamespace && lun.type == 0)
            nameDisk(port, entered);
    }
    state.targets[state.targetCount++] = target;
    return true;
}

Lun readLun(const Port& port, const std::string& all, const std::string& target, uint32_t place, bool isNamespace)
{
    const std::string own = target + (isNamespace ? "namespace." : "lun.") + std::to_string(place) + ".";
    const Settings settings(port, {own, target, all});
    Lun lun{};
    lun.number = static_cast<uint32_t>(settings.number("number", isNamespace ? place + 1 : place));
    lun.isNamespace = isNamespace;
    lun.type = static_cast<uint8_t>(settings.number("type", 0));
    lun.blockSize = static_cast<uint32_t>(settings.number("block-size", 512));
    lun.blocks = settings.number("blocks", 20971520);
    copyText(lun.vendor, settings.text("vendor", "SIMDISK"));
    copyText(lun.product, settings.text("product", "Virtual Disk"));
    return lun;
}

void readTargets(const Port& port, TargetState& state, bool ofVirtualPorts)
{
    state.isRead = 1;
    const std::string whose = ofVirtualPorts ? VIRTUAL_PREFIX : "", all = whose + "target.";
    const uint64_t count = Settings(port, {whose}).number("targets", isFcPort(port) ? 2 : 0);
    for (uint64_t i = 0; i < count; ++i) {
        const std::string place = all + std::to_string(i) + ".";
        const Settings settings(port, {place, all});
        const uint64_t own = (ofVirtualPorts ? MAX_TARGETS + i : i) << 8;
        Target target{.isOfVirtualPorts = ofVirtualPorts};
        settings.name("wwpn", target.wwpn, FIRST_NAME | own | 1);
        settings.name("wwnn", target.wwnn, FIRST_NAME | own);
        target.fcId = static_cast<uint32_t>(settings.number("fc-id", FIRST_FC_ID + own));
        copyText(target.name, settings.text("name", ("Storage port " + std::to_string(i)).c_str()));
        copyText(target.nqn, settings.text("nqn", ""));

        std::vector<Lun> luns;
        const uint64_t lunCount = settings.number("luns", 2);
        const uint64_t namespaces = settings.number("namespaces", target.nqn[0] ? 1 : 0);
        for (uint32_t n = 0; n < lunCount; ++n)
            luns.push_back(readLun(port, all, place, n, false));
        for (uint32_t n = 0; n < namespaces; ++n)
            luns.push_back(readLun(port, all, place, n, true));
        if (!appendTarget(port, state, target, luns))
            throw std::length_error("the scenario gives a port more targets or LUNs than it can have");
    }
}

TargetState& stateOf(Port& port, bool ofVirtualPorts = false)
{
    auto& state = port.record<TargetState>(ofVirtualPorts ? "targets of virtual ports" : "targets");
    if (!state.isRead)
        readTargets(port, state, ofVirtualPorts);
    return state;
}

Target* find(std::span<Target> candidates, const uint8_t wwpn[8])
{
    for (Target& target : candidates) {
        if (memcmp(target.wwpn, wwpn, sizeof target.wwpn) == 0)
            return &target;
    }
    return nullptr;
}

}  // namespace

std::span<Target> targets(Port& port)
{
    if (!isOnline(port))
        return {};
    TargetState& state = stateOf(port);
    return {state.targets, state.targetCount};
}

std::span<Lun> luns(Port& port, const Target& target)
{
    return {stateOf(port, target.isOfVirtualPorts).luns + target.firstLun, target.lunCount};
}

Target* findTarget(Port& port, const uint8_t wwpn[8])
{
    return find(targets(port), wwpn);
}

std::span<Target> targetsSeenBy(Port& port, const uint8_t initiator[8])
{
    if (!isOnline(port) || !findVirtualPort(port, initiator) || !Settings(port, {VIRTUAL_PREFIX}).number("targets", 0))
        return targets(port);
    TargetState& state = stateOf(port, true);
    return {state.targets, state.targetCount};
}

Target* findTargetSeenBy(Port& port, const uint8_t initiator[8], const uint8_t wwpn[8])
{
    return find(targetsSeenBy(port, initiator), wwpn);
}

bool addTarget(Port& port, const Target& target, const std::vector<Lun>& luns)
{
    {
        std::lock_guard lock(port);
        TargetState& state = stateOf(port);
        if (find({state.targets, state.targetCount}, target.wwpn) || !appendTarget(port, state, target, luns))
            return false;
    }
    notifyChange(port, Change::Targets, target.fcId);
    return true;
}

bool removeTarget(Port& port, const uint8_t wwpn[8])
{
    uint32_t fcId;
    {
        std::lock_guard lock(port);
        TargetState& state = stateOf(port);
        Target* const removed = find({state.targets, state.targetCount}, wwpn);
        if (!removed)
            return false;
        fcId = removed->fcId;
        const uint32_t first = removed->firstLun, count = removed->lunCount;
        std::copy(state.luns + first + count, state.luns + state.lunCount, state.luns + first);
        state.lunCount -= count;
        Target* const end = std::copy(removed + 1, state.targets + state.targetCount, removed);
        --state.targetCount;
        for (Target* later = removed; later < end; ++later)
            later->firstLun -= count;
    }
    notifyChange(port, Change::Targets, fcId);
    return true;
}

void renumberTargets(Port& port)
{
    std::vector<uint32_t> changedTargets;
    {
        std::lock_guard lock(port);
        TargetState& state = stateOf(port);
        for (uint32_t i = 0; i < state.targetCount; ++i) {
            Target& target = state.targets[i];
            const int32_t id = target.scsiId < 0 ? -1 : scsiIdFor(port, target, {state.targets, i});
            if (std::exchange(target.scsiId, id) != id)
                changedTargets.push_back(target.fcId);
        }
    }
    for (const uint32_t fcId : changedTargets)
        notifyChange(port, Change::Targets, fcId);
}

}  // namespace sim
