// CTest runs this file on a simulated host.
#include "rmapi/config/port/FwParams.h"

#include <gmock/gmock.h>

#include <set>
#include <vector>

#include "common/Bytes.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "simulation/testing/LocalAdapters.h"

using testing::ElementsAre;

namespace {

// Commands to the adapter
constexpr int SET_FEATURE = 0x1BF, READ_OBJECT = 0x1AB, WRITE_OBJECT = 0x1AC, READ_CONFIG = 0x0B;

constexpr uint32_t ALL_CALLS = 0;  // for sim::Fault::times
constexpr uint32_t FAILED = 1;     // a status of a command to the adapter

class FwParams : public StartedAdapterTest {
protected:
    // Returns how often a command was sent to the port since sim::resetCallCounts().
    static uint32_t countCommands(const sim::Port& port, int command)
    {
        constexpr char BY_ANY_FUNCTION[] = "";  // of the driver library
        return sim::callCount(port->board, BY_ANY_FUNCTION, command);
    }

    static RM_STATUS setParam(const sim::Port& port, const char* name, int value)
    {
        RM_FwParam param{.value = value};
        copyText(param.name, name);
        return SetFwParam(wwpnOf(port), &param);
    }

    static std::vector<RM_FwParam> listParams(const sim::Port& port)
    {
        constexpr uint32_t CAPACITY = 12;  // there are at most 9 parameters
        std::vector<RM_FwParam> params(CAPACITY);
        uint32_t count = CAPACITY;
        EXPECT_EQ(GetFwParams(wwpnOf(port), params.data(), &count), RM_STATUS_OK);
        params.resize(count);
        return params;
    }
    // Returns the list as a text, for example "FA-PWWN=0 16G-FEC=1 ". If a parameter could not be read, the text
    // contains its status, for example "FA-PWWN:status=2 ".
    static std::string formatList(const sim::Port& port)
    {
        std::string text;
        for (const RM_FwParam& param : listParams(port)) {
            text += param.name;
            text += param.status ? ":status=" + std::to_string(param.status) : "=" + std::to_string(param.value);
            text += ' ';
        }
        return text;
    }
};

}  // namespace

TEST_F(FwParams, ListShowsNewValuesAfterSet)
{
    // The index 1 means the second port of an adapter. The other two adapters have only one port.
    for (const sim::Port* adapter : {&port(DIREZOV_G5, 1), &port(DIREZOV_G6), &port(ZEVUDE, 1), &port(ZEVUDE_PLUS)}) {
        SCOPED_TRACE((*adapter)->modelDescription);

        // Default values
        EXPECT_EQ(formatList(*adapter),
                  "FA-PWWN=0 16G-FEC=1 DYNAMIC-DPORT=0 "
                  "CGN-MODE=0 CGN-DRV-RESPONSE=0 CGN-ACR=0 CGN-BS=0 CGN-BW=18 TOPOLOGY=3 ");

        // Set new values. The value 4 of CGN-MODE stands for a combination of three values, which the list then shows:
        // CGN-MODE=1, CGN-DRV-RESPONSE=1 and CGN-ACR=2.
        EXPECT_EQ(setParam(*adapter, "Fa-Pwwn", 1), RM_STATUS_OK);
        EXPECT_EQ(setParam(*adapter, "16G-FEC", 0), RM_STATUS_OK);
        EXPECT_EQ(setParam(*adapter, "DYNAMIC-DPORT", 1), RM_STATUS_OK);
        EXPECT_EQ(setParam(*adapter, "CGN-MODE", 4), RM_STATUS_OK);
        EXPECT_EQ(setParam(*adapter, "CGN-BS", 9), RM_STATUS_OK);
        EXPECT_EQ(setParam(*adapter, "CGN-BW", 15), RM_STATUS_OK);
        EXPECT_EQ(setParam(*adapter, "TOPOLOGY", 2), RM_STATUS_OK);
        EXPECT_EQ(formatList(*adapter),
                  "FA-PWWN=1 16G-FEC=0 DYNAMIC-DPORT=1 "
                  "CGN-MODE=1 CGN-DRV-RESPONSE=1 CGN-ACR=2 CGN-BS=9 CGN-BW=15 TOPOLOGY=2 ");

        // Set the old values again, with the names in lower case. CGN-MODE 0 does not reset the
        // other congestion parameters.
        EXPECT_EQ(setParam(*adapter, "fa-pwwn", 0), RM_STATUS_OK);
        EXPECT_EQ(setParam(*adapter, "16g-fec", 1), RM_STATUS_OK);
        EXPECT_EQ(setParam(*adapter, "dynamic-dport", 0), RM_STATUS_OK);
        EXPECT_EQ(setParam(*adapter, "cgn-mode", 0), RM_STATUS_OK);
        EXPECT_EQ(setParam(*adapter, "topology", 3), RM_STATUS_OK);
        EXPECT_EQ(formatList(*adapter),
                  "FA-PWWN=0 16G-FEC=1 DYNAMIC-DPORT=0 "
                  "CGN-MODE=0 CGN-DRV-RESPONSE=1 CGN-ACR=2 CGN-BS=9 CGN-BW=15 TOPOLOGY=3 ");
    }
}

