#include <algorithm>
#include <iterator>

#include "common/Bytes.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/config/port/NicSettings.h"

// Not supported, because the COMSTAR driver does not exist for Linux. This driver puts ports into target mode. The text
// of the returned status is "Not Supported for Target Mode Adapters".
RM_STATUS CRM_GetComstarPortStatistics(int, RM_ComstarPortStats*)
{
    return RM_STATUS_ERROR_TARGET_MODE;
}

// Copies statistics of the driver, except for the reserved bytes.
void CRM_XfrKdlComstarPortStatistics(RM_ComstarPortStats* destination, const RM_ComstarPortStats* source)
{
    destination->first = source->first;
    std::ranges::copy(source->writeIOs, destination->writeIOs);
    std::ranges::copy(source->readIOs, destination->readIOs);
    std::ranges::copy(source->totals, destination->totals);
    std::ranges::copy(source->counters, destination->counters);
}

// Copies statistics that a remote host has sent as big-endian numbers.
void CRM_XfrRMComstarPortStatistics(RM_ComstarPortStats* destination, const RM_ComstarPortStats* source)
{
    if (gHostEndian == 1) {  // a big-endian host, which needs no conversion
        *destination = *source;
        return;
    }
    // Single bytes have no byte order.
    destination->first = source->first;
    std::ranges::copy(source->reserved, destination->reserved);
    std::ranges::transform(source->writeIOs, destination->writeIOs, byteSwap<uint64_t>);
    std::ranges::transform(source->readIOs, destination->readIOs, byteSwap<uint64_t>);
    std::ranges::transform(source->totals, destination->totals, byteSwap<uint64_t>);
    std::ranges::transform(source->counters, destination->counters, byteSwap<uint32_t>);
}
