// run: simhost
#include "rmapi/config/port/NicSettings.h"

#include "simulation/testing/LocalAdapters.h"

namespace {

class NicSettings : public StartedAdapterTest {
protected:
    const HBA_NAME converged = wwpnOf(port(0x0714));  // a function of a converged adapter, but no NIC function
};

}  // namespace

// In this test, the management service of the converged adapters does not run.
TEST_F(NicSettings, FailWithoutManagementService)
{
    RM_NicQoS qos{1, 1, 100};
    EXPECT_EQ(CRM_NIC_SetBootEnabled(converged, 1), RM_STATUS_ERROR_ILLEGAL_MAC);
    EXPECT_EQ(CRM_NIC_SetNetbootParams(converged, 1, "PXE"), RM_STATUS_ERROR_ILLEGAL_MAC);
    EXPECT_EQ(CRM_NIC_GetQoS(converged, &qos), RM_STATUS_ERROR_ILLEGAL_MAC);
    EXPECT_EQ(CRM_NIC_SetQoS(converged, &qos), RM_STATUS_ERROR_ILLEGAL_MAC);
    EXPECT_NE(GetTags_10GBaseT(converged, nullptr, nullptr), RM_STATUS_OK);
    EXPECT_NE(CRM_SetAdvertisedLineRate(converged, 0), RM_STATUS_OK);
    EXPECT_NE(CRM_DiagSetNVP(converged, 70), RM_STATUS_OK);

    uint8_t enabled = 1;
    EXPECT_NE(CRM_NIC_isBootEnabled(converged, &enabled), RM_STATUS_OK);
    EXPECT_EQ(enabled, 0);
}

TEST_F(NicSettings, VirtualFunctionsNeedNicFunction)
{
    RM_VF_PROPERTIES properties{};
    uint32_t list[3] = {1};  // a list with a count of 1
    EXPECT_EQ(CRM_NIC_SetSRIOVEnabled(converged, 1), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(CRM_NIC_SetVEPAState(converged, 1), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(CRM_GetNicSriovVfAddrList(converged, reinterpret_cast<RM_VF_LIST*>(list)),
              RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(CRM_GetNicSriovVfProps(converged, {}, &properties), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    list[0] = 0;
    EXPECT_EQ(CRM_GetNicSriovVfAddrList(converged, reinterpret_cast<RM_VF_LIST*>(list)), RM_STATUS_ERROR_INVALID_ARG);
}
