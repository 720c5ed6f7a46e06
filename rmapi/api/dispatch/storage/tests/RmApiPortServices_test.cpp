// CTest runs this file on a simulated host: --scenario storage.scn --net storage=10.60.0.1
#include <gmock/gmock.h>

#include <future>

#include "RmNvme.h"
#include "RmPortEvents.h"
#include "RmServices.h"
#include "common/Settings.h"
#include "common/security/SecureMgmt.h"
#include "rmapi/storage/Bindings.h"
#include "simulation/testing/EitherHostTest.h"
#include "simulation/testing/TestAccounts.h"

namespace {

class PriorityLevels : public EitherHostTest {
protected:
    static constexpr uint32_t UNTOUCHED = 77;
    static constexpr uint32_t ONLY_THIS_PORT = 0;  // an option of RM_SetDriverParam()

    struct Levels {
        RM_STATUS status;
        uint32_t setting;              // the driver parameter VOzudPriority
        std::vector<uint32_t> levels;  // the priority levels that the fabric offers

        bool operator==(const Levels&) const = default;
        friend void PrintTo(const Levels& result, std::ostream* out)
        {
            *out << "status " << result.status << ", setting " << result.setting << ", levels "
                 << testing::PrintToString(result.levels);
        }
    };
    Levels readLevels(HBA_NAME port) const
    {
        _RM_PRIORITY_LEVEL_LIST list{.driverValue = UNTOUCHED};
        const RM_STATUS status = RM_GetPriorityLevelList(host, port, &list);
        for (uint32_t i = list.levelCount; i < 3; ++i)
            EXPECT_EQ(list.levels[i], 0u) << "unused levels must be empty";
        return {status, list.driverValue, {list.levels, list.levels + list.levelCount}};
    }
    // Returns the name that this port has on the tested host.
    HBA_NAME nameOnTestedHost(const sim::Port& port) const { return isLocal() ? wwpnOf(port) : remoteWwpnOf(port); }
};
ON_EITHER_HOST(PriorityLevels);

using PortServices = TwoHostsTest;

}  // namespace

TEST_P(PriorityLevels, AreReadTogetherWithSettingOfDriver)
{
    // Read the priority levels of four ports. In the orders for choosePort(), 1 and 4 are the board numbers of the
    // second and the third port.
    choosePort(DIREZOV_G5, {"link 1 down", "set 4 fabric.priority-levels 0"});
    const HBA_NAME portWithoutLink = nameOnTestedHost(port(DIREZOV_G5, 1)),
                   portWithoutLevels = nameOnTestedHost(port(DIREZOV_G6)),
                   unsupportedPort = nameOnTestedHost(port(PELLIX));
    ASSERT_EQ(RM_SetDriverParam(host, name, "VOzudPriority=5", ONLY_THIS_PORT), RM_STATUS_OK);
    ASSERT_EQ(RM_SetDriverParam(host, portWithoutLink, "VOzudPriority=6", ONLY_THIS_PORT), RM_STATUS_OK);
    const Levels complete = {.status = RM_STATUS_OK, .setting = 5, .levels = {0x001F, 0x203F, 0x405F}};
    EXPECT_EQ(readLevels(name), complete);
    EXPECT_EQ(readLevels(portWithoutLink), (Levels{.status = RM_STATUS_ERROR_LINK_DOWN, .setting = 6}));
    EXPECT_EQ(readLevels(portWithoutLevels), (Levels{.status = RM_STATUS_OK, .setting = 0}));
    EXPECT_EQ(readLevels(unsupportedPort), (Levels{.status = RM_STATUS_ERROR_HW_NOT_SUPPORTED, .setting = UNTOUCHED}));
    if (isLocal())
        return;

    // The agent reports two levels more than its reply contains. The library must return only the levels in the reply.
    agent->sendOrder("surplus 2");
    EXPECT_EQ(readLevels(name), complete);

    // The reply has the length of a reply from an older agent, which does not support this function.
    constexpr size_t OLDER_LENGTH = 168, HEX_DIGITS_PER_BYTE = 2;
    agent->sendOrder(
        formatOrderToReplyWithPayload(opcodes::PRIORITY_LEVELS, std::string(HEX_DIGITS_PER_BYTE * OLDER_LENGTH, '1')));
    EXPECT_EQ(readLevels(name), (Levels{.status = RM_STATUS_ERROR_NOT_SUPPORTED, .setting = UNTOUCHED}));
}

