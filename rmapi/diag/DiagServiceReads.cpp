// The functions of the diagnostics service that read data of a port or set its beacon. They run on the thread of the
// caller.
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

// Calls operation(board) if the port supports diagnostics and is not running a test. The public functions do not all
// have the same unsupportedStatus.
template <typename Operation>
static RM_STATUS runIfPortIsIdle(const CRizDiagnostics::Queue& queue, RM_STATUS unsupportedStatus, Operation operation)
{
    if (!queue)
        return RM_STATUS_ERROR_NOT_DOVOVE_PORT;
    if (const RM_STATUS failed = queue->CheckDiagnosticsSupport(unsupportedStatus))
        return failed;
    if (queue->IsRunningDiagnostic())
        return RM_STATUS_ERROR_TEST_RUNNING;
    return operation(queue->GetBoardNumber());
}

// Acquires the semaphore of the port, and calls operation(board) unless the adapter is overheated.
template <typename Operation>
static RM_STATUS runWithSemaphore(int board, Operation operation)
{
    const AdapterLock lock(board);
    if (!lock)
        return RM_STATUS_ERROR_HBA_BUSY;
    uint32_t temperature = 0;  // GetBoardTemp() stores TEMPERATURE_CRITICAL instead if the adapter is overheated
    GetBoardTemp(board, &temperature);
    if (temperature == TEMPERATURE_CRITICAL)
        return RM_STATUS_ERROR_HBA_OVERHEAT;
    return operation(board);
}

// Like runIfPortIsIdle(), but acquires the semaphore of the port before the operation.
template <typename Operation>
static RM_STATUS runWithSemaphoreIfPortIsIdle(const CRizDiagnostics::Queue& queue, RM_STATUS unsupportedStatus,
                                              Operation operation)
{
    return runIfPortIsIdle(queue, unsupportedStatus, [&](int board) { return runWithSemaphore(board, operation); });
}

// ---- PCI registers

constexpr uint32_t CONVENTIONAL_SPACE_SIZE = sizeof(RM_PCI_REGISTERS);

// Returns the size of the record that a caller receives if it requests `count` bytes of registers, or 0 if the port is
// unknown. The record can be larger than `count` (see Diagnostics.h).
static uint32_t getRegisterRecordSize(int board, uint32_t count)
{
    if (count <= CONVENTIONAL_SPACE_SIZE)
        return CONVENTIONAL_SPACE_SIZE;
    const int bus = IsPCIExpressUsingBoardNum(board);
    if (bus == BUS_UNKNOWN)
        return 0;
    // Adapters older than these two families have only the conventional registers. For newer adapters, callers read the
    // other registers with DiagReadPCIExpressRegisters() instead.
    const bool hasLargeRecord = bus == BUS_CASKEL || bus == BUS_PELLIX;
    return hasLargeRecord ? sizeof(PcieConfigRecord) : CONVENTIONAL_SPACE_SIZE;
}

// Reads `count` bytes of registers, and copies a whole record to the buffer. The rest of the record is 0.
static RM_STATUS readRegisters(int board, uint32_t offset, void* buffer, uint32_t count, uint32_t recordSize)
{
    if (count > recordSize)
        return RM_STATUS_ERROR_INVALID_ARG;
    PcieConfigRecord registers{};
    if (KDL_ReadPciCfg(board, registers.bytes, offset, count) != KDL_OK)
        return RM_STATUS_ERROR;
    memcpy(buffer, registers.bytes, recordSize);
    return RM_STATUS_OK;
}

RM_STATUS CRizDiagnostics::DiagReadPCIRegisters(HBA_NAME port, uint32_t offset, void* buffer, uint32_t count)
{
    return runIfPortIsIdle(AdapterDiagnosticLookup(port), RM_STATUS_ERROR_NO_DIAGNOSTICS, [&](int board) -> RM_STATUS {
        const uint32_t recordSize = getRegisterRecordSize(board, count);
        const bool isPortUnknown = recordSize == 0;
        if (isPortUnknown)
            return RM_STATUS_ERROR_INVALID_HANDLE;
        const AdapterLock lock(board);
        if (!lock)
            return RM_STATUS_ERROR_HBA_BUSY;
        return readRegisters(board, offset, buffer, count, recordSize);
    });
}

