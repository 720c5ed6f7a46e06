// CTest runs this file on a simulated host: --scenario none --net cna-functions=10.65.0.1
// Tests the attributes and the features of each PCI function of a remote converged adapter.
#include <gmock/gmock.h>

#include "RmAttributes.h"
#include "RmParams.h"
#include "RmPortControl.h"
#include "RmServices.h"
#include "common/AttributeList.h"
#include "simulation/testing/ConvergedTest.h"

using testing::ElementsAre;

namespace {

class ConvergedFunctions : public ConvergedTest {
protected:
    ConvergedFunctions() : ConvergedTest("cna-functions=10.65.0.2") {}

    // Reads an attribute block with the API function `read`, and checks the status. `function` is a PCI function of the
    // adapter. The returned values are valid until the next call.
    AttributeValues readBlock(decltype(&RM_GetHBAAttributes) read, HBA_NAME function,
                              RM_STATUS expectedStatus = RM_STATUS_OK)
    {
        uint32_t size = sizeof m_block;
        EXPECT_EQ(read(host, function, reinterpret_cast<RM_AttributeBlock*>(m_block), &size), expectedStatus);
        return {m_block, size};
    }

    static constexpr uint32_t STATE_ONLINE = 2;  // a value of the attribute PortState

private:
    uint32_t m_block[1024];
};

}  // namespace

