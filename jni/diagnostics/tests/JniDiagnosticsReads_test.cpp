// CTest runs this file on a simulated host: --net jni-diag-reads=10.118.0.1
// The network "jni-diag-reads" connects this host with the remote host of the tests (see docs/testing.md).
#include <numeric>

#include "jni/diagnostics/tests/DiagnosticsTest.h"

namespace {

class JniReads : public DiagnosticsTest {
protected:
    JniReads() : DiagnosticsTest("jni-diag-reads=10.118.0.2") {}

    static Java toList(const uint32_t* first, size_t count) { return JavaList(first, first + count); }

    // Returns bytes that count up from `firstByte`, as hexadecimal digits. After 0xFF, the bytes continue with 0. All
    // neighbouring fields are different, so a test fails if a native confuses two fields.
    static std::string formatCountingBytes(size_t count, char firstByte)
    {
        std::string bytes(count, 0);
        std::iota(bytes.begin(), bytes.end(), firstByte);
        return formatHex(bytes);
    }

    // Expects that Java receives the same PCI registers as a caller of the management API.
    static void expectSamePciRegisters(HBA_NAME testHost, HBA_NAME name)
    {
        RM_PCI_REGISTERS_V2 record{};
        ASSERT_EQ(RM_DiagReadPCIRegistersV2(testHost, name, &record), RM_STATUS_OK);
        const Java registers = createObject("PciRegisters");
        ASSERT_EQ(callNative("JniReadPciRegisters", {testHost, name, registers}), RM_STATUS_OK);

        const uint32_t* const words = record.words;
        const auto* const bytes = reinterpret_cast<const uint8_t*>(words);
        const auto getLowerHalf = [&](int word) { return words[word] & 0xFFFF; };
        const auto getUpperHalf = [&](int word) { return words[word] >> 16; };
        const JavaList expected = {
            getLowerHalf(0),         // vendor
            getUpperHalf(0),         // device
            getLowerHalf(1),         // command
            getUpperHalf(1),         // status
            bytes[8],                // revision
            bytes[9],                // programming interface
            bytes[10],               // subclass
            bytes[11],               // class
            bytes[12],               // size of a cache line
            bytes[13],               // latency timer
            bytes[14],               // type of the header
            bytes[15],               // self test
            toList(words + 4, 6),    // base addresses
            words[10],               // pointer for CardBus
            getLowerHalf(11),        // vendor of the subsystem
            getUpperHalf(11),        // device of the subsystem
            words[12],               // expansion ROM
            bytes[52],               // pointer to the capabilities
            bytes[60],               // interrupt line
            bytes[61],               // interrupt pin
            bytes[62],               // minimum grant
            bytes[63],               // maximum latency
            toList(words + 16, 63),  // PCI Express registers
            record.expressKind,
        };
        EXPECT_EQ(registers.lastArguments("SetPciRegisters"), expected);
    }

    static Java readBeacon(HBA_NAME name)
    {
        const Java state = createIntHolder(0);
        EXPECT_EQ(callNative("JniGetBeaconState", {LOCAL_HOST, name, state}), RM_STATUS_OK);
        return state["value"];
    }
    static Java changeBeacon(HBA_NAME testHost, HBA_NAME name, int state, int seconds)
    {
        return callNative("JniChangeBeaconStateV2", {testHost, name, createIntHolder(state), createIntHolder(seconds)});
    }

    // ports of the local host
    const HBA_NAME olderPort = wwpnOf(port(PELLIX)), newerPort = wwpnOf(port(DIREZOV_G5));
};

}  // namespace

