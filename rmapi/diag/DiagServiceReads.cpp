// What the diagnostics read of a port without a test, and its beacon.
#include <algorithm>

#include "common/Bytes.h"
#include "common/locks/Semaphores.h"
#include "rmapi/adapters/boards/AdapterNames.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/flash/LoadList.h"
#include "rmapi/adapters/flash/Wakeup.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/diag/DiagService.h"
#include "rmapi/diag/Runs.h"

// The two answers for a port without diagnostics.
constexpr RM_STATUS NO_DIAGNOSTICS = RM_STATUS_ERROR_NO_DIAGNOSTICS;
constexpr RM_STATUS NOT_OFFERED = RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;

// work(board) on a port that has diagnostics and runs no test.
template <typename Work>
static RM_STATUS whenIdle(const CRizDiagnostics::Queue& queue, RM_STATUS unavailable, Work work)
{
    if (!queue)
        return RM_STATUS_ERROR_NOT_DOVOVE_PORT;
    const ReadResult<bool> has = queue->HasDiagnostics();
    if (!has || !*has)
        return has ? unavailable : has.status;
    if (queue->IsRunningDiagnostic())
        return RM_STATUS_ERROR_TEST_RUNNING;
    return work(queue->GetBoardNumber());
}

// work(board) under the semaphore of a port that is not overheated.
template <typename Work>
static RM_STATUS onAdapter(int board, Work work)
{
    const AdapterLock lock(board);
    if (!lock)
        return RM_STATUS_ERROR_HBA_BUSY;
    uint32_t temperature = 0;
    GetBoardTemp(board, &temperature);
    if (temperature == TEMPERATURE_CRITICAL)
        return RM_STATUS_ERROR_HBA_OVERHEAT;
    return work(board);
}

template <typename Work>
static RM_STATUS onIdleAdapter(const CRizDiagnostics::Queue& queue, RM_STATUS unavailable, Work work)
{
    return whenIdle(queue, unavailable, [&](int board) { return onAdapter(board, work); });
}

// ---- PCI registers

constexpr uint32_t CONVENTIONAL_SIZE = sizeof(RM_PCI_REGISTERS);

// How many bytes a read of so many hands out; 0 when that depends on a kind of bus that is not known.
static uint32_t registersSize(int board, uint32_t count)
{
    if (count <= CONVENTIONAL_SIZE)
        return CONVENTIONAL_SIZE;
    const int bus = IsPCIExpressUsingBoardNum(board);
    if (bus == BUS_UNKNOWN)
        return 0;
    return bus == BUS_CASKEL || bus == BUS_PELLIX ? sizeof(PcieConfigRecord) : CONVENTIONAL_SIZE;
}

static RM_STATUS readRegisters(int board, uint32_t offset, void* buffer, uint32_t count, uint32_t size)
{
    if (count > size)
        return RM_STATUS_ERROR_INVALID_ARG;
    PcieConfigRecord registers{};
    if (KDL_ReadPciCfg(board, registers.bytes, offset, count) != KDL_OK)
        return RM_STATUS_ERROR;
    memcpy(buffer, registers.bytes, size);
    return RM_STATUS_OK;
}

RM_STATUS CRizDiagnostics::DiagReadPCIRegisters(HBA_NAME port, uint32_t offset, void* buffer, uint32_t count)
{
    return whenIdle(AdapterDiagnosticLookup(port), NO_DIAGNOSTICS, [&](int board) -> RM_STATUS {
        const uint32_t size = registersSize(board, count);
        if (!size)
            return RM_STATUS_ERROR_INVALID_HANDLE;
        const AdapterLock lock(board);
        if (!lock)
            return RM_STATUS_ERROR_HBA_BUSY;
        return readRegisters(board, offset, buffer, count, size);
    });
}

RM_STATUS CRizDiagnostics::DiagReadPCIRegistersV2(HBA_NAME port, uint32_t offset, void* buffer, uint32_t count)
{
    return onIdleAdapter(AdapterDiagnosticLookup(port), NO_DIAGNOSTICS, [&](int board) {
        const uint32_t size = registersSize(board, count);
        return size ? readRegisters(board, offset, buffer, count, size) : RM_STATUS_ERROR_NOT_DOVOVE_PORT;
    });
}

constexpr uint32_t EXPRESS_SPACE_SIZE = 4096;

// All of it, or else its conventional part.
static RM_STATUS readExpressSpace(int board, uint8_t (&space)[EXPRESS_SPACE_SIZE])
{
    if (KDL_ReadPciCfg(board, space, 0, sizeof space) == KDL_OK)
        return RM_STATUS_OK;
    std::ranges::fill(space, 0);
    return KDL_ReadPciCfg(board, space, 0, CONVENTIONAL_SIZE) == KDL_OK ? RM_STATUS_OK : RM_STATUS_ERROR;
}

RM_STATUS CRizDiagnostics::DiagReadPCIExpressRegisters(HBA_NAME port, uint32_t offset, void* record, uint32_t length)
{
    constexpr uint32_t HEADER_SIZE = 64;
    const Queue queue = AdapterDiagnosticLookup(port);
    if (!queue)
        return RM_STATUS_ERROR;
    return whenIdle(queue, NO_DIAGNOSTICS, [&](int board) -> RM_STATUS {
        if (!record || length < HEADER_SIZE || length > EXPRESS_SPACE_SIZE || length % sizeof(uint32_t))
            return RM_STATUS_ERROR_INVALID_ARG;
        if (offset != 0)
            return RM_STATUS_ERROR_NOT_SUPPORTED;

        uint8_t space[EXPRESS_SPACE_SIZE] = {};
        const bool isInModel = hasFeature(port, FEATURE_CNA_NIC_OR_ISCSI);
        if (isInModel) {
            if (RizCNAReadPCIRegisters(port, space, CONVENTIONAL_SIZE) != RM_STATUS_OK)
                return RM_STATUS_ERROR;
        } else if (const RM_STATUS failed = onAdapter(board, [&](int) { return readExpressSpace(board, space); })) {
            return failed;
        }
        PcieConfigRecord selected{};
        const int status = CopyToPcieConfig(board, &selected, space, isInModel ? CONVENTIONAL_SIZE : length);
        memcpy(record, &selected, std::min<size_t>(length, sizeof selected));
        return RM_STATUS(status);
    });
}

