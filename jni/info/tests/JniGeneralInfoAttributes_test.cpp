// CMake runs this file on a simulated host: --net jni-attributes=10.71.0.1
// An attribute consists of a tag, which is a number, and a value. These natives read all attributes of a host, an
// adapter or a port, and pass their values to a Java setter with many arguments.
#include <gmock/gmock.h>

#include <map>

#include "RmAttributes.h"
#include "common/AttributeList.h"
#include "common/HexText.h"
#include "simulation/testing/JavaTest.h"
#include "simulation/testing/TestAgent.h"

namespace {

using sim::Java;
using sim::JavaList;
using Bytes = std::vector<uint8_t>;

// An argument of a Java setter, and the attribute from which it comes
struct ExpectedArgument {
    uint16_t tag;  // the tag of the attribute, or 0 if the argument does not come from a single attribute
    Bytes entry;   // the value of the attribute in the reply of the remote host
    Java value;    // the argument if the attribute has this value
    Java missing;  // the argument if the attribute is missing
};

// ---- These functions create an ExpectedArgument of each type. The value of the attribute is derived from its tag. So
// a test fails if a native confuses two attributes.

// Returns the tag as a number that reads the same in both byte orders. For example, four bytes for the tag 0x1234 are
// 12 34 34 12.
Bytes createPalindrome(uint16_t tag, size_t size)
{
    Bytes bytes(size);
    bytes[0] = bytes[size - 1] = uint8_t(tag >> 8);
    bytes[1] = bytes[size - 2] = uint8_t(tag);
    return bytes;
}

constexpr char NONE[] = "Not Available";  // Java receives this text, or "Unknown", if a text is missing

ExpectedArgument text(uint16_t tag, const char* missing = "Unknown")
{
    const std::string value = "t" + std::to_string(tag);  // fills its entry, without a terminating NUL
    return {tag, {value.begin(), value.end()}, value, missing};
}
ExpectedArgument number(uint16_t tag, int missing = 0)
{
    // The number that Java receives has the same bytes as the attribute.
    return {tag, createPalindrome(tag, 4), (tag & 0xFF) * 0x00010100 + (tag >> 8) * 0x01000001, missing};
}
ExpectedArgument counter(uint16_t tag)
{
    return {tag, createPalindrome(tag, 8), int64_t(tag) << 48 | (tag & 0xFF) << 8 | tag >> 8, 0};
}
ExpectedArgument flag(uint16_t tag)
{
    return {tag, createPalindrome(tag, 4), true, false};
}
ExpectedArgument wwn(uint16_t tag)
{
    return {tag, createPalindrome(tag, 8), createPalindrome(tag, 8), HBA_NAME{}};
}
ExpectedArgument bytes(uint16_t tag)
{
    return {tag, createPalindrome(tag, 32), createPalindrome(tag, 32), Bytes(32)};
}
// An argument that always has this value in these tests
ExpectedArgument given(const Java& value)
{
    return {0, {}, value, value};
}

class Attributes : public LoadedJavaTest {
protected:
    struct AttributeNative {
        const char *native, *opcode, *type, *setter;  // `type` is the Java class of the setter
    };
    static constexpr AttributeNative HOST = {"JniGetServerAttributes", opcodes::HOST_ATTRIBUTES, "HostInfo",
                                             "SetHostInfo"},
                                     ADAPTER = {"JniGetAdapterAttributes", opcodes::ADAPTER_ATTRIBUTES, "HbaAttributes",
                                                "SetHbaAttributes"},
                                     PORT = {"JniGetAdapterPortAttributes", opcodes::PORT_ATTRIBUTES,
                                             "HbaPortAttributes", "SetHbaPortAttributes"},
                                     STATISTICS = {"JniGetPortStatistics", opcodes::PORT_STATISTICS,
                                                   "HbaPortStatistics", "SetHbaPortStatistics"};
    static constexpr HBA_NAME REMOTE_PORT = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x77, 0, 1}};

    Attributes() { agent().replyNormally(); }
    static const sim::TestAgent& agent()
    {
        static const sim::TestAgent agent("jni-attributes=10.71.0.2");
        return agent;
    }

    // Calls a native, which must return this status. Returns the Java object whose setter the native has called.
    static Java read(const AttributeNative& native, HBA_NAME host, HBA_NAME port, int status = RM_STATUS_OK)
    {
        constexpr bool THREAD_FLAG = false;  // all natives except one have this argument
        const Java holder = createObject(native.type);
        JavaList arguments = {host, port, holder};
        if (&native != &HOST)
            arguments.push_back(THREAD_FLAG);
        EXPECT_EQ(callNative(native.native, arguments), status) << native.native;
        return holder;
    }

    // Calls a native for the remote host, which replies with these attributes.
    static Java readWithReply(const AttributeNative& native, const std::map<uint16_t, Bytes>& attributes)
    {
        constexpr size_t HEADER_SIZE = 112, COMMAND = 8, COUNT = 111;  // offsets in the header
        Bytes reply(HEADER_SIZE);
        reply[COMMAND] = 0x80;  // 0x8002 means "accepted"
        reply[COMMAND + 1] = 0x02;
        reply[COUNT] = uint8_t(attributes.size());
        for (const auto& [tag, value] : attributes) {
            // Each attribute begins with two bytes for its tag, and two for its length.
            for (const size_t byte : {size_t(tag >> 8), size_t(tag), size_t(0), value.size()})
                reply.push_back(uint8_t(byte));
            reply.insert(reply.end(), value.begin(), value.end());
        }
        agent().sendOrder(std::string("reply ") + native.opcode + " " + hexText(reply.data(), reply.size()));
        return read(native, agent().host(), REMOTE_PORT);
    }

    // Calls a native three times: the remote host replies with all attributes, with none, and with attributes that have
    // only one byte. A short attribute counts as missing, unless it is a text. Expects that Java receives the right
    // arguments each time. `rows` contains the arguments of the setter, in their order.
    static void expectArguments(const AttributeNative& native, const std::vector<ExpectedArgument>& rows)
    {
        std::map<uint16_t, Bytes> fullReply, shortReply;
        JavaList values, missing, shortValues;
        for (const ExpectedArgument& row : rows) {
            const bool isText = row.tag && row.entry[0] == 't';
            if (row.tag) {
                fullReply[row.tag] = row.entry;
                shortReply[row.tag] = {row.entry[0]};
            }
            values.push_back(row.value);
            missing.push_back(row.missing);
            shortValues.push_back(isText ? "t" : row.missing);
        }
        const auto expectReceived = [&](const char* title, const std::map<uint16_t, Bytes>& reply,
                                        const JavaList& expected) {
            SCOPED_TRACE(std::string(native.native) + " with " + title);
            const Java received = readWithReply(native, reply).lastArguments(native.setter);
            ASSERT_EQ(received.size(), int(expected.size()));
            for (size_t i = 0; i < expected.size(); ++i)
                EXPECT_EQ(received[int(i)], expected[i]) << "argument " << i << ", attribute " << rows[i].tag;
        };
        expectReceived("all attributes", fullReply, values);
        expectReceived("no attributes", {}, missing);
        expectReceived("short attributes", shortReply, shortValues);
    }

    static Bytes toBigEndian(uint64_t value, size_t size)
    {
        Bytes bytes(size);
        for (size_t i = size; i-- > 0; value >>= 8)
            bytes[i] = uint8_t(value);
        return bytes;
    }
};

}  // namespace

