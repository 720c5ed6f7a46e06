// CTest runs this file on a simulated host: --scenario none --net ct-request=10.39.0.1
#include "rmapi/remote/ct/Request.h"

#include "rmapi/remote/ct/tests/AgentMessages.h"
#include "simulation/testing/AgentSweep.h"

namespace {

// A record that has a gap of two bytes between its members.
struct Pair {
    uint16_t number;
    uint32_t word;
};

}  // namespace

// Lists the fields that convertByFields() converts in a Pair.
SENT_FIELDS(Pair, FIELD(number), FIELD(word))

namespace {

// The opcode of a command that agents do not have. So the tests define the replies.
constexpr char TEST_COMMAND[] = "7f0";  // in orders for the agent
constexpr uint16_t OPCODE = 0x7F0;      // in requests
// This rule returns the vendor byte of the reply, or RM_STATUS_ERROR if this byte contains no error code although the
// agent has rejected the request.
constexpr RequestStyle STYLE = {.rule = rule::getVendorByteIfAcceptedElse<rule::getVendorByteOrError>};
constexpr RequestFormat FORMAT = {STYLE, OPCODE};

constexpr uint32_t HEADER_SIZE = 104;

class RequestObject : public CtTest {
protected:
    Request makeRequest(const RequestFormat& format = FORMAT) const { return Request(format, agent.host(), PORT); }

    sim::TestAgent agent{"ct-request=10.39.0.2"};
};

}  // namespace

TEST_F(RequestObject, WritesFieldsAtTheirOffsets)
{
    // Write a field with each function, and compare the payload with the expected bytes. A Pair has a gap of two bytes
    // after its number.
    const Pair pair{.number = 0x0102, .word = 0x03040506};
    const Pair* none = nullptr;
    constexpr RequestFormat FORMAT_WITHOUT_HOST = {
        .style = STYLE, .opcode = OPCODE, .size = 160, .replyCapacity = 108, .nameOffsets = {4, NO_OFFSET}};
    agent.sendOrder(
        formatOrderToReplyWithPayload(TEST_COMMAND, ""));  // the agent accepts the request with an empty reply

    // The first argument of each function is the offset of the field. At the second offset of an optional record, the
    // request says whether it contains this record.
    EXPECT_EQ(makeRequest(FORMAT_WITHOUT_HOST)
                  .writeWord(12, 0x0A0B0C0D)
                  .writeWordLe(16, 0x0A0B0C0D)
                  .writeText(20, "abcdef", 4)
                  .writeOptionalRecord(24, 48, &pair, convertByFields)
                  .writeOptionalRecord(32, 49, none, convertByFields)
                  .writeWords(40, &pair.word, 1)
                  .writeByte(55, 7)
                  .send(),
              RM_STATUS_OK);

    const std::string expected[] = {
        PAYLOAD_MARK,        // offset 0
        formatHex(PORT),     // 4
        "0a0b0c0d",          // 12: the number that writeWord() has written, in big-endian order
        "0d0c0b0a",          // 16: the same number, which writeWordLe() has written in little-endian order
        "61626300",          // 20: the text, which is shortened so that it ends with a NUL
        "0102000003040506",  // 24: the first record, with a gap of two bytes after 0102
        "0000000000000000",  // 32: the second record, which is missing
        "0304050600000000",  // 40: the word that writeWords() has written, and four unused bytes
        "01000000",          // 48: the request contains the first record, but not the second one
        "00000007",          // 52: three unused bytes, and the byte that writeByte() has written
    };
    std::string payload;
    for (const std::string& field : expected)
        payload += field;
    EXPECT_EQ(formatHex(agent.receivedRequests().at(0).substr(HEADER_SIZE)), payload);
}

