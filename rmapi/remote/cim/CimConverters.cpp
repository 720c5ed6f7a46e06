#include "rmapi/remote/cim/CimConverters.h"

#include <algorithm>
#include <string_view>

#include "common/AttributeList.h"
#include "common/Bytes.h"
#include "common/FieldText.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/ProductData.h"

constexpr uint32_t UNKNOWN = 0xFFFFFFFF;
constexpr uint8_t UNKNOWN_BYTE = 0xFF;
constexpr char NOT_AVAILABLE[] = "Not Available";

// ---- Attribute blocks

namespace {

// An attribute of a block: text for an array of char, and otherwise binary data. The field must outlive this object.
struct Attribute {
    template <typename Field>
    Attribute(uint16_t tag, const Field& field, bool isWanted = true) : tag(tag), isWanted(isWanted)
    {
        if constexpr (std::is_same_v<std::remove_extent_t<Field>, char>) {
            value = fieldText(field);
            isText = true;
        } else {
            value = {reinterpret_cast<const char*>(&field), sizeof field};
        }
    }

    uint16_t tag;
    bool isWanted;  // false if the attribute must not be written, for example because its value is unknown
    bool isText = false;
    std::string_view value;
};

// Adds attributes to the end of the caller's block.
class Block {
public:
    // *used is the length of the block. It is 0 for an empty block, and otherwise includes the count at the beginning.
    Block(RM_AttributeBlock* block, uint32_t* count, uint16_t* used, uint16_t capacity)
        : m_count(count),
          m_used(used),
          m_oldLength(std::max(*used, COUNT_SIZE) - COUNT_SIZE),
          m_writer(&m_addedCount, reinterpret_cast<char*>(block) + COUNT_SIZE + m_oldLength,
                   std::max(capacity - m_oldLength, 0))
    {
    }

    void add(std::initializer_list<Attribute> attributes)
    {
        for (const Attribute& attribute : attributes) {
            if (attribute.isWanted && attribute.isText)
                m_writer.addText(attribute.tag, attribute.value);
            else if (attribute.isWanted)
                m_writer.addBytes(attribute.tag, attribute.value.data(), attribute.value.size());
        }
    }

    // Updates the count and the length of the block. Returns RM_STATUS_ERROR_BUFFER_TOO_SMALL if an attribute did not
    // fit.
    RM_STATUS finish()
    {
        *m_count += m_addedCount;
        *m_used = uint16_t(m_oldLength + m_writer.listLength());
        return m_writer.ok() ? RM_STATUS_OK : RM_STATUS_ERROR_BUFFER_TOO_SMALL;
    }

private:
    static constexpr uint16_t COUNT_SIZE = sizeof(RM_AttributeBlock::count);

    uint32_t* const m_count;
    uint16_t* const m_used;
    const int m_oldLength;  // length in bytes of the attributes that were in the block before
    uint32_t m_addedCount = 0;
    AttributeWriter m_writer;
};

}  // namespace

// Adds the attributes of Fibre Channel functions. Some attributes in the lists below have a condition after their
// value. They are added only if the condition is true.
static void addFcAdapterAttributes(Block& block, const HBA_ATTRIBUTES& from)
{
    constexpr uint64_t PERSISTENT_LINK_DOWN = 0x400, DHCHAP = 0x4;  // flags of the attribute DriverFeatureList
    const bool isOlder = from.kind == FUNCTION_TYPE_FC;             // an adapter before SLI-4
    block.add({
        {DriverFeatureList, PERSISTENT_LINK_DOWN | (isOlder ? 0 : DHCHAP)},
        {HBATemperature, from.temperature},
        {IeeeAddress, from.ieeeAddress},
        {FabricName, from.fabricName},
        {KernelVersion, from.kernelVersion, isOlder},
        {NodeSymbolicName, from.standard.NodeSymbolicName},
        {NodeWWN, from.standard.NodeWWN},
        {VpdPortNumber, from.vpdPortNumber},
        {BootBiosState, from.bootBiosState},
        {DiagVersion, from.diagVersion},
        {IPLFilename, from.iplFilename},
        {ResetNeededState, from.resetNeededState, !isOlder && from.resetNeededState != UNKNOWN},
        {Sli1FwName, from.sli1FwName, isOlder},
        {Sli2FwName, from.sli2FwName, isOlder},
        {Sli3FwName, from.sli3FwName, isOlder},
        {FCFCODEVersion, from.fcodeVersion, !isOlder},
        {FCEFIBIOSVersion, from.efiVersion, !isOlder},
        {FCx86BIOSVersion, from.x86BiosVersion, !isOlder},
        {FCUniversalBIOSVersion, from.universalBiosVersion, !isOlder},
        {SpFwName, from.spFwName, !isOlder},
        {UlpFwName, from.ulpFwName, !isOlder},
    });
}

