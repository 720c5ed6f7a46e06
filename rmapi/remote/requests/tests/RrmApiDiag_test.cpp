// run: simhost --scenario none --net rrm-diag=10.71.0.1
#include <functional>

#include "rmapi/remote/requests/RrmApiDiagReads.h"
#include "rmapi/remote/requests/RrmApiDiagTests.h"
#include "simulation/testing/CtTest.h"

namespace {

class DiagRequests : public CtTest {
protected:
    static std::string zeros(size_t count) { return std::string(2 * count, '0'); }
    // The order to refuse with a status, and with this payload all the same.
    static std::string refuseWith(const std::string& opcode, const std::string& status, const std::string& payload)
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

TEST_F(DiagRequests, TravelInTheLayoutThatHostsAgreedOn)
{
    constexpr HBA_NAME FAR{{1, 2, 3, 4, 5, 6, 7, 8}};
    const std::string names = "100002d0f0010203" + formatHex(host), far = "0102030405060708", nobody = zeros(8);
    const std::string yes = "ffffffff", no = "00000000", plain = names + zeros(12),
                      ab = names + yes + "6162" + zeros(6);
    RM_PCI_REGISTERS registers;
    RM_WAKEUP_PARAMS wakeup;
    const struct {
        std::function<RM_STATUS()> call;
        uint16_t opcode;
        std::string payload;  // behind its first word
    } rows[] = {
        {[&] { return RRM_DiagRunPOST(host, PORT, &handle); }, 0x125, "00000001 00000001" + no + no + nobody + plain},
        {[&] { return RRM_DiagLoopBackTest(host, PORT, 1, 0x105, 0, &handle); }, 0x125,
         "00000002 00000105" + no + yes + nobody + plain},
        {[&] { return RRM_DiagLoopBackTestV2(host, PORT, 1, 5, 1, &handle, 1, "ab"); }, 0x125,
         "00000005 00000005" + yes + yes + nobody + ab},
        {[&] { return RRM_DiagLoopBackTestV3(host, PORT, 0, 5, 0, &handle, 0, nullptr); }, 0x125,
         "0000000b 00000005" + no + no + nobody + plain},
        {[&] { return RRM_DiagLoopBackTestV3(host, PORT, 3, 5, 0, &handle, 0, nullptr); }, 0x125,
         "00000009 00000005" + no + no + nobody + plain},
        {[&] { return RRM_DiagTrunkedLoopBackTest(host, PORT, 1, 2, 5, 0, &handle, 1, "ab"); }, 0x131,
         "00000005 00000002 00000005" + no + yes + nobody + ab},
        {[&] { return RRM_DiagPciLoopBackTest(host, PORT, 5, 1, &handle); }, 0x125,
         "00000003 00000005" + yes + no + nobody + plain},
        {[&] { return RRM_DiagPciLoopBackTestV2(host, PORT, 5, 0, &handle, 1, "ab"); }, 0x125,
         "00000006 00000005" + no + no + nobody + ab},
        {[&] { return RRM_DiagEchoTest(host, PORT, FAR, 5, 1, &handle); }, 0x125,
         "00000004 00000005" + yes + no + far + plain},
        {[&] { return RRM_DiagEchoTestV2(host, PORT, FAR, 5, 0, &handle, 1, "ab"); }, 0x125,
         "00000007 00000005" + no + no + far + ab},
        {[&] { return RRM_DiagDPortTest(host, PORT, 9, &handle); }, 0x125,
         "0000000f 00000001" + no + no + nobody + plain},
        {[&] { return RRM_DiagRunTDR(host, PORT, &handle, nullptr); }, 0x125, "0000000d" + zeros(20) + plain},
        {[&] { return RRM_DiagRunFTR(host, PORT, FAR, &handle); }, 0x125, "00000010" + zeros(12) + far + plain},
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
        EXPECT_EQ(row.call(), 1u) << "a refusal is never a success: " << opcode;
        const std::string request = agent.receivedRequests().at(0);
        EXPECT_EQ(loadBe<uint16_t>(request.data() + 8), row.opcode);
        EXPECT_EQ(formatHex(request.substr(108)), formatHex(parseHex(row.payload))) << opcode;
    }
    EXPECT_EQ(handle, 77u);
    agent.sendOrder("normal");
    EXPECT_EQ(RRM_DiagLoopBackTestV3(host, PORT, 7, 5, 0, &handle, 0, nullptr), 4u);
    EXPECT_EQ(RRM_DiagTrunkedLoopBackTest(host, PORT, 2, 1, 5, 0, &handle, 0, nullptr), 4u);
    EXPECT_TRUE(agent.receivedRequests().empty());
}

TEST_F(DiagRequests, ResultsComeWithAnAcceptOrWhileTheTestRuns)
{
    const std::string counts = "00000002 00000005 00000003 00000000 00000000 01020304" + zeros(20);
    agent.sendOrder(refuseWith("128", "3c", zeros(4) + "00000002" + counts));
    EXPECT_EQ(RRM_DiagGetResults(host, PORT, 1, &results), 60u);
    EXPECT_EQ(results.ComplCycles, 3u);
    EXPECT_EQ(results.AddlErrInfo, 0x01020304u);

    agent.sendOrder(formatAcceptOrder("128", zeros(4) + "0000000d" + counts));
    EXPECT_EQ(RRM_DiagGetResults(host, PORT, 1, &results), 0u);
    EXPECT_EQ(hexText(&results.AddlErrInfo, 4), "01020304") << "the pairs of a cable";

    const std::pair<std::string, RM_STATUS> untouched[] = {
        {refuseWith("128", "3d", zeros(4) + "00000002" + counts), 61},
        {refuseWith("128", "3c", zeros(4)), 60},
        {formatAcceptOrder("128", zeros(4) + "00000002"), 188},
    };
    for (const auto& [order, status] : untouched) {
        agent.sendOrder(order);
        EXPECT_EQ(RRM_DiagGetResults(host, PORT, 1, &results), status);
        EXPECT_EQ(results.DiagTest, 13u);
    }
    agent.sendOrder("normal");
    agent.sendOrder("refuse 128 5 0 0");
    EXPECT_EQ(RRM_DiagGetResults(host, PORT, 1, &results), 64u);
}

TEST_F(DiagRequests, OfADPortRecordOnlyWhatIsValidIsTaken)
{
    const std::string phases = "0102fe00 0000000c 00000009 0304ff00 00000001 00000003";
    agent.sendOrder(formatAcceptOrder(
        "720", zeros(12) + "00000005" + zeros(40) + "01020000 000004b0 00000014 0840 0008" + phases + zeros(424)));
    memset(&dport, 0x5A, sizeof dport);
    ASSERT_EQ(RRM_DiagGetResultsDPort(host, PORT, 1, &dport), 0u);
    EXPECT_EQ(dport.results.DiagState, 5u);
    EXPECT_EQ(
        hexText(&dport.results.TrunkLink, 4 + 16 + 28),
        formatHex(parseHex("5a5a5a5a 01025a5a b0040000 14000000 4008 0800 01025a5a 0c000000 5a5a5a5a 03045b5a 01000000 "
                           "03000000 5a5a5a5a")));
}

TEST_F(DiagRequests, CountsOfAnotherHostLeadNobodyPastHisRecord)
{
    agent.sendOrder(formatAcceptOrder("720", zeros(8 + 48) + "01ff0000" + zeros(460)));
    EXPECT_EQ(RRM_DiagGetResultsDPort(host, PORT, 1, &dport), 0u);
    EXPECT_EQ(dport.NumPhases, 32);
    agent.sendOrder(formatAcceptOrder("721", zeros(4 + 48 + 4) + "ffffffff" + zeros(888)));
    EXPECT_EQ(RRM_DiagGetResultsFTR(host, PORT, 1, &results, &route), 0u);
    EXPECT_EQ(route.HopCount, 20u);
    agent.sendOrder(formatAcceptOrder("185", zeros(4) + "00000081" + zeros(512)));
    EXPECT_EQ(RRM_DiagGetLoopMap(host, PORT, &map), 188u);
    agent.sendOrder(formatAcceptOrder("189", zeros(4) + "00000041" + zeros(6400)));
    EXPECT_EQ(RRM_DiagGetLoadListParams(host, PORT, &list), 1u);
    agent.sendOrder(formatAcceptOrder("189", zeros(4) + "00000002" + zeros(100)));
    EXPECT_EQ(RRM_DiagGetLoadListParams(host, PORT, &list), 188u);
    EXPECT_EQ(map.count + list.count, 0u);
}

TEST_F(DiagRequests, RegistersOfAnOlderAgentAreReadInTheOlderWay)
{
    RM_PCI_REGISTERS_V2 registers;
    memset(&registers, 0x5A, sizeof registers);
    agent.sendOrder(formatAcceptOrder("188", zeros(4) + "e200fd0f" + zeros(252)));
    EXPECT_EQ(RRM_DiagReadPCIRegistersV2(host, PORT, &registers), 0u);
    EXPECT_EQ(registers.words[0], 0xE200FD0Fu);
    EXPECT_EQ(registers.words[78], 0u);
    EXPECT_EQ(registers.expressKind, 0);
}

TEST_F(DiagRequests, RegistersAreThoseOfTheAdaptersKind)
{
    // The block of a hot adapter comes with a refusal.
    const std::string attributes = "00000002 0220 0004 00000002 020e 0004 0000f100";
    agent.sendOrder("answer 102 " +
                    formatHex(parseHex("02000000 0a102000 80014000 00ffe700" + zeros(92) + attributes)));
    agent.sendOrder(formatAcceptOrder("200", zeros(4) + "00000001"));
    agent.sendOrder(formatAcceptOrder("188", zeros(4) + "f100fd0f" + zeros(312)));
    RM_PCI_REGISTERS_V2 registers;
    EXPECT_EQ(RRM_DiagReadPCIRegistersV2(host, PORT, &registers), 0u);
    EXPECT_EQ(registers.expressKind, 5);

    agent.sendOrder("heal 200");
    agent.sendOrder("refuse 200 ff 1 1");
    EXPECT_EQ(RRM_DiagReadPCIRegistersV2(host, PORT, &registers), 1u) << "it may be a function that has no older ones";
}
