// Tests how attribute blocks are read from remote hosts. A block consists of a count, and of a tag, a length and a
// value for each entry.
//
// CTest runs this file on a simulated host: --scenario none --net rrm-attributes=10.41.0.1
#include "rmapi/remote/requests/RrmApiAttributes.h"

#include <memory>

#include "RmAttributes.h"
#include "rmapi/remote/ct/tests/AgentMessages.h"

namespace {

// The opcode of the request that older agents support in place of PORT_STATISTICS
constexpr char ORIGINAL_STATISTICS[] = "105";

using BlockCall = RM_STATUS (*)(HBA_NAME host, HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);

// An attribute block with one text entry, in network byte order and in host byte order.
const std::string SENT = "00000001 0201 0004 61626300";
const std::string COPIED = "010000000102040061626300";
constexpr uint32_t BLOCK_SIZE = 12;

constexpr uint8_t UNCHANGED_BYTE = 0xEE;
// Returns the content of a buffer that no function has changed, in hexadecimal.
std::string formatUnchangedBuffer(size_t size)
{
    return formatHex(std::string(size, char(UNCHANGED_BYTE)));
}

// The caller's buffer, which has exactly the given size. So the address sanitizer reports each write past the end of
// the buffer. All bytes of the buffer first have the value UNCHANGED_BYTE.
class Block {
public:
    explicit Block(uint32_t bufferSize) : size(bufferSize), m_bufferSize(bufferSize), m_bytes(new uint8_t[bufferSize])
    {
        memset(m_bytes.get(), UNCHANGED_BYTE, bufferSize);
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
    // Lets the agent accept requests with this opcode, and send this attribute block. `block` contains the bytes of the
    // block as hexadecimal digits.
    void acceptWithBlock(const std::string& opcode, const std::string& block) const
    {
        agent.sendOrder(formatReplyOrder(opcode, {.payload = formatWord(0) + block}));
    }
    // Lets the agent refuse the requests because the adapter is too hot, but also send the block.
    void reportOverheatWithBlock(const std::string& opcode, const std::string& block) const
    {
        agent.sendOrder(formatReplyOrder(opcode, {.isAccepted = false,
                                                  .reason = REASON_VENDOR,
                                                  .explanation = RM_STATUS_ERROR_HBA_OVERHEAT,
                                                  .payload = formatWord(0) + block}));
    }

    // The remote host has this address, and no adapters (the scenario "none").
    sim::TestAgent agent{"rrm-attributes=10.41.0.2", "", "none"};
};

}  // namespace

TEST_F(RemoteAttributes, CopiesABlockOnlyIfItFitsIntoTheBuffer)
{
    // SENT and COPIED contain the same block, in network byte order and in the byte order of this host.
    //
    // A block that fits into the caller's buffer can still be too long for a reply.
    constexpr uint32_t LONGEST_REPLY = 9216, BLOCK_POSITION = 108;
    constexpr uint32_t TOO_LONG_FOR_A_REPLY = LONGEST_REPLY - BLOCK_POSITION + 1;
    const struct {
        const char* scenario;
        std::string block;
        uint32_t bufferSize;
        RM_STATUS status;
        uint32_t size;
        std::string content;
    } rows[] = {
        {.scenario = "a block that fills the buffer",
         .block = SENT,
         .bufferSize = BLOCK_SIZE,
         .status = RM_STATUS_OK,
         .size = BLOCK_SIZE,
         .content = COPIED},
        // The block has the wrong count 9. The library must replace it with 1, the number of entries that it has found.
        {.scenario = "a block with one entry that reports nine entries",
         .block = "00000009 0201 0004 61626300",
         .bufferSize = BLOCK_SIZE,
         .status = RM_STATUS_OK,
         .size = BLOCK_SIZE,
         .content = COPIED},
        {.scenario = "one byte too long",
         .block = SENT + "00",
         .bufferSize = BLOCK_SIZE,
         .status = RM_STATUS_ERROR_BUFFER_TOO_SMALL,
         .size = BLOCK_SIZE + 1,
         .content = formatUnchangedBuffer(BLOCK_SIZE)},
        {.scenario = "far too long",
         .block = std::string(2 * 30000, '1'),
         .bufferSize = BLOCK_SIZE,
         .status = RM_STATUS_ERROR_BUFFER_TOO_SMALL,
         .size = 30000,
         .content = formatUnchangedBuffer(BLOCK_SIZE)},
        {.scenario = "longer than a reply can be",
         .block = std::string(2 * TOO_LONG_FOR_A_REPLY, '1'),
         .bufferSize = 9200,
         .status = RM_STATUS_ERROR_BAD_DATA,
         .size = TOO_LONG_FOR_A_REPLY,
         .content = formatUnchangedBuffer(9200)},
        {.scenario = "no data",
         .block = "",
         .bufferSize = BLOCK_SIZE,
         .status = RM_STATUS_ERROR_BAD_DATA,
         .size = BLOCK_SIZE,
         .content = formatUnchangedBuffer(BLOCK_SIZE)},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.scenario);
        acceptWithBlock(opcodes::ADAPTER_ATTRIBUTES, row.block);
        Block block(row.bufferSize);
        EXPECT_EQ(block.read(RRM_GetHBAAttributes, agent.host(), PORT), row.status);
        EXPECT_EQ(block.size, row.size);
        EXPECT_EQ(block.content(), row.content);
    }

