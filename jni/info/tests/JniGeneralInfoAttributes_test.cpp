// run: simhost --net jni-attributes=10.71.0.1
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
    Bytes entry;   // the attribute in the reply of the remote host
    Java value;    // the argument for this attribute
    Java missing;  // the argument if the attribute is missing
};

// Returns a number that is derived from the tag, and that reads the same in both byte orders.
Bytes createPalindrome(uint16_t tag, size_t size)
{
    Bytes bytes(size);
    bytes[0] = bytes[size - 1] = uint8_t(tag >> 8);
    bytes[1] = bytes[size - 2] = uint8_t(tag);
    return bytes;
}

constexpr char NONE[] = "Not Available";

ExpectedArgument text(uint16_t tag, const char* missing = "Unknown")
{
    const std::string value = "t" + std::to_string(tag);  // fills its entry
    return {tag, {value.begin(), value.end()}, value, missing};
}
ExpectedArgument number(uint16_t tag, int missing = 0)
{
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
ExpectedArgument name(uint16_t tag)
{
    return {tag, createPalindrome(tag, 8), createPalindrome(tag, 8), HBA_NAME{}};
}
ExpectedArgument bytes(uint16_t tag)
{
    return {tag, createPalindrome(tag, 32), createPalindrome(tag, 32), Bytes(32)};
}
ExpectedArgument given(const Java& value)
{
    return {0, {}, value, value};
}

class Attributes : public LoadedJavaTest {
protected:
    struct AttributeNative {
        const char *native, *opcode, *type, *setter;
    };
    static constexpr AttributeNative HOST = {"JniGetServerAttributes", "101", "HostInfo", "SetHostInfo"},
                                     ADAPTER = {"JniGetAdapterAttributes", "102", "HbaAttributes", "SetHbaAttributes"},
                                     PORT = {"JniGetAdapterPortAttributes", "103", "HbaPortAttributes",
                                             "SetHbaPortAttributes"},
                                     STATISTICS = {"JniGetPortStatistics", "109", "HbaPortStatistics",
                                                   "SetHbaPortStatistics"};
    static constexpr HBA_NAME REMOTE_PORT = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x77, 0, 1}};

    Attributes() { agent().sendOrder("normal"); }
    static const sim::TestAgent& agent()
    {
        static const sim::TestAgent one("jni-attributes=10.71.0.2");
        return one;
    }

    static Java read(const AttributeNative& view, HBA_NAME host, HBA_NAME port, int status = RM_STATUS_OK)
    {
        const Java holder = createObject(view.type);
        JavaList arguments = {host, port, holder};
        if (&view != &HOST)
            arguments.push_back(false);
        EXPECT_EQ(callNative(view.native, arguments), status) << view.native;
        return holder.lastArguments(view.setter);
    }

    // Calls a native for the remote host, which replies with these attributes. Returns the arguments of the Java
    // setter.
    static Java readWithReply(const AttributeNative& view, const std::map<uint16_t, Bytes>& entries)
    {
        Bytes reply(112);
        reply[8] = 0x80, reply[9] = 0x02, reply[111] = uint8_t(entries.size());
        for (const auto& [tag, value] : entries) {
            for (const size_t byte : {size_t(tag >> 8), size_t(tag), size_t(0), value.size()})
                reply.push_back(uint8_t(byte));
            reply.insert(reply.end(), value.begin(), value.end());
        }
        agent().sendOrder(std::string("answer ") + view.opcode + " " + hexText(reply.data(), reply.size()));
        return read(view, agent().host(), REMOTE_PORT);
    }

    // Calls a native three times: the remote host replies with all attributes, with none, and with attributes that have
    // only one byte. A short attribute counts as missing, unless it is a text.
    static void expectArguments(const AttributeNative& view, const std::vector<ExpectedArgument>& rows)
    {
        SCOPED_TRACE(view.native);
        std::map<uint16_t, Bytes> fullReply, shortReply;
        JavaList values, missing, shortValues;
        for (const ExpectedArgument& row : rows) {
            const bool isText = row.tag && row.entry[0] == 't';
            if (row.tag)
                fullReply[row.tag] = row.entry, shortReply[row.tag] = {row.entry[0]};
            values.push_back(row.value);
            missing.push_back(row.missing);
            shortValues.push_back(isText ? "t" : row.missing);
        }
        EXPECT_EQ(readWithReply(view, fullReply), values);
        EXPECT_EQ(readWithReply(view, {}), missing);
        EXPECT_EQ(readWithReply(view, shortReply), shortValues);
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
    expectArguments(HOST, {text(257), text(258), text(259), text(260), text(264), number(266, -1)});
    expectArguments(
        ADAPTER, {name(518),       text(513),       text(514),       text(515),       text(516),       text(537),
                  text(517),       text(519),       text(520),       text(533),       text(521),       text(522),
                  text(528),       text(591),       text(529, NONE), text(530, NONE), text(548, NONE), number(523),
                  text(525),       number(532),     text(534),       number(526),     number(544),     text(545, NONE),
                  text(546, NONE), given(false),    given(false),    given(false),    given(false),    given(false),
                  given(false),    given(false),    given(false),    given(0),        given(0),        number(549, 3),
                  number(556),     text(563, NONE), text(564, NONE), text(565, NONE), text(566, NONE), number(562, 2),
                  number(561),     number(557),     text(587, NONE), text(588, NONE), text(589, NONE), text(590, NONE),
                  text(574, NONE), text(575, NONE), text(576, NONE), text(577, NONE), text(578, NONE), text(579, NONE),
                  text(580, NONE), text(581, NONE), text(572, NONE), text(573, NONE), number(584, -1), number(555, -1),
                  text(582, NONE), text(583, NONE), given(-1),       number(560, -1), text(592),       text(593),
                  number(597),     number(598, -1), number(599, -1)});
    expectArguments(
        PORT, {name(769),   name(770),   number(772), number(773), number(774),     number(802),    given("F"),
               bytes(776),  bytes(777),  text(771),   text(781),   number(778),     number(779),    text(842, NONE),
               number(780), name(783),   number(782), number(800), number(784),     number(785),    number(786),
               number(801), number(805), text(803),   text(804),   text(817),       text(815),      text(856),
               text(816),   text(812),   text(813),   text(814),   text(844),       text(843),      text(857, NONE),
               flag(818),   text(819),   number(820), text(822),   text(821),       number(823),    flag(824),
               flag(840),   flag(841),   number(825), number(826), number(827),     number(828),    number(829),
               number(830), number(831), number(832), number(833), number(834),     number(835),    number(836),
               number(839), number(855), number(837), number(838), text(846),       text(845),      number(852),
               text(847),   text(848),   text(849),   number(850), number(851, -1), number(853, 2), number(865, 2),
               flag(854),   number(866)});

    std::vector<ExpectedArgument> counters;
    for (const int tag :
         {1025, 1030, 1032, 1031, 1033, 1036, 1037, 1038, 1039, 1040, 1041, 1042, 1043, 1044, 1045, 1034, 1035,
          1028, 1029, 1026, 1027, 1048, 1047, 1049, 1056, 1046, 1057, 1058, 1059, 1060, 1061, 1062, 1063, 1064})
        counters.push_back(counter(uint16_t(tag)));
    counters.insert(counters.begin() + 29, 15, given(0));
    expectArguments(STATISTICS, counters);
}

