// CTest runs this file on a simulated host: --clock-speed 20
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
// RM_SetPortEnabled() returns an activation, which says when the change takes effect. This value means that the port
// already had the setting.
constexpr uint8_t ALREADY_SET = 0;
constexpr int DISABLE = 0, ENABLE = 1;
constexpr uint32_t CANNOT_BOOT = 0, CAN_BOOT = 1;  // whether the host can boot from a port
// An SLI-3 adapter, and two generations of SLI-4 adapters. Some steps are different for each of them.
constexpr uint16_t KINDS[] = {PELLIX, DIREZOV_G5, ZEVUDE_PLUS};

class PortControl : public StartedAdapterTest {
protected:
    // Returns a port from which the host cannot boot. Other ports cannot be disabled.
    static sim::Port& dataPort(uint16_t kind)
    {
        sim::Port& port = AdapterTest::port(kind);
        EXPECT_EQ(SetBootBiosState(wwpnOf(port), CANNOT_BOOT), RM_STATUS_OK);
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
        constexpr uint32_t CALLS_FOR_RESTART = 2;  // an SLI-3 adapter goes offline, and then online
        return sim::callCount(port->board, "KDL_ResetAdapter") +
               sim::callCount(port->board, "SetBrdEnv") / CALLS_FOR_RESTART;
    }
    // Changes a feature of the port in the inventory, and not on the adapter.
    static void setFeature(const sim::Port& port, uint32_t tag, uint32_t value)
    {
        getInventory().GetHbaPortObject(wwpnOf(port))->m_Features[tag] = value;
    }
    static std::string titleOf(uint16_t kind)
    {
        return (testing::Message() << "adapter with the PCI device id 0x" << std::hex << kind).GetString();
    }
};

}  // namespace

// A disabled port remains in service until the adapter restarts. After that, the port does not bring up its link. The
// member persistLinkDown of a simulated port is 1 if the port is disabled.

TEST_F(PortControl, KeepsDisabledPortDownUntilItIsEnabled)
{
    for (const uint16_t kind : KINDS) {
        SCOPED_TRACE(titleOf(kind));
        // dataPort() returns a port from which the host cannot boot. Other ports cannot be disabled.
        sim::Port& port = dataPort(kind);
        uint8_t activation;

        // Each value except for 0 enables the port, also if its lowest byte is 0.
        constexpr int LOWEST_BYTE_ZERO = 0x100;
        const struct {
            const char* title;
            int enable;
            uint8_t activation;
            int state;
        } steps[] = {
            {"enable an enabled port", ENABLE, ALREADY_SET, HBA_PORTSTATE_ONLINE},
            {"disable", DISABLE, PARAM_AFTER_RESET, FC_PORT_ONLINE_PERSIST_DOWN},
            {"disable again", DISABLE, ALREADY_SET, FC_PORT_ONLINE_PERSIST_DOWN},
            {"enable with another value", LOWEST_BYTE_ZERO, PARAM_AT_ONCE, HBA_PORTSTATE_ONLINE},
            {"disable for the resets below", DISABLE, PARAM_AFTER_RESET, FC_PORT_ONLINE_PERSIST_DOWN},
        };
        for (const auto& step : steps) {
            SCOPED_TRACE(step.title);
            EXPECT_EQ(setEnabled(port, step.enable, activation), RM_STATUS_OK);
            EXPECT_EQ(activation, step.activation);
            EXPECT_EQ(readState(port), step.state);
            EXPECT_EQ(countRestarts(port), 0u);
        }

        // A reset takes the disabled port out of service. The port remains out of service after further resets.
        EXPECT_EQ(RM_ResetHBA(LOCAL_HOST, wwpnOf(port)), RM_STATUS_OK);
        EXPECT_EQ(readState(port), FC_PORT_HELD_DOWN);
        EXPECT_EQ(setEnabled(port, DISABLE, activation), RM_STATUS_OK);
        EXPECT_EQ(activation, ALREADY_SET);
        EXPECT_EQ(RM_ResetHBA(LOCAL_HOST, wwpnOf(port)), RM_STATUS_OK);
        EXPECT_EQ(readState(port), FC_PORT_HELD_DOWN);

        // When the port is enabled, the adapter restarts, and the port is in service again.
        EXPECT_EQ(setEnabled(port, ENABLE, activation), RM_STATUS_OK);
        EXPECT_EQ(activation, PARAM_AT_ONCE);
        EXPECT_EQ(countRestarts(port), 3u) << "two resets, and the restart for the new setting";
        EXPECT_EQ(readState(port), HBA_PORTSTATE_ONLINE);
    }
}