    // The reply ends within its header.
    agent.sendOrder(std::string("reply ") + opcodes::ADAPTER_ATTRIBUTES + " 0200000080");
    EXPECT_EQ(Block(BLOCK_SIZE).read(RRM_GetHBAAttributes, agent.host(), PORT), RM_STATUS_ERROR);
}

TEST_F(RemoteAttributes, RejectsAReplyWithAnIncompleteCount)
{
    // A block begins with its count, which has four bytes. These replies contain only one or three bytes of the count.
    // The caller's buffer must not change.
    const std::pair<BlockCall, const char*> calls[] = {
        {RRM_GetServerAttributes, opcodes::HOST_ATTRIBUTES},
        {RRM_GetHBAAttributes, opcodes::ADAPTER_ATTRIBUTES},
        {RRM_GetPortAttributes, opcodes::PORT_ATTRIBUTES},
        {RRM_GetOriginalPortStatistics, ORIGINAL_STATISTICS},
        {RRM_GetPortStatistics, opcodes::PORT_STATISTICS},
        {RRM_GetDiscoveryAttributes, opcodes::DISCOVERY_ATTRIBUTES},
    };
    for (const auto& [call, opcode] : calls) {
        for (const char* incompleteCount : {"7f", "7f7f7f"}) {
            SCOPED_TRACE(std::string("opcode ") + opcode + ", count " + incompleteCount);
            acceptWithBlock(opcode, incompleteCount);
            Block block(sizeof(uint32_t));
            EXPECT_EQ(block.read(call, agent.host(), PORT), RM_STATUS_ERROR_BAD_DATA);
            EXPECT_EQ(block.content(), formatUnchangedBuffer(sizeof(uint32_t)));
        }
    }
}

TEST_F(RemoteAttributes, CopiesAttributesOfAnOverheatedAdapter)
{
    // The agent refuses each request with the status "overheated", but also sends the block SENT. The functions must
    // return the status. They must also copy the block, except for RRM_GetPortAttributes().
    const struct {
        BlockCall call;
        const char* opcode;
        std::string content;
    } rows[] = {
        {RRM_GetHBAAttributes, opcodes::ADAPTER_ATTRIBUTES, COPIED},
        {RRM_GetDiscoveryAttributes, opcodes::DISCOVERY_ATTRIBUTES, COPIED},
        {RRM_GetPortAttributes, opcodes::PORT_ATTRIBUTES, formatUnchangedBuffer(BLOCK_SIZE)},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(std::string("opcode ") + row.opcode);
        reportOverheatWithBlock(row.opcode, SENT);
        Block block(BLOCK_SIZE);
        EXPECT_EQ(block.read(row.call, agent.host(), PORT), RM_STATUS_ERROR_HBA_OVERHEAT);
        EXPECT_EQ(block.content(), row.content);
    }
}

TEST_F(RemoteAttributes, ReturnsTheStatusOfARefusal)
{
    // Functions for attributes return the explanation. Functions for statistics return the vendor byte if the reason is
    // REASON_VENDOR. If there is no such code, or if it is 0, the functions return the general error.
    //
    // There are two exceptions. RRM_GetServerAttributes() always returns the general error.
    // RRM_GetDiscoveryAttributes() returns RM_STATUS_ERROR_NOT_SUPPORTED for an unknown command.
    constexpr RM_STATUS EXPLANATION = RM_STATUS_ERROR_WWN_FORMAT, VENDOR_BYTE = RM_STATUS_ERROR_ILLEGAL_INDEX;
    constexpr RM_STATUS ERROR = RM_STATUS_ERROR, NOT_SUPPORTED = RM_STATUS_ERROR_NOT_SUPPORTED;
    const struct {
        BlockCall call;
        const char* opcode;
        uint8_t reason;
        uint32_t explanation, vendorByte;
        RM_STATUS status;
    } rows[] = {
        {RRM_GetServerAttributes, opcodes::HOST_ATTRIBUTES, REASON_VENDOR, EXPLANATION, VENDOR_BYTE, ERROR},
        {RRM_GetHBAAttributes, opcodes::ADAPTER_ATTRIBUTES, REASON_OTHER, EXPLANATION, VENDOR_BYTE, EXPLANATION},
        {RRM_GetHBAAttributes, opcodes::ADAPTER_ATTRIBUTES, REASON_OTHER, 0, VENDOR_BYTE, ERROR},
        {RRM_GetHBAAttributes, opcodes::ADAPTER_ATTRIBUTES, REASON_UNKNOWN_COMMAND, 0, 0, ERROR},
        {RRM_GetPortAttributes, opcodes::PORT_ATTRIBUTES, REASON_OTHER, EXPLANATION, VENDOR_BYTE, EXPLANATION},
        {RRM_GetDiscoveryAttributes, opcodes::DISCOVERY_ATTRIBUTES, REASON_UNKNOWN_COMMAND, EXPLANATION, VENDOR_BYTE,
         NOT_SUPPORTED},
        {RRM_GetDiscoveryAttributes, opcodes::DISCOVERY_ATTRIBUTES, REASON_OTHER, EXPLANATION, VENDOR_BYTE,
         EXPLANATION},
        {RRM_GetOriginalPortStatistics, ORIGINAL_STATISTICS, REASON_VENDOR, EXPLANATION, VENDOR_BYTE, VENDOR_BYTE},
        {RRM_GetOriginalPortStatistics, ORIGINAL_STATISTICS, REASON_OTHER, EXPLANATION, VENDOR_BYTE, ERROR},
        {RRM_GetPortStatistics, opcodes::PORT_STATISTICS, REASON_VENDOR, EXPLANATION, VENDOR_BYTE, VENDOR_BYTE},
        {RRM_GetPortStatistics, opcodes::PORT_STATISTICS, REASON_VENDOR, 0, 0, ERROR},
    };
    for (const auto& row : rows) {
        const std::string order = formatRefuseOrder(
            row.opcode, {.reason = row.reason, .explanation = row.explanation, .vendorByte = row.vendorByte});
        agent.sendOrder(order);
        EXPECT_EQ(Block(BLOCK_SIZE).read(row.call, agent.host(), PORT), row.status) << order;
    }
}

