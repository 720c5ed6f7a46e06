// CTest runs this file on a simulated host: --scenario converged.scn
#include <cstring>

#include "rmapi/cna/mal/MalNic.h"
#include "rmapi/config/port/NicSettings.h"
#include "simulation/testing/ModelTest.h"

namespace {

constexpr HBA_NAME UNKNOWN_NIC = {{0, 0x11, 0x22, 0x33, 0x44, 0x55}};
constexpr uint8_t DISABLE = 0, ENABLE = 1;

// The tests check which changes the library has sent to the management service. takeWritesAndActions() returns all
// changes since its last call, as a text.
class NicService : public ModelTest {
protected:
    service::Node& function = service.at(converged::SRIOV_NIC);
};

// Replaces three bytes that the management service reports for each virtual function. Their meaning is unknown, and the
// library converts them into flags. The simulated service always reports 0.
std::optional<std::array<uint8_t, 3>> unknownBytes;

}  // namespace

// In this test program, the linker replaces all calls of MAL_GetNIC_SRIOV_VFProps() by calls of
// __wrap_MAL_GetNIC_SRIOV_VFProps(). The original function has the name __real_MAL_GetNIC_SRIOV_VFProps().
extern "C" decltype(MAL_GetNIC_SRIOV_VFProps) __real_MAL_GetNIC_SRIOV_VFProps;
extern "C" RM_STATUS __wrap_MAL_GetNIC_SRIOV_VFProps(int32_t nic, HBA_NAME address, MalVfProperties* properties)
{
    const RM_STATUS status = __real_MAL_GetNIC_SRIOV_VFProps(nic, address, properties);
    // Three bytes of the reply have an unknown meaning. A test can replace them.
    if (unknownBytes) {
        properties->firstIndicator = (*unknownBytes)[0];
        properties->secondIndicator = (*unknownBytes)[1];
        properties->thirdIndicator = (*unknownBytes)[2];
    }
    return status;
}

TEST_F(NicService, WritesNetworkBootOnlyIfItChanges)
{
    // takeWritesAndActions() returns what the library has sent since the last call.
    //
    // Network boot is disabled. CRM_NIC_SetBootEnabled() also sends the present boot method, which is PXE.
    service::Node& boot = function.at("NetworkBootConfiguration");
    boot.set("NetworkBootState", "Disabled");
    EXPECT_EQ(CRM_NIC_SetBootEnabled(SRIOV_NIC, DISABLE), RM_STATUS_OK);
    EXPECT_EQ(CRM_NIC_SetNetbootParams(SRIOV_NIC, DISABLE, "iBFT"), RM_STATUS_OK);
    EXPECT_EQ(takeWritesAndActions(), "");
    EXPECT_EQ(CRM_NIC_SetBootEnabled(SRIOV_NIC, ENABLE), RM_STATUS_OK);
    EXPECT_EQ(takeWritesAndActions(), "SetNetworkBoot(Enabled,PXE)");

    // Network boot is enabled. CRM_NIC_SetNetbootParams() also writes the method, so it sends a change each time. The
    // sign "~" stands for an absent argument: no method is sent if network boot is disabled.
    EXPECT_EQ(CRM_NIC_SetBootEnabled(SRIOV_NIC, ENABLE), RM_STATUS_OK);
    EXPECT_EQ(takeWritesAndActions(), "");
    EXPECT_EQ(CRM_NIC_SetNetbootParams(SRIOV_NIC, ENABLE, "iBFT"), RM_STATUS_OK);
    EXPECT_EQ(takeWritesAndActions(), "SetNetworkBoot(Enabled,iBFT)");
    EXPECT_EQ(CRM_NIC_SetBootEnabled(SRIOV_NIC, DISABLE), RM_STATUS_OK);
    EXPECT_EQ(takeWritesAndActions(), "SetNetworkBoot(Disabled,~)");

    // Now the function cannot boot from the network. The function UNKNOWN_NIC does not exist.
    boot.set("NetworkBootState", "N/A");
    EXPECT_EQ(CRM_NIC_SetBootEnabled(SRIOV_NIC, ENABLE), RM_STATUS_ERROR_NIC_FUNCTION);
    EXPECT_EQ(CRM_NIC_SetNetbootParams(SRIOV_NIC, ENABLE, "iBFT"), RM_STATUS_ERROR_NIC_FUNCTION);
    EXPECT_EQ(CRM_NIC_SetBootEnabled(UNKNOWN_NIC, ENABLE), RM_STATUS_ERROR);
    EXPECT_EQ(takeWritesAndActions(), "");
}

