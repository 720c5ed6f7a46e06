// run: simhost --scenario diagnostics.scn
#include "platform/testing/CtTest.h"
#include "rmapi/diag/Bodies.h"
#include "rmapi/diag/tests/DiagTest.h"

using TraceRoute = DiagTest;

TEST_F(TraceRoute, KeepsTheHopsOrWhyThereAreNone)
{
    sim::Port& own = port(0xE300);
    own.changeSetting("fabric.hops", "3");
    rm_diag_results results;
    _RM_DiagResultsFTR route;
    uint32_t handle = 0;
    for (const bool isKnown : {false, true}) {
        ASSERT_EQ(RM_DiagRunFTR(HERE, nameOf(own), isKnown ? targetOf(own, 0) : nameOf(port(0xF100)), &handle), 0u);
        waitFor(own, handle);
        ASSERT_EQ(RM_DiagGetResultsFTR(HERE, nameOf(own), handle, &results, &route), 0u);
        EXPECT_EQ(results.DiagStatus == 0, isKnown);
        EXPECT_EQ(route.HopCount, isKnown ? 3u : 0u);
    }
    EXPECT_EQ(cancel(own, handle), 0u);
    EXPECT_EQ(resultsOf(own, handle).DiagState, 5u);
}

TEST_F(TraceRoute, EachCommandOfTheFabricIsAcceptedAndOnlyTheTokenCounts)
{
    const auto head = [](const char* options, const char* code) {
        return bytes(std::string("01000000 fa01") + options + "00" + code + "0000 00000000");
    };
    const std::string payload = bytes("00000001 00000007");
    const std::pair<std::string, bool> rows[] = {
        {head("00", "7ffb") + payload, true},
        {head("20", "7ffb") + std::string(88, 0) + payload, true},
        {head("24", "7ffb") + std::string(224, 0) + payload, true},
        {head("00", "7ffb") + bytes("00000007 00000008"), false},
        {head("00", "7ffa") + payload, false},
        {head("24", "7ffb") + payload, false},
        {"\1", false},
    };
    const sim::Port& own = port(0xE300);
    uint32_t tag = 0;
    for (const auto& [text, isSeen] : rows) {
        const std::vector<char> command(text.begin(), text.end());
        uint32_t flag = 0;
        FTR_Context context{7, &flag};
        FTR_CTCallback(own->board, 0xFA, command.data(), uint32_t(command.size()), ++tag, &context);
        EXPECT_EQ(flag, isSeen) << tag;
        std::vector<uint8_t> response;
        ASSERT_TRUE(own.readBlob("response " + std::to_string(tag), response));
        EXPECT_EQ(hexText(response.data(), response.size()), "00000003000001fa0000028000000000");
    }
}
