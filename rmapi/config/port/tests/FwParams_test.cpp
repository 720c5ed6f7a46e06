// run: simhost
#include "rmapi/config/port/FwParams.h"

#include <gmock/gmock.h>

#include <set>
#include <vector>

#include "common/Bytes.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "simulation/testing/LocalAdapters.h"

using testing::ElementsAre;

namespace {

// Indices in the list of parameters
constexpr size_t FEC = 1, DYNAMIC_DPORT = 2, TOPOLOGY = 8;

// Commands to the adapter
constexpr int SET_FEATURE = 0x1BF, READ_OBJECT = 0x1AB, WRITE_OBJECT = 0x1AC, READ_CONFIG = 0x0B;

class FwParams : public StartedAdapterTest {
protected:
    static RM_STATUS set(const sim::Port& port, const char* name, int value)
    {
        RM_FwParam param{.value = value};
        copyText(param.name, name);
        return SetFwParam(wwpnOf(port), &param);
    }

    static std::vector<RM_FwParam> list(const sim::Port& port)
    {
        std::vector<RM_FwParam> params(12);
        uint32_t count = 12;
        EXPECT_EQ(GetFwParams(wwpnOf(port), params.data(), &count), RM_STATUS_OK);
        params.resize(count);
        return params;
    }
    // Returns the value of each parameter, or its negative status code if the parameter could not be read.
    static std::vector<int> values(const std::vector<RM_FwParam>& params)
    {
        std::vector<int> values;
        for (const RM_FwParam& param : params)
            values.push_back(param.status ? -param.status : param.value);
        return values;
    }
};

}  // namespace

TEST_F(FwParams, ListShowsNewValuesAfterSet)
{
    constexpr struct {
        uint16_t device;  // PCI device id
        int index;        // the index of the port among the ports with this id
    } PORTS[] = {{0xE200, 1}, {0xE300, 0}, {0xF400, 1}, {0xF500, 0}};
    for (const auto& kind : PORTS) {
        const sim::Port& adapter = port(kind.device, kind.index);

        // Default values
        EXPECT_THAT(values(list(adapter)), ElementsAre(0, 1, 0, 0, 0, 0, 0, 18, 3)) << std::hex << kind.device;

        // Set new values. CGN-MODE 4 also sets CGN-DRV-RESPONSE and CGN-ACR.
        EXPECT_EQ(set(adapter, "Fa-Pwwn", 1), RM_STATUS_OK);
        EXPECT_EQ(set(adapter, "16G-FEC", 0), RM_STATUS_OK);
        EXPECT_EQ(set(adapter, "DYNAMIC-DPORT", 1), RM_STATUS_OK);
        EXPECT_EQ(set(adapter, "CGN-MODE", 4), RM_STATUS_OK);
        EXPECT_EQ(set(adapter, "CGN-BS", 9), RM_STATUS_OK);
        EXPECT_EQ(set(adapter, "CGN-BW", 15), RM_STATUS_OK);
        EXPECT_EQ(set(adapter, "TOPOLOGY", 2), RM_STATUS_OK);
        EXPECT_THAT(values(list(adapter)), ElementsAre(1, 0, 1, 1, 1, 2, 9, 15, 2)) << std::hex << kind.device;

        // Set the old values again, with the names in lower case. CGN-MODE 0 does not reset the other congestion
        // parameters.
        EXPECT_EQ(set(adapter, "fa-pwwn", 0), RM_STATUS_OK);
        EXPECT_EQ(set(adapter, "16g-fec", 1), RM_STATUS_OK);
        EXPECT_EQ(set(adapter, "dynamic-dport", 0), RM_STATUS_OK);
        EXPECT_EQ(set(adapter, "cgn-mode", 0), RM_STATUS_OK);
        EXPECT_EQ(set(adapter, "topology", 3), RM_STATUS_OK);
        EXPECT_THAT(values(list(adapter)), ElementsAre(0, 1, 0, 0, 1, 2, 9, 15, 3)) << std::hex << kind.device;
    }
}

