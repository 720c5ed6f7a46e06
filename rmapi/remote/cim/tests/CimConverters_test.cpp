// CTest runs this file on a simulated host.
#include "rmapi/remote/cim/CimConverters.h"

#include <gtest/gtest.h>

#include <functional>

#include "common/AttributeList.h"

namespace {

using Tags = std::vector<uint16_t>;

// Returns a record whose bytes are all 'a'. So its texts have no NUL at the end.
template <typename Record>
Record makeFilledRecord()
{
    Record record;
    memset(&record, 'a', sizeof record);
    return record;
}

// An attribute block that a tested function has filled. Its memory has exactly the given capacity, so that the address
// sanitizer notices if the function writes past the end.
struct Block {
    using Fill = std::function<RM_STATUS(RM_AttributeBlock*, uint32_t*, uint16_t*, uint16_t)>;
    explicit Block(const Fill& fill, uint16_t capacity = 4096) : bytes(std::max<size_t>(capacity, 4))
    {
        auto* block = reinterpret_cast<RM_AttributeBlock*>(bytes.data());
        status = fill(block, &block->count, &used, capacity);
    }

    AttributeValues values() const { return {bytes.data(), used}; }
    Tags tags() const
    {
        Tags all;
        AttributeReader reader(bytes.data(), used);
        for (Attribute entry; reader.next(entry);)
            all.push_back(entry.tag);
        return all;
    }

    std::vector<uint8_t> bytes;
    uint16_t used = 4;
    RM_STATUS status;
};

// Returns a function that writes the attributes of this adapter into a block.
Block::Fill makeAdapterBlockFiller(const HBA_ATTRIBUTES& record)
{
    constexpr HBA_NAME REMOTE_PORT{};  // a port that the local host does not have
    return [record](auto... out) { return FillHBAAttributes(record, REMOTE_PORT, out...); };
}

// Returns a function that writes the attributes of this port into a block.
Block::Fill makePortBlockFiller(const CIM_PortAttributes& record)
{
    return [record](auto... out) { return FillPortAttributes(record, out...); };
}

// Returns a function that writes these statistics into a block.
Block::Fill makeStatisticsBlockFiller(const PORTSTATISTICS& record)
{
    return [record](auto... out) { return FillPortStatistics(&record, out...); };
}

Tags operator+(Tags first, const Tags& second)
{
    first.insert(first.end(), second.begin(), second.end());
    return first;
}

// The result of convertProductData() if the buffer is too small.
const std::string TOO_SMALL = std::to_string(RM_STATUS_ERROR_BUFFER_TOO_SMALL);

// Converts a record into product data with the given function. Returns the product data, or the status code as text if
// the function fails.
std::string convertProductData(auto convert, const auto& record, uint32_t capacity)
{
    std::vector<uint8_t> buffer(capacity);
    const RM_STATUS status = convert(record, buffer.data(), &capacity);
    return status != RM_STATUS_OK ? std::to_string(status) : std::string(buffer.begin(), buffer.end());
}

// This number of bytes must remain free in the buffer after each entry (after VPDData::keywords, only one). It must not
// change, because callers can see which buffers are too small.
constexpr uint32_t REQUIRED_FREE_BYTES = 3;

}  // namespace

