// CTest runs this file on a simulated host.
#include <gmock/gmock.h>

#include <map>
#include <vector>

#include "RmBindings.h"
#include "RmHost.h"
#include "RmParams.h"
#include "RmStorage.h"
#include "rmapi/adapters/inventory/Inventory.h"
#include "simulation/testing/DriverParamsTest.h"

namespace {

constexpr HBA_NAME LOCAL_HOST{}, CIM_HOST{{HOST_CIM}}, UNKNOWN_PORT{{0x10, 0, 0, 0, 0, 0, 0, 9}};

using Values = std::map<std::string, int>;  // by the name of the parameter

class Params : public DriverParamsTest {
protected:
    // Returns the value of each firmware parameter. If a value could not be read, the map contains the status code with
    // a minus sign instead, for example -2 for the status 2.
    Values readFirmwareParams() const
    {
        constexpr uint32_t CAPACITY = 12;
        std::vector<RM_FwParam> params(CAPACITY);
        uint32_t count = CAPACITY;
        EXPECT_EQ(RM_GetFwParams(LOCAL_HOST, name, params.data(), &count), RM_STATUS_OK);
        Values values;
        for (uint32_t i = 0; i < count; ++i)
            values[params[i].name] = params[i].status ? -params[i].status : params[i].value;
        return values;
    }
    // Returns the value of each driver parameter. `getParams` is the function that reads them: RM_GetDriverParams or
    // RM_GetDriverParamsGlobal.
    template <typename GetParams>
    Values readDriverParams(GetParams getParams) const
    {
        std::vector<RM_DriverParam> params(MAX_DRIVER_PARAMS);
        uint32_t count = MAX_DRIVER_PARAMS;
        EXPECT_EQ(getParams(LOCAL_HOST, name, params.data(), &count), RM_STATUS_OK);
        Values values;
        for (uint32_t i = 0; i < count; ++i)
            values[params[i].name] = int(params[i].current);
        return values;
    }

    static constexpr uint32_t ONLY_THIS_PORT = 0;  // an option of RM_SetDriverParam()

    sim::Port& adapter = port(DIREZOV_G5);
    const HBA_NAME name = wwpnOf(adapter);
};

}  // namespace

TEST_F(Params, ReadsChangedFirmwareParams)
{
    // The names of parameters are not case-sensitive.
    const struct {
        const char* param;
        int value;
        uint32_t activation;   // when the change takes effect
        Values changedValues;  // the values that are read after the change
    } rows[] = {
        {"FA-PWWN", 1, PARAM_AFTER_RESET, {{"FA-PWWN", 1}}},
        {"16G-FEC", 0, PARAM_AT_ONCE, {{"16G-FEC", 0}}},
        {"dynamic-dport", 1, PARAM_AT_ONCE, {{"DYNAMIC-DPORT", 1}}},
        // CGN-MODE 3 enables congestion management, and lets the driver react at a medium level. Three parameters show
        // this.
        {"CGN-MODE", 3, PARAM_AT_ONCE, {{"CGN-MODE", 1}, {"CGN-DRV-RESPONSE", 1}, {"CGN-ACR", 1}}},
        {"CGN-BS", 9, PARAM_AT_ONCE, {{"CGN-BS", 9}}},
        {"cgn-bw", 15, PARAM_AT_ONCE, {{"CGN-BW", 15}}},
        {"TOPOLOGY", 1, PARAM_AFTER_RESET, {{"TOPOLOGY", 1}}},
    };
    Values expected = readFirmwareParams();
    EXPECT_EQ(expected.size(), 9u);
    for (const auto& row : rows) {
        SCOPED_TRACE(row.param);
        RM_FwParam param{.value = row.value};
        copyText(param.name, row.param);
        EXPECT_EQ(RM_SetFwParam(LOCAL_HOST, name, &param), RM_STATUS_OK);
        EXPECT_EQ(param.activation, row.activation);
        for (const auto& [changedParam, value] : row.changedValues) {
            EXPECT_NE(expected[changedParam], value) << "the new value must differ from the old one";
            expected[changedParam] = value;
        }
        EXPECT_EQ(readFirmwareParams(), expected);
    }
}

TEST_F(Params, ReadsChangedDriverParams)
{
    // The parameter is changed for one port. The global value is still the default, 30.
    EXPECT_EQ(RM_SetDriverParam(LOCAL_HOST, name, "nodev-tmo=17", ONLY_THIS_PORT), RM_STATUS_OK);
    EXPECT_EQ(readDriverParams(RM_GetDriverParams)["nodev-tmo"], 17);
    EXPECT_EQ(readDriverParams(RM_GetDriverParamsGlobal)["nodev-tmo"], 30);

    EXPECT_EQ(RM_SetDriverParam(LOCAL_HOST, name, "max-luns=0x100", SET_PARAM_GLOBAL | SET_PARAM_PERMANENT),
              RM_STATUS_OK);
    EXPECT_EQ(readDriverParams(RM_GetDriverParamsGlobal)["max-luns"], 0x100);
}

