// CTest runs this file on a simulated host: --scenario none --net vports-remote=10.81.0.1
//
// Tests of virtual ports and virtual machines of a remote host
#include <optional>

#include "RmVirtualMachines.h"
#include "common/Bytes.h"
#include "rmapi/config/vports/tests/VirtualPortsTest.h"
#include "simulation/testing/CtTest.h"

namespace {

constexpr HBA_NAME FC_PORT = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 8}};  // board 8 of the simulated second host
constexpr size_t HEADER_SIZE = 104;                                      // size of a request's header
constexpr uint32_t MACHINE_COUNT = 40;  // the number of virtual machines on the remote host
constexpr uint32_t PAGE_SIZE = 17;      // the number of virtual machines that fit into one reply

constexpr uint32_t ALL_READY = 0xFF;  // all bits of RM_VportReadiness

// A long list is sent in pages: each reply contains a part of the list. To mark such a request or reply, this value is
// added to its number of entries.
constexpr uint32_t PAGED = 0xFFFF;

class OtherHost : public CtTest {
protected:
    OtherHost() { agent.replyNormally(); }

    // All tests use the same agent, because its start takes some time.
    static const sim::TestAgent& getSharedAgent()
    {
        static const sim::TestAgent agent("vports-remote=10.81.0.2", "adapterctl set 8 virtual-machines 40");
        return agent;
    }
    std::string getLastPayload() const { return agent.receivedRequests().back().substr(HEADER_SIZE); }

    // Describes the requests for the list of virtual machines. "6 from 34, paged" means at most 6 entries, beginning
    // with entry 34, of a list with pages.
    std::vector<std::string> describeListRequests() const
    {
        constexpr size_t CAPACITY_OFFSET = HEADER_SIZE + 16, INDEX_OFFSET = HEADER_SIZE + 540;
        std::vector<std::string> texts;
        for (const std::string& request : agent.receivedRequests()) {
            const auto capacity = loadBe<uint32_t>(&request.at(CAPACITY_OFFSET));
            const auto firstIndex = loadBe<uint32_t>(&request.at(INDEX_OFFSET));
            const bool isPaged = capacity > PAGED;
            texts.push_back(std::to_string(isPaged ? capacity - PAGED : capacity) + " from " +
                            std::to_string(firstIndex) + (isPaged ? ", paged" : ""));
        }
        return texts;
    }

    const sim::TestAgent& agent = getSharedAgent();
    const HBA_NAME host = agent.host();
};
using RemoteVports = OtherHost;
using VirtualMachines = OtherHost;

// A reply with a list of virtual machines, or with a part of a long list (a page).
struct ListReply {
    std::optional<uint32_t> count;            // the number of entries that the reply reports
    size_t entries = 0;                       // the real number of entries
    std::optional<uint32_t> firstIndex = {};  // the position of the first entry in the long list; only in a page
};
// Returns a command for the test agent (an "order"), which makes the agent send this reply. The identifier of each
// virtual machine fills its field, without a terminating zero.
std::string createReplyOrder(const ListReply& reply)
{
    constexpr size_t ENTRY_SIZE = 512;
    // Returns the bytes of a number in hexadecimal digits. A missing number has no bytes.
    const auto format = [](std::optional<uint32_t> number) {
        uint8_t bytes[4];
        storeBe(bytes, number.value_or(0));
        return number ? hexText(bytes, sizeof bytes) : "";
    };
    const std::string twoUnusedWords = "0000000000000000";
    return formatOrderToReplyWithPayload(opcodes::VIRTUAL_MACHINES,
                                         twoUnusedWords + format(reply.count) +
                                             formatHex(std::string(reply.entries * ENTRY_SIZE, 'w')) +
                                             format(reply.firstIndex));
}

}  // namespace

