// CTest runs this file on a simulated host: --net jni-attributes=10.71.0.1
// The network "jni-attributes" connects this host with the remote host of the tests (see docs/testing.md).
//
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

// Returns a value for the attribute with this tag. The value contains the tag, so a test fails if a native confuses two
// attributes. The bytes are symmetrical: for the tag 0x1234, four bytes are 12 34 34 12. So a number has the same bytes
// in the reply of the remote host and in the memory of this host, although the byte orders differ.
Bytes createValue(uint16_t tag, size_t size)
{
    Bytes bytes(size);
    bytes[0] = bytes[size - 1] = uint8_t(tag >> 8);
    bytes[1] = bytes[size - 2] = uint8_t(tag);
    return bytes;
}
template <typename Number>
Number convertToNumber(const Bytes& bytes)
{
    Number number;
    memcpy(&number, bytes.data(), sizeof number);
    return number;
}

// What Java receives if an attribute is missing. If a row contains none of these constants, Java receives "Unknown", 0
// or false.
constexpr char NOT_AVAILABLE[] = "Not Available";
constexpr int NOT_REPORTED = -1, UNKNOWN_STATE = 2, SLI_3 = 3;

// ---- Each of these functions returns the argument that Java must receive from the attribute with this tag. `missing`
// is the argument if the attribute is missing.

