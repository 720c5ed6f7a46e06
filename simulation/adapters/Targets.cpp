#include "simulation/adapters/Targets.h"

#include <algorithm>
#include <mutex>
#include <stdexcept>
#include <utility>

#include "common/Bytes.h"
#include "simulation/adapters/Bindings.h"
#include "simulation/adapters/Control.h"
#include "simulation/adapters/Driver.h"
#include "simulation/adapters/FcPort.h"
#include "simulation/adapters/Scenario.h"
#include "simulation/adapters/VirtualPorts.h"

namespace sim {
namespace {

// The first world-wide name of a target. It does not contain the company id of the maker of our adapters (02D0F0),
// because programs identify adapters by this id.
constexpr uint64_t FIRST_NAME = 0x502A5A5000000000;
constexpr uint32_t FIRST_FC_ID = 0x400000;
// The driver uses the numbers 0 and 1 for the services of the fabric.
constexpr uint32_t FIRST_REMOTE_PORT = 2;
constexpr char VIRTUAL_PREFIX[] = "virtual.";

struct TargetState {
    uint32_t isRead;                 // 1 after the targets of the scenario were added
    uint32_t nextNumber;             // the number that the next target gets, see Target::number
    uint32_t nextDisk;               // the number from which the name of the next disk is calculated
    uint32_t hasNoAutomaticMapping;  // 1 if targets without a binding get no SCSI number
    uint32_t targetCount;
    uint32_t lunCount;
    Target targets[MAX_TARGETS];
    Lun luns[MAX_LUNS];  // the LUNs of the first target, then those of the second target, and so on
};

// Reads the settings of a target, LUN or namespace. A key can have several prefixes, for example "target.3." for one
// target and "target." for all targets. The first match is used.
class Settings {
public:
    Settings(const Port& port, std::vector<std::string> prefixes) : m_port(port), m_prefixes(std::move(prefixes)) {}

