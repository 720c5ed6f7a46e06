// CTest runs this file on a simulated host: --scenario converged.scn
#include <gmock/gmock.h>

#include "RmProductData.h"
#include "simulation/testing/ModelTest.h"

using ConvergedProductData = ModelTest;

TEST_F(ConvergedProductData, AreReadFromTheManagementService)
{
    // Returns the entries, or the status if they cannot be read. An entry consists of its key (2 bytes), its length (1
    // byte) and its text.
    constexpr HBA_NAME LOCAL_HOST{};
    const auto read = [&](HBA_NAME function, int32_t kind) {
        std::string entries(RM_VPD_SIZE, '\0');
        uint32_t length = RM_VPD_SIZE;
        const RM_STATUS status =
            RM_GetVPDV2(LOCAL_HOST, function, kind, reinterpret_cast<uint8_t*>(entries.data()), &length);
        return status ? std::to_string(status) : entries.substr(0, length);
    };

    // All functions of an adapter have the same serial number.
    const std::string serialNumber = std::string("SN") + char(strlen("KZ50217001")) + "KZ50217001";
    for (const HBA_NAME function : {SECOND_NIC, ISCSI_FUNCTION, FCOE_FUNCTION})
        EXPECT_THAT(read(function, VPD_KIND_ADAPTER), testing::HasSubstr(serialNumber));

    // The data of the replaceable unit begin with the entry for the port names, which has 128 bytes. The serial number
    // follows.
    constexpr size_t PORT_NAMES_SIZE = 3 + 128;
    const std::string paddedSerialNumber = std::string("SN") + char(strlen("KZ50217003  ")) + "KZ50217003  ";
    const std::string unit = read(SRIOV_NIC, VPD_KIND_FRU);
    EXPECT_THAT(unit.substr(std::min(unit.size(), PORT_NAMES_SIZE)), testing::StartsWith(paddedSerialNumber));
    EXPECT_EQ(read(FIRST_NIC, VPD_KIND_FRU), std::to_string(RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED))
        << "the older adapter does not have these data";

    // The service cannot read the data.
    service.injectFault({.verb = "get", .name = "VPDData1"});
    EXPECT_EQ(read(SECOND_NIC, VPD_KIND_ADAPTER), std::to_string(RM_STATUS_ERROR_MAL));
}
