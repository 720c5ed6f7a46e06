// run: simhost --scenario none --net vports-remote=10.81.0.1
// Virtual ports and virtual machines of another host.
#include "RmVirtualMachines.h"
#include "rmapi/config/vports/tests/VirtualPortsTest.h"
#include "simulation/testing/CtTest.h"

namespace {

constexpr HBA_NAME FC_PORT = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 8}};  // of the second host, its board 8

class OtherHost : public CtTest {
protected:
    OtherHost() { agent.sendOrder("normal"); }

    static const sim::TestAgent& startedOnce()
    {
        static const sim::TestAgent agent("vports-remote=10.81.0.2", "adapterctl set 8 virtual-machines 40");
        return agent;
    }
    std::string lastPayload() const { return agent.receivedRequests().back().substr(104); }

    const sim::TestAgent& agent = startedOnce();
    const HBA_NAME host = agent.host();
};
using RemoteVports = OtherHost;
using VirtualMachines = OtherHost;

// A page of so many identifiers that fill their fields.
std::string page(const std::string& count, size_t entries, const std::string& behind = "")
{
    return formatAcceptOrder("203", "00000000 00000000" + count + std::string(entries * 1024, '7') + behind);
}

}  // namespace

TEST_F(RemoteVports, AreCreatedReadAndDeleted)
{
    RM_VPORT_ATTRIBUTES made = virtualPortAttributes(1), read{.version = 3};
    made.fcId = 0x01020304;
    made.driverValue = made.driverValue2 = 0x1122334455667788;
    ASSERT_EQ(RM_VPCreate(host, FC_PORT, &made, std::string(300, 'n').c_str()), 0u);
    const std::string sent = lastPayload();
    EXPECT_EQ(sent.size(), 468u);
    EXPECT_EQ(sent.substr(24 + 280, 28), parseHex("01020304 00000000 1122334455667788 00000000 8877665544332211"));
    EXPECT_EQ(std::string(made.name), std::string(99, 'n'));

    ASSERT_EQ(RM_VPGetAttributes(host, FC_PORT, virtualWwpn(1), &read), 0u);
    EXPECT_EQ(read.wwnn, virtualPortAttributes(1).wwnn);
    EXPECT_EQ(read.fcId, 0x14151617u);
    EXPECT_EQ(read.flags, 0x19);
    EXPECT_EQ(uint64_t(read.driverValue), 0x1B1C1D1E1F202122u);
    EXPECT_EQ(uint64_t(read.driverValue2), 0x232425262728292Au);
    EXPECT_EQ(read.readiness, 0xFFu);
    EXPECT_EQ(RM_VPCreate(host, FC_PORT, &made, ""), 237u);

    HBA_NAME wwpn{}, wwnn{};
    ASSERT_EQ(RM_VPAutoGenGetNext(host, FC_PORT, &wwpn, &wwnn), 0u);
    ASSERT_EQ(RM_VPAutoGenCreate(host, FC_PORT, &made, "generated"), 0u);
    EXPECT_EQ(made.wwnn, wwnn);
    EXPECT_EQ(listVirtualPorts(host, FC_PORT), (std::vector{virtualWwpn(1), wwpn}));

    uint32_t readiness = 0;
    int32_t supported = 0;
    EXPECT_EQ(RM_VPReadyStatus(host, FC_PORT, &readiness, &supported), 0u);
    EXPECT_EQ(readiness, 0xFFu);
    EXPECT_EQ(supported, 1);

    EXPECT_EQ(RM_VPDelete(host, FC_PORT, wwpn), 0u);
    EXPECT_EQ(RM_VPDelete(host, FC_PORT, virtualWwpn(1)), 0u);
    EXPECT_EQ(RM_VPDelete(host, FC_PORT, virtualWwpn(1)), 126u);
}

