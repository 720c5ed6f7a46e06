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
        EXPECT_EQ(GetFwParams(wwpnOf(port), params.data(), &count), 0u);
        params.resize(count);
        return params;
    }
    static std::vector<int> values(const std::vector<RM_FwParam>& params)
    {
        std::vector<int> values;
        for (const RM_FwParam& param : params)
            values.push_back(param.status ? -param.status : param.value);
        return values;
    }
};

}  // namespace

TEST_F(FwParams, WhatIsSetIsReadBack)
{
    constexpr struct {
        uint16_t device;
        int place;  // which of its ports
    } KINDS[] = {{0xE200, 1}, {0xE300, 0}, {0xF400, 1}, {0xF500, 0}};
    for (const auto& kind : KINDS) {
        const sim::Port& adapter = port(kind.device, kind.place);
        EXPECT_THAT(values(list(adapter)), ElementsAre(0, 1, 0, 0, 0, 0, 0, 18, 3)) << std::hex << kind.device;

        EXPECT_EQ(set(adapter, "Fa-Pwwn", 1), 0u);
        EXPECT_EQ(set(adapter, "16G-FEC", 0), 0u);
        EXPECT_EQ(set(adapter, "DYNAMIC-DPORT", 1), 0u);
        EXPECT_EQ(set(adapter, "CGN-MODE", 4), 0u);
        EXPECT_EQ(set(adapter, "CGN-BS", 9), 0u);
        EXPECT_EQ(set(adapter, "CGN-BW", 15), 0u);
        EXPECT_EQ(set(adapter, "TOPOLOGY", 2), 0u);
        EXPECT_THAT(values(list(adapter)), ElementsAre(1, 0, 1, 1, 1, 2, 9, 15, 2)) << std::hex << kind.device;

        EXPECT_EQ(set(adapter, "fa-pwwn", 0), 0u);
        EXPECT_EQ(set(adapter, "16g-fec", 1), 0u);
        EXPECT_EQ(set(adapter, "dynamic-dport", 0), 0u);
        EXPECT_EQ(set(adapter, "cgn-mode", 0), 0u);
        EXPECT_EQ(set(adapter, "topology", 3), 0u);
        EXPECT_THAT(values(list(adapter)), ElementsAre(0, 1, 0, 0, 1, 2, 9, 15, 3)) << std::hex << kind.device;
    }
}

TEST_F(FwParams, WhatAnAdapterLacksSaysSo)
{
    EXPECT_THAT(values(list(port(0xF100))), ElementsAre(-251, -251, -251, -251, -251, -251, -251, -251));
    // Without a topology of its own, a port has only eight.
    port(0xE200).changeSetting("topology", "0");
    EXPECT_THAT(values(list(port(0xE200))), ElementsAre(0, 1, 0, 0, 0, 0, 0, 18));
}

TEST_F(FwParams, TopologiesDependOnAdapterAndDriver)
{
    struct Limits {
        int minimum, maximum, defaultValue;
        bool operator==(const Limits&) const = default;
    };
    const auto limits = [](const sim::Port& port) {
        RM_FwParam param{"Topology"};
        EXPECT_EQ(GetFwParamDefaultInfo(wwpnOf(port), &param), 0u);
        EXPECT_EQ(param.activation, 5u);
        return Limits{param.minimum, param.maximum, param.defaultValue};
    };
    sim::Port& younger = port(0xE300);
    EXPECT_EQ(limits(port(0xE200)), (Limits{0, 3, 0}));
    EXPECT_EQ(limits(younger), (Limits{2, 3, 3}));
    EXPECT_EQ(set(younger, "TOPOLOGY", 1), 21u);
    younger->features &= ~KDL_FEATURE_LOOP_TOPOLOGY;
    EXPECT_EQ(limits(younger), (Limits{3, 3, 3}));
    EXPECT_EQ(set(younger, "TOPOLOGY", 2), 251u);
    EXPECT_EQ(set(younger, "TOPOLOGY", 4), 21u);
    EXPECT_EQ(set(port(0xE200), "TOPOLOGY", 1), 0u);
    EXPECT_EQ(values(list(port(0xE200))).back(), 1);
}

TEST_F(FwParams, RefusedChangesReachNoAdapter)
{
    const sim::Port& adapter = port(0xE200);
    const auto before = values(list(adapter));
    sim::resetCallCounts();
    constexpr struct {
        const char* name;
        int value;
        RM_STATUS status;
    } CASES[] = {
        {"LUNS", 1, 4},
        {"FA", 1, 4},
        {"CGN-ACR", 1, 251},
        {"CGN-DRV-RESPONSE", 1, 251},
        {"16G-FEC", 256, 21},
        {"16G-FEC", -1, 21},
        {"CGN-MODE", 6, 4},
        {"TOPOLOGY", 4, 21},
        {"16G-FEC", 1, 0},  // as it is
        {"DYNAMIC-DPORT", 0, 378},
    };
    for (const auto& row : CASES)
        EXPECT_EQ(set(adapter, row.name, row.value), row.status) << row.name << " " << row.value;
    EXPECT_EQ(sim::callCount(adapter->board, "", SET_FEATURE), 0u);
    EXPECT_EQ(sim::callCount(adapter->board, "", WRITE_OBJECT), 0u);
    EXPECT_EQ(values(list(adapter)), before);
}