TEST_F(RemoteVports, CanBeCreatedReadAndRemoved)
{
    // Create a virtual port. Its name is too long, and is cut after 99 characters.
    RM_VPORT_ATTRIBUTES created = virtualPortAttributes(1);
    created.fcId = 0x01020304;
    created.driverValue = created.driverValue2 = 0x1122334455667788;
    ASSERT_EQ(RM_VPCreate(host, FC_PORT, &created, std::string(300, 'n').c_str()), RM_STATUS_OK);
    EXPECT_EQ(std::string(created.name), std::string(99, 'n'));

    // The payload of the request consists of 24 bytes that identify the port and the host, the record, and the name.
    constexpr size_t RECORD_OFFSET = 24, FIRST_NUMBER = RECORD_OFFSET + offsetof(RM_VPORT_ATTRIBUTES, fcId);
    const std::string payload = getLastPayload();
    EXPECT_EQ(payload.size(), RECORD_OFFSET + sizeof(RM_VPORT_ATTRIBUTES) + RM_VPORT_NAME_SIZE);
    EXPECT_EQ(formatHex(payload.substr(FIRST_NUMBER, 28)),
              "01020304"            // fcId, big-endian
              "00000000"            // state, flags, and two bytes of the driver
              "1122334455667788"    // driverValue, big-endian
              "00000000"            // reserved
              "8877665544332211");  // driverValue2, little-endian, because agents do not convert it

    // The simulated driver fills the fields with different bytes. So the test fails if two fields are confused. The
    // last byte of the fabric address is the number of the virtual port.
    constexpr uint32_t FABRIC_ADDRESS = 0x010901;
    RM_VPORT_ATTRIBUTES read{.version = RM_VPORT_VERSION};
    ASSERT_EQ(RM_VPGetAttributes(host, FC_PORT, virtualWwpn(1), &read), RM_STATUS_OK);
    EXPECT_EQ(read.wwnn, virtualPortAttributes(1).wwnn);
    EXPECT_EQ(read.fcId, FABRIC_ADDRESS);
    EXPECT_EQ(read.flags, 0x19);
    EXPECT_EQ(uint64_t(read.driverValue), 0x1B1C1D1E1F202122u);
    EXPECT_EQ(uint64_t(read.driverValue2), 0x232425262728292Au);
    EXPECT_EQ(read.readiness, ALL_READY);

    // A second virtual port cannot have the same names.
    EXPECT_EQ(RM_VPCreate(host, FC_PORT, &created, ""), RM_STATUS_ERROR_VPORT_EXISTS);

    // Create a virtual port with generated names.
    HBA_NAME wwpn{}, wwnn{};
    ASSERT_EQ(RM_VPAutoGenGetNext(host, FC_PORT, &wwpn, &wwnn), RM_STATUS_OK);
    ASSERT_EQ(RM_VPAutoGenCreate(host, FC_PORT, &created, "generated"), RM_STATUS_OK);
    EXPECT_EQ(created.wwnn, wwnn);
    EXPECT_EQ(listVirtualPorts(host, FC_PORT), (std::vector{virtualWwpn(1), wwpn}));

    // The port is ready for more virtual ports.
    uint32_t readiness = 0;
    int32_t isSupported = 0;
    EXPECT_EQ(RM_VPReadyStatus(host, FC_PORT, &readiness, &isSupported), RM_STATUS_OK);
    EXPECT_EQ(readiness, ALL_READY);
    EXPECT_EQ(isSupported, 1);

    // Remove both virtual ports. A second removal fails.
    EXPECT_EQ(RM_VPDelete(host, FC_PORT, wwpn), RM_STATUS_OK);
    EXPECT_EQ(RM_VPDelete(host, FC_PORT, virtualWwpn(1)), RM_STATUS_OK);
    EXPECT_EQ(RM_VPDelete(host, FC_PORT, virtualWwpn(1)), RM_STATUS_ERROR_VIRTUAL_WWPN);
}

