// run: simhost --scenario none --net rrm-attributes=10.41.0.1
#include "rmapi/remote/requests/RrmApiAttributes.h"

#include <memory>

#include "RmAttributes.h"
#include "simulation/testing/CtTest.h"

namespace {

using BlockCall = RM_STATUS (*)(HBA_NAME host, HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);

// One entry with a text, as it travels and as callers get it.
const std::string SENT = "00000001 0201 0004 61626300";

// A caller's block, not a byte longer than it says: the sanitizer sees what is written behind it.
class Block {
public:
    explicit Block(uint32_t room) : size(room), m_room(room), m_bytes(new uint8_t[room])
    {
        memset(m_bytes.get(), 0xEE, room);
    }

    RM_STATUS read(BlockCall call, HBA_NAME host, HBA_NAME port)
    {
        return call(host, port, reinterpret_cast<RM_AttributeBlock*>(m_bytes.get()), &size);
    }
    std::string content() const { return formatHex({reinterpret_cast<const char*>(m_bytes.get()), m_room}); }

    uint32_t size;

private:
    const uint32_t m_room;
    const std::unique_ptr<uint8_t[]> m_bytes;
};

class RemoteAttributes : public CtTest {
protected:
    // The agent's answer from now on, written out.
    void answer(const std::string& opcode, const std::string& reply, const std::string& data) const
    {
        const std::string header = formatHex(parseHex("02000000 0a102000" + reply)) + std::string(2 * 88, '0');
        agent.sendOrder("answer " + opcode + " " + header + "00000000" + formatHex(parseHex(data)));
    }

    sim::TestAgent agent{"rrm-attributes=10.41.0.2", "", "none"};
};

constexpr char ACCEPT[] = "80024000 00000000";

}  // namespace

TEST_F(RemoteAttributes, FitTheCallersBlockOrStayOutside)
{
    const std::string untouched(2 * 12, 'e');
    const struct {
        const char* what;
        std::string data;
        uint32_t room;
        RM_STATUS status;
        uint32_t size;
        std::string content;
    } rows[] = {
        {"exact", SENT, 12, 0, 12, "010000000102040061626300"},
        {"more entries announced than there are", "00000009 0201 0004 61626300", 12, 0, 12, "010000000102040061626300"},
        {"one byte too long", SENT + "00", 12, 191, 13, untouched},
        {"far too long", std::string(2 * 30000, '1'), 12, 191, 30000, untouched},
        {"longer than any reply's room", std::string(2 * 9109, '1'), 9200, 188, 9109, std::string(2 * 9200, 'e')},
        {"nothing", "", 12, 188, 12, untouched},
    };
    for (const auto& row : rows) {
        answer("102", ACCEPT, row.data);
        Block block(row.room);
        EXPECT_EQ(block.read(RRM_GetHBAAttributes, agent.host(), PORT), row.status) << row.what;
        EXPECT_EQ(block.size, row.size) << row.what;
        EXPECT_EQ(block.content(), row.content) << row.what;
    }

    agent.sendOrder("answer 102 0200000080");  // not even a header
    EXPECT_EQ(Block(12).read(RRM_GetHBAAttributes, agent.host(), PORT), 1u);
}

TEST_F(RemoteAttributes, AreNoBlockWithoutAWholeCount)
{
    const std::pair<BlockCall, const char*> calls[] = {
        {RRM_GetServerAttributes, "101"},       {RRM_GetHBAAttributes, "102"},  {RRM_GetPortAttributes, "103"},
        {RRM_GetOriginalPortStatistics, "105"}, {RRM_GetPortStatistics, "109"}, {RRM_GetDiscoveryAttributes, "1b6"},
    };
    for (const auto& [call, opcode] : calls) {
        for (const char* data : {"7f", "7f7f7f"}) {
            answer(opcode, ACCEPT, data);
            Block block(4);
            EXPECT_EQ(block.read(call, agent.host(), PORT), 188u) << opcode;
            EXPECT_EQ(block.content(), "eeeeeeee") << opcode;
        }
    }
}

