// run: simhost --scenario converged.scn
#include <cstring>

#include "rmapi/cna/mal/MalNic.h"
#include "rmapi/config/port/NicSettings.h"
#include "simulation/testing/ModelTest.h"

namespace {

constexpr HBA_NAME NIC = SRIOV_NIC, UNKNOWN = {{0, 0x11, 0x22, 0x33, 0x44, 0x55}};

class NicService : public ModelTest {
protected:
    service::Node& function = service.at(converged::SRIOV_NIC);
};

// If set, replaces the three indicators of a virtual function, because the stand-in for the service cannot set them.
std::optional<std::array<uint8_t, 3>> indicators;

}  // namespace

extern "C" decltype(MAL_GetNIC_SRIOV_VFProps) __real_MAL_GetNIC_SRIOV_VFProps;
extern "C" RM_STATUS __wrap_MAL_GetNIC_SRIOV_VFProps(int32_t nic, HBA_NAME address, MalVfProperties* properties)
{
    const RM_STATUS status = __real_MAL_GetNIC_SRIOV_VFProps(nic, address, properties);
    if (indicators)
        std::tie(properties->firstIndicator, properties->secondIndicator, properties->thirdIndicator) =
            std::tuple_cat(*indicators);
    return status;
}

TEST_F(NicService, WritesNetworkBootOnlyIfItChanges)
{
    // Network boot is disabled.
    service::Node& boot = function.at("NetworkBootConfiguration");
    boot.set("NetworkBootState", "Disabled");
    EXPECT_EQ(CRM_NIC_SetBootEnabled(NIC, 0), RM_STATUS_OK);
    EXPECT_EQ(CRM_NIC_SetNetbootParams(NIC, 0, "iBFT"), RM_STATUS_OK);
    EXPECT_EQ(takeChanges(), "");
    EXPECT_EQ(CRM_NIC_SetBootEnabled(NIC, 1), RM_STATUS_OK);
    EXPECT_EQ(takeChanges(), "SetNetworkBoot(Enabled,PXE)");

    // Network boot is enabled. The second function also writes the method, so it always sends a change.
    EXPECT_EQ(CRM_NIC_SetBootEnabled(NIC, 1), RM_STATUS_OK);
    EXPECT_EQ(takeChanges(), "");
    EXPECT_EQ(CRM_NIC_SetNetbootParams(NIC, 1, "iBFT"), RM_STATUS_OK);
    EXPECT_EQ(takeChanges(), "SetNetworkBoot(Enabled,iBFT)");
    EXPECT_EQ(CRM_NIC_SetBootEnabled(NIC, 0), RM_STATUS_OK);
    EXPECT_EQ(takeChanges(), "SetNetworkBoot(Disabled,~)");

    // The function cannot boot, or is unknown.
    boot.set("NetworkBootState", "N/A");
    EXPECT_EQ(CRM_NIC_SetBootEnabled(NIC, 1), RM_STATUS_ERROR_NIC_FUNCTION);
    EXPECT_EQ(CRM_NIC_SetNetbootParams(NIC, 1, "iBFT"), RM_STATUS_ERROR_NIC_FUNCTION);
    EXPECT_EQ(CRM_NIC_SetBootEnabled(UNKNOWN, 1), RM_STATUS_ERROR);
    EXPECT_EQ(takeChanges(), "");
}

TEST_F(NicService, OnlyFirstTwoFunctionsCanBoot)
{
    uint8_t enabled = 0;
    EXPECT_EQ(CRM_NIC_isBootEnabled(NIC, &enabled), RM_STATUS_OK);
    EXPECT_EQ(enabled, 1);
    function.set("PCI/FunctionNumber", "0x2");
    rebuildModel();
    EXPECT_EQ(CRM_NIC_isBootEnabled(NIC, &enabled), RM_STATUS_OK);
    EXPECT_EQ(enabled, 0);
}

TEST_F(NicService, AcceptsBandwidthWithinLimits)
{
    constexpr struct {
        uint16_t version, bandwidth;
        RM_STATUS expectedStatus;
    } CASES[] = {{1, 9, RM_STATUS_ERROR_CNA_MAXIMUM},
                 {1, 10, RM_STATUS_OK},
                 {1, 1000, RM_STATUS_OK},
                 {1, 1001, RM_STATUS_ERROR_CNA_MAXIMUM},
                 {2, 100, RM_STATUS_ERROR_NOT_SUPPORTED}};
    for (const auto& row : CASES) {
        const RM_NicQoS qos = {row.version, 0, row.bandwidth};
        EXPECT_EQ(CRM_NIC_SetQoS(NIC, &qos), row.expectedStatus) << row.bandwidth;
        EXPECT_EQ(takeChanges(), row.expectedStatus ? "" : "MaxBitsPerSecond=" + std::to_string(row.bandwidth));
    }
    RM_NicQoS qos{};
    EXPECT_EQ(CRM_NIC_GetQoS(NIC, &qos), RM_STATUS_OK);
    EXPECT_EQ(qos.version, 1);
    EXPECT_EQ(qos.MaxBitsPerSecond, 1000);
}