TEST_F(FwParams, ReportsUnsupportedParams)
{
    const std::vector<int> unsupported(FW_PARAM_COUNT - 1, -int(RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED));
    EXPECT_EQ(values(list(port(0xF100))), unsupported);

    // The list does not contain the topology if the port does not support it.
    port(0xE200).changeSetting("topology", "0");
    EXPECT_THAT(values(list(port(0xE200))), ElementsAre(0, 1, 0, 0, 0, 0, 0, 18));
}

TEST_F(FwParams, LimitsOfTopologyDependOnAdapterAndDriver)
{
    constexpr int FAILOVER = 1, LOOP = 2, UNKNOWN = 4;
    struct Limits {
        int minimum, maximum, defaultValue;
        bool operator==(const Limits&) const = default;
    };
    const auto limits = [](const sim::Port& port) {
        RM_FwParam param{"Topology"};
        EXPECT_EQ(GetFwParamDefaultInfo(wwpnOf(port), &param), RM_STATUS_OK);
        EXPECT_EQ(param.activation, PARAM_AFTER_RESET);
        return Limits{param.minimum, param.maximum, param.defaultValue};
    };
    sim::Port& newer = port(0xE300);
    EXPECT_EQ(limits(port(0xE200)), (Limits{0, 3, 0}));

    // A newer adapter does not support failover.
    EXPECT_EQ(limits(newer), (Limits{2, 3, 3}));
    EXPECT_EQ(set(newer, "TOPOLOGY", FAILOVER), RM_STATUS_ERROR_PARAM_VALUE);

    // Nor does it support a loop if the driver does not.
    newer->features &= ~KDL_FEATURE_LOOP_TOPOLOGY;
    EXPECT_EQ(limits(newer), (Limits{3, 3, 3}));
    EXPECT_EQ(set(newer, "TOPOLOGY", LOOP), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(set(newer, "TOPOLOGY", UNKNOWN), RM_STATUS_ERROR_PARAM_VALUE);

    // An older adapter supports failover.
    EXPECT_EQ(set(port(0xE200), "TOPOLOGY", FAILOVER), RM_STATUS_OK);
    EXPECT_EQ(values(list(port(0xE200))).back(), FAILOVER);
}

TEST_F(FwParams, SendsNoCommandForInvalidChange)
{
    const sim::Port& adapter = port(0xE200);
    const auto before = values(list(adapter));
    sim::resetCallCounts();
    constexpr struct {
        const char* name;
        int value;
        RM_STATUS expectedStatus;
    } CASES[] = {
        {"LUNS", 1, RM_STATUS_ERROR_INVALID_ARG},
        {"FA", 1, RM_STATUS_ERROR_INVALID_ARG},
        {"CGN-ACR", 1, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED},
        {"CGN-DRV-RESPONSE", 1, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED},
        {"16G-FEC", 256, RM_STATUS_ERROR_PARAM_VALUE},
        {"16G-FEC", -1, RM_STATUS_ERROR_PARAM_VALUE},
        {"CGN-MODE", 6, RM_STATUS_ERROR_INVALID_ARG},
        {"TOPOLOGY", 4, RM_STATUS_ERROR_PARAM_VALUE},
        // The last two parameters already have these values.
        {"16G-FEC", 1, RM_STATUS_OK},
        {"DYNAMIC-DPORT", 0, RM_STATUS_ERROR_SAME_VALUES},
    };
    for (const auto& row : CASES)
        EXPECT_EQ(set(adapter, row.name, row.value), row.expectedStatus) << row.name << " " << row.value;
    EXPECT_EQ(sim::callCount(adapter->board, "", SET_FEATURE), 0u);
    EXPECT_EQ(sim::callCount(adapter->board, "", WRITE_OBJECT), 0u);
    EXPECT_EQ(values(list(adapter)), before);
}

TEST_F(FwParams, RefusesValuesOutsideLimits)
{
    // These parameters accept values above their maximum. The first three are enabled by any value except 0. CGN-MODE
    // accepts more modes than the adapter reports.
    const std::set<std::string> ACCEPT_LARGER_VALUES = {"FA-PWWN", "16G-FEC", "DYNAMIC-DPORT", "CGN-MODE"};
    for (const uint16_t device : {0xE200, 0xE300}) {
        const sim::Port& adapter = port(device);
        const auto before = list(adapter);
        sim::resetCallCounts();
        for (const RM_FwParam& param : before) {
            EXPECT_NE(set(adapter, param.name, param.minimum - 1), RM_STATUS_OK) << param.name;
            if (!ACCEPT_LARGER_VALUES.contains(param.name)) {
                EXPECT_NE(set(adapter, param.name, param.maximum + 1), RM_STATUS_OK) << param.name;
            }
        }
        EXPECT_EQ(set(adapter, "CGN-BS", 33), RM_STATUS_ERROR_INVALID_ARG);
        EXPECT_EQ(set(adapter, "cgn-bw", 0), RM_STATUS_ERROR_INVALID_ARG);
        EXPECT_EQ(sim::callCount(adapter->board, "", SET_FEATURE), 0u);
        EXPECT_EQ(sim::callCount(adapter->board, "", WRITE_OBJECT), 0u);
        EXPECT_EQ(values(list(adapter)), values(before));

        // The limits themselves are valid.
        for (const auto& [name, limits] : {std::pair("CGN-BS", std::pair(0, 32)), {"CGN-BW", {1, 20}}})
            for (const int limit : {limits.first, limits.second})
                EXPECT_EQ(set(adapter, name, limit), RM_STATUS_OK) << name << ' ' << limit;
    }
}

TEST_F(FwParams, FailedReadAffectsOnlyParamsFromSameCommand)
{
    const sim::Port& adapter = port(0xE300);
    list(adapter);

    // The congestion parameters are in one object.
    sim::injectFault(
        {.board = adapter->board, .command = READ_OBJECT, .times = 0, .result = 2, .status = 1, .responseStatus = 2});
    EXPECT_THAT(values(list(adapter)), ElementsAre(0, 1, 0, -1, -1, -1, -1, -1, 3));

    // The failed command reads FA-PWWN. When the topology is read, the command succeeds again.
    sim::removeAllFaults();
    sim::injectFault({.board = adapter->board, .command = READ_CONFIG, .result = 2, .status = 1});
    EXPECT_THAT(values(list(adapter)), ElementsAre(-2, 1, 0, 0, 0, 0, 0, 18, 3));
}

// A failure while the library reads whether a port supports a parameter must not look like an unsupported parameter.
// Otherwise, the library would treat the parameter as unsupported until the process ends.
TEST_F(FwParams, FailureDoesNotLookLikeUnsupportedParam)
{
    constexpr int PORT_NUMBER = 0x13A, DPORT_MODE = 0xC27, ANY_COMMAND = -1, FEC_ENABLED = 1;
    const sim::Port& adapter = port(0xF400, 1);
    const auto valuesWithoutFault = values(list(adapter));
    const struct {
        const char* param;
        const char* call;  // the call that fails; empty if `command` fails
        int command;
        int newValue;
        size_t index;       // in the list of parameters
        int expectedValue;  // in the list, during the failure
        RM_STATUS expectedStatus;
    } rows[] = {{.param = "TOPOLOGY",
                 .call = "KDL_GetDrvInfo",
                 .command = ANY_COMMAND,
                 .newValue = 2,
                 .index = TOPOLOGY,
                 .expectedValue = -int(RM_STATUS_ERROR_MAILBOX_FAILED),
                 .expectedStatus = RM_STATUS_ERROR_MAILBOX_FAILED},
                {.param = "DYNAMIC-DPORT",
                 .call = "",
                 .command = DPORT_MODE,
                 .newValue = 1,
                 .index = DYNAMIC_DPORT,
                 .expectedValue = -int(RM_STATUS_ERROR_INTERNAL_CALL),
                 .expectedStatus = RM_STATUS_ERROR_INTERNAL_CALL},
                {.param = "DYNAMIC-DPORT",
                 .call = "",
                 .command = PORT_NUMBER,
                 .newValue = 1,
                 .index = DYNAMIC_DPORT,
                 .expectedValue = -int(RM_STATUS_ERROR_MAILBOX_FAILED),
                 .expectedStatus = RM_STATUS_ERROR_MAILBOX_FAILED},
                {.param = "16G-FEC",
                 .call = "",
                 .command = PORT_NUMBER,
                 .newValue = 0,
                 .index = FEC,
                 .expectedValue = FEC_ENABLED,
                 .expectedStatus = RM_STATUS_ERROR_MAILBOX_FAILED}};
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << row.param << row.call << row.command);
        RizClearCNAMgmt();  // the library forgets what the ports support
        sim::injectFault(
            {.board = adapter->board, .call = row.call, .command = row.command, .times = 0, .result = KDL_FAILED});
        const auto listedValues = values(list(adapter));
        EXPECT_EQ(listedValues.size() > row.index ? listedValues[row.index] : 0, row.expectedValue);
        sim::resetCallCounts();
        EXPECT_EQ(set(adapter, row.param, row.newValue), row.expectedStatus);
        EXPECT_EQ(sim::callCount(adapter->board, "", SET_FEATURE), 0u);

        sim::removeAllFaults();
        EXPECT_EQ(values(list(adapter)), valuesWithoutFault);
        EXPECT_EQ(set(adapter, row.param, row.newValue), RM_STATUS_OK);
        store().reset();
    }
}

