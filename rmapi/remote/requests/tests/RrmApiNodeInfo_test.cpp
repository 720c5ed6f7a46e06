// Tests how the targets of a remote port are read: first their number, and then pages of up to 16 targets.
//
// CTest runs this file on a simulated host: --scenario none --net rrm-node-info=10.46.0.1
#include "rmapi/remote/requests/RrmApiNodeInfo.h"

#include <gmock/gmock.h>

#include <memory>
#include <set>

#include "RmStorage.h"
#include "rmapi/remote/ct/tests/AgentMessages.h"

using testing::HasSubstr;

namespace {

constexpr uint32_t TARGETS = 40;                       // the number of targets that the remote port has
constexpr size_t ENTRY_SIZE = 568, NAME_OFFSET = 284;  // the size of an entry, and the offset of the target's name

using NodeCall = std::function<RM_STATUS(HBA_NAME host, HBA_NAME port, RM_NodeInfo* list)>;
const NodeCall READ_NODES = RRM_GetAllNodeInfo;
const NodeCall READ_NODES_V2 = [](HBA_NAME host, HBA_NAME port, RM_NodeInfo* list) {
    // Only the lowest byte of this number must be sent. So the number has a second byte, and agents must receive 3.
    constexpr int TARGET_KIND = 0x103;
    return RRM_GetAllNodeInfoV2(host, port, TARGET_KIND, list);
};

// The caller's list, which has exactly the given capacity. So the address sanitizer reports each write past the end of
// the list.
class NodeList {
public:
    explicit NodeList(uint32_t capacity) : m_words(new uint64_t[countWords(capacity)]()), m_capacity(capacity)
    {
        (*this)->NumberOfEntries = capacity;
    }
    RM_NodeInfo* operator->() const { return reinterpret_cast<RM_NodeInfo*>(m_words.get()); }
    operator RM_NodeInfo*() const { return operator->(); }

    // Returns the number of different targets in the list.
    size_t countTargets() const
    {
        std::set<std::string> names;
        for (uint32_t i = 0; i < m_capacity; ++i)
            names.insert(formatHex((*this)->entries[i].wwpn));
        names.erase(std::string(16, '0'));  // the name in unused entries
        return names.size();
    }

private:
    static size_t countWords(uint32_t capacity)
    {
        // Both sizes are multiples of 8.
        return (sizeof(RM_NodeInfo) + capacity * sizeof(RM_NodeInfoEntry)) / 8;
    }

    const std::unique_ptr<uint64_t[]> m_words;
    const uint32_t m_capacity;
};

class RemoteNodes : public CtTest {
protected:
    static constexpr uint32_t NO_TRACE_FLAGS = 0;  // for captureLog(): no trace lines

    // Returns an order for the test agent: it replies to requests for targets with a page that contains these entries.
    // Four words, which are 0 here, come before the entries.
    static std::string formatPageOrder(const std::string& entries)
    {
        return formatOrderToReplyWithPayload(opcodes::TARGETS, formatZeros(16) + entries);
    }

    sim::TestAgent agent{"rrm-node-info=10.46.0.2", "", "many_targets.scn"};
    const HBA_NAME host = agent.host();
    const HBA_NAME portName = {{0x10, 0x00, 0x02, 0xD0, 0xF0, 0x20, 0x00, 0x00}};
};

}  // namespace

TEST_F(RemoteNodes, ReadsTheListInPages)
{
    // The port has 40 targets, and a page contains up to 16. Both versions of the function must return the same list.
    const std::pair<const char*, NodeCall> versions[] = {{"first version", READ_NODES},
                                                         {"second version", READ_NODES_V2}};
    for (const auto& [title, call] : versions) {
        SCOPED_TRACE(title);
        agent.replyNormally();
        NodeList list(TARGETS + 1);
        ASSERT_EQ(call(host, portName, list), RM_STATUS_OK);
        EXPECT_EQ(list->NumberOfEntries, TARGETS);
        EXPECT_EQ(list.countTargets(), TARGETS) << "each target must be in the list once";
        EXPECT_EQ(agent.receivedRequests().size(), 1 + 3u) << "one request for the count, and one for each page";

        const RM_NodeInfoEntry& last = list->entries[TARGETS - 1];
        EXPECT_EQ(last.nodeState & NODE_STATE_FCP, NODE_STATE_FCP);
        EXPECT_EQ(last.targetID, TARGETS - 1);
        EXPECT_EQ(last.isNvme, 0u);
        EXPECT_EQ(last.padding, 0u);
        EXPECT_THAT(last.OSDeviceName, HasSubstr("/sys/class/scsi_host/host"));
    }
}

