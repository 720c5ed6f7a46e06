// The commands of the test console for the logs of the firmware, and for the 10GBASE-T interface.
#include <bit>
#include <span>

#include "common/Bytes.h"
#include "common/Log.h"
#include "rmapi/cna/console/Routines.h"

// ---- Logging

// Prints the settings of the log that the firmware of a controller writes.
RM_STATUS MALTST_GetExtFatData(int32_t tag)
{
    MalExtFatData data{};
    if (const RM_STATUS failed = MAL_GetExtFatData(tag, &data))
        return failed;
    rm_printf("LogEntrySize:        %d.\n", data.LogEntrySize);
    rm_printf("LoggingType:         %s\n", data.LoggingType);
    rm_printf("MaxLogEntries:       %d.\n", data.MaxLogEntries);
    rm_printf("MaxLoggingFunctions: %d.\n", data.MaxLoggingFunctions);
    rm_printf("MaxLoggingPorts:     %d.\n", data.MaxLoggingPorts);
    rm_printf("SupportedModes:      %s\n", data.SupportedModes);
    rm_printf("NumSupportedModes:   %d\n", data.modeCount);
    rm_printf("NumSupportedModules: %d\n\n", data.moduleCount);
    for (const MalExtFatModule& module : std::span(data.modules, data.moduleCount)) {
        rm_printf("ModuleString: %s\n", module.ModuleString);
        for (const MalExtFatMode& mode : std::span(module.modes, data.modeCount))
            rm_printf("Mode: %s,\tPortMask: 0x%X, FuncMask: 0x%X, TrcLev: %d.\n", mode.Mode, mode.PortMask,
                      mode.PCIFunctionMask, mode.TraceLevel);
    }
    return RM_STATUS_OK;
}

RM_STATUS MALTST_SetExtFatModule(int32_t tag, const char* mode, uint32_t level, uint32_t ports, uint32_t functions)
{
    MalExtFatModule module{.modes = {{.PortMask = ports, .PCIFunctionMask = functions, .TraceLevel = level}}};
    copyText(module.modes[0].Mode, mode);
    return MAL_SetExtFatModule(tag, &module);
}

// ---- 10GBASE-T

namespace {
struct NamedNumber {
    NamedNumber(const char* label, uint32_t word) : label(label), value(int32_t(word)) {}
    NamedNumber(const char* label, uint64_t counter) : label(label), value(int64_t(counter)) {}

    std::string label;
    long long value;
};

struct ColumnWidths {
    int label, value;
};
constexpr ColumnWidths BIT_COLUMNS = {27, 5}, ATTRIBUTE_COLUMNS = {22, 10}, RESULT_COLUMNS = {25, 10};
}  // namespace

static RM_STATUS printNumbers(const char* heading, ColumnWidths widths, std::initializer_list<NamedNumber> numbers)
{
    rm_printf("%s", heading);
    for (const NamedNumber& number : numbers)
        rm_printf("   %-*s%*lld\n", widths.label, (number.label + ":").c_str(), widths.value, number.value);
    return RM_STATUS_OK;
}

// Prints the status and the signal quality of a twisted-pair port.
RM_STATUS MALTST_10GBaseT_GetAttributes(int32_t tag)
{
    Mal10GBaseTAttributes data{};
    if (const RM_STATUS failed = MAL_10GBaseT_GetAttributes(tag, &data))
        return failed;
    rm_printf(" Status:                 %10d\n", std::bit_cast<int32_t>(data.status));
    printNumbers("", BIT_COLUMNS,
                 {MEMBERS(&data.status, EstimatedLength, reserved1, LinkSpeed1, LinkSpeed2, LinkSpeed3, Advert10GBaseT,
                          Advert1000BaseT, Advert100BaseT, reserved2, MasterSlave1, MasterSlave2, MasterSlave3,
                          reserved3, XAUILinkState, AutoNegStatus, RemoteFaultDetected, AutoNegAbility, LinkState,
                          reserved4, LinkPartnerAutoNegAbility)});
    printNumbers(" Error Rates:\n", ATTRIBUTE_COLUMNS,
                 {MEMBERS(&data, TimeSinceLinkHigh, TimeSinceLinkLow, AverageMSEPairA, AverageMSEPairB, AverageMSEPairC,
                          AverageMSEPairD, LDPCFrameHigh, LDPCFrameLow, PHYCRC8High, PHYCRC8Low)});
    return printNumbers(" Attributes:\n", ATTRIBUTE_COLUMNS,
                        {MEMBERS(&data, Temperature, PairASNR, PairBSNR, PairCSNR, PairDSNR),
                         {"CableNVP", data.NVPValue},
                         {"LinkDownReason", data.PhyLinkDownReason}});
}

// Prints the counters of a twisted-pair port.
RM_STATUS MALTST_10GBaseT_GetStatistics(int32_t tag)
{
    Mal10GBaseTStatistics data{};
    if (const RM_STATUS failed = MAL_10GBaseT_GetStatistics(tag, &data))
        return failed;
    return printNumbers(" Statistics:\n", RESULT_COLUMNS,
                        {MEMBERS(&data, MDIPLLEventCounter, MDI10GLinkupTimeCounter, EMI10GEventCounter,
                                 PHYFrameCounter, MDICRC8Counter)});
}

// Prints the result of the last self-test of a twisted-pair port.
RM_STATUS MALTST_10GBaseT_GetSelfTestResult(int32_t tag)
{
    uint32_t result = 0;
    if (const RM_STATUS failed = MAL_10GBaseT_GetSelfTestResult(tag, &result))
        return failed;
    rm_printf("Self Test Result: %d\n", result);
    return RM_STATUS_OK;
}

// Prints the result of the last cable test (TDR, time-domain reflectometry) of a twisted-pair port. Each of the members
// below gets its own line, with its name and its value.
RM_STATUS MALTST_10GBaseT_GetTDRTestResult(int32_t tag)
{
    Mal10GBaseTTdrResult result{};
    if (const RM_STATUS failed = MAL_10GBaseT_GetTDRResult(tag, &result))
        return failed;
    return printNumbers(" Results:\n", RESULT_COLUMNS,
                        {MEMBERS(&result, PairAResult, PairBResult, PairCResult, PairDResult, PairALengthEstimation,
                                 PairBLengthEstimation, PairCLengthEstimation, PairDLengthEstimation, NVPUsed)});
}
