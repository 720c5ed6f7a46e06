// CTest runs this file on a simulated host: --scenario none --net virtual-ports=10.37.0.1
#include <vector>

#include "RmCna.h"
#include "RmStorage.h"
#include "RmVirtualPorts.h"
#include "rmapi/remote/ct/tests/AgentMessages.h"

namespace {

// FC_PORT is a port of the remote host, with the board number 8. The shell commands in SETUP add two virtual ports to
// it.
constexpr HBA_NAME FC_PORT = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 8}};
constexpr HBA_NAME FIRST_VIRTUAL_PORT = {{0x28, 0, 0, 0, 0, 0, 0, 1}},
                   SECOND_VIRTUAL_PORT = {{0x28, 0, 0, 0, 0, 0, 0, 2}};
constexpr char SETUP[] =
    "adapterctl add-virtual-port 8 28:00:00:00:00:00:00:01\n"
    "adapterctl add-virtual-port 8 28:00:00:00:00:00:00:02\n"
    "adapterctl add-target 8 50:00:00:00:00:00:00:01 60\n"  // a target with 60 LUNs
    "adapterctl set 8 virtual-functions 3";

// A list with the given capacity, and a guard value after the list. The destructor checks that the value is unchanged.
template <typename List, typename Entry>
class ListWithGuard {
public:
    // Allocates the list in whole words of 8 bytes, and one more word for the guard value.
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

class RemoteVirtualPorts : public CtTest {
protected:
    static constexpr HBA_NAME UNKNOWN_PORT = PORT;    // the remote host has no port with this name
    static constexpr uint32_t TARGETS_IN_REPLY = 29;  // the largest number of targets that fit into a reply

    sim::TestAgent agent{"virtual-ports=10.37.0.2", SETUP};
};

}  // namespace

TEST_F(RemoteVirtualPorts, ListsVirtualPorts)
{
    // The port has two virtual ports, and the list has space for three.
    PortList ports(3);
    ASSERT_EQ(RM_VPList(agent.host(), FC_PORT, ports.list()), RM_STATUS_OK);
    ASSERT_EQ(ports.count(), 2u);
    EXPECT_EQ(ports[0].wwpn, FIRST_VIRTUAL_PORT);
    EXPECT_EQ(ports[1].wwpn, SECOND_VIRTUAL_PORT);
    EXPECT_EQ(ports[1].wwnn, SECOND_VIRTUAL_PORT);
    EXPECT_EQ(ports[1].fcId, 0x010902u);  // in the simulation, the last byte is the number of the virtual port

    // The list is too small. With the order "normal", the agent sends the entries that fit. With "tight", it sends only
    // the needed capacity, and the entry must not change.
    PortList one(1);
    for (const char* mode : {"normal", "tight"}) {
        SCOPED_TRACE(mode);
        agent.sendOrder(mode);
        one.list()->count = 1;
        EXPECT_EQ(RM_VPList(agent.host(), FC_PORT, one.list()), RM_STATUS_ERROR_MORE_DATA);
        EXPECT_EQ(one.count(), 2u);
        EXPECT_EQ(one[0].fcId, ports[0].fcId) << "the entry must be valid, and a refusal must not change it";
    }

    // An unknown port, a null pointer, and a host that is not managed through an agent
    constexpr HBA_NAME CIM_HOST = {{HOST_CIM}};
    EXPECT_EQ(RM_VPList(agent.host(), UNKNOWN_PORT, one.list()), RM_STATUS_ERROR_INVALID_HANDLE);
    EXPECT_EQ(RM_VPList(agent.host(), FC_PORT, nullptr), RM_STATUS_ERROR_NULL_BUFFER);
    EXPECT_EQ(RM_VPList(CIM_HOST, FC_PORT, one.list()), RM_STATUS_ERROR_NOT_SUPPORTED);
}

