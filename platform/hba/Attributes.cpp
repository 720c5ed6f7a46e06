// What adapters and their ports tell of themselves.
#include "platform/adapters/FcPort.h"
#include "platform/hba/VendorLibrary.h"

namespace {

// Each port is an adapter of its own to the HBA API.
constexpr HBA_UINT32 ONLY_PORT = 0;

HBA_STATUS getAdapterAttributes(HBA_HANDLE handle, HBA_ADAPTERATTRIBUTES* attributes)
{
    return onAdapter(handle, "HBA_GetAdapterAttributes", [&](sim::Port& port) {
        sim::adapterAttributes(port, *attributes);
        return HBA_STATUS_OK;
    });
}

HBA_STATUS getAdapterPortAttributes(HBA_HANDLE handle, HBA_UINT32 index, HBA_PORTATTRIBUTES* attributes)
{
    return onAdapter(handle, "HBA_GetAdapterPortAttributes", [&](sim::Port& port) -> HBA_STATUS {
        if (index != ONLY_PORT)
            return HBA_STATUS_ERROR_ILLEGAL_INDEX;
        sim::portAttributes(port, *attributes);
        return HBA_STATUS_OK;
    });
}

const Entries entries([](HBA_ENTRYPOINTSV2& table) {
    table.GetAdapterAttributesHandler = getAdapterAttributes;
    table.GetAdapterPortAttributesHandler = getAdapterPortAttributes;
});

}  // namespace