TEST_P(PriorityLevels, AreMissingIfSwitchDoesNotSupportThem)
{
    // The switch does not support the request for the priority levels. The setting of the driver can still be read.
    constexpr char USE_OLDER_SWITCH[] = "set 0 fabric.objects 0";
    choosePort(DIREZOV_G5, {USE_OLDER_SWITCH});
    ASSERT_EQ(RM_SetDriverParam(host, name, "VOzudPriority=5", ONLY_THIS_PORT), RM_STATUS_OK);
    EXPECT_EQ(readLevels(name), (Levels{.status = RM_STATUS_ERROR_LEVEL_PRIORITY_BY_SWITCH, .setting = 5}));
}

TEST_F(PortServices, ChangesBootBiosOfSecureHostOnlyForAdministrator)
{
    // Both hosts use secure management, and have the same users: an administrator and a guest.
    const HBA_NAME host = startRemoteHost(
        "useradd -M -G vtmadmin admin && echo admin:s3cret | chpasswd\n"
        "useradd -M -G vtmuser guest && echo guest:s3cret | chpasswd\n"
        "echo SecureManagement:enabled >>" MAIN_SETTINGS_FILE);
    addAccount("admin", "-G vtmadmin", "s3cret");
    addAccount("guest", "-G vtmuser", "s3cret");
    replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", "enabled");
    ASSERT_EQ(SM_Init(), RM_STATUS_OK);

    const HBA_NAME name = remoteWwpnOf(port(DIREZOV_G5));
    const auto readBootBiosState = [&] {
        alignas(8) uint8_t block[8192];
        uint32_t size = sizeof block;
        uint16_t length;
        EXPECT_EQ(RM_GetHBAAttributes(host, name, reinterpret_cast<RM_AttributeBlock*>(block), &size), RM_STATUS_OK);
        return loadLe<uint32_t>(RM_GetAttributeValue(block, BootBiosState, &length, &size));
    };

    // The administrator can enable and disable the boot BIOS.
    constexpr uint32_t DISABLED = 0, ENABLED = 1;
    uint32_t group = 0;
    ASSERT_EQ(RM_AuthenticateUser("admin", "s3cret", &group), RM_STATUS_OK);
    EXPECT_EQ(group, GROUP_ADMIN);
    for (const uint32_t newState : {DISABLED, ENABLED}) {
        EXPECT_EQ(RM_SetBootBiosState(host, name, newState), RM_STATUS_OK);
        EXPECT_EQ(readBootBiosState(), newState);
    }
    // The administrator may also change the network boot, but this port does not support it.
    EXPECT_EQ(RM_SetNetbootParams(host, name, ENABLED, "PXE"), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED)
        << "the port has no converged function";

    // The guest cannot disable the boot BIOS.
    ASSERT_EQ(RM_AuthenticateUser("guest", "s3cret", &group), RM_STATUS_OK);
    EXPECT_EQ(RM_SetBootBiosState(host, name, DISABLED), RM_STATUS_ERROR_INSUFFICIENT_CREDENTIALS);
    EXPECT_EQ(readBootBiosState(), ENABLED);

    // A login needs a password.
    EXPECT_EQ(RM_AuthenticateUser("admin", nullptr, &group), RM_STATUS_ERROR_INVALID_ARG);

    replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", "disabled");
    SM_Init();
}

TEST_F(PortServices, RegistersThisHostAndTestsConnectionToAgent)
{
    // This host registers with the remote host, and then removes the registration. The agent of the remote host lists
    // the names of all registered hosts.
    const HBA_NAME host = startRemoteHost();
    constexpr char MANAGEMENT_HOST[] = "10.60.0.2";  // the address of the remote host
    constexpr uint16_t RESERVED_TCP_PORT = 80, DEFAULT_TCP_PORT = 0;
    constexpr uint8_t REGISTER = 0, UNREGISTER = 2;  // any value except 0 removes the registration
    char hostName[256] = "";
    gethostname(hostName, sizeof hostName);
    EXPECT_EQ(RM_RegisterMgmtHost(MANAGEMENT_HOST, RESERVED_TCP_PORT, REGISTER), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_RegisterMgmtHost(MANAGEMENT_HOST, DEFAULT_TCP_PORT, REGISTER), RM_STATUS_OK);
    EXPECT_EQ(agent->query("hosts"), hostName + std::string("\n"));
    EXPECT_EQ(RM_RegisterMgmtHost(MANAGEMENT_HOST, DEFAULT_TCP_PORT, UNREGISTER), RM_STATUS_OK);
    EXPECT_EQ(agent->query("hosts"), "");

    // RM_Test() sends test data to the agent, and adds 1 to the sequence number of the record.
    constexpr uint32_t UNUSED = 0;
    constexpr HBA_NAME ANY_PORT = {};
    RM_TestRecord record{.length = 16, .compareLength = 16, .sequence = 5};
    EXPECT_EQ(RM_Test(host, ANY_PORT, &record, UNUSED, UNUSED, UNUSED), RM_STATUS_OK);
    EXPECT_EQ(record.sequence, 6);
}

