// run: simhost --scenario none --net rrm-diag=10.71.0.1
#include <functional>

#include "rmapi/remote/requests/RrmApiDiagReads.h"
#include "rmapi/remote/requests/RrmApiDiagTests.h"
#include "simulation/testing/CtTest.h"

namespace {

constexpr size_t OPCODE_POSITION = 8;  // in a request, as the agent receives it

class DiagRequests : public CtTest {
protected:
    // Returns this number of zero bytes in hexadecimal.
    static std::string zeros(size_t count) { return std::string(2 * count, '0'); }
    // Returns the order by which the agent refuses a request with this status (a vendor byte in hexadecimal), but also
    // sends a payload.
    static std::string formatRefuseOrderWithPayload(const std::string& opcode, const std::string& status,
                                                    const std::string& payload)
    {
        return "answer " + opcode + " " +
               formatHex(parseHex("02000000 0a102000 80014000 00ff00" + status + zeros(88) + payload));
    }

    sim::TestAgent agent{"rrm-diag=10.71.0.2", "", "none"};
    const HBA_NAME host = agent.host();
    uint32_t handle = 77;
    rm_diag_results results{};
    _RM_DiagResultsFTR route{};
    _RM_DIAG_RESULTS_DPORT dport{};
    RM_FLASHLOADLIST_PARAMS list{};
    _RM_LOOPMAP map{};
};

}  // namespace

