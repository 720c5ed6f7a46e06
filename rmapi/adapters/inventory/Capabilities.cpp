#include "rmapi/adapters/inventory/Capabilities.h"

#include <cstdio>
#include <string>

#include "rmapi/adapters/inventory/Inventory.h"
#include "rmapi/cna/model/CnaAdapter.h"
#include "rmapi/cna/model/CnaMgmt.h"

// ---- Capabilities, and the state of the inventory

RM_STATUS _IntGetHBAFeature(HBA_NAME port, uint32_t tag, uint32_t* value)
{
    return getInventory().GetHbaFeature(port, tag, value);
}

// Reads the values of all capabilities whose tag is less than length.
RM_STATUS _IntGetHBAFeatureList(HBA_NAME port, uint32_t length, uint8_t* values)
{
    return getInventory().GetHbaFeatureList(port, length, values);
}

bool hasFeature(const HBA_NAME& port, uint32_t tag)
{
    uint32_t value = 0;
    return _IntGetHBAFeature(port, tag, &value) == RM_STATUS_OK && value == 1;
}

bool lacksFeature(const HBA_NAME& port, uint32_t tag)
{
    uint32_t value = 1;
    return _IntGetHBAFeature(port, tag, &value) == RM_STATUS_OK && value == 0;
}

RM_STATUS checkIfFeatureIsSupported(const HBA_NAME& port, uint32_t tag, bool& isSupported)
{
    uint32_t value = 0;
    const RM_STATUS status = _IntGetHBAFeature(port, tag, &value);
    isSupported = status == RM_STATUS_OK && value == 1;
    return status;
}

RM_STATUS RizInitCNAMgmt(uint8_t recreate)
{
    return RM_STATUS(getInventory().InitCNAMgmt(recreate));
}

// In spite of its name, this function deletes the whole inventory, and not only the list of converged adapters.
RM_STATUS RizClearCNAMgmt()
{
    return RM_STATUS(getInventory().ClearFeatureList());
}

int RizIsSli4(int board)
{
    return getInventory().IsSLI4(unsigned(board));
}

int RizIsRunningInVM()
{
    return getInventory().IsRunningInVM();
}

RM_STATUS RizUpdateDriverType(int board, uint32_t type)
{
    return RM_STATUS(getInventory().UpdateDriverType(board, uint8_t(type)));
}

// ---- Attributes of a port

static uint32_t getFunctionType(const HbaPort& port)
{
    if (port.m_FcoeMapped)  // the list of converged adapters contains the port
        return FUNCTION_TYPE_FCOE;
    switch (port.m_PortType) {
        case PORT_TYPE_BANDCORE_FCOE:
        case PORT_TYPE_DIREZOV_FCOE:
            return FUNCTION_TYPE_FCOE;
        case PORT_TYPE_DIREZOV_FC:
            return FUNCTION_TYPE_FC_SLI4;
        case PORT_TYPE_ZEVUDE:
            return FUNCTION_TYPE_FC_ZEVUDE;
        default:
            return FUNCTION_TYPE_FC;
    }
}

RM_STATUS GetFCAttrInt32(const HbaPort* port, uint32_t tag, uint32_t* value)
{
    if (!port || !value)
        return RM_STATUS_ERROR_INVALID_ARG;
    switch (tag) {
        case DeviceId:
            *value = port->m_DevId;
            return RM_STATUS_OK;
        case SliMode:
            *value = port->SliMode();
            return RM_STATUS_OK;
        case PciBusNumber:
            *value = port->m_PciBus;
            return RM_STATUS_OK;
        case FunctionType:
        case CNAType:
            // Without the driver's record of the port, the type is always FUNCTION_TYPE_FC.
            *value = port->GetOrReadDriverInfo() ? getFunctionType(*port) : uint32_t{FUNCTION_TYPE_FC};
            return RM_STATUS_OK;
        case PciFunctionNumber:
            *value = port->m_PciFunc;
            return RM_STATUS_OK;
        case RevisionId: {
            const ReadResult<PciIds> ids = port->GetOrReadPciIds();
            if (ids)
                *value = ids->revision;
            return ids.status;
        }
        case OemIndicator: {
            // Only SLI-4 FC adapters have an OEM indicator. For all other ports, the value is 0.
            static constexpr int32_t NOT_SET = 0;
            const HbaAdapter* adapter = port->m_pAdapter;
            const bool hasIndicator = adapter && (adapter->m_bHasDirezovFC || adapter->m_bHasZevude);
            const ReadResult<int32_t> flag =
                hasIndicator ? adapter->GetOrReadOemIndicator() : ReadResult<int32_t>{&NOT_SET};
            if (flag)
                *value = uint32_t(*flag);
            return flag.status;
        }
        default:
            return RM_STATUS_ERROR_NOT_SUPPORTED;
    }
}

