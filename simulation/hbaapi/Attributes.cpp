// What adapters, their ports and the ports that they see tell of themselves.
#include "simulation/adapters/FcPort.h"
#include "simulation/hbaapi/VendorLibrary.h"

namespace {

// Each port is an adapter of its own to the HBA API.
constexpr HBA_UINT32 ONLY_PORT = 0;

void leaveRubbish(HBA_ADAPTERATTRIBUTES& adapter)
{
    leaveRubbishBehind(adapter.Manufacturer, adapter.SerialNumber, adapter.Model, adapter.ModelDescription,
                       adapter.NodeSymbolicName, adapter.HardwareVersion, adapter.DriverVersion,
                       adapter.OptionROMVersion, adapter.FirmwareVersion, adapter.DriverName);
}

void leaveRubbish(HBA_PORTATTRIBUTES& port)
{
    leaveRubbishBehind(port.PortSymbolicName, port.OSDeviceName);
}

HBA_STATUS getAdapterAttributes(HBA_HANDLE handle, HBA_ADAPTERATTRIBUTES* attributes)
{
    return runOnAdapter(handle, "HBA_GetAdapterAttributes", [&](sim::Port& port) {
        sim::fillHbaAdapterAttributes(port, *attributes);
        leaveRubbish(*attributes);
        return HBA_STATUS_OK;
    });
}

HBA_STATUS getAdapterPortAttributes(HBA_HANDLE handle, HBA_UINT32 index, HBA_PORTATTRIBUTES* attributes)
{
    return runOnAdapter(handle, "HBA_GetAdapterPortAttributes", [&](sim::Port& port) -> HBA_STATUS {
        if (index != ONLY_PORT)
            return HBA_STATUS_ERROR_ILLEGAL_INDEX;
        sim::fillHbaPortAttributes(port, *attributes);
        leaveRubbish(*attributes);
        return HBA_STATUS_OK;
    });
}

HBA_STATUS getPortStatistics(HBA_HANDLE handle, HBA_UINT32 index, HBA_PORTSTATISTICS* statistics)
{
    return runOnAdapter(handle, "HBA_GetPortStatistics", [&](sim::Port& port) -> HBA_STATUS {
        if (index != ONLY_PORT)
            return HBA_STATUS_ERROR_ILLEGAL_INDEX;
        *statistics = sim::portStatistics(port);
        return HBA_STATUS_OK;
    });
}

HBA_STATUS getDiscoveredPortAttributes(HBA_HANDLE handle, HBA_UINT32 index, HBA_UINT32 discovered,
                                       HBA_PORTATTRIBUTES* attributes)
{
    return runOnAdapter(handle, "HBA_GetDiscoveredPortAttributes", [&](sim::Port& port) -> HBA_STATUS {
        const auto targets = sim::targets(port);
        if (index != ONLY_PORT || discovered >= targets.size())
            return HBA_STATUS_ERROR_ILLEGAL_INDEX;
        sim::fillHbaPortAttributes(port, targets[discovered], *attributes);
        leaveRubbish(*attributes);
        return HBA_STATUS_OK;
    });
}

// Knows the adapter's own port and those that it sees.
HBA_STATUS getPortAttributesByWwn(HBA_HANDLE handle, HBA_WWN name, HBA_PORTATTRIBUTES* attributes)
{
    return runOnAdapter(handle, "HBA_GetPortAttributesByWWN", [&](sim::Port& port) -> HBA_STATUS {
        if (isPortName(port, name)) {
            sim::fillHbaPortAttributes(port, *attributes);
            leaveRubbish(*attributes);
            return HBA_STATUS_OK;
        }
        const sim::Target* target = sim::findTarget(port, name.wwn);
        if (!target)
            return HBA_STATUS_ERROR_ILLEGAL_WWN;
        sim::fillHbaPortAttributes(port, *target, *attributes);
        leaveRubbish(*attributes);
        return HBA_STATUS_OK;
    });
}

const Entries entries([](HBA_ENTRYPOINTSV2& table) {
    table.GetAdapterAttributesHandler = getAdapterAttributes;
    table.GetAdapterPortAttributesHandler = getAdapterPortAttributes;
    table.GetPortStatisticsHandler = getPortStatistics;
    table.GetDiscoveredPortAttributesHandler = getDiscoveredPortAttributes;
    table.GetPortAttributesByWWNHandler = getPortAttributesByWwn;
});

}  // namespace
