// run: simhost --speed 50
#include "rmapi/config/driver/Driver.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cstring>
#include <vector>

#include "common/locks/Semaphores.h"
#include "simulation/testing/AttributeBlocksTest.h"

constexpr HBA_NAME UNKNOWN_PORT = {{0x10, 0, 0, 1, 2, 3, 4, 5}};

class DriverOfAPort : public AttributeBlocksTest {};

TEST_F(DriverOfAPort, DriverTypeFollowsTheMajorVersion)
{
    constexpr std::pair<const char*, uint32_t> VERSIONS[] = {
        {"8.3.7.34", LINUX_FROM_8}, {"7.4.0.40", LINUX_UP_TO_7}, {"12.0", LINUX_FROM_8},
        {"12", LINUX_UP_TO_7},      {"", LINUX_UP_TO_7},         {"beta.9", LINUX_UP_TO_7},
    };
    sim::Port& port = this->port(0xF100);
    for (const auto& [version, expected] : VERSIONS) {
        strcpy(port->driverVersion, version);
        uint32_t type = 0;
        EXPECT_EQ(GetDriverType(wwpnOf(port), 0, &type), RM_STATUS_OK);
        EXPECT_EQ(type, expected) << version;
    }

    // If the version cannot be read, the type is that of the older drivers.
    uint32_t type = 0;
    EXPECT_NE(GetDriverType(UNKNOWN_PORT, 0, &type), RM_STATUS_OK);
    EXPECT_EQ(type, LINUX_UP_TO_7);
}

TEST_F(DriverOfAPort, ParametersAreFoundWithHyphensAndWithUnderscores)
{
    // Give the parameter a value that differs from its default.
    const sim::Port& port = this->port(0xE200);
    KdlParameter params[KDL_MAX_PARAMETERS];
    const int count = GetCfgParam(port->board, params);
    const auto* param =
        std::find_if(params, params + count, [](auto& param) { return !strcmp(param.name, "log-verbose"); });
    ASSERT_EQ(SetCfgParam(port->board, uint32_t(param - params), 17), KDL_OK);

    for (const char* name : {"log-verbose", "log_verbose"}) {
        uint32_t value = 0;
        EXPECT_EQ(GetDriverParamValue(wwpnOf(port), name, &value), RM_STATUS_OK);
        EXPECT_EQ(value, 17U) << name;
    }

    // An unknown parameter, an unknown port, and a driver that does not list its parameters.
    uint32_t value = 0;
    EXPECT_EQ(GetDriverParamValue(wwpnOf(port), "log", &value), RM_STATUS_ERROR_PARAM_INTERNAL);
    EXPECT_EQ(GetDriverParamValue(UNKNOWN_PORT, "log-verbose", &value), RM_STATUS_ERROR_WWN_FORMAT);
    sim::injectFault({.call = "GetCfgParam", .result = 0});
    EXPECT_EQ(GetDriverParamValue(wwpnOf(port), "log-verbose", &value), RM_STATUS_ERROR);
}

TEST_F(DriverOfAPort, ParametersOfAnUnknownPortAreNotFound)
{
    uint32_t* value = nullptr;
    EXPECT_EQ(getDriverParamVal(UNKNOWN_PORT, "lun-queue-depth", &value), RM_STATUS_ERROR_WWN_FORMAT);
    EXPECT_EQ(value, nullptr);
}
