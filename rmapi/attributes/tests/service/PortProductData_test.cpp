// run: simhost --scenario converged.scn
#include "RmProductData.h"
#include "simulation/testing/ModelTest.h"

using ConvergedProductData = ModelTest;

TEST_F(ConvergedProductData, AreReadFromTheManagementService)
{
    const auto read = [](HBA_NAME function, int32_t kind) {
        std::string entries(RM_VPD_SIZE, '\0');
        uint32_t length = RM_VPD_SIZE;
        const RM_STATUS status = RM_GetVPDV2({}, function, kind, reinterpret_cast<uint8_t*>(entries.data()), &length);
        return status ? std::to_string(status) : entries.substr(0, length);
    };
    for (const HBA_NAME function : {SECOND_NIC, ISCSI_FUNCTION, FCOE_FUNCTION})
        EXPECT_NE(read(function, VPD_KIND_ADAPTER).find("SN\x0aKZ50217001"), std::string::npos);
    const std::string unit = read(SRIOV_NIC, VPD_KIND_FRU);
    EXPECT_EQ(unit.find("SN\x0cKZ50217003  "), 131u) << unit;
    EXPECT_EQ(read(FIRST_NIC, VPD_KIND_FRU), std::to_string(RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED));

    // The service cannot read the data.
    service.injectFault({.verb = "get", .name = "VPDData1"});
    EXPECT_EQ(read(SECOND_NIC, VPD_KIND_ADAPTER), std::to_string(RM_STATUS_ERROR_MAL));
}
