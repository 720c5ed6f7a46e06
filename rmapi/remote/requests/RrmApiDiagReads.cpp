#include "rmapi/remote/requests/RrmApiDiagReads.h"

#include "RmAttributes.h"
#include "common/AttributeList.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/diag/PciRegisterVersions.h"
#include "rmapi/remote/ct/Request.h"
#include "rmapi/remote/requests/RrmApiAttributes.h"
#include "rmapi/remote/requests/RrmApiNames.h"

constexpr RequestStyle READ = {.noReplyStatus = RM_STATUS_ERROR};

// Each format lists its style, opcode, request size, reply capacity, and offsets of the port and the host (see
// RequestFormat).
constexpr RequestFormat WAKEUP_PARAMS = {READ, 0x184, 124, 172, {4, 12}};
constexpr RequestFormat LOOP_MAP = {READ, 0x185, 124, 624, {4, 12}};
constexpr RequestFormat BEACON_STATE = {READ, 0x186, 124, 112, {4, 12}};
constexpr RequestFormat BEACON = {READ, 0x187, 128, 108};
constexpr RequestFormat REGISTERS = {READ, 0x188, 132, 364, {12, 20}};
constexpr RequestFormat LOAD_LIST = {READ, 0x189, 124, 6512, {4, 12}};
constexpr RequestFormat TIMED_BEACON = {
    .style = READ, .opcode = 0x207, .size = 132, .replyCapacity = 108, .traceName = "RRM_DiagBeaconV2"};

SENT_FIELDS(RM_FLASHLOADLIST_ENTRY, FIELD(words), FIELD(programId), FIELD(description), FIELD(isWakeupImage),
            FIELD(type), FIELD(revision))

// ---- PCI registers

// Reads the first `size` bytes of the PCI registers into `words`. Fails if `words` is null.
static RM_STATUS readPciRegisters(HBA_NAME host, HBA_NAME port, uint32_t* words, uint32_t size,
                                  const char* callerName = __builtin_FUNCTION())
{
    constexpr uint32_t WANTED_SIZE = 8;  // offset in the payload
    return Request(REGISTERS.withReplyCapacity(CT_GS3_REPLY_DATA + size), host, port, callerName)
        .writeWord(WANTED_SIZE, size)
        .readWords(FIRST_FIELD, words, size / sizeof *words);
}

RM_STATUS RRM_DiagReadPCIRegisters(HBA_NAME host, HBA_NAME port, RM_PCI_REGISTERS* registers)
{
    return readPciRegisters(host, port, registers ? registers->words : nullptr, sizeof *registers);
}

static int32_t findPciExpressBusKind(const AttributeValues& adapter)
{
    constexpr int32_t UNKNOWN_KIND = 0;
    // Usually, the device ID determines the type of PCI Express. These two models are exceptions.
    const std::string_view model = adapter.text(VpdModelName);
    if (model == "KZ74444ExDC-E" || model == "KZ7434Ex-E")
        return BUS_CASKEL;
    const std::optional<uint32_t> device = adapter.findNumber32(DeviceId);
    if (!device)
        return UNKNOWN_KIND;
    // Despite its name, this function returns the kind of the bus, for example BUS_CASKEL.
    return IsPCIExpressUsingDeviceID(*device);
}

// Stores the type of PCI Express of a remote adapter in `kind`, which must be 0 before the call. `kind` remains 0 if
// only the conventional registers can be read (FEATURE_PCIREGS is not 1).
//
// Returns RM_STATUS_ERROR_NOT_SUPPORTED if the attributes cannot be read, or if the software of the remote host is too
// old. Returns another error if the feature cannot be read.
static RM_STATUS readPciExpressKind(HBA_NAME host, HBA_NAME port, int32_t& kind)
{
    constexpr uint32_t OLDEST_DIAG_VERSION = 1, FIRST_DIAG_VERSION_WITH_V2 = 2;
    constexpr size_t BLOCK_SIZE = 2864;  // large enough for all attributes of an adapter
    alignas(RM_AttributeBlock) uint8_t block[BLOCK_SIZE];
    uint32_t size = sizeof block;
    const RM_STATUS read = RRM_GetHBAAttributes(host, port, reinterpret_cast<RM_AttributeBlock*>(block), &size);
    // If the adapter is too hot, the agent reports this as an error, but sends the attributes nevertheless.
    const bool hasBlock = read == RM_STATUS_OK || read == RM_STATUS_ERROR_HBA_OVERHEAT;
    const AttributeValues adapter(block, hasBlock ? size : 0);
    // Hosts with the oldest version of the software do not send the attribute DiagVersion.
    const uint32_t version = adapter.number(DiagVersion, OLDEST_DIAG_VERSION);
    if (!hasBlock || version < FIRST_DIAG_VERSION_WITH_V2) {
        trace(TRACE_REMOTE, "RRM_DiagReadPCIRegistersV2: remote host doesn't support");
        return RM_STATUS_ERROR_NOT_SUPPORTED;
    }
    uint32_t isSupported = 0;
    const RM_STATUS status = RRM_GetHBAFeature(host, port, FEATURE_PCIREGS, &isSupported);
    if (status == RM_STATUS_OK && isSupported == 1)
        kind = findPciExpressBusKind(adapter);
    return status;
}