TEST(CimConverters, WriteTheAttributesOfEachFunctionType)
{
    // Each block begins with the function type, continues with attributes that depend on this type, and ends with
    // attributes that all types have.
    const Tags fc = {NodeSymbolicName, NodeWWN, VpdPortNumber, BootBiosState, DiagVersion, IPLFilename};
    const Tags converged = {HBATemperature,      IPLFilename,        NCSIVersion,      FCoEUniversalVersion,
                            FCoEx86BIOSVersion,  FCoEEFIVersion,     FCoEFCODEVersion, UEFIBIOSVersion,
                            UEFINICVersion,      UEFIFCODEVersion,   UEFIiSCSIVersion, CnaHbaAttr596,
                            PCIExpressLinkSpeed, PCIExpressBusWidth, CnaHbaAttr559,    FirmwareStatus,
                            DiagVersion};
    const Tags common = {SubsystemVendorId, SliMode,       AdapterIdString, SubsystemDeviceId,
                         PciFunctionNumber, PciBusNumber,  HardwareVersion, VendorId,
                         Manufacturer,      SerialNumber,  Model,           VpdModelName,
                         ModelDescription,  DriverVersion, BootCodeVersion};
    const Tags lastCommon = {FirmwareVersion, DriverName,   NumberOfPorts,   FamilyCode, DeviceId,
                             BootBiosVersion, OpFwRevision, OperationalName, HostName,   AttributeLevel};
    const Tags newerFc = Tags{DriverFeatureList, HBATemperature, IeeeAddress, FabricName} + fc +
                         Tags{ResetNeededState,       FCFCODEVersion, FCEFIBIOSVersion, FCx86BIOSVersion,
                              FCUniversalBIOSVersion, SpFwName,       UlpFwName};
    const struct {
        uint32_t functionType;
        Tags ownTags;
    } rows[] = {
        {FUNCTION_TYPE_FC, Tags{DriverFeatureList, HBATemperature, IeeeAddress, FabricName, KernelVersion} + fc +
                               Tags{Sli1FwName, Sli2FwName, Sli3FwName}},
        {FUNCTION_TYPE_ISCSI, converged},
        // The format of this block has IeeeAddress at two positions.
        {FUNCTION_TYPE_FCOE, Tags{IeeeAddress, SpFwVersion, SpFwName, UlpFwVersion, UlpFwName, IeeeAddress, NodeWWN,
                                  NodeSymbolicName, FabricName} +
                                 converged},
        {FUNCTION_TYPE_NIC, Tags{MacAddress, BootBiosState, VNTagState, NicHbaAttr593, NicHbaAttr592} + converged},
        {FUNCTION_TYPE_FC_SLI4, newerFc},
        {FUNCTION_TYPE_FC_ZEVUDE, newerFc},
    };
    // All bytes of the record are the letter 'a', so each attribute has a value.
    auto record = makeFilledRecord<HBA_ATTRIBUTES>();
    strcpy(record.operationalName, "running");
    strcpy(record.standard.FirmwareVersion, "on flash");
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "function type " << row.functionType);
        record.kind = row.functionType;
        const Block block(makeAdapterBlockFiller(record));
        EXPECT_EQ(block.status, RM_STATUS_OK);

        // Older adapters report only one firmware version, which is the version on the flash.
        const bool isOlder = row.functionType == FUNCTION_TYPE_FC;
        const Tags flashVersion = isOlder ? Tags{} : Tags{FirmwareVersionOnFlash};
        EXPECT_EQ(block.tags(), Tags{FunctionType} + row.ownTags + common + flashVersion + lastCommon);
        EXPECT_EQ(block.values().text(FirmwareVersion), isOlder ? "on flash" : "running");

        // The serial number fills its whole field, and has no NUL at its end.
        EXPECT_EQ(block.values().text(SerialNumber), std::string(sizeof record.standard.SerialNumber, 'a'));

        // In these blocks, AttributeLevel contains the family of the adapter, which is unknown for a remote port.
        constexpr uint32_t UNKNOWN_FAMILY = 1;
        EXPECT_EQ(block.values().number(AttributeLevel), UNKNOWN_FAMILY);
    }
}

TEST(CimConverters, LeaveOutUnknownValues)
{
    // Fill the record with the values that a CIM server sends for unknown attributes.
    constexpr uint32_t UNKNOWN = 0xFFFFFFFF;
    constexpr uint8_t UNKNOWN_BYTE = 0xFF;
    auto record = makeFilledRecord<HBA_ATTRIBUTES>();
    record.temperature = record.sliMode = record.subsystemVendorId = record.subsystemDeviceId = UNKNOWN;
    record.vnTagState = UNKNOWN_BYTE;
    record.pciBusNumber = 0;
    strcpy(record.adapterId, "n/a");
    // The text "Not Available" is longer than the field for the MAC address, and continues after the field.
    strcpy(reinterpret_cast<char*>(&record) + offsetof(HBA_ATTRIBUTES, macAddress), "Not Available");
    record.kind = FUNCTION_TYPE_NIC;

    // The block must not contain these attributes.
    const Tags unknown = {MacAddress, VNTagState,      HBATemperature,    SubsystemVendorId,
                          SliMode,    AdapterIdString, SubsystemDeviceId, PciBusNumber};
    for (const uint16_t tag : Block(makeAdapterBlockFiller(record)).tags())
        EXPECT_FALSE(std::ranges::count(unknown, tag)) << "the block contains the unknown attribute " << tag;

    // For some function types, the number of the type replaces an unknown SLI mode.
    record.kind = FUNCTION_TYPE_FC_ZEVUDE;
    EXPECT_EQ(Block(makeAdapterBlockFiller(record)).values().number(SliMode), FUNCTION_TYPE_FC_ZEVUDE);
}

