// run: simhost --scenario storage.scn --net storage=10.60.0.1
#include <gmock/gmock.h>

#include <future>

#include "RmNvme.h"
#include "RmPortEvents.h"
#include "RmServices.h"
#include "common/Settings.h"
#include "common/security/SecureMgmt.h"
#include "simulation/testing/EitherHostTest.h"
#include "simulation/testing/TestAccounts.h"

namespace {

using testing::ElementsAre;

class PriorityLevels : public EitherHostTest {
protected:
    static constexpr uint32_t UNTOUCHED = 77;

    // Returns the status, the setting of the driver, the number of levels, and three levels.
    std::array<uint32_t, 6> readLevels(HBA_NAME port) const
    {
        _RM_PRIORITY_LEVEL_LIST list{.driverValue = UNTOUCHED};
        const RM_STATUS status = RM_GetPriorityLevelList(host, port, &list);
        return {status, list.driverValue, list.levelCount, list.levels[0], list.levels[1], list.levels[2]};
    }
    // Returns the name that this port has on the tested host.
    HBA_NAME nameOnTestedHost(const sim::Port& port) const { return isLocal() ? wwpnOf(port) : remoteWwpnOf(port); }
};
ON_EITHER_HOST(PriorityLevels);

using PortServices = TwoHostsTest;

}  // namespace

TEST_P(PriorityLevels, AreReadTogetherWithSettingOfDriver)
{
    choosePort(0xE200, {"link 1 down", "set 4 fabric.priority-levels 0"});
    const HBA_NAME withoutLink = nameOnTestedHost(port(0xE200, 1));
    ASSERT_EQ(RM_SetDriverParam(host, name, "VOzudPriority=5", 0), RM_STATUS_OK);
    ASSERT_EQ(RM_SetDriverParam(host, withoutLink, "VOzudPriority=6", 0), RM_STATUS_OK);
    EXPECT_THAT(readLevels(name), ElementsAre(RM_STATUS_OK, 5, 3, 1, 2, 3));
    EXPECT_THAT(readLevels(withoutLink), ElementsAre(RM_STATUS_ERROR_LINK_DOWN, 6, 0, 0, 0, 0));
    EXPECT_THAT(readLevels(nameOnTestedHost(port(0xE300))), ElementsAre(RM_STATUS_OK, 0, 0, 0, 0, 0))
        << "neither the driver nor the fabric has a priority";
    EXPECT_THAT(readLevels(nameOnTestedHost(port(0xF100))),
                ElementsAre(RM_STATUS_ERROR_HW_NOT_SUPPORTED, UNTOUCHED, 0, 0, 0, 0));
    if (isLocal())
        return;

    // The reply contains a count of levels that is too high by 2, or it has the format of an older agent.
    const std::string READ_PRIORITY_LEVELS = "750";  // the code of this request
    agent->sendOrder("surplus 2");
    EXPECT_THAT(readLevels(name), ElementsAre(RM_STATUS_OK, 5, 3, 1, 2, 3));
    agent->sendOrder(formatAcceptOrder(READ_PRIORITY_LEVELS, std::string(2 * 168, '1')));
    EXPECT_THAT(readLevels(name), ElementsAre(RM_STATUS_ERROR_NOT_SUPPORTED, UNTOUCHED, 0, 0, 0, 0));
}

TEST_P(PriorityLevels, AreMissingIfSwitchDoesNotSupportThem)
{
    choosePort(0xE200, {"set 0 fabric.objects 0"});
    ASSERT_EQ(RM_SetDriverParam(host, name, "VOzudPriority=5", 0), RM_STATUS_OK);
    EXPECT_THAT(readLevels(name), ElementsAre(RM_STATUS_ERROR_LEVEL_PRIORITY_BY_SWITCH, 5, 0, 0, 0, 0));
}