TEST_F(RemoteNodes, ReturnsTheNeededCapacityIfTheListIsTooSmall)
{
    // The list is too small. So the function reads only the number of targets.
    for (const uint32_t capacity : {0u, TARGETS - 1}) {
        SCOPED_TRACE(testing::Message() << "capacity " << capacity);
        agent.replyNormally();
        NodeList list(capacity);
        EXPECT_EQ(RRM_GetAllNodeInfo(host, portName, list), RM_STATUS_ERROR_BUFFER_TOO_SMALL);
        EXPECT_EQ(list->NumberOfEntries, TARGETS);
        EXPECT_EQ(list.countTargets(), 0u);
        EXPECT_EQ(agent.receivedRequests().size(), 1u);
    }

    // The agent reports that the port has no target. The number is the fifth word of the payload.
    agent.sendOrder(formatOrderToReplyWithPayload(opcodes::TARGETS, "00000000 00000000 00000000 00000000 00000000"));
    NodeList list(3);
    EXPECT_EQ(RRM_GetAllNodeInfo(host, portName, list), RM_STATUS_OK);
    EXPECT_EQ(list->NumberOfEntries, 0u);
}

TEST_F(RemoteNodes, FailsIfThePagesDoNotMatchTheCount)
{
    // In these rows, the pages do not match the number of targets that was read before. A page has up to 16 targets.
    // The order "surplus" increases the reported number.
    //
    // The texts in the log must not change, although some are not logical: for an empty page, "< 0" means that the
    // length must be above 0.
    const auto formatPageOfSize = [](size_t size) { return formatPageOrder(std::string(2 * size, '1')); };
    constexpr size_t TOO_LONG_FOR_A_REPLY = 9097;  // with the 120 bytes before the page, the reply has 9217 bytes
    const std::string hostInLog = " for host 10.46.0.2, adapter 10:00:02:d0:f0:20:00:00";
    const struct {
        const char* scenario;
        std::string order;
        RM_STATUS status;
        size_t targets;  // in the list after the call
        std::string log;
    } rows[] = {
        {.scenario = "the count is 45, but there are only 40 targets",
         .order = "surplus 5",
         .status = RM_STATUS_ERROR_BAD_DATA,
         .targets = 40,
         .log = "Loop# 3: got last entries flag, but more entries remaining (5)"},
        {.scenario = "the count is 38, but there are 40 targets",
         .order = "surplus 4294967294",  // -2 in 32 bits
         .status = RM_STATUS_ERROR_BAD_DATA,
         .targets = 32,
         // The page has 8 entries, but only 6 are missing in the list.
         .log = "Loop# 3: returned data length (4544) > remaining size (3408)"},
        {.scenario = "a page that ends within an entry",
         .order = formatPageOfSize(ENTRY_SIZE - 1),
         .status = RM_STATUS_ERROR_BAD_DATA,
         .targets = 0,
         .log = "Loop# 1: returned data length (567) ends within an entry"},
        {.scenario = "an empty page",
         .order = formatPageOfSize(0),
         .status = RM_STATUS_ERROR_BAD_DATA,
         .targets = 0,
         .log = "Loop# 1: returned data length < 0 (0)"},
        {.scenario = "a page that is longer than a reply can be",
         .order = formatPageOfSize(TOO_LONG_FOR_A_REPLY),
         .status = RM_STATUS_ERROR_BAD_DATA,
         .targets = 0,
         .log = "Loop# 1: returned data length (9217) > request length (9216)"},
        {.scenario = "a page that is refused",
         .order = formatRefuseOrder(opcodes::TARGETS, {.vendorByte = 6}),
         .status = RM_STATUS_ERROR,
         .targets = 0,
         .log = ""},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.scenario);
        agent.replyNormally();
        agent.sendOrder(row.order);
        NodeList list(45);
        const std::string log =
            captureLog(NO_TRACE_FLAGS, [&] { EXPECT_EQ(READ_NODES_V2(host, portName, list), row.status); });
        EXPECT_EQ(list.countTargets(), row.targets);
        if (row.log.empty())
            EXPECT_EQ(log, "");
        else
            EXPECT_THAT(log, HasSubstr(row.log + hostInLog));
    }
}

