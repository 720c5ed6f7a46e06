// Optimised access storage (OAS): LUNs that the driver serves before all others. The driver has two lists of them. The
// configured list becomes the current list when the driver starts the next time.
#include <algorithm>
#include <cstring>

#include "common/Log.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/DriverRecord.h"
#include "rmapi/adapters/boards/EntryList.h"
#include "rmapi/storage/Luns.h"

namespace {

// The connection between an initiator port of this host and a target.
struct Path {
    int board;
    HBA_NAME initiator;
    HBA_NAME target;
};

struct Setting {
    uint8_t state;
    uint8_t priority;
};

// Finds the board number of a port, and checks that the port's driver supports OAS.
RM_STATUS findBoardWithOasSupport(const HBA_NAME& port, int& board)
{
    board = RizGetBoardNumber(&port);
    if (board < 0)
        return RM_STATUS_ERROR_WWN_FORMAT;
    KdlDrvInfo info;
    if (readDriverAndPortInfo(board, info) != KDL_OK)
        return RM_STATUS_ERROR;
    return info.features & KDL_FEATURE_OAS ? RM_STATUS_OK : RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
}

// ---- Reading

// Reads one of the driver's two lists: `selector` is OAS_CURRENT or OAS_CONFIGURED. Reads as many LUNs as `list` has
// space for. Returns the result of the driver library.
int readOasLuns(const Path& path, int selector, OASDriverList* list)
{
    return KDL_GetOASLunList(path.board, &path.initiator, &path.target, static_cast<uint32_t>(selector), list);
}

RM_STATUS convertOasReadResult(int result)
{
    switch (result) {
        case KDL_OK:
            return RM_STATUS_OK;
        case KDL_OAS_TOO_SMALL:
        case KDL_MORE_DATA:
            return RM_STATUS_ERROR_MORE_DATA;
        case KDL_OAS_TARGET_UNKNOWN:
            return RM_STATUS_ERROR_TARGET_NOT_FOUND;
        case KDL_OAS_INITIATOR_UNKNOWN:
            return RM_STATUS_ERROR_INITIATOR_NOT_FOUND;
        case KDL_OAS_DISABLED:
            return RM_STATUS_ERROR_FEATURE_DISABLED;
        default:
            return RM_STATUS_ERROR;
    }
}

// Reads one of the driver's two lists, however long it is. `selector` is OAS_CURRENT or OAS_CONFIGURED. After
// RM_STATUS_OK, the list is not null.
RM_STATUS readAllOasLuns(const Path& path, int selector, EntryList<OASDriverList>& list)
{
    constexpr uint32_t FIRST_CAPACITY = 1;  // if this is too small, readEntryList() creates a larger list
    int result = KDL_OK;
    list = readEntryList(&OASDriverList::count, FIRST_CAPACITY, result,
                         [&](OASDriverList* buffer) { return readOasLuns(path, selector, buffer); });
    const bool hasMemory = list != nullptr;
    return hasMemory ? convertOasReadResult(result) : RM_STATUS_ERROR_MEMORY;
}

template <typename Entry>
void copyOasLunEntry(Entry& to, const OASDriverEntry& from)
{
    memcpy(to.fcpLun, from.fcpLun, sizeof to.fcpLun);
    to.lun = from.lun;
    to.driverByte = from.driverByte;
    to.state = from.state;
    if constexpr (requires { to.priority; })  // only RM_OAS_LUN_ENTRY_V2 has a priority
        to.priority = from.priority;
}

// Implements RIZ_GetOASLunList and RIZ_GetOASLunListV2, whose lists have different types.
template <typename List>
RM_STATUS fillOasLunList(const HBA_NAME& port, const HBA_NAME& initiator, const HBA_NAME& target, int selector,
                         List* luns)
{
    Path path{0, initiator, target};
    if (const RM_STATUS failed = findBoardWithOasSupport(port, path.board))
        return failed;
    const EntryList<OASDriverList> list = makeEntryList(&OASDriverList::count, luns->count);
    if (!list)
        return RM_STATUS_ERROR_MEMORY;
    const int result = readOasLuns(path, selector, list.get());
    if (result == KDL_MORE_DATA)
        luns->count = list->count;  // the capacity that the caller needs
    if (result == KDL_OK) {
        luns->count = std::min(list->count, luns->count);
        for (uint32_t i = 0; i < luns->count; ++i)
            copyOasLunEntry(luns->entries[i], list->entries[i]);
    }
    return convertOasReadResult(result);
}

// ---- Changing

// One of the two functions of the driver library that change a LUN. The older one does not support priorities.
struct Writer {
    const char* traceName;
    int (*write)(const Path& path, int selector, uint64_t lun, Setting setting);
    RM_STATUS (*convertResultToStatus)(int result);
};

// Like convertOasReadResult(), for a change of a LUN. A change returns no list, so a status about the size of a list
// would make no sense to the caller.
RM_STATUS convertOasWriteResult(int result)
{
    const RM_STATUS status = convertOasReadResult(result);
    return status == RM_STATUS_ERROR_MORE_DATA ? RM_STATUS_ERROR : status;
}

constexpr Writer STATE_WRITER = {
    "RIZ_SetOASLunState: KDL_SetOASLun",
    [](const Path& path, int selector, uint64_t lun, Setting setting) {
        return KDL_SetOASLun(path.board, &path.initiator, &path.target, lun, static_cast<uint32_t>(selector),
                             setting.state);
    },
    convertOasWriteResult,
};

constexpr Writer STATE_AND_PRIORITY_WRITER = {
    "RIZ_SetOASLunInfo: KDL_SetOASLunV2",
    [](const Path& path, int selector, uint64_t lun, Setting setting) {
        const OASSetRecord record{
            .version = 1, .state = setting.state, .priority = setting.priority, .reserved = {}, .lun = lun};
        return KDL_SetOASLunV2(path.board, &path.initiator, &path.target, static_cast<uint32_t>(selector), &record);
    },
    [](int result) {
        if (result == KDL_OAS_INITIATOR_LOST)
            return RM_STATUS_ERROR_INITIATOR_NOT_FOUND;
        return result == KDL_OAS_TARGET_LOST ? RM_STATUS_ERROR_TARGET_NOT_FOUND : convertOasWriteResult(result);
    },
};

// Reads the LUN's setting from the current list. OAS is off for a LUN that is not in the list.
RM_STATUS readCurrentOasSetting(const Path& path, uint64_t lun, Setting& setting)
{
    EntryList<OASDriverList> list;
    if (const RM_STATUS failed = readAllOasLuns(path, OAS_CURRENT, list))
        return failed;
    setting = {};
    for (uint32_t i = 0; i < list->count; ++i)
        if (list->entries[i].lun == lun) {
            setting = {list->entries[i].state, list->entries[i].priority};
            break;
        }
    return RM_STATUS_OK;
}

// writeOasSettingOrRestorePrevious() passes a value of OasOption to the driver library, which expects a value of
// OasList. So the constants for the same list must be equal.
static_assert(int{OAS_DRIVER_ONLY} == int{OAS_CURRENT} && int{OAS_CONFIGURATION_ONLY} == int{OAS_CONFIGURED});

bool isValidOasOption(int option)
{
    return option == OAS_DRIVER_ONLY || option == OAS_CONFIGURATION_ONLY || option == OAS_BOTH;
}

// Changes the LUN in one list or, with OAS_BOTH, in both. If one of two changes fails, restores the previous setting in
// the current list.
RM_STATUS writeOasSettingOrRestorePrevious(const Path& path, const Writer& writer, int option, uint64_t lun,
                                           Setting setting, Setting previous)
{
    if (option != OAS_BOTH) {
        const int selector = option;  // OasOption and OasList use the same numbers (see the static_assert above)
        return writer.convertResultToStatus(writer.write(path, selector, lun, setting));
    }

    int result = writer.write(path, OAS_CURRENT, lun, setting);
    trace(TRACE_DETAIL, "%s Option 2 - driver call: status=%d", writer.traceName, result);
    // Even if the driver reports one of these two errors, it may have changed the setting.
    const bool mayHaveChanged = result == KDL_OAS_INITIATOR_LOST || result == KDL_OAS_TARGET_LOST;
    if (result != KDL_OK && !mayHaveChanged)
        return writer.convertResultToStatus(result);
    if (result == KDL_OK) {
        result = writer.write(path, OAS_CONFIGURED, lun, setting);
        trace(TRACE_DETAIL, "%s Option 2 - config call: status=%d", writer.traceName, result);
    }
    if (result != KDL_OK) {  // the caller receives this failure, and not the result of restoring the setting
        const int restoreResult = writer.write(path, OAS_CURRENT, lun, previous);
        trace(TRACE_DETAIL, "%s: Backing out changes from driver backOutStatus=%d", writer.traceName, restoreResult);
    }
    return writer.convertResultToStatus(result);
}

RM_STATUS switchOffAllOasLuns(const Path& path, const Writer& writer, int option)
{
    // Both lists must be readable, even if `option` selects only one of them. Otherwise nothing is changed.
    EntryList<OASDriverList> lists[2];
    for (int selector : {OAS_CURRENT, OAS_CONFIGURED})
        if (const RM_STATUS failed = readAllOasLuns(path, selector, lists[selector]))
            return failed;

    int result = KDL_OK;
    bool hasFailed = false;
    for (int selector : {OAS_CURRENT, OAS_CONFIGURED}) {
        for (uint32_t i = 0; i < lists[selector]->count; ++i) {
            const OASDriverEntry& entry = lists[selector]->entries[i];
            // OasOption and OasList have the same number for the same list (see the static_assert above).
            const bool isListSelected = option == OAS_BOTH || option == selector;
            if (entry.state == 0 || !isListSelected)
                continue;
            result = writer.write(path, selector, entry.lun, {});
            hasFailed |= result != KDL_OK;
        }
    }
    // "result" is the result of the last change only. An earlier change may have failed.
    return hasFailed && result == KDL_OK ? RM_STATUS_ERROR : writer.convertResultToStatus(result);
}

}  // namespace