TEST_F(PortControl, EnablesPortThatIsResetAtTheSameTime)
{
    constexpr std::chrono::milliseconds TIME_TO_START_WAITING(200);
    sim::Port& port = dataPort(DIREZOV_G5);
    port->persistLinkDown = 1;
    const auto repeatWhileBusy = [](auto call) {
        RM_STATUS status = RM_STATUS_ERROR_HBA_BUSY;
        while (status == RM_STATUS_ERROR_HBA_BUSY)
            status = call();
    };

    // Another operation holds the port. First, a call that enables the port begins to wait for the port. Then a reset
    // begins to wait, too.
    std::optional<AdapterLock> otherOperation(port->board);
    uint8_t activation;
    std::jthread enabling([&] { repeatWhileBusy([&] { return setEnabled(port, ENABLE, activation); }); });
    std::this_thread::sleep_for(TIME_TO_START_WAITING);
    std::jthread reset([&] { repeatWhileBusy([&] { return RM_ResetHBA(LOCAL_HOST, wwpnOf(port)); }); });
    std::this_thread::sleep_for(TIME_TO_START_WAITING);

    // The other operation releases the port. Now both calls use the port, one after the other. The reset must not
    // disable the port again.
    otherOperation.reset();
    enabling.join();
    reset.join();
    EXPECT_EQ(port->persistLinkDown, 0);
    EXPECT_EQ(readState(port), HBA_PORTSTATE_ONLINE);
}

TEST_F(PortControl, EnablesPortWithNextResetIfFirstResetFails)
{
    for (const uint16_t kind : KINDS) {
        SCOPED_TRACE(titleOf(kind));

        // The port is disabled and out of service. Then it is enabled, but the restart that would bring it back into
        // service fails.
        sim::Port& port = dataPort(kind);
        port->persistLinkDown = 1;
        ASSERT_EQ(RM_ResetHBA(LOCAL_HOST, wwpnOf(port)), RM_STATUS_OK);
        for (const char* call : {"KDL_ResetAdapter", "SetBrdEnv"})
            sim::injectFault({.board = port->board, .call = call, .result = 1});
        uint8_t activation;
        EXPECT_EQ(setEnabled(port, ENABLE, activation), RM_STATUS_OK);
        EXPECT_EQ(activation, PARAM_AFTER_RESET);

        sim::removeAllFaults();
        EXPECT_EQ(RM_ResetHBA(LOCAL_HOST, wwpnOf(port)), RM_STATUS_OK);
        EXPECT_EQ(readState(port), HBA_PORTSTATE_ONLINE);
    }
}

TEST_F(PortControl, DisablesPortWithoutLink)
{
    // Nothing is plugged into the port. So its link is down, whether the port is enabled or not. The state of the port
    // shows the difference.
    sim::Port& port = dataPort(DIREZOV_G6);
    sim::setLink(port, sim::LinkState::Unplugged);
    uint8_t activation;
    EXPECT_EQ(setEnabled(port, DISABLE, activation), RM_STATUS_OK);
    EXPECT_EQ(readState(port), FC_PORT_DOWN_PERSIST_DOWN);
    EXPECT_EQ(setEnabled(port, ENABLE, activation), RM_STATUS_OK);
    EXPECT_EQ(activation, PARAM_AT_ONCE);
    EXPECT_EQ(readState(port), HBA_PORTSTATE_LINKDOWN);
    EXPECT_EQ(countRestarts(port), 0u);

    // The port is disabled again, and then reset. So it stays out of service when its cable is plugged in.
    EXPECT_EQ(setEnabled(port, DISABLE, activation), RM_STATUS_OK);
    EXPECT_EQ(RM_ResetHBA(LOCAL_HOST, wwpnOf(port)), RM_STATUS_OK);
    EXPECT_EQ(readState(port), FC_PORT_HELD_DOWN);
    sim::setLink(port, sim::LinkState::Up);
    EXPECT_EQ(readState(port), FC_PORT_HELD_DOWN);
    EXPECT_EQ(setEnabled(port, ENABLE, activation), RM_STATUS_OK);
    EXPECT_EQ(readState(port), HBA_PORTSTATE_ONLINE);
}

