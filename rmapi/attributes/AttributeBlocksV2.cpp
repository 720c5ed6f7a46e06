// Builds version 2 of the attribute blocks of adapters and ports. This version has its own tags, and treats all ports
// as Fibre Channel ports of SLI-3 adapters.
#include "rmapi/adapters/boards/HbaApiPort.h"
#include "rmapi/adapters/boards/ProductData.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/attributes/AttributeSources.h"
#include "rmapi/diag/Diagnostics.h"

// ---- The attributes of the adapter

namespace {
enum AdapterTag : uint16_t {
    HOST_NAME = 0x1001,
    FAMILY_CODE = 0x1006,
    FABRIC_NAME = 0x100E,
    VPD_MODEL = 0x1010,
    DIAG_VERSION = 0x1011,
    VPD_PROGRAM_TYPES = 0x1014,
};
}  // namespace

// Each row of the following tables contains the tag that an attribute has in version 2 of the attribute blocks, and the
// member of the record that contains its value.
using Adapter = HBA_ADAPTERATTRIBUTES;
static constexpr RecordField<Adapter> ADAPTER[] = {
    {1, appendMember<&Adapter::NodeWWN>},
    {2, appendMember<&Adapter::Manufacturer>},
    {3, appendMember<&Adapter::SerialNumber>},
    {4, appendMember<&Adapter::Model>},
    {5, appendMember<&Adapter::ModelDescription>},
    {0x1002, appendMember<&Adapter::NodeSymbolicName>},
    {6, appendMember<&Adapter::HardwareVersion>},
    {0x100C, appendMember<&Adapter::DriverVersion>},
    {8, appendMember<&Adapter::OptionROMVersion>},
    {9, appendMember<&Adapter::FirmwareVersion>},
    {7, appendMember<&Adapter::DriverName>},
    {0x1003, appendMember<&Adapter::VendorSpecificID>},
    {0x1004, appendMember<&Adapter::NumberOfPorts>},
};

using Firmware = AddlHbaAttributes;
static constexpr RecordField<Firmware> FIRMWARE[] = {
    {0x1007, appendMember<&Firmware::smFirmwareText>, &Firmware::hasRevisions},
    {0x1008, appendMember<&Firmware::sli1Revision>, &Firmware::hasRevisions},
    {0x1009, appendMember<&Firmware::sli2Revision>, &Firmware::hasRevisions},
    // Version 2 of the block has no tag of its own for this attribute, and uses the tag of version 1.
    {Sli3FwName, appendMember<&Firmware::sli3Revision>, &Firmware::hasRevisions},
    {0x100A, appendMember<&Firmware::ieeeAddress>, &Firmware::hasIeeeAddress},
    {0x1005, appendMember<&Firmware::deviceId>},
    {0x100B, appendMember<&Firmware::bootBiosState>, &Firmware::hasBootBios},
    {0x100D, appendMember<&Firmware::bootBiosVersion>, &Firmware::hasBootBios},
};
static constexpr RecordField<Firmware> REVISIONS[] = {
    {0x1012, appendMember<&Firmware::opFirmwareRevision>, &Firmware::hasRevisions},
    {0x1013, appendMember<&Firmware::kernelRevision>, &Firmware::hasRevisions},
};

static void appendVpdModelAndProgramTypes(AttributeWriter& block, int board)
{
    KdlVpdInfo vpd{.version = 1};  // the version of this record
    if (TVXKDLGetVPD(board, &vpd, sizeof vpd) != KDL_OK || !*vpd.model)
        return;
    vpd.model[sizeof vpd.model - 1] = '\0';
    vpd.programTypes[sizeof vpd.programTypes - 1] = '\0';
    block.addText(VPD_MODEL, vpd.model);
    if (*vpd.programTypes)
        block.addText(VPD_PROGRAM_TYPES, vpd.programTypes);
}

