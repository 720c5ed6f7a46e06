#include "rmapi/reports/subjects/Maintenance.h"

#include "RmNames.h"
#include "RmParams.h"
#include "rmapi/reports/records/HostCalls.h"

namespace report {

// ---- Driver parameters

static std::vector<RM_DriverParam> readDriverParams(const HBA_NAME& port, _HOSTINFO& host)
{
    constexpr uint32_t INITIAL_CAPACITY = 52, MAX_PARAMS = 4096;
    uint32_t count = INITIAL_CAPACITY;
    std::vector<RM_DriverParam> params(count);
    RM_STATUS status = callHost(host, RM_GetDriverParams, port, params.data(), &count);
    if (isBufferTooSmall(status) && count <= MAX_PARAMS) {
        params.assign(count, {});
        status = callHost(host, RM_GetDriverParams, port, params.data(), &count);
    }
    params.resize(status == RM_STATUS_OK ? std::min<size_t>(count, params.size()) : 0);
    return params;
}

// Adds a record with the name and the value of each driver parameter to the port.
void HBAINFO_GetDriverParams(_FCPORT& port, _HOSTINFO& host)
{
    constexpr uint32_t NO_VALUE = ~0u;  // shown as ffffffff
    reportTrace("HBAINFO_GetDriverParams(): for host " SHORTER_HOST_NAME, host.hostName.c_str());
    for (const RM_DriverParam& param : readDriverParams(port.name, host))
        port.addRecordWithLabelAndText(List::driverParameters, Value(param.name, sizeof param.name).text(),
                                       formatText(param.current == NO_VALUE ? "%4x" : "%d", param.current));
}

// ---- Flash

Text formatTextWithoutUnprintableCharacters(Value value)
{
    std::string text = value.text();
    RemoveJunkCharacters(text);
    return text;
}

// Formats the id of a program in the flash of an adapter. The id consists of two words. All their bits are set if the
// id is not available.
Text formatFlashProgramId(Value value)
{
    const auto words = value.as<std::array<uint32_t, 2>>();
    const bool areAllBitsSet = value.signedNumber() == -1;
    return areAllBitsSet ? NOT_AVAILABLE : formatText("%08X %08X", words[0], words[1]);
}

// Despite its name, this function adds the programs in the flash of the adapter to the record of the port.
void HBAINFO_GetWakeupParameters(_FCPORT& port, _HOSTINFO& host)
{
    reportTrace("HBAINFO_GetWakeupParameters(): for host " SHORTER_HOST_NAME " ", host.hostName.c_str());
    // The list contains all programs in flash, and says which of them the wake-up record names.
    const auto list = readRecord<RM_FLASHLOADLIST_PARAMS>(host, RM_DiagGetLoadListParams, port.name);
    if (!list || list->count > RM_FLASHLOADLIST_MAX)
        return;
    for (uint32_t i = 0; i < list->count; ++i) {
        Record& entry = port.add(List::flashContents);
        entry.set({FlashContentsEntry, "Id"}, std::to_string(i));
        entry.fillFrom(FlashContentsEntry, list->entries[i]);
    }
}

// ---- Names

// Version 1 of the management software could not change the names of ports.
bool supportsWwnManagement(const Record& port)
{
    return !port.get(serverVersion).starts_with("1.");
}

// Reads all names of a port, for example its factory names and its current names. Each kind consists of a WWPN and a
// WWNN.
void HBAINFO_ReadWWN(_FCPORT& port, _HOSTINFO& host)
{
    // The table sWWNN contains the fields for all names, also for the WWPNs.
    static constexpr struct {
        RM_WwnReadKind kind;
        Fields node, port;
        bool mayBeAbsent;
    } NAME_PAIRS[] = {
        {WWN_READ_VOLATILE, {sWWNN, "VolatileWWNN"}, {sWWNN, "VolatileWWPN"}, true},
        {WWN_READ_NON_VOLATILE, {sWWNN, "NonVolatileWWNN"}, {sWWNN, "NonVolatileWWPN"}, false},
        {WWN_READ_FACTORY, {sWWNN, "FactoryDefaultsWWNN"}, {sWWNN, "FactoryDefaultsWWPN"}, false},
        {WWN_READ_CURRENT, {sWWNN, "CurrentWWNN"}, {sWWNN, "CurrentWWPN"}, false},
        {WWN_READ_PENDING, {sWWNN, "PendingWWNN"}, {sWWNN, "PendingWWPN"}, true},
    };
    for (const auto& pair : NAME_PAIRS) {
        reportTrace("HBAINFO_ReadWWN(): for host %s ", host.hostName.c_str());
        HBA_NAME wwpn{}, wwnn{};
        const auto status = readRecord<RM_WWN_STATUS>(host, RM_ReadWWN, port.name, pair.kind, &wwpn, &wwnn);
        // If the current names were read with a status other than these two, they are unknown, and their fields stay
        // empty.
        if (status && pair.kind == WWN_READ_CURRENT && *status != RM_WWN_STATUS_CURRENT_VOLATILE &&
            *status != RM_WWN_STATUS_CURRENT_NON_VOLATILE)
            continue;
        // The document shows "None" for names that cannot be read, or that the port does not have.
        const bool exists = status && !(pair.mayBeAbsent && *status == RM_WWN_STATUS_NO_SUCH_NAMES);
        port.set(pair.node, exists ? formatNameAsWwn(wwnn) : "None");
        port.set(pair.port, exists ? formatNameAsWwn(wwpn) : "None");
    }
}

}  // namespace report
