// CTest runs this file on a simulated host: --net portscan-fcoe=10.69.0.1
// Tests discovery of FCoE ports. The local host has no management service, so the attributes of its ports contain only
// what the driver reports.
#include <gmock/gmock.h>

#include "RmAttributes.h"
#include "common/AttributeList.h"
#include "common/HexText.h"
#include "discovery/tests/portscan/PortscanTest.h"

namespace {

class FcoePorts : public PortscanTest {
protected:
    FcoePorts() : PortscanTest("portscan-fcoe=10.69.0", "", "converged.scn") {}

    // Returns the most important data of the port as text. Also checks the attributes of the port.
    static std::string describeAndCheckAttributes(const hba_discovery_info_V3& port)
    {
        alignas(RM_AttributeBlock) uint8_t block[4096];
        uint32_t size = sizeof block;
        EXPECT_EQ(
            RM_GetHBAAttributes(port.proxyHost, port.info.wwpn, reinterpret_cast<RM_AttributeBlock*>(block), &size),
            RM_STATUS_OK);
        const AttributeValues attributes(block, size);
        EXPECT_EQ(attributes.name(NodeWWN), port.info.wwnn);
        EXPECT_EQ(attributes.number(FunctionType), FUNCTION_TYPE_FCOE);

        char text[256];
        snprintf(text, sizeof text, "%s %s %s serial '%s' firmware '%s' link %x targets %u",
                 port.localPort ? "local" : "remote", hexText(&port.info.wwpn, sizeof port.info.wwpn).c_str(),
                 port.info.modelDescription, port.serialNumber, std::string(attributes.text(FirmwareVersion)).c_str(),
                 port.linkStatus, port.targetCount);
        return text;
    }
};

}  // namespace

TEST_F(FcoePorts, AreFoundOnTheLocalAndTheRemoteHost)
{
    startAndFindPorts();
    std::vector<std::string> found;
    hba_discovery_info_V3 port;
    for (bool more = HBADisc_GetFirstHbaV3(&port); more; more = HBADisc_GetNextHbaV3(&port))
        if (port.specialFeatures & FUNCTION_FCOE)
            found.push_back(describeAndCheckAttributes(port));

    // Without a management service, discovery cannot read the serial number, the firmware version and the link status
    // of local ports. 202 means that the physical port and the FCoE port are online.
    EXPECT_THAT(found,
                testing::ElementsAre(
                    "local 100002d0f0100009 KZ16102 serial '' firmware '' link 0 targets 2",
                    "local 100002d0f010000a KZ10102 serial '' firmware '' link 0 targets 2",
                    "remote 100002d0f0500000 KZ10102 serial 'KZ50217001' firmware '10.6.228.0' link 202 targets 2"));
}
