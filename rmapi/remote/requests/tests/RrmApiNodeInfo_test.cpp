// run: simhost --scenario none --net rrm-node-info=10.46.0.1
#include "rmapi/remote/requests/RrmApiNodeInfo.h"

#include <gmock/gmock.h>

#include <memory>
#include <set>

#include "RmStorage.h"
#include "simulation/testing/CtTest.h"

using testing::HasSubstr;

namespace {

using NodeCall = std::function<RM_STATUS(HBA_NAME host, HBA_NAME port, RM_NodeInfo* list)>;
const NodeCall FIRST_VERSION = RRM_GetAllNodeInfo;
const NodeCall SECOND_VERSION = [](HBA_NAME host, HBA_NAME port, RM_NodeInfo* list) {
    constexpr int TARGET_KIND = 0x103;  // only the last byte is sent
    return RRM_GetAllNodeInfoV2(host, port, TARGET_KIND, list);
};

// The caller's list, which has exactly the given capacity. So the address sanitizer reports each write behind the list.
class NodeList {
public:
    explicit NodeList(uint32_t capacity) : m_words(new uint64_t[countWords(capacity)]()), m_capacity(capacity)
    {
        (*this)->NumberOfEntries = capacity;
    }
    RM_NodeInfo* operator->() const { return reinterpret_cast<RM_NodeInfo*>(m_words.get()); }
    operator RM_NodeInfo*() const { return operator->(); }

    // Returns the number of different ports in the list.
    size_t countPorts() const
    {
        std::set<std::string> names;
        for (uint32_t i = 0; i < m_capacity; ++i)
            names.insert(formatHex((*this)->entries[i].wwpn));
        names.erase(std::string(16, '0'));
        return names.size();
    }

private:
    static size_t countWords(uint32_t capacity)
    {
        return (sizeof(RM_NodeInfo) + capacity * sizeof(RM_NodeInfoEntry)) / 8;
    }

    const std::unique_ptr<uint64_t[]> m_words;
    const uint32_t m_capacity;
};

class RemoteNodes : public CtTest {
protected:
    sim::TestAgent agent{"rrm-node-info=10.46.0.2", "", "many_targets.scn"};
    const HBA_NAME host = agent.host();
    const HBA_NAME portName = {{0x10, 0x00, 0x02, 0xD0, 0xF0, 0x20, 0x00, 0x00}};
};

}  // namespace

TEST_F(RemoteNodes, ReadsTheListInPages)
{
    for (const NodeCall& call : {FIRST_VERSION, SECOND_VERSION}) {
        agent.sendOrder("normal");
        NodeList list(41);
        ASSERT_EQ(call(host, portName, list), RM_STATUS_OK);
        EXPECT_EQ(list->NumberOfEntries, 40u);
        EXPECT_EQ(list.countPorts(), 40u);
        EXPECT_EQ(agent.receivedRequests().size(), 1 + 3u) << "one request for the count, and one for each page";
        const RM_NodeInfoEntry& last = list->entries[39];
        EXPECT_EQ(last.nodeState & NODE_STATE_FCP, NODE_STATE_FCP);
        EXPECT_EQ(last.targetID, 39u);
        EXPECT_EQ(last.isNvme, 0u);
        EXPECT_EQ(last.padding, 0u);
        EXPECT_THAT(last.OSDeviceName, HasSubstr("/sys/class/scsi_host/host"));
    }
}

TEST_F(RemoteNodes, ReturnsTheNeededCapacityIfTheListIsTooSmall)
{
    // The port has 40 targets.
    for (const uint32_t capacity : {0, 39}) {
        agent.sendOrder("normal");
        NodeList list(capacity);
        EXPECT_EQ(RRM_GetAllNodeInfo(host, portName, list), RM_STATUS_ERROR_BUFFER_TOO_SMALL);
        EXPECT_EQ(list->NumberOfEntries, 40u);
        EXPECT_EQ(list.countPorts(), 0u);
        EXPECT_EQ(agent.receivedRequests().size(), 1u);
    }

    // The port has no target.
    agent.sendOrder(formatAcceptOrder("178", "00000000 00000000 00000000 00000000 00000000"));
    NodeList list(3);
    EXPECT_EQ(RRM_GetAllNodeInfo(host, portName, list), RM_STATUS_OK);
    EXPECT_EQ(list->NumberOfEntries, 0u);
}