TEST_F(Attributes, ReportsTemperatureAndItsState)
{
    // From the lowest byte on, the word contains the temperature, and the limits for the states critical (3) and
    // warning (2).
    const struct {
        uint32_t word;
        int temperature, state;
    } CASES[] = {{0, 0, 0},         {0x505A32, 50, 1}, {0x505A50, 80, 2},
                 {0x505A5A, 90, 3}, {0x504B4E, 78, 1}, {0xFFFFFF, 0xFFFFFF, 3}};
    for (const auto& [word, temperature, state] : CASES) {
        const Java arguments = readWithReply(ADAPTER, {{551, toBigEndian(word, 4)}});
        EXPECT_EQ((Java(JavaList{arguments[33], arguments[34]})), (JavaList{temperature, state})) << word;
    }
}

TEST_F(Attributes, PassesEachCapabilityBitToItsArgument)
{
    const struct {
        uint16_t tag;
        int bit, argument;
    } CASES[] = {{550, 0, 25}, {550, 1, 26}, {550, 2, 27},  {550, 7, 28}, {550, 3, 29},
                 {552, 0, 30}, {552, 1, 31}, {550, 10, 32}, {550, 4, -1}};
    for (const auto& [tag, bit, argument] : CASES) {
        const Java arguments = readWithReply(ADAPTER, {{tag, toBigEndian(1u << bit, tag == 550 ? 8 : 4)}});
        for (int i = 25; i <= 32; ++i)
            EXPECT_EQ(arguments[i], i == argument) << tag << " bit " << bit;
    }
}