TEST_F(FwParams, ReportsNecessaryCountAndSingleParam)
{
    // If the list is too small, the function reports the necessary number of entries.
    const sim::Port& adapter = port(0xF400);
    RM_FwParam params[FW_PARAM_COUNT];
    uint32_t count = FW_PARAM_COUNT - 1;
    EXPECT_EQ(GetFwParams(wwpnOf(adapter), params, &count), RM_STATUS_ERROR_BUFFER_TOO_SMALL);
    EXPECT_EQ(count, uint32_t(FW_PARAM_COUNT));

    // A parameter is found by the beginning of its name, but only in capital letters.
    set(adapter, "FA-PWWN", 1);
    uint8_t value = 0;
    EXPECT_EQ(FwEpts_IsFwParamEnabled(wwpnOf(adapter), "FA", &value), RM_STATUS_OK);
    EXPECT_EQ(value, 1);
    EXPECT_EQ(FwEpts_IsFwParamEnabled(wwpnOf(adapter), "fa-pwwn", &value), RM_STATUS_ERROR_PARAM_VALUE);
    EXPECT_EQ(FwEpts_IsFwParamEnabled(wwpnOf(port(0xF100)), "FA-PWWN", &value), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
}

TEST_F(FwParams, ConvertsByteOrderOfRecords)
{
    const RM_FwParam original = {"CGN-BS", 0, 32, 4, 1, 5, 77, "burst size"};
    RM_FwParam swapped{.status = 13}, restored{};
    SwapFwParams(&swapped, &original, 1);
    const auto* value = reinterpret_cast<const uint8_t*>(&swapped.value);  // `value` and `activation` follow each other
    EXPECT_THAT(std::vector(value, value + 8), ElementsAre(0, 0, 0, 1, 0, 5, 0, 0));
    EXPECT_EQ(swapped.status, 13) << "the status must not change";

    SwapFwParams(&restored, &swapped, 1);
    restored.status = original.status;
    EXPECT_EQ(memcmp(&restored, &original, sizeof original), 0);
}