RM_STATUS GetFCAttrInt64(const HbaPort* port, uint32_t tag, uint64_t* value)
{
    if (!port || !value)
        return RM_STATUS_ERROR_INVALID_ARG;
    if (tag != DriverFeatureList || !port->GetOrReadDriverInfo())
        return RM_STATUS_ERROR_NOT_SUPPORTED;
    *value = port->m_drvFeatureList;
    return RM_STATUS_OK;
}

namespace {
// The buffer in which the caller receives a text.
struct TextBuffer {
    char* text;
    uint32_t size;
};
}  // namespace

// Cuts the text if it is too long for the buffer. Always returns RM_STATUS_OK.
static RM_STATUS copyText(const TextBuffer& out, const std::string& value)
{
    snprintf(out.text, out.size, "%s", value.c_str());
    return RM_STATUS_OK;
}

static RM_STATUS copyVpdText(const TextBuffer& out, const HbaPort& port, std::string PortVpd::*text)
{
    const ReadResult<PortVpd> vpd = port.GetOrReadVpd();
    if (!vpd)
        return vpd.status;
    const std::string& value = (*vpd).*text;
    return value.empty() ? RM_STATUS_ERROR : copyText(out, value);
}

static RM_STATUS copyPortNumber(const TextBuffer& out, const HbaPort& port)
{
    int32_t number = -1;
    const RM_STATUS failed = port.ReadDisplayedPortNumber(number);
    const bool hasNumber = !failed && number != -1;
    copyText(out, hasNumber ? std::to_string(number) : "");
    if (failed)
        return failed;
    return hasNumber ? RM_STATUS_OK : RM_STATUS_ERROR;
}

// Copies the names of all ports of an adapter, for example "AB". Users need them to distinguish adapters with the same
// serial number.
static RM_STATUS copyPortLettersOrNumbers(const TextBuffer& out, const HbaAdapter* adapter)
{
    if (!adapter || !adapter->m_pAsicContainer)  // the adapter is not on a card with several ASICs
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    std::string names;
    for (const HbaPort* port : adapter->m_Ports) {
        int32_t name = -1;
        if (const RM_STATUS failed = port->ReadPortLetterOrNumber(name))
            return failed;
        const bool isLetter = name >= 'A';  // otherwise the name is a number
        names += isLetter ? std::string(1, char(name)) : std::to_string(name);
    }
    return copyText(out, names);
}

RM_STATUS GetFCAttrString(const HbaPort* port, uint32_t tag, char* text, uint32_t size)
{
    if (!port || !text)
        return RM_STATUS_ERROR_INVALID_ARG;
    const TextBuffer out{text, size};
    const HbaAdapter* adapter = port->m_pAdapter;
    switch (tag) {
        case SerialNumber:
            return copyText(out, adapter ? adapter->m_SerialNumber : port->m_SerialNumber);
        case VpdModelName:
            return copyVpdText(out, *port, &PortVpd::model);
        case VpdV3Text:  // not available for the FCoE ports of Bandcore adapters
            return port->m_PortType == PORT_TYPE_BANDCORE_FCOE ? RM_STATUS_ERROR
                                                               : copyVpdText(out, *port, &PortVpd::v3Text);
        case VpdPortNumber:
            return copyPortNumber(out, *port);
        case AdapterIdString:  // the names of the ports distinguish adapters with the same serial number
            return copyPortLettersOrNumbers(out, adapter);
        default:
            return RM_STATUS_ERROR_NOT_SUPPORTED;
    }
}

// Finds a port by its name or its board number, and calls one of the functions GetFCAttr...() above for this port. For
// a text, the last argument is the size of the buffer.
template <typename Id, typename Value, typename... Size>
static RM_STATUS readAttribute(Id id, RM_STATUS (*read)(const HbaPort*, uint32_t, Value*, Size...), uint32_t tag,
                               Value* value, Size... size)
{
    if (!value)
        return RM_STATUS_ERROR_INVALID_ARG;
    const HbaPort* port = getInventory().GetHbaPortObject(id);
    return port ? read(port, tag, value, size...) : RM_STATUS_ERROR_NOT_DOVOVE_PORT;
}

RM_STATUS RizGetFCAttrInt32ByWwn(HBA_NAME port, uint32_t tag, uint32_t* value)
{
    return readAttribute(port, GetFCAttrInt32, tag, value);
}

RM_STATUS RizGetFCAttrInt32ByBoardNum(int board, uint32_t tag, uint32_t* value)
{
    return readAttribute(unsigned(board), GetFCAttrInt32, tag, value);
}

RM_STATUS RizGetFCAttrInt64ByWwn(HBA_NAME port, uint32_t tag, uint64_t* value)
{
    return readAttribute(port, GetFCAttrInt64, tag, value);
}

RM_STATUS RizGetFCAttrInt64ByBoardNum(int board, uint32_t tag, uint64_t* value)
{
    return readAttribute(unsigned(board), GetFCAttrInt64, tag, value);
}

