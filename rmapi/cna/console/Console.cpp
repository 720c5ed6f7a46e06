#include "rmapi/cna/console/Console.h"

#include "rmapi/cna/console/Listing.h"
#include "rmapi/cna/console/Routines.h"

namespace {

// The six arguments of a command, as texts and as numbers. The first argument has the index 1; the element 0 is not
// used.
using Texts = const char* [7];
using Numbers = int32_t[7];

struct Command {
    uint32_t code;
    RM_STATUS (*run)(const Texts& t, const Numbers& n);
};

// Calls `routine` with the arguments that follow: t[1] is the first argument as a text, and n[1] is the first argument
// as a number.
// clang-format off
#define COMMAND(code, routine, ...) \
    {code, []([[maybe_unused]] const Texts& t, [[maybe_unused]] const Numbers& n) { return routine(__VA_ARGS__); }}
// clang-format on

constexpr Command COMMANDS[] = {
    COMMAND(1, MALTST_EnumerateBandcores),
    COMMAND(2, MALTST_EnumerateHba, n[1], MAL_PORT_CONFIGURATIONS),
    COMMAND(3, MALTST_EnumerateHba, n[1], MAL_NIC_FUNCTIONS),
    COMMAND(4, MALTST_EnumerateHba, n[1], MAL_ISCSI_FUNCTIONS),
    COMMAND(5, MALTST_EnumerateHba, n[1], MAL_LOGICAL),
    COMMAND(6, MALTST_EnumerateTargets, n[1]),
    COMMAND(7, MALTST_EnumerateSendTargetPortals, n[1]),
    COMMAND(8, MALTST_EnumerateTargetSubGroup, n[1], MAL_SESSIONS),
    COMMAND(9, MALTST_EnumerateTargetSubGroup, n[1], MAL_TARGET_PORTALS),
    COMMAND(10, MALTST_EnumerateTargetSubGroup, n[1], MAL_LUNS),
    COMMAND(11, MALTST_EnumerateExtFatModules, n[1]),
    COMMAND(12, MALTST_EnumerateChannels, n[1]),
    COMMAND(20, MALTST_GetBandcoreProp, n[1]),
    COMMAND(21, MALTST_GetEventLog, n[1], n[2]),
    COMMAND(22, MALTST_ClearEventLog, n[1]),
    COMMAND(23, MALTST_DownloadFW, n[1], t[2]),
    COMMAND(24, MALTST_GetFatData, n[1], t[2]),
    COMMAND(25, MALTST_ClearFatData, n[1]),
    COMMAND(26, MALTST_EnterLoopbackMode, n[1], n[2], n[3], n[4]),
    COMMAND(27, MALTST_ExitLoopbackMode, n[1], n[2], n[3]),
    COMMAND(30, MALTST_GetPortPhyProp, n[1]),
    COMMAND(31, MALTST_SetPortPhyProp, n[1], t[2], t[3]),
    COMMAND(32, MALTST_GetiSCSIPhyProp, n[1]),
    COMMAND(33, MALTST_SetiSCSIPhyProp, n[1], t[2], t[3]),
    COMMAND(34, MALTST_GetNicPhyProp, n[1]),
    COMMAND(35, MALTST_SetNicPhyProp, n[1], t[2], t[3]),
    COMMAND(36, MALTST_GetTcpIpConfig, n[1]),
    COMMAND(37, MALTST_SetTcpIpConfig, n[1], t[2], t[3]),
    COMMAND(38, MALTST_GetiSCSINicConfig, n[1]),
    COMMAND(40, MALTST_GetiSCSILogProp, n[1]),
    COMMAND(41, MALTST_SetiSCSILogProp, n[1], t[2], t[3]),
    COMMAND(42, MALTST_SetiSCSILoginOpt, n[1], t[2], t[3]),
    COMMAND(43, MALTST_SetiSCSIAuthOpt, n[1], t[2], t[3]),
    COMMAND(44, MALTST_GetiSCSIStats, n[1]),
    COMMAND(45, MALTST_GetSTP, n[1], n[2]),
    COMMAND(46, MALTST_AddSTP, n[1], t[2], t[3]),
    COMMAND(47, MALTST_DelSTP, n[1], n[2]),
    COMMAND(50, MALTST_GetSTPProp, n[1]),
    COMMAND(51, MALTST_SetSTPLoginOpt, n[1], t[2], t[3]),
    COMMAND(52, MALTST_SetSTPAuthOpt, n[1], t[2], t[3]),
    COMMAND(60, MALTST_AddTarget, n[1], t[2], t[3], n[4]),
    COMMAND(61, MALTST_DelTarget, n[1], n[2]),
    COMMAND(62, MALTST_RefreshTargets, n[1]),
    COMMAND(63, MALTST_DiscoverTargets, n[1]),
    COMMAND(70, MALTST_GetTargetProp, n[1]),
    COMMAND(71, MALTST_SetTargetProp, n[1], t[2], t[3]),
    COMMAND(72, MALTST_SetTargetLoginOpt, n[1], t[2], t[3]),
    COMMAND(73, MALTST_SetTargetAuthOpt, n[1], t[2], t[3]),
    COMMAND(74, MALTST_TargetLogin, n[1], t[2], n[3], t[4], n[5]),
    COMMAND(75, MALTST_TargetLogout, n[1], n[2]),
    COMMAND(76, MALTST_RescanLuns, n[1]),
    COMMAND(80, MALTST_GetSessionProp, n[1]),
    COMMAND(81, MALTST_GetLunProp, n[1]),
    COMMAND(82, MALTST_SetiSCSIBoot, n[1], n[2]),
    COMMAND(100, MALTST_GetLldpProp, n[1]),
    COMMAND(101, MALTST_SetLldpProp, n[1], t[2], t[3]),
    COMMAND(102, MALTST_GetDcbxProp, n[1]),
    COMMAND(103, MALTST_SetDcbxProp, n[1], t[2], t[3]),
    COMMAND(104, MALTST_GetPfcProp, n[1]),
    COMMAND(105, MALTST_SetPfcProp, n[1], t[2], t[3]),
    COMMAND(106, MALTST_GetPGProp, n[1], n[2]),
    COMMAND(107, MALTST_SetPGProp, n[1], t[2], t[3]),
    COMMAND(108, MALTST_SetPGPriorities, n[1], n[2], t[3]),
    COMMAND(109, MALTST_SetPGBandwidths, n[1], n[2], t[3]),
    COMMAND(110, MALTST_GetAppTlvControlBits, n[1]),
    COMMAND(111, MALTST_SetAppTlvControlBit, n[1], t[2], t[3]),
    COMMAND(112, MALTST_GetAppTlv, n[1], n[2]),
    COMMAND(113, MALTST_AddAppTlv, n[1], n[2], n[3], n[4], n[5]),
    COMMAND(114, MALTST_DelAppTlv, n[1]),
    COMMAND(210, MALTST_GetAdapterPersonalityInfo, n[1]),
    COMMAND(211, MALTST_ChangeAdapterPersonality, n[1], t[2]),
    COMMAND(335, MALTST_EraseConfiguration, n[1]),
    COMMAND(371, MALTST_Ping, n[1], t[2]),
    COMMAND(381, MALTST_GetiSNSProperties, n[1]),
    COMMAND(382, MALTST_AddiSNSServer, n[1], t[2], t[3]),
    COMMAND(383, MALTST_DeliSNSServer, n[1], n[2]),
    COMMAND(384, MALTST_SetiSNSState, n[1], n[2]),
    COMMAND(385, MALTST_DiscoveriSNSServers, n[1]),
    COMMAND(391, MALTST_GetArpTable, n[1], n[2]),
    COMMAND(392, MALTST_AddArpTableEntry, n[1], t[2], t[3]),
    COMMAND(393, MALTST_DelArpTableEntry, n[1], n[2]),
    COMMAND(394, MALTST_GetRouteTable, n[1], n[2]),
    COMMAND(395, MALTST_AddRouteTableEntry, n[1], t[2], t[3], t[4]),
    COMMAND(396, MALTST_DelRouteTableEntry, n[1], n[2]),
    COMMAND(400, MALTST_GetExtFatData, n[1]),
    COMMAND(401, MALTST_SetExtFatModule, n[1], t[2], n[3], n[4], n[5]),
    COMMAND(402, MALTST_EnableLoggingAllModules, n[1], n[2], n[3], n[4], n[5], n[6]),
    COMMAND(403, MALTST_DisableLoggingAllModules, n[1], n[2], n[3], n[4], n[5]),
    COMMAND(404, MALTST_SetDefaultLoggingConfig, n[1]),
    COMMAND(405, MALTST_RetrieveArmLog, n[1], t[2], t[3]),
    COMMAND(409, MALTST_RetrieveCoreDump, n[1], t[2], t[3]),
    COMMAND(410, MALTST_10GBaseT_GetAttributes, n[1]),
    COMMAND(411, MALTST_10GBaseT_GetStatistics, n[1]),
    COMMAND(412, MALTST_10GBaseT_GetSelfTestResult, n[1]),
    COMMAND(413, MALTST_10GBaseT_GetTDRTestResult, n[1]),
    COMMAND(414, MALTST_10GBaseT_SetCableNVP, n[1], n[2]),
    COMMAND(415, MALTST_10GBaseT_RunMDIOSelfTest, n[1]),
    COMMAND(416, MALTST_10GBaseT_RunTDRTest, n[1]),
    COMMAND(420, MALTST_CM_GetChannelMgmtCnaInfo, n[1]),
    COMMAND(421, MALTST_CM_GetChannelMgmtChannelInfo, n[1]),
    COMMAND(422, MALTST_CM_GetChannelMgmtPortInfo, n[1]),
    COMMAND(423, MALTST_CM_SetChannelMgmtCnaInfo, n[1], t[2], t[3]),
    COMMAND(424, MALTST_CM_SetChannelMgmtChannelInfo, n[1], t[2], t[3]),
    COMMAND(430, MALTST_SetMaxFunctionNumber, n[1], n[2]),
};

int32_t parseNumber(const char* text)
{
    const bool isHexadecimal = text[0] == '0' && (text[1] == 'x' || text[1] == 'X');
    return isHexadecimal ? int32_t(strtoull(text, nullptr, 16)) : parseDecimal(text);
}

}  // namespace

// Runs the command with the number `code`. Its arguments are texts, and each command uses them as texts or numbers.
RM_STATUS CRM_MalTest(int, uint32_t code, const char* first, const char* second, const char* third, const char* fourth,
                      const char* fifth, const char* sixth)
{
    Texts texts = {"", first, second, third, fourth, fifth, sixth};  // texts[1] is the first argument
    Numbers numbers;
    for (size_t i = 0; i < std::size(texts); ++i) {
        texts[i] = texts[i] ? texts[i] : "";  // the caller can pass null for an argument
        numbers[i] = parseNumber(texts[i]);
    }
    for (const Command& command : COMMANDS)
        if (command.code == code)
            return command.run(texts, numbers);
    return RM_STATUS_ERROR_INVALID_ARG;
}