TEST_F(RemoteVports, FailIfReplyIsRefusalOrTooShort)
{
    // The attributes of a virtual port: the input of "create", and the output of the calls that read something
    RM_VPORT_ATTRIBUTES record = virtualPortAttributes(7);
    uint32_t readiness;
    int32_t isSupported;
    const struct {
        const char* title;
        std::string opcode;
        std::function<RM_STATUS(HBA_NAME port)> call;
        bool needsData = true;  // whether the reply must contain data
    } requests[] = {
        {"create", opcodes::CREATE_VIRTUAL_PORT, [&](HBA_NAME port) { return RM_VPCreate(host, port, &record, ""); }},
        {"create with generated names", opcodes::CREATE_GENERATED_VIRTUAL_PORT,
         [&](HBA_NAME port) { return RM_VPAutoGenCreate(host, port, &record, ""); }},
        {"read attributes", opcodes::VIRTUAL_PORT_ATTRIBUTES,
         [&](HBA_NAME port) { return RM_VPGetAttributes(host, port, virtualWwpn(7), &record); }},
        {"read the next names", opcodes::NEXT_VIRTUAL_PORT_NAMES,
         [&](HBA_NAME port) { return RM_VPAutoGenGetNext(host, port, &record.wwpn, &record.wwnn); }},
        {"read readiness", opcodes::VIRTUAL_PORT_READINESS,
         [&](HBA_NAME port) { return RM_VPReadyStatus(host, port, &readiness, &isSupported); }},
        {"remove", opcodes::REMOVE_VIRTUAL_PORT, [&](HBA_NAME port) { return RM_VPDelete(host, port, virtualWwpn(7)); },
         false},
    };
    constexpr HBA_NAME UNKNOWN_PORT = PORT;  // the remote host has no port with this name
    for (const auto& request : requests) {
        SCOPED_TRACE(request.title);
        EXPECT_EQ(request.call(UNKNOWN_PORT), RM_STATUS_ERROR_INVALID_HANDLE);

        // The agent does not support the command (reason 1), or refuses it with the vendor-specific status 0.
        agent.sendOrder("refuse " + request.opcode + " 1 0 0");
        EXPECT_EQ(request.call(FC_PORT), RM_STATUS_ERROR_NOT_SUPPORTED);
        agent.refuse(request.opcode, 0);
        EXPECT_EQ(request.call(FC_PORT), RM_STATUS_ERROR);

        // The reply ends after two unused words and 5 bytes of data, which is too short. This does not matter if the
        // request needs no data.
        agent.replyNormally();
        const std::string twoUnusedWords = "00000000 00000000", incompleteData = "77777777 77";
        agent.sendOrder(formatOrderToReplyWithPayload(request.opcode, twoUnusedWords + incompleteData));
        EXPECT_EQ(request.call(FC_PORT), request.needsData ? RM_STATUS_ERROR_BAD_DATA : RM_STATUS_OK);
        EXPECT_EQ(record.wwpn, virtualWwpn(7)) << "a failure must not change the record";
    }

    // Null pointers are refused without a request.
    agent.replyNormally();  // also forgets the received requests
    EXPECT_EQ(RM_VPCreate(host, FC_PORT, &record, nullptr), RM_STATUS_ERROR_NULL_BUFFER);
    EXPECT_EQ(RM_VPAutoGenCreate(host, FC_PORT, nullptr, ""), RM_STATUS_ERROR_NULL_BUFFER);
    EXPECT_EQ(RM_VPGetAttributes(host, FC_PORT, virtualWwpn(7), nullptr), RM_STATUS_ERROR_NULL_BUFFER);
    EXPECT_EQ(RM_VPAutoGenGetNext(host, FC_PORT, nullptr, &record.wwnn), RM_STATUS_ERROR_NULL_BUFFER);
    EXPECT_EQ(RM_VPReadyStatus(host, FC_PORT, &readiness, nullptr), RM_STATUS_ERROR_NULL_BUFFER);
    EXPECT_TRUE(agent.receivedRequests().empty());
}

TEST_F(VirtualMachines, AreListedInPages)
{
    // The remote host has 40 virtual machines (MACHINE_COUNT), and one reply can contain 17 of them (PAGE_SIZE). With
    // the flag "paged", the agent can send the list in several replies. The library sets this flag if the caller's list
    // is larger than one reply.
    //
    // If the caller's list is too small for all machines, the agent refuses the first request.
    const struct {
        uint32_t capacity;
        RM_STATUS expectedStatus;
        std::vector<std::string> expectedRequests;
    } rows[] = {
        {0, RM_STATUS_ERROR_MORE_DATA, {"0 from 0"}},
        {1, RM_STATUS_ERROR_MORE_DATA, {"1 from 0"}},
        {PAGE_SIZE, RM_STATUS_ERROR_MORE_DATA, {"17 from 0"}},
        {PAGE_SIZE + 1, RM_STATUS_ERROR_MORE_DATA, {"18 from 0, paged"}},
        {MACHINE_COUNT, RM_STATUS_OK, {"40 from 0, paged", "23 from 17, paged", "6 from 34, paged"}},
        // The agent has sent all virtual machines, but the list of the caller is not full. So the library sends one
        // more request.
        {MACHINE_COUNT + 10,
         RM_STATUS_OK,
         {"50 from 0, paged", "33 from 17, paged", "16 from 34, paged", "10 from 40, paged"}},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "capacity " << row.capacity);
        agent.sendOrder("forget");  // clears the list of received requests
        ListBuffer<RM_VM_LIST> list(row.capacity);
        EXPECT_EQ(RM_ListVM(host, FC_PORT, list.get()), row.expectedStatus);
        ASSERT_EQ(list->count, MACHINE_COUNT);
        if (row.expectedStatus == RM_STATUS_OK) {
            for (uint32_t i = 0; i < list->count; ++i)
                EXPECT_EQ(list->entries[i].text, L"vm" + std::to_wstring(i));
        }
        EXPECT_EQ(describeListRequests(), row.expectedRequests);
    }
}

