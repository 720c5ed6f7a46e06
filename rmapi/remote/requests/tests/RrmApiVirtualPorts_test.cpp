// run: simhost --scenario none --net virtual-ports=10.37.0.1
#include <vector>

#include "RmCna.h"
#include "RmStorage.h"
#include "RmVirtualPorts.h"
#include "simulation/testing/CtTest.h"

namespace {

constexpr HBA_NAME FC_PORT = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 8}};  // of the second host, its board 8
constexpr HBA_NAME FIRST = {{0x28, 0, 0, 0, 0, 0, 0, 1}}, SECOND = {{0x28, 0, 0, 0, 0, 0, 0, 2}};

// A list with this room, and what a call must not touch behind it.
template <typename List, typename Entry>
class Room {
public:
    explicit Room(uint32_t room) : m_words((sizeof(List) + room * sizeof(Entry) + 7) / 8 + 1, GUARD)
    {
        list()->count = room;
    }
    ~Room() { EXPECT_EQ(m_words.back(), GUARD); }

    List* list() { return reinterpret_cast<List*>(m_words.data()); }
    uint32_t count() { return list()->count; }
    Entry& operator[](uint32_t i) { return list()->entries[i]; }

private:
    static constexpr uint64_t GUARD = 0xAAAAAAAAAAAAAAAA;
    std::vector<uint64_t> m_words;
};
using PortRoom = Room<RM_VPORT_LIST, RM_VPORT_ENTRY>;
using TargetRoom = Room<RM_VPORT_TARGET_LIST, RM_FcpScsiEntry>;
using FunctionRoom = Room<RM_VF_LIST, HBA_NAME>;

constexpr char SETUP[] =
    "adapterctl add-virtual-port 8 28:00:00:00:00:00:00:01\n"
    "adapterctl add-virtual-port 8 28:00:00:00:00:00:00:02\n"
    "adapterctl add-target 8 50:00:00:00:00:00:00:01 60\n"
    "adapterctl set 8 virtual-functions 3";

class RemoteVirtualPorts : public CtTest {
protected:
    sim::TestAgent agent{"virtual-ports=10.37.0.2", SETUP};
};

}  // namespace

TEST_F(RemoteVirtualPorts, AreListed)
{
    PortRoom ports(3);
    ASSERT_EQ(RM_VPList(agent.host(), FC_PORT, ports.list()), 0u);
    ASSERT_EQ(ports.count(), 2u);
    EXPECT_EQ(ports[0].wwpn, FIRST);
    EXPECT_EQ(ports[1].wwpn, SECOND);
    EXPECT_EQ(ports[1].wwnn, SECOND);
    EXPECT_EQ(ports[1].fcId, 0x2B2C2D01u);

    PortRoom one(1);
    for (const char* agents : {"normal", "tight"}) {  // with the entries that fit, and without
        agent.sendOrder(agents);
        one.list()->count = 1;
        EXPECT_EQ(RM_VPList(agent.host(), FC_PORT, one.list()), 7u) << agents;
        EXPECT_EQ(one.count(), 2u) << agents;
        EXPECT_EQ(one[0].fcId, ports[0].fcId);
    }
    EXPECT_EQ(RM_VPList(agent.host(), PORT, one.list()), 3u);
    EXPECT_EQ(RM_VPList(agent.host(), FC_PORT, nullptr), 186u);
    EXPECT_EQ(RM_VPList({{0xFE}}, FC_PORT, one.list()), 2u);
}

TEST_F(RemoteVirtualPorts, SeeTargetsPageByPage)
{
    TargetRoom targets(64);  // two storage ports with two disks each, and the one that was added
    ASSERT_EQ(RM_VPListTargets(agent.host(), FC_PORT, FIRST, targets.list()), 0u);
    ASSERT_EQ(targets.count(), 64u);
    EXPECT_EQ(targets[1].ScsiOSLun, 1u);
    EXPECT_EQ(targets[1].FcpLun, 0x0100u) << "as it travels";
    EXPECT_EQ(targets[3].ScsiTargetNumber, 1u);
    for (uint32_t lun = 0; lun < 60; ++lun)
        ASSERT_EQ(targets[4 + lun].ScsiOSLun, lun);
    EXPECT_EQ(targets[63].FcId, 0x500001u);
    EXPECT_EQ(targets[63].PortWWN, (HBA_NAME{{0x50, 0, 0, 0, 0, 0, 0, 1}}));
    EXPECT_EQ(std::string(targets[63].OSDeviceName, 7), "/dev/sd");

    std::vector<std::string> begins;
    for (const std::string& request : agent.receivedRequests())
        begins.push_back(formatHex(request.substr(144, 4)));
    EXPECT_EQ(begins, (std::vector<std::string>{"00000000", "0000001d", "0000003a"}));

    TargetRoom few(10);
    EXPECT_EQ(RM_VPListTargets(agent.host(), FC_PORT, FIRST, few.list()), 0u);
    EXPECT_EQ(few.count(), 10u);
    agent.sendOrder("tight");
    EXPECT_EQ(RM_VPListTargets(agent.host(), FC_PORT, FIRST, few.list()), 7u);
    EXPECT_EQ(few.count(), 64u);
    EXPECT_EQ(RM_VPListTargets(agent.host(), FC_PORT, PORT, few.list()), 126u) << "no virtual port";
    EXPECT_EQ(RM_VPListTargets(agent.host(), FC_PORT, FIRST, nullptr), 186u);
}