TEST_F(FwParams, ValuesOutsideTheirLimitsAreRefused)
{
    // Any number but 0 switches the first three on, and there are more modes to set than to read back.
    const std::set<std::string> TAKE_MORE = {"FA-PWWN", "16G-FEC", "DYNAMIC-DPORT", "CGN-MODE"};
    for (const uint16_t device : {0xE200, 0xE300}) {
        const sim::Port& adapter = port(device);
        const auto before = list(adapter);
        sim::resetCallCounts();
        for (const RM_FwParam& param : before) {
            EXPECT_NE(set(adapter, param.name, param.minimum - 1), 0u) << param.name;
            if (!TAKE_MORE.contains(param.name)) {
                EXPECT_NE(set(adapter, param.name, param.maximum + 1), 0u) << param.name;
            }
        }
        EXPECT_EQ(set(adapter, "CGN-BS", 33), 4u);
        EXPECT_EQ(set(adapter, "cgn-bw", 0), 4u);
        EXPECT_EQ(sim::callCount(adapter->board, "", SET_FEATURE), 0u);
        EXPECT_EQ(sim::callCount(adapter->board, "", WRITE_OBJECT), 0u);
        EXPECT_EQ(values(list(adapter)), values(before));

        for (const auto& [name, limits] : {std::pair("CGN-BS", std::pair(0, 32)), {"CGN-BW", {1, 20}}})
            for (const int limit : {limits.first, limits.second})
                EXPECT_EQ(set(adapter, name, limit), 0u) << name << ' ' << limit;
    }
}

TEST_F(FwParams, AFailureTouchesOnlyItsOwnParameters)
{
    const sim::Port& adapter = port(0xE300);
    list(adapter);
    sim::injectFault(
        {.board = adapter->board, .command = READ_OBJECT, .times = 0, .result = 2, .status = 1, .responseStatus = 2});
    EXPECT_THAT(values(list(adapter)), ElementsAre(0, 1, 0, -1, -1, -1, -1, -1, 3));
    sim::removeAllFaults();
    sim::injectFault({.board = adapter->board, .command = READ_CONFIG, .result = 2, .status = 1});
    EXPECT_THAT(values(list(adapter)), ElementsAre(-2, 1, 0, 0, 0, 0, 0, 18, 3));
}

// In a process that has not heard this of the port before.
TEST_F(FwParams, WhatCannotBeToldIsNotLacking)
{
    constexpr int PORT_NUMBER = 0x13A, DPORT_MODE = 0xC27;
    const sim::Port& adapter = port(0xF400, 1);
    const auto right = values(list(adapter));
    const struct {
        const char *param, *call;
        int command, value;
        size_t place;  // in the list
        int shown;
        RM_STATUS status;
    } rows[] = {{"TOPOLOGY", "KDL_GetDrvInfo", -1, 2, 8, -148, 148},
                {"DYNAMIC-DPORT", "", DPORT_MODE, 1, 2, -28, 28},
                {"DYNAMIC-DPORT", "", PORT_NUMBER, 1, 2, -148, 148},
                {"16G-FEC", "", PORT_NUMBER, 0, 1, 1, 148}};
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << row.param << row.call << row.command);
        RizClearCNAMgmt();
        sim::injectFault(
            {.board = adapter->board, .call = row.call, .command = row.command, .times = 0, .result = KDL_FAILED});
        const auto shown = values(list(adapter));
        EXPECT_EQ(shown.size() > row.place ? shown[row.place] : 0, row.shown);
        sim::resetCallCounts();
        EXPECT_EQ(set(adapter, row.param, row.value), row.status);
        EXPECT_EQ(sim::callCount(adapter->board, "", SET_FEATURE), 0u);
        sim::removeAllFaults();
        EXPECT_EQ(values(list(adapter)), right);
        EXPECT_EQ(set(adapter, row.param, row.value), 0u);
        store().reset();
    }
}

TEST_F(FwParams, CallersGetWhatTheyAskFor)
{
    const sim::Port& adapter = port(0xF400);
    RM_FwParam params[FW_PARAM_COUNT];
    uint32_t count = 8;
    EXPECT_EQ(GetFwParams(wwpnOf(adapter), params, &count), 191u);
    EXPECT_EQ(count, 9u);

    set(adapter, "FA-PWWN", 1);
    uint8_t value = 0;
    EXPECT_EQ(FwEpts_IsFwParamEnabled(wwpnOf(adapter), "FA", &value), 0u);
    EXPECT_EQ(value, 1);
    EXPECT_EQ(FwEpts_IsFwParamEnabled(wwpnOf(adapter), "fa-pwwn", &value), 21u);
    EXPECT_EQ(FwEpts_IsFwParamEnabled(wwpnOf(port(0xF100)), "FA-PWWN", &value), 251u);
}

TEST_F(FwParams, RecordsOfOtherHosts)
{
    const RM_FwParam own = {"CGN-BS", 0, 32, 4, 1, 5, 77, "burst size"};
    RM_FwParam sent{.status = 13}, back{};
    SwapFwParams(&sent, &own, 1);
    const auto* bytes = reinterpret_cast<const uint8_t*>(&sent);
    EXPECT_THAT(std::vector(bytes + 36, bytes + 44), ElementsAre(0, 0, 0, 1, 0, 5, 0, 0));
    EXPECT_EQ(sent.status, 13);
    SwapFwParams(&back, &sent, 1);
    back.status = own.status;
    EXPECT_EQ(memcmp(&back, &own, sizeof own), 0);
}