TEST_F(RemoteNodes, ReadsTheRestAfterAShortPage)
{
    // The first page contains only one entry, with the name of a target. The other 39 targets follow in three pages.
    const std::string entry =
        formatZeros(NAME_OFFSET) + "5000000000000001" + formatZeros(ENTRY_SIZE - NAME_OFFSET - sizeof(HBA_NAME));
    agent.sendOrder(formatPageOrder(entry));
    agent.sendOrder(formatLimitOrder(opcodes::TARGETS, 1));  // the agent sends this short page only once
    NodeList list(TARGETS);
    EXPECT_EQ(READ_NODES_V2(host, portName, list), RM_STATUS_OK);
    EXPECT_EQ(list.countTargets(), TARGETS);
    EXPECT_EQ(agent.receivedRequests().size(), 1 + 1 + 3u) << "the count, the short page, and three further pages";
}

TEST_F(RemoteNodes, ReturnsWhyTheCountCouldNotBeRead)
{
    // In these rows, the request for the number of targets fails. The library expects replies of up to 9216 bytes.
    constexpr uint32_t UNUSED_EXPLANATION = 5;
    const struct {
        const char* scenario;
        std::string order;
        RM_STATUS status;
        const char* log;
    } rows[] = {
        {"refusal with a status",
         formatRefuseOrder(
             opcodes::TARGETS,
             {.reason = REASON_OTHER, .explanation = UNUSED_EXPLANATION, .vendorByte = RM_STATUS_ERROR_ILLEGAL_INDEX}),
         RM_STATUS_ERROR_ILLEGAL_INDEX, ""},
        {"unknown command",
         formatRefuseOrder(opcodes::TARGETS, {.reason = REASON_UNKNOWN_COMMAND, .explanation = UNUSED_EXPLANATION}),
         RM_STATUS_ERROR_NOT_SUPPORTED, ""},
        // The count is the fifth word of the payload, but this payload has only four words. The text in the log is
        // misleading, but must not change.
        {"reply without the count", formatOrderToReplyWithPayload(opcodes::TARGETS, formatZeros(16)),
         RM_STATUS_ERROR_BAD_DATA, "initreq - returned data length 0 (0x0) > request length 9216 for host 10.46.0.2"},
        // With the header of 104 bytes, this reply has 9304 bytes.
        {"reply that is too long", formatOrderToReplyWithPayload(opcodes::TARGETS, formatZeros(9200)),
         RM_STATUS_ERROR_BAD_DATA, "initreq - received data size 9304 > orig. receive size 9216 for host 10.46.0.2"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.scenario);
        agent.sendOrder(row.order);
        constexpr uint32_t CAPACITY = 3;
        NodeList list(CAPACITY);
        const std::string log =
            captureLog(NO_TRACE_FLAGS, [&] { EXPECT_EQ(RRM_GetAllNodeInfo(host, portName, list), row.status); });
        EXPECT_THAT(log, HasSubstr(row.log));
        EXPECT_EQ(list->NumberOfEntries, CAPACITY) << "the caller's number must not change";
    }
}

TEST_F(RemoteNodes, SendsRequestsInTheAgreedFormat)
{
    // Each call sends four requests: one for the number of targets, and one for each of the three pages. So the
    // requests 2 and 6 read the second page.
    NodeList list(TARGETS);
    RRM_GetAllNodeInfo(host, portName, list);
    READ_NODES_V2(host, portName, list);
    const auto received = agent.receivedRequests();
    ASSERT_EQ(received.size(), 8u);
    const auto formatPayload = [&](size_t index) { return formatHex(received[index].substr(CT_GS3_HEADER_SIZE)); };

    const std::string readCount = formatWord(0), readPage = formatWord(1), none = formatWord(0);
    const std::string secondPage = formatWord(16);  // the index of its first target
    const std::string port = formatHex(portName), address = formatHex(host);

    // The requests of RRM_GetAllNodeInfo()
    EXPECT_EQ(formatPayload(0), PAYLOAD_MARK + readCount + none + none + port + address);
    EXPECT_EQ(formatPayload(2), PAYLOAD_MARK + readPage + secondPage + none + port + address);

    // The requests of RRM_GetAllNodeInfoV2(). The request for the count has one more word. The request for a page also
    // contains the kind of the targets, but only half of the host's address.
    const std::string targetKind = formatWord(3), halfAddress = address.substr(0, address.size() / 2);
    EXPECT_EQ(formatPayload(4), PAYLOAD_MARK + readCount + none + none + none + port + address);
    EXPECT_EQ(formatPayload(6), PAYLOAD_MARK + readPage + secondPage + targetKind + none + port + halfAddress);
}