// Lists the LUNs of a target that have a setting for OAS (optimised access storage), without their priorities.
// `selector` is OAS_CURRENT or OAS_CONFIGURED.
RM_STATUS RIZ_GetOASLunList(HBA_NAME port, HBA_NAME initiator, HBA_NAME target, int selector, RM_OAS_LUN_LIST* luns)
{
    return fillOasLunList(port, initiator, target, selector, luns);
}

// Lists the LUNs of a target that have a setting for OAS (optimised access storage), with their priorities. `selector`
// is OAS_CURRENT or OAS_CONFIGURED.
RM_STATUS RIZ_GetOASLunListV2(HBA_NAME port, HBA_NAME initiator, HBA_NAME target, int selector,
                              RM_OAS_LUN_LIST_V2* luns)
{
    return fillOasLunList(port, initiator, target, selector, luns);
}

RM_STATUS RIZ_SetOASLunState(HBA_NAME port, HBA_NAME initiator, HBA_NAME target, uint32_t lun, int state, int option)
{
    Path path{0, initiator, target};
    if (const RM_STATUS failed = findBoardWithOasSupport(port, path.board))
        return failed;
    if (!isValidOasOption(option) || (lun == OAS_ALL_LUNS && state))
        return RM_STATUS_ERROR_INVALID_ARG;
    if (lun == OAS_ALL_LUNS)
        return switchOffAllOasLuns(path, STATE_WRITER, option);

    // writeOasSettingOrRestorePrevious() uses the previous setting only with OAS_BOTH: if the second of two changes
    // fails, it restores this setting.
    Setting previous{};
    if (option == OAS_BOTH)
        if (const RM_STATUS failed = readCurrentOasSetting(path, lun, previous))
            return failed;
    // STATE_WRITER does not write the priority, so the value 0 has no effect.
    return writeOasSettingOrRestorePrevious(path, STATE_WRITER, option, lun, {static_cast<uint8_t>(state), 0},
                                            previous);
}