TEST_F(PortServices, ChangesBootBiosOfSecureHostOnlyForAdministrator)
{
    const HBA_NAME host = startRemoteHost(
        "useradd -M -G vtmadmin admin && echo admin:s3cret | chpasswd\n"
        "useradd -M -G vtmuser guest && echo guest:s3cret | chpasswd\n"
        "echo SecureManagement:enabled >>" MAIN_SETTINGS_FILE);
    const HBA_NAME name = remoteWwpnOf(port(0xE200));
    const auto readState = [&] {
        alignas(8) uint8_t block[8192];
        uint32_t size = sizeof block;
        uint16_t length;
        EXPECT_EQ(RM_GetHBAAttributes(host, name, reinterpret_cast<RM_AttributeBlock*>(block), &size), RM_STATUS_OK);
        return loadLe<uint32_t>(RM_GetAttributeValue(block, BootBiosState, &length, &size));
    };
    addAccount("admin", "-G vtmadmin", "s3cret");
    addAccount("guest", "-G vtmuser", "s3cret");
    replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", "enabled");
    ASSERT_EQ(SM_Init(), RM_STATUS_OK);

    // An administrator can change the state.
    uint32_t group = 0;
    ASSERT_EQ(RM_AuthenticateUser("admin", "s3cret", &group), RM_STATUS_OK);
    EXPECT_EQ(group, GROUP_ADMIN);
    for (const uint32_t newState : {0, 1}) {
        EXPECT_EQ(RM_SetBootBiosState(host, name, newState), RM_STATUS_OK);
        EXPECT_EQ(readState(), newState);
    }
    EXPECT_EQ(RM_SetNetbootParams(host, name, 1, "PXE"), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED)
        << "the port has no converged function";

    // A guest cannot change the state.
    ASSERT_EQ(RM_AuthenticateUser("guest", "s3cret", &group), RM_STATUS_OK);
    EXPECT_EQ(RM_SetBootBiosState(host, name, 0), RM_STATUS_ERROR_INSUFFICIENT_CREDENTIALS);
    EXPECT_EQ(readState(), 1u);
    EXPECT_EQ(RM_AuthenticateUser("admin", nullptr, &group), RM_STATUS_ERROR_INVALID_ARG);

    replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", "disabled");
    SM_Init();
}

TEST_F(PortServices, RegistersThisHostWithManagementHostAndRemovesIt)
{
    const HBA_NAME host = startRemoteHost();
    char hostName[256] = "";
    gethostname(hostName, sizeof hostName);
    constexpr uint16_t RESERVED_TCP_PORT = 80, DEFAULT_TCP_PORT = 0;
    constexpr uint8_t REGISTER = 0, UNREGISTER = 2;  // any value except 0 removes the registration
    EXPECT_EQ(RM_RegisterMgmtHost("10.60.0.2", RESERVED_TCP_PORT, REGISTER), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_RegisterMgmtHost("10.60.0.2", DEFAULT_TCP_PORT, REGISTER), RM_STATUS_OK);
    EXPECT_EQ(agent->query("hosts"), hostName + std::string("\n"));
    EXPECT_EQ(RM_RegisterMgmtHost("10.60.0.2", DEFAULT_TCP_PORT, UNREGISTER), RM_STATUS_OK);
    EXPECT_EQ(agent->query("hosts"), "");

    // The agent returns a test record with the next sequence number.
    RM_TestRecord echo{.length = 16, .compareLength = 16, .sequence = 5};
    EXPECT_EQ(RM_Test(host, {}, &echo, 0, 0, 0), RM_STATUS_OK);
    EXPECT_EQ(echo.sequence, 6);
}

TEST_F(PortServices, ReportsHotAdapterToCallback)
{
    static std::promise<PortEventRecord> reported;
    const CNA_PortEventType_s type = PORT_EVENT_TEMPERATURE;
    const PortEventCallback callback = [](HBA_NAME, CNA_PortEventType_s, void* data, uint32_t) {
        reported.set_value(*static_cast<PortEventRecord*>(data));
    };
    sim::Port& port = this->port(0xE200);
    void* handle = nullptr;
    EXPECT_EQ(RM_RegisterForAdapterPortEvents(callback, wwpnOf(port), nullptr, &handle), RM_STATUS_ERROR_INVALID_ARG);
    ASSERT_EQ(RM_RegisterForAdapterPortEvents(callback, wwpnOf(port), &type, &handle), RM_STATUS_OK);
    sim::setTemperature(port, 95, false);
    auto event = reported.get_future();
    ASSERT_EQ(event.wait_for(std::chrono::seconds(30)), std::future_status::ready);
    const PortEventRecord record = event.get();
    EXPECT_EQ(record.port, wwpnOf(port));
    EXPECT_EQ(record.kind, PortEventKind{PORT_TEMPERATURE});
    EXPECT_EQ(RM_UnRegisterForAdapterPortEvents(handle), RM_STATUS_OK);
    EXPECT_EQ(RM_UnRegisterForAdapterPortEvents(handle), RM_STATUS_ERROR);
}

