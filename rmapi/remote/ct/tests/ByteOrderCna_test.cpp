#include <memory>

#include "rmapi/remote/ct/ByteOrder.h"
#include "rmapi/remote/ct/CtFrame.h"
#include "rmapi/remote/ct/tests/WireSamples.h"

using WordRanges = std::vector<std::pair<size_t, size_t>>;

// Checks a record that consists of 32-bit words. The ranges are the indexes of the words that must be sent. The value
// of each word is its index.
template <typename Record, typename Swap>
static void expectWordsOnWire(Swap swap, const WordRanges& ranges)
{
    auto record = emptySample<Record>();
    std::vector<std::string> words;
    std::vector<size_t> indexes;
    for (const auto& [first, last] : ranges)
        for (size_t index = first; index <= last; ++index) {
            const uint32_t value = uint32_t(index);
            memcpy(reinterpret_cast<uint8_t*>(&record) + 4 * index, &value, sizeof value);
            char digits[9];
            snprintf(digits, sizeof digits, "%08X", value);
            words.push_back(digits);
            indexes.push_back(index);
        }
    std::vector<WirePiece> pieces;
    for (size_t word = 0; word < words.size(); ++word)
        pieces.push_back({4 * indexes[word], words[word]});
    expectOnWire(swap, record, pieces);
}

TEST(ByteOrderCna, ConvertsSettingsForDataCentreBridging)
{
    expectWordsOnWire<RM_CEE_LLDP>(swap_CeeLldp, {{0, 5}});
    expectWordsOnWire<RM_CEE_DCBX>(swap_CeeDcbx, {{0, 3}});
    expectWordsOnWire<RM_CEE_FEATURE>(swap_CnaCeePgFeature, {{0, 5}});
    expectWordsOnWire<RM_CEE_PFC>(swap_CnaCeePFC, {{0, 6}});
    expectWordsOnWire<RM_CEE_PG_SETTINGS>(swap_CnaCeePgSettings, {{0, 5}, {10, 27}});
    expectWordsOnWire<RM_CEE_APP_TLV>(swap_CeeTlv, {{0, 5}, {10, 69}});
    expectWordsOnWire<RM_CEE_PARAMS>(swap_CeeParams, {{0, 5},
                                                      {10, 13},
                                                      {16, 22},
                                                      {31, 37},
                                                      {46, 52},
                                                      {61, 66},
                                                      {71, 88},
                                                      {92, 97},
                                                      {102, 119},
                                                      {123, 128},
                                                      {133, 150},
                                                      {154, 159},
                                                      {164, 223},
                                                      {228, 233},
                                                      {238, 297},
                                                      {302, 307},
                                                      {312, 371}});

    struct Groups {
        uint32_t words[9];
    };
    for (const auto swap : {swap_CnaCeePgBandwidth, swap_CnaCeePriorityBmp})
        expectWordsOnWire<Groups>([swap](Groups* to, const Groups* from) { swap(to->words, from->words); }, {{0, 7}});
}

TEST(ByteOrderCna, ConvertsTheSelectedCongestionSettings)
{
    // The words that must be sent for each selector. Nothing is sent for the last one, which is unknown.
    const WordRanges sets[] = {{{1, 2}, {5, 6}, {11, 12}}, {{1, 4}, {11, 11}}, {{1, 5}, {11, 12}}, {}};
    for (uint32_t selector = 0; selector < std::size(sets); ++selector) {
        SCOPED_TRACE(selector);
        const auto swap = [selector](RM_QCN_SETTING* to, const RM_QCN_SETTING* from) {
            swap_CnaQCNConfiguration(to, from, selector);
        };
        expectWordsOnWire<RM_QCN_SETTING>(swap, sets[selector]);
    }
    expectWordsOnWire<RM_QCN_PARAMS>(swap_CnaQCNParams,
                                     {{0, 0}, {2, 5}, {12, 12}, {19, 23}, {29, 30}, {36, 37}, {40, 41}, {46, 47}});
}

