// Builds the attribute block of an adapter. The values can differ between the ports and functions of an adapter.
#include "rmapi/adapters/boards/AdapterNames.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/commands/SliConfig.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/attributes/AttributeSources.h"
#include "rmapi/cna/model/CnaMgmt.h"
#include "rmapi/diag/Diagnostics.h"
#include "rmapi/firmware/Download.h"

// An internal type for FCoE functions whose firmware reports the state of the boot BIOS. The attribute FunctionType
// never has this value.
static constexpr uint32_t FUNCTION_TYPE_DIREZOV_FCOE = 5;

// In the public headers, these attributes have only a number, and no names that say what they contain.
enum : uint16_t {
    FUNCTION_INSTANCE = CnaHbaAttr558,   // the number of the function among the functions of the same kind
    PHYSICAL_PORT_NAME = CnaHbaAttr559,  // a number, in spite of its name
    PHYSICAL_PORT_NUMBER = CnaHbaAttr595,
    PXE_BIOS_VERSION = CnaHbaAttr596,
    CONTROLLER_NAME = NicHbaAttr567,
    CONTROLLER_TYPE = NicHbaAttr568,
    CONTROLLER_PROTOCOLS = NicHbaAttr569,
    MAX_CONTROLLERS = NicHbaAttr570,
    AVAILABLE_NETWORK_BOOT_TYPES = NicHbaAttr592,
    SELECTED_NETWORK_BOOT_TYPE = NicHbaAttr593,
};

// ---- Attributes of several kinds of ports

// Appends the attributes that FCoE, iSCSI and NIC functions have in common.
static void appendConvergedFunctionAttributes(AttributeWriter& block, const HBA_NAME& function)
{
    appendAvailableAttributes(
        block, function, CONVERGED_DATA,
        {IPLFilename, NCSIVersion, FCoEUniversalVersion, FCoEx86BIOSVersion, FCoEEFIVersion, FCoEFCODEVersion,
         UEFIBIOSVersion, UEFINICVersion, UEFIFCODEVersion, UEFIiSCSIVersion, OemIndicator, PXE_BIOS_VERSION,
         VNTagState, PCIExpressLinkSpeed, PCIExpressBusWidth, HBATemperature, AdapterIdString});
}

static void appendDiagnosticsVersion(AttributeWriter& block, const HBA_NAME& port)
{
    uint32_t version = 0;
    if (_IntDiagAvailable(port, &version) == RM_STATUS_OK)
        block.addNumber32(DiagVersion, version);
}

static void appendAttributeLevel(AttributeWriter& block)
{
    // A Java program for administrators, which is not part of this project, reads bits 0 and 1 of this attribute. Their
    // meaning is not known, but they are set for all adapters.
    constexpr uint32_t BOTH_BITS = 0x3;
    block.addNumber32(AttributeLevel, BOTH_BITS);
}

// ---- iSCSI and NIC functions

// Keep the order of the attributes, because it is a part of the block's format. Tags in capitals are defined at the top
// of this file.
static void appendFunctionAttributes(AttributeWriter& block, const HBA_NAME& function, PortKind kind)
{
    const bool isNic = kind == PortKind::Nic;
    appendHostName(block, HostName);
    appendAvailableAttributes(
        block, function, CONVERGED_DATA,
        {Manufacturer, SerialNumber, Model, ModelDescription, OperationalName, FirmwareVersion, FirmwareVersionOnFlash,
         BootCodeVersion, BootBiosVersion, DriverName, DriverVersion, HardwareVersion});
    if (isNic)
        appendAvailableAttributes(block, function, CONVERGED_DATA,
                                  {AVAILABLE_NETWORK_BOOT_TYPES, SELECTED_NETWORK_BOOT_TYPE, BootBiosState});
    appendConvergedFunctionAttributes(block, function);
    appendAvailableAttributes(block, function, CONVERGED_DATA, {VendorId, NumberOfPorts, DeviceId});
    appendDiagnosticsVersion(block, function);
    appendMacAddress(block, function);
    appendAvailableAttributes(
        block, function, CONVERGED_DATA,
        {FamilyCode, FunctionType, FUNCTION_INSTANCE, PciBusNumber, PciFunctionNumber, PHYSICAL_PORT_NAME,
         PHYSICAL_PORT_NUMBER, SubsystemDeviceId, SubsystemVendorId, RevisionId, FirmwareStatus});
    appendAttributeLevel(block);
    if (isNic)
        appendAvailableAttributes(block, function, CONVERGED_DATA,
                                  {CONTROLLER_NAME, CONTROLLER_TYPE, CONTROLLER_PROTOCOLS, MAX_CONTROLLERS});
    appendExtendedAttributeSupport(block, function);
}

