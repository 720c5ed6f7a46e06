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

// The type of a field says how it is written. A row lives no longer than the statement that names it.
struct Row {
    template <typename Field>
    Row(uint16_t tag, const Field& field, bool isWanted = true) : tag(tag), isWanted(isWanted)
    {
        if constexpr (std::is_same_v<std::remove_extent_t<Field>, char>)
            value = fieldText(field), isText = true;
        else
            value = {reinterpret_cast<const char*>(&field), sizeof field};
    }

    uint16_t tag;
    bool isWanted;
    bool isText = false;
    std::string_view value;
};

// Goes on in a caller's block.
class Block {
public:
    Block(RM_AttributeBlock* block, uint32_t* count, uint16_t* used, uint16_t capacity)
        : m_count(count),
          m_used(used),
          m_before(std::max(*used, HEAD) - HEAD),
          m_writer(&m_added, reinterpret_cast<char*>(block) + HEAD + m_before, std::max(capacity - m_before, 0))
    {
    }

    void add(std::initializer_list<Row> rows)
    {
        for (const Row& row : rows) {
            if (row.isWanted && row.isText)
                m_writer.text(row.tag, row.value);
            else if (row.isWanted)
                m_writer.binary(row.tag, row.value.data(), row.value.size());
        }
    }

    RM_STATUS end()
    {
        *m_count += m_added;
        *m_used = uint16_t(m_before + m_writer.listLength());
        return m_writer.ok() ? RM_STATUS_OK : RM_STATUS_ERROR_BUFFER_TOO_SMALL;
    }

private:
    static constexpr uint16_t HEAD = sizeof(RM_AttributeBlock::count);

    uint32_t* const m_count;
    uint16_t* const m_used;
    const int m_before;  // bytes of entries
    uint32_t m_added = 0;
    AttributeWriter m_writer;
};

}  // namespace

