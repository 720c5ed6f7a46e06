// run: simhost --scenario none --net rrm-attributes=10.41.0.1
#include "rmapi/remote/requests/RrmApiAttributes.h"

#include <memory>

#include "RmAttributes.h"
#include "simulation/testing/CtTest.h"

namespace {

constexpr size_t OPCODE_POSITION = 8;  // in a request, as the agent receives it

using BlockCall = RM_STATUS (*)(HBA_NAME host, HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);

// An attribute block with one text entry, in network byte order and in host byte order.
const std::string SENT = "00000001 0201 0004 61626300";
const std::string COPIED = "010000000102040061626300";

// The caller's buffer, which has exactly the given size. So the address sanitizer reports each write behind the buffer.
// The buffer is first filled with the byte 0xEE.
class Block {
public:
    explicit Block(uint32_t bufferSize) : size(bufferSize), m_bufferSize(bufferSize), m_bytes(new uint8_t[bufferSize])
    {
        memset(m_bytes.get(), 0xEE, bufferSize);
    }

    RM_STATUS read(BlockCall call, HBA_NAME host, HBA_NAME port)
    {
        return call(host, port, reinterpret_cast<RM_AttributeBlock*>(m_bytes.get()), &size);
    }
    std::string content() const { return formatHex({reinterpret_cast<const char*>(m_bytes.get()), m_bufferSize}); }

    uint32_t size;

private:
    const uint32_t m_bufferSize;
    const std::unique_ptr<uint8_t[]> m_bytes;
};

class RemoteAttributes : public CtTest {
protected:
    // Lets the agent reply to requests with this opcode. `reply` contains the bytes 8 to 15 of the reply (an accept or
    // a reject), and `data` the attribute block, both in hexadecimal.
    void setReply(const std::string& opcode, const std::string& reply, const std::string& data) const
    {
        const std::string header = formatHex(parseHex("02000000 0a102000" + reply)) + std::string(2 * 88, '0');
        agent.sendOrder("answer " + opcode + " " + header + "00000000" + formatHex(parseHex(data)));
    }

    sim::TestAgent agent{"rrm-attributes=10.41.0.2", "", "none"};
};

constexpr char ACCEPT[] = "80024000 00000000";
constexpr char REJECT_WITH_OVERHEAT[] = "80014000 00ffe700";  // 0xE7 is RM_STATUS_ERROR_HBA_OVERHEAT

}  // namespace

TEST_F(RemoteAttributes, CopiesABlockOnlyIfItFitsIntoTheBuffer)
{
    const std::string untouched(2 * 12, 'e');
    const struct {
        const char* what;
        std::string data;
        uint32_t bufferSize;
        RM_STATUS status;
        uint32_t size;
        std::string content;
    } rows[] = {
        {.what = "a block that fills the buffer",
         .data = SENT,
         .bufferSize = 12,
         .status = RM_STATUS_OK,
         .size = 12,
         .content = COPIED},
        {.what = "a count that is larger than the number of entries",
         .data = "00000009 0201 0004 61626300",
         .bufferSize = 12,
         .status = RM_STATUS_OK,
         .size = 12,
         .content = COPIED},
        {.what = "one byte too long",
         .data = SENT + "00",
         .bufferSize = 12,
         .status = RM_STATUS_ERROR_BUFFER_TOO_SMALL,
         .size = 13,
         .content = untouched},
        {.what = "far too long",
         .data = std::string(2 * 30000, '1'),
         .bufferSize = 12,
         .status = RM_STATUS_ERROR_BUFFER_TOO_SMALL,
         .size = 30000,
         .content = untouched},
        {.what = "longer than a reply can be",
         .data = std::string(2 * 9109, '1'),
         .bufferSize = 9200,
         .status = RM_STATUS_ERROR_BAD_DATA,
         .size = 9109,
         .content = std::string(2 * 9200, 'e')},
        {.what = "no data",
         .data = "",
         .bufferSize = 12,
         .status = RM_STATUS_ERROR_BAD_DATA,
         .size = 12,
         .content = untouched},
    };
    for (const auto& row : rows) {
        setReply("102", ACCEPT, row.data);
        Block block(row.bufferSize);
        EXPECT_EQ(block.read(RRM_GetHBAAttributes, agent.host(), PORT), row.status) << row.what;
        EXPECT_EQ(block.size, row.size) << row.what;
        EXPECT_EQ(block.content(), row.content) << row.what;
    }

    // The reply ends within its header.
    agent.sendOrder("answer 102 0200000080");
    EXPECT_EQ(Block(12).read(RRM_GetHBAAttributes, agent.host(), PORT), RM_STATUS_ERROR);
}

TEST_F(RemoteAttributes, RejectsAReplyWithAnIncompleteCount)
{
    const std::pair<BlockCall, const char*> calls[] = {
        {RRM_GetServerAttributes, "101"},       {RRM_GetHBAAttributes, "102"},  {RRM_GetPortAttributes, "103"},
        {RRM_GetOriginalPortStatistics, "105"}, {RRM_GetPortStatistics, "109"}, {RRM_GetDiscoveryAttributes, "1b6"},
    };
    for (const auto& [call, opcode] : calls) {
        for (const char* data : {"7f", "7f7f7f"}) {
            setReply(opcode, ACCEPT, data);
            Block block(4);
            EXPECT_EQ(block.read(call, agent.host(), PORT), RM_STATUS_ERROR_BAD_DATA) << opcode;
            EXPECT_EQ(block.content(), "eeeeeeee") << opcode;
        }
    }
}