// ---- Programs in flash

static RM_FLASHLOADLIST_ENTRY describe(const LoadListEntry& program, bool isWakeupImage)
{
    RM_FLASHLOADLIST_ENTRY entry{};
    static_assert(offsetof(RM_FLASHLOADLIST_ENTRY, isWakeupImage) == sizeof program);
    memcpy(&entry, &program, sizeof program);
    entry.isWakeupImage = isWakeupImage;
    char type[32] = "", revision[32] = "";
    GetProgramTypeString(program.id.words, type);
    ShowEncodedRevHelper(program.id.words, revision);
    copyText(entry.type, type);
    copyText(entry.revision, revision);
    return entry;
}

RM_STATUS CRizDiagnostics::DiagGetLoadListParams(HBA_NAME port, RM_FLASHLOADLIST_PARAMS* list)
{
    static_assert(LOAD_LIST_ENTRIES <= RM_FLASHLOADLIST_MAX);
    return onIdleAdapter(AdapterDiagnosticLookup(port), NOT_OFFERED, [&](int board) {
        LoadList programs{};
        if (ReadFlashLoadList(board, &programs) != 0)
            return RM_STATUS_ERROR;
        for (uint32_t i = 0; i < programs.count; ++i) {
            const uint32_t answer = IsWakeupImage(board, &programs.entries[i].id);
            if (answer > 1)
                return RM_STATUS_ERROR;
            list->entries[i] = describe(programs.entries[i], answer);
        }
        list->count = programs.count;
        return RM_STATUS_OK;
    });
}

RM_STATUS CRizDiagnostics::DiagGetWakeupParams(HBA_NAME port, RM_WAKEUP_PARAMS* params)
{
    return onIdleAdapter(AdapterDiagnosticLookup(port), NOT_OFFERED, [&](int board) {
        WakeupRecord record{};
        if (ReadWakeupParms(board, &record) != 0)
            return RM_STATUS_ERROR;
        static_assert(sizeof record == sizeof params->words);
        memcpy(params->words, &record, sizeof record);
        params->hasExpansionRom = HasExpansionRom(AdapterFamily(board)) == 0;
        return RM_STATUS_OK;
    });
}

// ---- Loop map

RM_STATUS CRizDiagnostics::DiagGetLoopMap(HBA_NAME port, _RM_LOOPMAP* map)
{
    constexpr uint8_t NO_PORT = 0xFF;
    if (hasFeature(port, FEATURE_IS_SLI4_FC_ADAPTER))
        return NOT_OFFERED;
    map->count = 0;
    return onIdleAdapter(AdapterDiagnosticLookup(port), NOT_OFFERED, [&](int board) {
        KdlLinkInfo link{};
        if (KDL_GetLinkInfo(board, &link) != KDL_OK)
            return RM_STATUS_ERROR;
        const size_t count = std::min<size_t>(link.loopMap[0], sizeof link.loopMap - 1);
        for (const uint8_t address : std::span(link.loopMap + 1, count)) {
            const uint8_t kind = address == uint8_t(link.portId) ? RM_LOOPMAP_THIS_PORT : RM_LOOPMAP_OTHER_PORT;
            if (address != NO_PORT)
                map->entries[map->count++] = {.kind = kind, .alpa = address};
        }
        return RM_STATUS_OK;
    });
}

// ---- Beacon

RM_STATUS CRizDiagnostics::DiagBeacon(HBA_NAME port, RM_BEACON_STATE state, uint16_t seconds)
{
    return whenIdle(AdapterDiagnosticLookup(port), NO_DIAGNOSTICS, [&](int board) {
        if (IsDrusselUsingBoardNum(board))
            return RizCNABeaconing(port, 1, &state);
        const uint8_t wanted = state == RM_BEACON_ON ? RM_BEACON_ON : RM_BEACON_OFF;
        return onAdapter(board, [&](int) { return Diag_SetBeaconState(board, wanted, seconds); });
    });
}

// Most blades answer, but have no light.
static RM_STATUS readBeacon(HBA_NAME port, int board, RM_BEACON_STATE* state)
{
    const RM_STATUS status = onAdapter(board, [&](int) {
        uint8_t told;
        const RM_STATUS read = Diag_GetBeaconState(board, &told);
        *state = told;
        return read;
    });
    if (status != RM_STATUS_OK || *state == RM_BEACON_UNKNOWN)
        return status;
    uint32_t isBlade = 0;
    const RM_STATUS lookup = _IntGetHBAFeature(port, FEATURE_BLADE, &isBlade);
    if (lookup == RM_STATUS_OK && isBlade == 1 && !isBeaconableBlade(board))
        *state = RM_BEACON_UNKNOWN;
    return lookup;
}

RM_STATUS CRizDiagnostics::DiagBeaconState(HBA_NAME port, RM_BEACON_STATE* state)
{
    return whenIdle(AdapterDiagnosticLookup(port), NO_DIAGNOSTICS, [&](int board) {
        return IsDrusselUsingBoardNum(board) ? RizCNABeaconing(port, 0, state) : readBeacon(port, board, state);
    });
}
