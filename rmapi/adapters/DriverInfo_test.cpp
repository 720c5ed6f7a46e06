// run: simhost --speed 50
#include <gmock/gmock.h>

#include <algorithm>
#include <cstring>
#include <vector>

#include "common/Semaphores.h"
#include "platform/kdl/Programs.h"
#include "rmapi/adapters/AdapterUtil.h"
#include "rmapi/adapters/AttributeBlocksTest.h"
#include "rmapi/adapters/Mailbox.h"
#include "rmapi/adapters/SliConfig.h"

// Runs the driver and boot calls of the adapter layer against simulated ports and compares status
// and result with tables of expected values. A test picks a port by its kind, calls by name, and
// where it matters reads the outcome back by another route than the call under test. Failures are
// brought about with sim::inject, by holding the adapter's lock, or with a name that no port has.
// Changes to the scenario that the start has to see are followed by startLocalAdapters.
class DriverInfoTest : public AttributeBlocksTest {};

TEST_F(DriverInfoTest, DriverTypeFollowsTheMajorVersion)
{
    // Type 5 needs a number of at least 8 that is followed by a dot: "12.0" gives 5, so the major
    // version is compared as a number and not by its first digit, while "12" and "beta.9" fall
    // back to 4.
    constexpr std::pair<const char*, uint32_t> VERSIONS[] = {
        {"8.3.7.34", 5}, {"7.4.0.40", 4}, {"12.0", 5}, {"12", 4}, {"", 4}, {"beta.9", 4},
    };
    sim::Port& port = this->port(0xF100);
    for (const auto& [version, expected] : VERSIONS) {
        strcpy(port->driverVersion, version);
        uint32_t type = 0;
        EXPECT_EQ(GetDriverType(nameOf(port), 0, &type), 0);
        EXPECT_EQ(type, expected) << version;
    }
    uint32_t type = 0;
    // The fallback is written even when the call fails: type goes in as 0 and comes out as 4.
    EXPECT_NE(GetDriverType({{0x10, 0, 1}}, 0, &type), 0);
    EXPECT_EQ(type, 4U);
}

TEST_F(DriverInfoTest, ParametersByEitherSpelling)
{
    const sim::Port& port = this->port(0xE200);
    KdlParameter params[KDL_MAX_PARAMETERS];
    const int count = GetCfgParam(port->board, params);
    const auto* param =
        std::find_if(params, params + count, [](auto& param) { return !strcmp(param.name, "log-verbose"); });
    // The driver takes a parameter by its index in the list, hence the distance from the start of
    // the array.
    ASSERT_EQ(SetCfgParam(port->board, uint32_t(param - params), 17), 0);

    for (const char* name : {"log-verbose", "log_verbose"}) {
        uint32_t value = 0;
        EXPECT_EQ(GetDriverParamValue(nameOf(port), name, &value), 0U);
        EXPECT_EQ(value, 17U) << name;
    }
    uint32_t value = 0;
    // A name has to match as a whole; the mere beginning of one gives 158.
    EXPECT_EQ(GetDriverParamValue(nameOf(port), "log", &value), 158U);
    EXPECT_EQ(GetDriverParamValue({{0x10, 0, 1}}, "log-verbose", &value), 5U);
    // A driver that lists no parameters gives 1, which differs from the 158 for a name that is not
    // in the list.
    sim::inject({.call = "GetCfgParam", .result = 0});
    EXPECT_EQ(GetDriverParamValue(nameOf(port), "log-verbose", &value), 1U);
}

// ---- Booting

class BootBiosTest : public DriverInfoTest {
protected:
    // Reads the state from the attribute block, so that a test does not rely on what
    // SetBootBiosState says of itself.
    static uint64_t state(const sim::Port& port) { return build(buildHbaAttributes, port).number(BootBiosState); }
};

TEST_F(BootBiosTest, GoesOffAndOnOnEachKind)
{
    // As the others have: product data, without which the block ends early, and a boot image.
    port(0xF900).changeSetting("vpd", "");
    auto& programs = port(0xF900).record<sim::Programs>("programs");
    programs.list[programs.count++] = {{0x03431630, 7}, 0x1000, ""};
    // The start has to come after the two changes above, for it takes in the scenario as it is at
    // that moment.
    startLocalAdapters();
    for (uint16_t kind : {0xF900, 0xF100, 0xE100, 0xFE00, 0xFE05, 0xE200, 0xE300, 0xE260, 0xF400, 0xF500}) {
        SCOPED_TRACE(testing::Message() << std::hex << kind);
        const sim::Port& port = this->port(kind);
        // The order covers off to on, on to on, on to off and off to off, so setting the present
        // state again must succeed too.
        for (uint32_t wanted : {0, 1, 1, 0, 0, 1}) {
            EXPECT_EQ(SetBootBiosState(nameOf(port), wanted), 0U);
            EXPECT_EQ(state(port), wanted);
            // Only ports in SLI mode 4 or above are asked for the XROM presentation as well, which
            // must agree with the attribute.
            if (port->sliMode < 4)
                continue;
            uint8_t shown = 0, fixed = 0;
            EXPECT_EQ(SC_GetXROMPresentation(port->board, &shown, &fixed), 0U);
            EXPECT_EQ(shown, wanted);
        }
    }
}