    std::string text(const char* key, const char* fallback) const
    {
        constexpr char ABSENT[] = "\n";  // no setting can have this value
        for (const std::string& prefix : m_prefixes) {
            std::string value = m_port.setting((prefix + key).c_str(), ABSENT);
            if (value == ABSENT)
                value = Store::get()->setting((prefix + key).c_str(), ABSENT);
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
    void readWwn(const char* key, uint8_t (&name)[8], uint64_t fallback) const
    {
        if (!parseWwn(text(key, ""), name))
            storeBe(name, fallback);
    }

private:
    const Port& m_port;
    std::vector<std::string> m_prefixes;
};

// Gives a disk a device name that no other disk of the host has, for example "sdb" or "sdaa". "sda" is the system disk.
void setDeviceName(const Port& port, Lun& lun)
{
    constexpr int LETTERS = 26, FIRST_DISK = 2;
    TargetState& state = port.record<TargetState>("targets");
    const int portCount = Store::get()->portCount();
    const int diskOfPort = static_cast<int>(state.nextDisk++);
    // Each port uses only every portCount-th number. So the disks of two ports never have the same number.
    const int diskNumber = diskOfPort * portCount + port.index() + FIRST_DISK;
    std::string letters;
    // Convert the number to letters: 1 is "a", 26 is "z", and 27 is "aa".
    for (int n = diskNumber; n > 0; n = (n - 1) / LETTERS)
        letters.insert(letters.begin(), static_cast<char>('a' + (n - 1) % LETTERS));
    copyText(lun.deviceName, "sd" + letters);
}

// Returns the number in the binding of the target. If the target has no binding, or if another target uses this number,
// returns the lowest number that no target and no binding has, or -1 if automatic mapping is disabled.
int32_t chooseScsiId(const Port& port, const Target& target, std::span<const Target> others)
{
    const auto isUsed = [&](int32_t id) { return std::ranges::count(others, id, &Target::scsiId) != 0; };
    if (const Binding* binding = findBinding(port, target); binding && !isUsed(static_cast<int32_t>(binding->scsiId)))
        return static_cast<int32_t>(binding->scsiId);
    if (port.record<TargetState>("targets").hasNoAutomaticMapping)
        return -1;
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
    target.scsiId = hasScsiLuns(luns) ? chooseScsiId(port, target, {state.targets, state.targetCount}) : -1;
    target.firstLun = state.lunCount;
    target.lunCount = static_cast<uint32_t>(luns.size());
    for (const Lun& lun : luns) {
        Lun& added = state.luns[state.lunCount++];
        added = lun;
        if (!lun.isNamespace && lun.type == SCSI_DISK)
            setDeviceName(port, added);
    }
    state.targets[state.targetCount++] = target;
    return true;
}

// Reads the settings of a LUN or namespace. The keys of settings for all targets begin with `commonPrefix`, for example
// "target.". The keys for this target begin with `targetPrefix`, for example "target.3.".
Lun readLun(const Port& port, const std::string& commonPrefix, const std::string& targetPrefix, uint32_t index,
            bool isNamespace)
{
    const std::string lunPrefix = targetPrefix + (isNamespace ? "namespace." : "lun.") + std::to_string(index) + ".";
    const Settings settings(port, {lunPrefix, targetPrefix, commonPrefix});
    constexpr uint32_t BLOCK_SIZE = 512;
    constexpr uint64_t BLOCKS_OF_10_GB = 10ull * 1024 * 1024 * 1024 / BLOCK_SIZE;
    Lun lun{};
    lun.number = static_cast<uint32_t>(settings.number("number", isNamespace ? index + 1 : index));
    lun.isNamespace = isNamespace;
    lun.type = static_cast<uint8_t>(settings.number("type", SCSI_DISK));
    lun.blockSize = static_cast<uint32_t>(settings.number("block-size", BLOCK_SIZE));
    lun.blocks = settings.number("blocks", BLOCKS_OF_10_GB);
    copyText(lun.vendor, settings.text("vendor", "SIMDISK"));
    copyText(lun.product, settings.text("product", "Virtual Disk"));
    return lun;
}

// Adds the targets that the scenario defines for the port, or for its virtual ports.
void readTargets(const Port& port, TargetState& state, bool ofVirtualPorts)
{
    state.isRead = 1;
    // The scenario can set a value for all targets, for example "target.luns", or for one target: "target.3.luns". For
    // the targets of virtual ports, these keys begin with "virtual.".
    const std::string portPrefix = ofVirtualPorts ? VIRTUAL_PREFIX : "";
    const std::string commonPrefix = portPrefix + "target.";
    const uint64_t count = Settings(port, {portPrefix}).number("targets", isFcPort(port) ? 2 : 0);
    for (uint64_t i = 0; i < count; ++i) {
        const std::string targetPrefix = commonPrefix + std::to_string(i) + ".";
        const Settings settings(port, {targetPrefix, commonPrefix});
        // These bits make the default names and the default address of each target unique.
        const uint64_t uniqueBits = (ofVirtualPorts ? MAX_TARGETS + i : i) << 8;
        Target target{.isOfVirtualPorts = ofVirtualPorts};
        settings.readWwn("wwpn", target.wwpn, FIRST_NAME | uniqueBits | 1);
        settings.readWwn("wwnn", target.wwnn, FIRST_NAME | uniqueBits);
        target.fcId = static_cast<uint32_t>(settings.number("fc-id", FIRST_FC_ID + uniqueBits));
        copyText(target.name, settings.text("name", ("Storage port " + std::to_string(i)).c_str()));
        copyText(target.nqn, settings.text("nqn", ""));

        constexpr bool IS_NAMESPACE = true;
        std::vector<Lun> luns;
        const uint64_t lunCount = settings.number("luns", 2);
        const uint64_t namespaceCount = settings.number("namespaces", target.nqn[0] ? 1 : 0);
        for (uint32_t n = 0; n < lunCount; ++n)
            luns.push_back(readLun(port, commonPrefix, targetPrefix, n, !IS_NAMESPACE));
        for (uint32_t n = 0; n < namespaceCount; ++n)
            luns.push_back(readLun(port, commonPrefix, targetPrefix, n, IS_NAMESPACE));
        if (!appendTarget(port, state, target, luns))
            throw std::length_error("the scenario gives a port more targets or LUNs than it can have");
    }
}

// Returns the targets of the port or of its virtual ports. The first call reads them from the scenario.
TargetState& getTargetState(Port& port, bool ofVirtualPorts = false)
{
    auto& state = port.record<TargetState>(ofVirtualPorts ? "targets of virtual ports" : "targets");
    if (!state.isRead)
        readTargets(port, state, ofVirtualPorts);
    return state;
}

Target* findByWwpn(std::span<Target> candidates, const uint8_t wwpn[8])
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
    TargetState& state = getTargetState(port);
    return {state.targets, state.targetCount};
}

std::span<Lun> luns(Port& port, const Target& target)
{
    // A scenario can define other targets for the virtual ports. They are stored separately, together with their LUNs.
    return {getTargetState(port, target.isOfVirtualPorts).luns + target.firstLun, target.lunCount};
}

bool hasScsiLuns(std::span<const Lun> luns)
{
    return !std::ranges::all_of(luns, &Lun::isNamespace);
}

Target* findTarget(Port& port, const uint8_t wwpn[8])
{
    return findByWwpn(targets(port), wwpn);
}

std::span<Target> targetsSeenBy(Port& port, const uint8_t initiator[8])
{
    const bool isVirtualPort = findVirtualPort(port, initiator) != nullptr;
    const bool hasTargetsOfVirtualPorts = Settings(port, {VIRTUAL_PREFIX}).number("targets", 0) != 0;
    if (!isOnline(port) || !isVirtualPort || !hasTargetsOfVirtualPorts)
        return targets(port);  // an empty list if the port is not online
    constexpr bool OF_VIRTUAL_PORTS = true;
    TargetState& state = getTargetState(port, OF_VIRTUAL_PORTS);
    return {state.targets, state.targetCount};
}

Target* findTargetSeenBy(Port& port, const uint8_t initiator[8], const uint8_t wwpn[8])
{
    return findByWwpn(targetsSeenBy(port, initiator), wwpn);
}

bool addTarget(Port& port, const Target& target, const std::vector<Lun>& luns)
{
    {
        std::lock_guard lock(port);
        TargetState& state = getTargetState(port);
        if (findByWwpn({state.targets, state.targetCount}, target.wwpn) || !appendTarget(port, state, target, luns))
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
        TargetState& state = getTargetState(port);
        Target* const removed = findByWwpn({state.targets, state.targetCount}, wwpn);
        if (!removed)
            return false;
        fcId = removed->fcId;
        // Remove the LUNs of the target, and then the target itself.
        const uint32_t firstLun = removed->firstLun, lunCount = removed->lunCount;
        std::copy(state.luns + firstLun + lunCount, state.luns + state.lunCount, state.luns + firstLun);
        state.lunCount -= lunCount;
        Target* const end = std::copy(removed + 1, state.targets + state.targetCount, removed);
        --state.targetCount;
        for (Target* later = removed; later < end; ++later)
            later->firstLun -= lunCount;
    }
    notifyChange(port, Change::Targets, fcId);
    return true;
}

void assignTargetNumbers(Port& port)
{
    std::vector<uint32_t> changedTargets;
    {
        std::lock_guard lock(port);
        TargetState& state = getTargetState(port);
        constexpr uint32_t OFF = 0, ON = 1;
        const auto automap = findConfiguredParameterValue(readDriverParameterLines(port), port, "automap", OFF, ON);
        state.hasNoAutomaticMapping = automap == OFF;
        for (uint32_t i = 0; i < state.targetCount; ++i) {
            Target& target = state.targets[i];
            if (!hasScsiLuns(luns(port, target)))
                continue;
            const int32_t formerId = target.scsiId;
            target.scsiId = chooseScsiId(port, target, {state.targets, i});
            if (target.scsiId != formerId)
                changedTargets.push_back(target.fcId);
        }
    }
    for (const uint32_t fcId : changedTargets)
        notifyChange(port, Change::Targets, fcId);
}

}  // namespace sim
