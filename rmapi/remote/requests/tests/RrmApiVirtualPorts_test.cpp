// run: simhost --scenario none --net virtual-ports=10.37.0.1
#include <vector>

#include "RmCna.h"
#include "RmStorage.h"
#include "RmVirtualPorts.h"
#include "simulation/testing/CtTest.h"

namespace {

constexpr HBA_NAME FC_PORT = {
    {0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 8}};  // a port of the remote host, with the board number 8
constexpr HBA_NAME FIRST = {{0x28, 0, 0, 0, 0, 0, 0, 1}}, SECOND = {{0x28, 0, 0, 0, 0, 0, 0, 2}};

// A list with the given capacity, and a guard value behind the list. The destructor checks that the value is unchanged.
template <typename List, typename Entry>
class ListWithGuard {
public:
    explicit ListWithGuard(uint32_t capacity) : m_words((sizeof(List) + capacity * sizeof(Entry) + 7) / 8 + 1, GUARD)
    {
        list()->count = capacity;
    }
    ~ListWithGuard() { EXPECT_EQ(m_words.back(), GUARD); }

    List* list() { return reinterpret_cast<List*>(m_words.data()); }
    uint32_t count() { return list()->count; }
    Entry& operator[](uint32_t i) { return list()->entries[i]; }

private:
    static constexpr uint64_t GUARD = 0xAAAAAAAAAAAAAAAA;
    std::vector<uint64_t> m_words;
};
using PortList = ListWithGuard<RM_VPORT_LIST, RM_VPORT_ENTRY>;
using TargetList = ListWithGuard<RM_VPORT_TARGET_LIST, RM_FcpScsiEntry>;
using FunctionList = ListWithGuard<RM_VF_LIST, HBA_NAME>;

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

TEST_F(RemoteVirtualPorts, ListsVirtualPorts)
{
    PortList ports(3);
    ASSERT_EQ(RM_VPList(agent.host(), FC_PORT, ports.list()), RM_STATUS_OK);
    ASSERT_EQ(ports.count(), 2u);
    EXPECT_EQ(ports[0].wwpn, FIRST);
    EXPECT_EQ(ports[1].wwpn, SECOND);
    EXPECT_EQ(ports[1].wwnn, SECOND);
    EXPECT_EQ(ports[1].fcId, 0x2B2C2D01u);

    // The list is too small. A normal agent sends the entries that fit; with the order "tight" it sends only the count.
    PortList one(1);
    for (const char* mode : {"normal", "tight"}) {
        agent.sendOrder(mode);
        one.list()->count = 1;
        EXPECT_EQ(RM_VPList(agent.host(), FC_PORT, one.list()), RM_STATUS_ERROR_MORE_DATA) << mode;
        EXPECT_EQ(one.count(), 2u) << mode;
        EXPECT_EQ(one[0].fcId, ports[0].fcId);
    }

    // An unknown port, a null pointer, and a host that is not an out-of-band host
    EXPECT_EQ(RM_VPList(agent.host(), PORT, one.list()), RM_STATUS_ERROR_INVALID_HANDLE);
    EXPECT_EQ(RM_VPList(agent.host(), FC_PORT, nullptr), RM_STATUS_ERROR_NULL_BUFFER);
    EXPECT_EQ(RM_VPList({{0xFE}}, FC_PORT, one.list()), RM_STATUS_ERROR_NOT_SUPPORTED);
}

TEST_F(RemoteVirtualPorts, ListsTargetsInPages)
{
    // There are two storage ports with two disks each, and one with 60 disks, which SETUP has added.
    TargetList targets(64);
    ASSERT_EQ(RM_VPListTargets(agent.host(), FC_PORT, FIRST, targets.list()), RM_STATUS_OK);
    ASSERT_EQ(targets.count(), 64u);
    EXPECT_EQ(targets[1].ScsiOSLun, 1u);
    EXPECT_EQ(targets[1].FcpLun, 0x0100u) << "the byte order of this field must not be converted";
    EXPECT_EQ(targets[3].ScsiTargetNumber, 1u);
    for (uint32_t lun = 0; lun < 60; ++lun)
        ASSERT_EQ(targets[4 + lun].ScsiOSLun, lun);
    EXPECT_EQ(targets[63].FcId, 0x500001u);
    EXPECT_EQ(targets[63].PortWWN, (HBA_NAME{{0x50, 0, 0, 0, 0, 0, 0, 1}}));
    EXPECT_EQ(std::string(targets[63].OSDeviceName, 7), "/dev/sd");

    // Each request contains the index of its first target.
    std::vector<std::string> firstIndices;
    for (const std::string& request : agent.receivedRequests())
        firstIndices.push_back(formatHex(request.substr(144, 4)));
    EXPECT_EQ(firstIndices, (std::vector<std::string>{"00000000", "0000001d", "0000003a"}));

    // The list is too small. A normal agent sends the entries that fit; with the order "tight" it sends only the count.
    TargetList few(10);
    EXPECT_EQ(RM_VPListTargets(agent.host(), FC_PORT, FIRST, few.list()), RM_STATUS_OK);
    EXPECT_EQ(few.count(), 10u);
    agent.sendOrder("tight");
    EXPECT_EQ(RM_VPListTargets(agent.host(), FC_PORT, FIRST, few.list()), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(few.count(), 64u);

    // An unknown virtual port and a null pointer are refused.
    EXPECT_EQ(RM_VPListTargets(agent.host(), FC_PORT, PORT, few.list()), RM_STATUS_ERROR_VIRTUAL_WWPN);
    EXPECT_EQ(RM_VPListTargets(agent.host(), FC_PORT, FIRST, nullptr), RM_STATUS_ERROR_NULL_BUFFER);
}

TEST_F(RemoteVirtualPorts, ChecksTheCountsOfReplies)
{
    const std::string entry(48, '5'), target(608, '5');
    const struct {
        const char* what;
        std::string payload;
        uint32_t capacity;
        RM_STATUS status;
        uint32_t count;
    } ports[] = {
        {.what = "as many entries as fit",
         .payload = "00000000 00000000 00000002" + entry + entry,
         .capacity = 2,
         .status = RM_STATUS_OK,
         .count = 2},
        {.what = "more entries than fit",
         .payload = "00000000 00000000 00000002" + entry + entry,
         .capacity = 1,
         .status = RM_STATUS_ERROR_MORE_DATA,
         .count = 2},
        {.what = "a larger count, but only the entries that fit",
         .payload = "00000000 00000000 00000002" + entry,
         .capacity = 1,
         .status = RM_STATUS_ERROR_MORE_DATA,
         .count = 2},
        {.what = "a list with the capacity 0",
         .payload = "00000000 00000000 00000002" + entry + entry,
         .capacity = 0,
         .status = RM_STATUS_ERROR_MORE_DATA,
         .count = 2},
        {.what = "a reply that ends within an entry",
         .payload = "00000000 00000000 00000002" + entry + "5555",
         .capacity = 2,
         .status = RM_STATUS_ERROR_BAD_DATA,
         .count = 2},
        {.what = "fewer entries than the count says",
         .payload = "00000000 00000000 ffffffff" + entry,
         .capacity = 2,
         .status = RM_STATUS_ERROR_BAD_DATA,
         .count = 2},
        {.what = "a reply without a count",
         .payload = "00000000 00000000",
         .capacity = 2,
         .status = RM_STATUS_ERROR_BAD_DATA,
         .count = 2},
    };
    for (const auto& row : ports) {
        agent.sendOrder(formatAcceptOrder("1d7", row.payload));
        PortList list(row.capacity);
        EXPECT_EQ(RM_VPList(agent.host(), FC_PORT, list.list()), row.status) << row.what;
        EXPECT_EQ(list.count(), row.count) << row.what;
    }

    const struct {
        const char* what;
        std::string payload;
        RM_STATUS status;
        uint32_t count;
    } targets[] = {
        {.what = "three pages with two entries each",
         .payload = "00000000 00000000 80000002 00000000" + target + target,
         .status = RM_STATUS_OK,
         .count = 5},
        {.what = "the last page",
         .payload = "00000000 00000000 00000002 00000000" + target + target,
         .status = RM_STATUS_OK,
         .count = 2},
        {.what = "an empty page that announces further pages",
         .payload = "00000000 00000000 80000000 00000000",
         .status = RM_STATUS_OK,
         .count = 0},
        {.what = "an empty page that ends behind its count",
         .payload = "00000000 00000000 00000000",
         .status = RM_STATUS_OK,
         .count = 0},
        {.what = "an empty page that ends behind its count and announces further pages",
         .payload = "00000000 00000000 80000000",
         .status = RM_STATUS_OK,
         .count = 0},
        {.what = "fewer entries than the count says",
         .payload = "00000000 00000000 00000002 00000000" + target,
         .status = RM_STATUS_ERROR_BAD_DATA,
         .count = 0},
        {.what = "a reply without a count",
         .payload = "00000000 00000000",
         .status = RM_STATUS_ERROR_BAD_DATA,
         .count = 0},
    };
    for (const auto& row : targets) {
        agent.sendOrder(formatAcceptOrder("1d8", row.payload));
        TargetList list(5);
        EXPECT_EQ(RM_VPListTargets(agent.host(), FC_PORT, FIRST, list.list()), row.status) << row.what;
        EXPECT_EQ(list.count(), row.count) << row.what;
    }

    // The third page is empty.
    agent.sendOrder(formatAcceptOrder("1d8", "00000000 00000000 00000000"));
    agent.sendOrder("after 1d8 2");
    TargetList all(64);
    EXPECT_EQ(RM_VPListTargets(agent.host(), FC_PORT, FIRST, all.list()), RM_STATUS_OK);
    EXPECT_EQ(all.count(), 58u) << "the entries of the first two pages must remain";
}

TEST_F(RemoteVirtualPorts, NeverReportsARefusalAsSuccess)
{
    const struct {
        // The refusals of the two requests: reason, explanation, vendor byte, and a word at a position of the reply
        const char *ports, *targets;
        RM_STATUS status;
    } rows[] = {
        {"1 0 0", "1 0 0", RM_STATUS_ERROR_NOT_SUPPORTED},  // the agent does not support the request
        {"ff 0 0", "ff 0 0", RM_STATUS_ERROR},
        {"ff 0 0 140 64", "ff 0 0 120 64", RM_STATUS_ERROR_NPIV_DISABLED},
        // The list is too small, but the reply does not contain the needed capacity.
        {"16 0 0", "16 0 0", RM_STATUS_ERROR_BAD_DATA},
    };
    for (const auto& row : rows) {
        agent.sendOrder(std::string("refuse 1d7 ") + row.ports);
        agent.sendOrder(std::string("refuse 1d8 ") + row.targets);
        PortList ports(1);
        TargetList targets(1);
        EXPECT_EQ(RM_VPList(agent.host(), FC_PORT, ports.list()), row.status) << row.ports;
        EXPECT_EQ(RM_VPListTargets(agent.host(), FC_PORT, FIRST, targets.list()), row.status) << row.targets;
    }
}

TEST_F(RemoteVirtualPorts, ListsVirtualFunctions)
{
    FunctionList functions(4);
    ASSERT_EQ(RM_GetVirtualFunctionList(agent.host(), FC_PORT, functions.list()), RM_STATUS_OK);
    ASSERT_EQ(functions.count(), 3u);
    EXPECT_EQ(functions[2], (HBA_NAME{{0x02, 0, 0, 0, 0, 2}}));

    // The list is too small. With the order "tight", the agent reports this itself.
    FunctionList few(2), none(0);
    EXPECT_EQ(RM_GetVirtualFunctionList(agent.host(), FC_PORT, few.list()), RM_STATUS_ERROR_BUFFER_TOO_SMALL);
    EXPECT_EQ(few.count(), 3u);
    agent.sendOrder("tight");
    few.list()->count = 2;
    EXPECT_EQ(RM_GetVirtualFunctionList(agent.host(), FC_PORT, few.list()), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(few.count(), 3u);

    // An unknown port, lists without capacity, and an agent that does not support the request
    EXPECT_EQ(RM_GetVirtualFunctionList(agent.host(), PORT, few.list()), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(RM_GetVirtualFunctionList(agent.host(), FC_PORT, none.list()), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_GetVirtualFunctionList(agent.host(), FC_PORT, nullptr), RM_STATUS_ERROR_INVALID_ARG);
    agent.sendOrder("refuse 501 1 0 0");
    EXPECT_EQ(RM_GetVirtualFunctionList(agent.host(), FC_PORT, few.list()), RM_STATUS_ERROR_NOT_SUPPORTED);

    agent.sendOrder("normal");
    agent.sendOrder("surplus 2");  // the reply contains three functions, but its count is five
    EXPECT_EQ(RM_GetVirtualFunctionList(agent.host(), FC_PORT, FunctionList(4).list()), RM_STATUS_ERROR_BAD_DATA);
}

TEST_F(RemoteVirtualPorts, AcceptsAReplyWithOnlyTheFunctionsThatFit)
{
    for (const size_t sent : {4, 6}) {
        const std::string header(2 * (248 - 104), '0'), entries(2 * 8 * sent, '7');
        agent.sendOrder(formatAcceptOrder("501", header + "00000006" + entries));
        FunctionList functions(4);
        EXPECT_EQ(RM_GetVirtualFunctionList(agent.host(), FC_PORT, functions.list()), RM_STATUS_ERROR_BUFFER_TOO_SMALL)
            << sent;
        EXPECT_EQ(functions.count(), 6u);
        EXPECT_EQ(formatHex(functions[3]), "7777777777777777");
    }
}
