// run: simhost --speed 20
#include "rmapi/config/port/FwParamFeatures.h"

#include <gmock/gmock.h>

#include <thread>
#include <vector>

#include "common/Bytes.h"
#include "common/locks/Semaphores.h"
#include "rmapi/adapters/flash/ObjectStore.h"
#include "rmapi/config/port/FwParams.h"
#include "simulation/testing/LocalAdapters.h"

using testing::ElementsAre;

namespace {

constexpr int WRITE_OBJECT = 0x1AC;
constexpr char PORT_CONFIG[] = "/cfg/port.cfg";

using Bytes = std::vector<uint8_t>;

class FwParamFeatures : public StartedAdapterTest {
protected:
    RM_STATUS setCongestion(const char* param, int value)
    {
        RM_FwParam record{.value = value};
        copyText(record.name, param);
        return CRM_SetCgnParam(name, &record);
    }
    void writeConfig(const Bytes& object)
    {
        int written;
        ASSERT_EQ(SLI_CFG_WriteObject(adapter->board, PORT_CONFIG, object.data(), int(object.size()), &written, 1), 0u);
        sim::resetCallCounts();
    }
    Bytes config()
    {
        Bytes object(1024);
        uint32_t size = 0;
        EXPECT_EQ(SLI_CFG_ReadObject(adapter->board, PORT_CONFIG, object.data(), int(object.size()), &size), 0u);
        object.resize(size);
        return object;
    }

    sim::Port& adapter = port(0xE300);
    const HBA_NAME name = wwpnOf(adapter);
};

}  // namespace

TEST_F(FwParamFeatures, CongestionSettingsAreEditedInPlace)
{
    Bytes object(44, 0xEE);
    writeConfig(object);
    const struct {
        const char* param;
        int value;
        std::vector<std::pair<size_t, uint8_t>> changes;
    } CASES[] = {
        {"CGN-MODE", 3, {{5, 1}, {6, 3}, {7, 1}, {8, 1}, {11, 13}, {12, 20}, {13, 32}, {14, 20}, {15, 1}}},
        {"CGN-MODE", 2, {{8, 0}, {11, 16}, {12, 10}}},
        {"cgn-mode", 4, {{8, 2}, {11, 13}, {12, 30}}},
        {"cgn-mode", 1, {{7, 0}}},
        {"cgn-mode", 5, {{5, 2}}},
        {"cgn-mode", 0, {{5, 0}}},
        {"CGN-BS", 7, {{9, 7}}},
        {"CGN-BW", 19, {{10, 19}}},
    };
    for (const auto& row : CASES) {
        for (const auto& [position, byte] : row.changes)
            object[position] = byte;
        EXPECT_EQ(setCongestion(row.param, row.value), 0u) << row.param;
        EXPECT_EQ(config(), object) << row.param << " " << row.value;
    }
}

TEST_F(FwParamFeatures, WhatWaitsForAResetIsWritten)
{
    adapter.changeSetting("object-activation", "3");
    EXPECT_EQ(setCongestion("CGN-BS", 7), 0u);
    EXPECT_EQ(config()[9], 7);
}

TEST_F(FwParamFeatures, AConfigurationThatIsTooShortStaysAsItIs)
{
    const Bytes tooShort(12, 1);
    writeConfig(tooShort);
    EXPECT_EQ(setCongestion("CGN-BS", 7), 188u);
    RM_FwParam params[CONGESTION_PARAM_COUNT];
    GetFwParamCongestionDefaultInfo(params, CONGESTION_PARAM_COUNT);
    EXPECT_EQ(CRM_GetCongestionParams(name, params, CONGESTION_PARAM_COUNT), 188u);
    EXPECT_EQ(config(), tooShort);
    EXPECT_EQ(sim::callCount(adapter->board, "", WRITE_OBJECT), 0u);
}

TEST_F(FwParamFeatures, ChangesAtOnceAreBothKept)
{
    // The first to write takes so long that the other could read, change and write in between.
    sim::injectFault({.board = adapter->board, .command = WRITE_OBJECT, .delayMs = 1000, .takesEffect = true});
    const auto set = [this](const char* param, int value) {
        RM_STATUS status;
        while ((status = setCongestion(param, value)) == RM_STATUS_ERROR_HBA_BUSY) {
        }
        EXPECT_EQ(status, 0u) << param;
    };
    std::thread other(set, "CGN-BS", 7);
    set("CGN-BW", 19);
    other.join();
    EXPECT_EQ(config()[9], 7);
    EXPECT_EQ(config()[10], 19);
}

TEST_F(FwParamFeatures, SettersWaitForTheAdapterAndGettersDoNot)
{
    AdapterLock otherWork(adapter->board);
    ASSERT_TRUE(otherWork);
    EXPECT_EQ(CRM_SetFecEnable(name, 0), 64u);
    EXPECT_EQ(CRM_SetFwParamFaPwwn(name, 1), 64u);
    EXPECT_EQ(CRM_SetFwParamDynamicDPort(name, 1), 64u);
    EXPECT_EQ(CRM_SetFwParamTopology(name, 2), 64u);
    EXPECT_EQ(setCongestion("CGN-BS", 7), 64u);

    uint8_t fec = 0, assigned = 9, dynamic = 9, topology = 9;
    EXPECT_EQ(CRM_GetFecEnable(name, &fec), 0u);
    EXPECT_EQ(CRM_GetFwParamFaPwwn(name, &assigned), 0u);
    EXPECT_EQ(CRM_GetFwParamDynamicDPort(name, &dynamic), 0u);
    EXPECT_EQ(CRM_GetFwParamTopology(name, &topology), 0u);
    EXPECT_THAT((std::vector<int>{fec, assigned, dynamic, topology, config()[9]}), ElementsAre(1, 0, 0, 3, 0));
}

TEST_F(FwParamFeatures, CongestionStatistics)
{
    adapter.changeSetting("congestion.cn", "11");
    adapter.changeSetting("congestion.dn", "14");
    uint32_t statistics[12] = {};
    uint32_t size = sizeof statistics;
    EXPECT_EQ(GetCongestStats(name, statistics, &size, 0), 0u);
    EXPECT_EQ(statistics[2], 11u);
    EXPECT_EQ(statistics[5], 14u);

    size = 47;
    EXPECT_EQ(GetCongestStats(name, statistics, &size, 0), 191u);
    EXPECT_EQ(size, 48u);
    adapter.changeSetting("congestion-version", "2");
    EXPECT_EQ(GetCongestStats(name, statistics, &size, 0), 891u);

    constexpr struct {
        int driver;
        RM_STATUS status;
    } CASES[] = {{1, 1}, {2, 891}, {4, 4}, {5, 251}, {9, 1}};
    for (const auto& row : CASES) {
        sim::injectFault({.call = "KDL_GetCongestionBuffer", .result = row.driver});
        EXPECT_EQ(GetCongestStats(name, statistics, &size, 0), row.status) << row.driver;
    }
    adapter->features &= ~KDL_FEATURE_CONGESTION;
    EXPECT_EQ(GetCongestStats(name, statistics, &size, 0), 251u);
}
