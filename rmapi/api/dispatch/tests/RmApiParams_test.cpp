// run: simhost
#include <gmock/gmock.h>

#include <map>
#include <vector>

#include "RmBindings.h"
#include "RmParams.h"
#include "RmStorage.h"
#include "rmapi/adapters/inventory/Inventory.h"
#include "simulation/testing/DriverParamsTest.h"

namespace {

constexpr HBA_NAME HERE{}, CIM_HOST{{0xFE}}, STRANGER{{0x10, 0, 0, 0, 0, 0, 0, 9}};

using Values = std::map<std::string, int>;

class Params : public DriverParamsTest {
protected:
    Values firmware() const
    {
        std::vector<RM_FwParam> params(12);
        uint32_t count = 12;
        EXPECT_EQ(RM_GetFwParams(HERE, name, params.data(), &count), 0u);
        Values values;
        for (uint32_t i = 0; i < count; ++i)
            values[params[i].name] = params[i].status ? -params[i].status : params[i].value;
        return values;
    }
    template <typename List>
    Values driver(List list) const
    {
        std::vector<RM_DriverParam> params(MAX_DRIVER_PARAMS);
        uint32_t count = MAX_DRIVER_PARAMS;
        EXPECT_EQ(list(HERE, name, params.data(), &count), 0u);
        Values values;
        for (uint32_t i = 0; i < count; ++i)
            values[params[i].name] = int(params[i].current);
        return values;
    }

    sim::Port& adapter = port(0xE200);
    const HBA_NAME name = wwpnOf(adapter);
};

}  // namespace

TEST_F(Params, OfTheFirmwareAreReadBack)
{
    const struct {
        const char* param;
        int value;
        uint32_t activation;
        Values changes;
    } rows[] = {
        {"FA-PWWN", 1, 5, {{"FA-PWWN", 1}}},
        {"16G-FEC", 0, 1, {{"16G-FEC", 0}}},
        {"dynamic-dport", 1, 1, {{"DYNAMIC-DPORT", 1}}},
        {"CGN-MODE", 3, 1, {{"CGN-MODE", 1}, {"CGN-DRV-RESPONSE", 1}, {"CGN-ACR", 1}}},
        {"CGN-BS", 9, 1, {{"CGN-BS", 9}}},
        {"cgn-bw", 15, 1, {{"CGN-BW", 15}}},
        {"TOPOLOGY", 1, 5, {{"TOPOLOGY", 1}}},
    };
    Values expected = firmware();
    EXPECT_EQ(expected.size(), 9u);
    for (const auto& row : rows) {
        RM_FwParam param{.value = row.value};
        copyText(param.name, row.param);
        EXPECT_EQ(RM_SetFwParam(HERE, name, &param), 0u) << row.param;
        EXPECT_EQ(param.activation, row.activation) << row.param;
        for (const auto& [changed, value] : row.changes) {
            EXPECT_NE(expected[changed], value) << "it was so before";
            expected[changed] = value;
        }
        EXPECT_EQ(firmware(), expected) << row.param;
    }
}

TEST_F(Params, OfTheDriverAreReadBack)
{
    EXPECT_EQ(RM_SetDriverParam(HERE, name, "nodev-tmo=17", 0), 0u);
    EXPECT_EQ(driver(RM_GetDriverParams)["nodev-tmo"], 17);
    EXPECT_EQ(driver(RM_GetDriverParamsGlobal)["nodev-tmo"], 30);
    EXPECT_EQ(RM_SetDriverParam(HERE, name, "max-luns=0x100", SET_PARAM_GLOBAL | SET_PARAM_PERMANENT), 0u);
    EXPECT_EQ(driver(RM_GetDriverParamsGlobal)["max-luns"], 256);
}

TEST_F(Params, AQueueDepthThatWaitsIsTheOneOfAllPorts)
{
    adapter.changeSetting("port-parameter", "lun-queue-depth");
    EXPECT_EQ(driver(RM_GetDriverParams)["lun-queue-depth"], 30);
    write(MODPROBE_FILE, "options frfc frfc_lun_queue_depth=12\n");  // for the next time that the driver is loaded
    EXPECT_EQ(driver(RM_GetDriverParams)["lun-queue-depth"], 12);
    setDriverVersion("7.4.14");
    EXPECT_EQ(driver(RM_GetDriverParams)["lun-queue-depth"], 30);
}

TEST_F(Params, ListsNeedRoom)
{
    for (const auto list : {RM_GetDriverParams, RM_GetDriverParamsGlobal}) {
        RM_DriverParam params[MAX_DRIVER_PARAMS];
        uint32_t count = 0;
        EXPECT_EQ(list(HERE, name, nullptr, &count), 191u);
        const uint32_t needed = count;
        EXPECT_GT(needed, 5u);
        strcpy(params[0].name, "untouched");
        count = needed - 1;
        EXPECT_EQ(list(HERE, name, params, &count), 191u);
        EXPECT_STREQ(params[0].name, "untouched");
        EXPECT_EQ(list(HERE, name, params, &count), 0u);
        EXPECT_EQ(count, needed);
    }
}

TEST_F(Params, OfPortsWithoutAny)
{
    uint32_t count = 0;
    EXPECT_EQ(LRM_GetDriverParams(STRANGER, nullptr, &count), 5u);
    EXPECT_EQ(LRM_GetDriverParamsGlobal(STRANGER, nullptr, &count), 5u);
    mainFeatureList().GetHbaPortObject(name)->m_Features[FEATURE_DRVPARAMS] = 0;
    EXPECT_EQ(RM_GetDriverParams(HERE, name, nullptr, &count), 251u);
    EXPECT_EQ(RM_GetDriverParamsGlobal(HERE, name, nullptr, &count), 251u);
}

TEST_F(Params, StatisticsOfCongestion)
{
    adapter.changeSetting("congestion.pn", "12");
    uint32_t statistics[12] = {}, size = 47;
    EXPECT_EQ(RM_GetCongestStats(HERE, name, statistics, &size, 0), 191u);
    EXPECT_EQ(size, 48u);
    EXPECT_EQ(RM_GetCongestStats(HERE, name, statistics, &size, 0), 0u);
    EXPECT_EQ(statistics[3], 12u);
}

TEST_F(Params, NothingOfThisReachesCimHosts)
{
    RM_FwParam fwParam{"16G-FEC"};
    RM_DriverParam driverParam;
    uint32_t count = 1, size = 48;
    int32_t support = 0;
    EXPECT_EQ(RM_GetFwParams(CIM_HOST, name, &fwParam, &count), 2u);
    EXPECT_EQ(RM_SetFwParam(CIM_HOST, name, &fwParam), 2u);
    EXPECT_EQ(RM_GetDriverParams(CIM_HOST, name, &driverParam, &count), 2u);
    EXPECT_EQ(RM_GetDriverParamsGlobal(CIM_HOST, name, &driverParam, &count), 2u);
    EXPECT_EQ(RM_SetDriverParam(CIM_HOST, name, "nodev-tmo=17", 0), 2u);
    EXPECT_EQ(RM_GetCongestStats(CIM_HOST, name, nullptr, &size, 0), 2u);
    EXPECT_EQ(RM_GetBindingSupport(CIM_HOST, name, 0, &support), 0u);
    EXPECT_EQ(support, -1);
    EXPECT_EQ(readCurrentValue(adapter, "nodev-tmo"), 30u);
}
