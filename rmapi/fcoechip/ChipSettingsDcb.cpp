// Settings that only firmware of the second generation supports: DCB, FIP and the list of FCoE forwarders.
#include <algorithm>
#include <array>
#include <memory>
#include <new>

#include "common/Bytes.h"
#include "rmapi/fcoechip/ChipSender.h"
#include "rmapi/fcoechip/ChipSession.h"
#include "rmapi/fcoechip/ChipSettings.h"

using namespace chip;

// The next two functions write 1 to the field `version` of the caller's record. If the record does not have this field,
// pass NO_VERSION_FIELD.
static constexpr uint32_t* NO_VERSION_FIELD = nullptr;

// Calls commands() in a chip session, if the chip has firmware of the second generation. Writes the version field even
// if the firmware is too old.
template <typename Commands>
static RM_STATUS checkChipFirmwareAndRunInSession(int board, uint32_t* versionField, Commands commands)
{
    constexpr uint32_t RECORD_VERSION = 1;
    // This checks the adapter. The version of the chip's firmware can only be read in a chip session, see below.
    if (const RM_STATUS refused = checkChipFeature(board, FEATURE_CEECONFIG))
        return refused;
    return runInChipSession(board, [&]() -> RM_STATUS {
        if (versionField)
            *versionField = RECORD_VERSION;
        if (!CheckForTamrelPhase2Fw(board))
            return RM_STATUS_ERROR_HW_NOT_SUPPORTED;
        return commands();
    });
}

// Like checkChipFirmwareAndRunInSession(), but calls commands(channel). `channel` is the channel of the chip that
// belongs to the port.
template <typename Commands>
static RM_STATUS runInChipSessionWithChannelOfPort(int board, uint32_t* versionField, Commands commands)
{
    return checkChipFirmwareAndRunInSession(board, versionField, [&] {
        uint32_t channel = 0;
        const RM_STATUS failed = readChipChannelNumber(board, channel);
        return failed ? failed : commands(channel);
    });
}

// ---- PFC and DCBX

// Reads two additional settings of the chip: the PFC flag and the DCBX mode.
RM_STATUS CRM_GetAddlParams(int board, AddlCeeParams* params)
{
    return checkChipFirmwareAndRunInSession(board, /* output */ &params->version, [&]() -> RM_STATUS {
        // The response has 8 bytes, but the chip only accepts a buffer size of 12 bytes. So `mode` has a second
        // element, in case the chip really writes 12 bytes.
        constexpr uint32_t ACCEPTED_BUFFER_SIZE = 12;
        static constexpr uint32_t MODE_ARGUMENTS[] = {NO_SELECTOR, ACCEPTED_BUFFER_SIZE};
        Value flag;
        Value mode[2]{};
        if (const RM_STATUS failed = requestData<GET_PFC_FLAG>(board, NO_SELECTOR, &flag))
            return failed;
        if (const RM_STATUS failed = send(board, GET_DCBX_MODE, MODE_ARGUMENTS, mode, sizeof *mode))
            return failed;
        *params = {.version = params->version, .PfcFlag = uint8_t(flag.value), .DcbxMode = mode->value};
        return RM_STATUS_OK;
    });
}

// Enables (1) or disables (0) priority flow control (PFC).
RM_STATUS CRM_SetCEEParamPfcFlag(int board, uint32_t flag)
{
    return checkChipFirmwareAndRunInSession(board, NO_VERSION_FIELD,
                                            [&] { return sendAndCheckStatus(board, SET_PFC_FLAG, {flag}); });
}

// ---- Priority groups

// Reads the priority groups. Each group has a share of the bandwidth.
RM_STATUS CRM_GetEtsPgInfo(int board, EtsPgInfo* info)
{
    return checkChipFirmwareAndRunInSession(board, NO_VERSION_FIELD, [&]() -> RM_STATUS {
        struct {
            uint32_t status, groupCount, inSync;
            EtsPgSetting operational, configured;
            uint32_t priorities[8];
        } response;
        if (const RM_STATUS failed = requestData<GET_ETS>(board, NO_SELECTOR, &response))
            return failed;
        // The record also has the members `fixed` and `fixed2`, which the chip does not report. Callers always receive
        // the same numbers in them, whose meaning is unknown.
        *info = {.groupCount = response.groupCount,
                 .inSync = response.inSync,
                 .operational = response.operational,
                 .configured = response.configured,
                 .fixed = {1, 2},
                 .fixed2 = {2, 3, 3}};
        std::ranges::transform(response.priorities, info->priorities, [](uint32_t word) { return uint8_t(word); });
        return RM_STATUS_OK;
    });
}

static bool arePriorityGroupsValid(const EtsPgSetting& groups)
{
    constexpr uint32_t GROUPS = 3, WHOLE_BANDWIDTH = 100;  // in percent
    // Both arrays have one element for each group. Bit n of an element of `priorities` stands for priority n.
    const uint8_t *shares = groups.PgBandwidth, *priorities = groups.PgBitMap;
    const bool isWholeBandwidthShared = shares[0] + shares[1] + shares[2] == WHOLE_BANDWIDTH;
    // A priority should be in one group only. But this function only refuses a priority that is in all three groups. If
    // a priority is in two groups, the chip decides.
    const bool isPriorityInAllGroups = (priorities[0] & priorities[1] & priorities[2]) != 0;
    return groups.groupCount == GROUPS && isWholeBandwidthShared && !isPriorityInAllGroups;
}

