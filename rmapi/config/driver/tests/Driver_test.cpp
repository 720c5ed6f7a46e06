// run: simhost --speed 50
#include "rmapi/config/driver/Driver.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cstring>
#include <vector>

#include "common/locks/Semaphores.h"
#include "simulation/testing/AttributeBlocksTest.h"

constexpr HBA_NAME UNKNOWN = {{0x10, 0, 0, 1, 2, 3, 4, 5}};

class DriverOfAPort : public AttributeBlocksTest {};

TEST_F(DriverOfAPort, DriverTypeFollowsTheMajorVersion)
{
    constexpr std::pair<const char*, uint32_t> VERSIONS[] = {
        {"8.3.7.34", 5}, {"7.4.0.40", 4}, {"12.0", 5}, {"12", 4}, {"", 4}, {"beta.9", 4},
    };
    sim::Port& port = this->port(0xF100);
    for (const auto& [version, expected] : VERSIONS) {
        strcpy(port->driverVersion, version);
        uint32_t type = 0;
        EXPECT_EQ(GetDriverType(wwpnOf(port), 0, &type), 0);
        EXPECT_EQ(type, expected) << version;
    }
    uint32_t type = 0;
    EXPECT_NE(GetDriverType({{0x10, 0, 1}}, 0, &type), 0);
    EXPECT_EQ(type, 4U);
}

TEST_F(DriverOfAPort, ParametersByEitherSpelling)
{
    const sim::Port& port = this->port(0xE200);
    KdlParameter params[KDL_MAX_PARAMETERS];
    const int count = GetCfgParam(port->board, params);
    const auto* param =
        std::find_if(params, params + count, [](auto& param) { return !strcmp(param.name, "log-verbose"); });
    ASSERT_EQ(SetCfgParam(port->board, uint32_t(param - params), 17), 0);

    for (const char* name : {"log-verbose", "log_verbose"}) {
        uint32_t value = 0;
        EXPECT_EQ(GetDriverParamValue(wwpnOf(port), name, &value), 0U);
        EXPECT_EQ(value, 17U) << name;
    }
    uint32_t value = 0;
    EXPECT_EQ(GetDriverParamValue(wwpnOf(port), "log", &value), 158U);
    EXPECT_EQ(GetDriverParamValue({{0x10, 0, 1}}, "log-verbose", &value), 5U);
    sim::injectFault({.call = "GetCfgParam", .result = 0});
    EXPECT_EQ(GetDriverParamValue(wwpnOf(port), "log-verbose", &value), 1U);
}

TEST_F(DriverOfAPort, DriverParametersOfAPortThatIsNotHere)
{
    uint32_t* value = nullptr;
    EXPECT_EQ(getDriverParamVal(UNKNOWN, "lun-queue-depth", &value), 5u);
    EXPECT_EQ(value, nullptr);
}