ExpectedArgument expectedText(uint16_t tag, const char* missing = "Unknown")
{
    const std::string value = "t" + std::to_string(tag);  // fills its entry, without a terminating NUL
    return {.tag = tag, .entry = {value.begin(), value.end()}, .value = value, .missing = missing};
}
ExpectedArgument expectedNumber(uint16_t tag, int missing = 0)
{
    const Bytes entry = createValue(tag, sizeof(int32_t));
    return {.tag = tag, .entry = entry, .value = convertToNumber<int32_t>(entry), .missing = missing};
}
ExpectedArgument expectedCounter(uint16_t tag)
{
    const Bytes entry = createValue(tag, sizeof(int64_t));
    return {.tag = tag, .entry = entry, .value = convertToNumber<int64_t>(entry), .missing = 0};
}
ExpectedArgument expectedFlag(uint16_t tag)
{
    // The value is not 0, which means that the flag is set.
    return {.tag = tag, .entry = createValue(tag, sizeof(uint32_t)), .value = true, .missing = false};
}
ExpectedArgument expectedWwn(uint16_t tag)
{
    const Bytes entry = createValue(tag, sizeof(HBA_NAME));
    return {.tag = tag, .entry = entry, .value = entry, .missing = HBA_NAME{}};
}
ExpectedArgument expectedBytes(uint16_t tag)
{
    constexpr size_t SIZE = 32;
    const Bytes entry = createValue(tag, SIZE);
    return {.tag = tag, .entry = entry, .value = entry, .missing = Bytes(SIZE)};
}
// Returns an argument that does not come from a single attribute. It always has this value in these tests.
ExpectedArgument fixedArgument(const Java& value)
{
    return {.tag = 0, .entry = {}, .value = value, .missing = value};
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
        constexpr bool IS_NEW_THREAD = false;  // the last argument of all natives except one
        const Java holder = createObject(native.type);
        JavaList arguments = {host, port, holder};
        if (&native != &HOST)
            arguments.push_back(IS_NEW_THREAD);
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
    // the arguments of a Java setter. The rows stand in the order of these arguments. Some attributes are followed by
    // what Java receives if the attribute is missing. fixedArgument() stands for an argument that does not come from a
    // single attribute.
    // clang-format off
    expectArguments(HOST, {
        expectedText(ServerHostName), expectedText(ServerRepositoryDir), expectedText(ServerRepositoryDirCopy),
        expectedText(RemoteManagerVersion), expectedText(OperatingSystem),
        expectedNumber(ServerLocalPortCount, NOT_REPORTED)});

    expectArguments(ADAPTER, {
        // names, serial number and model
        expectedWwn(NodeWWN), expectedText(HostName), expectedText(Manufacturer), expectedText(SerialNumber),
        expectedText(Model), expectedText(VpdModelName), expectedText(ModelDescription), expectedText(NodeSymbolicName),
        // versions of the hardware, the driver and the firmware
        expectedText(HardwareVersion), expectedText(DriverVersion), expectedText(BootCodeVersion),
        expectedText(FirmwareVersion), expectedText(OperationalName), expectedText(FirmwareVersionOnFlash),
        expectedText(Sli1FwName, NOT_AVAILABLE), expectedText(Sli2FwName, NOT_AVAILABLE),
        expectedText(Sli3FwName, NOT_AVAILABLE),
        // numbers of the vendor and the device, driver, booting, diagnostics
        expectedNumber(VendorId), expectedText(DriverName), expectedNumber(BootBiosState),
        expectedText(BootBiosVersion), expectedNumber(DeviceId), expectedNumber(DiagVersion),
        expectedText(OpFwRevision, NOT_AVAILABLE), expectedText(KernelVersion, NOT_AVAILABLE),
        // eight bits of two attributes, see PassesEachCapabilityBitToItsArgument
        fixedArgument(false), fixedArgument(false), fixedArgument(false), fixedArgument(false), fixedArgument(false),
        fixedArgument(false), fixedArgument(false), fixedArgument(false),
        // temperature and its state, see ReportsTemperatureAndItsState
        fixedArgument(0), fixedArgument(0),
        // interface, type of the function, further firmware, subsystem
        expectedNumber(SliMode, SLI_3), expectedNumber(FunctionType), expectedText(SpFwVersion, NOT_AVAILABLE),
        expectedText(SpFwName, NOT_AVAILABLE), expectedText(UlpFwVersion, NOT_AVAILABLE),
        expectedText(UlpFwName, NOT_AVAILABLE), expectedNumber(FirmwareStatus, UNKNOWN_STATE),
        expectedNumber(SubsystemVendorId), expectedNumber(SubsystemDeviceId),
        // versions of the programs for booting
        expectedText(FCUniversalBIOSVersion, NOT_AVAILABLE), expectedText(FCx86BIOSVersion, NOT_AVAILABLE),
        expectedText(FCEFIBIOSVersion, NOT_AVAILABLE), expectedText(FCFCODEVersion, NOT_AVAILABLE),
        expectedText(FCoEUniversalVersion, NOT_AVAILABLE), expectedText(FCoEx86BIOSVersion, NOT_AVAILABLE),
        expectedText(FCoEEFIVersion, NOT_AVAILABLE), expectedText(FCoEFCODEVersion, NOT_AVAILABLE),
        expectedText(UEFIBIOSVersion, NOT_AVAILABLE), expectedText(UEFINICVersion, NOT_AVAILABLE),
        expectedText(UEFIFCODEVersion, NOT_AVAILABLE), expectedText(UEFIiSCSIVersion, NOT_AVAILABLE),
        expectedText(IPLFilename, NOT_AVAILABLE), expectedText(NCSIVersion, NOT_AVAILABLE),
        // PCI bus
        expectedNumber(VNTagState, NOT_REPORTED), expectedNumber(PciBusNumber, NOT_REPORTED),
        expectedText(PCIExpressLinkSpeed, NOT_AVAILABLE), expectedText(PCIExpressBusWidth, NOT_AVAILABLE),
        // number of the adapter, see ConvertsAdapterNumberClassesOfServiceAndFunctionType
        fixedArgument(-1),
        // PCI function, attributes of converged adapters, secure firmware, required reset
        expectedNumber(PciFunctionNumber, NOT_REPORTED), expectedText(NicHbaAttr592), expectedText(NicHbaAttr593),
        expectedNumber(OemIndicator), expectedNumber(SecureFwState, NOT_REPORTED),
        expectedNumber(ResetNeededState, NOT_REPORTED)});

    expectArguments(PORT, {
        // names, type and states
        expectedWwn(PortNodeWWN), expectedWwn(PortWWN), expectedNumber(PortFcId), expectedNumber(PortType),
        expectedNumber(PortState), expectedNumber(PhysicalPortState),
        // classes of service, see ConvertsAdapterNumberClassesOfServiceAndFunctionType
        fixedArgument("F"),
        // protocols, names, speeds, fabric
        expectedBytes(PortSupportedFc4Types), expectedBytes(PortActiveFc4Types), expectedText(PortSymbolicName),
        expectedText(OSDeviceName), expectedNumber(PortSupportedSpeed), expectedNumber(PortSpeed),
        expectedText(CnaPortText842, NOT_AVAILABLE), expectedNumber(PortMaxFrameSize), expectedWwn(PortFabricName),
        expectedNumber(NumberofDiscoveredPorts),
        // all other attributes belong to converged adapters
        expectedNumber(CNAType), expectedNumber(CnaPortAttr784), expectedNumber(CnaPortAttr785),
        expectedNumber(CnaPortAttr786), expectedNumber(CnaPortAttr801), expectedNumber(NicPortAttr805),
        expectedText(NicPortText803), expectedText(CnaPortText804), expectedText(MacAddressText),
        expectedText(PortSpeedText), expectedText(MinBandwidthText), expectedText(MaxBandwidthText),
        expectedText(NicPortText812), expectedText(NicPortText813), expectedText(NicPortText814),
        expectedText(NicPortText844), expectedText(NicPortText843), expectedText(NicPortText857, NOT_AVAILABLE),
        expectedFlag(CnaPortAttr818), expectedText(CnaPortText819), expectedNumber(CnaPortAttr820),
        expectedText(CnaPortText822), expectedText(CnaPortText821), expectedNumber(PfcThrottleState),
        expectedFlag(CnaPortStat824), expectedFlag(CnaPortStat840), expectedFlag(CnaPortStat841),
        expectedNumber(CnaPortStat825), expectedNumber(CnaPortStat826), expectedNumber(CnaPortStat827),
        expectedNumber(CnaPortStat828), expectedNumber(CnaPortStat829), expectedNumber(CnaPortStat830),
        expectedNumber(CnaPortStat831), expectedNumber(CnaPortStat832), expectedNumber(CnaPortStat833),
        expectedNumber(CnaPortStat834), expectedNumber(CnaPortStat835), expectedNumber(CnaPortStat836),
        expectedNumber(CnaPortStat839), expectedNumber(CnaPortStat855), expectedNumber(CnaPortStat837),
        expectedNumber(CnaPortStat838), expectedText(CnaPortText846), expectedText(CnaPortText845),
        expectedNumber(CnaPortAttr852), expectedText(CnaPortText847), expectedText(CnaPortText848),
        expectedText(ForcedLinkSpeed), expectedNumber(CnaPortAttr850), expectedNumber(CnaPortAttr851, NOT_REPORTED),
        expectedNumber(SriovState, UNKNOWN_STATE), expectedNumber(VepaState, UNKNOWN_STATE),
        expectedFlag(IscsiBootBiosState), expectedNumber(CnaPortAttr866)});

    // Statistics consist of 34 counters. After the first 29, Java expects 15 counters for target mode, which this port
    // does not have.
    constexpr uint16_t COUNTERS[] = {
        SecondsSinceLastReset, TxFrames, TxWords, RxFrames, RxWords, LIPCount, NOSCount, ErrorFrames, DumpedFrames,
        LinkFailures, LossOfSync, LossOfSignal, PrimSeqProtErrs, InvalidTxWords, InvalidCRCs, TxKBCount, RxKBCount,
        TxSequences, RxSequences, ExCountOrig, ExCountResp, ActiveXRIs, ActiveRPIs, ReceiveP_BSY, ReceiveF_BSY,
        LinkTransitions, PrimitiveSeqTimeouts, ElasticBufOverruns, ArbitrationTimeouts, CnaStat1060, CnaStat1061,
        CnaStat1062, CnaStat1063, CnaStat1064};
    // clang-format on
    constexpr int FIRST_TARGET_COUNTER = 29, TARGET_COUNTERS = 15;
    std::vector<ExpectedArgument> counters;
    for (const uint16_t tag : COUNTERS)
        counters.push_back(expectedCounter(tag));
    counters.insert(counters.begin() + FIRST_TARGET_COUNTER, TARGET_COUNTERS, fixedArgument(0));
    expectArguments(STATISTICS, counters);
}