TEST_F(NicService, OnlyFirstTwoFunctionsCanBoot)
{
    uint8_t isEnabled = 0;
    EXPECT_EQ(CRM_NIC_isBootEnabled(SRIOV_NIC, &isEnabled), RM_STATUS_OK);
    EXPECT_EQ(isEnabled, 1);

    // The NIC function becomes the third function of its adapter (number 2). The host can boot only from the first
    // functions, so network boot is now reported as disabled.
    function.set("PCI/FunctionNumber", "0x2");
    rebuildModel();
    EXPECT_EQ(CRM_NIC_isBootEnabled(SRIOV_NIC, &isEnabled), RM_STATUS_OK);
    EXPECT_EQ(isEnabled, 0);
}

TEST_F(NicService, AcceptsBandwidthWithinLimits)
{
    // The bandwidth can be 10 to 1000, in units of 100 Mbit/s. takeWritesAndActions() returns what the library has sent
    // to the management service since the last call.
    constexpr struct {
        uint16_t version, bandwidth;
        RM_STATUS expectedStatus;
    } CASES[] = {
        {.version = 1, .bandwidth = 9, .expectedStatus = RM_STATUS_ERROR_CNA_MAXIMUM},
        {.version = 1, .bandwidth = 10, .expectedStatus = RM_STATUS_OK},
        {.version = 1, .bandwidth = 1000, .expectedStatus = RM_STATUS_OK},
        {.version = 1, .bandwidth = 1001, .expectedStatus = RM_STATUS_ERROR_CNA_MAXIMUM},
        {.version = 2, .bandwidth = 100, .expectedStatus = RM_STATUS_ERROR_NOT_SUPPORTED},  // an unknown version
    };
    for (const auto& row : CASES) {
        SCOPED_TRACE(testing::Message() << "version " << row.version << ", bandwidth " << row.bandwidth);
        const RM_NicQoS qos = {.version = row.version, .MaxBitsPerSecond = row.bandwidth};
        EXPECT_EQ(CRM_NIC_SetQoS(SRIOV_NIC, &qos), row.expectedStatus);
        const bool isAccepted = row.expectedStatus == RM_STATUS_OK;
        EXPECT_EQ(takeWritesAndActions(), isAccepted ? "MaxBitsPerSecond=" + std::to_string(row.bandwidth) : "");
    }

    // The last valid value is still set.
    RM_NicQoS qos{};
    EXPECT_EQ(CRM_NIC_GetQoS(SRIOV_NIC, &qos), RM_STATUS_OK);
    EXPECT_EQ(qos.version, 1);
    EXPECT_EQ(qos.MaxBitsPerSecond, 1000);
}