TEST(CimConverters, WriteTheAttributesAndStatisticsOfPorts)
{
    // A port without FCoE. Its record also has a state for FCoE, which must not be written.
    constexpr uint32_t PORT_STATE = 2, FCOE_STATE = 6;
    auto port = makeFilledRecord<CIM_PortAttributes>();
    const Tags common = {PortNodeWWN,
                         PortWWN,
                         PortFabricName,
                         PortSupportedFc4Types,
                         PortActiveFc4Types,
                         PortSymbolicName,
                         OSDeviceName,
                         PortFcId,
                         PortType,
                         PhysicalPortState,
                         PortSupportedClassofService,
                         PortSupportedSpeed,
                         PortSpeed,
                         ForcedLinkSpeed,
                         PortMaxFrameSize,
                         NumberofDiscoveredPorts,
                         PortState};
    port.PortState = PORT_STATE;
    port.fcoeState = FCOE_STATE;
    EXPECT_EQ(Block(makePortBlockFiller(port)).tags(), (common + Tags{CNAType, FecEnabled}));
    EXPECT_EQ(Block(makePortBlockFiller(port)).values().number(PortState), PORT_STATE);

    // An FCoE port has a state and a speed of its own. This port does not report whether it uses error correction
    // (FecEnabled).
    constexpr uint8_t UNKNOWN = 0xFF;
    port.kind = FUNCTION_TYPE_FCOE;
    port.fecEnabled = UNKNOWN;
    EXPECT_EQ(Block(makePortBlockFiller(port)).tags(),
              (common + Tags{MaxBandwidthText, PortSpeedText, PfcThrottleState, CNAType}));
    EXPECT_EQ(Block(makePortBlockFiller(port)).values().number(PortState), FCOE_STATE);

    // Statistics. The value of each counter is the number of its tag.
    constexpr uint64_t STAT_1049 = 1049, STAT_1056 = 1056;
    const uint64_t tags[] = {0,  // a counter that is not written to the block
                             TxFrames,
                             TxWords,
                             RxFrames,
                             RxWords,
                             LIPCount,
                             NOSCount,
                             ErrorFrames,
                             DumpedFrames,
                             LinkFailures,
                             LossOfSync,
                             LossOfSignal,
                             PrimSeqProtErrs,
                             InvalidTxWords,
                             InvalidCRCs,
                             ExCountOrig,
                             ExCountResp,
                             TxSequences,
                             RxSequences,
                             TxKBCount,
                             RxKBCount,
                             LinkTransitions,
                             ActiveRPIs,
                             ActiveXRIs,
                             STAT_1056 << 32 | STAT_1049,  // two counters of 32 bits
                             PrimitiveSeqTimeouts,
                             ElasticBufOverruns,
                             ArbitrationTimeouts,
                             LinkStatusCount84,
                             LinkStatusCount88};
    const auto statistics = std::bit_cast<PORTSTATISTICS>(tags);
    const Block block(makeStatisticsBlockFiller(statistics));
    constexpr size_t COUNTERS = 28 + 2;                // 28 counters of 64 bits, and two of 32 bits
    constexpr size_t COUNT_SIZE = 4, ENTRY_SIZE = 12;  // an entry contains a tag, a length and a value of 8 bytes
    EXPECT_EQ(block.used, COUNT_SIZE + COUNTERS * ENTRY_SIZE);
    for (const uint16_t tag : block.tags())
        EXPECT_EQ(block.values().number(tag), tag);
}