TEST_F(Attributes, ReportsTemperatureAndItsState)
{
    constexpr uint16_t TEMPERATURE = 551;
    enum State { NO_SENSOR = 0, NORMAL = 1, WARNING = 2, CRITICAL = 3 };

    // The attribute contains the temperature in its lowest byte. The next two bytes are the limits from which the
    // temperature is critical, and from which there is a warning. The native first checks the limit for warnings.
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
        {"above the critical limit, but below the limit for warnings", createAttribute(78, 75, 80), 78, NORMAL},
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
    EXPECT_EQ(readWithReply(PORT, {{CNAType, createValue(CNAType, 8)}})["cnaType"], 0);
}

TEST_F(Attributes, PassesLowHalfOfWidePortCounters)
{
    // Two of the attributes are counters with 64 bits. Java receives only the lower 32 bits.
    constexpr uint64_t WIDE_VALUE = 0x5'00000007;
    const Java first = readWithReply(PORT, {{CnaPortStat837, toBigEndian(WIDE_VALUE, 8)}});
    EXPECT_EQ(first["cnaPortStat837"], 7);
    const Java second = readWithReply(PORT, {{CnaPortStat838, toBigEndian(WIDE_VALUE, 8)}});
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

    // The remote host refuses the request. Java receives nothing. The refusal consists of a reason, an explanation and
    // a status. The reason 0xFF says that the status is valid: 0x40 is RM_STATUS_ERROR_HBA_BUSY.
    constexpr char REASON_EXPLANATION_AND_STATUS[] = " ff 40 40";
    agent().sendOrder(std::string("refuse ") + opcodes::ADAPTER_ATTRIBUTES + REASON_EXPLANATION_AND_STATUS);
    const Java untouched = read(ADAPTER, agent().host(), REMOTE_PORT, RM_STATUS_ERROR_HBA_BUSY);
    EXPECT_EQ(untouched.lastArguments(ADAPTER.setter), nullptr);
}