// ---- Firmware of Fibre Channel ports and FCoE functions

// Appends the firmware versions of an SLI-3 adapter. Returns false if the versions cannot be read. Then the block must
// end here, so the caller appends no further attributes.
static bool appendSli3FirmwareVersions(AttributeWriter& block, const HBA_NAME& port, const FcPort& fc)
{
    using Firmware = AddlHbaAttributes;
    static constexpr RecordField<Firmware> FIRMWARE[] = {
        {OperationalName, appendMemberAsAttribute<&Firmware::smFirmwareText>, &Firmware::hasRevisions},
        {Sli1FwName, appendMemberAsAttribute<&Firmware::sli1Revision>, &Firmware::hasRevisions},
        {Sli2FwName, appendMemberAsAttribute<&Firmware::sli2Revision>, &Firmware::hasRevisions},
        {Sli3FwName, appendMemberAsAttribute<&Firmware::sli3Revision>, &Firmware::hasRevisions},
        {IeeeAddress, appendMemberAsAttribute<&Firmware::ieeeAddress>, &Firmware::hasIeeeAddress},
        {BootBiosState, appendMemberAsAttribute<&Firmware::bootBiosState>, &Firmware::hasBootBios},
        {BootBiosVersion, appendMemberAsAttribute<&Firmware::bootBiosVersion>, &Firmware::hasBootBios},
        {OpFwRevision, appendMemberAsAttribute<&Firmware::opFirmwareRevision>, &Firmware::hasRevisions},
        {KernelVersion, appendMemberAsAttribute<&Firmware::kernelRevision>, &Firmware::hasRevisions},
    };
    appendValue(block, FirmwareVersion, fc.adapter.FirmwareVersion);
    Firmware firmware;
    // The handle is already closed, but getAddlHbaAttributes() only writes it to the trace.
    if (!block.ok() || getAddlHbaAttributes(&port, fc.closedHandle, &firmware, nullptr) != RM_STATUS_OK)
        return false;
    appendFieldsAsAttributes(block, firmware, FIRMWARE);
    return true;
}

// Appends the versions of the boot images, which are the programs on the adapter that let the host boot from it. Also
// appends whether booting is enabled (BootBiosState), and the IPL file name.
static void appendBootVersionsAndState(AttributeWriter& block, const HBA_NAME& port, const FcPort& fc)
{
    static constexpr RecordField<ControllerBootAttributes> VERSIONS[] = {
        {BootBiosVersion, appendMemberAsAttribute<&ControllerBootAttributes::universalVersion>},
        {FCUniversalBIOSVersion, appendMemberAsAttribute<&ControllerBootAttributes::universalVersion>},
        {FCx86BIOSVersion, appendMemberAsAttribute<&ControllerBootAttributes::x86BiosVersion>},
        {FCEFIBIOSVersion, appendMemberAsAttribute<&ControllerBootAttributes::efiVersion>},
        {FCFCODEVersion, appendMemberAsAttribute<&ControllerBootAttributes::fcodeVersion>},
    };
    ControllerBootAttributes boot;
    uint8_t state = 0;
    // The handle is already closed, but getBootAttributesSLI4() only writes it to the trace.
    if (!block.ok() || getBootAttributesSLI4(&port, fc.closedHandle, &boot, &state) != RM_STATUS_OK)
        return;
    appendFieldsAsAttributes(block, boot, VERSIONS);
    block.addNumber32(BootBiosState, state);
    appendValue(block, IPLFilename, boot.iplFileName);
}