TEST_F(Attributes, PassesEachAttributeToItsArgument)
{
    // expectArguments() lets the remote host send a different value for each attribute, and compares these values with
    // the arguments of a Java setter. The numbers are the tags of the attributes. They stand in the order of the
    // setter's arguments. Some tags are followed by the value that Java receives if the attribute is missing. given()
    // stands for an argument that has this fixed value here.
    expectArguments(HOST, {text(257), text(258), text(259), text(260), text(264), number(266, -1)});

    // clang-format off
    expectArguments(ADAPTER, {
        // names, serial number and model
        wwn(518), text(513), text(514), text(515), text(516), text(537), text(517), text(519),
        // versions of the hardware, the driver and the firmware
        text(520), text(533), text(521), text(522), text(528), text(591), text(529, NONE), text(530, NONE),
        text(548, NONE),
        // numbers of the vendor and the device, driver, booting, diagnostics
        number(523), text(525), number(532), text(534), number(526), number(544), text(545, NONE), text(546, NONE),
        // eight bits of two attributes, see PassesEachCapabilityBitToItsArgument
        given(false), given(false), given(false), given(false), given(false), given(false), given(false), given(false),
        // temperature and its state, see ReportsTemperatureAndItsState
        given(0), given(0),
        // interface, type of the function, further firmware, subsystem
        number(549, 3), number(556), text(563, NONE), text(564, NONE), text(565, NONE), text(566, NONE), number(562, 2),
        number(561), number(557),
        // versions of the programs for booting
        text(587, NONE), text(588, NONE), text(589, NONE), text(590, NONE), text(574, NONE), text(575, NONE),
        text(576, NONE), text(577, NONE), text(578, NONE), text(579, NONE), text(580, NONE), text(581, NONE),
        text(572, NONE), text(573, NONE),
        // PCI bus
        number(584, -1), number(555, -1), text(582, NONE), text(583, NONE),
        // number of the adapter, see ConvertsAdapterNumberClassesOfServiceAndFunctionType
        given(-1),
        // PCI function, attributes of converged adapters, secure firmware, required reset
        number(560, -1), text(592), text(593), number(597), number(598, -1), number(599, -1)});

    expectArguments(PORT, {
        // names, type and states
        wwn(769), wwn(770), number(772), number(773), number(774), number(802),
        // classes of service, see ConvertsAdapterNumberClassesOfServiceAndFunctionType
        given("F"),
        // protocols, names, speeds, fabric
        bytes(776), bytes(777), text(771), text(781), number(778), number(779), text(842, NONE), number(780), wwn(783),
        number(782),
        // all other attributes belong to converged adapters
        number(800), number(784), number(785), number(786), number(801), number(805), text(803), text(804), text(817),
        text(815), text(856), text(816), text(812), text(813), text(814), text(844), text(843), text(857, NONE),
        flag(818), text(819), number(820), text(822), text(821), number(823), flag(824), flag(840), flag(841),
        number(825), number(826), number(827), number(828), number(829), number(830), number(831), number(832),
        number(833), number(834), number(835), number(836), number(839), number(855), number(837), number(838),
        text(846), text(845), number(852), text(847), text(848), text(849), number(850), number(851, -1),
        number(853, 2), number(865, 2), flag(854), number(866)});
    // clang-format on

    // Statistics consist of 34 counters. After the first 29, Java expects 15 counters for target mode, which this port
    // does not have.
    constexpr int FIRST_TARGET_COUNTER = 29, TARGET_COUNTERS = 15;
    std::vector<ExpectedArgument> counters;
    for (const int tag :
         {1025, 1030, 1032, 1031, 1033, 1036, 1037, 1038, 1039, 1040, 1041, 1042, 1043, 1044, 1045, 1034, 1035,
          1028, 1029, 1026, 1027, 1048, 1047, 1049, 1056, 1046, 1057, 1058, 1059, 1060, 1061, 1062, 1063, 1064})
        counters.push_back(counter(uint16_t(tag)));
    counters.insert(counters.begin() + FIRST_TARGET_COUNTER, TARGET_COUNTERS, given(0));
    expectArguments(STATISTICS, counters);
}

