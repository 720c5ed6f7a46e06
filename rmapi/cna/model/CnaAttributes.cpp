// The attributes of a function, its port and its adapter, as they were read last.
#include <algorithm>
#include <cstdio>
#include <cstring>

#include "common/FormattedText.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/cna/model/CnaAdapter.h"

namespace {

// Kinds of functions, as bits. A NIC that carries RoCE is a NIC here.
enum Kinds : uint8_t { ISCSIS = 1, NICS = 2, FCOES = 4, ETHERNETS = ISCSIS | NICS, ALL = ETHERNETS | FCOES };

struct Objects {
    const CnaFunction& function;
    const CnaPort& port;
    const CnaAdapter& adapter;

    Kinds kind() const
    {
        return dynamic_cast<const NIC*>(&function) ? NICS : dynamic_cast<const iSCSI*>(&function) ? ISCSIS : FCOES;
    }
    const NIC& nic() const { return static_cast<const NIC&>(function); }
    const iSCSI& iscsi() const { return static_cast<const iSCSI&>(function); }
    uint32_t word(size_t place) const { return port.m_Properties[place]; }
    uint64_t words(size_t high, size_t low) const { return uint64_t{word(high)} << 32 | word(low); }
};

std::optional<Objects> objectsOf(const CnaFunction* function)
{
    if (!function || !function->m_pAdapter || !function->m_pPort)
        return std::nullopt;
    return Objects{*function, *function->m_pPort, *function->m_pAdapter};
}

// A tag can have a row for each kind of function. Kinds without one get the status of its first row, and no value.
template <typename Value>
struct Row {
    uint32_t tag;
    Kinds kinds;
    Value (*source)(const Objects&);  // runs under the lock of the fields
    RM_STATUS otherKinds = RM_STATUS_OK;
};
#define FROM(...) [](const Objects& of [[maybe_unused]]) -> Value { return __VA_ARGS__; }

template <typename Value, size_t N>
RM_STATUS lookUp(const Row<Value> (&rows)[N], const Objects& objects, uint32_t tag, std::optional<Value>& value)
{
    const Row<Value>* first = std::ranges::find(rows, tag, &Row<Value>::tag);
    const Row<Value>* row = std::find_if(first, std::end(rows), [&](const Row<Value>& each) {
        return each.tag == tag && (each.kinds & objects.kind());
    });
    if (row == std::end(rows))
        return first == std::end(rows) ? RM_STATUS_ERROR : first->otherKinds;
    const auto fields = lockFields(&objects.adapter);
    value = row->source(objects);
    return RM_STATUS_OK;
}

template <typename Value, size_t N>
RM_STATUS copyNumber(const Row<Value> (&rows)[N], const Objects& objects, uint32_t tag, Value* output)
{
    std::optional<Value> value;
    const RM_STATUS status = lookUp(rows, objects, tag, value);
    if (value)
        *output = *value;
    return status;
}

namespace texts {
using Value = std::string;
constexpr Row<Value> ATTRIBUTES[] = {
    {Manufacturer, ALL, FROM(of.adapter.m_Manufacturer)},
    {SerialNumber, ALL, FROM(of.adapter.m_SerialNumber)},
    {Model, ALL, FROM(of.adapter.m_ModelNumber)},
    {ModelDescription, ALL, FROM(of.adapter.m_Description)},
    {BootCodeVersion, ALL, FROM(of.adapter.m_BootCodeVersion)},
    {FirmwareVersion, ALL, FROM(of.adapter.m_ActiveFWVersion)},
    {OperationalName, ALL, FROM(of.adapter.m_ActiveFWVersion)},
    {BootBiosVersion, ALL, FROM(of.adapter.m_BIOSVersion)},
    {IPLFilename, ALL, FROM(of.adapter.m_VersionTexts[0])},
    {NCSIVersion, ALL, FROM(of.adapter.m_VersionTexts[1])},
    {FCoEUniversalVersion, ALL, FROM(of.adapter.m_VersionTexts[2])},
    {FCoEx86BIOSVersion, ALL, FROM(of.adapter.m_VersionTexts[3])},
    {FCoEEFIVersion, ALL, FROM(of.adapter.m_VersionTexts[4])},
    {FCoEFCODEVersion, ALL, FROM(of.adapter.m_VersionTexts[5])},
    {UEFIBIOSVersion, ALL, FROM(of.adapter.m_VersionTexts[6])},
    {UEFINICVersion, ALL, FROM(of.adapter.m_VersionTexts[7])},
    {UEFIFCODEVersion, ALL, FROM(of.adapter.m_VersionTexts[8])},
    {UEFIiSCSIVersion, ALL, FROM(of.adapter.m_VersionTexts[9])},
    {CnaPortText845, ALL, FROM(of.adapter.m_VersionTexts[10])},
    {CnaPortText846, ALL, FROM(of.adapter.m_VersionTexts[11])},
    {CnaHbaAttr596, ALL, FROM(of.adapter.m_VersionTexts[12])},
    {PCIExpressLinkSpeed, ALL, FROM(of.adapter.m_PcieLinkSpeed)},
    {PCIExpressBusWidth, ALL, FROM(of.adapter.m_PcieBusWidth)},
    {AdapterIdString, ALL, FROM(of.adapter.m_PortNames)},
    {FirmwareVersionOnFlash, ALL, FROM(of.adapter.m_FWVersionOnFlash)},
    {NicHbaAttr567, NICS, FROM(of.adapter.m_PortControllerName)},
    {NicHbaAttr568, NICS, FROM(of.adapter.m_ControllerType)},
    {NicHbaAttr569, NICS, FROM(of.adapter.m_ProtocolSupported)},

    {DriverName, ETHERNETS, FROM(of.function.m_DriverName)},
    {DriverVersion, ETHERNETS, FROM(of.function.m_DriverVersion)},
    {CnaPortText804, ETHERNETS, FROM(of.function.m_PermanentMACAddress)},
    {MacAddressText, ETHERNETS, FROM(of.function.m_MACAddress)},
    {CnaPortText819, ETHERNETS, FROM(of.function.m_vNIC_Name)},
    {NicHbaAttr592, NICS, FROM(of.nic().m_AvailNetBootTypes)},
    {NicHbaAttr593, NICS, FROM(of.nic().m_NetworkBootType)},
    {NicPortText803, NICS, FROM(of.nic().m_IfName)},
    {NicPortText808, NICS, FROM(of.nic().m_NicTexts[0])},
    {NicPortText809, NICS, FROM(of.nic().m_NicTexts[1])},
    {NicPortText807, NICS, FROM(of.nic().m_NicTexts[2])},
    {NicPortText806, NICS, FROM(of.nic().m_NicTexts[3])},
    {NicPortText810, NICS, FROM(of.nic().m_NicTexts[4])},
    {NicPortText811, NICS, FROM(of.nic().m_NicTexts[5])},
    {NicPortText812, NICS, FROM(of.nic().m_NicTexts[6])},
    {NicPortText813, NICS, FROM(of.nic().m_NicTexts[7])},
    {NicPortText814, NICS, FROM(of.nic().m_NicTexts[8])},
    {NicPortText843, NICS, FROM(of.nic().m_NicTexts[9])},
    {NicPortText844, NICS, FROM(of.nic().m_NicTexts[10])},
    {NicPortText857, NICS, FROM(of.nic().m_NicTexts[11])},

    {CnaPortText842, ALL, FROM(of.port.m_PortInfoText)},
    {CnaPortText847, ALL, FROM(of.port.m_SpeedTexts[0])},
    {CnaPortText848, ALL, FROM(of.port.m_SpeedTexts[1])},
    {ForcedLinkSpeed, ALL, FROM(of.port.m_SpeedTexts[2])},
};
}  // namespace texts

uint32_t ownLinkState(const Objects& of)
{
    return of.kind() == FCOES ? of.port.m_FCoEPortState : of.function.m_LogicalLinkStatus;
}

namespace numbers {
using Value = uint32_t;
constexpr uint32_t SPEED_10G = 4;
constexpr Row<Value> ATTRIBUTES[] = {
    {VendorId, ETHERNETS, FROM(of.function.m_VendorId)},
    {NumberOfPorts, ISCSIS, FROM(Value(of.adapter.m_iSCSIs.size()))},
    {NumberOfPorts, NICS, FROM(Value(of.adapter.m_NICs.size()))},
    {DeviceId, ETHERNETS, FROM(of.function.m_DevId)},
    {FamilyCode, ETHERNETS, FROM(of.function.m_DevId)},
    {BootBiosState, NICS, FROM(of.nic().m_NetworkBootState)},
    {HBATemperature, ALL, FROM(of.adapter.m_Temperature)},
    {PciBusNumber, ETHERNETS, FROM(of.function.m_PciBus)},
    {SubsystemDeviceId, ETHERNETS, FROM(of.function.m_SubDeviceId)},
    {CnaHbaAttr558, ETHERNETS, FROM(of.function.m_InstanceNumber)},
    {CnaHbaAttr558, FCOES, FROM(of.port.m_InstanceNumber)},
    {CnaHbaAttr559, ETHERNETS, FROM(of.function.m_PortName)},
    {CnaHbaAttr559, FCOES, FROM(of.port.m_PortName)},
    {PciFunctionNumber, ETHERNETS, FROM(of.function.m_PciFunc)},
    {SubsystemVendorId, ETHERNETS, FROM(of.function.m_SubVendorId)},
    {FirmwareStatus, ALL, FROM(of.adapter.m_FirmwareStatus)},
    {NicHbaAttr570, NICS, FROM(of.adapter.m_MaxSupportedController)},
    {RevisionId, ALL, FROM(of.function.m_RevisionId)},
    {CnaHbaAttr595, ETHERNETS, FROM(of.function.m_PortNumber)},
    {CnaHbaAttr595, FCOES, FROM(of.port.m_PortNumber)},
    {OemIndicator, ALL, FROM(Value(of.adapter.m_OemIndicator))},

    {PortState, ALL, FROM(of.port.m_PortState ? ownLinkState(of) : Value(CNA_LINK_PORT_DISABLED))},
    {PortSupportedSpeed, ISCSIS, FROM(of.iscsi().m_PortMaxSpeed), RM_STATUS_ERROR},
    {PortSupportedSpeed, NICS, FROM(SPEED_10G)},
    {CnaPortAttr784, ETHERNETS, FROM(of.function.m_MaxMTUSize)},
    {CnaPortAttr785, ISCSIS, FROM(of.iscsi().m_LDTO), RM_STATUS_ERROR},
    {CnaPortAttr786, ISCSIS, FROM(of.iscsi().m_DefaultETO), RM_STATUS_ERROR},
    {CnaPortAttr801, ISCSIS, FROM(of.iscsi().m_MaxCDBLength), RM_STATUS_ERROR},
    {NicPortAttr805, NICS, FROM(of.nic().m_CurrentMTUSize)},
    {CnaPortAttr818, ETHERNETS, FROM(of.function.m_vNIC_Enabled)},
    {CnaPortAttr820, ETHERNETS, FROM(of.function.m_OuterVLANID)},
    {SriovState, NICS, FROM(of.nic().m_SRIOVEnable), RM_STATUS_ERROR_NOT_SUPPORTED},
    {IscsiBootBiosState, ISCSIS, FROM(of.iscsi().m_iSCSIBIOSEnable), RM_STATUS_ERROR},
    {VepaState, NICS, FROM(of.nic().m_VEPAState)},
    {CnaPortAttr866, ALL, FROM(Value(of.port.m_InterfaceKind))},

    {CnaPortAttr850, ALL, FROM(of.word(PORT_WORD_SPEED_MODE))},
    {CnaPortStat826, ALL, FROM(of.word(3))},
    {CnaPortStat825, ALL, FROM(of.word(5))},
    {CnaPortStat824, ALL, FROM(of.word(8))},
    {CnaPortStat840, ALL, FROM(of.word(10))},
    {CnaPortStat841, ALL, FROM(of.word(12))},
    {CnaPortStat833, ALL, FROM(of.word(15))},
    {CnaPortStat834, ALL, FROM(of.word(16))},
    {CnaPortStat835, ALL, FROM(of.word(17))},
    {CnaPortStat836, ALL, FROM(of.word(18))},
    {CnaPortStat827, ALL, FROM(of.word(23))},
    {CnaPortStat828, ALL, FROM(of.word(24))},
    {CnaPortStat829, ALL, FROM(of.word(25))},
    {CnaPortStat830, ALL, FROM(of.word(26))},
    {CnaPortStat831, ALL, FROM(of.word(27))},
    {CnaPortStat839, ALL, FROM(of.word(28))},
    {CnaPortStat855, ALL, FROM(of.word(29))},
    {CnaStat1060, ALL, FROM(of.word(30))},
    {CnaStat1061, ALL, FROM(of.word(31))},
    {CnaStat1062, ALL, FROM(of.word(32))},
    {CnaStat1064, ALL, FROM(of.word(36))},
};
}  // namespace numbers

namespace wide {
using Value = uint64_t;
constexpr Row<Value> ATTRIBUTES[] = {
    {CnaPortStat832, ALL, FROM(of.words(13, 14))},
    {CnaPortStat837, ALL, FROM(of.words(19, 20))},
    {CnaPortStat838, ALL, FROM(of.words(21, 22))},
    {CnaStat1063, ALL, FROM(of.words(35, 34))},
};
}  // namespace wide

#undef FROM

// ---- Speeds as texts

constexpr uint32_t MBIT_PER_GBIT = 1000;
constexpr uint16_t NO_LIMIT = 0xFFFF;

std::string rateText(float mbit, int digitsOfGbit)
{
    return mbit >= MBIT_PER_GBIT ? formatText("%.*g Gbit/sec", digitsOfGbit, mbit / MBIT_PER_GBIT)
                                 : formatText("%g Mbit/sec", mbit);
}

// Of a vNIC.
std::string bandwidthText(const Objects& of, bool isMaximum, uint32_t room)
{
    constexpr uint32_t MBIT_PER_UNIT = 10, LONGEST = 20;
    if (of.kind() == FCOES || (of.kind() == ISCSIS && room <= LONGEST))
        return "N/A";
    const uint32_t units = copyUnderLock(&of.adapter, isMaximum ? of.function.m_MaxBandwidth : of.function.m_MinBandwidth);
    if (isMaximum && (units == 0 || units == NO_LIMIT || units == CNA_UNKNOWN))
        return "No Limit";
    if (units < MBIT_PER_GBIT / MBIT_PER_UNIT)
        return std::to_string(units * MBIT_PER_UNIT) + " Mbit/sec";
    return formatText("%.2f Gbit/sec", float(units) * MBIT_PER_UNIT / MBIT_PER_GBIT);
}

std::optional<std::string> nicSpeedText(const NIC& nic, uint32_t id)
{
    constexpr uint32_t MBIT_PER_UNIT = 100;
    const auto fields = lockFields(nic.m_pAdapter);
    const uint32_t mbit = (id == MaxBandwidthText ? nic.m_MaxBitsPerSec : nic.m_MinBitsPerSec) * MBIT_PER_UNIT;
    if (id == PortSpeedText || (id == MaxBandwidthText && mbit == 0))
        return nic.m_PortSpeedText;
    if (id == MaxBandwidthText || id == MinBandwidthText)
        return rateText(float(mbit), 4);
    return std::nullopt;
}

std::string qosSpeedText(const FCoE& fcoe)
{
    constexpr uint32_t MBIT_PER_UNIT = 10;
    KdlQosLinkSpeed qos{};
    if (const int failed = KDL_GetQoSLinkSpeed(fcoe.m_BoardNum, &qos)) {
        logEntry(fcoe.m_pLog, "[GetPortSpeed] KDL_GetQoSLinkSpeed failed. returnStat=", failed);
        return MAL_NOT_AVAILABLE;
    }
    return qos.speed == NO_LIMIT ? "No Limit" : rateText(float(qos.speed * MBIT_PER_UNIT), 2);
}

// ---- Values that are not cut to the caller's room

RM_STATUS copyWhole(const void* value, size_t length, char* to, uint32_t room)
{
    if (length > room)
        return RM_STATUS_ERROR;
    memcpy(to, value, length);
    return RM_STATUS_OK;
}

// The MAC address within the name that an FCoE port was delivered with.
HBA_NAME ieeeAddressOf(const HbaPort& port)
{
    constexpr size_t BEFORE_MAC = 2;
    HBA_NAME address{};
    std::copy(port.m_DefaultWWPN.wwn + BEFORE_MAC, std::end(port.m_DefaultWWPN.wwn), address.wwn);
    return address;
}

RM_STATUS interfaceValue(const Objects& of, uint32_t tag, uint32_t* value)
{
    constexpr int UNKNOWN = 0, SFP = 3, SFP_PLUS = 4, QSFP = 11;
    const auto fields = lockFields(&of.adapter);
    const int type = MapInterfaceType(of.port.m_InterfaceType.c_str());
    if (tag == CnaPortAttr852 && of.port.m_InterfaceType.empty())
        return RM_STATUS_ERROR;
    if (tag == CnaPortAttr852)
        *value = uint32_t(type);
    else if (type != UNKNOWN)  // only a cage takes a cable whose length counts
        *value = type == SFP || type == SFP_PLUS || type == QSFP ? of.word(PORT_WORD_CABLE_LENGTH) : CNA_UNKNOWN;
    return RM_STATUS_OK;
}

}  // namespace