TEST_F(RequestObject, ReturnsTheFirstFailure)
{
    // If a check fails, the request is not sent. Here, several checks fail. The check of the host comes first.
    constexpr HBA_NAME HOST_WITHOUT_AGENT = {};
    constexpr RequestFormat ONLY_FOR_AGENTS = {{.otherHostStatus = RM_STATUS_ERROR_ILLEGAL_MAC}, OPCODE};
    EXPECT_EQ(
        Request(ONLY_FOR_AGENTS, HOST_WITHOUT_AGENT, PORT).markFailedUnless(false, RM_STATUS_ERROR_PARAM_VALUE).send(),
        RM_STATUS_ERROR_ILLEGAL_MAC);
    EXPECT_EQ(makeRequest(ONLY_FOR_AGENTS)
                  .markFailedUnless(false, RM_STATUS_ERROR_PARAM_VALUE)
                  .markFailedUnless(false, RM_STATUS_ERROR_NULL_BUFFER)
                  .send(),
              RM_STATUS_ERROR_PARAM_VALUE);

    // A word has 4 bytes, but the payload of 24 bytes has only 3 bytes left at this offset.
    EXPECT_EQ(makeRequest().writeWord(21, 1).send(), RM_STATUS_ERROR_INVALID_ARG);

    // Null pointers.
    const Pair* none = nullptr;
    EXPECT_EQ(makeRequest().writeRecord(4, none, copyUnchanged).send(), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(makeRequest().readRecord(4, const_cast<Pair*>(none), copyUnchanged), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_TRUE(agent.receivedRequests().empty()) << "no request above may be sent";

    // The agent has stopped, so no reply arrives. Without a noReplyStatus, the status is a network error. These codes
    // begin with RM_STATUS_ERROR_HOST_UNREACHABLE.
    agent.stop();
    EXPECT_EQ(makeRequest({{.noReplyStatus = RM_STATUS_ERROR}, OPCODE}).send(), RM_STATUS_ERROR);
    EXPECT_GE(makeRequest().send(), RM_STATUS_ERROR_HOST_UNREACHABLE);
}

TEST_F(RequestObject, FindsTheStatusByItsRule)
{
    // Five refusals of the agent. Only the last one contains a status word.
    constexpr RM_STATUS EXPLANATION = 8, VENDOR_BYTE = 9, STATUS_WORD = 0x1F4;
    const struct {
        const char* title;
        Refusal refusal;
    } replies[] = {
        {"unknown command", {.reason = REASON_UNKNOWN_COMMAND}},
        {"unknown command, with further bytes",
         {.reason = REASON_UNKNOWN_COMMAND, .explanation = EXPLANATION, .vendorByte = VENDOR_BYTE}},
        {"busy", {.reason = REASON_BUSY, .explanation = EXPLANATION, .vendorByte = VENDOR_BYTE}},
        {"vendor reason without a status", {.reason = REASON_VENDOR}},
        {"vendor reason with each kind of status",
         {.reason = REASON_VENDOR, .explanation = EXPLANATION, .vendorByte = VENDOR_BYTE, .statusWord = STATUS_WORD}},
    };
    // The status that each rule must find in the five replies, in the same order. The last rule accepts only replies
    // with the long GS4 header, which these replies do not have.
    constexpr RM_STATUS ERROR = RM_STATUS_ERROR, UNSUPPORTED = RM_STATUS_ERROR_NOT_SUPPORTED;
    const struct {
        const char* name;
        ReplyRule rule;
        RM_STATUS statuses[std::size(replies)];
    } rules[] = {
        {"checkAccepted", rule::getGeneralErrorIfRejected, {ERROR, ERROR, ERROR, ERROR, ERROR}},
        {"explanation", rule::getExplanationAsStatus, {ERROR, EXPLANATION, EXPLANATION, ERROR, EXPLANATION}},
        {"getExplanationOrNotSupported",
         rule::getReplyExplanationOrNotSupported,
         {UNSUPPORTED, UNSUPPORTED, EXPLANATION, ERROR, EXPLANATION}},
        {"vendorByte", rule::getVendorByteAsStatus, {ERROR, VENDOR_BYTE, VENDOR_BYTE, ERROR, VENDOR_BYTE}},
        {"getVendorByteOrNotSupported",
         rule::getVendorByteOrNotSupported,
         {UNSUPPORTED, VENDOR_BYTE, VENDOR_BYTE, ERROR, VENDOR_BYTE}},
        {"getVendorByteOrError", rule::getVendorByteOrError, {ERROR, ERROR, ERROR, ERROR, VENDOR_BYTE}},
        {"statusWord", rule::getStatusWordOrError, {ERROR, ERROR, ERROR, ERROR, STATUS_WORD}},
        {"getStatusWordOrNotSupported",
         rule::getStatusWordOrNotSupported,
         {UNSUPPORTED, UNSUPPORTED, ERROR, ERROR, STATUS_WORD}},
        {"getStatusWordOrRebootRequired",
         rule::getStatusWordOrRebootRequired,
         {UNSUPPORTED, UNSUPPORTED, ERROR, ERROR, STATUS_WORD}},
        {"getGs4StatusWord", rule::getGs4StatusWord, {UNSUPPORTED, UNSUPPORTED, UNSUPPORTED, UNSUPPORTED, UNSUPPORTED}},
    };
    for (size_t i = 0; i < std::size(replies); ++i) {
        agent.sendOrder(formatRefuseOrder(TEST_COMMAND, replies[i].refusal));
        for (const auto& row : rules)
            EXPECT_EQ(makeRequest({{row.rule}, OPCODE}).send(), row.statuses[i])
                << "rule " << row.name << ", reply: " << replies[i].title;
    }

    // The agent accepts the request, and its reply says that the remote host must be restarted: the reason is 0xFF, and
    // the vendor byte is 0x18.
    const std::string accept = "03000000 0a102400 80024000", rebootNeeded = "00ff0018";
    agent.sendOrder(std::string("reply ") + TEST_COMMAND + " " + removeBlanks(accept + rebootNeeded));
    EXPECT_EQ(makeRequest({{rule::getStatusWordOrRebootRequired}, OPCODE}).send(), RM_STATUS_ERROR_REBOOT_REQUIRED);
    EXPECT_EQ(makeRequest({{rule::getGs4StatusWord}, OPCODE}).send(), RM_STATUS_OK);
    EXPECT_EQ(makeRequest(FORMAT).send(), 0x18u) << "the rule of FORMAT returns the vendor byte of an accepted request";
}

TEST_F(RequestObject, ReadsSeveralFieldsOfAReplyAndChecksItsLength)
{
    // The payload contains two statuses, and a record of 8 bytes.
    constexpr uint32_t FIRST_STATUS = 0, SECOND_STATUS = 4, RECORD = 8;  // offsets in the payload
    constexpr uint32_t RECORD_SIZE = 8, REPLY_SIZE = HEADER_SIZE + RECORD + RECORD_SIZE;
    const std::string record = "0102 ffff 03040506";  // the number, the gap and the word
    agent.sendOrder(formatOrderToReplyWithPayload(
        TEST_COMMAND, formatWord(RM_STATUS_OK) + formatWord(RM_STATUS_ERROR_HBA_BUSY) + record));

    // Several reads need only one request. The last read goes beyond the end of the reply, and changes nothing.
    Request request = makeRequest();
    Pair pair{};
    // The arguments are the smallest and the largest allowed length of the reply.
    EXPECT_EQ(request.sendAndCheckReplyLength(REPLY_SIZE, REPLY_SIZE), RM_STATUS_OK);
    EXPECT_EQ(request.readStatus(FIRST_STATUS), RM_STATUS_OK);
    EXPECT_EQ(request.readRecord(RECORD, &pair, convertByFields), RM_STATUS_OK);
    EXPECT_EQ(request.readRecord(RECORD + 1, &pair, convertByFields), RM_STATUS_ERROR_BAD_DATA);
    EXPECT_EQ(pair.number, 0x0102);
    EXPECT_EQ(pair.word, 0x03040506u);
    EXPECT_EQ(agent.receivedRequests().size(), 1u) << "the request must be sent only once";

    // readStatus() first sends the new request, and then returns the status that the reply contains.
    EXPECT_EQ(makeRequest().readStatus(SECOND_STATUS), RM_STATUS_ERROR_HBA_BUSY);

    // The reply is one byte shorter than required.
    EXPECT_EQ(makeRequest().sendAndCheckReplyLength(REPLY_SIZE + 1), RM_STATUS_ERROR_BAD_DATA);

    // The reply buffer is one byte too small for the whole reply.
    EXPECT_EQ(makeRequest(FORMAT.withReplyCapacity(REPLY_SIZE - 1)).readRecord(RECORD, &pair, convertByFields),
              RM_STATUS_ERROR_BAD_DATA);
}

TEST_F(RequestObject, ReadsAListOnlyIfItIsCompleteAndFits)
{
    // The payload contains an unused word, the number of entries, an unused word, and the entries. With the status
    // "more data", the third word is the number, and there are no entries.
    constexpr ListOffsets OFFSETS = {.count = 4, .entries = 12, .neededCount = 8};
    constexpr uint8_t ACCEPTED = RM_STATUS_OK, MORE_DATA = RM_STATUS_ERROR_MORE_DATA;
    constexpr RM_STATUS OK = RM_STATUS_OK, TOO_SMALL = RM_STATUS_ERROR_MORE_DATA, BAD_DATA = RM_STATUS_ERROR_BAD_DATA;
    constexpr uint32_t UNCHANGED = 0xEE;
    const struct {
        const char* scenario;
        uint8_t reportedStatus;
        const char* payload;
        uint32_t capacity;
        RM_STATUS status;
        uint32_t count, firstEntry;
    } rows[] = {
        // scenario, status in the reply, payload, capacity of the list; then the expected status, count and first
        // entry. After BAD_DATA, the count is still the capacity.
        {"fits", ACCEPTED, "00000000 00000002 00000000 00000005 00000006", 2, OK, 2, 5},
        {"empty", ACCEPTED, "00000000 00000000", 2, OK, 0, UNCHANGED},
        {"too long", ACCEPTED, "00000000 00000003 00000000 00000005 00000006 00000007", 2, TOO_SMALL, 3, UNCHANGED},
        {"incomplete entry", ACCEPTED, "00000000 00000002 00000000 00000005 000000", 2, BAD_DATA, 2, UNCHANGED},
        // 0x40000000 entries of 4 bytes
        {"size of all entries is 0 in 32 bits", ACCEPTED, "00000000 40000000 00000000 00000005", UINT32_MAX, BAD_DATA,
         UINT32_MAX, UNCHANGED},
        {"incomplete count", ACCEPTED, "00000000 0000", 2, BAD_DATA, 2, UNCHANGED},
        {"more data", MORE_DATA, "00000000 00000000 00000009", 2, TOO_SMALL, 9, UNCHANGED},
        {"more data without a number", MORE_DATA, "00000000 00000000", 2, BAD_DATA, 2, UNCHANGED},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.scenario);
        agent.sendOrder(formatReplyOrder(TEST_COMMAND, {.vendorByte = row.reportedStatus, .payload = row.payload}));
        uint32_t entries[2] = {UNCHANGED, UNCHANGED}, count = row.capacity;
        EXPECT_EQ(makeRequest().readList(OFFSETS, entries, &count, convertByWords), row.status);
        EXPECT_EQ(count, row.count);
        EXPECT_EQ(entries[0], row.firstEntry);
    }
}

// Tests the function testWithEachCallFailing() of AgentSweep.h, which other tests use. This function repeats an
// operation that sends several requests. In each repetition, the agent refuses a different one of these requests.
TEST_F(RequestObject, IsRefusedOnceAsFirstMiddleAndLastOfNineRequests)
{
    // This operation sends nine requests, and stops at the first failure.
    constexpr uint16_t LIST_PORTS = 0x182;
    int currentRequest = 0;
    const auto sendNineRequests = [&] {
        for (currentRequest = 0; currentRequest < 9; ++currentRequest)
            if (const RM_STATUS failed = makeRequest({STYLE, LIST_PORTS}).send())
                return failed;
        return RM_STATUS(RM_STATUS_OK);
    };

    // Record which request has failed in each repetition.
    std::vector<int> failedRequests;
    const auto recordFailedRequest = [&](const sim::Outcome& outcome) {
        EXPECT_EQ(outcome.status, RM_STATUS_ERROR) << "one request must fail in each repetition";
        failedRequests.push_back(currentRequest);
    };

    // With .maxSimilarCalls, the operation is not repeated for each of the nine requests. It is repeated only three
    // times: the first, the middle and the last request fail in turn.
    sim::AgentCalls refused(agent);
    sim::testWithEachCallFailing({
        .prepare = [] {},
        .operation = sendNineRequests,
        .check = recordFailedRequest,
        .sources = {&refused},
        .maxSimilarCalls = 3,
    });
    EXPECT_EQ(failedRequests, (std::vector{0, 4, 8}));
}
