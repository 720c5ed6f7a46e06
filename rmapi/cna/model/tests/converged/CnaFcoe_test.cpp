// run: simhost --scenario converged.scn
#include "rmapi/cna/model/tests/converged/Asking.h"
#include "simulation/testing/AttributeBlocksTest.h"

using converged::PORT;
using FcoeFunction = ModelTest;

// The semaphore is not recursive: who held it during a refresh would wait for himself, and be left with the old state.
TEST_F(FcoeFunction, ItsBlocksFollowTheLinkOfItsPort)
{
    const auto block = [](PortAttributeBlock::Builder builder) {
        readCapability(FCOE_FUNCTION, FEATURE_REFRESH_ATTRS);
        return Block(4096, [&](auto... arguments) { return builder(&FCOE_FUNCTION, arguments...); });
    };
    for (const PortAttributeBlock::Builder builder : {buildPortAttributes, buildDiscoveryAttributes}) {
        sim::setLink(port(0x0714), sim::LinkState::Down);
        EXPECT_EQ(block(builder).number(PortState), HBA_PORTSTATE_LINKDOWN);
        sim::setLink(port(0x0714), sim::LinkState::Up);
        EXPECT_EQ(block(builder).number(PortState), HBA_PORTSTATE_ONLINE);
    }
    for (const auto& [units, share] :
         {std::pair{"0xFFFF", "No Limit"}, {"99", "990 Mbit/sec"}, {"257", "2.6 Gbit/sec"}}) {
        port(0x0714).changeSetting("qos-link-speed", units);
        const Block attributes = block(buildPortAttributes);
        EXPECT_EQ(attributes.text(PortSpeedText), "10 Gbit/sec");
        EXPECT_EQ(attributes.text(MaxBandwidthText), share);
    }
    sim::setLink(port(0x0714), sim::LinkState::Down);
    EXPECT_EQ(block(buildPortAttributes).text(PortSpeedText), "Not Available");
}

TEST_F(FcoeFunction, ItsLinkCountsForTheOneNicBesideIt)
{
    service.at(converged::OLDER_ADAPTER).remove(service.at(converged::NIC));
    service.at(PORT).set("PhysicalLinkStatus", "Down");
    rebuildModel();
    EXPECT_EQ(RizRefreshCNAAttrs(FCOE_FUNCTION, CNA_GROUP_LINK), 0u);
    EXPECT_EQ(readAttributeNumber(FCOE_FUNCTION, PhysicalPortState), "2");
    EXPECT_EQ(readAttributeNumber(FIRST_NIC, PhysicalPortState),
              "6");  // while its own link is up, nobody else is asked

    service.at("Bandcore1/NICPhysicalHBA0").set("LogicalLinkStatus", "Down");
    EXPECT_EQ(RizRefreshCNAAttrs(FIRST_NIC, CNA_GROUP_LINK), 0u);
    EXPECT_EQ(readAttributeNumber(FIRST_NIC, PhysicalPortState), "2");
    sim::setLink(port(0x0714), sim::LinkState::Down);
    EXPECT_EQ(readAttributeNumber(FIRST_NIC, PhysicalPortState), "6");
}
