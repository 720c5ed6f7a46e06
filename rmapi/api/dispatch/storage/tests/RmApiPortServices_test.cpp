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
    // The status, the driver's value, the number of levels and the levels.
    std::array<uint32_t, 6> read(HBA_NAME port) const
    {
        _RM_PRIORITY_LEVEL_LIST list{.driverValue = 77};
        const RM_STATUS status = RM_GetPriorityLevelList(host, port, &list);
        return {status, list.driverValue, list.levelCount, list.levels[0], list.levels[1], list.levels[2]};
    }
    HBA_NAME twin(const sim::Port& port) const { return isLocal() ? wwpnOf(port) : remoteWwpnOf(port); }
};
ON_EITHER_HOST(PriorityLevels);

using Services = TwoHostsTest;

}  // namespace

TEST_P(PriorityLevels, ComeWithTheDriversValue)
{
    choosePort(0xE200, {"link 1 down", "set 4 fabric.priority-levels 0"});
    const HBA_NAME withoutLink = twin(port(0xE200, 1));
    ASSERT_EQ(RM_SetDriverParam(host, name, "VOzudPriority=5", 0), 0u);
    ASSERT_EQ(RM_SetDriverParam(host, withoutLink, "VOzudPriority=6", 0), 0u);
    EXPECT_THAT(read(name), ElementsAre(0, 5, 3, 1, 2, 3));
    EXPECT_THAT(read(withoutLink), ElementsAre(351, 6, 0, 0, 0, 0));
    EXPECT_THAT(read(twin(port(0xE300))), ElementsAre(0, 0, 0, 0, 0, 0)) << "neither driver nor fabric has any";
    EXPECT_THAT(read(twin(port(0xF100))), ElementsAre(248, 77, 0, 0, 0, 0));
    if (isLocal())
        return;

    agent->sendOrder("surplus 2");
    EXPECT_THAT(read(name), ElementsAre(0, 5, 3, 1, 2, 3));
    agent->sendOrder(formatAcceptOrder("750", std::string(2 * 168, '1')));
    EXPECT_THAT(read(name), ElementsAre(2, 77, 0, 0, 0, 0)) << "a reply in the older form";
}

TEST_P(PriorityLevels, ASwitchThatKnowsNoneLeavesTheDriversValue)
{
    choosePort(0xE200, {"set 0 fabric.objects 0"});
    ASSERT_EQ(RM_SetDriverParam(host, name, "VOzudPriority=5", 0), 0u);
    EXPECT_THAT(read(name), ElementsAre(376, 5, 0, 0, 0, 0));
}

TEST_F(Services, BootBiosOfASecuredHostChangesAfterALogin)
{
    const HBA_NAME host = startRemoteHost(
        "useradd -M -G vtmadmin admin && echo admin:s3cret | chpasswd\n"
        "useradd -M -G vtmuser guest && echo guest:s3cret | chpasswd\n"
        "echo SecureManagement:enabled >>" MAIN_SETTINGS_FILE);
    const HBA_NAME name = remoteWwpnOf(port(0xE200));
    const auto state = [&] {
        alignas(8) uint8_t block[8192];
        uint32_t size = sizeof block;
        uint16_t length;
        EXPECT_EQ(RM_GetHBAAttributes(host, name, reinterpret_cast<RM_AttributeBlock*>(block), &size), 0u);
        return loadLe<uint32_t>(RM_GetAttributeValue(block, BootBiosState, &length, &size));
    };
    addAccount("admin", "-G vtmadmin", "s3cret");
    addAccount("guest", "-G vtmuser", "s3cret");
    replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", "enabled");
    ASSERT_EQ(SM_Init(), 0u);

    uint32_t group = 0;
    ASSERT_EQ(RM_AuthenticateUser("admin", "s3cret", &group), 0u);
    EXPECT_EQ(group, 4u);
    for (const uint32_t wanted : {0, 1}) {
        EXPECT_EQ(RM_SetBootBiosState(host, name, wanted), 0u);
        EXPECT_EQ(state(), wanted);
    }
    EXPECT_EQ(RM_SetNetbootParams(host, name, 1, "PXE"), 251u) << "no converged function";
    ASSERT_EQ(RM_AuthenticateUser("guest", "s3cret", &group), 0u);
    EXPECT_EQ(RM_SetBootBiosState(host, name, 0), 181u);
    EXPECT_EQ(state(), 1u);
    EXPECT_EQ(RM_AuthenticateUser("admin", nullptr, &group), 4u);

    replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", "disabled");
    SM_Init();
}

TEST_F(Services, HostRegistersWithItsManagementHostAndLeavesIt)
{
    const HBA_NAME host = startRemoteHost();
    char self[256] = "";
    gethostname(self, sizeof self);
    EXPECT_EQ(RM_RegisterMgmtHost("10.60.0.2", 80, 0), 4u);
    EXPECT_EQ(RM_RegisterMgmtHost("10.60.0.2", 0, 0), 0u);
    EXPECT_EQ(agent->query("hosts"), self + std::string("\n"));
    EXPECT_EQ(RM_RegisterMgmtHost("10.60.0.2", 0, 2), 0u);
    EXPECT_EQ(agent->query("hosts"), "");

    RM_TestRecord echo{.length = 16, .compareLength = 16, .sequence = 5};
    EXPECT_EQ(RM_Test(host, {}, &echo, 0, 0, 0), 0u);
    EXPECT_EQ(echo.sequence, 6);
}

