#include <algorithm>
#include <memory>

#include "rmapi/remote/ct/ByteOrder.h"
#include "rmapi/remote/ct/CtFrame.h"
#include "rmapi/remote/ct/tests/WireSamples.h"

// Indexes of 32-bit words in a record.
using WordIndexes = std::vector<size_t>;

// Checks a record that consists of 32-bit words, of which only the listed words must be converted. The value of each
// word is its index.
template <typename Record, typename Swap>
static void expectWordsOnWire(Swap swap, const WordIndexes& convertedWords)
{
    auto record = makeUnsetRecord<Record>();
    WireParts parts;
    size_t nextWord = 0;
    for (const size_t index : convertedWords) {
        const uint32_t value = uint32_t(index);
        memcpy(reinterpret_cast<uint8_t*>(&record) + index * sizeof value, &value, sizeof value);
        char digits[9];
        snprintf(digits, sizeof digits, "%08X", value);
        parts.push_back(notConverted((index - nextWord) * sizeof value));
        parts.push_back(digits);
        nextWord = index + 1;
    }
    expectOnWire(swap, record, parts);
}

// A group of settings in a record: a number of words that are converted, and then a number of spare words, which are
// not converted.
struct WordGroup {
    size_t converted, spare;
};
using WordGroups = std::vector<WordGroup>;

static WordIndexes listConvertedWords(const WordGroups& groups)
{
    WordIndexes convertedWords;
    size_t next = 0;
    for (const WordGroup& group : groups) {
        for (size_t i = 0; i < group.converted; ++i)
            convertedWords.push_back(next + i);
        next += group.converted + group.spare;
    }
    return convertedWords;
}

TEST(ByteOrderCna, ConvertsSettingsForDataCentreBridging)
{
    // First convert each record separately. The two numbers of a group are the number of words that must be converted,
    // and the number of spare words after them, which must not change.
    const WordGroups lldp = {{6, 4}}, dcbx = {{4, 2}}, pfc = {{7, 8}};
    const WordGroups priorityGroups = {{6, 4}, {18, 3}}, applications = {{6, 4}, {60, 4}};
    expectWordsOnWire<RM_CEE_LLDP>(swap_CeeLldp, listConvertedWords(lldp));
    expectWordsOnWire<RM_CEE_DCBX>(swap_CeeDcbx, listConvertedWords(dcbx));
    expectWordsOnWire<RM_CEE_FEATURE>(swap_CnaCeePgFeature, listConvertedWords({{6, 0}}));
    expectWordsOnWire<RM_CEE_PFC>(swap_CnaCeePFC, listConvertedWords(pfc));
    expectWordsOnWire<RM_CEE_PG_SETTINGS>(swap_CnaCeePgSettings, listConvertedWords(priorityGroups));
    expectWordsOnWire<RM_CEE_APP_TLV>(swap_CeeTlv, listConvertedWords(applications));

    // The record that contains all these settings. It contains LLDP and DCBX once, and the other settings three times.
    WordGroups all = lldp;
    for (const WordGroups& part : {dcbx, pfc, pfc, pfc, priorityGroups, priorityGroups, priorityGroups, applications,
                                   applications, applications})
        all.insert(all.end(), part.begin(), part.end());
    expectWordsOnWire<RM_CEE_PARAMS>(swap_CeeParams, listConvertedWords(all));

    // Arrays with a word for each of the eight priority groups. The word after the array must not be converted.
    struct Groups {
        uint32_t words[8 + 1];
    };
    for (const auto swap : {swap_CnaCeePgBandwidth, swap_CnaCeePriorityBmp})
        expectWordsOnWire<Groups>([swap](Groups* to, const Groups* from) { swap(to->words, from->words); },
                                  listConvertedWords({{8, 1}}));
}

TEST(ByteOrderCna, ConvertsTheSelectedCongestionSettings)
{
    // The words of RM_QCN_SETTING that are converted for the values in force (operational), the configured values
    // (administered), and the values of the link partner
    enum Word : size_t { FEATURE_ID = 1, ENABLED, WILLING, ADVERTISE, ERROR, SYNC, PRIORITIES = 11, READY_PRIORITIES };
    const WordIndexes operational = {FEATURE_ID, ENABLED, ERROR, SYNC, PRIORITIES, READY_PRIORITIES};
    const WordIndexes administered = {FEATURE_ID, ENABLED, WILLING, ADVERTISE, PRIORITIES};
    const WordIndexes ofLinkPartner = {FEATURE_ID, ENABLED, WILLING, ADVERTISE, ERROR, PRIORITIES, READY_PRIORITIES};

    // The selector decides which words are converted. Nothing is converted if the selector is unknown.
    constexpr uint32_t OPERATIONAL = 0, ADMINISTERED = 1, LINK_PARTNER = 2, UNKNOWN = 3;
    const std::pair<uint32_t, WordIndexes> rows[] = {
        {OPERATIONAL, operational}, {ADMINISTERED, administered}, {LINK_PARTNER, ofLinkPartner}, {UNKNOWN, {}}};
    for (const auto& [selector, convertedWords] : rows) {
        SCOPED_TRACE(testing::Message() << "selector " << selector);
        const auto swap = [selector = selector](RM_QCN_SETTING* to, const RM_QCN_SETTING* from) {
            swap_CnaQCNConfiguration(to, from, selector);
        };
        expectWordsOnWire<RM_QCN_SETTING>(swap, convertedWords);
    }

    // RM_QCN_PARAMS contains a version, and then the three sets of settings. `all` lists the words that are converted.
    constexpr size_t VERSION = 0, SETTING_SIZE = 17;  // in words
    WordIndexes all = {VERSION};
    size_t begin = VERSION + 1;
    for (const WordIndexes& setting : {administered, ofLinkPartner, operational}) {
        for (const size_t word : setting)
            all.push_back(begin + word);
        begin += SETTING_SIZE;
    }
    expectWordsOnWire<RM_QCN_PARAMS>(swap_CnaQCNParams, all);
}

