// run: simhost --scenario none --net vports-remote=10.81.0.1
//
// Tests of virtual ports and virtual machines of a remote host
#include "RmVirtualMachines.h"
#include "rmapi/config/vports/tests/VirtualPortsTest.h"
#include "simulation/testing/CtTest.h"

namespace {

constexpr HBA_NAME FC_PORT = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 8}};  // board 8 of the simulated second host
constexpr size_t HEADER_SIZE = 104;                                      // size of a request's header
constexpr uint32_t MACHINE_COUNT = 40;                                   // virtual machines of that host

class OtherHost : public CtTest {
protected:
    OtherHost() { agent.sendOrder("normal"); }

    static const sim::TestAgent& startedOnce()
    {
        static const sim::TestAgent agent("vports-remote=10.81.0.2", "adapterctl set 8 virtual-machines 40");
        return agent;
    }
    std::string getLastPayload() const { return agent.receivedRequests().back().substr(HEADER_SIZE); }

    const sim::TestAgent& agent = startedOnce();
    const HBA_NAME host = agent.host();
};
using RemoteVports = OtherHost;
using VirtualMachines = OtherHost;

// Returns an order for the agent: its next reply is a page with `entries` names of virtual machines, each of which
// fills its field. `count` is the count that the reply contains, in hexadecimal. `end` is appended, and can contain the
// index of the first entry.
std::string formatPageOrder(const std::string& count, size_t entries, const std::string& end = "")
{
    return formatAcceptOrder("203", "00000000 00000000" + count + std::string(entries * 1024, '7') + end);
}

}  // namespace

TEST_F(RemoteVports, CanBeCreatedReadAndRemoved)
{
    // Create a virtual port. Its name is too long, and is cut.
    RM_VPORT_ATTRIBUTES made = virtualPortAttributes(1), read{.version = RM_VPORT_VERSION};
    made.fcId = 0x01020304;
    made.driverValue = made.driverValue2 = 0x1122334455667788;
    ASSERT_EQ(RM_VPCreate(host, FC_PORT, &made, std::string(300, 'n').c_str()), RM_STATUS_OK);
    const std::string sent = getLastPayload();
    EXPECT_EQ(sent.size(), 468u);
    EXPECT_EQ(sent.substr(24 + 280, 28), parseHex("01020304 00000000 1122334455667788 00000000 8877665544332211"));
    EXPECT_EQ(std::string(made.name), std::string(99, 'n'));

    // Read its attributes.
    ASSERT_EQ(RM_VPGetAttributes(host, FC_PORT, virtualWwpn(1), &read), RM_STATUS_OK);
    EXPECT_EQ(read.wwnn, virtualPortAttributes(1).wwnn);
    EXPECT_EQ(read.fcId, 0x14151617u);
    EXPECT_EQ(read.flags, 0x19);
    EXPECT_EQ(uint64_t(read.driverValue), 0x1B1C1D1E1F202122u);
    EXPECT_EQ(uint64_t(read.driverValue2), 0x232425262728292Au);
    EXPECT_EQ(read.readiness, 0xFFu);
    EXPECT_EQ(RM_VPCreate(host, FC_PORT, &made, ""), RM_STATUS_ERROR_VPORT_EXISTS);

    // Create a virtual port with generated names.
    HBA_NAME wwpn{}, wwnn{};
    ASSERT_EQ(RM_VPAutoGenGetNext(host, FC_PORT, &wwpn, &wwnn), RM_STATUS_OK);
    ASSERT_EQ(RM_VPAutoGenCreate(host, FC_PORT, &made, "generated"), RM_STATUS_OK);
    EXPECT_EQ(made.wwnn, wwnn);
    EXPECT_EQ(listVirtualPorts(host, FC_PORT), (std::vector{virtualWwpn(1), wwpn}));

    uint32_t readiness = 0;
    int32_t supported = 0;
    EXPECT_EQ(RM_VPReadyStatus(host, FC_PORT, &readiness, &supported), RM_STATUS_OK);
    EXPECT_EQ(readiness, 0xFFu);
    EXPECT_EQ(supported, 1);

    // Remove both.
    EXPECT_EQ(RM_VPDelete(host, FC_PORT, wwpn), RM_STATUS_OK);
    EXPECT_EQ(RM_VPDelete(host, FC_PORT, virtualWwpn(1)), RM_STATUS_OK);
    EXPECT_EQ(RM_VPDelete(host, FC_PORT, virtualWwpn(1)), RM_STATUS_ERROR_VIRTUAL_WWPN);
}