RM_STATUS RizGetFCAttrStringByWwn(HBA_NAME port, uint32_t tag, char* text, uint32_t size)
{
    return readAttribute(port, GetFCAttrString, tag, text, size);
}

RM_STATUS RizGetFCAttrStringByBoardNum(int board, uint32_t tag, char* text, uint32_t size)
{
    return readAttribute(unsigned(board), GetFCAttrString, tag, text, size);
}

RM_STATUS readPortFunctionType(const HBA_NAME& port, uint32_t& type)
{
    const HbaPort* found = getInventory().GetHbaPortObject(port);
    if (!found)
        return RM_STATUS_ERROR_NOT_DOVOVE_PORT;
    type = getFunctionType(*found);
    return RM_STATUS_OK;
}

int RizGetPortNumber(int board)
{
    return getInventory().GetPortNumber(unsigned(board));
}

RM_STATUS readPhysicalPortNumber(int board, uint32_t& number)
{
    const HbaPort* port = getInventory().GetHbaPortObject(unsigned(board));
    if (!port)
        return RM_STATUS_ERROR_NOT_DOVOVE_PORT;
    const ReadResult<int32_t> result = port->GetOrReadPhysicalPortNumber();
    number = result && *result > 0 ? uint32_t(*result) : 0;  // the result is -1 if the port has no number
    return result.status;
}

// Returns 1 if the list of converged adapters contains the port as an FCoE function.
int RizIsFCoEMapped(int board)
{
    const HbaPort* port = getInventory().GetHbaPortObject(unsigned(board));
    return port && port->m_FcoeMapped;
}

RM_STATUS RizGetVpdSerialNumber(HBA_NAME port, char* text, uint32_t size)
{
    if (!text)
        return RM_STATUS_ERROR_INVALID_ARG;
    if (const HbaPort* found = getInventory().GetHbaPortObject(port))
        return copyVpdText({text, size}, *found, &PortVpd::serialNumber);
    CRizCNAMgmt* cnaMgmt = getInventory().GetCNAMgmt();
    return cnaMgmt ? cnaMgmt->GetSerialNumber(port, text, size) : RM_STATUS_ERROR_NOT_DOVOVE_PORT;
}

RM_STATUS RizGetPciIds(int board, uint16_t* device, uint16_t* vendor, uint16_t* subsystem, uint16_t* subsystemVendor,
                       uint8_t* revision, uint8_t* singleFunction)
{
    const auto copyIds = [&](const PciIds& ids) -> RM_STATUS {
        *device = ids.device;
        *vendor = ids.vendor;
        *subsystem = ids.subsystem;
        *subsystemVendor = ids.subsystemVendor;
        *revision = ids.revision;
        *singleFunction = ids.singleFunction;
        return RM_STATUS_OK;
    };
    if (const HbaPort* port = getInventory().GetHbaPortObject(unsigned(board))) {
        const ReadResult<PciIds> ids = port->GetOrReadPciIds();
        return ids ? copyIds(*ids) : ids.status;
    }
    // A board that is not an FC or FCoE port of the inventory can be an NIC or iSCSI function of a converged adapter.
    CRizCNAMgmt* cnaMgmt = getInventory().GetCNAMgmt();
    const CnaFunction* function = cnaMgmt ? cnaMgmt->GetCnaFunction(unsigned(board)) : nullptr;
    if (!function)
        return RM_STATUS_ERROR;
    const auto lock = lockFields(function->m_pAdapter);
    return copyIds({
        .device = function->m_DevId,
        .vendor = function->m_VendorId,
        .subsystem = function->m_SubDeviceId,
        .subsystemVendor = function->m_SubVendorId,
        .revision = function->m_RevisionId,
        .singleFunction = 0,
    });
}

RM_STATUS RizGetFunction0(HBA_NAME port, HBA_NAME* function0)
{
    if (const CnaAdapter* adapter = findConvergedAdapter(port)) {
        if (!adapter->m_pPrimaryFunction)
            return RM_STATUS_ERROR;
        *function0 = adapter->m_pPrimaryFunction->Name();
        return RM_STATUS_OK;
    }
    const HbaPort* found = getInventory().GetHbaPortObject(port);
    if (!found || !found->m_pAdapter || !found->m_pAdapter->m_pFunction0Port)
        return RM_STATUS_ERROR;
    *function0 = found->m_pAdapter->m_pFunction0Port->m_HbaName;
    return RM_STATUS_OK;
}

uint32_t RizGetAsicNumber(HBA_NAME port)
{
    if (const CnaAdapter* adapter = findConvergedAdapter(port))
        return uint32_t(adapter->m_AsicNumber);
    const HbaPort* found = getInventory().GetHbaPortObject(port);
    return found && found->m_pAdapter ? uint32_t(found->m_pAdapter->m_AsicNumber) : 0;
}