TEST_F(VirtualMachines, AreListedOnlyWithinCapacity)
{
    const struct {
        const char* title;  // what the reply of the agent contains
        std::string order;  // makes the agent send this reply
        uint32_t capacity;  // of the caller's list
        RM_STATUS expectedStatus;
        uint32_t expectedCount;
    } rows[] = {
        // Replies with a whole list
        {.title = "one entry, for an empty list",
         .order = createReplyOrder({.count = 1, .entries = 1}),
         .capacity = 0,
         .expectedStatus = RM_STATUS_ERROR_MORE_DATA,
         .expectedCount = 1},
        {.title = "no entries",
         .order = createReplyOrder({.count = 0}),
         .capacity = 0,
         .expectedStatus = RM_STATUS_OK,
         .expectedCount = 0},
        {.title = "fewer entries than its count",
         .order = createReplyOrder({.count = 2, .entries = 1}),
         .capacity = 2,
         .expectedStatus = RM_STATUS_ERROR_BAD_DATA,
         .expectedCount = 2},
        {.title = "no count",
         .order = createReplyOrder({}),
         .capacity = 2,
         .expectedStatus = RM_STATUS_ERROR_BAD_DATA,
         .expectedCount = 2},
        {.title = "all entries instead of a page",
         .order = createReplyOrder({.count = 2, .entries = 2}),
         .capacity = 20,
         .expectedStatus = RM_STATUS_OK,
         .expectedCount = 2},
        // Replies with a page, which is a part of the list with up to 17 entries (PAGE_SIZE). Their count is increased
        // by the constant PAGED. If the first page is invalid, the caller receives the count 0.
        {.title = "a page that fits; the same page again exceeds the capacity",
         .order = createReplyOrder({.count = PAGE_SIZE + PAGED, .entries = PAGE_SIZE}),
         .capacity = 20,
         .expectedStatus = RM_STATUS_ERROR_MORE_DATA,
         .expectedCount = 2 * PAGE_SIZE},
        {.title = "a page with fewer entries than its count",
         .order = createReplyOrder({.count = PAGE_SIZE + PAGED, .entries = PAGE_SIZE - 1}),
         .capacity = 20,
         .expectedStatus = RM_STATUS_ERROR_BAD_DATA,
         .expectedCount = 0},
        {.title = "a very large count",
         .order = createReplyOrder({.count = UINT32_MAX, .entries = PAGE_SIZE}),
         .capacity = 20,
         .expectedStatus = RM_STATUS_ERROR_MORE_DATA,
         .expectedCount = UINT32_MAX - PAGED},
        {.title = "an entry after the end of the list",
         .order = createReplyOrder({.count = 1 + PAGED, .entries = 1, .firstIndex = 20}),
         .capacity = 20,
         .expectedStatus = RM_STATUS_ERROR,
         .expectedCount = 0},
        {.title = "an entry after a gap",
         .order = createReplyOrder({.count = 1 + PAGED, .entries = 1, .firstIndex = 5}),
         .capacity = 20,
         .expectedStatus = RM_STATUS_ERROR_BAD_DATA,
         .expectedCount = 0},
        // Each reply contains the first entry again, so the list never has a second entry. The library stops when it
        // has received as many entries as the capacity.
        {.title = "always the first entry",
         .order = createReplyOrder({.count = 1 + PAGED, .entries = 1, .firstIndex = 0}),
         .capacity = 20,
         .expectedStatus = RM_STATUS_OK,
         .expectedCount = 1},
        {.title = "a refusal because the list is too small (reason 16), but without the necessary capacity",
         .order = std::string("refuse ") + opcodes::VIRTUAL_MACHINES + " 16 0 0",
         .capacity = 1,
         .expectedStatus = RM_STATUS_ERROR_BAD_DATA,
         .expectedCount = 1},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        agent.replyNormally();
        agent.sendOrder(row.order);
        ListBuffer<RM_VM_LIST> list(row.capacity);
        EXPECT_EQ(RM_ListVM(host, FC_PORT, list.get()), row.expectedStatus);
        ASSERT_EQ(list->count, row.expectedCount);

        // The texts in the reply fill their fields, and have no terminating zero. The library must add the zero.
        constexpr size_t MAX_TEXT_LENGTH = 127;  // the field has 128 characters
        if (row.expectedStatus == RM_STATUS_OK) {
            for (uint32_t i = 0; i < list->count; ++i)
                EXPECT_EQ(wcslen(list->entries[i].text), MAX_TEXT_LENGTH);
        }
    }
}

