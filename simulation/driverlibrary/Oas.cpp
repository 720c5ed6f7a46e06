// Optimised access storage: LUNs that the driver serves first, in its current list and in its configuration.
#include <algorithm>

#include "simulation/adapters/Control.h"
#include "simulation/adapters/Scsi.h"
#include "simulation/adapters/Targets.h"
#include "simulation/adapters/VirtualPorts.h"
#include "simulation/driverlibrary/Calls.h"

using namespace sim;

namespace {

constexpr size_t MAX_ENTRIES = 1024;

struct OasSetting {
    uint8_t known;
    uint8_t state;
    uint8_t priority;
};

struct OasEntry {
    uint8_t target[8];
    uint64_t lun;
    OasSetting settings[2];  // current, configured
};

struct OasRecord {
    uint32_t count;
    OasEntry entries[MAX_ENTRIES];
};

OasRecord& oasOf(const Port& port)
{
    return port.record<OasRecord>("oas");
}

// The driver begins with what is configured.
void loaded(Port& port, Change change)
{
    if (change != Change::Driver)
        return;
    std::lock_guard lock(port);
    OasRecord& oas = oasOf(port);
    for (uint32_t i = 0; i < oas.count; ++i)
        oas.entries[i].settings[KDL_OAS_CURRENT] = oas.entries[i].settings[KDL_OAS_CONFIGURED];
}
const OnChange onChange(loaded);

// What stands in the way of any of the calls. The scenario switches the feature off with "oas = 0".
int obstacle(Port& port, const HBA_NAME* initiator, const HBA_NAME* target, uint32_t selector)
{
    if (!(port->features & KDL_FEATURE_OAS))
        return KDL_NOT_SUPPORTED;
    if (!initiator || !target || selector > KDL_OAS_CONFIGURED)
        return KDL_FAILED;
    if (port.settingNumber("oas", 1) == 0)
        return KDL_OAS_DISABLED;
    if (!hasWwpn(port, initiator->wwn))
        return KDL_OAS_INITIATOR_UNKNOWN;
    return findTarget(port, target->wwn) ? int{KDL_OK} : KDL_OAS_TARGET_UNKNOWN;
}

// The setting of a LUN in one of the lists; null when there is no such LUN, or no more room.
OasSetting* settingOf(Port& port, const HBA_NAME& target, uint64_t lun, uint32_t selector)
{
    const std::span<Lun> there = luns(port, *findTarget(port, target.wwn));
    if (std::none_of(there.begin(), there.end(), [&](const Lun& one) { return !one.isNamespace && one.number == lun; }))
        return nullptr;
    OasRecord& oas = oasOf(port);
    OasEntry* const end = oas.entries + oas.count;
    OasEntry* entry = std::find_if(oas.entries, end, [&](const OasEntry& known) {
        return known.lun == lun && memcmp(known.target, target.wwn, sizeof known.target) == 0;
    });
    if (entry == end) {
        if (oas.count == MAX_ENTRIES)
            return nullptr;
        *entry = {.lun = lun};
        memcpy(entry->target, target.wwn, sizeof entry->target);
        ++oas.count;
    }
    return &entry->settings[selector];
}

// "oas.entries" makes every list so much longer.
void addInvented(const Port& port, std::vector<OASDriverEntry>& entries)
{
    const uint32_t count = static_cast<uint32_t>(port.settingNumber("oas.entries"));
    for (uint32_t i = 0; i < count; ++i) {
        entries.push_back(
            {.lun = MAX_LUNS + i, .driverByte = uint8_t(i % 7), .state = 1, .priority = uint8_t(i % 127)});
        storeLun(entries.back().fcpLun, static_cast<uint32_t>(MAX_LUNS + i));
    }
}

}  // namespace

int KDL_GetOASLunList(int board, const HBA_NAME* initiator, const HBA_NAME* target, uint32_t selector,
                      OASDriverList* list)
{
    return runOnBoard(board, __func__, [&](Port& port) -> int {
        if (const int reason = obstacle(port, initiator, target, selector))
            return reason;
        if (!list)
            return KDL_FAILED;
        const OasRecord& oas = oasOf(port);
        std::vector<OASDriverEntry> entries;
        for (const OasEntry& entry : std::span(oas.entries, oas.count)) {
            const OasSetting& setting = entry.settings[selector];
            if (!setting.known || memcmp(entry.target, target->wwn, sizeof entry.target) != 0)
                continue;
            entries.push_back({.lun = entry.lun, .state = setting.state, .priority = setting.priority});
            storeLun(entries.back().fcpLun, static_cast<uint32_t>(entry.lun));
        }
        addInvented(port, entries);
        return fillList(*list, entries);
    });
}

int KDL_SetOASLun(int board, const HBA_NAME* initiator, const HBA_NAME* target, uint64_t lun, uint32_t selector,
                  uint8_t state)
{
    return runOnBoard(board, __func__, [&](Port& port) -> int {
        if (const int reason = obstacle(port, initiator, target, selector))
            return reason;
        OasSetting* setting = settingOf(port, *target, lun, selector);
        if (!setting)
            return KDL_FAILED;
        *setting = {1, state, setting->priority};
        return KDL_OK;
    });
}

int KDL_SetOASLunV2(int board, const HBA_NAME* initiator, const HBA_NAME* target, uint32_t selector,
                    const OASSetRecord* record)
{
    return runOnBoard(board, __func__, [&](Port& port) -> int {
        if (const int reason = obstacle(port, initiator, target, selector))
            return reason;
        OasSetting* setting =
            record && record->version == 1 ? settingOf(port, *target, record->lun, selector) : nullptr;
        if (!setting)
            return KDL_FAILED;
        *setting = {1, record->state, record->priority};
        return KDL_OK;
    });
}
