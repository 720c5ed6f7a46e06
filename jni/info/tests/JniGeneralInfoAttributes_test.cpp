// CTest runs this file on a simulated host: --net jni-attributes=10.71.0.1
// docs/testing.md explains this option.
//
// The tested natives pass the attributes of a host, an adapter or a port to a Java setter with many arguments. An
// attribute consists of a tag, which is a number, and a value.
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
    uint16_t tag;         // the tag of the attribute, or 0 if the argument does not come from a single attribute
    Bytes sentValue;      // the value of the attribute in the reply of the remote host
    Java expectedValue;   // the argument if the attribute has this value
    Java valueIfMissing;  // the argument if the attribute is missing
};

// Returns a value that contains the tag, to show whether a native confuses two attributes. Its bytes are symmetrical,
// such as 12 34 34 12, so the byte order does not matter.
Bytes createAttributeValue(uint16_t tag, size_t size)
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

// What Java receives if certain attributes are missing. For all other missing attributes, Java receives "Unknown", 0 or
// false.
constexpr char NOT_AVAILABLE[] = "Not Available";
constexpr int NOT_REPORTED = -1, UNKNOWN_STATE = 2, SLI_3 = 3;

// ---- Each of these functions returns the argument that Java must receive from the attribute with this tag.
// `valueIfMissing` is the argument if the attribute is missing.