RM_STATUS CRizCNAMgmt::GetCNAAttrString(HBA_NAME name, uint32_t tag, char* text, uint32_t size)
{
    const std::optional<Objects> objects = objectsOf(GetCnaFunction(name));
    if (!text || !objects || size > MAL_TEXT_SIZE)
        return RM_STATUS_ERROR;
    const bool isFcoe = objects->kind() == FCOES;
    std::optional<std::string> value;
    switch (tag) {
        case PortWWN: {
            const HBA_NAME own = objects->function.Name();
            return isFcoe ? RM_STATUS_OK : copyWhole(&own, sizeof own, text, size);
        }
        case IeeeAddress: {
            const HbaPort* port = isFcoe ? m_pFeatureList->GetHbaPortObject(name) : nullptr;
            return port ? copyWhole(ieeeAddressOf(*port).wwn, sizeof(HBA_NAME), text, size) : RM_STATUS_OK;
        }
        case CnaPortText821:
        case CnaPortText822:
            value = bandwidthText(*objects, tag == CnaPortText822, size);
            return copyWhole(value->c_str(), value->size() + 1, text, size);
        case HardwareVersion:
            value = getHWRevFromPCIRegs(name);
            break;
        default:
            if (const RM_STATUS failed = lookUp(texts::ATTRIBUTES, *objects, tag, value))
                return failed;
    }
    if (tag == AdapterIdString && value->empty())
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    if (tag >= CnaPortText847 && tag <= ForcedLinkSpeed)
        std::fill_n(text, size, '\0');
    if (value)
        snprintf(text, size, "%s", value->c_str());
    return RM_STATUS_OK;
}