TEST_F(RemoteAttributes, CopiesAttributesOfAnOverheatedAdapter)
{
    const std::string untouched(2 * 12, 'e');
    const struct {
        BlockCall call;
        const char* opcode;
        std::string content;
    } rows[] = {
        {RRM_GetHBAAttributes, "102", COPIED},
        {RRM_GetDiscoveryAttributes, "1b6", COPIED},
        {RRM_GetPortAttributes, "103", untouched},
    };
    for (const auto& row : rows) {
        setReply(row.opcode, REJECT_WITH_OVERHEAT, SENT);
        Block block(12);
        EXPECT_EQ(block.read(row.call, agent.host(), PORT), RM_STATUS_ERROR_HBA_OVERHEAT);
        EXPECT_EQ(block.content(), row.content) << row.opcode;
    }
}

TEST_F(RemoteAttributes, ReturnsTheStatusOfARefusal)
{
    const struct {
        BlockCall call;
        const char* refusal;  // opcode, reason, explanation, vendor byte
        RM_STATUS status;
    } rows[] = {
        {RRM_GetServerAttributes, "101 ff 5 6", RM_STATUS_ERROR},
        {RRM_GetHBAAttributes, "102 9 5 6", RM_STATUS_ERROR_WWN_FORMAT},
        {RRM_GetHBAAttributes, "102 9 0 6", RM_STATUS_ERROR},
        {RRM_GetHBAAttributes, "102 1 0 0", RM_STATUS_ERROR},
        {RRM_GetPortAttributes, "103 9 5 6", RM_STATUS_ERROR_WWN_FORMAT},
        {RRM_GetDiscoveryAttributes, "1b6 1 5 6", RM_STATUS_ERROR_NOT_SUPPORTED},
        {RRM_GetDiscoveryAttributes, "1b6 9 5 6", RM_STATUS_ERROR_WWN_FORMAT},
        {RRM_GetOriginalPortStatistics, "105 ff 5 6", RM_STATUS_ERROR_ILLEGAL_INDEX},
        {RRM_GetOriginalPortStatistics, "105 9 5 6", RM_STATUS_ERROR},
        {RRM_GetPortStatistics, "109 ff 5 6", RM_STATUS_ERROR_ILLEGAL_INDEX},
        {RRM_GetPortStatistics, "109 ff 0 0", RM_STATUS_ERROR},
    };
    for (const auto& row : rows) {
        agent.sendOrder(std::string("refuse ") + row.refusal);
        EXPECT_EQ(Block(12).read(row.call, agent.host(), PORT), row.status) << row.refusal;
    }
}

TEST_F(RemoteAttributes, ReadsOriginalStatisticsFromAnOlderAgent)
{
    agent.sendOrder("refuse 109 1 0 0");  // the agent does not support RRM_GetPortStatistics()
    setReply("105", ACCEPT, "00000001 0401 0008 0000000000000102");
    Block block(100);
    EXPECT_EQ(block.read(RRM_GetPortStatistics, agent.host(), PORT), RM_STATUS_OK);
    EXPECT_EQ(block.content().substr(0, 32), "01000000010408000201000000000000");
    EXPECT_EQ(block.size, 100u);
}

TEST_F(RemoteAttributes, SendsRequestsInTheAgreedFormat)
{
    const std::string port = "100002d0f0010203", host = formatHex(agent.host());
    const std::string common = "000000c900000000" + port + host;
    const struct {
        BlockCall call;
        uint16_t opcode;
        std::string payload;  // in hexadecimal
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
        EXPECT_EQ(loadBe<uint16_t>(request.data() + OPCODE_POSITION), row.opcode);
        EXPECT_EQ(formatHex(request.substr(CT_GS3_HEADER_SIZE)), row.payload) << std::hex << row.opcode;
    }
}

TEST_F(RemoteAttributes, FailsWithoutAnAgent)
{
    agent.stop();
    // Only RRM_GetHBAAttributes() returns the reason: a status from 301 on, the first one for transport failures.
    EXPECT_GE(Block(12).read(RRM_GetHBAAttributes, agent.host(), PORT), RM_STATUS_ERROR_HOST_UNREACHABLE);
    EXPECT_EQ(Block(12).read(RRM_GetPortStatistics, agent.host(), PORT), RM_STATUS_ERROR);
    EXPECT_EQ(Block(12).read(RRM_GetDiscoveryAttributes, agent.host(), PORT), RM_STATUS_ERROR);

    // The host is not an out-of-band host.
    EXPECT_EQ(Block(12).read(RRM_GetHBAAttributes, {}, PORT), RM_STATUS_ERROR_NOT_SUPPORTED);
    uint32_t size = 0;
    EXPECT_EQ(RRM_GetHBAAttributes2(PORT, nullptr, &size), RM_STATUS_ERROR_NOT_SUPPORTED);
}
