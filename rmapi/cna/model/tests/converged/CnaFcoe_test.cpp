// run: simhost --scenario converged.scn
#include "rmapi/cna/model/CnaFields.h"
#include "rmapi/cna/model/tests/converged/Asking.h"
#include "simulation/testing/AttributeBlocksTest.h"

using converged::PORT;
using FcoeFunction = ModelTest;

// A refresh locks the semaphore of the port, which is not recursive. If the caller already held this semaphore, the
// refresh could not read the state, and the attributes would have their old values.
TEST_F(FcoeFunction, AttributesFollowTheLinkOfThePort)
{
    const auto buildBlock = [](PortAttributeBlock::Builder builder) {
        readCapability(FCOE_FUNCTION, FEATURE_REFRESH_ATTRS);  // requests a refresh
        return Block(4096, [&](auto... arguments) { return builder(&FCOE_FUNCTION, arguments...); });
    };

    // The state of the port.
    for (const PortAttributeBlock::Builder builder : {buildPortAttributes, buildDiscoveryAttributes}) {
        sim::setLink(port(0x0714), sim::LinkState::Down);
        EXPECT_EQ(buildBlock(builder).number(PortState), HBA_PORTSTATE_LINKDOWN);
        sim::setLink(port(0x0714), sim::LinkState::Up);
        EXPECT_EQ(buildBlock(builder).number(PortState), HBA_PORTSTATE_ONLINE);
    }

    // The share of the bandwidth. The driver reports units of 10 Mbit/s.
    for (const auto& [units, bandwidth] :
         {std::pair{"0xFFFF", "No Limit"}, {"99", "990 Mbit/sec"}, {"257", "2.6 Gbit/sec"}}) {
        port(0x0714).changeSetting("qos-link-speed", units);
        const Block attributes = buildBlock(buildPortAttributes);
        EXPECT_EQ(attributes.text(PortSpeedText), "10 Gbit/sec");
        EXPECT_EQ(attributes.text(MaxBandwidthText), bandwidth);
    }

    // Without a link, there is no speed.
    sim::setLink(port(0x0714), sim::LinkState::Down);
    EXPECT_EQ(buildBlock(buildPortAttributes).text(PortSpeedText), "Not Available");
}

TEST_F(FcoeFunction, ItsLinkCountsForTheOnlyNicFunctionOfThePort)
{
    const std::string UP = std::to_string(CNA_LINK_UP), DOWN = std::to_string(CNA_LINK_DOWN);

    // The service reports that the port has no link, but the FCoE function has one.
    service.at(converged::OLDER_ADAPTER).remove(service.at(converged::NIC));
    service.at(PORT).set("PhysicalLinkStatus", "Down");
    rebuildModel();
    EXPECT_EQ(RizRefreshCNAAttrs(FCOE_FUNCTION, CNA_GROUP_LINK), RM_STATUS_OK);
    EXPECT_EQ(readAttributeNumber(FCOE_FUNCTION, PhysicalPortState), UP);

    // The library does not check the other functions while the NIC function has a link.
    EXPECT_EQ(readAttributeNumber(FIRST_NIC, PhysicalPortState), DOWN);

    // After the NIC function has lost its link, the link of the FCoE function decides.
    service.at("Bandcore1/NICPhysicalHBA0").set("LogicalLinkStatus", "Down");
    EXPECT_EQ(RizRefreshCNAAttrs(FIRST_NIC, CNA_GROUP_LINK), RM_STATUS_OK);
    EXPECT_EQ(readAttributeNumber(FIRST_NIC, PhysicalPortState), UP);
    sim::setLink(port(0x0714), sim::LinkState::Down);
    EXPECT_EQ(readAttributeNumber(FIRST_NIC, PhysicalPortState), DOWN);
}