TEST_F(PortServices, ReadsOnlyAccessiblePartOfPciConfiguration)
{
    const struct {
        uint16_t deviceId;
        int32_t offset, count;
        RM_STATUS status;
    } rows[] = {
        {0xE200, 0, 33, RM_STATUS_ERROR_SMALL_BUFFER},
        {0xE200, 0, -4, RM_STATUS_ERROR_INVALID_ARG},
        {0xE200, -4, 4, RM_STATUS_ERROR_INVALID_ARG},
        {0xE200, 64, 32, RM_STATUS_OK},
        // This adapter reports only its first 64 bytes.
        {0xE100, 64, 4, RM_STATUS_ERROR},
        {0xE100, 60, 4, RM_STATUS_OK},
        {0xE200, 0, 4, RM_STATUS_OK},
    };
    uint16_t registers[16] = {};
    for (const auto& row : rows)
        EXPECT_EQ(RM_GetPCIConfigInfo(LOCAL_HOST, wwpnOf(port(row.deviceId)), registers, sizeof registers, row.offset,
                                      row.count),
                  row.status)
            << row.offset << " " << row.count;
    EXPECT_EQ(registers[1], 0xE200) << "the second register contains the device id";

    inventory.GetHbaPortObject(wwpnOf(port(0xE200)))->m_Features[FEATURE_PCIREGS] = 0;
    EXPECT_EQ(RM_GetPCIConfigInfo(LOCAL_HOST, wwpnOf(port(0xE200)), registers, sizeof registers, 0, 4),
              RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(RM_GetPCIConfigInfo(LOCAL_HOST, remoteWwpnOf(port(0xE200)), registers, sizeof registers, 0, 4),
              RM_STATUS_ERROR_NOT_SUPPORTED);
}

TEST_F(PortServices, SupportsSomeCallsOnlyForLocalPorts)
{
    const HBA_NAME localPort = wwpnOf(port(0xE200)), remotePort = remoteWwpnOf(port(0xE200));
    EXPECT_EQ(RM_UpdateTargetMode(localPort), RM_STATUS_OK);
    EXPECT_EQ(RM_UpdateTargetMode(remotePort), RM_STATUS_ERROR_LOCAL_ONLY);
    EXPECT_EQ(RM_SecretCommand(LOCAL_HOST, remotePort, 3, 0, 0, 0), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(RM_RunFwCli(LOCAL_HOST, localPort, "version", "text"), RM_STATUS_ERROR_NOT_SUPPORTED)
        << "the adapter is not a converged adapter";
    EXPECT_EQ(RM_SetDebugTraces(LOCAL_HOST, 'j', 7), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_SetDebugTraces(LOCAL_HOST, 'k', 6), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_SetDebugTraces(LOCAL_HOST, 0x100 | 'j', 6), RM_STATUS_ERROR_MAL)
        << "valid arguments reach the management service, which does not exist on this host";
}

TEST_F(PortServices, ListsNvmeSubsystemsAndNamespaces)
{
    sim::Port& port = this->port(0xE300);
    const HBA_NAME name = wwpnOf(port), ANY_TARGET = {{0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF}};
    const auto list = makeEntryList(&RM_NvmeSubsystemList::count, 2);
    ASSERT_EQ(RM_GetNvmeSubsystemListLinux(LOCAL_HOST, name, ANY_TARGET, list.get()), RM_STATUS_OK);
    ASSERT_EQ(list->count, 1u);
    EXPECT_STREQ(list->entries[0].nqn, "nqn.2024-01.example:array");
    EXPECT_EQ(list->entries[0].targetPort, targetWwpn(port, 1));

    const auto map = makeEntryList(&RM_NvmeSubsystemNsMap::count, 2);
    strcpy(map->nqn, list->entries[0].nqn);
    ASSERT_EQ(RM_GetNvmeSubsystemNsMapping(LOCAL_HOST, name, 0, targetWwpn(port, 1), map.get()), RM_STATUS_OK);
    EXPECT_THAT((std::array{map->entries[0].namespaceId, map->entries[1].namespaceId}),
                testing::UnorderedElementsAre(1, 2));

    // The adapter does not support NVMe, or the port belongs to another host.
    EXPECT_EQ(RM_GetNvmeSubsystemListLinux(LOCAL_HOST, wwpnOf(this->port(0xF100)), ANY_TARGET, list.get()),
              RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(RM_GetNvmeSubsystemListLinux(LOCAL_HOST, remoteWwpnOf(port), ANY_TARGET, list.get()),
              RM_STATUS_ERROR_LOCAL_ONLY);
    EXPECT_EQ(RM_GetNvmeSubsystemListLinux(CIM_HOST, name, ANY_TARGET, list.get()), RM_STATUS_ERROR_LOCAL_ONLY);
    EXPECT_EQ(RM_DeleteNamespace(LOCAL_HOST, name, 0, 0, 0, 1, 1, 0), RM_STATUS_ERROR_NOT_SUPPORTED);
}