TEST_F(BootBiosTest, FailuresAreTold)
{
    // The status tells the step that failed: the configuration update gives 152 when switching off
    // and 153 when switching on, and a failed memory dump while switching on gives 154.
    constexpr struct {
        uint32_t wanted;
        int command;
        RM_STATUS status;
    } CASES[] = {{0, MBX_UPDATE_CONFIG, 152}, {1, MBX_UPDATE_CONFIG, 153}, {1, MBX_DUMP_MEMORY, 154}};
    const sim::Port& port = this->port(0xF100);
    for (const auto& each : CASES) {
        // Starts from the opposite state, so that the failing call has a real change to make and
        // the check of state() can show that nothing was changed.
        ASSERT_EQ(SetBootBiosState(nameOf(port), !each.wanted), 0U);
        sim::inject({.board = port->board, .command = each.command, .times = 0, .result = 2, .status = 1});
        EXPECT_EQ(SetBootBiosState(nameOf(port), each.wanted), each.status);
        sim::withdrawAll();
        EXPECT_EQ(state(port), !each.wanted);
        EXPECT_EQ(SetBootBiosState(nameOf(port), each.wanted), 0U);  // the adapter is free again
    }
    EXPECT_EQ(SetBootBiosState(nameOf(this->port(0xF900)), 1), 155U);  // it has no boot image
    EXPECT_EQ(SetBootBiosState(nameOf(this->port(0x0714)), 1), 251U);
    EXPECT_EQ(SetBootBiosState({{0x10, 0, 1}}, 1), 3U);

    // Held until the end of the test, so the call finds the adapter taken and gives 64 instead of
    // the 3 for an unknown port.
    const AdapterLock lock(port->board);
    EXPECT_EQ(SetBootBiosState(nameOf(port), 0), 64U);
}

TEST_F(BootBiosTest, NetworkBootIsForConvergedFunctions)
{
    EXPECT_EQ(SetNetbootParams(nameOf(port(0xE200)), 1, "PXE"), 251U);
    // Only the refusal as an unsupported kind is ruled out here; the call may still end with
    // another status.
    EXPECT_NE(SetNetbootParams(nameOf(port(0xE260)), 1, "PXE"), 251U);
    EXPECT_NE(SetNetbootParams({{0x10, 0, 1}}, 1, "PXE"), 0U);
}

// ---- Ports

TEST_F(DriverInfoTest, ForcedLinkSpeedIsForNewerFcPorts)
{
    constexpr std::pair<uint16_t, uint8_t> PORTS[] = {{0xF100, 0}, {0xE260, 0}, {0xE200, 1}, {0xF400, 1}};
    for (const auto& [kind, expected] : PORTS) {
        // Starts as neither 0 nor 1, which shows that the call writes its answer. A port without
        // support is no error: the status is 0 and the answer 0.
        uint8_t supported = 0xFF;
        EXPECT_EQ(getForcedLinkSpeedSupport(nameOf(port(kind)), &supported), 0U);
        EXPECT_EQ(supported, expected) << std::hex << kind;
    }
}

TEST_F(DriverInfoTest, NamesOfAllPortsThatHaveOne)
{
    const uint32_t boards = RizGetDovoveBoardCount();
    std::vector<HBA_NAME> expected;
    for (int board = 0; board < int(boards); ++board)
        expected.push_back(nameOf(*store().byBoard(board)));

    // Elements of eight bytes keep the list aligned: one for its head, then one for each name.
    std::vector<uint64_t> room(1 + expected.size());
    auto* list = reinterpret_cast<RM_NodeAddrList*>(room.data());
    // One entry too few. The failing call puts the number needed into count, and the next call
    // uses that as its room.
    list->count = boards - 1;
    EXPECT_EQ(GetAllNodeAddr({}, list), RM_STATUS_ERROR_BUFFER_TOO_SMALL);
    EXPECT_EQ(list->count, boards);
    EXPECT_EQ(GetAllNodeAddr({}, list), 0);
    EXPECT_EQ(std::vector(list->ports, list->ports + list->count), expected);

    // With its driver information failing at the restart, board 1 drops out of the list without an
    // error, and the names behind it move up by one.
    sim::inject({.board = 1, .call = "KDL_GetDrvInfo", .times = 0, .result = 1});
    startLocalAdapters();
    expected.erase(expected.begin() + 1);
    list->count = boards;
    EXPECT_EQ(GetAllNodeAddr({}, list), 0);
    EXPECT_EQ(std::vector(list->ports, list->ports + list->count), expected);
}
