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

std::optional<std::array<uint8_t, 3>> indicators;  // of a virtual function; no property of the service sets them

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

TEST_F(NicService, NetworkBootIsWrittenWhenItChanges)
{
    service::Node& boot = function.at("NetworkBootConfiguration");
    boot.set("NetworkBootState", "Disabled");
    EXPECT_EQ(CRM_NIC_SetBootEnabled(NIC, 0), 0u);
    EXPECT_EQ(CRM_NIC_SetNetbootParams(NIC, 0, "iBFT"), 0u);
    EXPECT_EQ(takeChanges(), "");
    EXPECT_EQ(CRM_NIC_SetBootEnabled(NIC, 1), 0u);
    EXPECT_EQ(takeChanges(), "SetNetworkBoot(Enabled,PXE)");

    EXPECT_EQ(CRM_NIC_SetBootEnabled(NIC, 1), 0u);
    EXPECT_EQ(takeChanges(), "");
    EXPECT_EQ(CRM_NIC_SetNetbootParams(NIC, 1, "iBFT"), 0u);  // the method may be another
    EXPECT_EQ(takeChanges(), "SetNetworkBoot(Enabled,iBFT)");
    EXPECT_EQ(CRM_NIC_SetBootEnabled(NIC, 0), 0u);
    EXPECT_EQ(takeChanges(), "SetNetworkBoot(Disabled,~)");

    boot.set("NetworkBootState", "N/A");
    EXPECT_EQ(CRM_NIC_SetBootEnabled(NIC, 1), 119u);
    EXPECT_EQ(CRM_NIC_SetNetbootParams(NIC, 1, "iBFT"), 119u);
    EXPECT_EQ(CRM_NIC_SetBootEnabled(UNKNOWN, 1), 1u);
    EXPECT_EQ(takeChanges(), "");
}

TEST_F(NicService, OnlyTheFirstFunctionsBoot)
{
    uint8_t enabled = 0;
    EXPECT_EQ(CRM_NIC_isBootEnabled(NIC, &enabled), 0u);
    EXPECT_EQ(enabled, 1);
    function.set("PCI/FunctionNumber", "0x2");
    rebuildModel();
    EXPECT_EQ(CRM_NIC_isBootEnabled(NIC, &enabled), 0u);
    EXPECT_EQ(enabled, 0);
}

TEST_F(NicService, TheBandwidthHasLimits)
{
    constexpr struct {
        uint16_t version, bandwidth;
        RM_STATUS status;
    } CASES[] = {{1, 9, 107}, {1, 10, 0}, {1, 1000, 0}, {1, 1001, 107}, {2, 100, 2}};
    for (const auto& row : CASES) {
        const RM_NicQoS qos = {row.version, 0, row.bandwidth};
        EXPECT_EQ(CRM_NIC_SetQoS(NIC, &qos), row.status) << row.bandwidth;
        EXPECT_EQ(takeChanges(), row.status ? "" : "MaxBitsPerSecond=" + std::to_string(row.bandwidth));
    }
    RM_NicQoS qos{};
    EXPECT_EQ(CRM_NIC_GetQoS(NIC, &qos), 0u);
    EXPECT_EQ(qos.version, 1);
    EXPECT_EQ(qos.MaxBitsPerSecond, 1000);
}

TEST_F(NicService, VepaNeedsSriov)
{
    constexpr struct {
        const char *sriov, *vepa;
        RM_STATUS setSriov, setVepa;
    } CASES[] = {
        {"Enabled", "Disabled", 0, 0},
        {"Enabled", "N/A", 0, 251},
        {"Disabled", "Disabled", 0, 223},
        {"N/A", "Disabled", 251, 251},
    };
    for (const auto& row : CASES) {
        function.set("SRIOVState", row.sriov);
        function.set("VEPAState", row.vepa);
        EXPECT_EQ(CRM_NIC_SetVEPAState(NIC, 1), row.setVepa) << row.sriov << row.vepa;
        EXPECT_EQ(takeChanges(), row.setVepa ? "" : "VEPAState=Enabled");
        EXPECT_EQ(CRM_NIC_SetSRIOVEnabled(NIC, 1), row.setSriov) << row.sriov << row.vepa;
        EXPECT_EQ(takeChanges(), row.setSriov ? "" : "SRIOVState=Enabled");
    }
    service.at(converged::NIC).set("SRIOVState", "Enabled");
    EXPECT_EQ(CRM_NIC_SetVEPAState(THIRD_NIC, 1), 251u);  // of an older family
    EXPECT_EQ(CRM_NIC_SetSRIOVEnabled(ISCSI_FUNCTION, 1), 251u);
}

TEST_F(NicService, VirtualFunctions)
{
    uint8_t memory[sizeof(RM_VF_LIST) + 6 * sizeof(HBA_NAME)] = {};
    auto* list = reinterpret_cast<RM_VF_LIST*>(memory);
    list->count = 2;
    EXPECT_EQ(CRM_GetNicSriovVfAddrList(NIC, list), 7u);
    EXPECT_EQ(list->count, 3u);
    list->count = 6;
    memset(list->entries, 0xFF, 6 * sizeof(HBA_NAME));
    EXPECT_EQ(CRM_GetNicSriovVfAddrList(NIC, list), 0u);
    EXPECT_EQ(list->count, 3u);
    constexpr HBA_NAME THIRD = {{6, 0xBB, 0, 0, 0, 5, 0, 0}};
    EXPECT_EQ(memcmp(&list->entries[2], &THIRD, sizeof THIRD), 0);

    RM_VF_PROPERTIES properties{.flags = 7};
    EXPECT_EQ(CRM_GetNicSriovVfProps(NIC, THIRD, &properties), 261u);  // it tells the version that it knows
    EXPECT_EQ(CRM_GetNicSriovVfProps(NIC, THIRD, &properties), 0u);
    EXPECT_EQ(properties.vlanId, 305);
    EXPECT_EQ(properties.flags, 0u);
    indicators = {1, 0, 9};
    EXPECT_EQ(CRM_GetNicSriovVfProps(NIC, THIRD, &properties), 0u);
    EXPECT_EQ(properties.flags, 5u);
    indicators.reset();

    constexpr struct {
        const char* link;
        int rate;
        int linkStatus;
        const char* text;
    } CASES[] = {{"UP", 2500, 1, "2 Gbit/sec"}, {"Down", 1000, 0, "1 Gbit/sec"}, {"Unknown", 999, -1, "999 Mbit/sec"}};
    for (const auto& row : CASES) {
        function.set("NICLogicalHBA5/LinkStatus", row.link);
        function.setNumber("NICLogicalHBA5/TxRate", row.rate);
        EXPECT_EQ(CRM_GetNicSriovVfProps(NIC, THIRD, &properties), 0u);
        EXPECT_EQ(properties.linkStatus, row.linkStatus) << row.link;
        EXPECT_STREQ(properties.transmitRate, row.text);
    }
}

TEST_F(NicService, CablesOf10GBaseT)
{
    EXPECT_EQ(CRM_DiagSetNVP(NIC, 70), 0u);
    EXPECT_EQ(takeChanges(), "NVPValue=70");
    EXPECT_EQ(CRM_SetAdvertisedLineRate(NIC, 10), 0u);
    EXPECT_EQ(CRM_DiagSetNVP(UNKNOWN, 70), 2u);
    EXPECT_EQ(CRM_SetAdvertisedLineRate(UNKNOWN, 10), 2u);
    EXPECT_EQ(takeChanges(), "");
}
