// CTest runs this file on a simulated host: --scenario converged.scn
#include "rmapi/cna/model/CnaFields.h"
#include "rmapi/cna/model/tests/converged/ReadAttributes.h"
#include "simulation/testing/AttributeBlocksTest.h"

using converged::PORT;
using FcoeFunction = ModelTest;

TEST_F(FcoeFunction, AttributesFollowTheLinkOfThePort)
{
    // Reading this capability requests a refresh. The refresh takes place when the next attribute block is built.
    const auto requestRefresh = [] { readCapability(FCOE_FUNCTION, FEATURE_REFRESH_ATTRS); };
    // Builds an attribute block with values of the port. The refresh needs the semaphore of the port, so the library
    // must not hold it during this call.
    const auto buildBlock = [&](PortAttributeBlock::Builder builder) {
        requestRefresh();
        constexpr size_t BLOCK_SIZE = 4096;
        return Block(BLOCK_SIZE, [&](auto... arguments) { return builder(&FCOE_FUNCTION, arguments...); });
    };

    // The state of the port is in two blocks.
    for (const PortAttributeBlock::Builder builder : {buildPortAttributes, buildDiscoveryAttributes}) {
        SCOPED_TRACE(builder == buildPortAttributes ? "port attributes" : "discovery attributes");
        sim::setLink(port(BRONDEL_FCOE), sim::LinkState::Down);
        EXPECT_EQ(buildBlock(builder).number(PortState), HBA_PORTSTATE_LINKDOWN);
        sim::setLink(port(BRONDEL_FCOE), sim::LinkState::Up);
        EXPECT_EQ(buildBlock(builder).number(PortState), HBA_PORTSTATE_ONLINE);
    }

    // The driver reports the bandwidth limit of the function in units of 10 Mbit/s. 0xFFFF means that there is no
    // limit.
    const struct {
        const char *units, *bandwidth;
    } limits[] = {{"0xFFFF", "No Limit"}, {"99", "990 Mbit/sec"}, {"257", "2.6 Gbit/sec"}};
    for (const auto& row : limits) {
        port(BRONDEL_FCOE).changeSetting("qos-link-speed", row.units);
        const Block attributes = buildBlock(buildPortAttributes);
        EXPECT_EQ(attributes.text(PortSpeedText), "10 Gbit/sec");
        EXPECT_EQ(attributes.text(MaxBandwidthText), row.bandwidth);
    }

    // Without a link, the port has no speed.
    sim::setLink(port(BRONDEL_FCOE), sim::LinkState::Down);
    EXPECT_EQ(buildBlock(buildPortAttributes).text(PortSpeedText), "Not Available");
}

TEST_F(FcoeFunction, PortHasALinkIfOnlyTheFcoeFunctionHasOne)
{
    const std::string UP = std::to_string(CNA_LINK_UP), DOWN = std::to_string(CNA_LINK_DOWN);

    constexpr char FIRST_NIC_NODE[] = "Bandcore1/NICPhysicalHBA0";  // the node of FIRST_NIC in the service

    // The service reports that the port has no link, but its FCoE function has one. This link only counts if a caller
    // reads the state of the port for the FCoE function, or for a NIC function without a link.
    //
    // This is only true if the port has a single NIC function. It has two at first, so remove one of them.
    service.at(converged::OLDER_ADAPTER).remove(service.at(converged::NIC));
    service.at(PORT).set("PhysicalLinkStatus", "Down");
    rebuildModel();
    EXPECT_EQ(RizRefreshCNAAttrs(FCOE_FUNCTION, CNA_GROUP_LINK), RM_STATUS_OK);
    EXPECT_EQ(readAttributeNumber(FCOE_FUNCTION, PhysicalPortState), UP);

    // The NIC function has a link, so the library returns the state that the service reports.
    EXPECT_EQ(readAttributeNumber(FIRST_NIC, PhysicalPortState), DOWN);

    // After the NIC function has lost its link, the port has a link as long as the FCoE function has one.
    service.at(FIRST_NIC_NODE).set("LogicalLinkStatus", "Down");
    EXPECT_EQ(RizRefreshCNAAttrs(FIRST_NIC, CNA_GROUP_LINK), RM_STATUS_OK);
    EXPECT_EQ(readAttributeNumber(FIRST_NIC, PhysicalPortState), UP);
    sim::setLink(port(BRONDEL_FCOE), sim::LinkState::Down);
    EXPECT_EQ(readAttributeNumber(FIRST_NIC, PhysicalPortState), DOWN);
}
