// CTest runs this file on a simulated host: --scenario none --net rrm-services=10.34.0.1
#include "rmapi/remote/requests/RrmApiServices.h"

#include "rmapi/remote/requests/tests/RequestTest.h"

namespace {
class RemoteServices : public RequestTest {
protected:
    RemoteServices() : RequestTest("rrm-services") {}

    // Values of RM_TestRecord::patternKind
    static constexpr uint32_t NUMBERED_WORDS = 0, NUMBERED_BYTES = 1, FIXED_WORD = 2, UNKNOWN_KIND = 3;
};
}  // namespace

TEST_F(RemoteServices, SendsTheTestPattern)
{
    // Each row describes a test pattern, and contains the bytes that must be sent for it.
    const struct {
        RM_TestRecord record;
        const char* pattern;  // in hexadecimal; words are little-endian, and an incomplete word at the end is 0
    } rows[] = {
        {{.length = 10, .compareLength = 4, .patternKind = NUMBERED_WORDS}, "00000000 01000000 0000"},
        {{.length = 10, .compareLength = 10, .patternKind = NUMBERED_BYTES}, "00010203040506070809"},
        {{.length = 10, .compareLength = 10, .patternKind = FIXED_WORD, .patternWord = 0x11223344},
         "44332211 44332211 0000"},
        {{.length = 4, .compareLength = 99, .patternKind = UNKNOWN_KIND}, "00000000"},
        {{.length = 0, .compareLength = 0}, ""},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << row.record.length << " bytes, pattern " << row.record.patternKind);
        constexpr int32_t SEQUENCE = 7;
        RM_TestRecord record = row.record;
        record.sequence = SEQUENCE;
        EXPECT_EQ(RRM_Test(agent.host(), PORT, &record), RM_STATUS_OK);
        EXPECT_EQ(record.sequence, SEQUENCE + 1);

        // The request contains three fields of the record (length, compareLength and sequence), the pattern, and zeros
        // that fill the last word.
        const std::string expected = PAYLOAD_MARK + formatWord(uint32_t(row.record.length)) +
                                     formatWord(row.record.compareLength) + formatWord(SEQUENCE) +
                                     removeBlanks(row.pattern);
        const std::string payload = formatLastPayload();
        EXPECT_EQ(payload.substr(0, expected.size()), expected);
        constexpr size_t DIGITS_OF_A_WORD = 8;
        EXPECT_EQ(payload.size() % DIGITS_OF_A_WORD, 0u) << "the payload must consist of whole words";
    }

    RM_TestRecord record{.length = -1};
    EXPECT_EQ(RRM_Test(agent.host(), PORT, &record), RM_STATUS_ERROR_INVALID_ARG);
}

TEST_F(RemoteServices, LogsDifferencesInTheReply)
{
    // Sends the bytes 0 to 11 as a test pattern, to which the agent replies with replyPayload. Returns what RRM_Test()
    // writes to the log.
    constexpr uint32_t NO_TRACE_FLAGS = 0;
    RM_TestRecord record{.length = 12, .compareLength = 12, .patternKind = NUMBERED_BYTES};
    const auto captureLogFor = [&](const std::string& replyPayload) {
        agent.sendOrder(formatReplyOrder(opcodes::ECHO, {.payload = replyPayload}));
        return captureLog(NO_TRACE_FLAGS, [&] { EXPECT_EQ(RRM_Test(agent.host(), PORT, &record), RM_STATUS_OK); });
    };
    const std::string head = formatZeros(16);  // four words before the pattern, which are not checked

    // The agent sends back the pattern with all bits inverted, as it must.
    EXPECT_EQ(captureLogFor(head + "fffefdfc fbfaf9f8 f7f6f5f4"), "");

    // The byte with the index 5 is wrong. Its offset in the whole reply is 7d in hexadecimal: 104 bytes for the header,
    // 16 for `head`, and 5 before the wrong byte.
    const std::string log = captureLogFor(head + "fffefdfc fb00f9f8 f7f6f5f4");
    EXPECT_NE(log.find("First Data Error at Data Offset 0005, Buffer Offset 007d"), std::string::npos) << log;
    EXPECT_NE(log.find("TEST:Response"), std::string::npos) << "the whole reply must be in the log";

    // The reply ends within the pattern, or before the pattern. Missing bytes are not compared.
    EXPECT_EQ(captureLogFor(head + "fffefd"), "");
    EXPECT_EQ(captureLogFor(formatZeros(4)), "");
}
