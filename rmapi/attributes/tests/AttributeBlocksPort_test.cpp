// run: simhost
#include "common/Settings.h"
#include "rmapi/config/port/FwParamFeatures.h"
#include "simulation/adapters/Control.h"
#include "simulation/testing/AttributeBlocksTest.h"

class PortAttributes : public AttributeBlocksTest {
protected:
    // RizCNAGetPortState() receives the size of the entries, without their count.
    static Block buildState(const sim::Port& port, uint16_t entriesSize = 16)
    {
        return Block(4 + entriesSize, [&](void* entries, uint32_t* count, uint16_t* used, uint16_t) {
            *count = 0;
            const RM_STATUS status = RizCNAGetPortState(wwpnOf(port), entries, count, entriesSize);
            *used = uint16_t(4 + *count * 8);
            return status;
        });
    }
};

// ---- The attributes of each kind of port, in their order

static const Tags NAMES = {FunctionType,
                           PortNodeWWN,
                           PortWWN,
                           PortFabricName,
                           PortSupportedFc4Types,
                           PortActiveFc4Types,
                           PortSymbolicName,
                           OSDeviceName,
                           CNAType,
                           PortFcId,
                           PortType,
                           PortSupportedClassofService};
static const Tags SIZES = {PortMaxFrameSize, NumberofDiscoveredPorts};
static const Tags LINK = {PhysicalPortState, PortState, PortSpeed};

static const Tags FCOE = joinTags({NAMES, {PortSupportedSpeed}, SIZES});
static const Tags OLDER_FC = joinTags({FCOE, LINK});
static const Tags SLI4_FC = joinTags({NAMES, SIZES, LINK, {FecEnabled, PortSupportedSpeed, ForcedLinkSpeed}});

TEST_F(PortAttributes, EachKindOfPortHasItsAttributes)
{
    const struct {
        uint16_t device;
        const Tags& tags;
        uint32_t type;
    } kinds[] = {{0xF900, OLDER_FC, 0}, {0xF100, OLDER_FC, 0}, {0xE100, OLDER_FC, 0}, {0xFE00, OLDER_FC, 0},
                 {0xFE05, OLDER_FC, 0}, {0xE200, SLI4_FC, 4},  {0xE300, SLI4_FC, 4},  {0xF400, SLI4_FC, 7},
                 {0xF500, SLI4_FC, 7},  {0xE260, FCOE, 2},     {0x0714, FCOE, 2}};
    for (const auto& kind : kinds) {
        SCOPED_TRACE(kind.device);
        const sim::Port& port = this->port(kind.device);
        const Block block = buildBlock(buildPortAttributes, port);
        EXPECT_EQ(block.status, RM_STATUS_OK);
        EXPECT_EQ(block.tags(), kind.tags);
        EXPECT_EQ(block.number(CNAType), kind.type);
        EXPECT_EQ(block.bytes(PortWWN), std::vector(port->wwpn, std::end(port->wwpn)));
        EXPECT_EQ(block.number(PortFcId), port->fcId);
    }
}

// ---- State and speed of the link

TEST_F(PortAttributes, PortStateShowsWhetherTheLinkIsKeptDown)
{
    const struct {
        sim::LinkState link;
        bool isKeptDown;
        uint32_t state;
    } rows[] = {
        {sim::LinkState::Up, false, HBA_PORTSTATE_ONLINE},
        {sim::LinkState::Up, true, FC_PORT_ONLINE_PERSIST_DOWN},
        {sim::LinkState::Unplugged, false, HBA_PORTSTATE_LINKDOWN},
        {sim::LinkState::Unplugged, true, FC_PORT_DOWN_PERSIST_DOWN},
        {sim::LinkState::Down, false, HBA_PORTSTATE_LINKDOWN},
        {sim::LinkState::Down, true, FC_PORT_HELD_DOWN},
        {sim::LinkState::Loopback, true, HBA_PORTSTATE_LOOPBACK},
    };
    sim::Port& port = this->port(0xF100);
    for (const auto& row : rows) {
        SCOPED_TRACE(row.state);
        sim::setLink(port, row.link);
        port->persistLinkDown = row.isKeptDown;
        const Block block = buildBlock(buildPortAttributes, port);
        EXPECT_EQ(block.number(PortState), row.state);
        EXPECT_EQ(block.number(PhysicalPortState), row.state);
        EXPECT_EQ(buildState(port).number(PortState), row.state);
        EXPECT_EQ(buildBlock(buildDiscoveryAttributes, port).number(PortState), row.state);
    }
}

