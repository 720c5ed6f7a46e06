// run: simhost --speed 20
#include <optional>
#include <thread>

#include "RmPortControl.h"
#include "common/locks/Semaphores.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/adapters/inventory/Inventory.h"
#include "rmapi/attributes/AttributeBlocks.h"
#include "rmapi/config/boot/BootSwitch.h"
#include "rmapi/config/port/PortControl.h"
#include "simulation/adapters/Restart.h"
#include "simulation/testing/LocalAdapters.h"
#include "simulation/testing/Sweep.h"

namespace {

constexpr HBA_NAME HERE{}, CIM_HOST{{0xFE}}, STRANGER{{0x10, 0, 0, 0, 0, 0, 0, 9}};
constexpr uint8_t UNTOUCHED = 9;
constexpr uint16_t KINDS[] = {0xF100, 0xE200, 0xF500};
constexpr int GET_BOOT_CONFIG = 0x142;

class PortControl : public StartedAdapterTest {
protected:
    // A port from which the host does not boot.
    static sim::Port& dataPort(uint16_t kind)
    {
        sim::Port& port = AdapterTest::port(kind);
        EXPECT_EQ(SetBootBiosState(wwpnOf(port), 0), 0u);
        sim::resetCallCounts();
        return port;
    }
    static int stateOf(const sim::Port& port)
    {
        uint8_t state = 0;
        EXPECT_EQ(CRM_GetPhysPortState(wwpnOf(port), &state), 0u);
        return state;
    }
    static RM_STATUS enable(const sim::Port& port, int on, uint8_t& activation)
    {
        activation = UNTOUCHED;
        return RM_SetPortEnabled(HERE, wwpnOf(port), on, &activation);
    }
    static uint32_t restarts(const sim::Port& port)
    {
        return sim::callCount(port->board, "KDL_ResetAdapter") + sim::callCount(port->board, "SetBrdEnv") / 2;
    }
    static void setCapability(const sim::Port& port, uint32_t tag, uint32_t value)
    {
        mainFeatureList().GetHbaPortObject(wwpnOf(port))->m_Features[tag] = value;
    }
};

}  // namespace

TEST_F(PortControl, ADisabledPortStaysDownUntilItIsEnabled)
{
    enum { ONLINE = 2, STILL_UP = 20, HELD_DOWN = 22 };
    for (const uint16_t kind : KINDS) {
        SCOPED_TRACE(kind);
        sim::Port& port = dataPort(kind);
        const struct {
            int enable;
            uint8_t activation;
            int state;
            uint32_t restarts;
        } steps[] = {
            {1, 0, ONLINE, 0},  // as it was
            {0, 5, STILL_UP, 0}, {0, 0, STILL_UP, 0}, {0x100, 0, STILL_UP, 0}, {7, 1, ONLINE, 0}, {0, 5, STILL_UP, 0},
        };
        uint8_t activation;
        for (const auto& step : steps) {
            EXPECT_EQ(enable(port, step.enable, activation), 0u);
            EXPECT_EQ(activation, step.activation);
            EXPECT_EQ(stateOf(port), step.state);
            EXPECT_EQ(restarts(port), step.restarts);
        }
        EXPECT_EQ(RM_ResetHBA(HERE, wwpnOf(port)), 0u);
        EXPECT_EQ(stateOf(port), HELD_DOWN);
        EXPECT_EQ(enable(port, 0, activation), 0u);
        EXPECT_EQ(activation, 0);
        EXPECT_EQ(RM_ResetHBA(HERE, wwpnOf(port)), 0u);
        EXPECT_EQ(stateOf(port), HELD_DOWN);

        EXPECT_EQ(enable(port, 1, activation), 0u);
        EXPECT_EQ(activation, 1);
        EXPECT_EQ(restarts(port), 3u) << "only a restart brings it back";
        EXPECT_EQ(stateOf(port), ONLINE);
    }
}

// The one that waited for the port first has it first.
TEST_F(PortControl, AResetThatComesInBetweenKeepsNoEnabledPortDown)
{
    constexpr std::chrono::milliseconds UNTIL_IT_WAITS(200);
    sim::Port& port = dataPort(0xE200);
    port->persistLinkDown = 1;
    const auto untilItHasThePort = [](auto call) {
        while (call() == RM_STATUS_ERROR_HBA_BUSY)
            ;
    };
    std::optional<AdapterLock> otherWork(port->board);
    uint8_t activation;
    std::jthread enabling([&] { untilItHasThePort([&] { return enable(port, 1, activation); }); });
    std::this_thread::sleep_for(UNTIL_IT_WAITS);
    std::jthread reset([&] { untilItHasThePort([&] { return RM_ResetHBA(HERE, wwpnOf(port)); }); });
    std::this_thread::sleep_for(UNTIL_IT_WAITS);
    otherWork.reset();
    enabling.join();
    reset.join();
    EXPECT_EQ(port->persistLinkDown, 0);
    EXPECT_EQ(stateOf(port), HBA_PORTSTATE_ONLINE);
}