static RM_STATUS readAdapterAndPortAttributes(const HBA_NAME& port, const char* caller, FcPort& fc)
{
    HbaApiPort api(port, caller);
    if (const RM_STATUS failed = api.status())
        return failed;
    fc.closedHandle = api.handle();  // only for traces: the handle is closed when this function returns
    const RM_STATUS failed = api.read(fc.adapter);
    return failed ? failed : api.read(fc.port);
}

// Builds version 2 of the attribute block of an adapter. buildHbaAttributes() builds version 1.
RM_STATUS buildHbaAttributes2(const HBA_NAME* port, void* entries, uint32_t* count, uint16_t* used, uint16_t size)
{
    FcPort fc;
    if (const RM_STATUS failed = readAdapterAndPortAttributes(*port, __func__, fc))
        return failed;
    CallerBlockWriter block(entries, count, used, size);
    appendHostName(block, HOST_NAME);
    appendRecordFields(block, fc.adapter, ADAPTER);

    // If the firmware versions cannot be read, the block ends here, but is still valid. The handle is already closed,
    // and appears only in traces.
    Firmware firmware;
    if (!block.ok() || getAddlHbaAttributes(port, fc.closedHandle, &firmware, nullptr) != RM_STATUS_OK)
        return block.finalStatus();
    appendRecordFields(block, firmware, FIRMWARE);
    appendValue(block, FABRIC_NAME, fc.port.FabricName);
    appendRecordFields(block, firmware, REVISIONS);

    const int board = RizGetBoardNumber(port);
    if (board < 0)
        return block.finalStatus(RM_STATUS_ERROR_INVALID_HANDLE);
    if (block.ok())
        appendVpdModelAndProgramTypes(block, board);
    block.addNumber32(FAMILY_CODE, AdapterFamily(board));
    uint32_t diagVersion = 0;
    if (_IntDiagAvailable(*port, &diagVersion) == RM_STATUS_OK)
        block.addNumber32(DIAG_VERSION, diagVersion);
    return block.finalStatus();
}

// ---- The attributes of the port

using Port = HBA_PORTATTRIBUTES;
static constexpr RecordField<Port> PORT[] = {
    {0x1001, appendMember<&Port::NodeWWN>},
    {0x1002, appendMember<&Port::PortWWN>},
    {0x100A, appendMember<&Port::FabricName>},
    {1, appendMember<&Port::PortSupportedFc4Types>},
    {0x1008, appendMember<&Port::PortActiveFc4Types>},
    {0x1003, appendMember<&Port::PortSymbolicName>},
    {5, appendMember<&Port::OSDeviceName>},
    {0x1004, appendMember<&Port::PortFcId>},
    {0x1005, appendMember<&Port::PortType>},
    {0x1006, appendMember<&Port::PortState>},
    {0x1007, appendMember<&Port::PortSupportedClassofService>},
    {2, appendMember<&Port::PortSupportedSpeed>},
    {3, appendMember<&Port::PortSpeed>},
    {4, appendMember<&Port::PortMaxFrameSize>},
    {0x1009, appendMember<&Port::NumberofDiscoveredPorts>},
};

static RM_STATUS readPortAttributes(const HBA_NAME& port, const char* caller, Port& attributes)
{
    HbaApiPort api(port, caller);
    if (const RM_STATUS failed = api.status())
        return failed;
    // Unlike read(), readNamed() accepts out-of-date attributes only if they contain the name of the port.
    return api.readNamed(attributes);
}

// Builds version 2 of the attribute block of a port. buildPortAttributes() builds version 1.
RM_STATUS buildPortAttributes2(const HBA_NAME* port, void* entries, uint32_t* count, uint16_t* used, uint16_t size)
{
    Port attributes{};
    if (const RM_STATUS failed = readPortAttributes(*port, __func__, attributes))
        return failed;
    CallerBlockWriter block(entries, count, used, size);
    appendRecordFields(block, attributes, PORT);
    return block.finalStatus();
}