TEST_F(PortAttributes, StateCanBeReadAlone)
{
    // Without the data of converged adapters, the state of a converged function is unknown.
    EXPECT_EQ(buildState(port(0xF100)).tags(), Tags{PortState});
    EXPECT_EQ(buildState(port(0xE260)).tags(), Tags{});
    EXPECT_EQ(buildState(port(0xE260)).status, RM_STATUS_ERROR);

    // Each entry has 8 bytes.
    EXPECT_EQ(buildState(port(0xF100), 8).status, RM_STATUS_OK);
    EXPECT_EQ(buildState(port(0xF100), 7).status, RM_STATUS_ERROR_BUFFER_TOO_SMALL);
}

TEST_F(PortAttributes, ShowsChangedSettings)
{
    const sim::Port& port = this->port(0xF400);
    const HBA_NAME name = wwpnOf(port);
    EXPECT_EQ(buildBlock(buildPortAttributes, port).text(ForcedLinkSpeed), "Auto Detect");
    ASSERT_EQ(LocalSetAdapterAttribute(&name, ForcedLinkSpeed, "16", 2), RM_STATUS_OK);
    for (const uint32_t enabled : {0, 1}) {
        ASSERT_EQ(LocalSetAdapterAttribute(&name, FecEnabled, &enabled, sizeof enabled), RM_STATUS_OK);
        const Block block = buildBlock(buildPortAttributes, port);
        EXPECT_EQ(block.number(FecEnabled), enabled);
        EXPECT_EQ(block.text(ForcedLinkSpeed), "16 Gbit/sec");
    }
}

TEST_F(PortAttributes, HasNoForcedSpeedIfItIsUnknown)
{
    // The first port reports a speed without a text. The second one cannot read its speed.
    sim::Port& strange = port(0xE200);
    strange.changeSetting("forced-speed", "32");
    sim::injectFault({.board = port(0xE300)->board, .command = 0x0B, .times = 0, .result = 2, .status = 1});
    for (const uint16_t device : {0xE200, 0xE300}) {
        const Block block = buildBlock(buildPortAttributes, port(device));
        EXPECT_FALSE(block.hasTag(ForcedLinkSpeed));
        EXPECT_NE(block.number(PortSupportedSpeed), 0u);
    }
}

// The adapter reports no supported speeds, but has a forced speed.
TEST_F(PortAttributes, SupportedSpeedShowsThatTheSpeedIsNotNegotiated)
{
    sim::Port& port = this->port(0xE200);
    port->speed = 0;
    constexpr uint32_t NOT_NEGOTIATED = 0x8000;
    EXPECT_EQ(buildBlock(buildPortAttributes, port).number(PortSupportedSpeed), NOT_NEGOTIATED);
}

TEST_F(PortAttributes, StaleDataAreOnlyUsedIfTheyContainThePortName)
{
    sim::Port& port = this->port(0xE200);
    const sim::Fault stale{
        .call = "HBA_GetAdapterPortAttributes", .times = 2, .result = HBA_STATUS_ERROR_STALE_DATA, .takesEffect = true};
    for (Builder builder : {buildPortAttributes, buildPortAttributes2}) {
        sim::injectFault(stale);
        EXPECT_EQ(buildBlock(builder, port).status, RM_STATUS_OK);
        sim::Fault empty = stale;
        empty.takesEffect = false;
        sim::injectFault(empty);
        EXPECT_EQ(buildBlock(builder, port).status, HBA_STATUS_ERROR_STALE_DATA);
    }
}
