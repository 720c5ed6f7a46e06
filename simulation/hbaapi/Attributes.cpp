// HBA API functions for the attributes and statistics of adapters and their ports, and for the attributes of discovered
// remote ports.
#include "simulation/adapters/FcPort.h"
#include "simulation/hbaapi/VendorLibrary.h"

namespace {

// This library reports each port as a separate adapter. So an adapter has only one port, with this index.
constexpr HBA_UINT32 ONLY_PORT = 0;

// Changes the bytes after each text in the attributes. A real vendor library does not define these bytes, so a test
// fails if a program relies on them.
void putMeaninglessBytesAfterAllTexts(HBA_ADAPTERATTRIBUTES& adapter)
{
    simulateUndefinedBytesAfterTexts(adapter.Manufacturer, adapter.SerialNumber, adapter.Model,
                                     adapter.ModelDescription, adapter.NodeSymbolicName, adapter.HardwareVersion,
                                     adapter.DriverVersion, adapter.OptionROMVersion, adapter.FirmwareVersion,
                                     adapter.DriverName);
}

void putMeaninglessBytesAfterAllTexts(HBA_PORTATTRIBUTES& port)
{
    simulateUndefinedBytesAfterTexts(port.PortSymbolicName, port.OSDeviceName);
}

HBA_STATUS getAdapterAttributes(HBA_HANDLE handle, HBA_ADAPTERATTRIBUTES* attributes)
{
    return runOnAdapter(handle, "HBA_GetAdapterAttributes", [&](sim::Port& port) {
        sim::fillHbaAdapterAttributes(port, *attributes);
        putMeaninglessBytesAfterAllTexts(*attributes);  // like a real vendor library
        return HBA_STATUS_OK;
    });
}

HBA_STATUS getAdapterPortAttributes(HBA_HANDLE handle, HBA_UINT32 index, HBA_PORTATTRIBUTES* attributes)
{
    return runOnAdapter(handle, "HBA_GetAdapterPortAttributes", [&](sim::Port& port) -> HBA_STATUS {
        if (index != ONLY_PORT)
            return HBA_STATUS_ERROR_ILLEGAL_INDEX;
        sim::fillHbaPortAttributes(port, *attributes);
        putMeaninglessBytesAfterAllTexts(*attributes);  // like a real vendor library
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

HBA_STATUS getDiscoveredPortAttributes(HBA_HANDLE handle, HBA_UINT32 index, HBA_UINT32 discoveredIndex,
                                       HBA_PORTATTRIBUTES* attributes)
{
    return runOnAdapter(handle, "HBA_GetDiscoveredPortAttributes", [&](sim::Port& port) -> HBA_STATUS {
        const auto targets = sim::targets(port);
        if (index != ONLY_PORT || discoveredIndex >= targets.size())
            return HBA_STATUS_ERROR_ILLEGAL_INDEX;
        sim::fillHbaPortAttributes(port, targets[discoveredIndex], *attributes);
        putMeaninglessBytesAfterAllTexts(*attributes);  // like a real vendor library
        return HBA_STATUS_OK;
    });
}

// The name can be that of the adapter's port, or that of a discovered remote port.
HBA_STATUS getPortAttributesByWwn(HBA_HANDLE handle, HBA_WWN name, HBA_PORTATTRIBUTES* attributes)
{
    return runOnAdapter(handle, "HBA_GetPortAttributesByWWN", [&](sim::Port& port) -> HBA_STATUS {
        if (hasPortName(port, name)) {
            sim::fillHbaPortAttributes(port, *attributes);
            putMeaninglessBytesAfterAllTexts(*attributes);  // like a real vendor library
            return HBA_STATUS_OK;
        }
        const sim::Target* target = sim::findTarget(port, name.wwn);
        if (!target)
            return HBA_STATUS_ERROR_ILLEGAL_WWN;
        sim::fillHbaPortAttributes(port, *target, *attributes);
        putMeaninglessBytesAfterAllTexts(*attributes);  // like a real vendor library
        return HBA_STATUS_OK;
    });
}

const ApiFunctions attributeFunctions([](HBA_ENTRYPOINTSV2& table) {
    table.GetAdapterAttributesHandler = getAdapterAttributes;
    table.GetAdapterPortAttributesHandler = getAdapterPortAttributes;
    table.GetPortStatisticsHandler = getPortStatistics;
    table.GetDiscoveredPortAttributesHandler = getDiscoveredPortAttributes;
    table.GetPortAttributesByWWNHandler = getPortAttributesByWwn;
});

}  // namespace
