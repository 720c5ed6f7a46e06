// run: simhost
#include "rmapi/config/port/NicSettings.h"

#include "simulation/testing/LocalAdapters.h"

namespace {

class NicSettings : public StartedAdapterTest {
protected:
    const HBA_NAME converged = wwpnOf(port(0x0714));
};

}  // namespace

// Without its service the model of converged adapters is empty.
TEST_F(NicSettings, FunctionsThatTheModelDoesNotKnow)
{
    RM_NicQoS qos{1, 1, 100};
    EXPECT_EQ(CRM_NIC_SetBootEnabled(converged, 1), 106u);
    EXPECT_EQ(CRM_NIC_SetNetbootParams(converged, 1, "PXE"), 106u);
    EXPECT_EQ(CRM_NIC_GetQoS(converged, &qos), 106u);
    EXPECT_EQ(CRM_NIC_SetQoS(converged, &qos), 106u);
    EXPECT_NE(GetTags_10GBaseT(converged, nullptr, nullptr), 0u);
    EXPECT_NE(CRM_SetAdvertisedLineRate(converged, 0), 0u);
    EXPECT_NE(CRM_DiagSetNVP(converged, 70), 0u);

    uint8_t enabled = 1;
    EXPECT_NE(CRM_NIC_isBootEnabled(converged, &enabled), 0u);
    EXPECT_EQ(enabled, 0);
}

TEST_F(NicSettings, WhatIsNoNicFunctionHasNoVirtualFunctions)
{
    RM_VF_PROPERTIES properties{};
    uint32_t list[3] = {1};
    EXPECT_EQ(CRM_NIC_SetSRIOVEnabled(converged, 1), 251u);
    EXPECT_EQ(CRM_NIC_SetVEPAState(converged, 1), 251u);
    EXPECT_EQ(CRM_GetNicSriovVfAddrList(converged, reinterpret_cast<RM_VF_LIST*>(list)), 251u);
    EXPECT_EQ(CRM_GetNicSriovVfProps(converged, {}, &properties), 251u);
    list[0] = 0;
    EXPECT_EQ(CRM_GetNicSriovVfAddrList(converged, reinterpret_cast<RM_VF_LIST*>(list)), 4u);
}