static void appendBootState(AttributeWriter& block, const HBA_NAME& port, const FcPort& fc)
{
    constexpr ControllerBootAttributes* NO_VERSIONS = nullptr;  // read only the state
    uint8_t state = 0;
    // The handle is already closed, but getBootAttributesSLI4() only writes it to the trace.
    if (block.ok() && getBootAttributesSLI4(&port, fc.closedHandle, NO_VERSIONS, &state) == RM_STATUS_OK)
        block.addNumber32(BootBiosState, state);
}

// Appends whether the adapter only runs secure firmware. Adapters of the latest generation also have two bits for this
// in their PCI configuration space, and the value is 1 if one of them is set. Otherwise the value is `reportedState`,
// which the firmware has reported. If the bits cannot be read, appends nothing.
static void appendSecureFirmwareState(AttributeWriter& block, const HBA_NAME& port, uint32_t type,
                                      int32_t reportedState)
{
    constexpr int UNUSED = 0, STATUS_REGISTER = 0x5C;
    constexpr uint32_t SECURED_BITS = 0x9, ENABLED = 1;
    uint32_t value = 0;
    if (type == FUNCTION_TYPE_FC_ZEVUDE && block.ok() &&
        CRM_GetPCIConfigInfo(port, &value, UNUSED, STATUS_REGISTER, sizeof value) != RM_STATUS_OK)
        return;
    block.addNumber32(SecureFwState, value & SECURED_BITS ? ENABLED : uint32_t(reportedState));
}

// Appends whether the adapter needs a reset: for new firmware, for other changes, or not at all.
static void appendResetNeeded(AttributeWriter& block, const HBA_NAME& port)
{
    enum : uint32_t { RESET_FOR_FIRMWARE = 1, RESET_FOR_OTHER_CHANGES = 2, NONE = 0xFFFFFFFF };
    uint8_t record[4] = {};  // ObjectStore.h describes these bytes
    if (!block.ok() || CRM_GetResetNeededStatus_V1(port, record) != RM_STATUS_OK)
        return;
    const bool needsResetForFirmware = record[0] != 0, hasOtherChanges = record[1] & 1;
    const uint32_t stateForOtherChanges = hasOtherChanges ? RESET_FOR_OTHER_CHANGES : NONE;
    block.addNumber32(ResetNeededState, needsResetForFirmware ? RESET_FOR_FIRMWARE : stateForOtherChanges);
}

// The firmware of the two processors of an SLI-4 adapter, "SP" and "ULP".
using Sli4Firmware = AddlHbaAttributesSLI4;
static constexpr RecordField<Sli4Firmware> PROCESSOR_FIRMWARE[] = {
    {SpFwVersion, appendMemberAsAttribute<&Sli4Firmware::spRevisionText>, &Sli4Firmware::hasRevisions},
    {SpFwName, appendMemberAsAttribute<&Sli4Firmware::spName>, &Sli4Firmware::hasRevisions},
    {UlpFwVersion, appendMemberAsAttribute<&Sli4Firmware::ulpRevisionText>, &Sli4Firmware::hasRevisions},
    {UlpFwName, appendMemberAsAttribute<&Sli4Firmware::ulpName>, &Sli4Firmware::hasRevisions},
};
static constexpr RecordField<Sli4Firmware> ADDRESS_AND_VERSIONS[] = {
    {IeeeAddress, appendMemberAsAttribute<&Sli4Firmware::ieeeAddress>},
    {FirmwareVersion, appendMemberAsAttribute<&Sli4Firmware::activeFwVersion>, &Sli4Firmware::hasFirmwareVersions},
    {OperationalName, appendMemberAsAttribute<&Sli4Firmware::activeFwVersion>, &Sli4Firmware::hasFirmwareVersions},
    {FirmwareVersionOnFlash, appendMemberAsAttribute<&Sli4Firmware::flashFwVersion>,
     &Sli4Firmware::hasFirmwareVersions},
};

