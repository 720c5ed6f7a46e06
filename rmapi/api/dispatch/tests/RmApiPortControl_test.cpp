// run: simhost --speed 20
#include <optional>
#include <thread>

#include "RmAttributes.h"
#include "RmHost.h"
#include "RmParams.h"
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

constexpr HBA_NAME LOCAL_HOST{}, CIM_HOST{{HOST_CIM}}, UNKNOWN_PORT{{0x10, 0, 0, 0, 0, 0, 0, 9}};
constexpr uint8_t UNTOUCHED = 9;
constexpr uint8_t HAS_THIS_SETTING = 0;  // the activation of a change that was not necessary
constexpr uint16_t DEVICE_IDS[] = {0xF100, 0xE200, 0xF500};
constexpr int GET_BOOT_CONFIG = 0x142;  // the code of this mailbox command

class PortControl : public StartedAdapterTest {
protected:
    // Returns a port from which the host cannot boot. Other ports cannot be disabled.
    static sim::Port& dataPort(uint16_t deviceId)
    {
        sim::Port& port = AdapterTest::port(deviceId);
        EXPECT_EQ(SetBootBiosState(wwpnOf(port), 0), RM_STATUS_OK);
        sim::resetCallCounts();
        return port;
    }
    static int readState(const sim::Port& port)
    {
        uint8_t state = 0;
        EXPECT_EQ(CRM_GetPhysPortState(wwpnOf(port), &state), RM_STATUS_OK);
        return state;
    }
    static RM_STATUS setEnabled(const sim::Port& port, int enable, uint8_t& activation)
    {
        activation = UNTOUCHED;
        return RM_SetPortEnabled(LOCAL_HOST, wwpnOf(port), enable, &activation);
    }
    static uint32_t countRestarts(const sim::Port& port)
    {
        // Older adapters restart by two calls of SetBrdEnv: offline and online.
        return sim::callCount(port->board, "KDL_ResetAdapter") + sim::callCount(port->board, "SetBrdEnv") / 2;
    }
    static void setFeature(const sim::Port& port, uint32_t tag, uint32_t value)
    {
        getInventory().GetHbaPortObject(wwpnOf(port))->m_Features[tag] = value;
    }
};

}  // namespace

TEST_F(PortControl, KeepsDisabledPortDownUntilItIsEnabled)
{
    for (const uint16_t deviceId : DEVICE_IDS) {
        SCOPED_TRACE(deviceId);
        sim::Port& port = dataPort(deviceId);
        const struct {
            int enable;  // only the lowest byte is used
            uint8_t activation;
            int state;
        } steps[] = {
            {.enable = 1, .activation = HAS_THIS_SETTING, .state = HBA_PORTSTATE_ONLINE},
            {.enable = 0, .activation = PARAM_AFTER_RESET, .state = FC_PORT_ONLINE_PERSIST_DOWN},
            {.enable = 0, .activation = HAS_THIS_SETTING, .state = FC_PORT_ONLINE_PERSIST_DOWN},
            {.enable = 0x100, .activation = HAS_THIS_SETTING, .state = FC_PORT_ONLINE_PERSIST_DOWN},
            {.enable = 7, .activation = PARAM_AT_ONCE, .state = HBA_PORTSTATE_ONLINE},
            {.enable = 0, .activation = PARAM_AFTER_RESET, .state = FC_PORT_ONLINE_PERSIST_DOWN},
        };
        uint8_t activation;
        for (const auto& step : steps) {
            EXPECT_EQ(setEnabled(port, step.enable, activation), RM_STATUS_OK);
            EXPECT_EQ(activation, step.activation);
            EXPECT_EQ(readState(port), step.state);
            EXPECT_EQ(countRestarts(port), 0u);
        }

        // A reset takes the port out of service. It remains there after further resets.
        EXPECT_EQ(RM_ResetHBA(LOCAL_HOST, wwpnOf(port)), RM_STATUS_OK);
        EXPECT_EQ(readState(port), FC_PORT_HELD_DOWN);
        EXPECT_EQ(setEnabled(port, 0, activation), RM_STATUS_OK);
        EXPECT_EQ(activation, HAS_THIS_SETTING);
        EXPECT_EQ(RM_ResetHBA(LOCAL_HOST, wwpnOf(port)), RM_STATUS_OK);
        EXPECT_EQ(readState(port), FC_PORT_HELD_DOWN);

        EXPECT_EQ(setEnabled(port, 1, activation), RM_STATUS_OK);
        EXPECT_EQ(activation, PARAM_AT_ONCE);
        EXPECT_EQ(countRestarts(port), 3u) << "besides the two resets, the port restarts when it is enabled";
        EXPECT_EQ(readState(port), HBA_PORTSTATE_ONLINE);
    }
}

