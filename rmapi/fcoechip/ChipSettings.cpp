// Settings that both generations of the chip's firmware support.
#include "rmapi/fcoechip/ChipSettings.h"

#include "common/Bytes.h"
#include "common/Log.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/fcoechip/ChipSender.h"
#include "rmapi/fcoechip/ChipSession.h"

// ---- Reading

static RM_STATUS readChipConfigurationOfPort(int board, ZozoviParams& params)
{
    ZozoviConfig config;
    if (const RM_STATUS failed = CRM_ZozoviCmd_GetConfig(board, &config))
        return failed;
    // The printed text must not change. So it names GetHbaChannelNumber(), although readChipChannelNumber() reads the
    // channel now.
    if (isTracing(TRACE_FCOE_CHIP))
        rm_printf("\nCalling GetHbaChannelNumber: Board=%d", board);
    uint32_t channel = 0;
    if (const RM_STATUS failed = readChipChannelNumber(board, channel))
        return failed;
    if (isTracing(TRACE_FCOE_CHIP))
        rm_printf("\n Port=%d", channel);

    params.DcxPresent = config.DcxPresent[channel];
    params.LogConfigSize = config.LogConfigSize;
    params.PanicLogSize = config.PanicLogSize;
    params.FcoeFormatSupported = config.FcoeFormatSupported;
    params.ConfigPauseType = config.Config.PauseType[channel];
    params.ConfigPPPPriority = config.Config.PPPPriority[channel];
    params.ConfigFCoEPriority = config.Config.FCoEPriority[channel];
    params.ConfigUifPortType = config.Config.UifPortType[channel];
    params.FcoeFormat = config.FcoeFormat;
    params.CurrentPauseType = config.Current.PauseType[channel];
    params.CurrentPPPPriority = config.Current.PPPPriority[channel];
    params.CurrentFCoEPriority = config.Current.FCoEPriority[channel];
    params.CurrentUifPortType = config.Current.UifPortType[channel];
    params.FcoeFormatCurrent = config.FcoeFormatCurrent;
    return RM_STATUS_OK;
}

static RM_STATUS readFirmwareVersionAndChipStatus(int board, ZozoviParams& params)
{
    ZozoviInit init;
    if (const RM_STATUS failed = CRM_ZozoviCmd_GetInit(board, &init))
        return failed;
    params.FwVersion = init.FwVersion;
    params.ResetStatus = init.ResetStatus;
    params.MaintStatus = init.MaintStatus;
    params.FwType = init.FwType;
    return RM_STATUS_OK;
}

// Reads the parameters of the chip, and of the port that `board` identifies.
RM_STATUS CRM_GetZozoviParams(int board, ZozoviParams* params, uint32_t switchMode)
{
    if (HBA_NAME port; RizGetWwpn(board, &port) != RM_STATUS_OK)
        return RM_STATUS_ERROR_NOT_DOVOVE_PORT;
    if (const RM_STATUS refused = checkChipFeature(board, FEATURE_CEECONFIG))
        return refused;
    if (!params)
        return RM_STATUS_ERROR_INVALID_ARG;
    const auto read = [&] {
        const RM_STATUS failed = readChipConfigurationOfPort(board, *params);
        return failed ? failed : readFirmwareVersionAndChipStatus(board, *params);
    };
    // The settings can only be read in a ChipSession, which puts the chip into maintenance mode if necessary. If
    // `switchMode` is 0, the caller already has a ChipSession.
    return switchMode ? runInChipSession(board, read) : read();
}

// Converts the parameters that a remote host has sent from big-endian to little-endian words. This host is always
// little-endian.
void CRM_XfrZozoviParams(ZozoviParams* params, const void* reply)
{
    for (size_t offset = 0; offset < sizeof *params; offset += sizeof(uint32_t))
        storeLe(reinterpret_cast<uint8_t*>(params) + offset,
                loadBe<uint32_t>(static_cast<const uint8_t*>(reply) + offset));
}

// ---- Changing

RM_STATUS CRM_SetZozoviParamPause(int board, uint32_t parameter, uint32_t value)
{
    if (parameter != ZOZOVI_PAUSE_TYPE && parameter != ZOZOVI_PPP_PRIORITY)
        return RM_STATUS_ERROR_PARAM_VALUE;
    return runInChipSession(board, [&] {
        ZozoviParams params;
        if (const RM_STATUS failed = CRM_GetZozoviParams(board, &params, /* switchMode */ false))
            return failed;
        // The command always sets both parameters. So the parameter that must not change is sent with its present
        // value.
        if (parameter == ZOZOVI_PAUSE_TYPE)
            params.ConfigPauseType = value;
        else
            params.ConfigPPPPriority = value;
        return chip::sendAndCheckStatus(board, chip::SET_PAUSE, {params.ConfigPauseType, params.ConfigPPPPriority});
    });
}

static RM_STATUS writeChipSetting(int board, const ChipCommand& command, uint32_t value)
{
    return runInChipSession(board, [&] { return chip::sendAndCheckStatus(board, command, {value}); });
}

// Changes the priority of FCoE frames (their "class of service").
RM_STATUS CRM_SetZozoviParamFcoeCos(int board, uint32_t value)
{
    return writeChipSetting(board, chip::SET_FCOE_PRIORITY, value);
}

// Changes the type of the Ethernet port: 1 for an access port, 2 for a trunk port.
RM_STATUS CRM_SetZozoviParamUifPortType(int board, uint32_t value)
{
    return writeChipSetting(board, chip::SET_PORT_TYPE, value);
}

// Changes the format of FCoE frames. Only the documentation of the adapter explains the values. This function does not
// check `value`.
RM_STATUS CRM_SetZozoviParamFcoeFormat(int board, uint32_t value)
{
    return writeChipSetting(board, chip::SET_FCOE_FORMAT, value);
}

RM_STATUS CRM_SetZozoviParam(int board, uint32_t parameter, uint32_t value)
{
    if (const RM_STATUS refused = checkChipFeature(board, FEATURE_CEECONFIG))
        return refused;
    switch (parameter) {
        case ZOZOVI_PAUSE_TYPE:
        case ZOZOVI_PPP_PRIORITY:
            return CRM_SetZozoviParamPause(board, parameter, value);
        case ZOZOVI_FCOE_PRIORITY:
            return CRM_SetZozoviParamFcoeCos(board, value);
        case ZOZOVI_PORT_TYPE:
            return CRM_SetZozoviParamUifPortType(board, value);
        case ZOZOVI_FCOE_FORMAT:
            return CRM_SetZozoviParamFcoeFormat(board, value);
        case ZOZOVI_PFC_FLAG:
            return CRM_SetCEEParamPfcFlag(board, value);
        default:
            return RM_STATUS_ERROR_PARAM_VALUE;
    }
}