TEST(ByteOrderCna, ConvertsAListOfForwarders)
{
    // Fill all fields of a forwarder. Convert a list with two such forwarders, and compare it with the bytes that must
    // be sent.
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
    expectListOnWire(swap_FcoeFcfList, entry,
                     {
                         "10020304 05060708 20020304 05060708",    // the names of the fabric and of the switch
                         "010203040506 0708",                      // the MAC address and the state
                         "09" + std::string(2 * 510, '0') + "0A",  // 512 bytes of data
                         "0EFC01 00",                              // the FC map and a spare byte
                         "00001F40 0000",  // the period of keep-alive messages, and two spare bytes
                         "0080 00000000",  // the priority, and a spare word
                     });
}

TEST(ByteOrderCna, ConvertsTheConnectList)
{
    // A list with space for three entries. RM_FCF_CONNECT_LIST itself has no fixed number of entries.
    struct List {
        uint8_t version, entryCount, capacity, spare;
        RM_FCF_CONNECT_ENTRY entries[3];
    };
    const auto swap = [](List* to, const List* from) {
        swap_FcoeFcfConnectList(reinterpret_cast<RM_FCF_CONNECT_LIST*>(to),
                                reinterpret_cast<const RM_FCF_CONNECT_LIST*>(from));
    };
    const RM_FCF_CONNECT_ENTRY entry = {.flags = 0x0E,
                                        .vlan_id = 1002,
                                        .fabric_name = {{0x10, 2, 3, 4, 5, 6, 7, 8}},
                                        .switch_name = {{0x20, 2, 3, 4, 5, 6, 7, 8}}};
    const std::string names = "0000 10020304 05060708 20020304 05060708 00000000";  // between spare bytes

    // A list with two entries. The third entry, which the test does not set, must not be converted.
    auto list = makeUnsetRecord<List>();
    list.version = 1, list.entryCount = 2, list.capacity = 3, list.spare = 0;
    list.entries[0] = list.entries[1] = entry;
    const std::string entryOnWire = "0000000E 03EA" + names;
    expectOnWire(swap, list, {"01 02 03 00", entryOnWire, entryOnWire});

    // In an empty list, the first entry is copied, but not converted. So its numbers stay little-endian.
    list = makeUnsetRecord<List>();
    list.version = 1, list.entryCount = 0, list.capacity = 3, list.spare = 0;
    list.entries[0] = entry;
    expectOnWire(swap, list, {"01 00 03 00", "0E000000 EA03" + names});
}

TEST(ByteOrderCna, ConvertsTheSettingsOfTheEventLog)
{
    // The general settings. The settings of the modules follow below.
    auto log = makeUnsetRecord<RM_EVENTLOG_CONFIG_ALL>();
    log.MaxLogEntries = 1;
    log.LogEntrySize = 2;
    log.modeCount = 3;
    log.moduleCount = 4;
    log.destinations = 5;
    strncpy(log.LoggingType, "type", sizeof log.LoggingType);

    // All modules have the same settings: four equal destinations and a name. The texts fill their fields completely.
    constexpr char MODULE_NAME[] = "a name of thirty-two characters.";
    for (RM_EVENTLOG_MODULE& module : log.modules) {
        strncpy(module.ModuleString, MODULE_NAME, 32);
        for (RM_EVENTLOG_DEST& destination : module.destinations)
            // mask of ports, mask of functions, trace level, mode
            destination = {0x0102, 0x0304, 11, {'D', 'E', 'S', 'T', 'I', 'N', 'A', 'T'}};
    }
    const WireParts destination = {"00000102 00000304 0000000B", textField("DESTINAT", 8)};
    const WireParts module =
        destination + destination + destination + destination + WireParts{textField(MODULE_NAME, 32)};

    // The record with all modules
    WireParts all = {"00000001 00000002 00000003 00000004 00000005", textField("type", 32)};
    for (size_t i = 0; i < std::size(log.modules); ++i)
        all = all + module;
    expectOnWire(swap_BC_EventLogConfigDataAll, log, all);

    expectOnWire(swap_BC_EventLogConfigDataModule, log.modules[0], module);
}