TEST_F(PortControl, APortWhoseResetFailedIsEnabledByTheNextOne)
{
    for (const uint16_t kind : KINDS) {
        SCOPED_TRACE(kind);
        sim::Port& port = dataPort(kind);
        port->persistLinkDown = 1;
        ASSERT_EQ(RM_ResetHBA(HERE, wwpnOf(port)), 0u);
        for (const char* call : {"KDL_ResetAdapter", "SetBrdEnv"})
            sim::injectFault({.board = port->board, .call = call, .result = 1});
        uint8_t activation;
        EXPECT_EQ(enable(port, 1, activation), 0u);
        EXPECT_EQ(activation, PARAM_AFTER_RESET);
        sim::removeAllFaults();
        EXPECT_EQ(RM_ResetHBA(HERE, wwpnOf(port)), 0u);
        EXPECT_EQ(stateOf(port), HBA_PORTSTATE_ONLINE);
    }
}

TEST_F(PortControl, APortWithoutLinkCanBeDisabled)
{
    enum { LINK_DOWN = 6, DOWN_AND_DISABLED = 21 };
    sim::Port& port = dataPort(0xE300);
    sim::setLink(port, sim::LinkState::Unplugged);
    uint8_t activation;
    EXPECT_EQ(enable(port, 0, activation), 0u);
    EXPECT_EQ(stateOf(port), DOWN_AND_DISABLED);
    EXPECT_EQ(enable(port, 1, activation), 0u);
    EXPECT_EQ(activation, 1);
    EXPECT_EQ(stateOf(port), LINK_DOWN);
    EXPECT_EQ(restarts(port), 0u);
}

TEST_F(PortControl, WhatCannotBeDisabledStaysInService)
{
    sim::Port& port = this->port(0xE300);
    uint8_t activation;
    ASSERT_EQ(SetBootBiosState(wwpnOf(port), 1), 0u);
    EXPECT_EQ(enable(port, 0, activation), 221u) << "the host boots from it";
    ASSERT_EQ(SetBootBiosState(wwpnOf(port), 0), 0u);

    const struct {
        const char* call;
        int result;
        RM_STATUS status;
    } rows[] = {
        {"KDL_SetPersistLinkDown", 2, 2},  {"KDL_SetPersistLinkDown", 3, 3}, {"KDL_SetPersistLinkDown", 4, 109},
        {"KDL_SetPersistLinkDown", 1, 12}, {"KDL_GetDrvInfo", 1, 12},
    };
    for (const auto& row : rows) {
        const int fault = sim::injectFault({.board = port->board, .call = row.call, .times = 0, .result = row.result});
        EXPECT_EQ(enable(port, 0, activation), row.status) << row.call << " " << row.result;
        EXPECT_EQ(activation, 0);
        sim::removeFault(fault);
    }
    {
        const AdapterLock otherWork(port->board);
        EXPECT_EQ(enable(port, 0, activation), 64u);
    }
    port->features &= ~KDL_FEATURE_PERSIST_LINK_DOWN;
    EXPECT_EQ(enable(port, 0, activation), 2u);
    EXPECT_EQ(port->persistLinkDown, 0);

    sim::Port& other = dataPort(0xE200);
    setCapability(other, FEATURE_PORTDISABLE, 0);
    EXPECT_EQ(enable(other, 0, activation), 2u);
    EXPECT_EQ(other->persistLinkDown, 0);
}

TEST_F(PortControl, NoFailedCallLetsTheBootPortBeDisabled)
{
    for (const uint16_t kind : KINDS) {
        SCOPED_TRACE(kind);
        sim::Port& port = this->port(kind);
        ASSERT_EQ(SetBootBiosState(wwpnOf(port), 1), 0u);
        uint8_t activation;
        for (const bool lasting : {false, true})
            sim::testWithEachCallFailing({
                .prepare = [&] { port->persistLinkDown = 0; },
                .operation = [&] { return enable(port, 0, activation); },
                .check =
                    [&](const sim::Outcome& outcome) {
                        EXPECT_NE(outcome.status, 0u);
                        EXPECT_EQ(port->persistLinkDown, 0);
                        if (outcome.failedCall.command == GET_BOOT_CONFIG) {
                            EXPECT_EQ(outcome.status, 12u);
                        }
                    },
                .expectedStatus = 221,
                .sampleAbove = 8,
                .isLasting = lasting,
            });
    }
}

