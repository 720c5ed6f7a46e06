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

constexpr RequestRow WAKEUP_PARAMS = {READ, 0x184, 124, 172, {4, 12}};
constexpr RequestRow LOOP_MAP = {READ, 0x185, 124, 624, {4, 12}};
constexpr RequestRow BEACON_STATE = {READ, 0x186, 124, 112, {4, 12}};
constexpr RequestRow BEACON = {READ, 0x187, 128, 108};
constexpr RequestRow REGISTERS = {READ, 0x188, 132, 364, {12, 20}};
constexpr RequestRow LOAD_LIST = {READ, 0x189, 124, 6512, {4, 12}};
constexpr RequestRow TIMED_BEACON = {
    .style = READ, .opcode = 0x207, .size = 132, .replyCapacity = 108, .traceName = "RRM_DiagBeaconV2"};

TRAVELS(RM_FLASHLOADLIST_ENTRY, FIELD(words), FIELD(programId), FIELD(description), FIELD(isWakeupImage), FIELD(type),
        FIELD(revision))

// ---- PCI registers

static RM_STATUS readRegisters(HBA_NAME host, HBA_NAME port, uint32_t* words, uint32_t size,
                               const char* builder = __builtin_FUNCTION())
{
    return Request(REGISTERS.withReplyCapacity(CT_GS3_REPLY_DATA + size), host, port, builder)
        .word(8, size)
        .readWords(4, words, size / sizeof *words);
}

RM_STATUS RRM_DiagReadPCIRegisters(HBA_NAME host, HBA_NAME port, RM_PCI_REGISTERS* registers)
{
    return readRegisters(host, port, registers ? registers->words : nullptr, sizeof *registers);
}

static int32_t kindOf(const AttributeValues& adapter)
{
    const std::string_view model = adapter.text(VpdModelName);
    if (model == "KZ74444ExDC-E" || model == "KZ7434Ex-E")  // their device ids do not tell
        return BUS_CASKEL;
    const std::optional<uint32_t> device = adapter.find32(DeviceId);
    return device ? IsPCIExpressUsingDeviceID(*device) : 0;
}

// The reply does not tell the adapter's kind: that is worked out here, from its attributes.
static RM_STATUS findKind(HBA_NAME host, HBA_NAME port, int32_t& kind)
{
    constexpr uint32_t FIRST_WITH_EXPRESS = 2;
    alignas(RM_AttributeBlock) uint8_t block[2864];
    uint32_t size = sizeof block;
    const RM_STATUS read = RRM_GetHBAAttributes(host, port, reinterpret_cast<RM_AttributeBlock*>(block), &size);
    const bool isThere = read == RM_STATUS_OK || read == RM_STATUS_ERROR_HBA_OVERHEAT;
    const AttributeValues adapter(block, isThere ? size : 0);
    if (adapter.number(DiagVersion, 1) < FIRST_WITH_EXPRESS) {
        trace(TRACE_REMOTE, "RRM_DiagReadPCIRegistersV2: remote host doesn't support");
        return RM_STATUS_ERROR_NOT_SUPPORTED;
    }
    uint32_t offered = 0;
    const RM_STATUS status = RRM_GetHBAFeature(host, port, FEATURE_PCIREGS, &offered);
    if (status == RM_STATUS_OK && offered == 1)
        kind = kindOf(adapter);
    return status;
}

RM_STATUS RRM_DiagReadPCIRegistersV2(HBA_NAME host, HBA_NAME port, RM_PCI_REGISTERS_V2* registers)
{
    if (!registers)
        return RM_STATUS_ERROR_NULL_BUFFER;
    registers->expressKind = 0;
    RM_STATUS status = findKind(host, port, registers->expressKind);
    if (status == RM_STATUS_OK)
        status = readRegisters(host, port, registers->words, getRegistersSize(registers->expressKind));
    const auto mayBeNicOrIscsi = [&] {
        uint32_t value = 0;
        const RM_STATUS answer = RRM_GetHBAFeature(host, port, FEATURE_CNA_NIC_OR_ISCSI, &value);
        return answer == RM_STATUS_OK ? value == 1 : !isNotSupportedByRemote(answer);
    };
    return readOlderRegistersOnFailure(status, registers, mayBeNicOrIscsi, [&](RM_PCI_REGISTERS* older) {
        return RRM_DiagReadPCIRegisters(host, port, older);
    });
}

// ---- Lists: a count, then its entries

template <typename List, typename Convert>
static RM_STATUS readCounted(Request&& request, List* list, RM_STATUS tooMany, Convert convert)
{
    if (!list)
        return RM_STATUS_ERROR_INVALID_ARG;
    uint32_t count = std::size(list->entries);
    const RM_STATUS status =
        request.readList({.count = 4, .entries = 8, .tooSmallStatus = tooMany}, list->entries, &count, convert);
    if (status == RM_STATUS_OK)
        list->count = count;
    return status;
}

RM_STATUS RRM_DiagGetLoadListParams(HBA_NAME host, HBA_NAME port, RM_FLASHLOADLIST_PARAMS* list)
{
    return readCounted(Request(LOAD_LIST, host, port), list, RM_STATUS_ERROR, convertByFields);
}

// An entry travels as one number.
RM_STATUS RRM_DiagGetLoopMap(HBA_NAME host, HBA_NAME port, _RM_LOOPMAP* map)
{
    return readCounted(Request(LOOP_MAP, host, port), map, RM_STATUS_ERROR_BAD_DATA, convertByWords);
}

RM_STATUS RRM_DiagGetWakeupParams(HBA_NAME host, HBA_NAME port, RM_WAKEUP_PARAMS* params)
{
    return Request(WAKEUP_PARAMS, host, port).read(4, params, convertByWords);
}

// ---- Beacon

RM_STATUS RRM_DiagBeacon(HBA_NAME host, HBA_NAME port, RM_BEACON_STATE state)
{
    return Request(BEACON, host, port).word(4, state).send();
}

RM_STATUS RRM_DiagBeaconV2(HBA_NAME host, HBA_NAME port, RM_BEACON_STATE state, uint16_t seconds)
{
    return Request(TIMED_BEACON, host, port, "RRM_DiagBeacon").wordLe(4, state).wordLe(24, seconds).send();
}

RM_STATUS RRM_DiagBeaconState(HBA_NAME host, HBA_NAME port, RM_BEACON_STATE* state)
{
    return Request(BEACON_STATE, host, port).readWord(4, state);
}