TEST_F(VirtualMachines, ReportTheirDetailsAndPorts)
{
    // The description of the hypervisor consists of three texts and a number. The test agent reports the version 7.0 as
    // the third text, and the number of its virtual machines as the number.
    RM_VM_HOST_INFO hypervisor;
    ASSERT_EQ(RM_VMGetHostInfo(host, FC_PORT, &hypervisor), RM_STATUS_OK);
    EXPECT_STREQ(hypervisor.texts[2], L"7.0");
    EXPECT_EQ(hypervisor.number, MACHINE_COUNT);

    // For the virtual machine "vmN", the test agent reports the number 100 + N, and a memory of 1024 * (N + 1).
    RM_VM_INFO info;
    ASSERT_EQ(RM_GetVMInfo(host, FC_PORT, L"vm2", &info), RM_STATUS_OK);
    constexpr uint32_t RUNNING = 5;
    EXPECT_EQ(info.number, 102u);
    EXPECT_EQ(info.host.number, MACHINE_COUNT);
    EXPECT_EQ(info.memory, 3072u);
    EXPECT_EQ(info.state, RUNNING);
    EXPECT_STREQ(info.name, L"vm2");
    EXPECT_STREQ(info.guestOs, L"Guest");

    // An identifier can have 127 characters.
    EXPECT_EQ(RM_GetVMInfo(host, FC_PORT, std::wstring(127, 'x').c_str(), &info), RM_STATUS_ERROR_NOT_FOUND);
    EXPECT_EQ(RM_GetVMInfo(host, FC_PORT, std::wstring(128, 'x').c_str(), &info), RM_STATUS_ERROR_INVALID_ARG);

    // The virtual machine has three virtual ports. Each of them reports this virtual machine as its owner.
    for (const uint32_t capacity : {0, 2, 5}) {
        SCOPED_TRACE(testing::Message() << "capacity " << capacity);
        ListBuffer<RM_VPORT_LIST> ports(capacity);
        ASSERT_EQ(RM_GetVPortFromVM(host, FC_PORT, "vm2", ports.get()), RM_STATUS_OK);
        ASSERT_EQ(ports->count, std::min(capacity, 3u));
        for (uint32_t i = 0; i < ports->count; ++i) {
            const RM_VPORT_KEY key{.names = {FC_PORT, ports->entries[i].wwpn}};
            RM_VM_NAME owner;
            ASSERT_EQ(RM_GetVMFromVPort(host, FC_PORT, &key, &owner), RM_STATUS_OK);
            EXPECT_STREQ(owner.name, "vm2");
        }
    }

    // The name of a virtual machine can have 539 bytes.
    ListBuffer<RM_VPORT_LIST> ports(1);
    EXPECT_EQ(RM_GetVPortFromVM(host, FC_PORT, std::string(539, 'x').c_str(), ports.get()), RM_STATUS_ERROR_NOT_FOUND);
    EXPECT_EQ(RM_GetVPortFromVM(host, FC_PORT, std::string(540, 'x').c_str(), ports.get()),
              RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_GetVPortFromVM(host, FC_PORT, nullptr, ports.get()), RM_STATUS_ERROR_NULL_BUFFER);
    EXPECT_EQ(RM_GetVMFromVPort(host, FC_PORT, nullptr, nullptr), RM_STATUS_ERROR_NULL_BUFFER);

    // The texts in the reply fill their whole fields, which have 64 characters. There is no terminating zero, so the
    // library must replace the last character by a zero.
    constexpr size_t RECORD_OFFSET = 8;
    const std::string payload(RECORD_OFFSET + sizeof(RM_VM_INFO), 'w');
    agent.sendOrder(formatOrderToReplyWithPayload(opcodes::VIRTUAL_MACHINE, formatHex(payload)));
    ASSERT_EQ(RM_GetVMInfo(host, FC_PORT, L"vm2", &info), RM_STATUS_OK);
    EXPECT_EQ(wcslen(info.host.texts[0]), 63u);
    EXPECT_EQ(wcslen(info.name), 63u);
    EXPECT_EQ(wcslen(info.guestOs), 63u);

    // The reply is one byte too short.
    constexpr size_t REPLY_SIZE = HEADER_SIZE + RECORD_OFFSET + sizeof(RM_VM_HOST_INFO);
    agent.sendOrder("length " + std::to_string(REPLY_SIZE - 1));
    EXPECT_EQ(RM_VMGetHostInfo(host, FC_PORT, &hypervisor), RM_STATUS_ERROR_BAD_DATA);

    // Ports of this host are not supported.
    EXPECT_EQ(LRM_ListVM(FC_PORT, ListBuffer<RM_VM_LIST>(1).get()), RM_STATUS_ERROR_NOT_SUPPORTED);
}