TEST_F(PortControl, WhateverCallFailsAChangeIsMadeOrRefused)
{
    for (const uint16_t kind : KINDS) {
        sim::Port& port = dataPort(kind);
        uint8_t activation;
        for (const int on : {0, 1}) {
            SCOPED_TRACE(testing::Message() << kind << (on ? ", enabling" : ", disabling"));
            sim::testWithEachCallFailing({
                .prepare = [&] { port->persistLinkDown = uint16_t(on); },
                .operation = [&] { return enable(port, on, activation); },
                .check =
                    [&](const sim::Outcome& outcome) {
                        EXPECT_EQ(port->persistLinkDown != on, outcome.status == 0) << outcome.status;
                        if (on && outcome.failedCall.name == "KDL_GetPersistLinkDown") {
                            EXPECT_EQ(outcome.status, 12u);
                        }
                        if (outcome.failedCall.name == "KDL_GetDrvInfo") {
                            EXPECT_EQ(outcome.status, 0u) << "it is asked again";
                        }
                        EXPECT_EQ(enable(port, on, activation), 0u) << "once more";
                    },
                .sampleAbove = 8,
            });
        }
    }
}

// In a process that has not heard before what the driver can do.
TEST_F(PortControl, NoPortCountsAsEnabledWhileItsDriverCannotBeAsked)
{
    for (const uint16_t kind : KINDS) {
        SCOPED_TRACE(kind);
        sim::Port& port = dataPort(kind);
        port->persistLinkDown = 1;
        RizClearCNAMgmt();
        const int fault = sim::injectFault({.board = port->board, .call = "KDL_GetDrvInfo", .times = 0, .result = 1});
        uint8_t activation;
        EXPECT_EQ(enable(port, 1, activation), 12u);
        sim::removeFault(fault);
        EXPECT_EQ(enable(port, 1, activation), 0u);
        EXPECT_EQ(port->persistLinkDown, 0);
    }
}

TEST_F(PortControl, TheDriverDoesNotDisableConvergedPorts)
{
    sim::Port& port = dataPort(0xE300);
    setCapability(port, FEATURE_CNA, 1);
    uint8_t activation, boots;
    EXPECT_EQ(enable(port, 1, activation), 0u) << "it is in service";
    EXPECT_EQ(activation, 0);
    enable(port, 0, activation);
    EXPECT_EQ(port->persistLinkDown, 0);
    EXPECT_EQ(CRM_isBootEnabled(wwpnOf(port), &boots), 2u);
}

TEST_F(PortControl, AResetThatDidNotHappenIsAFailure)
{
    sim::Port &port = this->port(0xE300), &older = this->port(0xF100);
    EXPECT_EQ(RM_ResetHBA(HERE, wwpnOf(port)), 0u);
    sim::injectFault({.board = port->board, .call = "KDL_ResetAdapter", .result = 1});
    EXPECT_EQ(RM_ResetHBA(HERE, wwpnOf(port)), 12u);
    sim::injectFault({.board = older->board, .call = "SetBrdEnv", .result = 1});
    EXPECT_EQ(RM_ResetHBA(HERE, wwpnOf(older)), 12u) << "it was not taken off";
    for (const auto& [failures, status] : {std::pair{2u, 0u}, {3u, 12u}}) {
        sim::injectFault({.board = older->board, .call = "SetBrdEnv", .skip = 1, .times = failures, .result = 1});
        EXPECT_EQ(RM_ResetHBA(HERE, wwpnOf(older)), status) << "it comes back after " << failures;
        EXPECT_EQ(sim::environmentOf(older) == sim::AdapterState::Online, status == 0);
    }
    {
        const AdapterLock otherWork(port->board);
        EXPECT_EQ(RM_ResetHBA(HERE, wwpnOf(port)), 64u);
    }
    setCapability(port, FEATURE_RESET, 0);
    EXPECT_EQ(RM_ResetHBA(HERE, wwpnOf(port)), 251u);
    EXPECT_EQ(LRM_ResetHBA(STRANGER, 1), 5u);
}

TEST_F(PortControl, SomeQuestionsAreForOtherHostsOnly)
{
    const HBA_NAME name = wwpnOf(port(0xE300));
    EXPECT_EQ(RM_GetStatus(HERE, name, 1), RM_STATUS(-1));
    int32_t first = 7, second = 7;
    EXPECT_EQ(RM_getKdlLibraryVersion(HERE, name, &first, &second), 1u);
    EXPECT_EQ(first, 0);
    EXPECT_EQ(second, 0);

    uint8_t activation = UNTOUCHED;
    EXPECT_EQ(RM_ResetHBA(CIM_HOST, name), 2u);
    EXPECT_EQ(RM_SetPortEnabled(CIM_HOST, name, 0, &activation), 2u);
    EXPECT_EQ(activation, UNTOUCHED);
    EXPECT_EQ(restarts(port(0xE300)), 0u);
}
