// CTest runs this file on a simulated host: --scenario small_host.scn --net portscan-converged=10.66.0.1
// The network "portscan-converged" connects this host with the remote host of the test (see docs/testing.md).
#include <gmock/gmock.h>

#include "common/HexText.h"
#include "discovery/tests/portscan/PortscanTest.h"
#include "simulation/testing/ConvergedNames.h"

namespace {

class ConvergedHost : public PortscanTest {
protected:
    ConvergedHost() : PortscanTest("portscan-converged=10.66.0", "", "converged.scn") {}

    static const char* getPortTypeName(uint32_t flags)
    {
        if (flags & FUNCTION_ROCE)
            return "RoCE";
        if (flags & FUNCTION_NIC)
            return "NIC";
        if (flags & FUNCTION_ISCSI)
            return "iSCSI";
        return flags & FUNCTION_FCOE ? "FCoE" : "FC";
    }

    // Returns the name, the type and the serial number. For network functions, the number of targets and the number of
    // virtual functions follow.
    static std::string describePort(const hba_discovery_info_V3& port)
    {
        const uint32_t flags = port.specialFeatures;
        std::string text =
            hexText(&port.info.wwpn, sizeof port.info.wwpn) + " " + getPortTypeName(flags) + " " + port.serialNumber;
        const bool isNetwork = flags & (FUNCTION_NIC | FUNCTION_ISCSI);
        if (isNetwork)
            text += " " + std::to_string(port.targetCount) + " " + std::to_string(port.virtualFunctionCount);
        return text;
    }
};

}  // namespace

TEST_F(ConvergedHost, FunctionsAreFoundWithTargetsAndVirtualFunctions)
{
    // Collect the ports of the remote host.
    startAndFindPorts();
    std::vector<std::string> found;
    hba_discovery_info_V3 port;
    for (bool more = HBADisc_GetFirstHbaV3(&port); more; more = HBADisc_GetNextHbaV3(&port))
        if (!port.localPort)
            found.push_back(describePort(port));

    // Each text contains the name, the type and the serial number of a port. For network functions, it also contains
    // the number of targets and the number of virtual functions.
    EXPECT_THAT(found, testing::UnorderedElementsAre(
                           "100002d0f0500000 FCoE KZ50217001", "100002d0f0500001 FC KZ50217002",
                           "02d0f05100100000 NIC KZ50217001 0 0", "02d0f05100110000 NIC KZ50217001 0 0",
                           "02d0f05100140000 NIC KZ50217001 0 0", "02d0f05100130000 iSCSI KZ50217001 2 0",
                           "02d0f05300200000 RoCE KZ50217003 0 0", "02d0f05300210000 NIC KZ50217003 0 3"));

    discovery_iscsi_names names{};
    constexpr int NAMES_FOUND = 1;
    EXPECT_EQ(HBADisc_GetiSCSINames(ISCSI_FUNCTION, &names), NAMES_FOUND) << "the function has no names";
    EXPECT_STREQ(names.alias, "Host five");
}