TEST_F(RemoteVports, RefusalsAndShortRepliesAreNeverSuccess)
{
    RM_VPORT_ATTRIBUTES record = virtualPortAttributes(7);
    uint32_t readiness;
    int32_t supported;
    const std::pair<std::string, std::function<RM_STATUS(HBA_NAME)>> calls[] = {
        {"1d5", [&](HBA_NAME port) { return RM_VPCreate(host, port, &record, ""); }},
        {"1dc", [&](HBA_NAME port) { return RM_VPAutoGenCreate(host, port, &record, ""); }},
        {"1dd", [&](HBA_NAME port) { return RM_VPGetAttributes(host, port, virtualWwpn(7), &record); }},
        {"1db", [&](HBA_NAME port) { return RM_VPAutoGenGetNext(host, port, &record.wwpn, &record.wwnn); }},
        {"1de", [&](HBA_NAME port) { return RM_VPReadyStatus(host, port, &readiness, &supported); }},
        {"1d6", [&](HBA_NAME port) { return RM_VPDelete(host, port, virtualWwpn(7)); }},
    };
    for (const auto& [opcode, call] : calls) {
        SCOPED_TRACE(opcode);
        EXPECT_EQ(call(PORT), 3u);
        agent.sendOrder("refuse " + opcode + " 1 0 0");
        EXPECT_EQ(call(FC_PORT), 2u);
        agent.sendOrder("refuse " + opcode + " ff 0 0");
        EXPECT_EQ(call(FC_PORT), 1u);
        agent.sendOrder("normal");
        agent.sendOrder(formatAcceptOrder(opcode, "00000000 00000000 77777777 77"));
        EXPECT_EQ(call(FC_PORT), opcode == "1d6" ? 0u : 188u);
        EXPECT_EQ(record.wwpn, virtualWwpn(7));
    }

    agent.sendOrder("normal");
    EXPECT_EQ(RM_VPCreate(host, FC_PORT, &record, nullptr), 186u);
    EXPECT_EQ(RM_VPAutoGenCreate(host, FC_PORT, nullptr, ""), 186u);
    EXPECT_EQ(RM_VPGetAttributes(host, FC_PORT, PORT, nullptr), 186u);
    EXPECT_EQ(RM_VPAutoGenGetNext(host, FC_PORT, nullptr, &record.wwnn), 186u);
    EXPECT_EQ(RM_VPReadyStatus(host, FC_PORT, &readiness, nullptr), 186u);
    EXPECT_TRUE(agent.receivedRequests().empty());
}

TEST_F(VirtualMachines, AreListedInPages)
{
    const struct {
        uint32_t room;
        RM_STATUS status;
        std::vector<std::string> asked;  // count and index
    } rows[] = {
        {0, 7, {"0000000000000000"}},
        {1, 7, {"0000000100000000"}},
        {17, 7, {"0000001100000000"}},
        {18, 7, {"0001001100000000"}},
        {40, 0, {"0001002700000000", "0001001600000011", "0001000500000022"}},
        {50, 0, {"0001003100000000", "0001002000000011", "0001000f00000022", "0001000900000028"}},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.room);
        agent.sendOrder("forget");
        ListBuffer<RM_VM_LIST> list(row.room);
        EXPECT_EQ(RM_ListVM(host, FC_PORT, list.get()), row.status);
        ASSERT_EQ(list->count, 40u);
        for (uint32_t i = 0; row.status == 0 && i < list->count; ++i)
            EXPECT_EQ(list->entries[i].text, L"vm" + std::to_wstring(i));
        std::vector<std::string> asked;
        for (const std::string& request : agent.receivedRequests())
            asked.push_back(formatHex(request.substr(104 + 16, 4) + request.substr(104 + 540, 4)));
        EXPECT_EQ(asked, row.asked);
    }
}