TEST_F(Attributes, ConvertsAdapterNumberClassesOfServiceAndFunctionType)
{
    constexpr uint16_t ADAPTER_ID = AdapterIdString, CLASSES = PortSupportedClassofService, FUNCTION_TYPE = CNAType;
    constexpr int ADAPTER_ID_ARGUMENT = 62, CLASSES_ARGUMENT = 6, FUNCTION_TYPE_ARGUMENT = 17;
    for (const auto& [id, number] :
         std::map<std::string, int>{{"12", 12}, {"1a", 26}, {"0x1F", 31}, {"abc", 2748}, {"", -1}})
        EXPECT_EQ(
            readWithReply(ADAPTER, {{ADAPTER_ID, Bytes(id.c_str(), id.c_str() + id.size() + 1)}})[ADAPTER_ID_ARGUMENT],
            number)
            << id;
    for (const auto& [mask, classes] : std::map<uint32_t, const char*>{{0xC, "23"}, {0, ""}, {0x1F, "F123"}})
        EXPECT_EQ(readWithReply(PORT, {{CLASSES, toBigEndian(mask, 4)}})[CLASSES_ARGUMENT], classes);

    // The type of the function can have 16 bits, but not 64.
    EXPECT_EQ(readWithReply(PORT, {{FUNCTION_TYPE, {0x81, 0x81}}})[FUNCTION_TYPE_ARGUMENT], 0x8181);
    EXPECT_EQ(readWithReply(PORT, {{FUNCTION_TYPE, createPalindrome(FUNCTION_TYPE, 8)}})[FUNCTION_TYPE_ARGUMENT], 0);
}

TEST_F(Attributes, PassesLowHalfOfWidePortCounters)
{
    for (const auto& [tag, argument] : std::map<uint16_t, int>{{837, 58}, {838, 59}})
        EXPECT_EQ(readWithReply(PORT, {{tag, toBigEndian(0x500000007, 8)}})[argument], 7) << tag;
}

TEST_F(Attributes, ReadsLocalPortsOfEachAdapterFamily)
{
    for (const int device : {0xF100, 0xFE00, 0xFE05, 0xE200, 0xE300, 0xF400, 0xF500, 0x0714}) {
        const HBA_NAME local = wwpnOf(port(uint16_t(device)));
        uint32_t block[1024], size = sizeof block;
        ASSERT_EQ(RM_GetHBAAttributes(LOCAL_HOST, local, reinterpret_cast<RM_AttributeBlock*>(block), &size),
                  RM_STATUS_OK)
            << device;
        const auto model = AttributeValues(block, size).findText(Model).value_or("Unknown");
        EXPECT_EQ(read(ADAPTER, LOCAL_HOST, local)[4], std::string(model)) << device;
        EXPECT_EQ(read(PORT, LOCAL_HOST, local)[1], local) << device;
        EXPECT_EQ(read(STATISTICS, LOCAL_HOST, local).size(), 49) << device;
    }

    // After a failure, Java receives nothing.
    constexpr int REFUSED = 0x40;
    agent().sendOrder("refuse 102 ff 40 40");
    EXPECT_EQ(read(ADAPTER, agent().host(), REMOTE_PORT, REFUSED), nullptr);
}