TEST_F(PortServices, ReportsHotAdapterToCallback)
{
    // Register a callback for the temperature of a port. When the adapter becomes hot, the library calls this callback.
    static std::promise<PortEventRecord> reported;
    const CNA_PortEventType_s type = PORT_EVENT_TEMPERATURE;
    const PortEventCallback callback = [](HBA_NAME, CNA_PortEventType_s, void* data, uint32_t) {
        reported.set_value(*static_cast<PortEventRecord*>(data));
    };
    sim::Port& port = this->port(DIREZOV_G5);
    void* handle = nullptr;
    EXPECT_EQ(RM_RegisterForAdapterPortEvents(callback, wwpnOf(port), nullptr, &handle), RM_STATUS_ERROR_INVALID_ARG);
    ASSERT_EQ(RM_RegisterForAdapterPortEvents(callback, wwpnOf(port), &type, &handle), RM_STATUS_OK);

    constexpr int HOT = 95;  // degrees Celsius; above this adapter's limit for a warning
    constexpr bool STOPPED_BY_HEAT = false;
    sim::setTemperature(port, HOT, STOPPED_BY_HEAT);
    auto event = reported.get_future();
    ASSERT_EQ(event.wait_for(std::chrono::seconds(30)), std::future_status::ready);
    const PortEventRecord record = event.get();
    EXPECT_EQ(record.port, wwpnOf(port));
    EXPECT_EQ(record.kind, PortEventKind{PORT_TEMPERATURE});

    EXPECT_EQ(RM_UnRegisterForAdapterPortEvents(handle), RM_STATUS_OK);
    EXPECT_EQ(RM_UnRegisterForAdapterPortEvents(handle), RM_STATUS_ERROR) << "the handle is no longer valid";
}