RM_STATUS CRizDiagnostics::DiagReadPCIRegistersV2(HBA_NAME port, uint32_t offset, void* buffer, uint32_t count)
{
    return runWithSemaphoreIfPortIsIdle(AdapterDiagnosticLookup(port), RM_STATUS_ERROR_NO_DIAGNOSTICS, [&](int board) {
        const uint32_t recordSize = getRegisterRecordSize(board, count);
        const bool isPortUnknown = recordSize == 0;
        return isPortUnknown ? RM_STATUS_ERROR_NOT_DOVOVE_PORT
                             : readRegisters(board, offset, buffer, count, recordSize);
    });
}

constexpr uint32_t EXPRESS_SPACE_SIZE = 4096;

// Reads the whole configuration space of a PCI Express adapter. If this read fails, reads only the first
// CONVENTIONAL_SPACE_SIZE bytes, and sets the other bytes to 0.
static RM_STATUS readPciExpressConfigSpace(int board, uint8_t (&space)[EXPRESS_SPACE_SIZE])
{
    if (KDL_ReadPciCfg(board, space, 0, sizeof space) == KDL_OK)
        return RM_STATUS_OK;
    std::ranges::fill(space, 0);
    return KDL_ReadPciCfg(board, space, 0, CONVENTIONAL_SPACE_SIZE) == KDL_OK ? RM_STATUS_OK : RM_STATUS_ERROR;
}

RM_STATUS CRizDiagnostics::DiagReadPCIExpressRegisters(HBA_NAME port, uint32_t offset, void* record, uint32_t length)
{
    constexpr uint32_t HEADER_SIZE = 64;
    const Queue queue = AdapterDiagnosticLookup(port);
    if (!queue)  // runIfPortIsIdle() would return another status for an unknown port
        return RM_STATUS_ERROR;
    return runIfPortIsIdle(queue, RM_STATUS_ERROR_NO_DIAGNOSTICS, [&](int board) -> RM_STATUS {
        if (!record || length < HEADER_SIZE || length > EXPRESS_SPACE_SIZE || length % sizeof(uint32_t))
            return RM_STATUS_ERROR_INVALID_ARG;
        if (offset != 0)
            return RM_STATUS_ERROR_NOT_SUPPORTED;

        // The driver library cannot read NIC and iSCSI functions. The management service reads their registers.
        uint8_t space[EXPRESS_SPACE_SIZE] = {};
        const bool isNicOrIscsi = hasFeature(port, FEATURE_CNA_NIC_OR_ISCSI);
        if (isNicOrIscsi) {
            if (RizCNAReadPCIRegisters(port, space, CONVENTIONAL_SPACE_SIZE) != RM_STATUS_OK)
                return RM_STATUS_ERROR;
        } else if (const RM_STATUS failed =
                       runWithSemaphore(board, [&](int) { return readPciExpressConfigSpace(board, space); })) {
            return failed;
        }
        // For a NIC or iSCSI port, only the first CONVENTIONAL_SPACE_SIZE bytes were read. For all other ports, the
        // length that the caller requests decides which registers the record contains.
        const uint32_t usedSize = isNicOrIscsi ? CONVENTIONAL_SPACE_SIZE : length;
        PcieConfigRecord selected{};
        const int status = CopyToPcieConfig(board, &selected, space, usedSize);
        // CopyToPcieConfig() fails if the adapter has no list of PCI capabilities. Before that, it has already copied
        // the standard header. The caller receives this header together with the failure.
        memcpy(record, &selected, std::min<size_t>(length, sizeof selected));
        return RM_STATUS(status);
    });
}

// The functions for programs in flash and for the loop map return this status if the port does not support diagnostics.
constexpr RM_STATUS STATUS_IF_UNSUPPORTED = RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;

// ---- Programs in flash