TEST_F(JniReads, ReadsPciRegisters)
{
    // expectSamePciRegisters() expects that Java receives the same registers as a caller of the management API.
    expectSamePciRegisters(LOCAL_HOST, olderPort);
    expectSamePciRegisters(LOCAL_HOST, newerPort);

    // The remote host reports registers whose bytes count up from 0x80. So the first registers have their highest bit
    // set, and the test finds out whether a native turns them into negative numbers.
    constexpr size_t RECORD_SIZE = 316;
    constexpr char FIRST_BYTE = '\x80';
    const HBA_NAME remotePort = getRemoteWwpn(DIREZOV_G5);
    setReply(opcodes::PCI_REGISTERS, formatCountingBytes(RECORD_SIZE, FIRST_BYTE));
    expectSamePciRegisters(host, remotePort);

    // After a failure, Java receives nothing.
    agent.replyNormally();
    agent.refuse(opcodes::PCI_REGISTERS, RM_STATUS_ERROR_NOT_SUPPORTED);
    const Java untouched = createObject("PciRegisters");
    EXPECT_EQ(callNative("JniReadPciRegisters", {host, remotePort, untouched}), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(untouched.lastArguments("SetPciRegisters"), nullptr);
}

TEST_F(JniReads, ReadsProgramsInFlashAndWakeupParameters)
{
    // The flash memory of an older adapter contains programs. Java receives the same list as a caller of the management
    // API. The wake-up parameters say which programs the adapter starts.
    RM_FLASHLOADLIST_PARAMS programs{};
    ASSERT_EQ(RM_DiagGetLoadListParams(LOCAL_HOST, olderPort, &programs), RM_STATUS_OK);
    const Java list = createObject("ArrayList");
    ASSERT_EQ(callNative("JniGetLoadListParams", {LOCAL_HOST, olderPort, list}), RM_STATUS_OK);
    ASSERT_GT(programs.count, 1u);
    ASSERT_EQ(list.size(), int(programs.count));
    enum Word { NEXT_NODE, UNUSED, ADDRESS, LENGTH };  // the indexes in RM_FLASHLOADLIST_ENTRY::words
    for (int i = 0; i < list.size(); ++i) {
        const RM_FLASHLOADLIST_ENTRY& program = programs.entries[i];
        EXPECT_EQ(list[i].lastArguments("SetLoadListParamsEntry"),
                  (JavaList{program.words[ADDRESS], program.words[LENGTH], program.words[NEXT_NODE],
                            program.words[UNUSED], toList(program.programId, 2), program.type, program.revision,
                            program.description, program.isWakeupImage}))
            << "program " << i;
    }

    // For a newer adapter, the native fails, and does not change the list.
    EXPECT_EQ(callNative("JniGetLoadListParams", {LOCAL_HOST, newerPort, list}), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(list.size(), int(programs.count));

    // In the wake-up parameters, each program has an identifier of two words. The remote host reports parameters whose
    // bytes are all different: 1, 2, 3 and so on.
    constexpr size_t RECORD_SIZE = 64;
    setReply(opcodes::WAKEUP_PARAMETERS, formatCountingBytes(RECORD_SIZE, 1));
    const struct {
        const char* title;
        HBA_NAME host, port;
    } rows[] = {{"local host", LOCAL_HOST, olderPort}, {"remote host", host, getRemoteWwpn(PELLIX)}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        RM_WAKEUP_PARAMS record{};
        ASSERT_EQ(RM_DiagGetWakeupParams(row.host, row.port, &record), RM_STATUS_OK);
        const Java parameters = createObject("WakeupParams");
        ASSERT_EQ(callNative("JniGetWakeupParams", {row.host, row.port, parameters}), RM_STATUS_OK);

        // Word 2 contains the flags. The identifiers of seven programs are before and after this word.
        const auto getProgram = [&](int firstWord) { return toList(record.words + firstWord, 2); };
        const uint32_t flags = record.words[2];
        EXPECT_EQ(parameters.lastArguments("SetWakeupParams"),
                  (JavaList{getProgram(0), flags, getProgram(3), getProgram(5), getProgram(7), getProgram(9),
                            getProgram(11), getProgram(13), record.hasExpansionRom}));
    }
}

TEST_F(JniReads, ReadsLoopMap)
{
    // A port can belong to a loop of up to 128 ports. The loop map contains the address of each port.
    constexpr uint32_t COUNT = 128, OTHER_PORT = 1, THIS_PORT = 2;
    constexpr size_t ENTRY_SIZE = 4;
    // An entry is a word with two unused bytes, the address of the port, and the kind of the port.
    const auto formatEntry = [](uint32_t kind, uint32_t address) { return formatWords({address << 8 | kind}); };
    // The first two entries and the last entry contain ports. All others contain zeros.
    setReply(opcodes::LOOP_MAP, formatWords({COUNT}) + formatEntry(OTHER_PORT, 0xEF) + formatEntry(THIS_PORT, 0xE8) +
                                    formatZeroBytes(ENTRY_SIZE * (COUNT - 3)) + formatEntry(OTHER_PORT, 0x01));

    const Java map = createObject("ArrayList");
    ASSERT_EQ(callNative("JniGetLoopMap", {host, getRemoteWwpn(PELLIX), map}), RM_STATUS_OK);
    ASSERT_EQ(map.size(), COUNT);
    EXPECT_EQ(map[0].lastArguments("SetLoopMapEntry"), (JavaList{OTHER_PORT, 0xEF}));
    EXPECT_EQ(map[1].lastArguments("SetLoopMapEntry"), (JavaList{THIS_PORT, 0xE8}));
    EXPECT_EQ(map[127].lastArguments("SetLoopMapEntry"), (JavaList{OTHER_PORT, 0x01}));
}

TEST_F(JniReads, SetsAndReadsBeacon)
{
    EXPECT_EQ(readBeacon(olderPort), RM_BEACON_OFF);
    EXPECT_EQ(callNative("JniChangeBeaconState", {LOCAL_HOST, olderPort, createIntHolder(RM_BEACON_ON)}), RM_STATUS_OK);
    EXPECT_EQ(readBeacon(olderPort), RM_BEACON_ON);

    // Older adapters support no time limit for the beacon. They must also refuse 65536 seconds, which would become 0
    // (no limit) in the 16 bits of a request.
    constexpr int TOO_LONG = 65536, NO_TIME_LIMIT = 0;
    EXPECT_EQ(changeBeacon(LOCAL_HOST, olderPort, RM_BEACON_OFF, TOO_LONG), RM_STATUS_ERROR_HW_NOT_SUPPORTED);
    EXPECT_EQ(changeBeacon(LOCAL_HOST, olderPort, RM_BEACON_OFF, NO_TIME_LIMIT), RM_STATUS_OK);
    EXPECT_EQ(readBeacon(olderPort), RM_BEACON_OFF);

    // The request contains only the lower 16 bits of the time limit: 0x0102. Its numbers begin with the lowest byte.
    constexpr char SET_BEACON_WITH_TIME_LIMIT[] = "207";
    constexpr int SECONDS_WITH_17_BITS = 0x10102;
    const HBA_NAME remotePort = getRemoteWwpn(DIREZOV_G5);
    EXPECT_EQ(changeBeacon(host, remotePort, RM_BEACON_ON, SECONDS_WITH_17_BITS), RM_STATUS_OK);
    const std::string state = "03000000";  // RM_BEACON_ON
    const std::string seconds = "0201", padding = "0000";
    EXPECT_THAT(getRequestPayloads({SET_BEACON_WITH_TIME_LIMIT}),
                testing::ElementsAre(state + formatHex(remotePort) + formatHex(host) + seconds + padding));
}