TEST_F(RemoteVports, FailIfReplyIsRefusalOrTooShort)
{
    const std::string REMOVE = "1d6";
    RM_VPORT_ATTRIBUTES record = virtualPortAttributes(7);
    uint32_t readiness;
    int32_t supported;
    // The opcode of each request, and the function that sends it
    const std::pair<std::string, std::function<RM_STATUS(HBA_NAME)>> calls[] = {
        {"1d5", [&](HBA_NAME port) { return RM_VPCreate(host, port, &record, ""); }},
        {"1dc", [&](HBA_NAME port) { return RM_VPAutoGenCreate(host, port, &record, ""); }},
        {"1dd", [&](HBA_NAME port) { return RM_VPGetAttributes(host, port, virtualWwpn(7), &record); }},
        {"1db", [&](HBA_NAME port) { return RM_VPAutoGenGetNext(host, port, &record.wwpn, &record.wwnn); }},
        {"1de", [&](HBA_NAME port) { return RM_VPReadyStatus(host, port, &readiness, &supported); }},
        {REMOVE, [&](HBA_NAME port) { return RM_VPDelete(host, port, virtualWwpn(7)); }},
    };
    for (const auto& [opcode, call] : calls) {
        SCOPED_TRACE(opcode);
        EXPECT_EQ(call(PORT), RM_STATUS_ERROR_INVALID_HANDLE);
        agent.sendOrder("refuse " + opcode + " 1 0 0");
        EXPECT_EQ(call(FC_PORT), RM_STATUS_ERROR_NOT_SUPPORTED);
        agent.sendOrder("refuse " + opcode + " ff 0 0");
        EXPECT_EQ(call(FC_PORT), RM_STATUS_ERROR);
        agent.sendOrder("normal");
        agent.sendOrder(formatAcceptOrder(opcode, "00000000 00000000 77777777 77"));
        // The reply is too short, except for the request that needs no data in its reply.
        EXPECT_EQ(call(FC_PORT), opcode == REMOVE ? RM_STATUS_OK : RM_STATUS_ERROR_BAD_DATA);
        EXPECT_EQ(record.wwpn, virtualWwpn(7)) << "a failure must not change the record";
    }

    // Null pointers are refused without a request.
    agent.sendOrder("normal");
    EXPECT_EQ(RM_VPCreate(host, FC_PORT, &record, nullptr), RM_STATUS_ERROR_NULL_BUFFER);
    EXPECT_EQ(RM_VPAutoGenCreate(host, FC_PORT, nullptr, ""), RM_STATUS_ERROR_NULL_BUFFER);
    EXPECT_EQ(RM_VPGetAttributes(host, FC_PORT, PORT, nullptr), RM_STATUS_ERROR_NULL_BUFFER);
    EXPECT_EQ(RM_VPAutoGenGetNext(host, FC_PORT, nullptr, &record.wwnn), RM_STATUS_ERROR_NULL_BUFFER);
    EXPECT_EQ(RM_VPReadyStatus(host, FC_PORT, &readiness, nullptr), RM_STATUS_ERROR_NULL_BUFFER);
    EXPECT_TRUE(agent.receivedRequests().empty());
}