TEST_F(FwParams, MarksUnsupportedParamsButOmitsUnsupportedTopology)
{
    // An older adapter supports no parameter at all.
    const std::vector<RM_FwParam> params = listParams(port(PELLIX));
    EXPECT_EQ(params.size(), FW_PARAM_COUNT - 1u) << "the list must not contain the topology";
    for (const RM_FwParam& param : params)
        EXPECT_EQ(param.status, int(RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED)) << param.name;

    // With this setting, a newer adapter does not support the topology. The list contains all other parameters.
    port(DIREZOV_G5).changeSetting("topology", "0");
    EXPECT_EQ(formatList(port(DIREZOV_G5)),
              "FA-PWWN=0 16G-FEC=1 DYNAMIC-DPORT=0 CGN-MODE=0 CGN-DRV-RESPONSE=0 CGN-ACR=0 CGN-BS=0 CGN-BW=18 ");
}

TEST_F(FwParams, LimitsOfTopologyDependOnAdapterAndDriver)
{
    // Codes of topologies. With AUTOMATIC and FAILOVER, the port changes to another topology if the first one fails.
    constexpr int AUTOMATIC = 0, FAILOVER = 1, LOOP = 2, POINT_TO_POINT = 3, UNKNOWN = 4;
    struct Limits {
        int minimum, maximum, defaultValue;
        bool operator==(const Limits&) const = default;
    };
    const auto readLimits = [](const sim::Port& port) {
        RM_FwParam param{"Topology"};
        EXPECT_EQ(GetFwParamDefaultInfo(wwpnOf(port), &param), RM_STATUS_OK);
        EXPECT_EQ(param.activation, PARAM_AFTER_RESET);
        return Limits{param.minimum, param.maximum, param.defaultValue};
    };

    // An older adapter supports failover.
    EXPECT_EQ(readLimits(port(DIREZOV_G5)), (Limits{AUTOMATIC, POINT_TO_POINT, AUTOMATIC}));

    // A newer adapter does not support failover.
    sim::Port& newer = port(DIREZOV_G6);
    EXPECT_EQ(readLimits(newer), (Limits{LOOP, POINT_TO_POINT, POINT_TO_POINT}));
    EXPECT_EQ(setParam(newer, "TOPOLOGY", FAILOVER), RM_STATUS_ERROR_PARAM_VALUE);

    // The newer adapter supports a loop only together with the driver. Now the driver does not support a loop.
    newer->features &= ~KDL_FEATURE_LOOP_TOPOLOGY;
    EXPECT_EQ(readLimits(newer), (Limits{POINT_TO_POINT, POINT_TO_POINT, POINT_TO_POINT}));
    EXPECT_EQ(setParam(newer, "TOPOLOGY", LOOP), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(setParam(newer, "TOPOLOGY", UNKNOWN), RM_STATUS_ERROR_PARAM_VALUE);

    // The older adapter accepts the topology that the newer one has refused.
    EXPECT_EQ(setParam(port(DIREZOV_G5), "TOPOLOGY", FAILOVER), RM_STATUS_OK);
    EXPECT_EQ(listParams(port(DIREZOV_G5)).back().value, FAILOVER);
}

TEST_F(FwParams, SendsNoCommandForInvalidChange)
{
    const sim::Port& adapter = port(DIREZOV_G5);
    const std::string before = formatList(adapter);
    sim::resetCallCounts();
    constexpr struct {
        const char* name;
        int value;
        RM_STATUS expectedStatus;
    } CASES[] = {
        // There are no parameters with the first two names.
        {"LUNS", 1, RM_STATUS_ERROR_INVALID_ARG},
        {"FA", 1, RM_STATUS_ERROR_INVALID_ARG},
        // Only CGN-MODE can change the next two parameters.
        {"CGN-ACR", 1, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED},
        {"CGN-DRV-RESPONSE", 1, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED},
        {"16G-FEC", 256, RM_STATUS_ERROR_PARAM_VALUE},
        {"16G-FEC", -1, RM_STATUS_ERROR_PARAM_VALUE},
        {"CGN-MODE", 6, RM_STATUS_ERROR_INVALID_ARG},
        {"TOPOLOGY", 4, RM_STATUS_ERROR_PARAM_VALUE},
        // The last two parameters already have these values. Only for DYNAMIC-DPORT, this is a failure.
        {"16G-FEC", 1, RM_STATUS_OK},
        {"DYNAMIC-DPORT", 0, RM_STATUS_ERROR_SAME_VALUES},
    };
    for (const auto& row : CASES)
        EXPECT_EQ(setParam(adapter, row.name, row.value), row.expectedStatus) << row.name << " " << row.value;
    EXPECT_EQ(countCommands(adapter, SET_FEATURE), 0u);
    EXPECT_EQ(countCommands(adapter, WRITE_OBJECT), 0u);
    EXPECT_EQ(formatList(adapter), before);
}

TEST_F(FwParams, RefusesValuesOutsideLimits)
{
    // These parameters accept values above their maximum. The first three are enabled by any value from 1 to 255.
    // CGN-MODE accepts more modes than the adapter reports.
    const std::set<std::string> ACCEPT_LARGER_VALUES = {"FA-PWWN", "16G-FEC", "DYNAMIC-DPORT", "CGN-MODE"};
    for (const uint16_t family : {DIREZOV_G5, DIREZOV_G6}) {
        const sim::Port& adapter = port(family);
        SCOPED_TRACE(adapter->modelDescription);
        const std::vector<RM_FwParam> params = listParams(adapter);
        const std::string before = formatList(adapter);
        sim::resetCallCounts();
        for (const RM_FwParam& param : params) {
            EXPECT_NE(setParam(adapter, param.name, param.minimum - 1), RM_STATUS_OK) << param.name;
            if (!ACCEPT_LARGER_VALUES.contains(param.name)) {
                EXPECT_NE(setParam(adapter, param.name, param.maximum + 1), RM_STATUS_OK) << param.name;
            }
        }
        // Two of these parameters again, to check the status, and a name in small letters.
        EXPECT_EQ(setParam(adapter, "CGN-BS", 33), RM_STATUS_ERROR_INVALID_ARG) << "the maximum is 32";
        EXPECT_EQ(setParam(adapter, "cgn-bw", 0), RM_STATUS_ERROR_INVALID_ARG) << "the minimum is 1";
        EXPECT_EQ(countCommands(adapter, SET_FEATURE), 0u);
        EXPECT_EQ(countCommands(adapter, WRITE_OBJECT), 0u);
        EXPECT_EQ(formatList(adapter), before);

        // The limits themselves are valid.
        EXPECT_EQ(setParam(adapter, "CGN-BS", 0), RM_STATUS_OK);
        EXPECT_EQ(setParam(adapter, "CGN-BS", 32), RM_STATUS_OK);
        EXPECT_EQ(setParam(adapter, "CGN-BW", 1), RM_STATUS_OK);
        EXPECT_EQ(setParam(adapter, "CGN-BW", 20), RM_STATUS_OK);
    }
}

TEST_F(FwParams, FailedReadAffectsOnlyParamsFromSameCommand)
{
    // The first list makes the library read which parameters the port supports. The faults below must not affect this
    // step.
    const sim::Port& adapter = port(DIREZOV_G6);
    listParams(adapter);

    // One command reads all congestion parameters, and the other parameters are not affected. If a parameter cannot be
    // read, formatList() returns its status code in place of the value.
    sim::injectFault({.board = adapter->board,
                      .command = READ_OBJECT,
                      .times = ALL_CALLS,
                      .result = KDL_MAILBOX_FAILED,
                      .status = FAILED,
                      .responseStatus = FAILED});
    EXPECT_EQ(formatList(adapter),
              "FA-PWWN=0 16G-FEC=1 DYNAMIC-DPORT=0 "
              "CGN-MODE:status=1 CGN-DRV-RESPONSE:status=1 CGN-ACR:status=1 CGN-BS:status=1 CGN-BW:status=1 "
              "TOPOLOGY=3 ");
    sim::removeAllFaults();

    // The library sends READ_CONFIG twice: to read FA-PWWN, and to read the topology. First, only the first command
    // fails. The status must be RM_STATUS_ERROR (1). The result of the driver library is 2, which would mean
    // RM_STATUS_ERROR_NOT_SUPPORTED.
    sim::Fault fault{.board = adapter->board, .command = READ_CONFIG, .result = KDL_MAILBOX_FAILED, .status = FAILED};
    sim::injectFault(fault);
    EXPECT_EQ(formatList(adapter),
              "FA-PWWN:status=1 16G-FEC=1 DYNAMIC-DPORT=0 "
              "CGN-MODE=0 CGN-DRV-RESPONSE=0 CGN-ACR=0 CGN-BS=0 CGN-BW=18 TOPOLOGY=3 ");
    fault.times = ALL_CALLS;
    sim::injectFault(fault);
    EXPECT_EQ(formatList(adapter),
              "FA-PWWN:status=1 16G-FEC=1 DYNAMIC-DPORT=0 "
              "CGN-MODE=0 CGN-DRV-RESPONSE=0 CGN-ACR=0 CGN-BS=0 CGN-BW=18 TOPOLOGY:status=1 ");
}

// The library reads only once whether a port supports a parameter. If this read fails, the library must not treat the
// parameter as unsupported, because it would do so until the process ends.
TEST_F(FwParams, FailureDoesNotLookLikeUnsupportedParam)
{
    constexpr int READ_PORT_NUMBER = 0x13A, DPORT_MODE = 0xC27, ANY_COMMAND = -1;
    const sim::Port& adapter = port(ZEVUDE, 1);
    const std::string listWithoutFault = formatList(adapter);
    // In each row, either a function of the driver library fails, or a command to the adapter.
    const struct {
        const char* title;
        const char* param;
        int newValue;
        const char* failingCall = "";  // means any function
        int failingCommand = ANY_COMMAND;
        RM_STATUS expectedStatus;        // of a change of this parameter
        RM_STATUS expectedStatusInList;  // RM_STATUS_OK if the value can be read in spite of the fault
    } rows[] = {
        {.title = "the driver does not say whether it supports a loop",
         .param = "TOPOLOGY",
         .newValue = 2,
         .failingCall = "KDL_GetDrvInfo",
         .expectedStatus = RM_STATUS_ERROR_MAILBOX_FAILED,
         .expectedStatusInList = RM_STATUS_ERROR_MAILBOX_FAILED},
        {.title = "the adapter does not report its D_Port mode",
         .param = "DYNAMIC-DPORT",
         .newValue = 1,
         .failingCommand = DPORT_MODE,
         .expectedStatus = RM_STATUS_ERROR_INTERNAL_CALL,
         .expectedStatusInList = RM_STATUS_ERROR_INTERNAL_CALL},
        {.title = "the adapter does not report the port number, which DYNAMIC-DPORT needs",
         .param = "DYNAMIC-DPORT",
         .newValue = 1,
         .failingCommand = READ_PORT_NUMBER,
         .expectedStatus = RM_STATUS_ERROR_MAILBOX_FAILED,
         .expectedStatusInList = RM_STATUS_ERROR_MAILBOX_FAILED},
        {.title = "the adapter does not report the port number, which is only needed to change 16G-FEC",
         .param = "16G-FEC",
         .newValue = 0,
         .failingCommand = READ_PORT_NUMBER,
         .expectedStatus = RM_STATUS_ERROR_MAILBOX_FAILED,
         .expectedStatusInList = RM_STATUS_OK},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        RizClearCNAMgmt();  // the library forgets what the ports support
        sim::injectFault({.board = adapter->board,
                          .call = row.failingCall,
                          .command = row.failingCommand,
                          .times = ALL_CALLS,
                          .result = KDL_FAILED});
        const std::vector<RM_FwParam> params = listParams(adapter);
        const auto param = std::ranges::find(params, std::string(row.param), &RM_FwParam::name);
        ASSERT_NE(param, params.end()) << "the list must contain the parameter";
        EXPECT_EQ(param->status, int(row.expectedStatusInList));
        if (row.expectedStatusInList == RM_STATUS_OK) {
            EXPECT_EQ(param->value, 1) << "16G-FEC must still be enabled";
        }
        sim::resetCallCounts();
        EXPECT_EQ(setParam(adapter, row.param, row.newValue), row.expectedStatus);
        EXPECT_EQ(countCommands(adapter, SET_FEATURE), 0u) << "nothing must be changed";

        // When all commands succeed again, the parameter can be read and changed.
        sim::removeAllFaults();
        EXPECT_EQ(formatList(adapter), listWithoutFault);
        EXPECT_EQ(setParam(adapter, row.param, row.newValue), RM_STATUS_OK);
        simulatedAdapters().restoreInitialState();
    }
}

TEST_F(FwParams, RefusesSmallListAndFindsParamByBeginningOfName)
{
    // If the list is too small, GetFwParams() reports the necessary number of entries.
    const sim::Port& adapter = port(ZEVUDE);
    RM_FwParam params[FW_PARAM_COUNT];
    uint32_t count = FW_PARAM_COUNT - 1;
    EXPECT_EQ(GetFwParams(wwpnOf(adapter), params, &count), RM_STATUS_ERROR_BUFFER_TOO_SMALL);
    EXPECT_EQ(count, uint32_t(FW_PARAM_COUNT));

    // A parameter is found by the beginning of its name, but only in capital letters.
    setParam(adapter, "FA-PWWN", 1);
    uint8_t value = 0;
    EXPECT_EQ(FwEpts_IsFwParamEnabled(wwpnOf(adapter), "FA", &value), RM_STATUS_OK);
    EXPECT_EQ(value, 1);
    EXPECT_EQ(FwEpts_IsFwParamEnabled(wwpnOf(adapter), "fa-pwwn", &value), RM_STATUS_ERROR_PARAM_VALUE);
    EXPECT_EQ(FwEpts_IsFwParamEnabled(wwpnOf(port(PELLIX)), "FA-PWWN", &value), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
}

TEST_F(FwParams, ConvertsByteOrderOfRecords)
{
    const RM_FwParam original = {.name = "CGN-BS",
                                 .minimum = 0,
                                 .maximum = 32,
                                 .defaultValue = 4,
                                 .value = 1,
                                 .activation = PARAM_AFTER_RESET,
                                 .status = 77,
                                 .text = "burst size"};
    constexpr uint32_t SWAPPED_1 = 0x01000000;
    constexpr uint16_t SWAPPED_ACTIVATION = PARAM_AFTER_RESET << 8;
    RM_FwParam swapped{.status = 13};
    SwapFwParams(&swapped, &original, 1);
    EXPECT_EQ(uint32_t(swapped.value), SWAPPED_1);
    EXPECT_EQ(uint32_t(swapped.activation), SWAPPED_ACTIVATION) << "only the low 16 bits are swapped";
    EXPECT_EQ(swapped.status, 13) << "the status must not change";

    // Swapping twice restores the record, except for the status.
    RM_FwParam restored{};
    SwapFwParams(&restored, &swapped, 1);
    restored.status = original.status;
    EXPECT_EQ(memcmp(&restored, &original, sizeof original), 0);
}
