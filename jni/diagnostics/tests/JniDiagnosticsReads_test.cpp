// run: simhost --net jni-diag-reads=10.118.0.1
#include <numeric>

#include "jni/diagnostics/tests/DiagnosticsTest.h"

namespace {

class JniReads : public DiagnosticsTest {
protected:
    JniReads() : DiagnosticsTest("jni-diag-reads=10.118.0.2") {}

    static Java toList(const uint32_t* first, size_t count) { return JavaList(first, first + count); }

    const HBA_NAME olderPort = wwpnOf(port(0xF100)), newerPort = wwpnOf(port(0xE200));
};

}  // namespace

TEST_F(JniReads, ReadsPciRegisters)
{
    // Expects that Java receives the same values as the record of the management API. `w` are its words, `b` its bytes.
    const auto expectSameRegisters = [](HBA_NAME testHost, HBA_NAME name) {
        RM_PCI_REGISTERS_V2 record{};
        ASSERT_EQ(RM_DiagReadPCIRegistersV2(testHost, name, &record), RM_STATUS_OK);
        const uint32_t* w = record.words;
        const auto* b = reinterpret_cast<const uint8_t*>(w);
        const Java registers = createObject("PciRegisters");
        ASSERT_EQ(callNative("JniReadPciRegisters", {testHost, name, registers}), RM_STATUS_OK);
        // clang-format off
        EXPECT_EQ(registers.lastArguments("SetPciRegisters"),
                  (JavaList{w[0] & 0xFFFF, w[0] >> 16, w[1] & 0xFFFF, w[1] >> 16,
                            b[8], b[9], b[10], b[11], b[12], b[13], b[14], b[15],
                            toList(w + 4, 6), w[10], w[11] & 0xFFFF, w[11] >> 16, w[12],
                            b[52], b[60], b[61], b[62], b[63], toList(w + 16, 63), record.expressKind}));
        // clang-format on
    };
    expectSameRegisters(LOCAL_HOST, olderPort);
    expectSameRegisters(LOCAL_HOST, newerPort);

    // All bytes of this record are different.
    std::string distinctBytes(316, 0);
    std::iota(distinctBytes.begin(), distinctBytes.end(), '\x80');
    setReply("188", formatHex(distinctBytes));
    expectSameRegisters(host, getRemoteWwpn(0xE200));

    // After a failure, Java receives nothing.
    agent.sendOrder("normal");
    agent.sendOrder("refuse 188 ff 0 2");
    const Java untouched = createObject("PciRegisters");
    EXPECT_EQ(callNative("JniReadPciRegisters", {host, getRemoteWwpn(0xE200), untouched}),
              RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(untouched.lastArguments("SetPciRegisters"), nullptr);
}

TEST_F(JniReads, ReadsProgramsInFlash)
{
    RM_FLASHLOADLIST_PARAMS programs{};
    ASSERT_EQ(RM_DiagGetLoadListParams(LOCAL_HOST, olderPort, &programs), RM_STATUS_OK);
    const Java list = createObject("ArrayList");
    ASSERT_EQ(callNative("JniGetLoadListParams", {LOCAL_HOST, olderPort, list}), RM_STATUS_OK);
    ASSERT_GT(programs.count, 1u);
    ASSERT_EQ(list.size(), int(programs.count));
    for (int i = 0; i < list.size(); ++i) {
        const RM_FLASHLOADLIST_ENTRY& program = programs.entries[i];
        EXPECT_EQ(list[i].lastArguments("SetLoadListParamsEntry"),
                  (JavaList{program.words[2], program.words[3], program.words[0], program.words[1],
                            toList(program.programId, 2), program.type, program.revision, program.description,
                            program.isWakeupImage}));
    }
    EXPECT_EQ(callNative("JniGetLoadListParams", {LOCAL_HOST, newerPort, list}), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(list.size(), int(programs.count));

    // The wake-up parameters say which programs the adapter starts. Java receives all values of the record.
    std::string distinctBytes(64, 0);
    std::iota(distinctBytes.begin(), distinctBytes.end(), 1);
    setReply("184", formatHex(distinctBytes));
    for (const auto& [testHost, name] : {std::pair{LOCAL_HOST, olderPort}, {host, getRemoteWwpn(0xF100)}}) {
        RM_WAKEUP_PARAMS record{};
        ASSERT_EQ(RM_DiagGetWakeupParams(testHost, name, &record), RM_STATUS_OK);
        const uint32_t* w = record.words;
        const Java wakeup = createObject("WakeupParams");
        ASSERT_EQ(callNative("JniGetWakeupParams", {testHost, name, wakeup}), RM_STATUS_OK);
        EXPECT_EQ(wakeup.lastArguments("SetWakeupParams"),
                  (JavaList{toList(w, 2), w[2], toList(w + 3, 2), toList(w + 5, 2), toList(w + 7, 2), toList(w + 9, 2),
                            toList(w + 11, 2), toList(w + 13, 2), record.hasExpansionRom}));
    }
}

TEST_F(JniReads, ReadsLoopMap)
{
    const Java map = createObject("ArrayList");
    setReply("185", "00000080 0000ef01 0000e802" + formatZeroBytes(500) + "00000101");
    ASSERT_EQ(callNative("JniGetLoopMap", {host, getRemoteWwpn(0xF100), map}), RM_STATUS_OK);
    ASSERT_EQ(map.size(), 128);
    EXPECT_EQ(map[0].lastArguments("SetLoopMapEntry"), (JavaList{1, 0xEF}));
    EXPECT_EQ(map[1].lastArguments("SetLoopMapEntry"), (JavaList{2, 0xE8}));
    EXPECT_EQ(map[127].lastArguments("SetLoopMapEntry"), (JavaList{1, 1}));
}

TEST_F(JniReads, SetsAndReadsBeacon)
{
    const auto readBeacon = [](HBA_NAME name) {
        const Java state = createIntHolder(0);
        EXPECT_EQ(callNative("JniGetBeaconState", {LOCAL_HOST, name, state}), RM_STATUS_OK);
        return state["value"];
    };
    EXPECT_EQ(readBeacon(olderPort), RM_BEACON_OFF);
    EXPECT_EQ(callNative("JniChangeBeaconState", {LOCAL_HOST, olderPort, createIntHolder(RM_BEACON_ON)}), RM_STATUS_OK);
    EXPECT_EQ(readBeacon(olderPort), RM_BEACON_ON);

    // Only newer adapters support a time limit. 65536 seconds are truncated to 0 in the request, but still count as a
    // limit.
    EXPECT_EQ(callNative("JniChangeBeaconStateV2", {LOCAL_HOST, olderPort, createIntHolder(2), createIntHolder(65536)}),
              RM_STATUS_ERROR_HW_NOT_SUPPORTED);
    EXPECT_EQ(callNative("JniChangeBeaconStateV2", {LOCAL_HOST, olderPort, createIntHolder(2), createIntHolder(0)}),
              RM_STATUS_OK);
    EXPECT_EQ(readBeacon(olderPort), RM_BEACON_OFF);

    // The request contains the lower 16 bits of the time limit.
    EXPECT_EQ(callNative("JniChangeBeaconStateV2",
                         {host, getRemoteWwpn(0xE200), createIntHolder(3), createIntHolder(0x10102)}),
              RM_STATUS_OK);
    EXPECT_THAT(getRequestPayloads({0x207}),
                testing::ElementsAre("03000000" + formatHex(getRemoteWwpn(0xE200)) + formatHex(host) + "02010000"));
}
