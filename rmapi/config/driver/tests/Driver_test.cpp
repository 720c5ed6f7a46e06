// CTest runs this file on a simulated host: --clock-speed 50
#include "rmapi/config/driver/Driver.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cstring>
#include <vector>

#include "common/locks/Semaphores.h"
#include "simulation/testing/AttributeBlocksTest.h"

constexpr HBA_NAME UNKNOWN_PORT = {{0x10, 0, 0, 1, 2, 3, 4, 5}};

using DriverOfAPort = AttributeBlocksTest;

TEST_F(DriverOfAPort, DriverTypeFollowsTheMajorVersion)
{
    // A text without a dot is not a version. In this case, the driver counts as an old driver.
    const struct {
        const char* version;
        uint32_t expectedType;
    } rows[] = {
        {"8.3.7.34", LINUX_FROM_8}, {"7.4.0.40", LINUX_UP_TO_7}, {"12.0", LINUX_FROM_8},
        {"12", LINUX_UP_TO_7},      {"", LINUX_UP_TO_7},         {"beta.9", LINUX_UP_TO_7},
    };
    constexpr HBA_HANDLE UNUSED_HANDLE = 0;
    sim::Port& port = this->port(PELLIX);
    for (const auto& [version, expectedType] : rows) {
        strcpy(port->driverVersion, version);
        uint32_t type = 0;
        EXPECT_EQ(GetDriverType(wwpnOf(port), UNUSED_HANDLE, &type), RM_STATUS_OK);
        EXPECT_EQ(type, expectedType) << version;
    }

    // If the version cannot be read, the type is that of the older drivers.
    uint32_t type = 0;
    EXPECT_NE(GetDriverType(UNKNOWN_PORT, UNUSED_HANDLE, &type), RM_STATUS_OK);
    EXPECT_EQ(type, LINUX_UP_TO_7);
}

TEST_F(DriverOfAPort, ParametersAreFoundWithHyphensAndWithUnderscores)
{
    // Set the parameter "log-verbose" to 17, which is not its default value.
    const sim::Port& port = this->port(DIREZOV_G5);
    KdlParameter params[KDL_MAX_PARAMETERS];
    const int count = GetCfgParam(port->board, params);
    const auto isLogVerbose = [](const KdlParameter& param) { return param.name == std::string("log-verbose"); };
    const auto index = uint32_t(std::find_if(params, params + count, isLogVerbose) - params);
    ASSERT_EQ(SetCfgParam(port->board, index, 17), KDL_OK);

    for (const char* name : {"log-verbose", "log_verbose"}) {
        uint32_t value = 0;
        EXPECT_EQ(GetDriverParamValue(wwpnOf(port), name, &value), RM_STATUS_OK);
        EXPECT_EQ(value, 17U) << name;
    }

    // A parameter or a port that does not exist is reported.
    uint32_t value = 0;
    EXPECT_EQ(GetDriverParamValue(wwpnOf(port), "log", &value), RM_STATUS_ERROR_PARAM_INTERNAL);
    EXPECT_EQ(GetDriverParamValue(UNKNOWN_PORT, "log-verbose", &value), RM_STATUS_ERROR_WWN_FORMAT);

    // The value cannot be read if the driver lists no parameters.
    sim::injectFault({.call = "GetCfgParam", .result = 0});
    EXPECT_EQ(GetDriverParamValue(wwpnOf(port), "log-verbose", &value), RM_STATUS_ERROR);
}

TEST_F(DriverOfAPort, ParametersOfAnUnknownPortAreNotFound)
{
    uint32_t* value = nullptr;
    EXPECT_EQ(getDriverParamVal(UNKNOWN_PORT, "lun-queue-depth", &value), RM_STATUS_ERROR_WWN_FORMAT);
    EXPECT_EQ(value, nullptr);
}