TEST_F(NicService, VepaNeedsSriov)
{
    // Each row contains the old states, and the results of enabling VEPA and SR-IOV. takeWritesAndActions() returns
    // what the library has sent to the management service since the last call.
    constexpr struct {
        const char *sriovState, *vepaState;
        RM_STATUS expectedVepaStatus, expectedSriovStatus;
    } CASES[] = {
        {.sriovState = "Enabled",
         .vepaState = "Disabled",
         .expectedVepaStatus = RM_STATUS_OK,
         .expectedSriovStatus = RM_STATUS_OK},
        {.sriovState = "Enabled",
         .vepaState = "N/A",
         .expectedVepaStatus = RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED,
         .expectedSriovStatus = RM_STATUS_OK},
        {.sriovState = "Disabled",
         .vepaState = "Disabled",
         .expectedVepaStatus = RM_STATUS_ERROR_VEPA,
         .expectedSriovStatus = RM_STATUS_OK},
        {.sriovState = "N/A",
         .vepaState = "Disabled",
         .expectedVepaStatus = RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED,
         .expectedSriovStatus = RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED},
    };
    for (const auto& row : CASES) {
        SCOPED_TRACE(testing::Message() << "SR-IOV " << row.sriovState << ", VEPA " << row.vepaState);
        function.set("SRIOVState", row.sriovState);
        function.set("VEPAState", row.vepaState);
        EXPECT_EQ(CRM_NIC_SetVEPAState(SRIOV_NIC, ENABLE), row.expectedVepaStatus);
        EXPECT_EQ(takeWritesAndActions(), row.expectedVepaStatus == RM_STATUS_OK ? "VEPAState=Enabled" : "");
        EXPECT_EQ(CRM_NIC_SetSRIOVEnabled(SRIOV_NIC, ENABLE), row.expectedSriovStatus);
        EXPECT_EQ(takeWritesAndActions(), row.expectedSriovStatus == RM_STATUS_OK ? "SRIOVState=Enabled" : "");
    }

    // THIRD_NIC belongs to an adapter of an older family, which does not support VEPA. Enable its SR-IOV, because VEPA
    // would also be refused without SR-IOV. ISCSI_FUNCTION is not a NIC function.
    service::Node& nodeOfThirdNic = service.at(converged::NIC);
    nodeOfThirdNic.set("SRIOVState", "Enabled");
    EXPECT_EQ(CRM_NIC_SetVEPAState(THIRD_NIC, ENABLE), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(CRM_NIC_SetSRIOVEnabled(ISCSI_FUNCTION, ENABLE), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
}

TEST_F(NicService, ReadsVirtualFunctions)
{
    // The NIC has three virtual functions. A list for two of them is too small.
    constexpr uint32_t CAPACITY = 6;
    uint8_t memory[sizeof(RM_VF_LIST) + CAPACITY * sizeof(HBA_NAME)] = {};  // a list and its entries
    auto* list = reinterpret_cast<RM_VF_LIST*>(memory);
    list->count = 2;
    EXPECT_EQ(CRM_GetNicSriovVfAddrList(SRIOV_NIC, list), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(list->count, 3u);

    // A list for six is sufficient. The two bytes after each MAC address must be 0.
    list->count = CAPACITY;
    memset(list->entries, 0xFF, CAPACITY * sizeof(HBA_NAME));
    EXPECT_EQ(CRM_GetNicSriovVfAddrList(SRIOV_NIC, list), RM_STATUS_OK);
    EXPECT_EQ(list->count, 3u);
    constexpr HBA_NAME THIRD = {{6, 0xBB, 0, 0, 0, 5, 0, 0}};
    EXPECT_EQ(loadLe<HBA_NAME>(&list->entries[2]), THIRD);

    // The first call fails, because the record has the version 0. It sets the right version for the second call.
    RM_VF_PROPERTIES properties{.flags = 7};
    EXPECT_EQ(CRM_GetNicSriovVfProps(SRIOV_NIC, THIRD, &properties), RM_STATUS_ERROR_VERSION);
    EXPECT_EQ(CRM_GetNicSriovVfProps(SRIOV_NIC, THIRD, &properties), RM_STATUS_OK);
    EXPECT_EQ(properties.vlanId, 305);
    EXPECT_EQ(properties.flags, 0u);

    // The meaning of these three bytes is unknown. Each byte that is not 0 sets one bit of the flags.
    unknownBytes = {1, 0, 9};
    EXPECT_EQ(CRM_GetNicSriovVfProps(SRIOV_NIC, THIRD, &properties), RM_STATUS_OK);
    EXPECT_EQ(properties.flags, 0b101u);
    unknownBytes.reset();

    // The state of the link is converted to a number, and its speed to a text.
    constexpr struct {
        const char* link;
        int speed;  // in Mbit/s
        int expectedLinkStatus;
        const char* expectedRate;
    } CASES[] = {
        {"UP", 2500, 1, "2 Gbit/sec"},
        {"Down", 1000, 0, "1 Gbit/sec"},
        {"Unknown", 999, -1, "999 Mbit/sec"},
    };
    for (const auto& row : CASES) {
        function.set("NICLogicalHBA5/LinkStatus", row.link);
        function.setNumber("NICLogicalHBA5/TxRate", row.speed);
        EXPECT_EQ(CRM_GetNicSriovVfProps(SRIOV_NIC, THIRD, &properties), RM_STATUS_OK);
        EXPECT_EQ(properties.linkStatus, row.expectedLinkStatus) << row.link;
        EXPECT_STREQ(properties.transmitRate, row.expectedRate) << row.link;
    }
}

TEST_F(NicService, SetsPropagationVelocityOf10GBaseTCable)
{
    // takeWritesAndActions() returns what the library has sent to the management service since the last call.
    EXPECT_EQ(CRM_DiagSetNVP(SRIOV_NIC, 70), RM_STATUS_OK);
    EXPECT_EQ(takeWritesAndActions(), "NVPValue=70");

    // CRM_SetAdvertisedLineRate() never changes anything. It only checks whether the port is known.
    EXPECT_EQ(CRM_SetAdvertisedLineRate(SRIOV_NIC, 10), RM_STATUS_OK);
    EXPECT_EQ(CRM_DiagSetNVP(UNKNOWN_NIC, 70), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(CRM_SetAdvertisedLineRate(UNKNOWN_NIC, 10), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(takeWritesAndActions(), "");
}