// Switches OAS (optimised access storage) on or off for a LUN, and sets the priority of the LUN.
RM_STATUS RIZ_SetOASLunInfo(HBA_NAME port, HBA_NAME initiator, HBA_NAME target, int option, const RM_OAS_LUN_INFO* info)
{
    trace(TRACE_ENTRY, "RIZ_SetOASLunInfo:");
    Path path{0, initiator, target};
    if (const RM_STATUS failed = findBoardWithOasSupport(port, path.board))
        return failed;
    if (!isValidOasOption(option) || (info->lun == OAS_ALL_LUNS && info->state))
        return RM_STATUS_ERROR_INVALID_ARG;
    if (info->lun == OAS_ALL_LUNS)
        return switchOffAllOasLuns(path, STATE_AND_PRIORITY_WRITER, option);

    // Only OAS_BOTH needs the previous setting. But programs may depend on the failure of this read, so read the
    // setting for any option.
    Setting previous{};
    if (const RM_STATUS failed = readCurrentOasSetting(path, info->lun, previous)) {
        trace(TRACE_DETAIL, "RIZ_SetOASLunInfo: RIZ_GetOASLunListV2 failed: error=%d", failed);
        return failed;
    }
    return writeOasSettingOrRestorePrevious(path, STATE_AND_PRIORITY_WRITER, option, info->lun,
                                            {static_cast<uint8_t>(info->state), info->priority}, previous);
}