// Changes the priority groups. Each group has a share of the bandwidth.
RM_STATUS CRM_SetEtsPgInfo(int board, const EtsPgSetting* groups)
{
    return checkChipFirmwareAndRunInSession(board, NO_VERSION_FIELD, [&]() -> RM_STATUS {
        if (!arePriorityGroupsValid(*groups))
            return RM_STATUS_ERROR_INVALID_ARG;
        // The record of the caller has the same format as the arguments of the command.
        using Arguments = std::array<uint32_t, SET_ETS.argumentCount()>;
        return sendAndCheckStatus(board, SET_ETS, std::bit_cast<Arguments>(*groups));
    });
}

// ---- FIP

// Reads the settings for FIP, the protocol by which a port searches for FCoE forwarders. The members `on` and `off` of
// the record contain the settings with and without FIP.
RM_STATUS CRM_GetFcoeFipParams(int board, FcoeFipParams* params)
{
    return runInChipSessionWithChannelOfPort(board, /* output */ &params->version, [&](uint32_t channel) -> RM_STATUS {
        struct {
            uint32_t status, mode;
            uint8_t values[28];  // an RM_ChipFipOn, or an RM_ChipFipOff if `mode` is 0
        } response;
        if (const RM_STATUS failed = requestData<GET_FIP>(board, channel, &response))
            return failed;
        params->FipMode = uint8_t(response.mode);
        if (response.mode != 0) {
            params->on = loadLe<RM_ChipFipOn>(response.values);
            return RM_STATUS_OK;
        }
        const auto off = loadLe<RM_ChipFipOff>(response.values);
        params->off.FcMap = off.FcMap;
        params->off.value = off.value;
        return RM_STATUS_OK;
    });
}

// Returns a copy of the settings that the caller wants. If the caller has not chosen a kind of MAC addresses, the copy
// selects fabric-provided addresses (FPMA).
static RM_ChipFipOn copyFipSettingsWithDefaults(RM_ChipFipOn settings)
{
    constexpr uint8_t FPMA = 2;
    if (settings.supportedAddressing == 0)
        settings.supportedAddressing = FPMA;
    if (settings.preferredAddressing == 0)
        settings.preferredAddressing = FPMA;
    settings.value = 0xFFFF;  // always the same; the meaning is unknown
    return settings;
}

// Changes the settings for FIP, the protocol by which a port searches for FCoE forwarders. The members `on` and `off`
// of the record contain the settings with and without FIP.
RM_STATUS CRM_SetFcoeFipParams(int board, FcoeFipParams* params)
{
    return runInChipSessionWithChannelOfPort(board, /* output */ &params->version, [&](uint32_t channel) {
        uint32_t arguments[SET_FIP.argumentCount()] = {};
        ByteWriter out(arguments, sizeof arguments);
        out.u32le(params->FipMode);
        out.u32le(channel);
        if (params->FipMode != 0) {
            out.raw(copyFipSettingsWithDefaults(params->on));
        } else {
            out.u32le(params->off.FcMap);
            out.u16le(params->off.value);  // the VLAN ID
        }
        return sendAndCheckStatus(board, SET_FIP, arguments);
    });
}

// ---- Forwarders

namespace {

struct ForwarderHeader {
    uint32_t status, returned, available, value;
};

struct Forwarder {
    uint32_t unused;
    RM_CHIP_FCF_ENTRY entry;
};

}  // namespace

static RM_STATUS readForwarders(int board, uint32_t channel, RM_CHIP_FCF_LIST& list)
{
    const uint64_t size = sizeof(ForwarderHeader) + uint64_t{list.count} * sizeof(Forwarder);
    // An extremely large list is refused in the same way as a lack of memory.
    const std::unique_ptr<uint8_t[]> response(size <= INT32_MAX ? new (std::nothrow) uint8_t[size]() : nullptr);
    if (!response)
        return RM_STATUS_ERROR_NO_RESOURCE;
    if (const RM_STATUS failed = requestData(board, GET_FCF_LIST, channel, response.get(), uint32_t(size)))
        return failed;

    ByteReader in(response.get(), size_t(size));
    const auto header = in.raw<ForwarderHeader>();
    // `available` is the number of forwarders that the chip has found, and `returned` the number in this response.
    if (header.available > list.count) {
        list.count = header.available;
        return RM_STATUS_ERROR_MORE_DATA;
    }
    list.count = std::min(list.count, header.returned);
    list.value = header.value;  // the meaning of this number is unknown
    std::generate_n(list.entries, list.count, [&] { return in.raw<Forwarder>().entry; });
    return RM_STATUS_OK;
}

// Lists the FCoE forwarders (FCFs) that the port has found.
RM_STATUS CRM_GetFcfList(int board, RM_CHIP_FCF_LIST* list)
{
    return runInChipSessionWithChannelOfPort(board, NO_VERSION_FIELD,
                                             [&](uint32_t channel) { return readForwarders(board, channel, *list); });
}