TEST_F(RemoteNodes, FailsIfThePagesDoNotMatchTheCount)
{
    const std::string head = "00000000 00000000 00000000 00000000";
    const auto page = [&](size_t size) { return formatAcceptOrder("178", head + std::string(2 * size, '1')); };
    const std::string hostInLog = " for host 10.46.0.2, adapter 10:00:02:d0:f0:20:00:00";
    const struct {
        const char* what;
        std::string order;
        RM_STATUS status;
        size_t ports;
        std::string log;
    } rows[] = {
        {.what = "a page is missing",
         .order = "surplus 5",
         .status = RM_STATUS_ERROR_BAD_DATA,
         .ports = 40,
         .log = "Loop# 3: got last entries flag, but more entries remaining (5)"},
        {.what = "more entries than the count says",
         .order = "surplus 4294967294",
         .status = RM_STATUS_ERROR_BAD_DATA,
         .ports = 32,
         .log = "Loop# 3: returned data length (4544) > remaining size (3408)"},
        {.what = "a page that ends within an entry",
         .order = page(567),
         .status = RM_STATUS_ERROR_BAD_DATA,
         .ports = 0,
         .log = "Loop# 1: returned data length (567) ends within an entry"},
        {.what = "an empty page",
         .order = page(0),
         .status = RM_STATUS_ERROR_BAD_DATA,
         .ports = 0,
         .log = "Loop# 1: returned data length < 0 (0)"},
        {.what = "a page that is longer than a reply can be",
         .order = page(9097),
         .status = RM_STATUS_ERROR_BAD_DATA,
         .ports = 0,
         .log = "Loop# 1: returned data length (9217) > request length (9216)"},
        {.what = "a page that is refused",
         .order = "refuse 178 ff 0 6",
         .status = RM_STATUS_ERROR,
         .ports = 0,
         .log = ""},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        agent.sendOrder("normal");
        agent.sendOrder(row.order);
        NodeList list(45);
        const std::string log = captureLog(0, [&] { EXPECT_EQ(SECOND_VERSION(host, portName, list), row.status); });
        EXPECT_EQ(list.countPorts(), row.ports);
        if (row.log.empty())
            EXPECT_EQ(log, "");
        else
            EXPECT_THAT(log, HasSubstr(row.log + hostInLog));
    }
}

TEST_F(RemoteNodes, ReadsTheRestAfterAShortPage)
{
    const std::string shortPage = std::string(2 * 284, '0') + "5000000000000001" + std::string(2 * 276, '0');
    agent.sendOrder(formatAcceptOrder("178", "00000000 00000000 00000000 00000000" + shortPage));
    agent.sendOrder("times 178 1");
    NodeList list(40);
    EXPECT_EQ(SECOND_VERSION(host, portName, list), RM_STATUS_OK);
    EXPECT_EQ(list.countPorts(), 40u);
    EXPECT_EQ(agent.receivedRequests().size(), 1 + 1 + 3u) << "the count, the short page, and three further pages";
}

TEST_F(RemoteNodes, ReturnsWhyTheCountCouldNotBeRead)
{
    const struct {
        std::string order;
        RM_STATUS status;
        const char* log;
    } rows[] = {
        {"refuse 178 9 5 6", RM_STATUS_ERROR_ILLEGAL_INDEX, ""},
        {"refuse 178 1 5 0", RM_STATUS_ERROR_NOT_SUPPORTED, ""},
        {formatAcceptOrder("178", "00000000 00000000 00000000 00000000"), RM_STATUS_ERROR_BAD_DATA,
         "initreq - returned data length 0 (0x0) > request length 9216 for host 10.46.0.2"},
        {formatAcceptOrder("178", std::string(2 * 9200, '0')), RM_STATUS_ERROR_BAD_DATA,
         "initreq - received data size 9304 > orig. receive size 9216 for host 10.46.0.2"},
    };
    for (const auto& row : rows) {
        agent.sendOrder(row.order);
        NodeList list(3);
        const std::string log = captureLog(0, [&] { EXPECT_EQ(RRM_GetAllNodeInfo(host, portName, list), row.status); });
        EXPECT_THAT(log, HasSubstr(row.log));
        EXPECT_EQ(list->NumberOfEntries, 3u);
    }
}

TEST_F(RemoteNodes, SendsRequestsInTheAgreedFormat)
{
    const std::string port = "100002d0f0200000", address = formatHex(host);
    const std::string none = "00000000", page = "00000001", mark = "000000c9";
    NodeList list(40);
    RRM_GetAllNodeInfo(host, portName, list);
    SECOND_VERSION(host, portName, list);
    const auto received = agent.receivedRequests();
    ASSERT_EQ(received.size(), 8u);

    // The count and the second page, with the first and with the second version of the requests
    EXPECT_EQ(formatHex(received[0].substr(CT_GS3_HEADER_SIZE)), mark + none + none + none + port + address);
    EXPECT_EQ(formatHex(received[2].substr(CT_GS3_HEADER_SIZE)), mark + page + "00000010" + none + port + address);
    EXPECT_EQ(formatHex(received[4].substr(CT_GS3_HEADER_SIZE)), mark + none + none + none + none + port + address);
    EXPECT_EQ(formatHex(received[6].substr(CT_GS3_HEADER_SIZE)),
              mark + page + "00000010" + "00000003" + none + port + address.substr(0, 8));
}