ExpectedArgument expectText(uint16_t tag, const char* valueIfMissing = "Unknown")
{
    const std::string value = "t" + std::to_string(tag);  // is sent without a terminating NUL
    return {.tag = tag,
            .sentValue = {value.begin(), value.end()},
            .expectedValue = value,
            .valueIfMissing = valueIfMissing};
}
ExpectedArgument expectNumber(uint16_t tag, int valueIfMissing = 0)
{
    const Bytes sentValue = createAttributeValue(tag, sizeof(int32_t));
    return {.tag = tag,
            .sentValue = sentValue,
            .expectedValue = convertToNumber<int32_t>(sentValue),
            .valueIfMissing = valueIfMissing};
}
ExpectedArgument expectCounter(uint16_t tag)
{
    const Bytes sentValue = createAttributeValue(tag, sizeof(int64_t));
    return {
        .tag = tag, .sentValue = sentValue, .expectedValue = convertToNumber<int64_t>(sentValue), .valueIfMissing = 0};
}
ExpectedArgument expectFlag(uint16_t tag)
{
    // The value is not 0, which means that the flag is set.
    return {.tag = tag,
            .sentValue = createAttributeValue(tag, sizeof(uint32_t)),
            .expectedValue = true,
            .valueIfMissing = false};
}
ExpectedArgument expectWwn(uint16_t tag)
{
    const Bytes sentValue = createAttributeValue(tag, sizeof(HBA_NAME));
    return {.tag = tag, .sentValue = sentValue, .expectedValue = sentValue, .valueIfMissing = HBA_NAME{}};
}
ExpectedArgument expectBytes(uint16_t tag)
{
    constexpr size_t SIZE = 32;
    const Bytes sentValue = createAttributeValue(tag, SIZE);
    return {.tag = tag, .sentValue = sentValue, .expectedValue = sentValue, .valueIfMissing = Bytes(SIZE)};
}
// Returns an argument that does not come from a single attribute. It always has this value in these tests.
ExpectedArgument expectConstant(const Java& value)
{
    return {.tag = 0, .sentValue = {}, .expectedValue = value, .valueIfMissing = value};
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

    // Checks the arguments of the setter for three replies: with all attributes, with none, and with attributes of one
    // byte. Such a short attribute counts as missing, unless it is a text.
    static void expectArguments(const AttributeNative& native, const std::vector<ExpectedArgument>& rows)
    {
        std::map<uint16_t, Bytes> fullReply, shortReply;
        JavaList values, missing, shortValues;
        for (const ExpectedArgument& row : rows) {
            const bool isText = row.tag && row.sentValue[0] == 't';
            if (row.tag) {
                fullReply[row.tag] = row.sentValue;
                shortReply[row.tag] = {row.sentValue[0]};
            }
            values.push_back(row.expectedValue);
            missing.push_back(row.valueIfMissing);
            shortValues.push_back(isText ? "t" : row.valueIfMissing);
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

TEST_F(Attributes, PassesEachAttributeToItsArgumentOfJavaSetter)
{
    // The rows have the order of the Java arguments. Attributes that are named after their number, such as
    // CnaPortAttr784, have no known meaning. expectConstant() stands for an argument that comes from no single
    // attribute.
    // clang-format off
    expectArguments(HOST, {
        expectText(ServerHostName), expectText(ServerRepositoryDir), expectText(ServerRepositoryDirCopy),
        expectText(RemoteManagerVersion), expectText(OperatingSystem),
        expectNumber(ServerLocalPortCount, NOT_REPORTED)});

    expectArguments(ADAPTER, {
        // names, serial number and model
        expectWwn(NodeWWN), expectText(HostName), expectText(Manufacturer), expectText(SerialNumber), expectText(Model),
        expectText(VpdModelName), expectText(ModelDescription), expectText(NodeSymbolicName),
        // versions of the hardware, the driver and the firmware
        expectText(HardwareVersion), expectText(DriverVersion), expectText(BootCodeVersion),
        expectText(FirmwareVersion), expectText(OperationalName), expectText(FirmwareVersionOnFlash),
        expectText(Sli1FwName, NOT_AVAILABLE), expectText(Sli2FwName, NOT_AVAILABLE),
        expectText(Sli3FwName, NOT_AVAILABLE),
        // numbers of the vendor and the device, driver, booting, diagnostics
        expectNumber(VendorId), expectText(DriverName), expectNumber(BootBiosState), expectText(BootBiosVersion),
        expectNumber(DeviceId), expectNumber(DiagVersion), expectText(OpFwRevision, NOT_AVAILABLE),
        expectText(KernelVersion, NOT_AVAILABLE),
        // eight bits of two attributes, see PassesEachCapabilityBitToItsArgument
        expectConstant(false), expectConstant(false), expectConstant(false), expectConstant(false),
        expectConstant(false), expectConstant(false), expectConstant(false), expectConstant(false),
        // temperature and its state, see ReportsTemperatureAndItsState
        expectConstant(0), expectConstant(0),
        // interface, type of the function, further firmware, subsystem
        expectNumber(SliMode, SLI_3), expectNumber(FunctionType), expectText(SpFwVersion, NOT_AVAILABLE),
        expectText(SpFwName, NOT_AVAILABLE), expectText(UlpFwVersion, NOT_AVAILABLE),
        expectText(UlpFwName, NOT_AVAILABLE), expectNumber(FirmwareStatus, UNKNOWN_STATE),
        expectNumber(SubsystemVendorId), expectNumber(SubsystemDeviceId),
        // versions of the programs for booting
        expectText(FCUniversalBIOSVersion, NOT_AVAILABLE), expectText(FCx86BIOSVersion, NOT_AVAILABLE),
        expectText(FCEFIBIOSVersion, NOT_AVAILABLE), expectText(FCFCODEVersion, NOT_AVAILABLE),
        expectText(FCoEUniversalVersion, NOT_AVAILABLE), expectText(FCoEx86BIOSVersion, NOT_AVAILABLE),
        expectText(FCoEEFIVersion, NOT_AVAILABLE), expectText(FCoEFCODEVersion, NOT_AVAILABLE),
        expectText(UEFIBIOSVersion, NOT_AVAILABLE), expectText(UEFINICVersion, NOT_AVAILABLE),
        expectText(UEFIFCODEVersion, NOT_AVAILABLE), expectText(UEFIiSCSIVersion, NOT_AVAILABLE),
        expectText(IPLFilename, NOT_AVAILABLE), expectText(NCSIVersion, NOT_AVAILABLE),
        // PCI bus
        expectNumber(VNTagState, NOT_REPORTED), expectNumber(PciBusNumber, NOT_REPORTED),
        expectText(PCIExpressLinkSpeed, NOT_AVAILABLE), expectText(PCIExpressBusWidth, NOT_AVAILABLE),
        // number of the adapter, see ConvertsAdapterNumberClassesOfServiceAndFunctionType
        expectConstant(-1),
        // PCI function, attributes of converged adapters, secure firmware, required reset
        expectNumber(PciFunctionNumber, NOT_REPORTED), expectText(NicHbaAttr592), expectText(NicHbaAttr593),
        expectNumber(OemIndicator), expectNumber(SecureFwState, NOT_REPORTED),
        expectNumber(ResetNeededState, NOT_REPORTED)});

    expectArguments(PORT, {
        // names, type and states
        expectWwn(PortNodeWWN), expectWwn(PortWWN), expectNumber(PortFcId), expectNumber(PortType),
        expectNumber(PortState), expectNumber(PhysicalPortState),
        // classes of service, see ConvertsAdapterNumberClassesOfServiceAndFunctionType
        expectConstant("F"),
        // protocols, names, speeds, fabric
        expectBytes(PortSupportedFc4Types), expectBytes(PortActiveFc4Types), expectText(PortSymbolicName),
        expectText(OSDeviceName), expectNumber(PortSupportedSpeed), expectNumber(PortSpeed),
        expectText(CnaPortText842, NOT_AVAILABLE), expectNumber(PortMaxFrameSize), expectWwn(PortFabricName),
        expectNumber(NumberofDiscoveredPorts),
        // all other attributes belong to converged adapters
        expectNumber(CNAType), expectNumber(CnaPortAttr784), expectNumber(CnaPortAttr785), expectNumber(CnaPortAttr786),
        expectNumber(CnaPortAttr801), expectNumber(NicPortAttr805), expectText(NicPortText803),
        expectText(CnaPortText804), expectText(MacAddressText), expectText(PortSpeedText), expectText(MinBandwidthText),
        expectText(MaxBandwidthText), expectText(NicPortText812), expectText(NicPortText813),
        expectText(NicPortText814), expectText(NicPortText844), expectText(NicPortText843),
        expectText(NicPortText857, NOT_AVAILABLE), expectFlag(CnaPortAttr818), expectText(CnaPortText819),
        expectNumber(CnaPortAttr820), expectText(CnaPortText822), expectText(CnaPortText821),
        expectNumber(PfcThrottleState), expectFlag(CnaPortStat824), expectFlag(CnaPortStat840),
        expectFlag(CnaPortStat841), expectNumber(CnaPortStat825), expectNumber(CnaPortStat826),
        expectNumber(CnaPortStat827), expectNumber(CnaPortStat828), expectNumber(CnaPortStat829),
        expectNumber(CnaPortStat830), expectNumber(CnaPortStat831), expectNumber(CnaPortStat832),
        expectNumber(CnaPortStat833), expectNumber(CnaPortStat834), expectNumber(CnaPortStat835),
        expectNumber(CnaPortStat836), expectNumber(CnaPortStat839), expectNumber(CnaPortStat855),
        expectNumber(CnaPortStat837), expectNumber(CnaPortStat838), expectText(CnaPortText846),
        expectText(CnaPortText845), expectNumber(CnaPortAttr852), expectText(CnaPortText847),
        expectText(CnaPortText848), expectText(ForcedLinkSpeed), expectNumber(CnaPortAttr850),
        expectNumber(CnaPortAttr851, NOT_REPORTED), expectNumber(SriovState, UNKNOWN_STATE),
        expectNumber(VepaState, UNKNOWN_STATE), expectFlag(IscsiBootBiosState), expectNumber(CnaPortAttr866)});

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
        counters.push_back(expectCounter(tag));
    counters.insert(counters.begin() + FIRST_TARGET_COUNTER, TARGET_COUNTERS, expectConstant(0));
    expectArguments(STATISTICS, counters);
}

TEST_F(Attributes, ReportsTemperatureAndItsState)
{
    constexpr uint16_t TEMPERATURE = 551;
    enum State { NO_SENSOR = 0, NORMAL = 1, WARNING = 2, CRITICAL = 3 };

    // The lowest byte is the temperature. The next two bytes are the limits for the states CRITICAL and WARNING. Below
    // the limit for WARNING, the state is always NORMAL.
    const auto createAttribute = [](uint32_t temperature, uint32_t criticalLimit, uint32_t warningLimit) {
        return warningLimit << 16 | criticalLimit << 8 | temperature;
    };
    // The adapter has stopped because it was too hot. Java receives this number as the temperature.
    constexpr uint32_t OVERHEATED = 0xFFFFFF;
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

    // The attribute CNAType can have 16 bits, but not 64.
    EXPECT_EQ(readWithReply(PORT, {{CNAType, {0x81, 0x81}}})["cnaType"], 0x8181);
    EXPECT_EQ(readWithReply(PORT, {{CNAType, createAttributeValue(CNAType, 8)}})["cnaType"], 0);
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

TEST_F(Attributes, ReadsLocalPortsAndReportsRefusalOfRemotePort)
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
        constexpr int NORMAL_COUNTERS = 34, TARGET_MODE_COUNTERS = 15;
        EXPECT_EQ(read(STATISTICS, LOCAL_HOST, local).lastArguments(STATISTICS.setter).size(),
                  NORMAL_COUNTERS + TARGET_MODE_COUNTERS);
    }

    // The remote host refuses the request, and Java must receive nothing. The reason ff says that the status 40
    // (RM_STATUS_ERROR_HBA_BUSY) is valid.
    constexpr char REASON_EXPLANATION_AND_STATUS[] = " ff 40 40";
    agent().sendOrder(std::string("refuse ") + opcodes::ADAPTER_ATTRIBUTES + REASON_EXPLANATION_AND_STATUS);
    const Java untouched = read(ADAPTER, agent().host(), REMOTE_PORT, RM_STATUS_ERROR_HBA_BUSY);
    EXPECT_EQ(untouched.lastArguments(ADAPTER.setter), nullptr);
}