TEST_F(Params, ReportsConfiguredQueueDepthOnlyForNewerDriver)
{
    // The queue depth has not been configured. So the library reports the current depth.
    constexpr int CURRENT_DEPTH = 30, CONFIGURED_DEPTH = 12;
    adapter.changeSetting("port-parameter", "lun-queue-depth");  // now the list of a port contains this parameter
    EXPECT_EQ(readDriverParams(RM_GetDriverParams)["lun-queue-depth"], CURRENT_DEPTH);

    // The configured value takes effect when the driver is loaded again. For a driver from version 8 on, the library
    // reports this value even before that.
    write(MODPROBE_FILE, "options frfc frfc_lun_queue_depth=12\n");
    EXPECT_EQ(readDriverParams(RM_GetDriverParams)["lun-queue-depth"], CONFIGURED_DEPTH);
    setDriverVersion("7.4.14");
    EXPECT_EQ(readDriverParams(RM_GetDriverParams)["lun-queue-depth"], CURRENT_DEPTH);
}

TEST_F(Params, FailsAndReturnsCapacityIfListIsTooSmall)
{
    for (const auto getParams : {RM_GetDriverParams, RM_GetDriverParamsGlobal}) {
        SCOPED_TRACE(getParams == RM_GetDriverParams ? "RM_GetDriverParams" : "RM_GetDriverParamsGlobal");

        // Without a list, the caller receives only the number of parameters.
        uint32_t count = 0;
        EXPECT_EQ(getParams(LOCAL_HOST, name, nullptr, &count), RM_STATUS_ERROR_BUFFER_TOO_SMALL);
        const uint32_t paramCount = count;
        EXPECT_GT(paramCount, 5u);

        // The capacity of the list is too small by one entry. The list must be unchanged.
        RM_DriverParam params[MAX_DRIVER_PARAMS];
        strcpy(params[0].name, "untouched");
        count = paramCount - 1;
        EXPECT_EQ(getParams(LOCAL_HOST, name, params, &count), RM_STATUS_ERROR_BUFFER_TOO_SMALL);
        EXPECT_STREQ(params[0].name, "untouched");

        // The failed call has set `count` to the capacity that is needed.
        EXPECT_EQ(getParams(LOCAL_HOST, name, params, &count), RM_STATUS_OK);
        EXPECT_EQ(count, paramCount);
    }
}

TEST_F(Params, FailsForUnknownPortAndForPortWithoutParams)
{
    uint32_t count = 0;
    EXPECT_EQ(LRM_GetDriverParams(UNKNOWN_PORT, nullptr, &count), RM_STATUS_ERROR_WWN_FORMAT);
    EXPECT_EQ(LRM_GetDriverParamsGlobal(UNKNOWN_PORT, nullptr, &count), RM_STATUS_ERROR_WWN_FORMAT);

    // The port is known, but now it has no driver parameters.
    getInventory().GetHbaPortObject(name)->m_Features[FEATURE_DRVPARAMS] = 0;
    EXPECT_EQ(RM_GetDriverParams(LOCAL_HOST, name, nullptr, &count), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(RM_GetDriverParamsGlobal(LOCAL_HOST, name, nullptr, &count), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
}

TEST_F(Params, ReadsCongestionStatistics)
{
    // The simulated adapter gets a known value for one of its twelve counters.
    adapter.changeSetting("congestion.pn", "12");
    constexpr size_t PN_COUNTER = 3;  // the index of the counter congestion.pn
    constexpr uint8_t READ = 0;
    uint32_t statistics[12] = {};

    // The buffer is one byte too small. The caller receives the size that is needed.
    uint32_t size = sizeof statistics - 1;
    EXPECT_EQ(RM_GetCongestStats(LOCAL_HOST, name, statistics, &size, READ), RM_STATUS_ERROR_BUFFER_TOO_SMALL);
    EXPECT_EQ(size, sizeof statistics);

    EXPECT_EQ(RM_GetCongestStats(LOCAL_HOST, name, statistics, &size, READ), RM_STATUS_OK);
    EXPECT_EQ(statistics[PN_COUNTER], 12u);
}

TEST_F(Params, AreNotSupportedOnCimHosts)
{
    constexpr uint8_t READ = 0;
    RM_FwParam fwParam{"16G-FEC"};
    RM_DriverParam driverParam;
    uint32_t count = 1, size = 48;  // the congestion statistics have 48 bytes
    EXPECT_EQ(RM_GetFwParams(CIM_HOST, name, &fwParam, &count), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(RM_SetFwParam(CIM_HOST, name, &fwParam), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(RM_GetDriverParams(CIM_HOST, name, &driverParam, &count), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(RM_GetDriverParamsGlobal(CIM_HOST, name, &driverParam, &count), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(RM_GetCongestStats(CIM_HOST, name, nullptr, &size, READ), RM_STATUS_ERROR_NOT_SUPPORTED);

    // This port belongs to the local host. A call with the address of a CIM host must not change it.
    EXPECT_EQ(RM_SetDriverParam(CIM_HOST, name, "nodev-tmo=17", ONLY_THIS_PORT), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(readCurrentValue(adapter, "nodev-tmo"), 30u);

    // Unlike the functions above, RM_GetBindingSupport() succeeds for a CIM host. It reports that the support of
    // bindings is unknown.
    constexpr int32_t SUPPORT_IS_UNKNOWN = -1;
    int32_t support = 0;
    EXPECT_EQ(RM_GetBindingSupport(CIM_HOST, name, BINDINGS_CONFIGURED, &support), RM_STATUS_OK);
    EXPECT_EQ(support, SUPPORT_IS_UNKNOWN);
}