TEST(ByteOrderCna, ConvertsAListOfForwarders)
{
    RM_FCF_ENTRY entry{};
    entry.fabric_name = {{0x10, 2, 3, 4, 5, 6, 7, 8}};
    entry.switch_name = {{0x20, 2, 3, 4, 5, 6, 7, 8}};
    memcpy(entry.Mac, "\1\2\3\4\5\6", 6);
    entry.State = 0x0708;
    entry.data[0] = 9;
    entry.data[511] = 10;
    memcpy(entry.FCMap, "\x0E\xFC\x01", 3);
    entry.LKA_Period = 8000;
    entry.Priority = 128;
    const std::string data = "09" + std::string(1020, '0') + "0A";
    expectListOnWire(swap_FcoeFcfList, entry,
                     {{0, "10020304 05060708 20020304 05060708 010203040506 0708"},
                      {24, data},
                      {536, "0EFC01 00 00001F40 0000 0080 00000000"}});
}

TEST(ByteOrderCna, ConvertsTheConnectList)
{
    struct List {
        uint8_t head[4];
        RM_FCF_CONNECT_ENTRY entries[3];
    };
    const auto swap = [](List* to, const List* from) {
        swap_FcoeFcfConnectList(reinterpret_cast<RM_FCF_CONNECT_LIST*>(to),
                                reinterpret_cast<const RM_FCF_CONNECT_LIST*>(from));
    };
    const RM_FCF_CONNECT_ENTRY entry = {0x0E, 1002, {}, {{0x10, 2, 3, 4, 5, 6, 7, 8}}, {{0x20, 2, 3, 4, 5, 6, 7, 8}},
                                        {}};
#define NAMES "0000 10020304 05060708 20020304 05060708 00000000"

    // A list with two entries. The second byte of the head is the number of entries.
    auto list = emptySample<List>();
    memcpy(list.head, "\1\2\3\0", 4);
    list.entries[0] = list.entries[1] = entry;
    expectOnWire(swap, list, {{0, "01 02 03 00 0000000E 03EA" NAMES "0000000E 03EA" NAMES}});

    // An empty list. Its first entry is copied, but not converted.
    list = emptySample<List>();
    memcpy(list.head, "\1\0\3\0", 4);
    list.entries[0] = entry;
    expectOnWire(swap, list, {{0, "01 00 03 00 0E000000 EA03" NAMES}});
}

TEST(ByteOrderCna, ConvertsTheSettingsOfTheEventLog)
{
    // Offsets in the record of all settings, and sizes in bytes.
    constexpr size_t MODULES = 52, MODULE_SIZE = 112, DESTINATION_SIZE = 20, MODULE_NAME = 80;
    auto log = emptySample<RM_EVENTLOG_CONFIG_ALL>();
    log.MaxLogEntries = 1;
    log.LogEntrySize = 2;
    log.modeCount = 3;
    log.moduleCount = 4;
    log.destinations = 5;
    strncpy(log.LoggingType, "type", sizeof log.LoggingType);
    std::vector<WirePiece> pieces = {{0, "00000001 00000002 00000003 00000004 00000005"}, {20, "type", 32}};
    for (size_t module = 0; module < std::size(log.modules); ++module) {
        strncpy(log.modules[module].ModuleString, "a name of thirty-two characters.", 32);
        for (RM_EVENTLOG_DEST& destination : log.modules[module].destinations)
            destination = {0x0102, 0x0304, 11, {'D', 'E', 'S', 'T', 'I', 'N', 'A', 'T'}};
        for (size_t destination = 0; destination < 4; ++destination) {
            const size_t offset = MODULES + MODULE_SIZE * module + DESTINATION_SIZE * destination;
            pieces.push_back({offset, "00000102 00000304 0000000B"});
            pieces.push_back({offset + 12, "DESTINAT", 8});
        }
        pieces.push_back({MODULES + MODULE_SIZE * module + MODULE_NAME, "a name of thirty-two characters.", 32});
    }
    expectOnWire(swap_BC_EventLogConfigDataAll, log, pieces);

    // The record of the first module alone. The pieces 2 to 10 belong to this module.
    std::vector<WirePiece> firstModule;
    for (size_t piece = 2; piece < 11; ++piece)
        firstModule.push_back({pieces[piece].offset - MODULES, pieces[piece].content, pieces[piece].textWidth});
    expectOnWire(swap_BC_EventLogConfigDataModule, log.modules[0], firstModule);
}