TEST_F(PortServices, ReadsOnlyAccessiblePartOfPciConfiguration)
{
    uint16_t registers[16] = {};
    constexpr int32_t BUFFER_SIZE = sizeof registers;
    const struct {
        const char* title;
        uint16_t kind;
        int32_t offset, count;
        RM_STATUS status;
    } rows[] = {
        {"more than the buffer can hold", DIREZOV_G5, 0, BUFFER_SIZE + 1, RM_STATUS_ERROR_SMALL_BUFFER},
        {"negative count", DIREZOV_G5, 0, -4, RM_STATUS_ERROR_INVALID_ARG},
        {"negative offset", DIREZOV_G5, -4, 4, RM_STATUS_ERROR_INVALID_ARG},
        {"registers after the first 64 bytes", DIREZOV_G5, 64, BUFFER_SIZE, RM_STATUS_OK},
        {"adapter that reports only its first 64 bytes", SILVAR, 64, 4, RM_STATUS_ERROR},
        {"last accessible register of this adapter", SILVAR, 60, 4, RM_STATUS_OK},
        {"first registers", DIREZOV_G5, 0, 4, RM_STATUS_OK},
    };
    for (const auto& row : rows)
        EXPECT_EQ(
            RM_GetPCIConfigInfo(LOCAL_HOST, wwpnOf(port(row.kind)), registers, sizeof registers, row.offset, row.count),
            row.status)
            << row.title;
    EXPECT_EQ(registers[1], DIREZOV_G5) << "the second register contains the device id";

    // The first call fails because the port does not support reading its PCI registers, and the second call because the
    // port belongs to another host.
    inventory.GetHbaPortObject(wwpnOf(port(DIREZOV_G5)))->m_Features[FEATURE_PCIREGS] = 0;
    EXPECT_EQ(RM_GetPCIConfigInfo(LOCAL_HOST, wwpnOf(port(DIREZOV_G5)), registers, sizeof registers, 0, 4),
              RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(RM_GetPCIConfigInfo(LOCAL_HOST, remoteWwpnOf(port(DIREZOV_G5)), registers, sizeof registers, 0, 4),
              RM_STATUS_ERROR_NOT_SUPPORTED);
}

TEST_F(PortServices, RefusesCallsThatPortOrHostDoesNotSupport)
{
    const HBA_NAME localPort = wwpnOf(port(DIREZOV_G5)), remotePort = remoteWwpnOf(port(DIREZOV_G5));
    // RM_UpdateTargetMode() and RM_SecretCommand() support only local ports.
    EXPECT_EQ(RM_UpdateTargetMode(localPort), RM_STATUS_OK);
    EXPECT_EQ(RM_UpdateTargetMode(remotePort), RM_STATUS_ERROR_LOCAL_ONLY);
    constexpr uint32_t ANY_COMMAND = 3;
    EXPECT_EQ(RM_SecretCommand(LOCAL_HOST, remotePort, ANY_COMMAND, 0, 0, 0), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(RM_RunFwCli(LOCAL_HOST, localPort, "version", "text"), RM_STATUS_ERROR_NOT_SUPPORTED)
        << "the adapter is not a converged adapter";

    // RM_SetDebugTraces() first checks its arguments: the lowest byte of the kind must be 'j', and the level at most 6.
    // With valid arguments, the call fails later, because this host has no management service.
    constexpr uint32_t MANAGEMENT_SERVICE = 'j', UNKNOWN_KIND = 'k', MAX_LEVEL = 6, UNUSED_BIT = 0x100;
    EXPECT_EQ(RM_SetDebugTraces(LOCAL_HOST, MANAGEMENT_SERVICE, MAX_LEVEL + 1), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_SetDebugTraces(LOCAL_HOST, UNKNOWN_KIND, MAX_LEVEL), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_SetDebugTraces(LOCAL_HOST, UNUSED_BIT | MANAGEMENT_SERVICE, MAX_LEVEL), RM_STATUS_ERROR_MAL);
}

TEST_F(PortServices, ListsNvmeSubsystemsAndNamespaces)
{
    // The second target of the port is an NVMe subsystem with two namespaces.
    sim::Port& port = this->port(DIREZOV_G6);
    const HBA_NAME name = wwpnOf(port), nvmeTarget = targetWwpn(port, 1);
    const HBA_NAME anyTarget = {{0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF}};
    const auto list = makeEntryList(&RM_NvmeSubsystemList::count, 2);
    ASSERT_EQ(RM_GetNvmeSubsystemListLinux(LOCAL_HOST, name, anyTarget, list.get()), RM_STATUS_OK);
    ASSERT_EQ(list->count, 1u);
    EXPECT_STREQ(list->entries[0].nqn, "nqn.2024-01.example:array");
    EXPECT_EQ(list->entries[0].targetPort, nvmeTarget);

    const auto map = makeEntryList(&RM_NvmeSubsystemNsMap::count, 2);
    strcpy(map->nqn, list->entries[0].nqn);
    constexpr uint64_t UNUSED = 0;
    ASSERT_EQ(RM_GetNvmeSubsystemNsMapping(LOCAL_HOST, name, UNUSED, nvmeTarget, map.get()), RM_STATUS_OK);
    EXPECT_THAT((std::array{map->entries[0].namespaceId, map->entries[1].namespaceId}),
                testing::UnorderedElementsAre(1, 2));

    // The list cannot be read for an adapter without NVMe, for a port of another host, or for a CIM host.
    EXPECT_EQ(RM_GetNvmeSubsystemListLinux(LOCAL_HOST, wwpnOf(this->port(PELLIX)), anyTarget, list.get()),
              RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(RM_GetNvmeSubsystemListLinux(LOCAL_HOST, remoteWwpnOf(port), anyTarget, list.get()),
              RM_STATUS_ERROR_LOCAL_ONLY);
    EXPECT_EQ(RM_GetNvmeSubsystemListLinux(CIM_HOST, name, anyTarget, list.get()), RM_STATUS_ERROR_LOCAL_ONLY);

    // Namespaces can never be deleted, whatever the other arguments are.
    EXPECT_EQ(RM_DeleteNamespace(LOCAL_HOST, name, 0, 0, 0, 1, 1, 0), RM_STATUS_ERROR_NOT_SUPPORTED);
}

TEST_F(PortServices, ListsScsiTargetsOfRemotePortWithNvmeTarget)
{
    // The port has two targets. Without automatic mapping, its driver uses the second target only for NVMe.
    const HBA_NAME host = startRemoteHost(), name = remoteWwpnOf(port(DIREZOV_G6));
    ASSERT_EQ(RM_SetDriverParam(host, name, "automap=0", SET_PARAM_GLOBAL | SET_PARAM_PERMANENT), RM_STATUS_OK);
    agent->sendOrder("reload-driver");

    const auto list = makeEntryList(&RM_NodeInfo::NumberOfEntries, 2);
    EXPECT_EQ(RM_GetAllNodeInfoV2(host, name, NODES_FCP, list.get()), RM_STATUS_OK);
    ASSERT_EQ(list->NumberOfEntries, 1u);
    EXPECT_EQ(list->entries[0].wwpn, targetWwpn(port(DIREZOV_G6), 0));
}
