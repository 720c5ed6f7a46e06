// run: simhost --scenario none --net rrm-services=10.34.0.1
#include "rmapi/remote/requests/RrmApiServices.h"

#include "rmapi/remote/requests/tests/RequestTest.h"

namespace {
class RemoteServices : public RequestTest {
protected:
    RemoteServices() : RequestTest("rrm-services") {}
};
}  // namespace

TEST_F(RemoteServices, SendsTheTestPattern)
{
    const struct {
        RM_TestRecord record;
        const char* pattern;  // in hexadecimal
    } rows[] = {
        {{.length = 10, .compareLength = 4, .patternKind = 0}, "00000000 01000000 0000"},
        {{.length = 10, .compareLength = 10, .patternKind = 1}, "00010203040506070809"},
        {{.length = 10, .compareLength = 10, .patternKind = 2, .patternWord = 0x11223344}, "44332211 44332211 0000"},
        {{.length = 4, .compareLength = 99, .patternKind = 3}, "00000000"},
        {{.length = 0, .compareLength = 0}, ""},
    };
    for (const auto& row : rows) {
        RM_TestRecord record = row.record;
        record.sequence = 7;
        EXPECT_EQ(RRM_Test(agent.host(), PORT, &record), RM_STATUS_OK);
        EXPECT_EQ(record.sequence, 8);
        const std::string head = parseHex("000000c9 000000") + char(row.record.length) + parseHex("000000") +
                                 char(row.record.compareLength) + parseHex("00000007");
        const std::string sent = lastPayload();
        EXPECT_EQ(formatHex(sent.substr(0, 16 + size_t(record.length))), formatHex(head + parseHex(row.pattern)));
        EXPECT_EQ(sent.size() % 4, 0u);
    }

    // The length is negative.
    RM_TestRecord record{.length = -1};
    EXPECT_EQ(RRM_Test(agent.host(), PORT, &record), RM_STATUS_ERROR_INVALID_ARG);
}

TEST_F(RemoteServices, LogsDifferencesInTheReply)
{
    RM_TestRecord record{.length = 12, .compareLength = 12, .patternKind = 1};
    const std::string good =
        parseHex("02000000 0a102000 80024000") + zeros(108) + parseHex("fffefdfc fbfaf9f8 f7f6f5f4");
    auto captureLogFor = [&](const std::string& reply) {
        agent.sendOrder("answer 1ff " + formatHex(reply));
        return captureLog(0, [&] { EXPECT_EQ(RRM_Test(agent.host(), PORT, &record), RM_STATUS_OK); });
    };
    // The reply must contain the inverted pattern.
    EXPECT_EQ(captureLogFor(good), "");

    // One byte is wrong.
    std::string wrong = good;
    wrong[120 + 5] = 0;
    const std::string log = captureLogFor(wrong);
    EXPECT_NE(log.find("First Data Error at Data Offset 0005, Buffer Offset 007d"), std::string::npos) << log;
    EXPECT_NE(log.find("TEST:Response"), std::string::npos);

    // The reply ends within the pattern, or before the pattern.
    EXPECT_EQ(captureLogFor(good.substr(0, 123)), "") << "missing bytes must not be compared";
    EXPECT_EQ(captureLogFor(good.substr(0, 108)), "");
}
