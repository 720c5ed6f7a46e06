// run: simhost --scenario none --net cna-functions=10.65.0.1
// The attributes and features that each function of a remote converged adapter has as a port.
#include <gmock/gmock.h>

#include "RmAttributes.h"
#include "RmPortControl.h"
#include "common/AttributeList.h"
#include "simulation/testing/ConvergedTest.h"

namespace {

class ConvergedFunctions : public ConvergedTest {
protected:
    ConvergedFunctions() : ConvergedTest("cna-functions=10.65.0.2") {}

    // Reads an attribute block with this function of the API, and checks the status. The returned values are valid
    // until the next call.
    AttributeValues readBlock(decltype(&RM_GetHBAAttributes) read, HBA_NAME function,
                              RM_STATUS expectedStatus = RM_STATUS_OK)
    {
        uint32_t size = sizeof m_block;
        EXPECT_EQ(read(host, function, reinterpret_cast<RM_AttributeBlock*>(m_block), &size), expectedStatus);
        return {m_block, size};
    }

private:
    uint32_t m_block[1024];
};

}  // namespace

TEST_F(ConvergedFunctions, EachFunctionHasItsOwnAttributes)
{
    constexpr uint32_t STATE_ONLINE = 2;
    const struct {
        HBA_NAME function;
        uint32_t type, device;
        const char *serialNumber, *driver, *speed;
    } rows[] = {
        {FIRST_NIC, FUNCTION_TYPE_NIC, 0x0710, "KZ50217001", "frnet", "10 Gbit/sec"},
        {FCOE_FUNCTION, FUNCTION_TYPE_FCOE, 0x0714, "KZ50217001", "frfc", "10 Gbit/sec"},
        {ISCSI_FUNCTION, FUNCTION_TYPE_ISCSI, 0x0712, "KZ50217001", "friscsi", "1 Gbit/sec"},
        {ROCE_NIC, FUNCTION_TYPE_ROCE, 0x0720, "KZ50217003", "frnet", "10 Gbit/sec"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.type);
        const AttributeValues adapter = readBlock(RM_GetHBAAttributes, row.function);
        EXPECT_EQ(adapter.number(FunctionType), row.type);
        EXPECT_EQ(adapter.number(DeviceId), row.device);
        EXPECT_EQ(adapter.text(SerialNumber), row.serialNumber);
        EXPECT_EQ(adapter.text(DriverName), row.driver);
        const AttributeValues port = readBlock(RM_GetPortAttributes, row.function);
        EXPECT_EQ(port.name(PortWWN), row.function);
        EXPECT_EQ(port.number(PortState), STATE_ONLINE);
        EXPECT_EQ(port.text(PortSpeedText), row.speed);
    }

    // Only some functions have statistics.
    readBlock(RM_GetPortStatistics, FIRST_NIC, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(loadLe<uint64_t>(readBlock(RM_GetPortStatistics, SRIOV_NIC).name(CnaStat1063).wwn), 5000000022u);
}

TEST_F(ConvergedFunctions, EachFunctionHasItsOwnFeatures)
{
    // Returns a digit for each of the listed features: 1 if the function has the feature, otherwise 0.
    const auto readFeatures = [&](HBA_NAME function) {
        uint8_t features[FEATURE_COUNT] = {};
        EXPECT_EQ(RM_GetHBAFeatureList(host, function, FEATURE_COUNT, features), RM_STATUS_OK);
        std::string digits;
        for (const int feature : {20, 26, 401, 402, 403, 412, 413, 426, 432, 436, 438, 442, 445, 449})
            digits += std::to_string(features[feature]);
        return digits;
    };
    EXPECT_EQ(readFeatures(FIRST_NIC), "00010100101000");
    EXPECT_EQ(readFeatures(FCOE_FUNCTION), "11001100101000");
    EXPECT_EQ(readFeatures(ISCSI_FUNCTION), "00100010101000");
    EXPECT_EQ(readFeatures(ROCE_NIC), "00010000011111");
    EXPECT_EQ(readFeatures(SRIOV_NIC), "01010001011011");
}

TEST_F(ConvergedFunctions, AllFunctionsOfAPortGoOutOfServiceTogether)
{
    constexpr int DISABLE = 0;
    constexpr uint32_t STATE_ONLINE = 2;
    uint8_t activation;

    // The second port is needed for booting, so it cannot go out of service.
    agent.sendOrder("set Bandcore1/iSCSIPhysicalHBA3/LogicalHBA0/Target2/Session0/iSCSIBoot=true");
    EXPECT_EQ(RM_SetPortEnabled(host, SECOND_NIC, DISABLE, &activation), RM_STATUS_ERROR_BOOT_ENABLED);

    // The first NIC function and the FCoE function have the same port.
    ASSERT_EQ(RM_SetPortEnabled(host, FIRST_NIC, DISABLE, &activation), RM_STATUS_OK);
    EXPECT_EQ(readBlock(RM_GetPortAttributes, FCOE_FUNCTION).number(PortState), uint32_t(FC_PORT_HELD_DOWN));
    EXPECT_EQ(readBlock(RM_GetPortAttributes, SECOND_NIC).number(PortState), STATE_ONLINE);
}