static RM_FLASHLOADLIST_ENTRY createLoadListEntry(const LoadListEntry& program, bool isWakeupImage)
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
    const Queue queue = AdapterDiagnosticLookup(port);
    return runWithSemaphoreIfPortIsIdle(queue, STATUS_IF_UNSUPPORTED, [&](int board) {
        LoadList programs{};
        if (ReadFlashLoadList(board, &programs) != 0)
            return RM_STATUS_ERROR;
        for (uint32_t i = 0; i < programs.count; ++i) {
            // The results of IsWakeupImage(). Any other result is a failure.
            constexpr uint32_t NO_WAKEUP_IMAGE = 0, WAKEUP_IMAGE = 1;
            const uint32_t result = IsWakeupImage(board, &programs.entries[i].id);
            if (result != NO_WAKEUP_IMAGE && result != WAKEUP_IMAGE)
                return RM_STATUS_ERROR;
            list->entries[i] = createLoadListEntry(programs.entries[i], result == WAKEUP_IMAGE);
        }
        list->count = programs.count;
        return RM_STATUS_OK;
    });
}

RM_STATUS CRizDiagnostics::DiagGetWakeupParams(HBA_NAME port, RM_WAKEUP_PARAMS* params)
{
    const Queue queue = AdapterDiagnosticLookup(port);
    return runWithSemaphoreIfPortIsIdle(queue, STATUS_IF_UNSUPPORTED, [&](int board) {
        WakeupRecord record{};
        if (ReadWakeupParms(board, &record) != 0)
            return RM_STATUS_ERROR;
        static_assert(sizeof record == sizeof params->words);
        memcpy(params->words, &record, sizeof record);
        params->hasExpansionRom = HasExpansionRom(AdapterFamily(board)) == 0;  // 0 means yes
        return RM_STATUS_OK;
    });
}

// ---- Loop map

RM_STATUS CRizDiagnostics::DiagGetLoopMap(HBA_NAME port, _RM_LOOPMAP* map)
{
    constexpr uint8_t NO_PORT = 0xFF;
    if (hasFeature(port, FEATURE_IS_SLI4_FC_ADAPTER))
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    map->count = 0;
    const Queue queue = AdapterDiagnosticLookup(port);
    return runWithSemaphoreIfPortIsIdle(queue, STATUS_IF_UNSUPPORTED, [&](int board) {
        KdlLinkInfo link{};
        if (KDL_GetLinkInfo(board, &link) != KDL_OK)
            return RM_STATUS_ERROR;
        // The first byte of the map is the number of the addresses that follow.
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
    return runIfPortIsIdle(AdapterDiagnosticLookup(port), RM_STATUS_ERROR_NO_DIAGNOSTICS, [&](int board) {
        constexpr uint8_t WRITE = 1;
        if (IsDrusselUsingBoardNum(board))
            return RizCNABeaconing(port, WRITE, &state);
        const uint8_t newState = state == RM_BEACON_ON ? RM_BEACON_ON : RM_BEACON_OFF;
        return runWithSemaphore(board, [&](int) { return Diag_SetBeaconState(board, newState, seconds); });
    });
}

// Reads whether the beacon of a Fibre Channel port is on. Most blade adapters have no beacon, but report a state
// nevertheless. For these adapters, the function replaces the state with RM_BEACON_UNKNOWN.
static RM_STATUS readBeacon(HBA_NAME port, int board, RM_BEACON_STATE* state)
{
    const RM_STATUS status = runWithSemaphore(board, [&](int) {
        uint8_t beaconState;
        const RM_STATUS readStatus = Diag_GetBeaconState(board, &beaconState);
        *state = beaconState;
        return readStatus;
    });
    if (status != RM_STATUS_OK || *state == RM_BEACON_UNKNOWN)
        return status;
    uint32_t isBlade = 0;
    const RM_STATUS featureStatus = _IntGetHBAFeature(port, FEATURE_BLADE, &isBlade);
    if (featureStatus == RM_STATUS_OK && isBlade == 1 && !isBeaconableBlade(board))
        *state = RM_BEACON_UNKNOWN;
    return featureStatus;
}

// Reads whether the beacon of this port is on. The port can belong to a Fibre Channel adapter or a converged adapter.
RM_STATUS CRizDiagnostics::DiagBeaconState(HBA_NAME port, RM_BEACON_STATE* state)
{
    constexpr uint8_t READ = 0;
    return runIfPortIsIdle(AdapterDiagnosticLookup(port), RM_STATUS_ERROR_NO_DIAGNOSTICS, [&](int board) {
        return IsDrusselUsingBoardNum(board) ? RizCNABeaconing(port, READ, state) : readBeacon(port, board, state);
    });
}