TEST(CimConverters, FailIfTheBufferIsTooSmall)
{
    // For each record, try all capacities that are too small. Then try the capacity that is just sufficient.
    for (const Block::Fill& fill : {makeAdapterBlockFiller(makeFilledRecord<HBA_ATTRIBUTES>()),
                                    makePortBlockFiller(makeFilledRecord<CIM_PortAttributes>())}) {
        const Block whole(fill);  // has a capacity of 4096 bytes
        for (uint16_t capacity = 0; capacity < whole.used; ++capacity)
            ASSERT_EQ(Block(fill, capacity).status, RM_STATUS_ERROR_BUFFER_TOO_SMALL) << "capacity " << capacity;
        EXPECT_EQ(Block(fill, whole.used).tags(), whole.tags());
    }

    // Product data with nine entries, each with a key of 2 bytes, a length byte and 255 characters
    constexpr uint32_t VPD_CAPACITY = 9 * (2 + 1 + 255) + REQUIRED_FREE_BYTES;
    const auto vpd = makeFilledRecord<VPDData>();
    for (uint32_t capacity = 0; capacity < VPD_CAPACITY; ++capacity)
        ASSERT_EQ(convertProductData(CIM_ConvertVPD, vpd, capacity), TOO_SMALL) << "capacity " << capacity;

    // Product data of a replaceable unit (FRU) always consist of 256 bytes. The same free bytes are required after
    // them.
    constexpr uint32_t FRU_VPD_CAPACITY = 256 + REQUIRED_FREE_BYTES;
    for (uint32_t capacity = 0; capacity < FRU_VPD_CAPACITY; ++capacity)
        ASSERT_EQ(convertProductData(CIM_ConvertFRUVPD, makeFilledRecord<FRUVPDData>(), capacity), TOO_SMALL)
            << "capacity " << capacity;
}

TEST(CimConverters, WriteProductData)
{
    using namespace std::string_literals;
    // Empty fields ("V2") and keywords without two characters ("BAD") are left out. The first empty keyword ends the
    // list, before "YC".
    VPDData vpd{.identifier = "FC",
                .PN = "p",
                .vendorFields = {"one", "", "three"},
                .keywords = {"YA", "BAD", "YB", "", "YC"},
                .values = {"a", "x", "b", "y", "c"}};
    const std::string entries =
        "\x82\x82\2FC"  // the identifier, whose key is 0x8282
        "PN\1p"
        "V1\3one"
        "V3\5three"
        "YA\1a"
        "YB\1b"
        "\0"s;
    EXPECT_EQ(convertProductData(CIM_ConvertVPD, vpd, entries.size()), entries);
    EXPECT_EQ(convertProductData(CIM_ConvertVPD, vpd, entries.size() - 1), TOO_SMALL);

    // The vendor fields of iSCSI functions have other keys: the first field has the key VB, and the third one V2.
    strcpy(vpd.identifier, "A CNA, iSCSI PF");
    EXPECT_NE(convertProductData(CIM_ConvertVPD, vpd, 100).find("VB\3oneV2\5three"), std::string::npos);

    // Product data of a replaceable unit (FRU) have entries of fixed lengths, filled with zeros. The length of SN is
    // 12, which is \14 in octal digits.
    constexpr uint32_t FRU_VPD_SIZE = 256, CAPACITY = FRU_VPD_SIZE + REQUIRED_FREE_BYTES;
    const std::string unit =
        convertProductData(CIM_ConvertFRUVPD, FRUVPDData{.SN = "serial text", .RI = {'r'}, .FW = "w"}, CAPACITY);
    constexpr size_t SN = 131, RI = 198, FW = 217;  // positions of entries
    EXPECT_EQ(unit.substr(SN, 14), "SN\14serial text");
    EXPECT_EQ(unit.substr(RI, 7), "RI\1rFN\14") << "the entry FN must follow";
    EXPECT_EQ(unit.substr(FW, 4), "FW$w") << "the length of this entry is 36, the code of the character $";
}