TEST_F(ConvergedFunctions, EachFunctionHasItsOwnAttributes)
{
    // The values of each function are those of the simulated adapters (converged.tree).
    const struct {
        HBA_NAME function;
        uint32_t type, deviceId;
        const char *serialNumber, *driver, *speed;
    } rows[] = {
        {FIRST_NIC, FUNCTION_TYPE_NIC, 0x0710, "KZ50217001", "frnet", "10 Gbit/sec"},
        {FCOE_FUNCTION, FUNCTION_TYPE_FCOE, 0x0714, "KZ50217001", "frfc", "10 Gbit/sec"},
        {ISCSI_FUNCTION, FUNCTION_TYPE_ISCSI, 0x0712, "KZ50217001", "friscsi", "1 Gbit/sec"},
        {ROCE_NIC, FUNCTION_TYPE_ROCE, 0x0720, "KZ50217003", "frnet", "10 Gbit/sec"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "function type " << row.type);
        const AttributeValues adapter = readBlock(RM_GetHBAAttributes, row.function);
        EXPECT_EQ(adapter.number(FunctionType), row.type);
        EXPECT_EQ(adapter.number(DeviceId), row.deviceId);
        EXPECT_EQ(adapter.text(SerialNumber), row.serialNumber);
        EXPECT_EQ(adapter.text(DriverName), row.driver);
        const AttributeValues port = readBlock(RM_GetPortAttributes, row.function);
        EXPECT_EQ(port.name(PortWWN), row.function);
        EXPECT_EQ(port.number(PortState), STATE_ONLINE);
        EXPECT_EQ(port.text(PortSpeedText), row.speed);
    }

    // The older adapter has no statistics for its NIC. The newer adapter has a counter whose value does not fit into 32
    // bits.
    readBlock(RM_GetPortStatistics, FIRST_NIC, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    const AttributeValues statistics = readBlock(RM_GetPortStatistics, SRIOV_NIC);
    EXPECT_EQ(statistics.findNumber64(CnaStat1063), 5000000022u);
}

TEST_F(ConvergedFunctions, EachFunctionHasItsOwnFeatures)
{
    // This test checks only the features that differ between the functions. The expected features are those of the
    // simulated adapters (converged.tree).
    constexpr int FEATURE_449 = 449;  // has no name
    constexpr int CHECKED_FEATURES[] = {FEATURE_VPORT,
                                        FEATURE_STATISTICS,
                                        FEATURE_CNA_ISCSI,
                                        FEATURE_CNA_NIC,
                                        FEATURE_CNA_FCOE,
                                        FEATURE_CNA_NIC_FCOE_COMBO,
                                        FEATURE_CNA_NIC_ISCSI_COMBO,
                                        FEATURE_EXTENDED_CNA_COUNTERS,
                                        FEATURE_CNA_QEV_ENABLED,
                                        FEATURE_MORVANE,
                                        FEATURE_CNA_CHANNEL_MANAGEMENT,
                                        FEATURE_UNLIMITED_GROUP,
                                        FEATURE_CNA_445,
                                        FEATURE_449};
    // Returns the features in CHECKED_FEATURES that the function supports.
    const auto readFeatures = [&](HBA_NAME function) {
        uint8_t values[FEATURE_COUNT] = {};
        EXPECT_EQ(RM_GetHBAFeatureList(host, function, FEATURE_COUNT, values), RM_STATUS_OK);
        std::vector<int> features;
        for (const int feature : CHECKED_FEATURES) {
            EXPECT_LE(values[feature], 1) << "feature " << feature;
            if (values[feature])
                features.push_back(feature);
        }
        return features;
    };

    // The older adapter. Its ports are split into channels.
    EXPECT_THAT(readFeatures(FIRST_NIC), ElementsAre(FEATURE_CNA_NIC, FEATURE_CNA_NIC_FCOE_COMBO,
                                                     FEATURE_CNA_QEV_ENABLED, FEATURE_CNA_CHANNEL_MANAGEMENT));
    EXPECT_THAT(readFeatures(FCOE_FUNCTION),
                ElementsAre(FEATURE_VPORT, FEATURE_STATISTICS, FEATURE_CNA_FCOE, FEATURE_CNA_NIC_FCOE_COMBO,
                            FEATURE_CNA_QEV_ENABLED, FEATURE_CNA_CHANNEL_MANAGEMENT));
    EXPECT_THAT(readFeatures(ISCSI_FUNCTION), ElementsAre(FEATURE_CNA_ISCSI, FEATURE_CNA_NIC_ISCSI_COMBO,
                                                          FEATURE_CNA_QEV_ENABLED, FEATURE_CNA_CHANNEL_MANAGEMENT));

    // The newest adapter
    EXPECT_THAT(readFeatures(ROCE_NIC), ElementsAre(FEATURE_CNA_NIC, FEATURE_MORVANE, FEATURE_CNA_CHANNEL_MANAGEMENT,
                                                    FEATURE_UNLIMITED_GROUP, FEATURE_CNA_445, FEATURE_449));
    EXPECT_THAT(readFeatures(SRIOV_NIC),
                ElementsAre(FEATURE_STATISTICS, FEATURE_CNA_NIC, FEATURE_EXTENDED_CNA_COUNTERS, FEATURE_MORVANE,
                            FEATURE_CNA_CHANNEL_MANAGEMENT, FEATURE_CNA_445, FEATURE_449));
}

TEST_F(ConvergedFunctions, AllFunctionsOfAPortGoOutOfServiceTogether)
{
    constexpr int DISABLE = 0;
    constexpr uint8_t UNCHANGED = 0;
    uint8_t activation;

    // The host can boot from the network, through the first NIC function of each port. So no port can go out of
    // service.
    for (const HBA_NAME& nic : {FIRST_NIC, SECOND_NIC}) {
        EXPECT_EQ(RM_SetPortEnabled(host, nic, DISABLE, &activation), RM_STATUS_ERROR_BOOT_ENABLED);
        ASSERT_EQ(RM_SetNetbootParams(host, nic, DISABLE, nullptr), RM_STATUS_OK);
    }

    // The second port is still needed for booting: its iSCSI function has a session with the disk from which the host
    // boots.
    agent.sendOrder("set Bandcore1/iSCSIPhysicalHBA3/LogicalHBA0/Target2/Session0/iSCSIBoot=true");
    EXPECT_EQ(RM_SetPortEnabled(host, SECOND_NIC, DISABLE, &activation), RM_STATUS_ERROR_BOOT_ENABLED);

    // The first NIC function and the FCoE function belong to the same port. So the FCoE function goes out of service
    // too, but not the NIC function of the second port.
    ASSERT_EQ(RM_SetPortEnabled(host, FIRST_NIC, DISABLE, &activation), RM_STATUS_OK);
    EXPECT_EQ(activation, PARAM_AT_ONCE);
    EXPECT_EQ(readBlock(RM_GetPortAttributes, FCOE_FUNCTION).number(PortState), uint32_t(FC_PORT_HELD_DOWN));
    EXPECT_EQ(readBlock(RM_GetPortAttributes, SECOND_NIC).number(PortState), STATE_ONLINE);
    ASSERT_EQ(RM_SetPortEnabled(host, FCOE_FUNCTION, DISABLE, &activation), RM_STATUS_OK);
    EXPECT_EQ(activation, UNCHANGED);
}