TEST_F(RemoteVirtualPorts, NeverFillMoreThanTheList)
{
    const std::string entry(48, '5'), target(608, '5');
    const struct {
        const char* what;
        std::string payload;
        uint32_t room;
        RM_STATUS status;
        uint32_t count;
    } ports[] = {
        {"as many as fit", "00000000 00000000 00000002" + entry + entry, 2, 0, 2},
        {"more", "00000000 00000000 00000002" + entry + entry, 1, 7, 2},
        {"more, of which those came that fit", "00000000 00000000 00000002" + entry, 1, 7, 2},
        {"more, and no room at all", "00000000 00000000 00000002" + entry + entry, 0, 7, 2},
        {"cut", "00000000 00000000 00000002" + entry + "5555", 2, 188, 2},
        {"fewer than it says", "00000000 00000000 ffffffff" + entry, 2, 188, 2},
        {"no number", "00000000 00000000", 2, 188, 2},
    };
    for (const auto& row : ports) {
        agent.sendOrder(formatAcceptOrder("1d7", row.payload));
        PortRoom list(row.room);
        EXPECT_EQ(RM_VPList(agent.host(), FC_PORT, list.list()), row.status) << row.what;
        EXPECT_EQ(list.count(), row.count) << row.what;
    }

    const struct {
        const char* what;
        std::string payload;
        RM_STATUS status;
        uint32_t count;
    } targets[] = {
        {"three pages of two", "00000000 00000000 80000002 00000000" + target + target, 0, 5},
        {"the last page", "00000000 00000000 00000002 00000000" + target + target, 0, 2},
        {"an empty page that promises more", "00000000 00000000 80000000 00000000", 0, 0},
        {"one that ends with its number", "00000000 00000000 00000000", 0, 0},
        {"one that does, and promises more", "00000000 00000000 80000000", 0, 0},
        {"fewer than it says", "00000000 00000000 00000002 00000000" + target, 188, 0},
        {"no number", "00000000 00000000", 188, 0},
    };
    for (const auto& row : targets) {
        agent.sendOrder(formatAcceptOrder("1d8", row.payload));
        TargetRoom list(5);
        EXPECT_EQ(RM_VPListTargets(agent.host(), FC_PORT, FIRST, list.list()), row.status) << row.what;
        EXPECT_EQ(list.count(), row.count) << row.what;
    }
    agent.sendOrder(formatAcceptOrder("1d8", "00000000 00000000 00000000"));
    agent.sendOrder("after 1d8 2");
    TargetRoom all(64);
    EXPECT_EQ(RM_VPListTargets(agent.host(), FC_PORT, FIRST, all.list()), 0u);
    EXPECT_EQ(all.count(), 58u) << "those of the pages before an empty one";
}

TEST_F(RemoteVirtualPorts, RefusalsAreNeverSuccess)
{
    const struct {
        const char *ports, *targets;
        RM_STATUS status;
    } rows[] = {
        {"1 0 0", "1 0 0", 2},  // an older agent
        {"ff 0 0", "ff 0 0", 1},
        {"ff 0 0 140 64", "ff 0 0 120 64", 100},
        {"16 0 0", "16 0 0", 188},  // too small, but for what?
    };
    for (const auto& row : rows) {
        agent.sendOrder(std::string("refuse 1d7 ") + row.ports);
        agent.sendOrder(std::string("refuse 1d8 ") + row.targets);
        PortRoom ports(1);
        TargetRoom targets(1);
        EXPECT_EQ(RM_VPList(agent.host(), FC_PORT, ports.list()), row.status) << row.ports;
        EXPECT_EQ(RM_VPListTargets(agent.host(), FC_PORT, FIRST, targets.list()), row.status) << row.targets;
    }
}

TEST_F(RemoteVirtualPorts, FunctionsAreListed)
{
    FunctionRoom functions(4);
    ASSERT_EQ(RM_GetVirtualFunctionList(agent.host(), FC_PORT, functions.list()), 0u);
    ASSERT_EQ(functions.count(), 3u);
    EXPECT_EQ(functions[2], (HBA_NAME{{0x02, 0, 0, 0, 0, 2}}));

    FunctionRoom few(2), none(0);
    EXPECT_EQ(RM_GetVirtualFunctionList(agent.host(), FC_PORT, few.list()), 191u);
    EXPECT_EQ(few.count(), 3u);
    agent.sendOrder("tight");
    few.list()->count = 2;
    EXPECT_EQ(RM_GetVirtualFunctionList(agent.host(), FC_PORT, few.list()), 7u);
    EXPECT_EQ(few.count(), 3u);
    EXPECT_EQ(RM_GetVirtualFunctionList(agent.host(), PORT, few.list()), 251u);
    EXPECT_EQ(RM_GetVirtualFunctionList(agent.host(), FC_PORT, none.list()), 4u);
    EXPECT_EQ(RM_GetVirtualFunctionList(agent.host(), FC_PORT, nullptr), 4u);
    agent.sendOrder("refuse 501 1 0 0");
    EXPECT_EQ(RM_GetVirtualFunctionList(agent.host(), FC_PORT, few.list()), 2u);

    agent.sendOrder("normal");
    agent.sendOrder("surplus 2");  // three functions, said to be five
    EXPECT_EQ(RM_GetVirtualFunctionList(agent.host(), FC_PORT, FunctionRoom(4).list()), 188u);
}

TEST_F(RemoteVirtualPorts, AReplyNeedHoldOnlyTheFunctionsThatFit)
{
    for (const size_t sent : {4, 6}) {
        const std::string header(2 * (248 - 104), '0'), entries(2 * 8 * sent, '7');
        agent.sendOrder(formatAcceptOrder("501", header + "00000006" + entries));
        FunctionRoom functions(4);
        EXPECT_EQ(RM_GetVirtualFunctionList(agent.host(), FC_PORT, functions.list()), 191u) << sent;
        EXPECT_EQ(functions.count(), 6u);
        EXPECT_EQ(formatHex(functions[3]), "7777777777777777");
    }
}
