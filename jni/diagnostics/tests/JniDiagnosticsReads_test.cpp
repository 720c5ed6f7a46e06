// run: simhost --net jni-diag-reads=10.118.0.1
#include <numeric>

#include "jni/diagnostics/tests/DiagnosticsTest.h"

namespace {

class JniReads : public DiagnosticsTest {
protected:
    JniReads() : DiagnosticsTest("jni-diag-reads=10.118.0.2") {}

    static Java words(const uint32_t* first, size_t count) { return JavaList(first, first + count); }

    const HBA_NAME older = nameOf(port(0xF100)), newer = nameOf(port(0xE200));
};

}  // namespace

TEST_F(JniReads, RegistersAreThoseOfTheRecord)
{
    const auto expectRecord = [](HBA_NAME where, HBA_NAME name) {
        RM_PCI_REGISTERS_V2 record{};
        ASSERT_EQ(RM_DiagReadPCIRegistersV2(where, name, &record), 0u);
        const uint32_t* w = record.words;
        const auto* b = reinterpret_cast<const uint8_t*>(w);
        const Java registers = make("PciRegisters");
        ASSERT_EQ(native("JniReadPciRegisters", {where, name, registers}), 0);
        // clang-format off
        EXPECT_EQ(registers.arguments("SetPciRegisters"),
                  (JavaList{w[0] & 0xFFFF, w[0] >> 16, w[1] & 0xFFFF, w[1] >> 16,
                            b[8], b[9], b[10], b[11], b[12], b[13], b[14], b[15],
                            words(w + 4, 6), w[10], w[11] & 0xFFFF, w[11] >> 16, w[12],
                            b[52], b[60], b[61], b[62], b[63], words(w + 16, 63), record.expressKind}));
        // clang-format on
    };
    expectRecord(HERE, older);
    expectRecord(HERE, newer);

    std::string distinct(316, 0);
    std::iota(distinct.begin(), distinct.end(), '\x80');
    answer("188", hex(distinct));
    expectRecord(host, there(0xE200));

    agent.tell("normal");
    agent.tell("refuse 188 ff 0 2");
    const Java untouched = make("PciRegisters");
    EXPECT_EQ(native("JniReadPciRegisters", {host, there(0xE200), untouched}), 2);
    EXPECT_EQ(untouched.arguments("SetPciRegisters"), nullptr);
}

TEST_F(JniReads, ProgramsAreThoseOfTheRecords)
{
    RM_FLASHLOADLIST_PARAMS programs{};
    ASSERT_EQ(RM_DiagGetLoadListParams(HERE, older, &programs), 0u);
    const Java list = make("ArrayList");
    ASSERT_EQ(native("JniGetLoadListParams", {HERE, older, list}), 0);
    ASSERT_GT(programs.count, 1u);
    ASSERT_EQ(list.size(), int(programs.count));
    for (int i = 0; i < list.size(); ++i) {
        const RM_FLASHLOADLIST_ENTRY& each = programs.entries[i];
        EXPECT_EQ(list[i].arguments("SetLoadListParamsEntry"),
                  (JavaList{each.words[2], each.words[3], each.words[0], each.words[1], words(each.programId, 2),
                            each.type, each.revision, each.description, each.isWakeupImage}));
    }
    EXPECT_EQ(native("JniGetLoadListParams", {HERE, newer, list}), 251);
    EXPECT_EQ(list.size(), int(programs.count));

    std::string distinct(64, 0);
    std::iota(distinct.begin(), distinct.end(), 1);
    answer("184", hex(distinct));
    for (const auto& [where, name] : {std::pair{HERE, older}, {host, there(0xF100)}}) {
        RM_WAKEUP_PARAMS record{};
        ASSERT_EQ(RM_DiagGetWakeupParams(where, name, &record), 0u);
        const uint32_t* w = record.words;
        const Java wakeup = make("WakeupParams");
        ASSERT_EQ(native("JniGetWakeupParams", {where, name, wakeup}), 0);
        EXPECT_EQ(wakeup.arguments("SetWakeupParams"),
                  (JavaList{words(w, 2), w[2], words(w + 3, 2), words(w + 5, 2), words(w + 7, 2), words(w + 9, 2),
                            words(w + 11, 2), words(w + 13, 2), record.hasExpansionRom}));
    }
}

TEST_F(JniReads, TheLoopMapHasAnEntryForEachAddress)
{
    const Java map = make("ArrayList");
    answer("185", "00000080 0000ef01 0000e802" + zeros(500) + "00000101");
    ASSERT_EQ(native("JniGetLoopMap", {host, there(0xF100), map}), 0);
    ASSERT_EQ(map.size(), 128);
    EXPECT_EQ(map[0].arguments("SetLoopMapEntry"), (JavaList{1, 0xEF}));
    EXPECT_EQ(map[1].arguments("SetLoopMapEntry"), (JavaList{2, 0xE8}));
    EXPECT_EQ(map[127].arguments("SetLoopMapEntry"), (JavaList{1, 1}));
}

TEST_F(JniReads, TheBeaconIsSetAndReadBack)
{
    const auto stateOf = [](HBA_NAME name) {
        const Java state = holding(0);
        EXPECT_EQ(native("JniGetBeaconState", {HERE, name, state}), 0);
        return state["value"];
    };
    EXPECT_EQ(stateOf(older), 2);
    EXPECT_EQ(native("JniChangeBeaconState", {HERE, older, holding(3)}), 0);
    EXPECT_EQ(stateOf(older), 3);
    // Only newer adapters know a duration, also one of which nothing is left.
    EXPECT_EQ(native("JniChangeBeaconStateV2", {HERE, older, holding(2), holding(65536)}), 248);
    EXPECT_EQ(native("JniChangeBeaconStateV2", {HERE, older, holding(2), holding(0)}), 0);
    EXPECT_EQ(stateOf(older), 2);

    EXPECT_EQ(native("JniChangeBeaconStateV2", {host, there(0xE200), holding(3), holding(0x10102)}), 0);
    EXPECT_THAT(requests({0x207}), testing::ElementsAre("03000000" + hex(there(0xE200)) + hex(host) + "02010000"));
}