TEST_F(Services, AHotAdapterIsHeardOf)
{
    static std::promise<PortEventRecord> heard;
    const CNA_PortEventType_s type = PORT_EVENT_TEMPERATURE;
    const PortEventCallback callback = [](HBA_NAME, CNA_PortEventType_s, void* data, uint32_t) {
        heard.set_value(*static_cast<PortEventRecord*>(data));
    };
    sim::Port& port = this->port(0xE200);
    void* handle = nullptr;
    EXPECT_EQ(RM_RegisterForAdapterPortEvents(callback, wwpnOf(port), nullptr, &handle), 4u);
    ASSERT_EQ(RM_RegisterForAdapterPortEvents(callback, wwpnOf(port), &type, &handle), 0u);
    sim::setTemperature(port, 95, false);
    auto event = heard.get_future();
    ASSERT_EQ(event.wait_for(std::chrono::seconds(30)), std::future_status::ready);
    const PortEventRecord record = event.get();
    EXPECT_EQ(record.port, wwpnOf(port));
    EXPECT_EQ(record.kind, PortEventKind{PORT_TEMPERATURE});
    EXPECT_EQ(RM_UnRegisterForAdapterPortEvents(handle), 0u);
    EXPECT_EQ(RM_UnRegisterForAdapterPortEvents(handle), 1u);
}

TEST_F(Services, PciWindowShowsOnlyWhatThePortAllows)
{
    const struct {
        uint16_t kind;
        int32_t offset, count;
        RM_STATUS status;
    } rows[] = {
        {0xE200, 0, 33, 29}, {0xE200, 0, -4, 4}, {0xE200, -4, 4, 4}, {0xE200, 64, 32, 0},
        {0xE100, 64, 4, 1},  {0xE100, 60, 4, 0}, {0xE200, 0, 4, 0},
    };
    uint16_t window[16] = {};
    for (const auto& row : rows)
        EXPECT_EQ(RM_GetPCIConfigInfo(LOCAL_HOST, wwpnOf(port(row.kind)), window, sizeof window, row.offset, row.count),
                  row.status)
            << row.offset << " " << row.count;
    EXPECT_EQ(window[1], 0xE200);

    inventory.GetHbaPortObject(wwpnOf(port(0xE200)))->m_Features[FEATURE_PCIREGS] = 0;
    EXPECT_EQ(RM_GetPCIConfigInfo(LOCAL_HOST, wwpnOf(port(0xE200)), window, sizeof window, 0, 4), 251u);
    EXPECT_EQ(RM_GetPCIConfigInfo(LOCAL_HOST, remoteWwpnOf(port(0xE200)), window, sizeof window, 0, 4), 2u);
}

TEST_F(Services, SomeCallsServeOnlyThisHost)
{
    const HBA_NAME here = wwpnOf(port(0xE200)), there = remoteWwpnOf(port(0xE200));
    EXPECT_EQ(RM_UpdateTargetMode(here), 0u);
    EXPECT_EQ(RM_UpdateTargetMode(there), 122u);
    EXPECT_EQ(RM_SecretCommand(LOCAL_HOST, there, 3, 0, 0, 0), 2u);
    EXPECT_EQ(RM_RunFwCli(LOCAL_HOST, here, "version", "text"), 2u) << "no converged adapter";
    EXPECT_EQ(RM_SetDebugTraces(LOCAL_HOST, 'j', 7), 4u);
    EXPECT_EQ(RM_SetDebugTraces(LOCAL_HOST, 'k', 6), 4u);
    EXPECT_EQ(RM_SetDebugTraces(LOCAL_HOST, 0x100 | 'j', 6), 114u) << "it reaches the service, which is not there";
}

TEST_F(Services, NvmeSubsystemsAndNamespacesOfAPort)
{
    sim::Port& port = this->port(0xE300);
    const HBA_NAME name = wwpnOf(port), any = {{0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF}};
    const auto list = makeEntryList(&RM_NvmeSubsystemList::count, 2);
    ASSERT_EQ(RM_GetNvmeSubsystemListLinux(LOCAL_HOST, name, any, list.get()), 0u);
    ASSERT_EQ(list->count, 1u);
    EXPECT_STREQ(list->entries[0].nqn, "nqn.2024-01.example:array");
    EXPECT_EQ(list->entries[0].targetPort, targetWwpn(port, 1));

    const auto map = makeEntryList(&RM_NvmeSubsystemNsMap::count, 2);
    strcpy(map->nqn, list->entries[0].nqn);
    ASSERT_EQ(RM_GetNvmeSubsystemNsMapping(LOCAL_HOST, name, 0, targetWwpn(port, 1), map.get()), 0u);
    EXPECT_THAT((std::array{map->entries[0].namespaceId, map->entries[1].namespaceId}),
                testing::UnorderedElementsAre(1, 2));

    EXPECT_EQ(RM_GetNvmeSubsystemListLinux(LOCAL_HOST, wwpnOf(this->port(0xF100)), any, list.get()), 2u);
    EXPECT_EQ(RM_GetNvmeSubsystemListLinux(LOCAL_HOST, remoteWwpnOf(port), any, list.get()), 122u);
    EXPECT_EQ(RM_GetNvmeSubsystemListLinux(CIM_HOST, name, any, list.get()), 122u);
    EXPECT_EQ(RM_DeleteNamespace(LOCAL_HOST, name, 0, 0, 0, 1, 1, 0), 2u);
}