// While another operation holds the port, first a call that enables the port waits for it, and then a reset.
TEST_F(PortControl, EnablesPortThatIsResetAtTheSameTime)
{
    constexpr std::chrono::milliseconds TIME_TO_START_WAITING(200);
    sim::Port& port = dataPort(0xE200);
    port->persistLinkDown = 1;
    const auto repeatWhileBusy = [](auto call) {
        while (call() == RM_STATUS_ERROR_HBA_BUSY)
            ;
    };
    std::optional<AdapterLock> otherOperation(port->board);
    uint8_t activation;
    std::jthread enabling([&] { repeatWhileBusy([&] { return setEnabled(port, 1, activation); }); });
    std::this_thread::sleep_for(TIME_TO_START_WAITING);
    std::jthread reset([&] { repeatWhileBusy([&] { return RM_ResetHBA(LOCAL_HOST, wwpnOf(port)); }); });
    std::this_thread::sleep_for(TIME_TO_START_WAITING);
    otherOperation.reset();
    enabling.join();
    reset.join();
    EXPECT_EQ(port->persistLinkDown, 0);
    EXPECT_EQ(readState(port), HBA_PORTSTATE_ONLINE);
}

TEST_F(PortControl, EnablesPortWithNextResetIfFirstResetFails)
{
    for (const uint16_t deviceId : DEVICE_IDS) {
        SCOPED_TRACE(deviceId);
        sim::Port& port = dataPort(deviceId);
        port->persistLinkDown = 1;
        ASSERT_EQ(RM_ResetHBA(LOCAL_HOST, wwpnOf(port)), RM_STATUS_OK);
        for (const char* call : {"KDL_ResetAdapter", "SetBrdEnv"})
            sim::injectFault({.board = port->board, .call = call, .result = 1});
        uint8_t activation;
        EXPECT_EQ(setEnabled(port, 1, activation), RM_STATUS_OK);
        EXPECT_EQ(activation, PARAM_AFTER_RESET);
        sim::removeAllFaults();
        EXPECT_EQ(RM_ResetHBA(LOCAL_HOST, wwpnOf(port)), RM_STATUS_OK);
        EXPECT_EQ(readState(port), HBA_PORTSTATE_ONLINE);
    }
}

TEST_F(PortControl, DisablesPortWithoutLink)
{
    sim::Port& port = dataPort(0xE300);
    sim::setLink(port, sim::LinkState::Unplugged);
    uint8_t activation;
    EXPECT_EQ(setEnabled(port, 0, activation), RM_STATUS_OK);
    EXPECT_EQ(readState(port), FC_PORT_DOWN_PERSIST_DOWN);
    EXPECT_EQ(setEnabled(port, 1, activation), RM_STATUS_OK);
    EXPECT_EQ(activation, PARAM_AT_ONCE);
    EXPECT_EQ(readState(port), HBA_PORTSTATE_LINKDOWN);
    EXPECT_EQ(countRestarts(port), 0u);
}