// Adds the attributes of the functions of converged adapters. Some attributes in the lists below have a condition after
// their value. They are added only if the condition is true.
static void addConvergedAdapterAttributes(Block& block, const HBA_ATTRIBUTES& from)
{
    if (from.kind == FUNCTION_TYPE_FCOE)
        block.add({
            {IeeeAddress, from.ieeeAddress},
            {SpFwVersion, from.spFwVersion},
            {SpFwName, from.spFwName},
            {UlpFwVersion, from.ulpFwVersion},
            {UlpFwName, from.ulpFwName},
            {IeeeAddress, from.ieeeAddress},  // repeated: the format of this block has it at two positions
            {NodeWWN, from.standard.NodeWWN},
            {NodeSymbolicName, from.standard.NodeSymbolicName},
            {FabricName, from.fabricName},
        });
    if (from.kind == FUNCTION_TYPE_NIC) {
        // If the MAC address is unknown, the record contains the text "Not Available". This text is longer than the
        // field macAddress. So read the text from the whole record.
        const auto* macText = reinterpret_cast<const char*>(&from) + offsetof(HBA_ATTRIBUTES, macAddress);
        const bool hasMacAddress = strncmp(macText, NOT_AVAILABLE, sizeof NOT_AVAILABLE) != 0;
        block.add({
            {MacAddress, from.macAddress, hasMacAddress},
            {BootBiosState, from.bootBiosState},
            {VNTagState, uint32_t{from.vnTagState}, from.vnTagState != UNKNOWN_BYTE},
            {NicHbaAttr593, from.networkBootMethod},
            {NicHbaAttr592, from.networkBootMethods},
        });
    }
    block.add({
        {HBATemperature, from.temperature, from.temperature != UNKNOWN},
        {IPLFilename, from.iplFilename},
        {NCSIVersion, from.ncsiVersion},
        {FCoEUniversalVersion, from.universalBiosVersion},
        {FCoEx86BIOSVersion, from.x86BiosVersion},
        {FCoEEFIVersion, from.efiVersion},
        {FCoEFCODEVersion, from.fcodeVersion},
        {UEFIBIOSVersion, from.uefiBiosVersion},
        {UEFINICVersion, from.uefiNicVersion},
        {UEFIFCODEVersion, from.uefiFcodeVersion},
        {UEFIiSCSIVersion, from.uefiIscsiVersion},
        {CnaHbaAttr596, from.pxeBiosVersion},
        {PCIExpressLinkSpeed, from.pciExpressLinkSpeed},
        {PCIExpressBusWidth, from.pciExpressBusWidth},
        {CnaHbaAttr559, from.physicalPort},
        {FirmwareStatus, from.firmwareStatus},
        {DiagVersion, from.diagVersion},
    });
}