// Returns false if the port is not a NIC or iSCSI function, or if the remote host does not support
// FEATURE_CNA_NIC_OR_ISCSI. Returns true after any other failure.
static bool mayBeNicOrIscsiFunction(HBA_NAME host, HBA_NAME port)
{
    uint32_t isNicOrIscsi = 0;
    const RM_STATUS status = RRM_GetHBAFeature(host, port, FEATURE_CNA_NIC_OR_ISCSI, &isNicOrIscsi);
    if (status == RM_STATUS_OK)
        return isNicOrIscsi == 1;
    return !isNotSupportedByRemote(status);
}

RM_STATUS RRM_DiagReadPCIRegistersV2(HBA_NAME host, HBA_NAME port, RM_PCI_REGISTERS_V2* registers)
{
    if (!registers)
        return RM_STATUS_ERROR_NULL_BUFFER;
    registers->expressKind = 0;
    RM_STATUS status = readPciExpressKind(host, port, registers->expressKind);
    if (status == RM_STATUS_OK)
        status = readPciRegisters(host, port, registers->words, getRegistersSize(registers->expressKind));
    // If the registers could not be read, send the older request, unless the port is a NIC or iSCSI function. These
    // functions do not support the older request.
    return readOlderRegistersOnFailure(
        status, registers, [&] { return mayBeNicOrIscsiFunction(host, port); },
        [&](RM_PCI_REGISTERS* older) { return RRM_DiagReadPCIRegisters(host, port, older); });
}

// ---- Lists that fit into one reply

// Sends the request, and reads a list from the reply. Returns `statusIfTooMany` if the reply contains more entries than
// the record has space for.
template <typename List, typename Convert>
static RM_STATUS sendAndReadList(Request&& request, List* list, RM_STATUS statusIfTooMany, Convert convert)
{
    if (!list)
        return RM_STATUS_ERROR_INVALID_ARG;
    constexpr uint32_t ENTRIES = 8;  // offset in the payload
    uint32_t count = std::size(list->entries);
    const RM_STATUS status = request.readList(
        {.count = FIRST_FIELD, .entries = ENTRIES, .tooSmallStatus = statusIfTooMany}, list->entries, &count, convert);
    if (status == RM_STATUS_OK)
        list->count = count;
    return status;
}

// Lists the programs in the flash memory of an older adapter.
RM_STATUS RRM_DiagGetLoadListParams(HBA_NAME host, HBA_NAME port, RM_FLASHLOADLIST_PARAMS* list)
{
    constexpr RM_STATUS STATUS_IF_TOO_MANY_ENTRIES = RM_STATUS_ERROR;
    return sendAndReadList(Request(LOAD_LIST, host, port), list, STATUS_IF_TOO_MANY_ENTRIES, convertByFields);
}

// Each entry of the loop map has several fields of one byte. But agents send it as one 32-bit number, so its bytes
// arrive in reverse order.
RM_STATUS RRM_DiagGetLoopMap(HBA_NAME host, HBA_NAME port, _RM_LOOPMAP* map)
{
    constexpr RM_STATUS STATUS_IF_TOO_MANY_ENTRIES = RM_STATUS_ERROR_BAD_DATA;
    return sendAndReadList(Request(LOOP_MAP, host, port), map, STATUS_IF_TOO_MANY_ENTRIES, convertByWords);
}

RM_STATUS RRM_DiagGetWakeupParams(HBA_NAME host, HBA_NAME port, RM_WAKEUP_PARAMS* params)
{
    return Request(WAKEUP_PARAMS, host, port).readRecord(FIRST_FIELD, params, convertByWords);
}

// ---- Beacon

// Switches the beacon on or off. The beacon is a light that helps to find the port in its rack.
RM_STATUS RRM_DiagBeacon(HBA_NAME host, HBA_NAME port, RM_BEACON_STATE state)
{
    return Request(BEACON, host, port).writeWord(FIRST_FIELD, state).send();
}

// Like RRM_DiagBeacon(), but can switch the beacon on for a limited time.
RM_STATUS RRM_DiagBeaconV2(HBA_NAME host, HBA_NAME port, RM_BEACON_STATE state, uint16_t seconds)
{
    constexpr uint32_t STATE = 4, SECONDS = 24;                   // offsets in the payload
    constexpr const char* NAME_IN_FIRST_LINE = "RRM_DiagBeacon";  // the first trace line has always contained this name
    // Agents expect the numbers of this request in little-endian byte order.
    return Request(TIMED_BEACON, host, port, NAME_IN_FIRST_LINE)
        .writeWordLe(STATE, state)
        .writeWordLe(SECONDS, seconds)
        .send();
}

RM_STATUS RRM_DiagBeaconState(HBA_NAME host, HBA_NAME port, RM_BEACON_STATE* state)
{
    return Request(BEACON_STATE, host, port).readWord(FIRST_FIELD, state);
}
