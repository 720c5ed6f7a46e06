// Simulates the driver calls for optimised access storage (OAS): the LUNs in a list have priority.
#include <algorithm>

#include "simulation/adapters/Oas.h"
#include "simulation/adapters/Scsi.h"
#include "simulation/adapters/Targets.h"
#include "simulation/adapters/VirtualPorts.h"
#include "simulation/driverlibrary/Calls.h"

using namespace sim;

namespace {

// Checks the arguments that all functions of this file have. Returns KDL_OK, or the failure that the function must
// return. If the scenario contains "oas = 0", OAS is disabled.
int checkOasArguments(Port& port, const HBA_NAME* initiator, const HBA_NAME* target, uint32_t whichList)
{
    if (!(port->features & KDL_FEATURE_OAS))
        return KDL_NOT_SUPPORTED;
    if (!initiator || !target || whichList > KDL_OAS_CONFIGURED)
        return KDL_FAILED;
    if (port.getNumericSetting("oas", 1) == 0)
        return KDL_OAS_DISABLED;
    if (!hasPhysicalOrVirtualWwpn(port, initiator->wwn))
        return KDL_OAS_INITIATOR_UNKNOWN;
    return findTarget(port, target->wwn) ? int{KDL_OK} : KDL_OAS_TARGET_UNKNOWN;
}

// Returns the setting of a LUN in one of the lists (KDL_OAS_CURRENT or KDL_OAS_CONFIGURED). The port and each of its
// virtual ports have settings of their own. Adds an entry if there is none. Returns null if the target has no such LUN,
// or if the list is full.
OasSetting* findOrAddOasSetting(Port& port, const HBA_NAME& initiator, const HBA_NAME& target, uint64_t lun,
                                uint32_t whichList)
{
    const bool lunExists = std::ranges::any_of(luns(port, *findTarget(port, target.wwn)), [&](const Lun& candidate) {
        return !candidate.isNamespace && candidate.number == lun;
    });
    if (!lunExists)
        return nullptr;
    OasRecord& oas = getOasRecord(port);
    OasEntry* const end = oas.entries + oas.count;
    OasEntry* entry = std::find_if(oas.entries, end, [&](const OasEntry& candidate) {
        return candidate.lun == lun && candidate.initiator == initiator && candidate.target == target;
    });
    if (entry == end) {
        if (oas.count == MAX_OAS_ENTRIES)
            return nullptr;
        *entry = {.initiator = initiator, .target = target, .lun = lun};
        ++oas.count;
    }
    return &entry->settings[whichList];
}

// Adds invented entries for tests that need long lists. The setting "oas.entries" is their number. Their LUNs differ
// from those of the simulated targets.
void addDummyOasEntries(const Port& port, std::vector<OASDriverEntry>& entries)
{
    const uint32_t count = static_cast<uint32_t>(port.getNumericSetting("oas.entries"));
    for (uint32_t i = 0; i < count; ++i) {
        // Only the driver uses `driverByte`. The two divisors are arbitrary: they only make the entries different.
        entries.push_back(
            {.lun = MAX_LUNS + i, .driverByte = uint8_t(i % 7), .state = 1, .priority = uint8_t(i % 127)});
        encodeLun(entries.back().fcpLun, static_cast<uint32_t>(MAX_LUNS + i));
    }
}

}  // namespace

// Lists the LUNs of a target in the current list or in the configured list. `whichList` is KDL_OAS_CURRENT or
// KDL_OAS_CONFIGURED.
int KDL_GetOASLunList(int board, const HBA_NAME* initiator, const HBA_NAME* target, uint32_t whichList,
                      OASDriverList* list)
{
    return runOnBoard(board, __func__, [&](Port& port) -> int {
        if (const int error = checkOasArguments(port, initiator, target, whichList))
            return error;
        if (!list)
            return KDL_FAILED;
        const OasRecord& oas = getOasRecord(port);
        std::vector<OASDriverEntry> entries;
        for (const OasEntry& entry : std::span(oas.entries, oas.count)) {
            const OasSetting& setting = entry.settings[whichList];
            if (!setting.isListed || !(entry.initiator == *initiator && entry.target == *target))
                continue;
            entries.push_back({.lun = entry.lun, .state = setting.state, .priority = setting.priority});
            encodeLun(entries.back().fcpLun, static_cast<uint32_t>(entry.lun));
        }
        addDummyOasEntries(port, entries);  // only if a test has requested a long list
        return fillList(*list, entries);
    });
}

// Enables or disables optimised access storage (OAS) for a LUN. `whichList` says whether this changes the current or
// the configured list of LUNs (KDL_OAS_CURRENT, KDL_OAS_CONFIGURED).
int KDL_SetOASLun(int board, const HBA_NAME* initiator, const HBA_NAME* target, uint64_t lun, uint32_t whichList,
                  uint8_t state)
{
    return runOnBoard(board, __func__, [&](Port& port) -> int {
        if (const int error = checkOasArguments(port, initiator, target, whichList))
            return error;
        OasSetting* setting = findOrAddOasSetting(port, *initiator, *target, lun, whichList);
        if (!setting)
            return KDL_FAILED;
        *setting = {.isListed = 1, .state = state, .priority = setting->priority};
        return KDL_OK;
    });
}

// Like KDL_SetOASLun(), but also sets the priority of the LUN. `whichList` is KDL_OAS_CURRENT or KDL_OAS_CONFIGURED.
int KDL_SetOASLunV2(int board, const HBA_NAME* initiator, const HBA_NAME* target, uint32_t whichList,
                    const OASSetRecord* record)
{
    return runOnBoard(board, __func__, [&](Port& port) -> int {
        if (const int error = checkOasArguments(port, initiator, target, whichList))
            return error;
        OasSetting* setting = record && record->version == 1
                                  ? findOrAddOasSetting(port, *initiator, *target, record->lun, whichList)
                                  : nullptr;
        if (!setting)
            return KDL_FAILED;
        *setting = {.isListed = 1, .state = record->state, .priority = record->priority};
        return KDL_OK;
    });
}
