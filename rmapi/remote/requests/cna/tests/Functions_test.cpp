// run: simhost --scenario none --net cna-functions=10.65.0.1
// The functions of another host's converged adapters as ports: what reports and front ends ask of each of them.
#include <gmock/gmock.h>

#include "RmAttributes.h"
#include "RmPortControl.h"
#include "common/AttributeList.h"
#include "simulation/testing/ConvergedTest.h"

namespace {

class ConvergedFunctions : public ConvergedTest {
protected:
    ConvergedFunctions() : ConvergedTest("cna-functions=10.65.0.2") {}

    // Valid until the next.
    AttributeValues block(decltype(&RM_GetHBAAttributes) read, HBA_NAME function, RM_STATUS expected = 0)
    {
        uint32_t size = sizeof m_block;
        EXPECT_EQ(read(host, function, reinterpret_cast<RM_AttributeBlock*>(m_block), &size), expected);
        return {m_block, size};
    }

private:
    uint32_t m_block[1024];
};

}  // namespace

TEST_F(ConvergedFunctions, HaveTheirAttributes)
{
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
        const AttributeValues adapter = block(RM_GetHBAAttributes, row.function);
        EXPECT_EQ(adapter.number(FunctionType), row.type);
        EXPECT_EQ(adapter.number(DeviceId), row.device);
        EXPECT_EQ(adapter.text(SerialNumber), row.serialNumber);
        EXPECT_EQ(adapter.text(DriverName), row.driver);
        const AttributeValues port = block(RM_GetPortAttributes, row.function);
        EXPECT_EQ(port.name(PortWWN), row.function);
        EXPECT_EQ(port.number(PortState), 2u);
        EXPECT_EQ(port.text(PortSpeedText), row.speed);
    }
    block(RM_GetPortStatistics, FIRST_NIC, 251);
    EXPECT_EQ(loadLe<uint64_t>(block(RM_GetPortStatistics, SRIOV_NIC).name(CnaStat1063).wwn), 5000000022u);
}

TEST_F(ConvergedFunctions, HaveTheirCapabilities)
{
    const auto values = [&](HBA_NAME function) {
        uint8_t all[FEATURE_COUNT] = {};
        EXPECT_EQ(RM_GetHBAFeatureList(host, function, FEATURE_COUNT, all), 0u);
        std::string some;
        for (const int capability : {20, 26, 401, 402, 403, 412, 413, 426, 432, 436, 438, 442, 445, 449})
            some += std::to_string(all[capability]);
        return some;
    };
    EXPECT_EQ(values(FIRST_NIC), "00010100101000");
    EXPECT_EQ(values(FCOE_FUNCTION), "11001100101000");
    EXPECT_EQ(values(ISCSI_FUNCTION), "00100010101000");
    EXPECT_EQ(values(ROCE_NIC), "00010000011111");
    EXPECT_EQ(values(SRIOV_NIC), "01010001011011");
}

TEST_F(ConvergedFunctions, GoOutOfServiceWithTheirPort)
{
    uint8_t activation;
    agent.sendOrder("set Bandcore1/iSCSIPhysicalHBA3/LogicalHBA0/Target2/Session0/iSCSIBoot=true");
    EXPECT_EQ(RM_SetPortEnabled(host, SECOND_NIC, 0, &activation), 221u);
    ASSERT_EQ(RM_SetPortEnabled(host, FIRST_NIC, 0, &activation), 0u);
    EXPECT_EQ(block(RM_GetPortAttributes, FCOE_FUNCTION).number(PortState), uint32_t(FC_PORT_HELD_DOWN));
    EXPECT_EQ(block(RM_GetPortAttributes, SECOND_NIC).number(PortState), 2u);
}
