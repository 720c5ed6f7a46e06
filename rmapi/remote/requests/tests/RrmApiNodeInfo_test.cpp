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
    return RRM_GetAllNodeInfoV2(host, port, 0x103, list);
};

// A caller's list, not an entry longer than it says: the sanitizer sees what is written behind it.
class NodeList {
public:
    explicit NodeList(uint32_t room) : m_words(new uint64_t[words(room)]()), m_room(room)
    {
        (*this)->NumberOfEntries = room;
    }
    RM_NodeInfo* operator->() const { return reinterpret_cast<RM_NodeInfo*>(m_words.get()); }
    operator RM_NodeInfo*() const { return operator->(); }

    size_t filled() const
    {
        std::set<std::string> names;
        for (uint32_t i = 0; i < m_room; ++i)
            names.insert(formatHex((*this)->entries[i].wwpn));
        names.erase(std::string(16, '0'));
        return names.size();
    }

private:
    static size_t words(uint32_t room) { return (sizeof(RM_NodeInfo) + room * sizeof(RM_NodeInfoEntry)) / 8; }

    const std::unique_ptr<uint64_t[]> m_words;
    const uint32_t m_room;
};

class RemoteNodes : public CtTest {
protected:
    sim::TestAgent agent{"rrm-node-info=10.46.0.2", "", "many_targets.scn"};
    const HBA_NAME host = agent.host();
    const HBA_NAME name = {{0x10, 0x00, 0x02, 0xD0, 0xF0, 0x20, 0x00, 0x00}};
};

}  // namespace

TEST_F(RemoteNodes, ComeInPages)
{
    for (const NodeCall& call : {FIRST_VERSION, SECOND_VERSION}) {
        agent.sendOrder("normal");
        NodeList list(41);
        ASSERT_EQ(call(host, name, list), 0u);
        EXPECT_EQ(list->NumberOfEntries, 40u);
        EXPECT_EQ(list.filled(), 40u);
        EXPECT_EQ(agent.receivedRequests().size(), 1 + 3u);
        const RM_NodeInfoEntry& last = list->entries[39];
        EXPECT_EQ(last.nodeState & NODE_STATE_FCP, NODE_STATE_FCP);
        EXPECT_EQ(last.targetID, 39u);
        EXPECT_EQ(last.isNvme, 0u);
        EXPECT_EQ(last.padding, 0u);
        EXPECT_THAT(last.OSDeviceName, HasSubstr("/sys/class/scsi_host/host"));
    }
}

TEST_F(RemoteNodes, NeedRoom)
{
    for (const uint32_t room : {0, 39}) {
        agent.sendOrder("normal");
        NodeList list(room);
        EXPECT_EQ(RRM_GetAllNodeInfo(host, name, list), 191u);
        EXPECT_EQ(list->NumberOfEntries, 40u);
        EXPECT_EQ(list.filled(), 0u);
        EXPECT_EQ(agent.receivedRequests().size(), 1u);
    }
    agent.sendOrder(formatAcceptOrder("178", "00000000 00000000 00000000 00000000 00000000"));
    NodeList list(3);
    EXPECT_EQ(RRM_GetAllNodeInfo(host, name, list), 0u);
    EXPECT_EQ(list->NumberOfEntries, 0u);
}

TEST_F(RemoteNodes, ThatAreTooFewOrTooManyAreNoList)
{
    const std::string head = "00000000 00000000 00000000 00000000";
    const auto page = [&](size_t size) { return formatAcceptOrder("178", head + std::string(2 * size, '1')); };
    const std::string ofHost = " for host 10.46.0.2, adapter 10:00:02:d0:f0:20:00:00";
    const struct {
        const char* what;
        std::string order;
        RM_STATUS status;
        size_t filled;
        std::string log;
    } rows[] = {
        {"a page is missing", "surplus 5", 188, 40, "Loop# 3: got last entries flag, but more entries remaining (5)"},
        {"a surplus of entries", "surplus 4294967294", 188, 32,
         "Loop# 3: returned data length (4544) > remaining size (3408)"},
        {"a page that is cut", page(567), 188, 0, "Loop# 1: returned data length (567) ends within an entry"},
        {"an empty page", page(0), 188, 0, "Loop# 1: returned data length < 0 (0)"},
        {"a page beyond all room", page(9097), 188, 0, "Loop# 1: returned data length (9217) > request length (9216)"},
        {"a page that is refused", "refuse 178 ff 0 6", 1, 0, ""},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        agent.sendOrder("normal");
        agent.sendOrder(row.order);
        NodeList list(45);
        const std::string log = captureLog(0, [&] { EXPECT_EQ(SECOND_VERSION(host, name, list), row.status); });
        EXPECT_EQ(list.filled(), row.filled);
        if (row.log.empty())
            EXPECT_EQ(log, "");
        else
            EXPECT_THAT(log, HasSubstr(row.log + ofHost));
    }
}

TEST_F(RemoteNodes, AShortPageIsFollowedByTheRest)
{
    const std::string invented = std::string(2 * 284, '0') + "5000000000000001" + std::string(2 * 276, '0');
    agent.sendOrder(formatAcceptOrder("178", "00000000 00000000 00000000 00000000" + invented));
    agent.sendOrder("times 178 1");
    NodeList list(40);
    EXPECT_EQ(SECOND_VERSION(host, name, list), 0u);
    EXPECT_EQ(list.filled(), 40u);
    EXPECT_EQ(agent.receivedRequests().size(), 1 + 1 + 3u);
}

TEST_F(RemoteNodes, TellWhyThereIsNoCount)
{
    const struct {
        std::string order;
        RM_STATUS status;
        const char* log;
    } rows[] = {
        {"refuse 178 9 5 6", 6, ""},
        {"refuse 178 1 5 0", 2, ""},
        {formatAcceptOrder("178", "00000000 00000000 00000000 00000000"), 188,
         "initreq - returned data length 0 (0x0) > request length 9216 for host 10.46.0.2"},
        {formatAcceptOrder("178", std::string(2 * 9200, '0')), 188,
         "initreq - received data size 9304 > orig. receive size 9216 for host 10.46.0.2"},
    };
    for (const auto& row : rows) {
        agent.sendOrder(row.order);
        NodeList list(3);
        const std::string log = captureLog(0, [&] { EXPECT_EQ(RRM_GetAllNodeInfo(host, name, list), row.status); });
        EXPECT_THAT(log, HasSubstr(row.log));
        EXPECT_EQ(list->NumberOfEntries, 3u);
    }
}

TEST_F(RemoteNodes, AreAskedForInTheLayoutThatHostsAgreedOn)
{
    const std::string port = "100002d0f0200000", address = formatHex(host);
    const std::string none = "00000000", page = "00000001", mark = "000000c9";
    NodeList list(40);
    RRM_GetAllNodeInfo(host, name, list);
    SECOND_VERSION(host, name, list);
    const auto received = agent.receivedRequests();
    ASSERT_EQ(received.size(), 8u);
    EXPECT_EQ(formatHex(received[0].substr(104)), mark + none + none + none + port + address);
    EXPECT_EQ(formatHex(received[2].substr(104)), mark + page + "00000010" + none + port + address);
    EXPECT_EQ(formatHex(received[4].substr(104)), mark + none + none + none + none + port + address);
    EXPECT_EQ(formatHex(received[6].substr(104)),
              mark + page + "00000010" + "00000003" + none + port + address.substr(0, 8));
}