TEST_F(RemoteAttributes, ReadsOriginalStatisticsFromAnOlderAgent)
{
    // The agent does not support the newer request for statistics. So the function must send the older request,
    // ORIGINAL_STATISTICS, which the agent accepts.
    agent.sendOrder(formatRefuseOrder(opcodes::PORT_STATISTICS, {.reason = REASON_UNKNOWN_COMMAND}));
    acceptWithBlock(ORIGINAL_STATISTICS, "00000001 0401 0008 0000000000000102");
    Block block(100);
    EXPECT_EQ(block.read(RRM_GetPortStatistics, agent.host(), PORT), RM_STATUS_OK);
    const std::string blockInHostOrder = removeBlanks("01000000 0104 0800 0201000000000000");
    EXPECT_EQ(block.content().substr(0, blockInHostOrder.size()), blockInHostOrder);
    EXPECT_EQ(block.size, 100u) << "functions for statistics do not return the size of the block";
}

TEST_F(RemoteAttributes, SendsRequestsInTheAgreedFormat)
{
    // Each row contains a function, and the opcode and the end of the request that it must send.
    const std::string port = formatHex(PORT), host = formatHex(agent.host());
    const struct {
        BlockCall call;
        const char* opcode;
        std::string names;  // at the end of the payload
    } rows[] = {
        {RRM_GetServerAttributes, opcodes::HOST_ATTRIBUTES, port},
        {RRM_GetHBAAttributes, opcodes::ADAPTER_ATTRIBUTES, port + host},
        {RRM_GetPortAttributes, opcodes::PORT_ATTRIBUTES, port + host},
        {RRM_GetOriginalPortStatistics, ORIGINAL_STATISTICS, port + host},
        {RRM_GetPortStatistics, opcodes::PORT_STATISTICS, port + host},
        {RRM_GetDiscoveryAttributes, opcodes::DISCOVERY_ATTRIBUTES, port + host},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(std::string("opcode ") + row.opcode);
        agent.replyNormally();
        Block(BLOCK_SIZE).read(row.call, agent.host(), PORT);
        const std::string request = agent.receivedRequests().at(0);
        EXPECT_EQ(readOpcode(request), row.opcode);
        EXPECT_EQ(formatHex(request.substr(CT_GS3_HEADER_SIZE)), PAYLOAD_MARK + formatWord(0) + row.names);
    }
}

TEST_F(RemoteAttributes, FailsWithoutAnAgent)
{
    // Only RRM_GetHBAAttributes() reports why no reply has arrived. It returns one of the codes for the network, which
    // begin with RM_STATUS_ERROR_HOST_UNREACHABLE.
    agent.stop();
    EXPECT_GE(Block(BLOCK_SIZE).read(RRM_GetHBAAttributes, agent.host(), PORT), RM_STATUS_ERROR_HOST_UNREACHABLE);
    EXPECT_EQ(Block(BLOCK_SIZE).read(RRM_GetPortStatistics, agent.host(), PORT), RM_STATUS_ERROR);
    EXPECT_EQ(Block(BLOCK_SIZE).read(RRM_GetDiscoveryAttributes, agent.host(), PORT), RM_STATUS_ERROR);

    // The local host is not managed through an agent.
    constexpr HBA_NAME LOCAL_HOST = {};
    EXPECT_EQ(Block(BLOCK_SIZE).read(RRM_GetHBAAttributes, LOCAL_HOST, PORT), RM_STATUS_ERROR_NOT_SUPPORTED);

    // This function is not supported at all.
    uint32_t size = 0;
    EXPECT_EQ(RRM_GetHBAAttributes2(PORT, nullptr, &size), RM_STATUS_ERROR_NOT_SUPPORTED);
}