static void appendSli4FirmwareVersions(AttributeWriter& block, const HBA_NAME& port, const FcPort& fc, uint32_t type)
{
    constexpr uint32_t ENABLED = 1;
    constexpr void* UNUSED = nullptr;
    const bool isFc = isSli4FcType(type);
    Sli4Firmware firmware;
    // The handle is already closed, but getAddlHbaAttributesSLI4() only writes it to the trace.
    if (!block.ok() || getAddlHbaAttributesSLI4(&port, fc.closedHandle, &firmware, UNUSED, int(type)) != RM_STATUS_OK)
        return;

    appendFieldsAsAttributes(block, firmware, PROCESSOR_FIRMWARE);
    if (isFc) {
        appendFieldsAsAttributes(block, firmware, ADDRESS_AND_VERSIONS);
        appendBootVersionsAndState(block, port, fc);
    } else if (type == FUNCTION_TYPE_DIREZOV_FCOE) {
        appendBootState(block, port, fc);
    } else {
        // This is an FCoE function of an adapter that does not report whether its boot BIOS is enabled. So assume that
        // it is enabled.
        block.addNumber32(BootBiosState, ENABLED);
    }
    appendSecureFirmwareState(block, port, type, firmware.secureFwState);
    if (isFc)
        appendResetNeeded(block, port);
}

// ---- Fibre Channel ports and FCoE functions

// Appends and returns the type of the port. For an FCoE function of a Direzov adapter, returns
// FUNCTION_TYPE_DIREZOV_FCOE, because its other attributes differ. An unknown type gets the attributes of an SLI-3
// adapter.
static uint32_t appendAndReturnFunctionType(AttributeWriter& block, const HBA_NAME& port)
{
    uint32_t type = 0;
    if (readPortFunctionType(port, type) != RM_STATUS_OK)
        return FUNCTION_TYPE_FC;
    block.addNumber32(FunctionType, type);
    return type == FUNCTION_TYPE_FCOE && hasFeature(port, FEATURE_DIREZOV_CNA) ? FUNCTION_TYPE_DIREZOV_FCOE : type;
}

static void appendPciIds(AttributeWriter& block, const PciIds& ids)
{
    block.addNumber32(SubsystemDeviceId, ids.subsystem);
    block.addNumber32(SubsystemVendorId, ids.subsystemVendor);
    block.addNumber32(VendorId, ids.vendor);
    block.addNumber32(DeviceId, ids.device);
}

// Appends the attributes that identify an FCoE function.
static void appendFcoeModelAndVersions(AttributeWriter& block, const HBA_NAME& port)
{
    appendAvailableAttributes(block, port, CONVERGED_DATA,
                              {SerialNumber, Model, ModelDescription, OperationalName, FirmwareVersion,
                               FirmwareVersionOnFlash, BootCodeVersion, BootBiosVersion, IeeeAddress, FirmwareStatus,
                               PHYSICAL_PORT_NAME, PHYSICAL_PORT_NUMBER, HardwareVersion});
    appendConvergedFunctionAttributes(block, port);
}

// Appends the serial number, the model and the versions of a Fibre Channel adapter. If another adapter has the same
// serial number, also appends AdapterIdString, which distinguishes the two adapters.
static RM_STATUS appendFcModelAndVersions(AttributeWriter& block, const HBA_NAME& port, const FcPort& fc)
{
    if (const RM_STATUS failed = appendSerialNumberAndModel(block, port, fc))
        return failed;
    appendValue(block, HardwareVersion, fc.adapter.HardwareVersion);
    appendValue(block, BootCodeVersion, fc.adapter.OptionROMVersion);
    appendAvailableAttributes(block, port, INVENTORY, {AdapterIdString});
    return RM_STATUS_OK;
}