// Adds the attributes that all types of PCI functions have. An attribute with a condition is added only if the
// condition is true.
static void addCommonAttributes(Block& block, const HBA_ATTRIBUTES& from, uint32_t family)
{
    const HBA_ADAPTERATTRIBUTES& standard = from.standard;
    const bool isOlder = from.kind == FUNCTION_TYPE_FC;  // an adapter before SLI-4
    // For these three types of PCI functions, the attribute SliMode contains the type if the SLI mode is unknown.
    const bool canReplaceSliMode =
        from.kind == FUNCTION_TYPE_FCOE || from.kind == FUNCTION_TYPE_FC_SLI4 || from.kind == FUNCTION_TYPE_FC_ZEVUDE;
    block.add({
        {SubsystemVendorId, from.subsystemVendorId, from.subsystemVendorId != UNKNOWN},
        {SliMode, from.sliMode, from.sliMode != UNKNOWN},
        {SliMode, from.kind, from.sliMode == UNKNOWN && canReplaceSliMode},
        {AdapterIdString, from.adapterId, fieldText(from.adapterId) != "n/a"},
        {SubsystemDeviceId, from.subsystemDeviceId, from.subsystemDeviceId != UNKNOWN},
        {PciFunctionNumber, from.pciFunctionNumber},
        {PciBusNumber, from.pciBusNumber, from.pciBusNumber != 0},
        {HardwareVersion, standard.HardwareVersion},
        {VendorId, standard.VendorSpecificID},
        {Manufacturer, standard.Manufacturer},
        {SerialNumber, standard.SerialNumber},
        {Model, standard.Model},
        {VpdModelName, standard.Model},
        {ModelDescription, standard.ModelDescription},
        {DriverVersion, standard.DriverVersion},
        {BootCodeVersion, standard.OptionROMVersion},
        {FirmwareVersionOnFlash, standard.FirmwareVersion, !isOlder},
        {FirmwareVersion, from.operationalName, !isOlder},
        {FirmwareVersion, standard.FirmwareVersion, isOlder},
        {DriverName, standard.DriverName},
        {NumberOfPorts, standard.NumberOfPorts},
        {FamilyCode, from.familyCode},
        {DeviceId, from.deviceId},
        {BootBiosVersion, from.bootBiosVersion},
        {OpFwRevision, from.opFwRevision},
        {OperationalName, from.operationalName},
        {HostName, from.hostName},
        {AttributeLevel, family},  // CIM hosts have no attribute level; the family of the adapter takes its place
    });
}

RM_STATUS FillHBAAttributes(const HBA_ATTRIBUTES& from, HBA_NAME port, RM_AttributeBlock* to, uint32_t* count,
                            uint16_t* used, uint16_t capacity)
{
    constexpr uint32_t NO_FAMILY = 1;
    Block block(to, count, used, capacity);
    block.add({{FunctionType, from.kind}});
    if (from.kind == FUNCTION_TYPE_FC || from.kind == FUNCTION_TYPE_FC_SLI4 || from.kind == FUNCTION_TYPE_FC_ZEVUDE)
        addFcAdapterAttributes(block, from);
    else
        addConvergedAdapterAttributes(block, from);
    // The port of a remote host has no board number on the local host. So the family of its adapter is unknown.
    const int board = RizGetBoardNumber(&port);
    addCommonAttributes(block, from, board < 0 ? NO_FAMILY : AdapterFamily(board));
    return block.finish();
}