TEST_F(Attributes, ReportsTemperatureAndItsState)
{
    constexpr uint16_t TEMPERATURE = 551;
    enum State { NO_SENSOR = 0, NORMAL = 1, WARNING = 2, CRITICAL = 3 };

    // The attribute contains the temperature in its lowest byte. The next two bytes are the limits from which the
    // temperature is critical, and from which there is a warning.
    const auto createAttribute = [](uint32_t temperature, uint32_t criticalLimit, uint32_t warningLimit) {
        return warningLimit << 16 | criticalLimit << 8 | temperature;
    };
    constexpr uint32_t OVERHEATED = 0xFFFFFF;  // the adapter has stopped because it was too hot
    const struct {
        const char* title;
        uint32_t attribute;
        int expectedTemperature;
        State expectedState;
    } rows[] = {
        {"no sensor", 0, 0, NO_SENSOR},
        {"below both limits", createAttribute(50, 90, 80), 50, NORMAL},
        {"at the lower limit", createAttribute(80, 90, 80), 80, WARNING},
        {"at the upper limit", createAttribute(90, 90, 80), 90, CRITICAL},
        {"between exchanged limits", createAttribute(78, 75, 80), 78, NORMAL},
        {"overheated", OVERHEATED, OVERHEATED, CRITICAL},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        const Java adapter = readWithReply(ADAPTER, {{TEMPERATURE, toBigEndian(row.attribute, 4)}});
        EXPECT_EQ(adapter["temperature"], row.expectedTemperature);
        EXPECT_EQ(adapter["temperatureState"], row.expectedState);
    }
}

TEST_F(Attributes, PassesEachCapabilityBitToItsArgument)
{
    // Two attributes consist of bits. Java receives some of these bits, each as an argument of its own.
    constexpr uint16_t FEATURES = 550, LEVEL = 552;
    constexpr size_t FEATURES_SIZE = 8, LEVEL_SIZE = 4;
    const struct {
        uint16_t tag;
        size_t size;
        int bit;
        std::string expectedArgument;  // the only argument that is true
    } rows[] = {
        {FEATURES, FEATURES_SIZE, 0, "driverFeatureListBit0"},
        {FEATURES, FEATURES_SIZE, 1, "driverFeatureListBit1"},
        {FEATURES, FEATURES_SIZE, 2, "driverFeatureListBit2"},
        {FEATURES, FEATURES_SIZE, 7, "driverFeatureListBit7"},
        {FEATURES, FEATURES_SIZE, 3, "driverFeatureListBit3"},
        {LEVEL, LEVEL_SIZE, 0, "attributeLevelBit0"},
        {LEVEL, LEVEL_SIZE, 1, "attributeLevelBit1"},
        {FEATURES, FEATURES_SIZE, 10, "driverFeatureListBit10"},
        {FEATURES, FEATURES_SIZE, 4, "none"},  // Java does not receive this bit
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "attribute " << row.tag << ", bit " << row.bit);
        const Java adapter = readWithReply(ADAPTER, {{row.tag, toBigEndian(1u << row.bit, row.size)}});
        for (const std::string argument :
             {"driverFeatureListBit0", "driverFeatureListBit1", "driverFeatureListBit2", "driverFeatureListBit7",
              "driverFeatureListBit3", "attributeLevelBit0", "attributeLevelBit1", "driverFeatureListBit10"})
            EXPECT_EQ(adapter[argument.c_str()], argument == row.expectedArgument) << argument;
    }
}