// Returns a configuration with two ports. All fields that are not set here have the value 0x55 in each byte.
static std::unique_ptr<RM_ADAPTER_CONFIG_INFO> makeConfigWithTwoPorts()
{
    auto config = std::make_unique<RM_ADAPTER_CONFIG_INFO>();
    memset(config.get(), 0x55, sizeof *config);
    config->portCount = 2;
    config->MaxFCoEPFCount = 3;
    config->MaxiSCSIPFCount = 4;
    config->capabilities = 5;
    config->Configured.profileId = 6;
    config->Configured.flags = 7;
    RM_PORT_CONFIG& secondPort = config->Configured.PortList.Port[1];
    secondPort.mcType = 8;
    secondPort.functionCount = 9;
    RM_FUNCTION_CONFIG& lastFunction = secondPort.funcConfig.Function[15];
    lastFunction.protocol = -1;
    lastFunction.flags = 0xFF;
    return config;
}

// Returns the expected payload of the request that sends the configuration from makeConfigWithTwoPorts(). Fields that
// are not sent are 0. Sent fields that makeConfigWithTwoPorts() does not set are 0x55 in each byte.
static Bytes makePayloadWithTwoPorts(size_t size)
{
    Bytes payload(size);
    const auto setBytes = [&payload](size_t offset, const char* digits) {
        const Bytes bytes = parseBytes(digits);
        std::copy(bytes.begin(), bytes.end(), payload.begin() + ptrdiff_t(offset));
    };
    // The word that all requests begin with, an unused word, the adapter and the host
    setBytes(0, "C9000000 00000000 100002D0 F0010203 FF000000 0A000001");
    constexpr size_t COUNTS = 32, PROFILE = 5632;
    // The number of ports, the largest numbers of FCoE and of iSCSI functions, and the capabilities
    setBytes(COUNTS, "00000002 00000003 00000004 00000005");
    // The id of the profile, and its flags
    setBytes(PROFILE, "00000006 00000007");

    // Each port has a type, a number of functions, and then space for 16 functions. A function has a protocol and
    // flags.
    constexpr size_t FIRST_PORT = 5644, PORT_SIZE = 332, SECOND_PORT = FIRST_PORT + PORT_SIZE;
    constexpr size_t FUNCTIONS_OFFSET = 8, FUNCTION_SIZE = 20, FUNCTION_COUNT = 16;
    // Only the flag SRIOV_Enabled (0x20) of each function is sent. This bit is 0 in 0x55.
    for (const size_t port : {FIRST_PORT, SECOND_PORT}) {
        setBytes(port, "55555555 55555555");
        for (size_t function = 0; function < FUNCTION_COUNT; ++function)
            setBytes(port + FUNCTIONS_OFFSET + FUNCTION_SIZE * function, "55555555 00");
    }
    setBytes(SECOND_PORT, "00000008 00000009");
    constexpr size_t LAST_FUNCTION = SECOND_PORT + FUNCTIONS_OFFSET + FUNCTION_SIZE * (FUNCTION_COUNT - 1);
    setBytes(LAST_FUNCTION, "FFFFFFFF 20");  // all its flags are set, but only 0x20 is sent
    return payload;
}

TEST(ByteOrderCna, WritesTheRequestThatSetsTheProfileOfAnAdapter)
{
    // Write a request for an adapter with two ports, and compare its payload with the expected bytes.
    constexpr uint16_t SET_ADAPTER_PORT_CONFIG = 0x704;
    constexpr size_t REQUEST_SIZE = 11196;
    const HBA_NAME host = {{0xFF, 0, 0, 0, 10, 0, 0, 1}};
    const HBA_NAME adapter = {{0x10, 0, 2, 0xD0, 0xF0, 1, 2, 3}};
    const auto config = makeConfigWithTwoPorts();
    Bytes request(REQUEST_SIZE);
    prep_CTRequest_SetAdaptrPortConfig(host, adapter, reinterpret_cast<CT_Req*>(request.data()), nullptr, config.get());
    EXPECT_EQ(reinterpret_cast<const CtPreamble*>(request.data())->command, SET_ADAPTER_PORT_CONFIG);

    const Bytes payload(request.begin() + CT_GS4_HEADER_SIZE, request.end());
    const Bytes expected = makePayloadWithTwoPorts(payload.size());
    const auto firstDifference = std::ranges::mismatch(payload, expected).in1 - payload.begin();
    EXPECT_EQ(payload, expected) << "the first difference is at byte " << firstDifference << " of the payload";

    // The configuration claims to have 1000 ports, but has space for only 16. The address sanitizer checks that nothing
    // is written past the end of the request.
    config->portCount = 1000;
    prep_CTRequest_SetAdaptrPortConfig(host, adapter, reinterpret_cast<CT_Req*>(request.data()), nullptr, config.get());
}