// Appends the second part of the block that buildHbaAttributes() builds. The last attributes are missing in two cases:
// - If the adapter is too hot, returns RM_STATUS_ERROR_HBA_OVERHEAT.
// - If the firmware versions of an SLI-3 adapter cannot be read, returns RM_STATUS_OK, because missing values are not a
//   failure.
static RM_STATUS appendFirmwareVersionsAndAdapterState(AttributeWriter& block, const HBA_NAME& port, PortKind kind,
                                                       const FcPort& fc)
{
    const uint32_t type = appendAndReturnFunctionType(block, port);
    const bool isSli3 = type == FUNCTION_TYPE_FC;  // all other types are ports of SLI-4 adapters
    appendAvailableAttributes(block, port, INVENTORY, {OemIndicator});
    block.addNumber32(NumberOfPorts, fc.adapter.NumberOfPorts);
    appendValue(block, FabricName, fc.port.FabricName);
    if (fc.isOverheated) {
        block.addNumber32(HBATemperature, TEMPERATURE_CRITICAL);
        return RM_STATUS_ERROR_HBA_OVERHEAT;
    }
    if (fc.hasIds)
        appendPciIds(block, fc.ids);

    appendAvailableAttributes(block, port, INVENTORY, {SliMode});
    if (!isSli3)
        appendSli4FirmwareVersions(block, port, fc, type);
    else if (!appendSli3FirmwareVersions(block, port, fc))
        return RM_STATUS_OK;
    appendAvailableAttributes(block, port, INVENTORY, {VpdModelName, VpdV3Text, VpdPortNumber});
    appendDiagnosticsVersion(block, port);
    block.addNumber32(FamilyCode, getAdapterFamilyCode(fc, kind));
    appendAvailableAttributes(block, port, INVENTORY, {DriverFeatureList, PciFunctionNumber, PciBusNumber, RevisionId});
    block.addNumber32(HBATemperature, fc.temperature);
    appendAttributeLevel(block);
    block.addNumber32(TargetMode, getTargetMode(fc));
    appendExtendedAttributeSupport(block, port);
    return RM_STATUS_OK;
}

RM_STATUS buildHbaAttributes(const HBA_NAME* port, void* entries, uint32_t* count, uint16_t* used, uint16_t size)
{
    static constexpr RecordField<HBA_ADAPTERATTRIBUTES> MAKER_AND_DRIVER[] = {
        {NodeWWN, appendMemberAsAttribute<&HBA_ADAPTERATTRIBUTES::NodeWWN>},
        {Manufacturer, appendMemberAsAttribute<&HBA_ADAPTERATTRIBUTES::Manufacturer>},
        {NodeSymbolicName, appendMemberAsAttribute<&HBA_ADAPTERATTRIBUTES::NodeSymbolicName>},
        {DriverVersion, appendMemberAsAttribute<&HBA_ADAPTERATTRIBUTES::DriverVersion>},
        {DriverName, appendMemberAsAttribute<&HBA_ADAPTERATTRIBUTES::DriverName>},
    };
    // This call also refreshes the data of a converged adapter. It finds a kind even if it fails, so ignore the status.
    PortKind kind;
    readPortKindAndRefreshAttributes(*port, CNA_GROUP_ALL, kind);
    if (isNicOrIscsi(kind)) {
        CallerBlockWriter block(entries, count, used, size);
        appendFunctionAttributes(block, *port, kind);
        return block.finalStatus();
    }

    constexpr bool WITHOUT_PORT_STATE = false;
    FcPort fc;
    if (const RM_STATUS failed = readFcPort(*port, __func__, WITHOUT_PORT_STATE, fc))
        return failed;
    CallerBlockWriter block(entries, count, used, size);
    appendHostName(block, HostName);
    appendFieldsAsAttributes(block, fc.adapter, MAKER_AND_DRIVER);
    if (kind == PortKind::Fcoe)
        appendFcoeModelAndVersions(block, *port);
    else if (const RM_STATUS failed = appendFcModelAndVersions(block, *port, fc))
        return block.finalStatus(failed);
    const RM_STATUS status = appendFirmwareVersionsAndAdapterState(block, *port, kind, fc);
    return block.finalStatus(status);
}