TEST_F(Attributes, ConvertsAdapterNumberClassesOfServiceAndFunctionType)
{
    // The number of the adapter is a text. Texts that are no decimal number are read as hexadecimal numbers.
    const std::pair<std::string, int> adapterNumbers[] = {
        {"12", 12}, {"1a", 26}, {"0x1F", 31}, {"abc", 2748}, {"", -1}};
    for (const auto& [id, expectedNumber] : adapterNumbers) {
        const char* const text = id.c_str();
        const Bytes textWithNul(text, text + id.size() + 1);
        EXPECT_EQ(readWithReply(ADAPTER, {{AdapterIdString, textWithNul}})["adapterIdString"], expectedNumber)
            << '"' << id << '"';
    }

    // Each bit stands for a class of service: F, 1, 2 and 3. Other bits are ignored.
    const std::pair<uint32_t, const char*> classes[] = {{0b01100, "23"}, {0, ""}, {0b11111, "F123"}};
    for (const auto& [bits, expectedText] : classes) {
        const Java port = readWithReply(PORT, {{PortSupportedClassofService, toBigEndian(bits, 4)}});
        EXPECT_EQ(port["portSupportedClassofService"], expectedText) << "bits " << bits;
    }

    // The type of the function can have 16 bits, but not 64.
    EXPECT_EQ(readWithReply(PORT, {{CNAType, {0x81, 0x81}}})["cnaType"], 0x8181);
    EXPECT_EQ(readWithReply(PORT, {{CNAType, createPalindrome(CNAType, 8)}})["cnaType"], 0);
}

TEST_F(Attributes, PassesLowHalfOfWidePortCounters)
{
    // Two of the attributes are counters with 64 bits. Java receives only the lower 32 bits.
    constexpr uint64_t WIDE_VALUE = 0x5'00000007;
    const Java first = readWithReply(PORT, {{837, toBigEndian(WIDE_VALUE, 8)}});
    EXPECT_EQ(first["cnaPortStat837"], 7);
    const Java second = readWithReply(PORT, {{838, toBigEndian(WIDE_VALUE, 8)}});
    EXPECT_EQ(second["cnaPortStat838"], 7);
}

TEST_F(Attributes, ReadsLocalPortsOfEachAdapterFamily)
{
    for (const uint16_t family : {PELLIX, CASKEL, TAMREL, DIREZOV_G5, DIREZOV_G6, ZEVUDE, ZEVUDE_PLUS, BRONDEL_FCOE}) {
        SCOPED_TRACE(testing::Message() << "PCI device 0x" << std::hex << family);
        const HBA_NAME local = wwpnOf(port(family));

        // Java receives the same model as a caller of the management API.
        uint32_t block[1024], size = sizeof block;
        ASSERT_EQ(RM_GetHBAAttributes(LOCAL_HOST, local, reinterpret_cast<RM_AttributeBlock*>(block), &size),
                  RM_STATUS_OK);
        const auto model = AttributeValues(block, size).findText(Model).value_or("Unknown");
        EXPECT_EQ(read(ADAPTER, LOCAL_HOST, local)["model"], std::string(model));
        EXPECT_EQ(read(PORT, LOCAL_HOST, local)["portWWN"], local);
        constexpr int COUNTERS = 34 + 15;  // 15 of the counters are only for target mode
        EXPECT_EQ(read(STATISTICS, LOCAL_HOST, local).lastArguments(STATISTICS.setter).size(), COUNTERS);
    }

    // The remote host refuses the request with the status 40 (hexadecimal). Java receives nothing.
    agent().sendOrder(std::string("refuse ") + opcodes::ADAPTER_ATTRIBUTES + " ff 40 40");
    const Java untouched = read(ADAPTER, agent().host(), REMOTE_PORT, RM_STATUS_ERROR_HBA_BUSY);
    EXPECT_EQ(untouched.lastArguments(ADAPTER.setter), nullptr);
}
