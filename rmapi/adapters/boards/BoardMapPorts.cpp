// Functions of BoardMap.h that list the names of all ports, or return a property of one port, such as its bus.
#include <cstring>
#include <utility>
#include <vector>

#include "MakerIds.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/boards/ProductData.h"
#include "rmapi/adapters/inventory/Capabilities.h"

static bool readVpd(int board, KdlVpdInfo& vpd)
{
    vpd = {.version = 1};
    return TVXKDLGetVPD(board, &vpd, sizeof vpd) == KDL_OK;
}

// ---- Bus kind

// In spite of its name, this function returns the BusKind of a family.
int IsPCIExpressUsingDeviceID(uint32_t family)
{
    static constexpr struct {
        int (*isFamily)(uint32_t family);
        BusKind bus;
    } KINDS[] = {
        {isCaskelBoard, BUS_CASKEL},   {isPellixBoard, BUS_PELLIX},     {isOmbrelBoard, BUS_OMBREL},
        {isKettirBoard, BUS_KETTIR},   {isOskeltBoard, BUS_OSKELT},     {isDraxilBoard, BUS_DRAXIL},
        {isDirezovBoard, BUS_DIREZOV}, {isBandcoreBoard, BUS_BANDCORE}, {isZevudeBoard, BUS_ZEVUDE},
    };
    for (const auto& kind : KINDS)
        if (kind.isFamily(family))
            return kind.bus;
    return BUS_DRAXIL;  // for unknown families
}

// Returns true for two models of the family Kettir that are connected by the newer bus of the family Caskel. Recognizes
// them by the model name in the product data (VPD).
static bool isKettirWithCaskelBus(int board, uint32_t family)
{
    constexpr uint32_t KETTIR = 0xFA00, KETTIR_DUAL = 0xFA0D, KETTIR_S = 0xF0A5, KETTIR_S_DUAL = 0xFDA5;
    if (family != KETTIR && family != KETTIR_DUAL && family != KETTIR_S && family != KETTIR_S_DUAL)
        return false;
    KdlVpdInfo vpd;
    return readVpd(board, vpd) && (strncmp(vpd.model, "KZ74444ExDC-E", sizeof vpd.model) == 0 ||
                                   strncmp(vpd.model, "KZ7434Ex-E", sizeof vpd.model) == 0);
}

// In spite of its name, this function does not return yes or no, but the kind of bus that the adapter uses: a BusKind.
int IsPCIExpressUsingBoardNum(int board)
{
    if (board < 0)
        return BUS_UNKNOWN;
    const uint32_t family = AdapterFamily(board);
    const auto bus = BusKind(IsPCIExpressUsingDeviceID(family));
    // BUS_DRAXIL also stands for an unknown family. If a converged adapter has an unknown family, it counts as
    // Bandcore.
    const bool isConvergedAdapter = board >= MAX_BOARDS;
    if (isConvergedAdapter && bus == BUS_DRAXIL)
        return BUS_BANDCORE;
    return isKettirWithCaskelBus(board, family) ? BUS_CASKEL : bus;
}

// In spite of its name, this function returns the BusKind of an adapter.
int IsPCIExpressUsingHbaName(HBA_NAME port)
{
    return IsPCIExpressUsingBoardNum(RizGetBoardNumber(&port));
}

// ---- Target mode

int IsTargetModeUsingBoardNum(int)
{
    return 0;  // on Linux, no port works as a SCSI target
}

int IsTargetModeUsingHbaApiBoardNum(int)
{
    return 0;  // on Linux, no port works as a SCSI target
}

int IsTargetModeUsingWWN(const HBA_NAME*)
{
    return 0;  // on Linux, no port works as a SCSI target
}

int UpdateTargetModeInBoardMap()
{
    return 0;  // there is nothing to update: on Linux, no port works as a SCSI target
}

// ---- Names and channels

int ValidateWwn(const HBA_NAME* name)
{
    if (!name)
        return RM_STATUS_ERROR_WWN_FORMAT;
    // The first 4 bits of a WWN are its format (NAA). Only format 1 has further fixed bits.
    const int format = name->wwn[0] >> 4;
    switch (format) {
        case 0x1:  // the name consists of the bytes 10 00 and an IEEE address of 6 bytes
            return name->wwn[0] == 0x10 && name->wwn[1] == 0 ? RM_STATUS_OK : RM_STATUS_ERROR_WWN_FORMAT;
        case 0x2:  // IEEE extended
        case 0x3:  // locally assigned
        case 0x5:  // IEEE registered
        case 0xC:  // formats C to F: made from an EUI-64 address
        case 0xD:
        case 0xE:
        case 0xF:
            return RM_STATUS_OK;
        default:  // not a format for 8 bytes; for example, names of format 6 have 16 bytes
            return RM_STATUS_ERROR_WWN_FORMAT;
    }
}

// Returns the port's channel on an FCoE chip: 1 for the port with the number "1", and 0 for the other port or an
// unknown number.
int GetHbaChannelNumber(int board)
{
    KdlVpdInfo vpd;
    return readVpd(board, vpd) && strncmp(vpd.port, "1", sizeof vpd.port) == 0;
}

bool IsDovovePort(const HBA_NAME* port)
{
    return (port->wwn[2] << 16 | port->wwn[3] << 8 | port->wwn[4]) == MAKER_COMPANY_ID;
}

// Always returns true, also for the ports of other manufacturers.
bool IsDovoveHBA(const HBA_NAME*)
{
    return true;
}

// Lists the names of all local ports. The first parameter, the name of a host, is not used.
RM_STATUS GetAllNodeAddr(HBA_NAME, RM_NodeAddrList* list)
{
    uint32_t count = GetLocalDovovePortCount();
    const uint32_t capacity = std::exchange(list->count, count);
    if (capacity < count)
        return RM_STATUS_ERROR_BUFFER_TOO_SMALL;
    std::vector<uint32_t> boards(count + 1);  // at least one entry, because data() of an empty vector can return null
    const RM_STATUS status = GetAllLocalHBAInstances(&count, boards.data());
    if (status != RM_STATUS_OK)
        return status;
    boards.resize(count);
    list->count = 0;
    for (uint32_t board : boards) {
        // The name is zero if it could not be read when the board map was built.
        HBA_NAME name;
        if (RizGetWwpn(int(board), &name) == RM_STATUS_OK && !(name == HBA_NAME{}))
            list->ports[list->count++] = name;
    }
    return RM_STATUS_OK;
}