TEST_F(PortControl, LeavesPortInServiceIfItCannotBeDisabled)
{
    sim::Port& port = this->port(0xE300);
    uint8_t activation;
    ASSERT_EQ(SetBootBiosState(wwpnOf(port), 1), RM_STATUS_OK);
    EXPECT_EQ(setEnabled(port, 0, activation), RM_STATUS_ERROR_BOOT_ENABLED) << "the host boots from it";
    ASSERT_EQ(SetBootBiosState(wwpnOf(port), 0), RM_STATUS_OK);

    const struct {
        const char* call;
        int result;  // of this call
        RM_STATUS status;
    } rows[] = {
        {.call = "KDL_SetPersistLinkDown", .result = 1, .status = RM_STATUS_ERROR_LIBKDL},
        {.call = "KDL_SetPersistLinkDown", .result = 2, .status = RM_STATUS_ERROR_NOT_SUPPORTED},
        {.call = "KDL_SetPersistLinkDown", .result = 3, .status = RM_STATUS_ERROR_INVALID_HANDLE},
        {.call = "KDL_SetPersistLinkDown", .result = 4, .status = RM_STATUS_ERROR_STATE_VALUE},
        {.call = "KDL_GetDrvInfo", .result = 1, .status = RM_STATUS_ERROR_LIBKDL},
    };
    for (const auto& row : rows) {
        const int fault = sim::injectFault({.board = port->board, .call = row.call, .times = 0, .result = row.result});
        EXPECT_EQ(setEnabled(port, 0, activation), row.status) << row.call << " " << row.result;
        EXPECT_EQ(activation, 0) << "a failed change must clear the activation";
        sim::removeFault(fault);
    }
    {
        const AdapterLock otherOperation(port->board);
        EXPECT_EQ(setEnabled(port, 0, activation), RM_STATUS_ERROR_HBA_BUSY);
    }
    port->features &= ~KDL_FEATURE_PERSIST_LINK_DOWN;
    EXPECT_EQ(setEnabled(port, 0, activation), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(port->persistLinkDown, 0);

    sim::Port& other = dataPort(0xE200);
    setFeature(other, FEATURE_PORTDISABLE, 0);
    EXPECT_EQ(setEnabled(other, 0, activation), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(other->persistLinkDown, 0);
}

TEST_F(PortControl, NeverDisablesBootPortIfCallFails)
{
    for (const uint16_t deviceId : DEVICE_IDS) {
        SCOPED_TRACE(deviceId);
        sim::Port& port = this->port(deviceId);
        ASSERT_EQ(SetBootBiosState(wwpnOf(port), 1), RM_STATUS_OK);
        uint8_t activation;
        for (const bool isLasting : {false, true})
            sim::testWithEachCallFailing({
                .prepare = [&] { port->persistLinkDown = 0; },
                .operation = [&] { return setEnabled(port, 0, activation); },
                .check =
                    [&](const sim::Outcome& outcome) {
                        EXPECT_NE(outcome.status, RM_STATUS_OK);
                        EXPECT_EQ(port->persistLinkDown, 0);
                        if (outcome.failedCall.command == GET_BOOT_CONFIG) {
                            EXPECT_EQ(outcome.status, RM_STATUS_ERROR_LIBKDL);
                        }
                    },
                .expectedStatus = RM_STATUS_ERROR_BOOT_ENABLED,
                .sampleAbove = 8,
                .isLasting = isLasting,
            });
    }
}

TEST_F(PortControl, ReportsSuccessOnlyIfSettingHasChanged)
{
    for (const uint16_t deviceId : DEVICE_IDS) {
        sim::Port& port = dataPort(deviceId);
        uint8_t activation;
        for (const int enable : {0, 1}) {
            SCOPED_TRACE(testing::Message() << deviceId << (enable ? ", enabling" : ", disabling"));
            sim::testWithEachCallFailing({
                .prepare = [&] { port->persistLinkDown = uint16_t(enable); },
                .operation = [&] { return setEnabled(port, enable, activation); },
                .check =
                    [&](const sim::Outcome& outcome) {
                        EXPECT_EQ(port->persistLinkDown != enable, outcome.status == RM_STATUS_OK) << outcome.status;
                        if (enable && outcome.failedCall.name == "KDL_GetPersistLinkDown") {
                            EXPECT_EQ(outcome.status, RM_STATUS_ERROR_LIBKDL);
                        }
                        if (outcome.failedCall.name == "KDL_GetDrvInfo") {
                            EXPECT_EQ(outcome.status, RM_STATUS_OK) << "this call must be repeated";
                        }
                        EXPECT_EQ(setEnabled(port, enable, activation), RM_STATUS_OK)
                            << "the next attempt must succeed";
                    },
                .sampleAbove = 8,
            });
        }
    }
}

// RizClearCNAMgmt() removes the features of the driver that the process has already read.
TEST_F(PortControl, FailsToEnablePortWhileDriverFeaturesCannotBeRead)
{
    for (const uint16_t deviceId : DEVICE_IDS) {
        SCOPED_TRACE(deviceId);
        sim::Port& port = dataPort(deviceId);
        port->persistLinkDown = 1;
        RizClearCNAMgmt();
        const int fault = sim::injectFault({.board = port->board, .call = "KDL_GetDrvInfo", .times = 0, .result = 1});
        uint8_t activation;
        EXPECT_EQ(setEnabled(port, 1, activation), RM_STATUS_ERROR_LIBKDL);
        sim::removeFault(fault);
        EXPECT_EQ(setEnabled(port, 1, activation), RM_STATUS_OK);
        EXPECT_EQ(port->persistLinkDown, 0);
    }
}

TEST_F(PortControl, DoesNotDisableConvergedPortThroughDriver)
{
    sim::Port& port = dataPort(0xE300);
    setFeature(port, FEATURE_CNA, 1);
    uint8_t activation, boots;
    EXPECT_EQ(setEnabled(port, 1, activation), RM_STATUS_OK) << "the port is already enabled";
    EXPECT_EQ(activation, HAS_THIS_SETTING);
    setEnabled(port, 0, activation);
    EXPECT_EQ(port->persistLinkDown, 0);
    EXPECT_EQ(CRM_isBootEnabled(wwpnOf(port), &boots), RM_STATUS_ERROR_NOT_SUPPORTED);
}

TEST_F(PortControl, ReportsFailedReset)
{
    sim::Port &port = this->port(0xE300), &older = this->port(0xF100);
    EXPECT_EQ(RM_ResetHBA(LOCAL_HOST, wwpnOf(port)), RM_STATUS_OK);
    sim::injectFault({.board = port->board, .call = "KDL_ResetAdapter", .result = 1});
    EXPECT_EQ(RM_ResetHBA(LOCAL_HOST, wwpnOf(port)), RM_STATUS_ERROR_LIBKDL);
    sim::injectFault({.board = older->board, .call = "SetBrdEnv", .result = 1});
    EXPECT_EQ(RM_ResetHBA(LOCAL_HOST, wwpnOf(older)), RM_STATUS_ERROR_LIBKDL) << "the adapter cannot go offline";

    // The adapter goes offline. It comes online at the third attempt, but there is no fourth attempt.
    for (const auto& [failures, status] : {std::pair{2u, RM_STATUS_OK}, {3u, RM_STATUS_ERROR_LIBKDL}}) {
        sim::injectFault({.board = older->board, .call = "SetBrdEnv", .skip = 1, .times = failures, .result = 1});
        EXPECT_EQ(RM_ResetHBA(LOCAL_HOST, wwpnOf(older)), status) << failures << " attempts fail";
        EXPECT_EQ(sim::getRequestedState(older) == sim::AdapterState::Online, status == RM_STATUS_OK);
    }

    // Another operation holds the port, or the port does not support resets.
    {
        const AdapterLock otherOperation(port->board);
        EXPECT_EQ(RM_ResetHBA(LOCAL_HOST, wwpnOf(port)), RM_STATUS_ERROR_HBA_BUSY);
    }
    setFeature(port, FEATURE_RESET, 0);
    EXPECT_EQ(RM_ResetHBA(LOCAL_HOST, wwpnOf(port)), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(LRM_ResetHBA(UNKNOWN_PORT, 1), RM_STATUS_ERROR_WWN_FORMAT);
}

TEST_F(PortControl, DoesNotSupportSomeFunctionsForLocalPortsOrCimHosts)
{
    const HBA_NAME name = wwpnOf(port(0xE300));
    EXPECT_EQ(RM_GetStatus(LOCAL_HOST, name, 1), RM_STATUS(-1));
    int32_t first = UNTOUCHED, second = UNTOUCHED;
    EXPECT_EQ(RM_getKdlLibraryVersion(LOCAL_HOST, name, &first, &second), RM_STATUS_ERROR);
    EXPECT_EQ(first, 0);
    EXPECT_EQ(second, 0);

    uint8_t activation = UNTOUCHED;
    EXPECT_EQ(RM_ResetHBA(CIM_HOST, name), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(RM_SetPortEnabled(CIM_HOST, name, 0, &activation), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(activation, UNTOUCHED);
    EXPECT_EQ(countRestarts(port(0xE300)), 0u);
}