RM_STATUS FillPortAttributes(const CIM_PortAttributes& from, RM_AttributeBlock* to, uint32_t* count, uint16_t* used,
                             uint16_t capacity)
{
    const bool isFcoe = from.kind == FUNCTION_TYPE_FCOE;
    *count = *used = 0;  // the new block replaces the old content of the buffer
    Block block(to, count, used, capacity);
    // Some attributes in this list have a condition after their value. They are added only if the condition is true.
    block.add({
        {PortNodeWWN, from.NodeWWN},
        {PortWWN, from.PortWWN},
        {PortFabricName, from.fabricName},
        {PortSupportedFc4Types, from.PortSupportedFc4Types},
        {PortActiveFc4Types, from.PortActiveFc4Types},
        {PortSymbolicName, from.PortSymbolicName},
        {OSDeviceName, from.OSDeviceName},
        {PortFcId, from.PortFcId},
        {PortType, from.PortType},
        {PhysicalPortState, from.PortState},
        {PortSupportedClassofService, from.PortSupportedClassofService},
        {PortSupportedSpeed, from.PortSupportedSpeed},
        {PortSpeed, from.PortSpeed},
        {ForcedLinkSpeed, from.forcedLinkSpeed, fieldText(from.forcedLinkSpeed) != NOT_AVAILABLE},
        {PortMaxFrameSize, from.maxFrameSize},
        {NumberofDiscoveredPorts, from.discoveredPorts},
        {PortState, isFcoe ? from.fcoeState : from.PortState},
        {MaxBandwidthText, from.maxBandwidthText, isFcoe},
        {PortSpeedText, from.speedText, isFcoe},
        {PfcThrottleState, uint32_t{from.pfcThrottleState}, isFcoe && from.pfcThrottleState != UNKNOWN_BYTE},
        {CNAType, from.kind},
        {FecEnabled, uint32_t{from.fecEnabled}, from.fecEnabled != UNKNOWN_BYTE},
    });
    return block.finish();
}

RM_STATUS FillPortStatistics(const PORTSTATISTICS* from, RM_AttributeBlock* to, uint32_t* count, uint16_t* used,
                             uint16_t capacity)
{
    // Only CIM servers report these two counters. Their meaning is unknown.
    constexpr uint16_t Stat1049 = 1049, Stat1056 = 1056;
    const HBA_PORTSTATISTICS& standard = from->standard;
    *count = *used = 0;  // the new block replaces the old content of the buffer
    Block block(to, count, used, capacity);
    block.add({
        {TxFrames, standard.TxFrames},
        {RxFrames, standard.RxFrames},
        {TxWords, standard.TxWords},
        {RxWords, standard.RxWords},
        {LIPCount, standard.LIPCount},
        {NOSCount, standard.NOSCount},
        {ErrorFrames, standard.ErrorFrames},
        {DumpedFrames, standard.DumpedFrames},
        {LinkFailures, standard.LinkFailureCount},
        {LossOfSync, standard.LossOfSyncCount},
        {LossOfSignal, standard.LossOfSignalCount},
        {PrimSeqProtErrs, standard.PrimitiveSeqProtocolErrCount},
        {InvalidTxWords, standard.InvalidTxWordCount},
        {InvalidCRCs, standard.InvalidCRCCount},
        {Stat1049, uint64_t{from->stat1049}},
        {Stat1056, uint64_t{from->stat1056}},
        {TxKBCount, from->txKBCount},
        {RxKBCount, from->rxKBCount},
        {TxSequences, from->txSequences},
        {RxSequences, from->rxSequences},
        {ExCountOrig, from->exCountOrig},
        {ExCountResp, from->exCountResp},
        {ActiveRPIs, from->activeRpis},
        {ActiveXRIs, from->activeXris},
        {ArbitrationTimeouts, from->arbitrationTimeouts},
        {ElasticBufOverruns, from->elasticBufOverruns},
        {LinkTransitions, from->linkTransitions},
        {PrimitiveSeqTimeouts, from->primitiveSeqTimeouts},
        {LinkStatusCount84, from->linkStatusCount84},
        {LinkStatusCount88, from->linkStatusCount88},
    });
    return block.finish();
}

// ---- Product data

namespace {
// Writes the entries of product data. Each entry consists of a key, a length byte and the data.
class ProductDataWriter {
public:
    ProductDataWriter(uint8_t* buffer, uint32_t capacity) : m_out(buffer, capacity) {}