TEST_F(PortControl, LeavesPortInServiceIfItCannotBeDisabled)
{
    // The host can boot from the port. Such a port cannot be disabled.
    sim::Port& port = this->port(DIREZOV_G6);
    uint8_t activation;
    ASSERT_EQ(SetBootBiosState(wwpnOf(port), CAN_BOOT), RM_STATUS_OK);
    EXPECT_EQ(setEnabled(port, DISABLE, activation), RM_STATUS_ERROR_BOOT_ENABLED);
    ASSERT_EQ(SetBootBiosState(wwpnOf(port), CANNOT_BOOT), RM_STATUS_OK);

    // KDL_SetPersistLinkDown() returns 2 if the driver does not support the setting, 3 for an invalid board, 4 for an
    // invalid value, and 1 for any other reason.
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
        SCOPED_TRACE(testing::Message() << row.call << " returns " << row.result);
        const int fault =
            sim::injectFault({.board = port->board, .call = row.call, .times = sim::ALL_CALLS, .result = row.result});
        EXPECT_EQ(setEnabled(port, DISABLE, activation), row.status);
        EXPECT_EQ(activation, 0) << "a failed change must clear the activation";
        sim::removeFault(fault);
    }

    // Another operation holds the port.
    {
        const AdapterLock otherOperation(port->board);
        EXPECT_EQ(setEnabled(port, DISABLE, activation), RM_STATUS_ERROR_HBA_BUSY);
    }

    // The driver cannot keep this port disabled.
    port->features &= ~KDL_FEATURE_PERSIST_LINK_DOWN;
    EXPECT_EQ(setEnabled(port, DISABLE, activation), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(port->persistLinkDown, 0);

    // The adapter of `otherPort` does not support the setting. The host cannot boot from `otherPort`, which would be
    // another reason for a failure.
    sim::Port& otherPort = dataPort(DIREZOV_G5);
    setFeature(otherPort, FEATURE_PORTDISABLE, 0);
    EXPECT_EQ(setEnabled(otherPort, DISABLE, activation), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(otherPort->persistLinkDown, 0);
}

TEST_F(PortControl, NeverDisablesBootPortIfCallFails)
{
    // The host can boot from the port. Even if the library cannot read this setting, it must not disable the port. Each
    // time, a different call to the adapter fails: in the first round once, and in the second round also when the
    // library repeats the call.
    constexpr int GET_BOOT_CONFIG = 0x142;  // the configuration command that reads the boot setting
    for (const uint16_t kind : KINDS) {
        SCOPED_TRACE(titleOf(kind));
        sim::Port& port = this->port(kind);
        ASSERT_EQ(SetBootBiosState(wwpnOf(port), CAN_BOOT), RM_STATUS_OK);
        const auto disable = [&] {
            uint8_t activation;
            return setEnabled(port, DISABLE, activation);
        };
        const auto check = [&](const sim::Outcome& outcome) {
            EXPECT_NE(outcome.status, RM_STATUS_OK);
            EXPECT_EQ(port->persistLinkDown, 0);
            // The status of other failures depends on the call.
            if (outcome.failedCall.command == GET_BOOT_CONFIG) {
                EXPECT_EQ(outcome.status, RM_STATUS_ERROR_LIBKDL);
            }
        };
        for (const bool isLasting : {false, true})
            sim::testWithEachCallFailing({
                .prepare = [&] { port->persistLinkDown = 0; },
                .operation = disable,
                .check = check,
                .expectedStatus = RM_STATUS_ERROR_BOOT_ENABLED,
                .maxSimilarCalls = 8,  // saves time
                .isLasting = isLasting,
            });
    }
}

TEST_F(PortControl, ReportsSuccessOnlyIfSettingHasChanged)
{
    // Before each attempt, the simulated port gets the opposite setting. Each time, a different call to the adapter
    // fails. After that, `check` repeats the change without a failure.
    for (const uint16_t kind : KINDS) {
        sim::Port& port = dataPort(kind);
        for (const int enable : {DISABLE, ENABLE}) {
            SCOPED_TRACE(titleOf(kind) + (enable ? ", enabling" : ", disabling"));
            const auto change = [&] {
                uint8_t activation;
                return setEnabled(port, enable, activation);
            };
            const auto check = [&](const sim::Outcome& outcome) {
                const int newSetting = port->persistLinkDown ? DISABLE : ENABLE;
                EXPECT_EQ(newSetting == enable, outcome.status == RM_STATUS_OK) << "status " << outcome.status;
                // Before the library enables a port, it reads the present setting. If this fails, it reports the
                // failure.
                if (enable && outcome.failedCall.name == "KDL_GetPersistLinkDown") {
                    EXPECT_EQ(outcome.status, RM_STATUS_ERROR_LIBKDL);
                }
                if (outcome.failedCall.name == "KDL_GetDrvInfo") {
                    EXPECT_EQ(outcome.status, RM_STATUS_OK) << "this call must be repeated";
                }
                EXPECT_EQ(change(), RM_STATUS_OK) << "the next attempt must succeed";
            };
            const auto setOppositeState = [&] { port->persistLinkDown = enable == ENABLE; };
            sim::testWithEachCallFailing(
                {.prepare = setOppositeState, .operation = change, .check = check, .maxSimilarCalls = 8});
        }
    }
}

TEST_F(PortControl, FailsToEnablePortWhileDriverFeaturesCannotBeRead)
{
    for (const uint16_t kind : KINDS) {
        SCOPED_TRACE(titleOf(kind));
        sim::Port& port = dataPort(kind);
        port->persistLinkDown = 1;

        // The process forgets the features of the driver, and cannot read them again.
        RizClearCNAMgmt();
        const int fault =
            sim::injectFault({.board = port->board, .call = "KDL_GetDrvInfo", .times = sim::ALL_CALLS, .result = 1});
        uint8_t activation;
        EXPECT_EQ(setEnabled(port, ENABLE, activation), RM_STATUS_ERROR_LIBKDL);

        sim::removeFault(fault);
        EXPECT_EQ(setEnabled(port, ENABLE, activation), RM_STATUS_OK);
        EXPECT_EQ(port->persistLinkDown, 0);
    }
}

TEST_F(PortControl, EnablesPortOfOverheatedAdapter)
{
    constexpr int TOO_HOT = 110;  // degrees Celsius
    for (const uint16_t kind : KINDS) {
        SCOPED_TRACE(titleOf(kind));
        sim::Port& port = dataPort(kind);
        port->persistLinkDown = 1;

        // The library starts after the adapter has stopped because it is too hot. An older adapter then refuses the
        // command that reads its family.
        sim::setTemperature(port, TOO_HOT, /* overheated */ true);
        initializeLocalAdapters();
        uint8_t activation;
        EXPECT_EQ(setEnabled(port, ENABLE, activation), RM_STATUS_OK);
        EXPECT_EQ(port->persistLinkDown, 0);
    }
}

TEST_F(PortControl, DoesNotDisableConvergedPortThroughDriver)
{
    // The port now looks like a port of a converged adapter. Such a port can be disabled only through the management
    // service, which does not exist on this host.
    sim::Port& port = dataPort(DIREZOV_G6);
    setFeature(port, FEATURE_CNA, 1);
    uint8_t activation, canBoot;
    EXPECT_EQ(setEnabled(port, ENABLE, activation), RM_STATUS_OK) << "the port is already enabled";
    EXPECT_EQ(activation, ALREADY_SET);
    setEnabled(port, DISABLE, activation);
    EXPECT_EQ(port->persistLinkDown, 0) << "the port must remain enabled, whatever the call returns";

    // The driver also cannot report whether the host can boot from such a port.
    EXPECT_EQ(CRM_isBootEnabled(wwpnOf(port), &canBoot), RM_STATUS_ERROR_NOT_SUPPORTED);
}

TEST_F(PortControl, ReportsFailedReset)
{
    // A first reset succeeds. For the second reset, the driver reports a failure.
    sim::Port &port = this->port(DIREZOV_G6), &sli3Port = this->port(PELLIX);
    EXPECT_EQ(RM_ResetHBA(LOCAL_HOST, wwpnOf(port)), RM_STATUS_OK);
    sim::injectFault({.board = port->board, .call = "KDL_ResetAdapter", .result = 1});
    EXPECT_EQ(RM_ResetHBA(LOCAL_HOST, wwpnOf(port)), RM_STATUS_ERROR_LIBKDL);

    // For a reset, an SLI-3 adapter goes offline, and then online. This adapter fails to go offline.
    sim::injectFault({.board = sli3Port->board, .call = "SetBrdEnv", .result = 1});
    EXPECT_EQ(RM_ResetHBA(LOCAL_HOST, wwpnOf(sli3Port)), RM_STATUS_ERROR_LIBKDL);

    // The SLI-3 adapter goes offline. The library makes up to three attempts to bring it online.
    const std::pair<uint32_t, RM_STATUS> FAILED_ATTEMPTS[] = {{2, RM_STATUS_OK}, {3, RM_STATUS_ERROR_LIBKDL}};
    for (const auto& [failures, status] : FAILED_ATTEMPTS) {
        SCOPED_TRACE(testing::Message() << failures << " attempts fail");
        sim::injectFault({.board = sli3Port->board, .call = "SetBrdEnv", .skip = 1, .times = failures, .result = 1});
        EXPECT_EQ(RM_ResetHBA(LOCAL_HOST, wwpnOf(sli3Port)), status);
        const bool isOnline = sim::getAdapterStateAfterRestart(sli3Port) == sim::AdapterState::Online;
        EXPECT_EQ(isOnline, status == RM_STATUS_OK);
    }

    // Both adapters have stopped because they are too hot. When they have cooled down, a reset succeeds again.
    constexpr bool OVERHEATED = true;
    constexpr int TOO_HOT = 110, NORMAL = 45;  // degrees Celsius
    for (sim::Port* each : {&port, &sli3Port}) {
        SCOPED_TRACE((*each)->model);
        sim::setTemperature(*each, TOO_HOT, OVERHEATED);
        EXPECT_EQ(RM_ResetHBA(LOCAL_HOST, wwpnOf(*each)), RM_STATUS_ERROR_LIBKDL);
        sim::setTemperature(*each, NORMAL, !OVERHEATED);
        EXPECT_EQ(RM_ResetHBA(LOCAL_HOST, wwpnOf(*each)), RM_STATUS_OK);
        EXPECT_EQ((*each)->link, sim::LinkState::Up);
    }

    // Another operation holds the port.
    {
        const AdapterLock otherOperation(port->board);
        EXPECT_EQ(RM_ResetHBA(LOCAL_HOST, wwpnOf(port)), RM_STATUS_ERROR_HBA_BUSY);
    }

    // The port does not support resets.
    setFeature(port, FEATURE_RESET, 0);
    EXPECT_EQ(RM_ResetHBA(LOCAL_HOST, wwpnOf(port)), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);

    constexpr int UNUSED = 1;
    EXPECT_EQ(LRM_ResetHBA(UNKNOWN_PORT, UNUSED), RM_STATUS_ERROR_WWN_FORMAT);
}

TEST_F(PortControl, DoesNotSupportSomeFunctionsForLocalPortsOrCimHosts)
{
    const sim::Port& port = this->port(DIREZOV_G6);

    // These two functions are not supported for local ports. They report this with different codes.
    constexpr uint32_t ANY_VALUE = 1;
    constexpr RM_STATUS NOT_FOR_LOCAL_PORTS = RM_STATUS(-1);
    EXPECT_EQ(RM_GetStatus(LOCAL_HOST, wwpnOf(port), ANY_VALUE), NOT_FOR_LOCAL_PORTS);
    int32_t firstNumber = UNTOUCHED, secondNumber = UNTOUCHED;
    EXPECT_EQ(RM_getKdlLibraryVersion(LOCAL_HOST, wwpnOf(port), &firstNumber, &secondNumber), RM_STATUS_ERROR);
    EXPECT_EQ(firstNumber, 0);
    EXPECT_EQ(secondNumber, 0);

    // These functions are not supported for CIM hosts. They must not change the local port with the same name.
    uint8_t activation = UNTOUCHED;
    EXPECT_EQ(RM_ResetHBA(CIM_HOST, wwpnOf(port)), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(RM_SetPortEnabled(CIM_HOST, wwpnOf(port), DISABLE, &activation), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(activation, UNTOUCHED);
    EXPECT_EQ(countRestarts(port), 0u);
}
