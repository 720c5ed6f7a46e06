// CTest runs this file on a simulated host.
#include "rmapi/config/port/NicSettings.h"

#include "simulation/testing/LocalAdapters.h"

namespace {

class NicSettings : public StartedAdapterTest {
protected:
    static constexpr uint8_t ENABLE = 1;

    const HBA_NAME fcoeFunction = wwpnOf(port(BRONDEL_FCOE));  // belongs to a converged adapter, but is no NIC function
};

}  // namespace

TEST_F(NicSettings, FailWithoutManagementService)
{
    // The management service of the converged adapters does not run on this host. So the library finds no function with
    // the given address.
    RM_NicQoS qos{.version = 1, .kind = 1, .MaxBitsPerSecond = 100};
    EXPECT_EQ(CRM_NIC_SetBootEnabled(fcoeFunction, ENABLE), RM_STATUS_ERROR_ILLEGAL_MAC);
    EXPECT_EQ(CRM_NIC_SetNetbootParams(fcoeFunction, ENABLE, "PXE"), RM_STATUS_ERROR_ILLEGAL_MAC);
    EXPECT_EQ(CRM_NIC_GetQoS(fcoeFunction, &qos), RM_STATUS_ERROR_ILLEGAL_MAC);
    EXPECT_EQ(CRM_NIC_SetQoS(fcoeFunction, &qos), RM_STATUS_ERROR_ILLEGAL_MAC);
    constexpr uint32_t* UNUSED_TAG = nullptr;  // a call that fails does not return the tags
    EXPECT_NE(GetTags_10GBaseT(fcoeFunction, UNUSED_TAG, UNUSED_TAG), RM_STATUS_OK);
    constexpr uint64_t UNUSED_RATE = 0;
    constexpr int PROPAGATION_VELOCITY = 70;  // in percent of the speed of light
    EXPECT_NE(CRM_SetAdvertisedLineRate(fcoeFunction, UNUSED_RATE), RM_STATUS_OK);
    EXPECT_NE(CRM_DiagSetNVP(fcoeFunction, PROPAGATION_VELOCITY), RM_STATUS_OK);

    uint8_t isEnabled = 1;
    EXPECT_NE(CRM_NIC_isBootEnabled(fcoeFunction, &isEnabled), RM_STATUS_OK);
    EXPECT_EQ(isEnabled, 0);
}

TEST_F(NicSettings, VirtualFunctionsNeedNicFunction)
{
    // Virtual functions belong to NIC functions. The tested function is an FCoE function.
    EXPECT_EQ(CRM_NIC_SetSRIOVEnabled(fcoeFunction, ENABLE), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(CRM_NIC_SetVEPAState(fcoeFunction, ENABLE), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    constexpr HBA_NAME ANY_VIRTUAL_FUNCTION = {};
    RM_VF_PROPERTIES properties{};
    EXPECT_EQ(CRM_GetNicSriovVfProps(fcoeFunction, ANY_VIRTUAL_FUNCTION, &properties),
              RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);

    // A list without capacity is refused before the kind of the function is checked.
    uint32_t memory[3] = {};  // a capacity, and one address
    auto* list = reinterpret_cast<RM_VF_LIST*>(memory);
    list->count = 1;
    EXPECT_EQ(CRM_GetNicSriovVfAddrList(fcoeFunction, list), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    list->count = 0;
    EXPECT_EQ(CRM_GetNicSriovVfAddrList(fcoeFunction, list), RM_STATUS_ERROR_INVALID_ARG);
}