// A port that its functions share can be up although the service does not say so.
uint32_t CRizCNAMgmt::ReadPortLinkState(HBA_NAME name, const CnaFunction& function)
{
    const Objects of = *objectsOf(&function);
    auto fields = lockFields(&of.adapter);
    if (of.port.m_PortState == 0)
        return CNA_LINK_PORT_DISABLED;
    const uint32_t physical = of.port.m_PhysicalLinkStatus;
    const bool isOwnUp = ownLinkState(of) == CNA_LINK_UP;
    fields.unlock();

    const bool hasChannels = of.port.m_NICCount > 1;
    if (physical == CNA_LINK_UP || (isOwnUp && (hasChannels || of.kind() == FCOES)))
        return CNA_LINK_UP;
    const bool siblingsCount = hasChannels || (of.kind() == NICS && !isOwnUp && of.port.m_FCoECount > 0);
    return siblingsCount && isLinkUpOnAnySiblingPortFuncs(name) ? uint32_t(CNA_LINK_UP) : physical;
}

RM_STATUS CRizCNAMgmt::GetCNAAttrInt32(HBA_NAME name, uint32_t tag, uint32_t* value)
{
    const std::optional<Objects> objects = objectsOf(GetCnaFunction(name));
    if (!value || !objects)
        return RM_STATUS_ERROR;
    switch (tag) {
        case FunctionType:
        case CNAType:
            *value = objects->function.GetCNAType();
            return RM_STATUS_OK;
        case PhysicalPortState:
            *value = ReadPortLinkState(name, objects->function);
            return RM_STATUS_OK;
        case CnaPortAttr851:
        case CnaPortAttr852:
            return interfaceValue(*objects, tag, value);
        case VNTagState:
            return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
        case HBATemperature:
            if (objects->adapter.IsSecondGeneration())
                return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
            break;
        case SriovState:
        case VepaState:
            if (objects->kind() == NICS &&
                (copyUnderLock(&objects->adapter, objects->nic().m_SRIOVEnable) == MAL_STATE_UNKNOWN ||
                 !m_pFeatureList->IsSriovSupportedByOs()))
                return RM_STATUS_ERROR_NOT_SUPPORTED;
            break;
    }
    return copyNumber(numbers::ATTRIBUTES, *objects, tag, value);
}