TEST_F(VirtualMachines, AreListedInPages)
{
    const struct {
        uint32_t capacity;
        RM_STATUS expectedStatus;
        std::vector<std::string> expectedRequests;  // the count and the first index in each request
    } rows[] = {
        {0, RM_STATUS_ERROR_MORE_DATA, {"0000000000000000"}},
        {1, RM_STATUS_ERROR_MORE_DATA, {"0000000100000000"}},
        {17, RM_STATUS_ERROR_MORE_DATA, {"0000001100000000"}},
        {18, RM_STATUS_ERROR_MORE_DATA, {"0001001100000000"}},
        {40, RM_STATUS_OK, {"0001002700000000", "0001001600000011", "0001000500000022"}},
        {50, RM_STATUS_OK, {"0001003100000000", "0001002000000011", "0001000f00000022", "0001000900000028"}},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.capacity);
        agent.sendOrder("forget");
        ListBuffer<RM_VM_LIST> list(row.capacity);
        EXPECT_EQ(RM_ListVM(host, FC_PORT, list.get()), row.expectedStatus);
        ASSERT_EQ(list->count, MACHINE_COUNT);
        for (uint32_t i = 0; row.expectedStatus == RM_STATUS_OK && i < list->count; ++i)
            EXPECT_EQ(list->entries[i].text, L"vm" + std::to_wstring(i));
        constexpr size_t COUNT_OFFSET = HEADER_SIZE + 16, INDEX_OFFSET = HEADER_SIZE + 540;
        std::vector<std::string> requests;
        for (const std::string& request : agent.receivedRequests())
            requests.push_back(formatHex(request.substr(COUNT_OFFSET, 4) + request.substr(INDEX_OFFSET, 4)));
        EXPECT_EQ(requests, row.expectedRequests);
    }
}

TEST_F(VirtualMachines, AreListedOnlyWithinCapacity)
{
    const struct {
        const char* reply;  // what the reply of the agent contains
        std::string order;
        uint32_t capacity;
        RM_STATUS expectedStatus;
        uint32_t expectedCount;
    } rows[] = {
        {"one entry, for an empty list", formatPageOrder("00000001", 1), 0, RM_STATUS_ERROR_MORE_DATA, 1},
        {"no entries", formatPageOrder("00000000", 0), 0, RM_STATUS_OK, 0},
        {"fewer entries than its count", formatPageOrder("00000002", 1), 2, RM_STATUS_ERROR_BAD_DATA, 2},
        {"no count", formatPageOrder("", 0), 2, RM_STATUS_ERROR_BAD_DATA, 2},
        {"all entries instead of a page", formatPageOrder("00000002", 2), 20, RM_STATUS_OK, 2},
        {"a second page that exceeds the capacity", formatPageOrder("00010010", 17), 20, RM_STATUS_ERROR_MORE_DATA, 34},
        {"a page with fewer entries than its count", formatPageOrder("00010010", 16), 20, RM_STATUS_ERROR_BAD_DATA, 0},
        {"a very large count", formatPageOrder("ffffffff", 17), 20, RM_STATUS_ERROR_MORE_DATA, 0xFFFF0000},
        {"an entry after the end of the list", formatPageOrder("00010000", 1, "00000014"), 20, RM_STATUS_ERROR, 0},
        {"an entry after a gap", formatPageOrder("00010000", 1, "00000005"), 20, RM_STATUS_ERROR_BAD_DATA, 0},
        {"the first entry again and again", formatPageOrder("00010000", 1, "00000000"), 20, RM_STATUS_OK, 1},
        {"a refusal without the necessary capacity", "refuse 203 16 0 0", 1, RM_STATUS_ERROR_BAD_DATA, 1},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.reply);
        agent.sendOrder("normal");
        agent.sendOrder(row.order);
        ListBuffer<RM_VM_LIST> list(row.capacity);
        EXPECT_EQ(RM_ListVM(host, FC_PORT, list.get()), row.expectedStatus);
        ASSERT_EQ(list->count, row.expectedCount);
        for (uint32_t i = 0; row.expectedStatus == RM_STATUS_OK && i < list->count; ++i)
            EXPECT_EQ(wcslen(list->entries[i].text), 127u);
    }
}

