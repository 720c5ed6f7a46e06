// run: simhost --net jni-diag-reads=10.118.0.1
#include <numeric>

#include "jni/diagnostics/tests/DiagnosticsTest.h"

namespace {

class JniReads : public DiagnosticsTest {
protected:
    JniReads() : DiagnosticsTest("jni-diag-reads=10.118.0.2") {}

    static Java words(const uint32_t* first, size_t count) { return JavaList(first, first + count); }

    const HBA_NAME older = wwpnOf(port(0xF100)), newer = wwpnOf(port(0xE200));
};

}  // namespace

TEST_F(JniReads, RegistersAreThoseOfTheRecord)
{
    const auto expectRecord = [](HBA_NAME where, HBA_NAME name) {
        RM_PCI_REGISTERS_V2 record{};
        ASSERT_EQ(RM_DiagReadPCIRegistersV2(where, name, &record), 0u);
        const uint32_t* w = record.words;
        const auto* b = reinterpret_cast<const uint8_t*>(w);
        const Java registers = createObject("PciRegisters");
        ASSERT_EQ(callNative("JniReadPciRegisters", {where, name, registers}), 0);
        // clang-format off
        EXPECT_EQ(registers.lastArguments("SetPciRegisters"),
                  (JavaList{w[0] & 0xFFFF, w[0] >> 16, w[1] & 0xFFFF, w[1] >> 16,
                            b[8], b[9], b[10], b[11], b[12], b[13], b[14], b[15],
                            words(w + 4, 6), w[10], w[11] & 0xFFFF, w[11] >> 16, w[12],
                            b[52], b[60], b[61], b[62], b[63], words(w + 16, 63), record.expressKind}));
        // clang-format on
    };
    expectRecord(LOCAL_HOST, older);
    expectRecord(LOCAL_HOST, newer);

    std::string distinct(316, 0);
    std::iota(distinct.begin(), distinct.end(), '\x80');
    setReply("188", formatHex(distinct));
    expectRecord(host, remoteWwpnOf(0xE200));

    agent.sendOrder("normal");
    agent.sendOrder("refuse 188 ff 0 2");
    const Java untouched = createObject("PciRegisters");
    EXPECT_EQ(callNative("JniReadPciRegisters", {host, remoteWwpnOf(0xE200), untouched}), 2);
    EXPECT_EQ(untouched.lastArguments("SetPciRegisters"), nullptr);
}

TEST_F(JniReads, ProgramsAreThoseOfTheRecords)
{
    RM_FLASHLOADLIST_PARAMS programs{};
    ASSERT_EQ(RM_DiagGetLoadListParams(LOCAL_HOST, older, &programs), 0u);
    const Java list = createObject("ArrayList");
    ASSERT_EQ(callNative("JniGetLoadListParams", {LOCAL_HOST, older, list}), 0);
    ASSERT_GT(programs.count, 1u);
    ASSERT_EQ(list.size(), int(programs.count));
    for (int i = 0; i < list.size(); ++i) {
        const RM_FLASHLOADLIST_ENTRY& each = programs.entries[i];
        EXPECT_EQ(list[i].lastArguments("SetLoadListParamsEntry"),
                  (JavaList{each.words[2], each.words[3], each.words[0], each.words[1], words(each.programId, 2),
                            each.type, each.revision, each.description, each.isWakeupImage}));
    }
    EXPECT_EQ(callNative("JniGetLoadListParams", {LOCAL_HOST, newer, list}), 251);
    EXPECT_EQ(list.size(), int(programs.count));

    std::string distinct(64, 0);
    std::iota(distinct.begin(), distinct.end(), 1);
    setReply("184", formatHex(distinct));
    for (const auto& [where, name] : {std::pair{LOCAL_HOST, older}, {host, remoteWwpnOf(0xF100)}}) {
        RM_WAKEUP_PARAMS record{};
        ASSERT_EQ(RM_DiagGetWakeupParams(where, name, &record), 0u);
        const uint32_t* w = record.words;
        const Java wakeup = createObject("WakeupParams");
        ASSERT_EQ(callNative("JniGetWakeupParams", {where, name, wakeup}), 0);
        EXPECT_EQ(wakeup.lastArguments("SetWakeupParams"),
                  (JavaList{words(w, 2), w[2], words(w + 3, 2), words(w + 5, 2), words(w + 7, 2), words(w + 9, 2),
                            words(w + 11, 2), words(w + 13, 2), record.hasExpansionRom}));
    }
}

TEST_F(JniReads, TheLoopMapHasAnEntryForEachAddress)
{
    const Java map = createObject("ArrayList");
    setReply("185", "00000080 0000ef01 0000e802" + formatZeroBytes(500) + "00000101");
    ASSERT_EQ(callNative("JniGetLoopMap", {host, remoteWwpnOf(0xF100), map}), 0);
    ASSERT_EQ(map.size(), 128);
    EXPECT_EQ(map[0].lastArguments("SetLoopMapEntry"), (JavaList{1, 0xEF}));
    EXPECT_EQ(map[1].lastArguments("SetLoopMapEntry"), (JavaList{2, 0xE8}));
    EXPECT_EQ(map[127].lastArguments("SetLoopMapEntry"), (JavaList{1, 1}));
}

TEST_F(JniReads, TheBeaconIsSetAndReadBack)
{
    const auto stateOf = [](HBA_NAME name) {
        const Java state = createIntHolder(0);
        EXPECT_EQ(callNative("JniGetBeaconState", {LOCAL_HOST, name, state}), 0);
        return state["value"];
    };
    EXPECT_EQ(stateOf(older), 2);
    EXPECT_EQ(callNative("JniChangeBeaconState", {LOCAL_HOST, older, createIntHolder(3)}), 0);
    EXPECT_EQ(stateOf(older), 3);
    // Only newer adapters know a duration, also one of which nothing is left.
    EXPECT_EQ(callNative("JniChangeBeaconStateV2", {LOCAL_HOST, older, createIntHolder(2), createIntHolder(65536)}), 248);
    EXPECT_EQ(callNative("JniChangeBeaconStateV2", {LOCAL_HOST, older, createIntHolder(2), createIntHolder(0)}), 0);
    EXPECT_EQ(stateOf(older), 2);

    EXPECT_EQ(callNative("JniChangeBeaconStateV2", {host, remoteWwpnOf(0xE200), createIntHolder(3), createIntHolder(0x10102)}), 0);
    EXPECT_THAT(getRequestPayloads({0x207}), testing::ElementsAre("03000000" + formatHex(remoteWwpnOf(0xE200)) + formatHex(host) + "02010000"));
}