TEST_F(RemoteVirtualPorts, ListsTargetsInPages)
{
    // The virtual port has three targets: two targets with two LUNs each, and a target with 60 LUNs. The list contains
    // an entry for each LUN.
    constexpr uint32_t LUNS_OF_LAST_TARGET = 60, ALL_LUNS = 2 * 2 + LUNS_OF_LAST_TARGET;
    TargetList targets(ALL_LUNS);
    ASSERT_EQ(RM_VPListTargets(agent.host(), FC_PORT, FIRST_VIRTUAL_PORT, targets.list()), RM_STATUS_OK);
    ASSERT_EQ(targets.count(), ALL_LUNS);
    EXPECT_EQ(targets[1].ScsiOSLun, 1u);
    EXPECT_EQ(targets[1].FcpLun, 0x0100u) << "the byte order of this field must not be converted";
    EXPECT_EQ(targets[3].ScsiTargetNumber, 1u);
    for (uint32_t lun = 0; lun < LUNS_OF_LAST_TARGET; ++lun)
        ASSERT_EQ(targets[4 + lun].ScsiOSLun, lun);
    RM_FcpScsiEntry& last = targets[ALL_LUNS - 1];
    EXPECT_EQ(last.FcId, 0x500001u);
    EXPECT_EQ(last.PortWWN, (HBA_NAME{{0x50, 0, 0, 0, 0, 0, 0, 1}}));
    EXPECT_EQ(std::string(last.OSDeviceName, 7), "/dev/sd");

    // Each request contains the index of the first entry that it reads.
    constexpr size_t FIRST_INDEX = 144;  // position in the request
    std::vector<std::string> firstIndexes;
    for (const std::string& request : agent.receivedRequests())
        firstIndexes.push_back(formatHex(request.substr(FIRST_INDEX, 4)));
    EXPECT_EQ(firstIndexes,
              (std::vector{formatWord(0), formatWord(TARGETS_IN_REPLY), formatWord(2 * TARGETS_IN_REPLY)}));

    // The list is too small. Normally, the agent sends as many targets as fit, and the call succeeds. With the order
    // "tight", the agent refuses the request, and sends the needed capacity.
    TargetList few(10);
    EXPECT_EQ(RM_VPListTargets(agent.host(), FC_PORT, FIRST_VIRTUAL_PORT, few.list()), RM_STATUS_OK);
    EXPECT_EQ(few.count(), 10u);
    agent.sendOrder("tight");
    EXPECT_EQ(RM_VPListTargets(agent.host(), FC_PORT, FIRST_VIRTUAL_PORT, few.list()), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(few.count(), ALL_LUNS);

    EXPECT_EQ(RM_VPListTargets(agent.host(), FC_PORT, UNKNOWN_PORT, few.list()), RM_STATUS_ERROR_VIRTUAL_WWPN);
    EXPECT_EQ(RM_VPListTargets(agent.host(), FC_PORT, FIRST_VIRTUAL_PORT, nullptr), RM_STATUS_ERROR_NULL_BUFFER);
}

TEST_F(RemoteVirtualPorts, ChecksTheCountsOfReplies)
{
    // Virtual ports: two words that are not used, the number of entries, and the entries. An entry has 24 bytes, whose
    // values do not matter.
    const std::string headerForTwoPorts = "00000000 00000000 00000002", port(2 * 24, '5'), partOfPort(2 * 2, '5');
    const struct {
        const char* scenario;
        std::string payload;
        uint32_t capacity;
        RM_STATUS status;
        uint32_t count;  // the count in the reply, or the unchanged capacity if the reply contains bad data
    } portRows[] = {
        {"as many entries as fit", headerForTwoPorts + port + port, 2, RM_STATUS_OK, 2},
        {"more entries than fit", headerForTwoPorts + port + port, 1, RM_STATUS_ERROR_MORE_DATA, 2},
        {"a larger count, but only the entries that fit", headerForTwoPorts + port, 1, RM_STATUS_ERROR_MORE_DATA, 2},
        {"a list with the capacity 0", headerForTwoPorts + port + port, 0, RM_STATUS_ERROR_MORE_DATA, 2},
        {"a reply that ends within an entry", headerForTwoPorts + port + partOfPort, 2, RM_STATUS_ERROR_BAD_DATA, 2},
        {"fewer entries than the count says", "00000000 00000000 ffffffff" + port, 2, RM_STATUS_ERROR_BAD_DATA, 2},
        {"a reply without a count", "00000000 00000000", 2, RM_STATUS_ERROR_BAD_DATA, 2},
    };
    for (const auto& row : portRows) {
        SCOPED_TRACE(row.scenario);
        agent.sendOrder(formatOrderToReplyWithPayload(opcodes::VIRTUAL_PORTS, row.payload));
        PortList list(row.capacity);
        EXPECT_EQ(RM_VPList(agent.host(), FC_PORT, list.list()), row.status);
        EXPECT_EQ(list.count(), row.count);
    }

    // A page consists of two unused words, the number of entries, another word, and the entries with 304 bytes each.
    // The highest bit of the number announces another page.
    const std::string unused = "00000000 00000000 ", target(2 * 304, '5');
    const std::string lastPage = unused + "00000002 00000000", pageWithSuccessor = unused + "80000002 00000000";
    constexpr uint32_t CAPACITY = 5;
    const struct {
        const char* scenario;
        std::string payload;
        RM_STATUS status;
        uint32_t count;
    } targetRows[] = {
        {"pages with two entries each, until the list is full", pageWithSuccessor + target + target, RM_STATUS_OK,
         CAPACITY},
        {"the last page", lastPage + target + target, RM_STATUS_OK, 2},
        // An empty page must end the list. Otherwise, the function could request such pages forever.
        {"an empty page that announces further pages", unused + "80000000 00000000", RM_STATUS_OK, 0},
        {"an empty page that ends after its count", unused + "00000000", RM_STATUS_OK, 0},
        {"an empty page that ends after its count and announces further pages", unused + "80000000", RM_STATUS_OK, 0},
        {"fewer entries than the count says", lastPage + target, RM_STATUS_ERROR_BAD_DATA, 0},
        {"a reply without a count", unused, RM_STATUS_ERROR_BAD_DATA, 0},
    };
    for (const auto& row : targetRows) {
        SCOPED_TRACE(row.scenario);
        agent.sendOrder(formatOrderToReplyWithPayload(opcodes::VIRTUAL_PORT_TARGETS, row.payload));
        TargetList list(CAPACITY);
        EXPECT_EQ(RM_VPListTargets(agent.host(), FC_PORT, FIRST_VIRTUAL_PORT, list.list()), row.status);
        EXPECT_EQ(list.count(), row.count);
    }

    // The agent sends two normal pages, which are full, and then an empty page. The entries of the first two pages must
    // remain.
    agent.sendOrder(formatOrderToReplyWithPayload(opcodes::VIRTUAL_PORT_TARGETS, unused + "00000000"));
    agent.sendOrder(formatSkipOrder(opcodes::VIRTUAL_PORT_TARGETS, 2));  // first reply normally to two requests
    TargetList all(64);
    EXPECT_EQ(RM_VPListTargets(agent.host(), FC_PORT, FIRST_VIRTUAL_PORT, all.list()), RM_STATUS_OK);
    EXPECT_EQ(all.count(), 2 * TARGETS_IN_REPLY);
}

TEST_F(RemoteVirtualPorts, NeverReportsARefusalAsSuccess)
{
    // The position of the status is different in the replies to these two requests.
    constexpr size_t STATUS_FOR_PORTS = 140, STATUS_FOR_TARGETS = 120;
    const struct {
        const char* scenario;
        Refusal ports, targets;
        RM_STATUS status;
    } rows[] = {
        {"unknown command",
         {.reason = REASON_UNKNOWN_COMMAND},
         {.reason = REASON_UNKNOWN_COMMAND},
         RM_STATUS_ERROR_NOT_SUPPORTED},
        {"without a status", {}, {}, RM_STATUS_ERROR},
        {"with a status",
         {.statusWord = RM_STATUS_ERROR_NPIV_DISABLED, .statusWordPosition = STATUS_FOR_PORTS},
         {.statusWord = RM_STATUS_ERROR_NPIV_DISABLED, .statusWordPosition = STATUS_FOR_TARGETS},
         RM_STATUS_ERROR_NPIV_DISABLED},
        {"the list is too small, but the reply does not contain the needed capacity",
         {.reason = REASON_MORE_DATA},
         {.reason = REASON_MORE_DATA},
         RM_STATUS_ERROR_BAD_DATA},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.scenario);
        agent.sendOrder(formatRefuseOrder(opcodes::VIRTUAL_PORTS, row.ports));
        agent.sendOrder(formatRefuseOrder(opcodes::VIRTUAL_PORT_TARGETS, row.targets));
        PortList ports(1);
        TargetList targets(1);
        EXPECT_EQ(RM_VPList(agent.host(), FC_PORT, ports.list()), row.status);
        EXPECT_EQ(RM_VPListTargets(agent.host(), FC_PORT, FIRST_VIRTUAL_PORT, targets.list()), row.status);
    }
}