TEST_F(VirtualMachines, ReportTheirDetailsAndPorts)
{
    // The hypervisor
    RM_VM_HOST_INFO hypervisor;
    ASSERT_EQ(RM_VMGetHostInfo(host, FC_PORT, &hypervisor), RM_STATUS_OK);
    EXPECT_STREQ(hypervisor.texts[2], L"7.0");
    EXPECT_EQ(hypervisor.number, MACHINE_COUNT);

    // One virtual machine. An identifier can have 127 characters.
    RM_VM_INFO info;
    ASSERT_EQ(RM_GetVMInfo(host, FC_PORT, L"vm2", &info), RM_STATUS_OK);
    EXPECT_EQ((std::vector{info.number, info.host.number, info.memory, info.state}),
              (std::vector{102u, MACHINE_COUNT, 3072u, 5u}));
    EXPECT_STREQ(info.name, L"vm2");
    EXPECT_STREQ(info.guestOs, L"Guest");
    EXPECT_EQ(RM_GetVMInfo(host, FC_PORT, std::wstring(127, 'x').c_str(), &info), RM_STATUS_ERROR_NOT_FOUND);
    EXPECT_EQ(RM_GetVMInfo(host, FC_PORT, std::wstring(128, 'x').c_str(), &info), RM_STATUS_ERROR_INVALID_ARG);

    // The ports of a virtual machine, and the virtual machine of each port
    for (const uint32_t capacity : {0, 2, 5}) {
        ListBuffer<RM_VPORT_LIST> ports(capacity);
        ASSERT_EQ(RM_GetVPortFromVM(host, FC_PORT, "vm2", ports.get()), RM_STATUS_OK);
        ASSERT_EQ(ports->count, std::min(capacity, 3u));
        for (uint32_t i = 0; i < ports->count; ++i) {
            const RM_VPORT_KEY key{{FC_PORT, ports->entries[i].wwpn}};
            RM_VM_NAME owner;
            ASSERT_EQ(RM_GetVMFromVPort(host, FC_PORT, &key, &owner), RM_STATUS_OK);
            EXPECT_STREQ(owner.name, "vm2");
        }
    }
    ListBuffer<RM_VPORT_LIST> ports(1);
    EXPECT_EQ(RM_GetVPortFromVM(host, FC_PORT, std::string(539, 'x').c_str(), ports.get()), RM_STATUS_ERROR_NOT_FOUND);
    EXPECT_EQ(RM_GetVPortFromVM(host, FC_PORT, std::string(540, 'x').c_str(), ports.get()),
              RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_GetVPortFromVM(host, FC_PORT, nullptr, ports.get()), RM_STATUS_ERROR_NULL_BUFFER);
    EXPECT_EQ(RM_GetVMFromVPort(host, FC_PORT, nullptr, nullptr), RM_STATUS_ERROR_NULL_BUFFER);

    // Texts without an end, a reply that is too short, and a local port
    agent.sendOrder(formatAcceptOrder("204", std::string(2 * (8 + 1296), '7')));
    ASSERT_EQ(RM_GetVMInfo(host, FC_PORT, L"vm2", &info), RM_STATUS_OK);
    EXPECT_EQ(wcslen(info.host.texts[0]) + wcslen(info.name) + wcslen(info.guestOs), 3 * 63u);
    agent.sendOrder("length 883");
    EXPECT_EQ(RM_VMGetHostInfo(host, FC_PORT, &hypervisor), RM_STATUS_ERROR_BAD_DATA);
    EXPECT_EQ(LRM_ListVM(FC_PORT, ListBuffer<RM_VM_LIST>(1).get()), RM_STATUS_ERROR_NOT_SUPPORTED);
}