TEST_F(NicService, VepaNeedsSriov)
{
    constexpr struct {
        const char *sriov, *vepa;
        RM_STATUS setSriov, setVepa;  // the expected results of enabling each of them
    } CASES[] = {
        {"Enabled", "Disabled", RM_STATUS_OK, RM_STATUS_OK},
        {"Enabled", "N/A", RM_STATUS_OK, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED},
        {"Disabled", "Disabled", RM_STATUS_OK, RM_STATUS_ERROR_VEPA},
        {"N/A", "Disabled", RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED},
    };
    for (const auto& row : CASES) {
        function.set("SRIOVState", row.sriov);
        function.set("VEPAState", row.vepa);
        EXPECT_EQ(CRM_NIC_SetVEPAState(NIC, 1), row.setVepa) << row.sriov << row.vepa;
        EXPECT_EQ(takeChanges(), row.setVepa ? "" : "VEPAState=Enabled");
        EXPECT_EQ(CRM_NIC_SetSRIOVEnabled(NIC, 1), row.setSriov) << row.sriov << row.vepa;
        EXPECT_EQ(takeChanges(), row.setSriov ? "" : "SRIOVState=Enabled");
    }

    // An adapter of an older family, and a function that is no NIC function
    service.at(converged::NIC).set("SRIOVState", "Enabled");
    EXPECT_EQ(CRM_NIC_SetVEPAState(THIRD_NIC, 1), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(CRM_NIC_SetSRIOVEnabled(ISCSI_FUNCTION, 1), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
}

TEST_F(NicService, ReadsVirtualFunctions)
{
    // The addresses of the virtual functions. The first list is too small.
    uint8_t memory[sizeof(RM_VF_LIST) + 6 * sizeof(HBA_NAME)] = {};
    auto* list = reinterpret_cast<RM_VF_LIST*>(memory);
    list->count = 2;
    EXPECT_EQ(CRM_GetNicSriovVfAddrList(NIC, list), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(list->count, 3u);
    list->count = 6;
    memset(list->entries, 0xFF, 6 * sizeof(HBA_NAME));
    EXPECT_EQ(CRM_GetNicSriovVfAddrList(NIC, list), RM_STATUS_OK);
    EXPECT_EQ(list->count, 3u);
    constexpr HBA_NAME THIRD = {{6, 0xBB, 0, 0, 0, 5, 0, 0}};
    EXPECT_EQ(memcmp(&list->entries[2], &THIRD, sizeof THIRD), 0);

    // The first call fails, because the record has the version 0. It sets the right version for the second call.
    RM_VF_PROPERTIES properties{.flags = 7};
    EXPECT_EQ(CRM_GetNicSriovVfProps(NIC, THIRD, &properties), RM_STATUS_ERROR_VERSION);
    EXPECT_EQ(CRM_GetNicSriovVfProps(NIC, THIRD, &properties), RM_STATUS_OK);
    EXPECT_EQ(properties.vlanId, 305);
    EXPECT_EQ(properties.flags, 0u);
    indicators = {1, 0, 9};
    EXPECT_EQ(CRM_GetNicSriovVfProps(NIC, THIRD, &properties), RM_STATUS_OK);
    EXPECT_EQ(properties.flags, 5u);
    indicators.reset();

    // The state and the speed of the link
    constexpr struct {
        const char* link;
        int rate;  // in Mbit/s
        int expectedStatus;
        const char* expectedRate;
    } CASES[] = {{"UP", 2500, 1, "2 Gbit/sec"}, {"Down", 1000, 0, "1 Gbit/sec"}, {"Unknown", 999, -1, "999 Mbit/sec"}};
    for (const auto& row : CASES) {
        function.set("NICLogicalHBA5/LinkStatus", row.link);
        function.setNumber("NICLogicalHBA5/TxRate", row.rate);
        EXPECT_EQ(CRM_GetNicSriovVfProps(NIC, THIRD, &properties), RM_STATUS_OK);
        EXPECT_EQ(properties.linkStatus, row.expectedStatus) << row.link;
        EXPECT_STREQ(properties.transmitRate, row.expectedRate);
    }
}

TEST_F(NicService, SetsPropagationVelocityOf10GBaseTCable)
{
    EXPECT_EQ(CRM_DiagSetNVP(NIC, 70), RM_STATUS_OK);
    EXPECT_EQ(takeChanges(), "NVPValue=70");
    EXPECT_EQ(CRM_SetAdvertisedLineRate(NIC, 10), RM_STATUS_OK);
    EXPECT_EQ(CRM_DiagSetNVP(UNKNOWN, 70), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(CRM_SetAdvertisedLineRate(UNKNOWN, 10), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(takeChanges(), "");
}