TEST_F(DiagRequests, SendsRequestsInTheAgreedFormat)
{
    constexpr HBA_NAME DESTINATION{{1, 2, 3, 4, 5, 6, 7, 8}};
    const std::string names = "100002d0f0010203" + formatHex(host), destination = "0102030405060708",
                      noDestination = zeros(8);
    const std::string yes = "ffffffff", no = "00000000";
    const std::string withoutPattern = names + zeros(12);             // the end of a request without a pattern
    const std::string withPattern = names + yes + "6162" + zeros(6);  // the end of an endless test with pattern "ab"
    RM_PCI_REGISTERS registers;
    RM_WAKEUP_PARAMS wakeup;
    const struct {
        std::function<RM_STATUS()> call;
        uint16_t opcode;
        std::string payload;  // in hexadecimal, without the first word
    } rows[] = {
        {[&] { return RRM_DiagRunPOST(host, PORT, &handle); }, 0x125,
         "00000001 00000001" + no + no + noDestination + withoutPattern},
        {[&] { return RRM_DiagLoopBackTest(host, PORT, 1, 0x105, 0, &handle); }, 0x125,
         "00000002 00000105" + no + yes + noDestination + withoutPattern},
        {[&] { return RRM_DiagLoopBackTestV2(host, PORT, 1, 5, 1, &handle, 1, "ab"); }, 0x125,
         "00000005 00000005" + yes + yes + noDestination + withPattern},
        {[&] { return RRM_DiagLoopBackTestV3(host, PORT, 0, 5, 0, &handle, 0, nullptr); }, 0x125,
         "0000000b 00000005" + no + no + noDestination + withoutPattern},
        {[&] { return RRM_DiagLoopBackTestV3(host, PORT, 3, 5, 0, &handle, 0, nullptr); }, 0x125,
         "00000009 00000005" + no + no + noDestination + withoutPattern},
        {[&] { return RRM_DiagTrunkedLoopBackTest(host, PORT, 1, 2, 5, 0, &handle, 1, "ab"); }, 0x131,
         "00000005 00000002 00000005" + no + yes + noDestination + withPattern},
        {[&] { return RRM_DiagPciLoopBackTest(host, PORT, 5, 1, &handle); }, 0x125,
         "00000003 00000005" + yes + no + noDestination + withoutPattern},
        {[&] { return RRM_DiagPciLoopBackTestV2(host, PORT, 5, 0, &handle, 1, "ab"); }, 0x125,
         "00000006 00000005" + no + no + noDestination + withPattern},
        {[&] { return RRM_DiagEchoTest(host, PORT, DESTINATION, 5, 1, &handle); }, 0x125,
         "00000004 00000005" + yes + no + destination + withoutPattern},
        {[&] { return RRM_DiagEchoTestV2(host, PORT, DESTINATION, 5, 0, &handle, 1, "ab"); }, 0x125,
         "00000007 00000005" + no + no + destination + withPattern},
        {[&] { return RRM_DiagDPortTest(host, PORT, 9, &handle); }, 0x125,
         "0000000f 00000001" + no + no + noDestination + withoutPattern},
        {[&] { return RRM_DiagRunTDR(host, PORT, &handle, nullptr); }, 0x125, "0000000d" + zeros(20) + withoutPattern},
        {[&] { return RRM_DiagRunFTR(host, PORT, DESTINATION, &handle); }, 0x125,
         "00000010" + zeros(12) + destination + withoutPattern},
        {[&] { return RRM_DiagGetResults(host, PORT, 0x01020304, &results); }, 0x128, "01020304" + names},
        {[&] { return RRM_DiagGetResultsDPort(host, PORT, 0x01020304, &dport); }, 0x720, "01020304" + names},
        {[&] { return RRM_DiagGetResultsFTR(host, PORT, 0x01020304, &results, &route); }, 0x721, "01020304" + names},
        {[&] { return RRM_DiagCancelDiagnostic(host, PORT, 0x01020304); }, 0x129, "01020304" + names},
        {[&] { return RRM_DiagSetNVP(host, PORT, 70); }, 0x11E, "00000046" + names + zeros(252)},
        {[&] { return RRM_DiagReadPCIRegisters(host, PORT, &registers); }, 0x188, "00000000 00000100" + names},
        {[&] { return RRM_DiagGetLoadListParams(host, PORT, &list); }, 0x189, names},
        {[&] { return RRM_DiagGetWakeupParams(host, PORT, &wakeup); }, 0x184, names},
        {[&] { return RRM_DiagGetLoopMap(host, PORT, &map); }, 0x185, names},
        {[&] { return RRM_DiagBeaconState(host, PORT, &handle); }, 0x186, names},
        {[&] { return RRM_DiagBeacon(host, PORT, 3); }, 0x187, "00000003" + names},
        {[&] { return RRM_DiagBeaconV2(host, PORT, 3, 0x0102); }, 0x207, "03000000" + names + "02010000"},
    };
    for (const auto& row : rows) {
        const std::string opcode = (testing::Message() << std::hex << row.opcode).GetString();
        agent.sendOrder("normal");
        agent.sendOrder("refuse " + opcode + " ff 0 0");
        EXPECT_EQ(row.call(), RM_STATUS_ERROR) << "a refusal without a status must be a failure: " << opcode;
        const std::string request = agent.receivedRequests().at(0);
        EXPECT_EQ(loadBe<uint16_t>(request.data() + OPCODE_POSITION), row.opcode);
        EXPECT_EQ(formatHex(request.substr(CT_GS3_HEADER_SIZE + sizeof(uint32_t))), formatHex(parseHex(row.payload)))
            << opcode;
    }
    EXPECT_EQ(handle, 77u) << "a refused request must not change the handle";

    // Unknown types of loopback tests are not sent.
    agent.sendOrder("normal");
    EXPECT_EQ(RRM_DiagLoopBackTestV3(host, PORT, 7, 5, 0, &handle, 0, nullptr), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RRM_DiagTrunkedLoopBackTest(host, PORT, 2, 1, 5, 0, &handle, 0, nullptr), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_TRUE(agent.receivedRequests().empty());
}

TEST_F(DiagRequests, CopiesResultsOfRunningAndFinishedTests)
{
    const std::string counts = "00000002 00000005 00000003 00000000 00000000 01020304" + zeros(20);

    // The test is still running: the agent refuses the request with RM_STATUS_ERROR_TEST_RUNNING (0x3C).
    agent.sendOrder(formatRefuseOrderWithPayload("128", "3c", zeros(4) + "00000002" + counts));
    EXPECT_EQ(RRM_DiagGetResults(host, PORT, 1, &results), RM_STATUS_ERROR_TEST_RUNNING);
    EXPECT_EQ(results.ComplCycles, 3u);
    EXPECT_EQ(results.AddlErrInfo, 0x01020304u);

    // A cable test (0x0D) has finished.
    agent.sendOrder(formatAcceptOrder("128", zeros(4) + "0000000d" + counts));
    EXPECT_EQ(RRM_DiagGetResults(host, PORT, 1, &results), RM_STATUS_OK);
    EXPECT_EQ(hexText(&results.AddlErrInfo, 4), "01020304") << "the bytes for the wire pairs must keep their order";

    // Other failures and incomplete records do not change the results.
    const std::pair<std::string, RM_STATUS> failures[] = {
        {formatRefuseOrderWithPayload("128", "3d", zeros(4) + "00000002" + counts), RM_STATUS_ERROR_NO_SUCH_TEST},
        {formatRefuseOrderWithPayload("128", "3c", zeros(4)), RM_STATUS_ERROR_TEST_RUNNING},
        {formatAcceptOrder("128", zeros(4) + "00000002"), RM_STATUS_ERROR_BAD_DATA},
    };
    for (const auto& [order, status] : failures) {
        agent.sendOrder(order);
        EXPECT_EQ(RRM_DiagGetResults(host, PORT, 1, &results), status);
        EXPECT_EQ(results.DiagTest, uint32_t(RM_DIAG_TEST_TDR));
    }

    // The agent is busy.
    agent.sendOrder("normal");
    agent.sendOrder("refuse 128 5 0 0");
    EXPECT_EQ(RRM_DiagGetResults(host, PORT, 1, &results), RM_STATUS_ERROR_HBA_BUSY);
}

TEST_F(DiagRequests, CopiesOnlyTheValidFieldsOfDPortResults)
{
    const std::string phases = "0102fe00 0000000c 00000009 0304ff00 00000001 00000003";
    agent.sendOrder(formatAcceptOrder(
        "720", zeros(12) + "00000005" + zeros(40) + "01020000 000004b0 00000014 0840 0008" + phases + zeros(424)));
    memset(&dport, 0x5A, sizeof dport);
    ASSERT_EQ(RRM_DiagGetResultsDPort(host, PORT, 1, &dport), RM_STATUS_OK);
    EXPECT_EQ(dport.results.DiagState, 5u);
    EXPECT_EQ(
        hexText(&dport.results.TrunkLink, 4 + 16 + 28),
        formatHex(parseHex("5a5a5a5a 01025a5a b0040000 14000000 4008 0800 01025a5a 0c000000 5a5a5a5a 03045b5a 01000000 "
                           "03000000 5a5a5a5a")));
}

TEST_F(DiagRequests, LimitsReceivedCountsToTheSizeOfTheRecord)
{
    // D_Port phases and hops of a route: the count is reduced.
    agent.sendOrder(formatAcceptOrder("720", zeros(8 + 48) + "01ff0000" + zeros(460)));
    EXPECT_EQ(RRM_DiagGetResultsDPort(host, PORT, 1, &dport), RM_STATUS_OK);
    EXPECT_EQ(dport.NumPhases, 32);
    agent.sendOrder(formatAcceptOrder("721", zeros(4 + 48 + 4) + "ffffffff" + zeros(888)));
    EXPECT_EQ(RRM_DiagGetResultsFTR(host, PORT, 1, &results, &route), RM_STATUS_OK);
    EXPECT_EQ(route.HopCount, 20u);

    // Loop map and load list: the reply is rejected.
    agent.sendOrder(formatAcceptOrder("185", zeros(4) + "00000081" + zeros(512)));
    EXPECT_EQ(RRM_DiagGetLoopMap(host, PORT, &map), RM_STATUS_ERROR_BAD_DATA);
    agent.sendOrder(formatAcceptOrder("189", zeros(4) + "00000041" + zeros(6400)));
    EXPECT_EQ(RRM_DiagGetLoadListParams(host, PORT, &list), RM_STATUS_ERROR);
    agent.sendOrder(formatAcceptOrder("189", zeros(4) + "00000002" + zeros(100)));
    EXPECT_EQ(RRM_DiagGetLoadListParams(host, PORT, &list), RM_STATUS_ERROR_BAD_DATA);
    EXPECT_EQ(map.count + list.count, 0u);
}

TEST_F(DiagRequests, ReadsRegistersOfAnOlderAgentWithTheOlderRequest)
{
    RM_PCI_REGISTERS_V2 registers;
    memset(&registers, 0x5A, sizeof registers);
    agent.sendOrder(formatAcceptOrder("188", zeros(4) + "e200fd0f" + zeros(252)));
    EXPECT_EQ(RRM_DiagReadPCIRegistersV2(host, PORT, &registers), RM_STATUS_OK);
    EXPECT_EQ(registers.words[0], 0xE200FD0Fu);
    EXPECT_EQ(registers.words[78], 0u);
    EXPECT_EQ(registers.expressKind, 0);
}

TEST_F(DiagRequests, ReadsRegistersForTheTypeOfTheAdapter)
{
    // The adapter is overheated, so its attributes are in a reply with RM_STATUS_ERROR_HBA_OVERHEAT.
    const std::string attributes = "00000002 0220 0004 00000002 020e 0004 0000f100";
    agent.sendOrder("answer 102 " +
                    formatHex(parseHex("02000000 0a102000 80014000 00ffe700" + zeros(92) + attributes)));
    agent.sendOrder(formatAcceptOrder("200", zeros(4) + "00000001"));
    agent.sendOrder(formatAcceptOrder("188", zeros(4) + "f100fd0f" + zeros(312)));
    RM_PCI_REGISTERS_V2 registers;
    EXPECT_EQ(RRM_DiagReadPCIRegistersV2(host, PORT, &registers), RM_STATUS_OK);
    EXPECT_EQ(registers.expressKind, 5);

    // If the features cannot be read, the port may be a NIC or iSCSI function, which does not support the older
    // request.
    agent.sendOrder("heal 200");
    agent.sendOrder("refuse 200 ff 1 1");
    EXPECT_EQ(RRM_DiagReadPCIRegistersV2(host, PORT, &registers), RM_STATUS_ERROR);
}