TEST_F(RemoteVirtualPorts, ListsVirtualFunctionsAndReportsFailures)
{
    // The port has three virtual functions, and the list has space for four.
    FunctionList functions(4);
    ASSERT_EQ(RM_GetVirtualFunctionList(agent.host(), FC_PORT, functions.list()), RM_STATUS_OK);
    ASSERT_EQ(functions.count(), 3u);
    EXPECT_EQ(functions[2], (HBA_NAME{{0x02, 0, 0, 0, 0, 2}}));

    // The list is too small. Normally, the agent accepts the request, and the library returns the error. After the
    // order "tight", the agent refuses the request with RM_STATUS_ERROR_MORE_DATA.
    FunctionList few(2), none(0);
    EXPECT_EQ(RM_GetVirtualFunctionList(agent.host(), FC_PORT, few.list()), RM_STATUS_ERROR_BUFFER_TOO_SMALL);
    EXPECT_EQ(few.count(), 3u);
    agent.sendOrder("tight");
    few.list()->count = 2;
    EXPECT_EQ(RM_GetVirtualFunctionList(agent.host(), FC_PORT, few.list()), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(few.count(), 3u);

    // An unknown port, and lists without capacity
    EXPECT_EQ(RM_GetVirtualFunctionList(agent.host(), UNKNOWN_PORT, few.list()), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(RM_GetVirtualFunctionList(agent.host(), FC_PORT, none.list()), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_GetVirtualFunctionList(agent.host(), FC_PORT, nullptr), RM_STATUS_ERROR_INVALID_ARG);

    // The agent does not support the request.
    agent.sendOrder(formatRefuseOrder(opcodes::VIRTUAL_FUNCTIONS, {.reason = REASON_UNKNOWN_COMMAND}));
    EXPECT_EQ(RM_GetVirtualFunctionList(agent.host(), FC_PORT, few.list()), RM_STATUS_ERROR_NOT_SUPPORTED);

    // The reply contains three functions, but reports five. So the fourth one is missing, for which the list has space.
    agent.replyNormally();
    agent.sendOrder("surplus 2");
    EXPECT_EQ(RM_GetVirtualFunctionList(agent.host(), FC_PORT, FunctionList(4).list()), RM_STATUS_ERROR_BAD_DATA);
}

TEST_F(RemoteVirtualPorts, AcceptsAReplyWithOnlyTheFunctionsThatFit)
{
    // The reply reports six functions. It contains only the four functions that fit into the list, or all six.
    // formatOrderToReplyWithPayload() writes a short header, so zeros make it longer.
    constexpr size_t CAPACITY = 4;
    constexpr uint32_t FUNCTIONS = 6;
    for (const size_t sent : {CAPACITY, size_t(FUNCTIONS)}) {
        SCOPED_TRACE(testing::Message() << sent << " functions in the reply");
        constexpr size_t SHORT_HEADER = 104, LONG_HEADER = 240, COUNT_OFFSET = 8;
        const std::string restOfHeader = formatZeros(LONG_HEADER - SHORT_HEADER), unused = formatZeros(COUNT_OFFSET);
        const std::string sentNames(2 * sizeof(HBA_NAME) * sent, '7');
        agent.sendOrder(formatOrderToReplyWithPayload(opcodes::VIRTUAL_FUNCTIONS,
                                                      restOfHeader + unused + formatWord(FUNCTIONS) + sentNames));
        FunctionList functions(CAPACITY);
        EXPECT_EQ(RM_GetVirtualFunctionList(agent.host(), FC_PORT, functions.list()), RM_STATUS_ERROR_BUFFER_TOO_SMALL);
        EXPECT_EQ(functions.count(), FUNCTIONS);
        EXPECT_EQ(formatHex(functions[CAPACITY - 1]), "7777777777777777") << "the list must be full";
    }
}
