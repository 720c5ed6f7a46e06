// Simulates the driver calls for optimised access storage (OAS): the LUNs in a list have priority. A configured list
// replaces this list when the driver is loaded.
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
    uint8_t isListed;
    uint8_t state;
    uint8_t priority;
};

struct OasEntry {
    HBA_NAME initiator, target;
    uint64_t lun;
    OasSetting settings[2];  // the index is KDL_OAS_CURRENT or KDL_OAS_CONFIGURED
};

struct OasRecord {
    uint32_t count;
    OasEntry entries[MAX_ENTRIES];
};

// Returns the LUNs for which optimised access storage (OAS) was enabled or disabled.
OasRecord& getOasRecord(const Port& port)
{
    return port.record<OasRecord>("oas");
}

// Replaces the current list by the configured list when the driver is loaded.
void activateConfiguredLunList(Port& port, Change change)
{
    if (change != Change::Driver)
        return;
    std::lock_guard lock(port);
    OasRecord& oas = getOasRecord(port);
    for (uint32_t i = 0; i < oas.count; ++i)
        oas.entries[i].settings[KDL_OAS_CURRENT] = oas.entries[i].settings[KDL_OAS_CONFIGURED];
}
const OnChange onChange(activateConfiguredLunList);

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
        if (oas.count == MAX_ENTRIES)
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
