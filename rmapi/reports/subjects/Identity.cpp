#include "rmapi/reports/subjects/Identity.h"

#include "RmLibrary.h"
#include "rmapi/reports/records/HostCalls.h"

namespace report {

// ---- Formats and conditions

// Formats the attribute HBATemperature. Its number contains three temperatures: the current one, and the thresholds for
// a warning and for an alarm.
Text formatTemperatureState(Value value)
{
    if (value.number() == 0)
        return NA;
    const auto [current, warning, alarm] = HBAINFO_GetTempThresholds(value.number());
    if (current < warning)
        return "Normal";
    if (current < alarm)
        return "Warning. See the product documentation.";
    // This is also the result for an adapter that has stopped, because it reports 255 for all three temperatures.
    return "Exceeded operational range - Adapter stopped. See the product documentation.";
}

Text formatTextOrNa(Value value)
{
    return value.text().empty() ? NA : value.text();
}

Text formatFabricName(Value value)
{
    // The first byte of the name is 0 or 0xFF if the port is not connected to a fabric.
    const uint8_t firstByte = value.as<uint8_t>();
    return firstByte == 0 || firstByte == 0xFF ? NA : formatWwnValue(value);
}

Text formatFc4Types(Value value)
{
    const auto types = value.as<std::array<uint8_t, 32>>();
    return formatHexPairs(types.data(), types.size(), ' ');
}

bool firstAdapterHasPorts(const Record& host)
{
    const auto* adapter = host.first<sAdapter>(List::adapters);
    // A converged adapter (isJX) always has ports, but they can also be in the lists iscsiPorts or nicPorts.
    return adapter && (adapter->isJX() || adapter->count(List::fcPorts));
}

bool isPfcThrottleShownInReport(const Record& port)
{
    // Reports do not contain this setting for Brondel adapters. This must stay so, because the texts of a report must
    // not change.
    return isFcoe(port) && !isBrondel(port);
}

// This family has a single device id, which the record contains as a text.
bool isOfFamilyE200(const Record& record)
{
    return record.get(deviceId) == "E200";
}

// ---- Adapters

std::optional<std::string> findAdapterTypeName(uint32_t adapterType)
{
    char name[64] = "";
    if (RM_GetAdapterType(adapterType, name) != RM_STATUS_OK)
        return std::nullopt;
    return name;
}

// Sets the name of the adapter to the first of these texts that exists: the model name in the product data (VPD), the
// name of the adapter's family, the attribute Model, or "Unknown".
static void setAdapterNameFromModelOrFamily(sAdapter& adapter, const AttributeValues& values)
{
    const auto family = values.findNumber32(FamilyCode);  // missing if the adapter has stopped because it is too hot
    const std::string model = adapter.get({ADAPTER, "Model"});
    const std::string name =
        (family ? findAdapterTypeName(*family) : std::nullopt).value_or(model.empty() ? "Unknown" : model);
    adapter.set(adapterName, values.findText(VpdModelName).value_or(name));
}

static void setBootVersion(Record& record, const AttributeValues& values)
{
    enum : uint32_t { BOOT_DISABLED, BOOT_ENABLED, BOOT_NOT_PRESENT };
    const auto state = values.findNumber32(BootBiosState);
    const auto version = values.findText(BootBiosVersion);
    // A converged adapter (JX) shows the version in any state, because its iSCSI functions do not report a state.
    if (version && (state == BOOT_ENABLED || isJX(record)))
        record.set(bootVersion, *version);
    else if (state == BOOT_DISABLED)
        record.set(bootVersion, "Disabled");
    else if (state == BOOT_NOT_PRESENT)
        record.set(bootVersion, "Not present");
}

// Sets the EFI version to NA if the adapter has this attribute, but with an empty text.
static void replaceEmptyEfiVersion(Record& record, const AttributeValues& values)
{
    if (values.findText(FCEFIBIOSVersion) == "")
        record.set(fcEfiBios, NA);
}

// Reads the attributes of an adapter through one of its ports or functions.
RM_STATUS HBAINFO_GetHBAAttributes(const HBA_NAME& port, sAdapter& adapter, _HOSTINFO& host)
{
    constexpr Fields PROGRAM_NAMES = {FIRMWARE, "SLI-1Name", "ULPFwVersion"};  // from the first to the last field
    reportTrace("HBAINFO_GetHBAAttributes(): for host " SHORTER_HOST_NAME " ", host.hostName.c_str());
    const AttributeReply block(host, RM_GetHBAAttributes, port);
    if (!block.hasAdapterAttributes())
        return block.status();
    adapter.fillFromAttributes(ADAPTER, block);
    adapter.fillFromAttributes(PROGRAM_NAMES, block);
    setAdapterNameFromModelOrFamily(adapter, block.values());
    setBootVersion(adapter, block.values());
    // For a Quostin adapter, `block` describes the firmware of its NIC functions. HBAINFO_GetFCHBAAttributes() reads
    // the firmware of its Fibre Channel ports.
    if (!adapter.quostinAdapter) {
        adapter.fillFromAttributes({FIRMWARE, "CurrentVersion", "OperationalName"}, block);
    } else if (adapter.count(List::nicPorts)) {
        adapter.fillFromAttributes(NIC_FIRMWARE, block);
        adapter.set({NIC_FIRMWARE, "BootBiosVersion"}, adapter.get(bootVersion));
    }
    replaceEmptyEfiVersion(adapter, block.values());
    return RM_STATUS_OK;
}

// Reads the attributes of a Quostin adapter that belong to its Fibre Channel ports.
RM_STATUS HBAINFO_GetFCHBAAttributes(const HBA_NAME& port, sAdapter& adapter, _HOSTINFO& host)
{
    constexpr Fields DRIVER = {ADAPTER, "DriverName", "DriverVersion"};
    // HBAINFO_GetHBAAttributes() has set these fields from a NIC function, which has a different driver and different
    // boot code. These texts must not remain if the call below fails.
    adapter.set(DRIVER, "");
    adapter.set(bootVersion, "");
    const AttributeReply block(host, RM_GetHBAAttributes, port);
    if (!block.hasAdapterAttributes())
        return block.status();
    adapter.fillFromAttributes({FIRMWARE, "CurrentVersion", "KernelVersion"}, block);
    adapter.fillFromAttributes(DRIVER, block);
    setBootVersion(adapter, block.values());
    return RM_STATUS_OK;
}

RM_STATUS GetAdditionalHBAAttributes(sAdapter& adapter, _HOSTINFO& host)
{
    reportTrace("GetAdditionalHBAAttributes():");
    const Port* fcPort = adapter.first<Port>(List::fcPorts);
    const Port* function = adapter.first<Port>(adapter.iscsiAdapter ? List::iscsiPorts : List::nicPorts);
    if (!fcPort && !function)
        return RM_STATUS_ERROR_INVALID_ARG;
    // The Fibre Channel ports and the NIC functions of a Quostin adapter have different drivers and boot code, so a
    // second call is necessary.
    const RM_STATUS status = HBAINFO_GetHBAAttributes((function ? function : fcPort)->name, adapter, host);
    return adapter.quostinAdapter && fcPort ? HBAINFO_GetFCHBAAttributes(fcPort->name, adapter, host) : status;
}

void readFirmwareOfPort(_FCPORT& port, _HOSTINFO& host)
{
    constexpr Fields BOOT_CODE = {ADAPTER, "FCoEUniversalVersion", "FCoEFCODEVersion"};
    const AttributeReply block(host, RM_GetHBAAttributes, port.name);
    if (!block.hasAdapterAttributes() || block.values().text(OperationalName).empty())
        return;
    // Without these texts, the report would show the version of another port for each attribute that is missing here.
    for (const Fields& fields : {Fields(FIRMWARE), BOOT_CODE, bootVersion})
        port.set(fields, "");
    port.fillFromAttributes(FIRMWARE, block);
    port.fillFromAttributes(BOOT_CODE, block);
    replaceEmptyEfiVersion(port, block.values());
    setBootVersion(port, block.values());
}

// ---- Hosts and ports

// Reads the attributes of the host through one of its ports, unless another port has already read them.
void HBAINFO_GetServerAttributes(const HBA_NAME& port, _HOSTINFO& host)
{
    if (host.serverAttributesRead)
        return;
    reportTrace("HBAINFO_GetServerAttributes(): for host " SHORTER_HOST_NAME, host.hostName.c_str());
    if (const AttributeReply block{host, RM_GetServerAttributes, port}) {
        host.fillFromAttributes(HOST, block);
        host.serverAttributesRead = true;
    }
}

// Reads the attributes of a Fibre Channel or FCoE port, and sets its fields.
void HBAINFO_GetPortAttributes(_FCPORT& port, _HOSTINFO& host)
{
    reportTrace("HBAINFO_GetPortAttributes(): for host " SHORTER_HOST_NAME " ", host.hostName.c_str());
    if (const AttributeReply block{host, RM_GetPortAttributes, port.name}) {
        // portWwn is a single field. FC_PORT is a list of fields, which does not contain portWwn.
        port.fillFromAttributes(portWwn, block);
        port.fillFromAttributes(FC_PORT, block);
    }
}

// The attribute PortWWN of an iSCSI or NIC function contains its MAC address.
void setMacAddressFromAttributes(Port& function, const AttributeValues& portAttributes)
{
    if (const auto address = portAttributes.findWwn(PortWWN))
        function.set(macAddress, formatNameAsMac(*address));
}

}  // namespace report
