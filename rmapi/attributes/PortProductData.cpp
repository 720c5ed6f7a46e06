#include "rmapi/attributes/PortProductData.h"

#include <algorithm>

#include "common/HexText.h"
#include "common/LetterCase.h"
#include "common/Log.h"
#include "rmapi/adapters/boards/AdapterNames.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/boards/ProductData.h"
#include "rmapi/adapters/commands/SliConfig.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/cna/mal/MalVpd.h"

// Reads the product data (VPD) of an adapter.
RM_STATUS CRM_GetVPD(HBA_NAME port, uint8_t* buffer, uint32_t* length)
{
    if (!buffer || !length)
        return RM_STATUS_ERROR_INVALID_ARG;
    if (lacksFeature(port, FEATURE_VPD))
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    return GetVPD(port, buffer, length);
}

// ---- Data of the field-replaceable unit (FRU)

static void tracePort(const char* step, const HBA_NAME& port)
{
    trace(TRACE_ADAPTER, "[CRM_GetFRUVPD] %s for port %s\n", step,
          upperCase(hexText(port.wwn, sizeof port.wwn, "-")).c_str());
}

static RM_STATUS readFruImage(const HBA_NAME& port, int board, uint8_t (&image)[RM_VPD_SIZE])
{
    uint32_t length = sizeof image;
    // Board numbers from MAX_BOARDS on are NIC and iSCSI functions. For those that are not Bandcore, the SLI mode
    // cannot be read below, and the call fails.
    if (board >= MAX_BOARDS && isBandcoreBoard(AdapterFamily(board))) {
        trace(TRACE_ADAPTER, "[CRM_GetFRUVPD] Calling MAL_GetFRUVPD\n");
        uint32_t adapterTag = 0, portTag = 0;
        const RM_STATUS failed = RizGetCNAPortDiscoConfigTags(port, &adapterTag, &portTag);
        return failed ? failed : MAL_GetFRUVPD(int32_t(adapterTag), image, &length);
    }
    uint32_t sliMode = 0;
    if (const RM_STATUS failed = RizGetFCAttrInt32ByBoardNum(board, SliMode, &sliMode))
        return failed;
    return sliMode < 4 ? GetFRUVPD(board, image, &length) : SC_GetFRUVPD(board, image, &length);
}

// Reads the product data (VPD) of a field-replaceable unit (FRU), which is a whole adapter.
RM_STATUS CRM_GetFRUVPD(HBA_NAME port, uint8_t* buffer, uint32_t* length)
{
    if (!buffer || !length)
        return RM_STATUS_ERROR_INVALID_ARG;
    std::fill_n(buffer, *length, 0);
    tracePort("FRU VPD requested", port);

    // Read this number before `port` changes.
    const uint32_t asic = RizGetAsicNumber(port);
    // Only PCI function 0 of the adapter can access the memory of the field-replaceable unit.
    HBA_NAME function0;
    if (RizGetFunction0(port, &function0) == RM_STATUS_OK) {
        port = function0;
        tracePort("Fetching FRU VPD", port);
    }
    const int board = RizGetBoardNumber(&port);
    trace(TRACE_ADAPTER, "[CRM_GetFRUVPD] board = %d, asic = %d\n", board, asic);
    if (board < 0)
        return RM_STATUS_ERROR_NOT_DOVOVE_PORT;

    uint8_t image[RM_VPD_SIZE] = {};
    if (const RM_STATUS failed = readFruImage(port, board, image))
        return failed;
    // The firmware version of the second ASIC directly follows that of the first one. For a port of the second ASIC,
    // report the second version.
    if (asic >= 2)
        std::copy_n(image + FRU_FIRMWARE.offset + FRU_FIRMWARE.length, FRU_FIRMWARE.length,
                    image + FRU_FIRMWARE.offset);
    return convertFruImageToVpdEntries(image, buffer, length);
}