TEST_F(VirtualMachines, NeverFillMoreThanTheList)
{
    const struct {
        const char* what;
        std::string order;
        uint32_t room;
        RM_STATUS status;
        uint32_t count;
    } rows[] = {
        {"one without room", page("00000001", 1), 0, 7, 1},
        {"none", page("00000000", 0), 0, 0, 0},
        {"fewer than it says", page("00000002", 1), 2, 188, 2},
        {"no count", page("", 0), 2, 188, 2},
        {"a plain answer to a paged request", page("00000002", 2), 20, 0, 2},
        {"the second page reaches beyond the room", page("00010010", 17), 20, 7, 34},
        {"a page with fewer than it says", page("00010010", 16), 20, 188, 0},
        {"a page of thousands of millions", page("ffffffff", 17), 20, 7, 0xFFFF0000},
        {"one entry behind the room", page("00010000", 1, "00000014"), 20, 1, 0},
        {"one entry behind a gap", page("00010000", 1, "00000005"), 20, 188, 0},
        {"always the first entry", page("00010000", 1, "00000000"), 20, 0, 1},
        {"too small, but for what?", "refuse 203 16 0 0", 1, 188, 1},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        agent.sendOrder("normal");
        agent.sendOrder(row.order);
        ListBuffer<RM_VM_LIST> list(row.room);
        EXPECT_EQ(RM_ListVM(host, FC_PORT, list.get()), row.status);
        ASSERT_EQ(list->count, row.count);
        for (uint32_t i = 0; row.status == 0 && i < list->count; ++i)
            EXPECT_EQ(wcslen(list->entries[i].text), 127u);
    }
}

TEST_F(VirtualMachines, TellOfThemselvesAndTheirPorts)
{
    RM_VM_HOST_INFO hypervisor;
    ASSERT_EQ(RM_VMGetHostInfo(host, FC_PORT, &hypervisor), 0u);
    EXPECT_STREQ(hypervisor.texts[2], L"7.0");
    EXPECT_EQ(hypervisor.number, 40u);

    RM_VM_INFO info;
    ASSERT_EQ(RM_GetVMInfo(host, FC_PORT, L"vm2", &info), 0u);
    EXPECT_EQ((std::vector{info.number, info.host.number, info.memory, info.state}),
              (std::vector{102u, 40u, 3072u, 5u}));
    EXPECT_STREQ(info.name, L"vm2");
    EXPECT_STREQ(info.guestOs, L"Guest");
    EXPECT_EQ(RM_GetVMInfo(host, FC_PORT, std::wstring(127, 'x').c_str(), &info), 72u);
    EXPECT_EQ(RM_GetVMInfo(host, FC_PORT, std::wstring(128, 'x').c_str(), &info), 4u);

    for (const uint32_t room : {0, 2, 5}) {
        ListBuffer<RM_VPORT_LIST> ports(room);
        ASSERT_EQ(RM_GetVPortFromVM(host, FC_PORT, "vm2", ports.get()), 0u);
        ASSERT_EQ(ports->count, std::min(room, 3u));
        for (uint32_t i = 0; i < ports->count; ++i) {
            const RM_VPORT_KEY key{{FC_PORT, ports->entries[i].wwpn}};
            RM_VM_NAME owner;
            ASSERT_EQ(RM_GetVMFromVPort(host, FC_PORT, &key, &owner), 0u);
            EXPECT_STREQ(owner.name, "vm2");
        }
    }
    ListBuffer<RM_VPORT_LIST> ports(1);
    EXPECT_EQ(RM_GetVPortFromVM(host, FC_PORT, std::string(539, 'x').c_str(), ports.get()), 72u);
    EXPECT_EQ(RM_GetVPortFromVM(host, FC_PORT, std::string(540, 'x').c_str(), ports.get()), 4u);
    EXPECT_EQ(RM_GetVPortFromVM(host, FC_PORT, nullptr, ports.get()), 186u);
    EXPECT_EQ(RM_GetVMFromVPort(host, FC_PORT, nullptr, nullptr), 186u);

    agent.sendOrder(formatAcceptOrder("204", std::string(2 * (8 + 1296), '7')));
    ASSERT_EQ(RM_GetVMInfo(host, FC_PORT, L"vm2", &info), 0u);
    EXPECT_EQ(wcslen(info.host.texts[0]) + wcslen(info.name) + wcslen(info.guestOs), 3 * 63u);
    agent.sendOrder("length 883");
    EXPECT_EQ(RM_VMGetHostInfo(host, FC_PORT, &hypervisor), 188u);
    EXPECT_EQ(LRM_ListVM(FC_PORT, ListBuffer<RM_VM_LIST>(1).get()), 2u);
}