    // Adds an entry, unless its data are empty. If fewer than minFreeBytes bytes would remain free, adds nothing, and
    // finish() will return an error.
    //
    // One free byte would be enough. But do not reduce the default value, because callers can see which buffers are too
    // small.
    void add(std::string_view key, std::string_view data, size_t minFreeBytes = 3)
    {
        if (data.empty())
            return;
        constexpr size_t LENGTH_SIZE = 1;
        m_isFull |= key.size() + LENGTH_SIZE + data.size() + minFreeBytes > m_out.remaining();
        if (m_isFull)
            return;
        m_out.bytes(key.data(), key.size());
        m_out.u8(uint8_t(data.size()));
        m_out.bytes(data.data(), data.size());
    }

    // Writes the zero byte that ends the product data. Returns RM_STATUS_ERROR_BUFFER_TOO_SMALL if an entry did not
    // fit.
    RM_STATUS finish()
    {
        m_out.u8(0);
        return m_out.ok() && !m_isFull ? RM_STATUS_OK : RM_STATUS_ERROR_BUFFER_TOO_SMALL;
    }

private:
    ByteWriter m_out;
    bool m_isFull = false;
};
}  // namespace

// Converts the product data ("VPD") of a CIM server into the format of RmProductData.h: a list of entries, which
// consist of a key, a length byte and a text.
RM_STATUS CIM_ConvertVPD(const VPDData& from, uint8_t* buffer, const uint32_t* capacity)
{
    // The keys of the five vendor fields. NIC and iSCSI functions of converged adapters use the second row, and all
    // other functions the first row.
    static constexpr const char* VENDOR_KEYS[2][5] = {{"V1", "V2", "V3", "V4", "V5"}, {"VB", "V1", "V2", "V4", "V5"}};
    static constexpr char IDENTIFIER_KEY[] = "\x82\x82";
    constexpr size_t KEY_LENGTH = 2;
    // An entry stores the length of its text in one byte. So longer texts are shortened.
    const auto text = [](const VPDData::Text& field) { return fieldText(field).substr(0, UINT8_MAX); };
    const std::string_view identifier = text(from.identifier);
    const bool isNicOrIscsi =
        identifier.find("CNA, NIC PF") != identifier.npos || identifier.find("CNA, iSCSI PF") != identifier.npos;

    ProductDataWriter entries(buffer, *capacity);
    entries.add(IDENTIFIER_KEY, identifier);
    entries.add("PN", text(from.PN));
    entries.add("SN", text(from.SN));
    entries.add("V0", text(from.V0));
    for (size_t i = 0; i < std::size(from.vendorFields); ++i)
        entries.add(VENDOR_KEYS[isNicOrIscsi][i], text(from.vendorFields[i]));
    // Further entries, whose keys are also in the record (`keywords`). The first empty keyword or value ends the list.
    //
    // After these entries, only 1 byte must remain free, and not 3 as above. Callers can see this difference, because
    // it decides which buffers are too small.
    constexpr size_t MIN_FREE_BYTES = 1;
    for (size_t i = 0; i < std::size(from.keywords) && from.keywords[i][0] && from.values[i][0]; ++i)
        if (text(from.keywords[i]).size() == KEY_LENGTH)
            entries.add(text(from.keywords[i]), text(from.values[i]), MIN_FREE_BYTES);
    return entries.finish();
}

// FRU_FIELDS lists the fields of FRUVPDData in the order in which they are stored. So each field begins at the end of
// the previous field.
RM_STATUS CIM_ConvertFRUVPD(const FRUVPDData& from, uint8_t* buffer, const uint32_t* capacity)
{
    constexpr size_t ENTRY_HEAD_SIZE = sizeof FruField::key + 1;  // the key and the length byte before each field
    static_assert(sizeof from + ENTRY_HEAD_SIZE * std::size(FRU_FIELDS) == RM_FRU_VPD_SIZE);
    ProductDataWriter entries(buffer, *capacity);
    const auto* data = reinterpret_cast<const char*>(&from);
    for (const FruField& field : FRU_FIELDS) {
        entries.add({field.key, sizeof field.key}, {data, field.length});
        data += field.length;
    }
    return entries.finish();
}