static void addFcAdapter(Block& block, const HBA_ATTRIBUTES& from)
{
    constexpr uint64_t FEATURES_OF_ALL = 0x400, FEATURES_OF_NEWER = 0x4;
    const bool isOlder = from.kind == FUNCTION_TYPE_FC;
    block.add({
        {DriverFeatureList, FEATURES_OF_ALL | (isOlder ? 0 : FEATURES_OF_NEWER)},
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

static void addConvergedAdapter(Block& block, const HBA_ATTRIBUTES& from)
{
    const auto* macText = reinterpret_cast<const char*>(&from) + offsetof(HBA_ATTRIBUTES, macAddress);
    if (from.kind == FUNCTION_TYPE_FCOE)
        block.add({
            {IeeeAddress, from.ieeeAddress},
            {SpFwVersion, from.spFwVersion},
            {SpFwName, from.spFwName},
            {UlpFwVersion, from.ulpFwVersion},
            {UlpFwName, from.ulpFwName},
            {IeeeAddress, from.ieeeAddress},
            {NodeWWN, from.standard.NodeWWN},
            {NodeSymbolicName, from.standard.NodeSymbolicName},
            {FabricName, from.fabricName},
        });
    if (from.kind == FUNCTION_TYPE_NIC)
        block.add({
            {MacAddress, from.macAddress, strncmp(macText, NOT_AVAILABLE, sizeof NOT_AVAILABLE) != 0},
            {BootBiosState, from.bootBiosState},
            {VNTagState, uint32_t{from.vnTagState}, from.vnTagState != UNKNOWN_BYTE},
            {NicHbaAttr593, from.networkBootMethod},
            {NicHbaAttr592, from.networkBootMethods},
        });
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

static void addAnyAdapter(Block& block, const HBA_ATTRIBUTES& from, uint32_t family)
{
    const HBA_ADAPTERATTRIBUTES& standard = from.standard;
    const bool isOlder = from.kind == FUNCTION_TYPE_FC;
    const bool kindTellsSli =
        from.kind == FUNCTION_TYPE_FCOE || from.kind == FUNCTION_TYPE_FC_SLI4 || from.kind == FUNCTION_TYPE_FC_ZEVUDE;
    block.add({
        {SubsystemVendorId, from.subsystemVendorId, from.subsystemVendorId != UNKNOWN},
        {SliMode, from.sliMode, from.sliMode != UNKNOWN},
        {SliMode, from.kind, from.sliMode == UNKNOWN && kindTellsSli},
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
        {AttributeLevel, family},
    });
}

RM_STATUS FillHBAAttributes(const HBA_ATTRIBUTES& from, HBA_NAME port, RM_AttributeBlock* to, uint32_t* count,
                            uint16_t* used, uint16_t capacity)
{
    constexpr uint32_t NO_FAMILY = 1;
    Block block(to, count, used, capacity);
    block.add({{FunctionType, from.kind}});
    if (from.kind == FUNCTION_TYPE_FC || from.kind == FUNCTION_TYPE_FC_SLI4 || from.kind == FUNCTION_TYPE_FC_ZEVUDE)
        addFcAdapter(block, from);
    else
        addConvergedAdapter(block, from);
    const int board = RizGetBoardNumber(&port);
    addAnyAdapter(block, from, board < 0 ? NO_FAMILY : AdapterFamily(board));
    return block.end();
}

RM_STATUS FillPortAttributes(const CIM_PortAttributes& from, RM_AttributeBlock* to, uint32_t* count, uint16_t* used,
                             uint16_t capacity)
{
    const bool isFcoe = from.kind == FUNCTION_TYPE_FCOE;
    *count = *used = 0;
    Block block(to, count, used, capacity);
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
    return block.end();
}

RM_STATUS FillPortStatistics(const PORTSTATISTICS* from, RM_AttributeBlock* to, uint32_t* count, uint16_t* used,
                             uint16_t capacity)
{
    constexpr uint16_t Stat1049 = 1049, Stat1056 = 1056;  // only providers tell them
    const HBA_PORTSTATISTICS& standard = from->standard;
    *count = *used = 0;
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
    return block.end();
}

// ---- Product data

namespace {
class Entries {
public:
    Entries(uint8_t* buffer, uint32_t capacity) : m_out(buffer, capacity) {}

    // Nothing for empty data. spare: bytes that must stay free behind it.
    void add(std::string_view key, std::string_view data, size_t spare = 3)
    {
        if (data.empty())
            return;
        m_isFull |= key.size() + 1 + data.size() + spare > m_out.remaining();
        if (m_isFull)
            return;
        m_out.bytes(key.data(), key.size());
        m_out.u8(uint8_t(data.size()));
        m_out.bytes(data.data(), data.size());
    }

    RM_STATUS end()
    {
        m_out.u8(0);
        return m_out.ok() && !m_isFull ? RM_STATUS_OK : RM_STATUS_ERROR_BUFFER_TOO_SMALL;
    }

private:
    ByteWriter m_out;
    bool m_isFull = false;
};
}  // namespace

RM_STATUS CIM_ConvertVPD(const VPDData& from, uint8_t* buffer, const uint32_t* capacity)
{
    static constexpr const char* VENDOR_KEYS[2][5] = {{"V1", "V2", "V3", "V4", "V5"}, {"VB", "V1", "V2", "V4", "V5"}};
    const auto text = [](const VPDData::Text& field) { return fieldText(field).substr(0, UINT8_MAX); };
    const std::string_view identifier = text(from.identifier);
    const bool isFunction =
        identifier.find("CNA, NIC PF") != identifier.npos || identifier.find("CNA, iSCSI PF") != identifier.npos;

    Entries entries(buffer, *capacity);
    entries.add("\x82\x82", identifier);
    entries.add("PN", text(from.PN));
    entries.add("SN", text(from.SN));
    entries.add("V0", text(from.V0));
    for (size_t i = 0; i < std::size(from.vendorFields); ++i)
        entries.add(VENDOR_KEYS[isFunction][i], text(from.vendorFields[i]));
    for (size_t i = 0; i < std::size(from.keywords) && from.keywords[i][0] && from.values[i][0]; ++i)
        if (text(from.keywords[i]).size() == 2)
            entries.add(text(from.keywords[i]), text(from.values[i]), 1);
    return entries.end();
}

// The record has the fields in the order of their entries.
RM_STATUS CIM_ConvertFRUVPD(const FRUVPDData& from, uint8_t* buffer, const uint32_t* capacity)
{
    static_assert(sizeof from + 3 * std::size(FRU_FIELDS) == RM_FRU_VPD_SIZE);
    Entries entries(buffer, *capacity);
    const auto* data = reinterpret_cast<const char*>(&from);
    for (const FruField& field : FRU_FIELDS) {
        entries.add({field.key, sizeof field.key}, {data, field.length});
        data += field.length;
    }
    return entries.end();
}