TEST_F(RemoteAttributes, OfAHotAdapterComeWithTheStatus)
{
    const std::string tooHot = "80014000 00ffe700";
    const std::string taken = "010000000102040061626300", untouched(2 * 12, 'e');
    const struct {
        BlockCall call;
        const char* opcode;
        std::string content;
    } rows[] = {
        {RRM_GetHBAAttributes, "102", taken},
        {RRM_GetDiscoveryAttributes, "1b6", taken},
        {RRM_GetPortAttributes, "103", untouched},
    };
    for (const auto& row : rows) {
        answer(row.opcode, tooHot, SENT);
        Block block(12);
        EXPECT_EQ(block.read(row.call, agent.host(), PORT), 231u);
        EXPECT_EQ(block.content(), row.content) << row.opcode;
    }
}

TEST_F(RemoteAttributes, AreRefusedForTheReasonThatTheCommandTells)
{
    const struct {
        BlockCall call;
        const char* refusal;  // opcode, reason, explanation, vendor byte
        RM_STATUS status;
    } rows[] = {
        {RRM_GetServerAttributes, "101 ff 5 6", 1},      {RRM_GetHBAAttributes, "102 9 5 6", 5},
        {RRM_GetHBAAttributes, "102 9 0 6", 1},          {RRM_GetHBAAttributes, "102 1 0 0", 1},
        {RRM_GetPortAttributes, "103 9 5 6", 5},         {RRM_GetDiscoveryAttributes, "1b6 1 5 6", 2},
        {RRM_GetDiscoveryAttributes, "1b6 9 5 6", 5},    {RRM_GetOriginalPortStatistics, "105 ff 5 6", 6},
        {RRM_GetOriginalPortStatistics, "105 9 5 6", 1}, {RRM_GetPortStatistics, "109 ff 5 6", 6},
        {RRM_GetPortStatistics, "109 ff 0 0", 1},
    };
    for (const auto& row : rows) {
        agent.sendOrder(std::string("refuse ") + row.refusal);
        EXPECT_EQ(Block(12).read(row.call, agent.host(), PORT), row.status) << row.refusal;
    }
}

TEST_F(RemoteAttributes, StatisticsOfAnOlderAgent)
{
    agent.sendOrder("refuse 109 1 0 0");
    answer("105", ACCEPT, "00000001 0401 0008 0000000000000102");
    Block block(100);
    EXPECT_EQ(block.read(RRM_GetPortStatistics, agent.host(), PORT), 0u);
    EXPECT_EQ(block.content().substr(0, 32), "01000000010408000201000000000000");
    EXPECT_EQ(block.size, 100u);
}

// What travels behind the header.
TEST_F(RemoteAttributes, AreAskedForInTheLayoutThatHostsAgreedOn)
{
    const std::string port = "100002d0f0010203", host = formatHex(agent.host());
    const std::string common = "000000c900000000" + port + host;
    const struct {
        BlockCall call;
        uint16_t opcode;
        std::string payload;
    } rows[] = {
        {RRM_GetServerAttributes, 0x101, "000000c900000000" + port},
        {RRM_GetHBAAttributes, 0x102, common},
        {RRM_GetPortAttributes, 0x103, common},
        {RRM_GetOriginalPortStatistics, 0x105, common},
        {RRM_GetPortStatistics, 0x109, common},
        {RRM_GetDiscoveryAttributes, 0x1B6, common},
    };
    for (const auto& row : rows) {
        agent.sendOrder("normal");
        Block(12).read(row.call, agent.host(), PORT);
        const std::string request = agent.receivedRequests().at(0);
        EXPECT_EQ(loadBe<uint16_t>(request.data() + 8), row.opcode);
        EXPECT_EQ(formatHex(request.substr(104)), row.payload) << std::hex << row.opcode;
    }
}

TEST_F(RemoteAttributes, NeedAnAgent)
{
    agent.stop();
    EXPECT_GE(Block(12).read(RRM_GetHBAAttributes, agent.host(), PORT), 301u);
    EXPECT_EQ(Block(12).read(RRM_GetPortStatistics, agent.host(), PORT), 1u);
    EXPECT_EQ(Block(12).read(RRM_GetDiscoveryAttributes, agent.host(), PORT), 1u);
    EXPECT_EQ(Block(12).read(RRM_GetHBAAttributes, {}, PORT), 2u);
    uint32_t size = 0;
    EXPECT_EQ(RRM_GetHBAAttributes2(PORT, nullptr, &size), 2u);
}
