// CTest runs this file on a simulated host.
#include "common/Settings.h"
#include "rmapi/attributes/tests/AttributeNames.h"
#include "rmapi/config/port/FwParamFeatures.h"
#include "simulation/adapters/Control.h"
#include "simulation/testing/AttributeBlocksTest.h"

class PortAttributes : public AttributeBlocksTest {
protected:
    static constexpr uint16_t COUNT_SIZE = 4, ENTRY_SIZE = 8;  // in the block that buildState() builds

    // Builds the attribute block that contains only the state of a port. The size that RizCNAGetPortState() receives
    // does not include the 4 bytes of the count.
    static Block buildState(const sim::Port& port, uint16_t entriesSize = 2 * ENTRY_SIZE)
    {
        return Block(COUNT_SIZE + entriesSize, [&](void* entries, uint32_t* count, uint16_t* used, uint16_t) {
            *count = 0;
            const RM_STATUS status = RizCNAGetPortState(wwpnOf(port), entries, count, entriesSize);
            *used = uint16_t(COUNT_SIZE + *count * ENTRY_SIZE);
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
static const Tags SLI3_FC = joinTags({FCOE, LINK});
static const Tags SLI4_FC = joinTags({NAMES, SIZES, LINK, {FecEnabled, PortSupportedSpeed, ForcedLinkSpeed}});

TEST_F(PortAttributes, BlockOfEachKindOfPortIsComplete)
{
    // Each block must contain exactly the attributes that the list for its kind of port contains, in the same order.
    // toNames() only makes the message of a failure readable.
    const struct {
        uint16_t deviceId;
        const Tags& tags;
        uint32_t functionType;
    } rows[] = {{DRAXIL, SLI3_FC, FUNCTION_TYPE_FC},
                {PELLIX, SLI3_FC, FUNCTION_TYPE_FC},
                {SILVAR, SLI3_FC, FUNCTION_TYPE_FC},
                {CASKEL, SLI3_FC, FUNCTION_TYPE_FC},
                {TAMREL, SLI3_FC, FUNCTION_TYPE_FC},
                {DIREZOV_G5, SLI4_FC, FUNCTION_TYPE_FC_SLI4},
                {DIREZOV_G6, SLI4_FC, FUNCTION_TYPE_FC_SLI4},
                {ZEVUDE, SLI4_FC, FUNCTION_TYPE_FC_ZEVUDE},
                {ZEVUDE_PLUS, SLI4_FC, FUNCTION_TYPE_FC_ZEVUDE},
                {DIREZOV_FCOE, FCOE, FUNCTION_TYPE_FCOE},
                {BRONDEL_FCOE, FCOE, FUNCTION_TYPE_FCOE}};
    for (const auto& row : rows) {
        const sim::Port& port = this->port(row.deviceId);
        SCOPED_TRACE(port->model);
        const Block block = buildBlock(buildPortAttributes, port);
        EXPECT_EQ(block.status, RM_STATUS_OK);
        EXPECT_EQ(toNames(block.tags()), toNames(row.tags));
        EXPECT_EQ(block.number(CNAType), row.functionType);
        EXPECT_EQ(block.bytes(PortWWN), std::vector(port->wwpn, std::end(port->wwpn)));
        EXPECT_EQ(block.number(PortFcId), port->fcId);
    }
}

// ---- State and speed of the link

TEST_F(PortAttributes, PortStateShowsWhetherTheLinkIsKeptDown)
{
    // A setting of the port keeps its link down after the next restart. The port state depends on the present state of
    // the link, on this setting, and on whether the port has restarted since the setting was changed.
    enum Setting { OFF, ON, ON_AND_RESTARTED };
    const struct {
        sim::LinkState link;
        Setting keepDown;
        uint32_t state;
    } rows[] = {
        {sim::LinkState::Up, OFF, HBA_PORTSTATE_ONLINE},
        {sim::LinkState::Up, ON, FC_PORT_ONLINE_PERSIST_DOWN},
        {sim::LinkState::Unplugged, OFF, HBA_PORTSTATE_LINKDOWN},
        {sim::LinkState::Unplugged, ON, FC_PORT_DOWN_PERSIST_DOWN},
        {sim::LinkState::Down, OFF, HBA_PORTSTATE_LINKDOWN},
        {sim::LinkState::Down, ON, FC_PORT_DOWN_PERSIST_DOWN},
        {sim::LinkState::Down, ON_AND_RESTARTED, FC_PORT_HELD_DOWN},
        {sim::LinkState::Loopback, ON, HBA_PORTSTATE_LOOPBACK},
    };
    sim::Port& port = this->port(PELLIX);
    for (const auto& row : rows) {
        SCOPED_TRACE("expected state " + std::to_string(row.state));
        port->isLinkHeldDown = false;
        sim::setLink(port, row.link);
        port->persistLinkDown = row.keepDown != OFF;
        port->isLinkHeldDown = row.keepDown == ON_AND_RESTARTED;

        // Three blocks contain the state. It must be the same in all of them.
        const Block block = buildBlock(buildPortAttributes, port);
        EXPECT_EQ(block.number(PortState), row.state);
        EXPECT_EQ(block.number(PhysicalPortState), row.state);
        EXPECT_EQ(buildState(port).number(PortState), row.state);
        EXPECT_EQ(buildBlock(buildDiscoveryAttributes, port).number(PortState), row.state);
    }
}

TEST_F(PortAttributes, StateCanBeReadAlone)
{
    // The block of a Fibre Channel port contains only the state. A buffer with space for one entry is large enough.
    EXPECT_EQ(buildState(port(PELLIX)).tags(), Tags{PortState});
    EXPECT_EQ(buildState(port(PELLIX), ENTRY_SIZE).status, RM_STATUS_OK);
    EXPECT_EQ(buildState(port(PELLIX), ENTRY_SIZE - 1).status, RM_STATUS_ERROR_BUFFER_TOO_SMALL);

    // Without the management service, there are no data of converged adapters. So the state of an FCoE function is
    // unknown.
    EXPECT_EQ(buildState(port(DIREZOV_FCOE)).tags(), Tags{});
    EXPECT_EQ(buildState(port(DIREZOV_FCOE)).status, RM_STATUS_ERROR);
}

TEST_F(PortAttributes, BlockShowsChangedSettings)
{
    // At first, the port negotiates its speed. Then it gets a fixed speed of 16 Gbit/s.
    const sim::Port& port = this->port(ZEVUDE);
    const HBA_NAME name = wwpnOf(port);
    EXPECT_EQ(buildBlock(buildPortAttributes, port).text(ForcedLinkSpeed), "Auto Detect");
    ASSERT_EQ(LocalSetAdapterAttribute(&name, ForcedLinkSpeed, "16", strlen("16")), RM_STATUS_OK);

    // The error correction is disabled, and then enabled. The speed does not change.
    for (const uint32_t enabled : {0, 1}) {
        ASSERT_EQ(LocalSetAdapterAttribute(&name, FecEnabled, &enabled, sizeof enabled), RM_STATUS_OK);
        const Block block = buildBlock(buildPortAttributes, port);
        EXPECT_EQ(block.number(FecEnabled), enabled);
        EXPECT_EQ(block.text(ForcedLinkSpeed), "16 Gbit/sec");
    }

    // The link uses the new speed after a reset.
    constexpr uint32_t SPEED_16G = 0x20;
    EXPECT_NE(buildBlock(buildPortAttributes, port).number(PortSpeed), SPEED_16G);
    ASSERT_EQ(KDL_ResetAdapter(port->board, KDL_RESET_PORT), KDL_OK);
    EXPECT_EQ(buildBlock(buildPortAttributes, port).number(PortSpeed), SPEED_16G);
}

TEST_F(PortAttributes, BlockHasNoForcedSpeedIfTheSpeedIsUnknown)
{
    // The first port reports a speed for which the library has no text. The speed of the second port cannot be read.
    constexpr int READ_CONFIGURATION = 0x0B;  // the command whose reply contains the speed
    constexpr int32_t MAILBOX_FAILED = 2;
    const sim::Port &withUnknownSpeed = port(DIREZOV_G5), &unreadable = port(DIREZOV_G6);
    withUnknownSpeed.changeSetting("forced-speed", "32");
    sim::injectFault({.board = unreadable->board,
                      .command = READ_CONFIGURATION,
                      .times = sim::ALL_CALLS,
                      .result = MAILBOX_FAILED,
                      .status = 1});
    for (const uint16_t deviceId : {DIREZOV_G5, DIREZOV_G6}) {
        SCOPED_TRACE(port(deviceId)->model);
        const Block block = buildBlock(buildPortAttributes, port(deviceId));
        EXPECT_FALSE(block.hasTag(ForcedLinkSpeed));
        EXPECT_NE(block.number(PortSupportedSpeed), 0u);
    }
}

TEST_F(PortAttributes, SupportedSpeedShowsThatTheSpeedIsNotNegotiated)
{
    // The HBA API reports no supported speeds for this port, and the adapter reports the value NOT_NEGOTIATED. Then the
    // block must contain this value.
    sim::Port& port = this->port(DIREZOV_G5);
    constexpr uint32_t NO_SUPPORTED_SPEEDS = 0;
    port->speed = NO_SUPPORTED_SPEEDS;
    constexpr uint32_t NOT_NEGOTIATED = 0x8000;
    EXPECT_EQ(buildBlock(buildPortAttributes, port).number(PortSupportedSpeed), NOT_NEGOTIATED);
}

TEST_F(PortAttributes, StaleDataAreOnlyUsedIfTheyContainThePortName)
{
    // With both faults, the HBA API reports twice that its data are stale. With `staleData`, it returns the data
    // nevertheless. With `noData`, it returns nothing, so the port name is missing.
    sim::Port& port = this->port(DIREZOV_G5);
    const sim::Fault staleData{.call = "HBA_GetAdapterPortAttributes",
                               .times = 2,
                               .result = HBA_STATUS_ERROR_STALE_DATA,
                               .callTakesEffect = true};
    sim::Fault noData = staleData;
    noData.callTakesEffect = false;
    for (const Builder builder : {buildPortAttributes, buildPortAttributes2}) {
        SCOPED_TRACE(builder == buildPortAttributes ? "version 1" : "version 2");
        sim::injectFault(staleData);
        EXPECT_EQ(buildBlock(builder, port).status, RM_STATUS_OK);
        sim::injectFault(noData);
        EXPECT_EQ(buildBlock(builder, port).status, HBA_STATUS_ERROR_STALE_DATA);
    }
}
