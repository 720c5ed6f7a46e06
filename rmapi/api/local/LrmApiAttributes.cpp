// Functions that read the attributes and statistics of this host and its ports.
#include <algorithm>

#include "RmAttributes.h"
#include "RmLunAttributes.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/attributes/AttributeBlocks.h"
#include "rmapi/config/driver/Driver.h"
#include "rmapi/storage/Luns.h"

// Fills the caller's block of attributes. `build` writes the entries, and `size` receives their length. The block is
// also valid after RM_STATUS_ERROR_HBA_OVERHEAT: the attributes of an overheated adapter can still be read.
template <typename Build>
static RM_STATUS fillAttributeBlock(RM_AttributeBlock* block, uint32_t* size, Build build)
{
    if (!block || !size)
        return RM_STATUS_ERROR_INVALID_ARG;
    const auto capacity = uint16_t(std::min<uint32_t>(*size, UINT16_MAX));
    uint32_t count = 0;
    uint16_t length = 0;
    const RM_STATUS status = build(block->entries, &count, &length, capacity);
    if (status == RM_STATUS_OK || status == RM_STATUS_ERROR_HBA_OVERHEAT) {
        block->count = count;
        *size = length;
    }
    return status;
}

// Returns only the lowest byte of a status: 351 becomes 95, and 256 becomes 0, which means success. Agents send only
// this byte of some status codes, and callers must get the same status for a local port.
static RM_STATUS keepLowestByteOfStatus(RM_STATUS status)
{
    return uint8_t(status);
}

// Replaces every failure by RM_STATUS_ERROR, because the public headers promise no other failure. A status whose lowest
// byte is 0 counts as success, as for a remote port.
static RM_STATUS convertStatusToOkOrError(RM_STATUS status)
{
    return keepLowestByteOfStatus(status) ? RM_STATUS_ERROR : RM_STATUS_OK;
}

RM_STATUS LRM_GetServerAttributes(HBA_NAME port, RM_AttributeBlock* block, uint32_t* size)
{
    return fillAttributeBlock(block, size, [&](auto... entriesAndSizes) {
        return convertStatusToOkOrError(buildServerAttributes(&port, entriesAndSizes...));
    });
}

RM_STATUS LRM_GetHBAAttributes(HBA_NAME port, RM_AttributeBlock* block, uint32_t* size)
{
    return fillAttributeBlock(block, size,
                              [&](auto... entriesAndSizes) { return buildHbaAttributes(&port, entriesAndSizes...); });
}

RM_STATUS LRM_GetPortAttributes(HBA_NAME port, RM_AttributeBlock* block, uint32_t* size)
{
    // The caller can pass the current MAC address of a port of a converged adapter, which users can change. But the
    // library finds the port only by its permanent MAC address.
    HBA_NAME permanentAddress;
    if (RizGetPermanentMACFromCurrentMAC(&permanentAddress, port) == RM_STATUS_OK)
        port = permanentAddress;
    return fillAttributeBlock(block, size, [&](auto... entriesAndSizes) {
        return convertStatusToOkOrError(buildPortAttributes(&port, entriesAndSizes...));
    });
}

RM_STATUS LRM_GetPortStatistics(HBA_NAME port, RM_AttributeBlock* block, uint32_t* size)
{
    constexpr int EXTENDED = 1;  // also reads the counters that only diagnostics need
    return fillAttributeBlock(block, size, [&](auto... entriesAndSizes) {
        // Agents send only the lowest byte of this status. So that the status does not depend on the host, shorten it
        // for a local port, too.
        return keepLowestByteOfStatus(buildPortStatistics(&port, entriesAndSizes..., EXTENDED));
    });
}

RM_STATUS LRM_GetDiscoveryAttributes(HBA_NAME port, RM_AttributeBlock* block, uint32_t* size)
{
    return fillAttributeBlock(
        block, size, [&](auto... entriesAndSizes) { return buildDiscoveryAttributes(&port, entriesAndSizes...); });
}

RM_STATUS LRM_GetLunAttributes(HBA_NAME port, HBA_NAME target, uint64_t fcpLun, RM_AttributeBlock* block,
                               uint32_t* size)
{
    if (!block || !size)
        return RM_STATUS_ERROR_NULL_BUFFER;
    return fillAttributeBlock(block, size, [&](auto... entriesAndSizes) {
        return convertStatusToOkOrError(buildLunAttributes(port, target, fcpLun, entriesAndSizes...));
    });
}

RM_STATUS LRM_GetDriverType(HBA_NAME port, uint32_t* type)
{
    if (!type)
        return RM_STATUS_ERROR_INVALID_ARG;
    const LocalAdapterHandle adapter(port);
    return adapter ? GetDriverType(port, adapter.handle(), type) : RM_STATUS_ERROR_WWN_FORMAT;
}

RM_STATUS LRM_ResetPortStatistics(HBA_NAME port)
{
    return CRM_ResetPortStatistics(port);
}

RM_STATUS LRM_Clear10GBaseTCounter(HBA_NAME port)
{
    return CRM_Clear10GBaseTCounters(port);
}
