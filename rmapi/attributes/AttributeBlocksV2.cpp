// The second version of the adapter's and the port's block. Its tags are numbers of its own, every port counts as an FC
// port, and what only newer adapters tell is left out. The statistics stand beside those of the first version.
#include "rmapi/adapters/boards/HbaApiPort.h"
#include "rmapi/adapters/boards/ProductData.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/attributes/AttributeSources.h"
#include "rmapi/diag/Diagnostics.h"

// ---- The adapter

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

using Adapter = HBA_ADAPTERATTRIBUTES;
static constexpr RecordField<Adapter> ADAPTER[] = {
    {1, field<&Adapter::NodeWWN>},
    {2, field<&Adapter::Manufacturer>},
    {3, field<&Adapter::SerialNumber>},
    {4, field<&Adapter::Model>},
    {5, field<&Adapter::ModelDescription>},
    {0x1002, field<&Adapter::NodeSymbolicName>},
    {6, field<&Adapter::HardwareVersion>},
    {0x100C, field<&Adapter::DriverVersion>},
    {8, field<&Adapter::OptionROMVersion>},
    {9, field<&Adapter::FirmwareVersion>},
    {7, field<&Adapter::DriverName>},
    {0x1003, field<&Adapter::VendorSpecificID>},
    {0x1004, field<&Adapter::NumberOfPorts>},
};

using Firmware = AddlHbaAttributes;
static constexpr RecordField<Firmware> FIRMWARE[] = {
    {0x1007, field<&Firmware::smFirmwareText>, &Firmware::hasRevisions},
    {0x1008, field<&Firmware::sli1Revision>, &Firmware::hasRevisions},
    {0x1009, field<&Firmware::sli2Revision>, &Firmware::hasRevisions},
    {Sli3FwName, field<&Firmware::sli3Revision>, &Firmware::hasRevisions},  // the same number in both versions
    {0x100A, field<&Firmware::ieeeAddress>, &Firmware::hasAddress},
    {0x1005, field<&Firmware::deviceId>},
    {0x100B, field<&Firmware::bootBiosState>, &Firmware::hasBootBios},
    {0x100D, field<&Firmware::bootBiosVersion>, &Firmware::hasBootBios},
};
static constexpr RecordField<Firmware> REVISIONS[] = {
    {0x1012, field<&Firmware::opFirmwareRevision>, &Firmware::hasRevisions},
    {0x1013, field<&Firmware::kernelRevision>, &Firmware::hasRevisions},
};

static void appendVpd(AttributeWriter& block, int board)
{
    KdlVpdInfo vpd{.version = 1};
    if (TVXKDLGetVPD(board, &vpd, sizeof vpd) != KDL_OK || !*vpd.model)
        return;
    vpd.model[sizeof vpd.model - 1] = '\0';
    vpd.programTypes[sizeof vpd.programTypes - 1] = '\0';
    block.text(VPD_MODEL, vpd.model);
    if (*vpd.programTypes)
        block.text(VPD_PROGRAM_TYPES, vpd.programTypes);
}

static RM_STATUS readAdapter(const HBA_NAME& port, const char* caller, FcPort& fc)
{
    HbaApiPort api(port, caller);
    if (const RM_STATUS failed = api.status())
        return failed;
    fc.handle = api.handle();
    const RM_STATUS failed = api.read(fc.adapter);
    return failed ? failed : api.read(fc.port);
}

RM_STATUS buildHbaAttributes2(const HBA_NAME* port, void* entries, uint32_t* count, uint16_t* used, uint16_t size)
{
    FcPort fc;
    if (const RM_STATUS failed = readAdapter(*port, __func__, fc))
        return failed;
    CallersBlock block(entries, count, used, size);
    appendHostName(block, HOST_NAME);
    appendFields(block, fc.adapter, ADAPTER);

    Firmware firmware;
    if (!block.ok() || getAddlHbaAttributes(port, fc.handle, &firmware, nullptr) != RM_STATUS_OK)
        return block.end();
    appendFields(block, firmware, FIRMWARE);
    appendValue(block, FABRIC_NAME, fc.port.FabricName);
    appendFields(block, firmware, REVISIONS);

    const int board = RizGetBoardNumber(port);
    if (board < 0)
        return block.end(RM_STATUS_ERROR_INVALID_HANDLE);
    if (block.ok())
        appendVpd(block, board);
    block.number32(FAMILY_CODE, AdapterFamily(board));
    uint32_t diagVersion = 0;
    if (_IntDiagAvailable(*port, &diagVersion) == RM_STATUS_OK)
        block.number32(DIAG_VERSION, diagVersion);
    return block.end();
}

// ---- The port

using Port = HBA_PORTATTRIBUTES;
static constexpr RecordField<Port> PORT[] = {
    {0x1001, field<&Port::NodeWWN>},
    {0x1002, field<&Port::PortWWN>},
    {0x100A, field<&Port::FabricName>},
    {1, field<&Port::PortSupportedFc4Types>},
    {0x1008, field<&Port::PortActiveFc4Types>},
    {0x1003, field<&Port::PortSymbolicName>},
    {5, field<&Port::OSDeviceName>},
    {0x1004, field<&Port::PortFcId>},
    {0x1005, field<&Port::PortType>},
    {0x1006, field<&Port::PortState>},
    {0x1007, field<&Port::PortSupportedClassofService>},
    {2, field<&Port::PortSupportedSpeed>},
    {3, field<&Port::PortSpeed>},
    {4, field<&Port::PortMaxFrameSize>},
    {0x1009, field<&Port::NumberofDiscoveredPorts>},
};

static RM_STATUS readPort(const HBA_NAME& port, const char* caller, Port& attributes)
{
    HbaApiPort api(port, caller);
    const RM_STATUS failed = api.status();
    return failed ? failed : api.readNamed(attributes);
}

RM_STATUS buildPortAttributes2(const HBA_NAME* port, void* entries, uint32_t* count, uint16_t* used, uint16_t size)
{
    Port attributes{};
    if (const RM_STATUS failed = readPort(*port, __func__, attributes))
        return failed;
    CallersBlock block(entries, count, used, size);
    appendFields(block, attributes, PORT);
    return block.end();
}