TEST(ByteOrderCna, WritesTheRequestThatSetsTheProfileOfAnAdapter)
{
    // All fields that are not set below have the value 0x55 in each byte.
    auto config = std::make_unique<RM_ADAPTER_CONFIG_INFO>();
    memset(config.get(), 0x55, sizeof *config);
    config->portCount = 2;
    config->MaxFCoEPFCount = 3;
    config->MaxiSCSIPFCount = 4;
    config->capabilities = 5;
    config->Configured.profileId = 6;
    config->Configured.flags = 7;
    RM_PORT_CONFIG& port = config->Configured.PortList.Port[1];
    port.mcType = 8;
    port.functionCount = 9;
    port.funcConfig.Function[15].protocol = -1;
    port.funcConfig.Function[15].flags = 0xFF;

    constexpr uint16_t SET_ADAPTER_PORT_CONFIG = 0x704;
    constexpr size_t REQUEST_SIZE = 11196;
    Bytes request(REQUEST_SIZE);
    const HBA_NAME host = {{0xFF, 0, 0, 0, 10, 0, 0, 1}};
    const HBA_NAME adapter = {{0x10, 0, 2, 0xD0, 0xF0, 1, 2, 3}};
    prep_CTRequest_SetAdaptrPortConfig(host, adapter, reinterpret_cast<CT_Req*>(request.data()), nullptr, config.get());

    EXPECT_EQ(reinterpret_cast<const CtPreamble*>(request.data())->command, SET_ADAPTER_PORT_CONFIG);

    // Offsets in the payload, and sizes in bytes. Each of the two ports has 16 functions.
    constexpr size_t COUNTS = 32, PROFILE = 5632, PORTS = 5644, PORT_SIZE = 332, FUNCTIONS = 8, FUNCTION_SIZE = 20;
    Bytes expected(request.size());
    const auto expectBytes = [&expected](size_t offset, const char* digits) {
        const Bytes bytes = WirePiece{0, digits}.bytes();
        std::copy(bytes.begin(), bytes.end(), expected.begin() + ptrdiff_t(CT_GS4_HEADER_SIZE + offset));
    };
    std::copy(request.begin(), request.begin() + CT_GS4_HEADER_SIZE, expected.begin());
    expectBytes(0, "C9000000 00000000 100002D0 F0010203 FF000000 0A000001");
    expectBytes(COUNTS, "00000002 00000003 00000004 00000005");
    expectBytes(PROFILE, "00000006 00000007");
    for (size_t entry : {PORTS, PORTS + PORT_SIZE}) {
        expectBytes(entry, "55555555 55555555");
        for (size_t function = 0; function < 16; ++function)
            expectBytes(entry + FUNCTIONS + FUNCTION_SIZE * function, "55555555 00");
    }
    // The second port, and its last function.
    expectBytes(PORTS + PORT_SIZE, "00000008 00000009");
    expectBytes(PORTS + PORT_SIZE + FUNCTIONS + FUNCTION_SIZE * 15, "FFFFFFFF 20");
    EXPECT_EQ(request, expected);

    // A count that is larger than the record. The address sanitizer checks that nothing is written behind the request.
    config->portCount = 1000;
    prep_CTRequest_SetAdaptrPortConfig(host, adapter, reinterpret_cast<CT_Req*>(request.data()), nullptr, config.get());
}