RM_STATUS CRizCNAMgmt::GetCNAAttrInt64(HBA_NAME name, uint32_t tag, uint64_t* value)
{
    const std::optional<Objects> objects = objectsOf(GetCnaFunction(name));
    return value && objects ? copyNumber(wide::ATTRIBUTES, *objects, tag, value) : RM_STATUS_ERROR;
}

std::string CRizCNAMgmt::ReadFcoeSpeedText(HBA_NAME name, const CnaFunction& function)
{
    const CnaPort* port = function.m_pPort;
    const CnaAdapter* adapter = function.m_pAdapter;
    if (!port || copyUnderLock(adapter, port->m_PortState) == 0 || copyUnderLock(adapter, port->m_FCoEPortState) != CNA_LINK_UP)
        return MAL_NOT_AVAILABLE;
    RefreshCNAAttrs(name, CNA_GROUP_PHYSICAL);
    return formatLinkSpeed(copyUnderLock(adapter, port->m_LinkSpeedText)).value_or(MAL_NOT_AVAILABLE);
}

RM_STATUS CRizCNAMgmt::GetPortSpeed(HBA_NAME name, char* text, uint32_t id, uint32_t*)
{
    constexpr size_t ROOM = 255;
    if (!text)
        return RM_STATUS_ERROR;
    const CnaFunction* function = GetCnaFunction(name);
    const auto* iscsi = dynamic_cast<const iSCSI*>(function);
    const auto* fcoe = dynamic_cast<const FCoE*>(function);
    std::optional<std::string> speed;
    if (const auto* nic = dynamic_cast<const NIC*>(function))
        speed = nicSpeedText(*nic, id);
    else if (iscsi && id == PortSpeedText)
        speed = copyUnderLock(iscsi->m_pAdapter, iscsi->m_PortSpeedText);
    else if (fcoe && id == PortSpeedText)
        speed = ReadFcoeSpeedText(name, *fcoe);
    else if (fcoe && id == MaxBandwidthText)
        speed = qosSpeedText(*fcoe);
    if (!speed)
        return RM_STATUS_ERROR_NOT_SUPPORTED;
    snprintf(text, ROOM, "%s", speed->c_str());
    return RM_STATUS_OK;
}

std::string CRizCNAMgmt::getHWRevFromPCIRegs(HBA_NAME name)
{
    constexpr std::pair<uint8_t, const char*> DIREZOV_REVISIONS[] = {{0x00, "A0"}, {0x10, "B0"}, {0x30, "P3"}};
    const CnaFunction* function = GetCnaFunction(name);
    if (!function || !function->m_pAdapter)
        return "Unknown";
    const CnaAdapter& adapter = *function->m_pAdapter;
    const auto fields = lockFields(&adapter);
    const uint8_t revision = function->m_RevisionId;
    if (!adapter.m_bDirezov)
        return joinAsText("E", adapter.m_Generation, " ", char('A' + (revision >> 4)), formatHexNumber(revision & 0xF));
    for (const auto& [known, text] : DIREZOV_REVISIONS)
        if (revision == known)
            return text;
    return "0x" + formatHexNumber(revision);
}
