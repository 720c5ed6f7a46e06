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
    {1, appendMemberAsAttribute<&Adapter::NodeWWN>},
    {2, appendMemberAsAttribute<&Adapter::Manufacturer>},
    {3, appendMemberAsAttribute<&Adapter::SerialNumber>},
    {4, appendMemberAsAttribute<&Adapter::Model>},
    {5, appendMemberAsAttribute<&Adapter::ModelDescription>},
    {0x1002, appendMemberAsAttribute<&Adapter::NodeSymbolicName>},
    {6, appendMemberAsAttribute<&Adapter::HardwareVersion>},
    {0x100C, appendMemberAsAttribute<&Adapter::DriverVersion>},
    {8, appendMemberAsAttribute<&Adapter::OptionROMVersion>},
    {9, appendMemberAsAttribute<&Adapter::FirmwareVersion>},
    {7, appendMemberAsAttribute<&Adapter::DriverName>},
    {0x1003, appendMemberAsAttribute<&Adapter::VendorSpecificID>},
    {0x1004, appendMemberAsAttribute<&Adapter::NumberOfPorts>},
};

using Firmware = AddlHbaAttributes;
static constexpr RecordField<Firmware> FIRMWARE[] = {
    {0x1007, appendMemberAsAttribute<&Firmware::smFirmwareText>, &Firmware::hasRevisions},
    {0x1008, appendMemberAsAttribute<&Firmware::sli1Revision>, &Firmware::hasRevisions},
    {0x1009, appendMemberAsAttribute<&Firmware::sli2Revision>, &Firmware::hasRevisions},
    // Version 2 of the block has no tag of its own for this attribute, and uses the tag of version 1.
    {Sli3FwName, appendMemberAsAttribute<&Firmware::sli3Revision>, &Firmware::hasRevisions},
    {0x100A, appendMemberAsAttribute<&Firmware::ieeeAddress>, &Firmware::hasIeeeAddress},
    {0x1005, appendMemberAsAttribute<&Firmware::deviceId>},
    {0x100B, appendMemberAsAttribute<&Firmware::bootBiosState>, &Firmware::hasBootBios},
    {0x100D, appendMemberAsAttribute<&Firmware::bootBiosVersion>, &Firmware::hasBootBios},
};
static constexpr RecordField<Firmware> REVISIONS[] = {
    {0x1012, appendMemberAsAttribute<&Firmware::opFirmwareRevision>, &Firmware::hasRevisions},
    {0x1013, appendMemberAsAttribute<&Firmware::kernelRevision>, &Firmware::hasRevisions},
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
    appendFieldsAsAttributes(block, fc.adapter, ADAPTER);

    // If the firmware versions cannot be read, the block ends here, but is still valid. It also ends here if the buffer
    // of the caller is full: then ok() returns false.
    Firmware firmware;
    if (!block.ok() || getAddlHbaAttributes(port, fc.closedHandle, &firmware, nullptr) != RM_STATUS_OK)
        return block.finalStatus();
    appendFieldsAsAttributes(block, firmware, FIRMWARE);
    appendValue(block, FABRIC_NAME, fc.port.FabricName);
    appendFieldsAsAttributes(block, firmware, REVISIONS);

    const int board = RizGetBoardNumber(port);
    if (board < 0)
        return block.finalStatus(RM_STATUS_ERROR_INVALID_HANDLE);
    if (block.ok())  // do not send a command for a full block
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
    {0x1001, appendMemberAsAttribute<&Port::NodeWWN>},
    {0x1002, appendMemberAsAttribute<&Port::PortWWN>},
    {0x100A, appendMemberAsAttribute<&Port::FabricName>},
    {1, appendMemberAsAttribute<&Port::PortSupportedFc4Types>},
    {0x1008, appendMemberAsAttribute<&Port::PortActiveFc4Types>},
    {0x1003, appendMemberAsAttribute<&Port::PortSymbolicName>},
    {5, appendMemberAsAttribute<&Port::OSDeviceName>},
    {0x1004, appendMemberAsAttribute<&Port::PortFcId>},
    {0x1005, appendMemberAsAttribute<&Port::PortType>},
    {0x1006, appendMemberAsAttribute<&Port::PortState>},
    {0x1007, appendMemberAsAttribute<&Port::PortSupportedClassofService>},
    {2, appendMemberAsAttribute<&Port::PortSupportedSpeed>},
    {3, appendMemberAsAttribute<&Port::PortSpeed>},
    {4, appendMemberAsAttribute<&Port::PortMaxFrameSize>},
    {0x1009, appendMemberAsAttribute<&Port::NumberofDiscoveredPorts>},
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
    appendFieldsAsAttributes(block, attributes, PORT);
    return block.finalStatus();
}
