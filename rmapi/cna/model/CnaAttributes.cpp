// Returns attributes of a function, its port and its adapter, as they were last read from the adapter.
#include <algorithm>
#include <cstdio>
#include <cstring>

#include "HbaApi.h"
#include "common/FormattedText.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/cna/model/CnaAdapter.h"

namespace {

// The kinds of functions, as bits. An attribute can exist for several kinds. NICS includes the functions for RoCE.
enum Kinds : uint8_t { ISCSIS = 1, NICS = 2, FCOES = 4, ETHERNETS = ISCSIS | NICS, ALL = ETHERNETS | FCOES };

// The objects that contain the attributes of a function: the function itself, its port and its adapter.
struct Objects {
    const CnaFunction& function;
    const CnaPort& port;
    const CnaAdapter& adapter;

    Kinds kind() const
    {
        if (dynamic_cast<const NIC*>(&function))
            return NICS;
        return dynamic_cast<const iSCSI*>(&function) ? ISCSIS : FCOES;
    }
    const NIC& nic() const { return static_cast<const NIC&>(function); }
    const iSCSI& iscsi() const { return static_cast<const iSCSI&>(function); }
    uint32_t word(size_t index) const { return port.m_Properties[index]; }
    uint64_t words(size_t high, size_t low) const { return uint64_t{word(high)} << 32 | word(low); }
};

std::optional<Objects> findFunctionPortAndAdapter(const CnaFunction* function)
{
    if (!function || !function->m_pAdapter || !function->m_pPort)
        return std::nullopt;
    return Objects{*function, *function->m_pPort, *function->m_pAdapter};
}

// Says where the value of an attribute comes from. An attribute has several rows if its value comes from different
// members for different kinds of functions.
template <typename Value>
struct Row {
    uint32_t tag;
    Kinds kinds;                      // the row applies to these kinds of functions
    Value (*source)(const Objects&);  // returns the value; the caller must hold the lock of the adapter
    // The status for a function whose kind is in no row of this attribute. If an attribute has several rows, set this
    // member in the first of them.
    RM_STATUS statusForOtherKinds = RM_STATUS_OK;
};
// Makes the `source` of a row: a function that returns this value.
#define FROM(...) [](const Objects& objects [[maybe_unused]]) -> Value { return __VA_ARGS__; }

// Finds the row for an attribute and this kind of function, and stores its value. Returns RM_STATUS_ERROR if there is
// no attribute with this tag. `value` remains empty if no row applies.
template <typename Value, size_t N>
RM_STATUS findAttributeValue(const Row<Value> (&rows)[N], const Objects& objects, uint32_t tag,
                             std::optional<Value>& value)
{
    // An attribute can have several rows, for different kinds of functions. Its first row also contains the status for
    // the kinds that have no row.
    const Row<Value>* first = std::ranges::find(rows, tag, &Row<Value>::tag);
    const Row<Value>* row = std::find_if(first, std::end(rows), [&](const Row<Value>& each) {
        return each.tag == tag && (each.kinds & objects.kind());
    });
    if (row == std::end(rows))
        return first == std::end(rows) ? RM_STATUS_ERROR : first->statusForOtherKinds;
    const auto lock = lockFields(&objects.adapter);
    value = row->source(objects);
    return RM_STATUS_OK;
}

template <typename Value, size_t N>
RM_STATUS copyNumberAttribute(const Row<Value> (&rows)[N], const Objects& objects, uint32_t tag, Value* output)
{
    std::optional<Value> value;
    const RM_STATUS status = findAttributeValue(rows, objects, tag, value);
    if (value)
        *output = *value;
    return status;
}

namespace texts {
using Value = std::string;
constexpr Row<Value> ATTRIBUTES[] = {
    {Manufacturer, ALL, FROM(objects.adapter.m_Manufacturer)},
    {SerialNumber, ALL, FROM(objects.adapter.m_SerialNumber)},
    {Model, ALL, FROM(objects.adapter.m_ModelNumber)},
    {ModelDescription, ALL, FROM(objects.adapter.m_Description)},
    {BootCodeVersion, ALL, FROM(objects.adapter.m_BootCodeVersion)},
    {FirmwareVersion, ALL, FROM(objects.adapter.m_ActiveFWVersion)},
    {OperationalName, ALL, FROM(objects.adapter.m_ActiveFWVersion)},
    {BootBiosVersion, ALL, FROM(objects.adapter.m_BIOSVersion)},
    {IPLFilename, ALL, FROM(objects.adapter.m_VersionTexts[VERSION_TEXT_IPL_FILE_NAME])},
    {NCSIVersion, ALL, FROM(objects.adapter.m_VersionTexts[VERSION_TEXT_NCSI])},
    {FCoEUniversalVersion, ALL, FROM(objects.adapter.m_VersionTexts[VERSION_TEXT_FCOE_UNIVERSAL])},
    {FCoEx86BIOSVersion, ALL, FROM(objects.adapter.m_VersionTexts[VERSION_TEXT_FCOE_X86_BIOS])},
    {FCoEEFIVersion, ALL, FROM(objects.adapter.m_VersionTexts[VERSION_TEXT_FCOE_EFI])},
    {FCoEFCODEVersion, ALL, FROM(objects.adapter.m_VersionTexts[VERSION_TEXT_FCOE_FCODE])},
    {UEFIBIOSVersion, ALL, FROM(objects.adapter.m_VersionTexts[VERSION_TEXT_UEFI_BIOS])},
    {UEFINICVersion, ALL, FROM(objects.adapter.m_VersionTexts[VERSION_TEXT_UEFI_NIC])},
    {UEFIFCODEVersion, ALL, FROM(objects.adapter.m_VersionTexts[VERSION_TEXT_UEFI_FCODE])},
    {UEFIiSCSIVersion, ALL, FROM(objects.adapter.m_VersionTexts[VERSION_TEXT_UEFI_ISCSI])},
    {CnaPortText845, ALL, FROM(objects.adapter.m_VersionTexts[VERSION_TEXT_PHY_CONFIGURATION])},
    {CnaPortText846, ALL, FROM(objects.adapter.m_VersionTexts[VERSION_TEXT_PHY_FIRMWARE])},
    {CnaHbaAttr596, ALL, FROM(objects.adapter.m_VersionTexts[VERSION_TEXT_PXE_BIOS])},
    {PCIExpressLinkSpeed, ALL, FROM(objects.adapter.m_PcieLinkSpeed)},
    {PCIExpressBusWidth, ALL, FROM(objects.adapter.m_PcieBusWidth)},
    {AdapterIdString, ALL, FROM(objects.adapter.m_PortNames)},
    {FirmwareVersionOnFlash, ALL, FROM(objects.adapter.m_FWVersionOnFlash)},
    {NicHbaAttr567, NICS, FROM(objects.adapter.m_PortControllerName)},
    {NicHbaAttr568, NICS, FROM(objects.adapter.m_ControllerType)},
    {NicHbaAttr569, NICS, FROM(objects.adapter.m_ProtocolSupported)},

    {DriverName, ETHERNETS, FROM(objects.function.m_DriverName)},
    {DriverVersion, ETHERNETS, FROM(objects.function.m_DriverVersion)},
    {CnaPortText804, ETHERNETS, FROM(objects.function.m_PermanentMACAddress)},
    {MacAddressText, ETHERNETS, FROM(objects.function.m_MACAddress)},
    {CnaPortText819, ETHERNETS, FROM(objects.function.m_vNIC_Name)},
    {NicHbaAttr592, NICS, FROM(objects.nic().m_AvailNetBootTypes)},
    {NicHbaAttr593, NICS, FROM(objects.nic().m_NetworkBootType)},
    {NicPortText803, NICS, FROM(objects.nic().m_IfName)},
    {NicPortText808, NICS, FROM(objects.nic().m_NicTexts[0])},
    {NicPortText809, NICS, FROM(objects.nic().m_NicTexts[1])},
    {NicPortText807, NICS, FROM(objects.nic().m_NicTexts[2])},
    {NicPortText806, NICS, FROM(objects.nic().m_NicTexts[3])},
    {NicPortText810, NICS, FROM(objects.nic().m_NicTexts[4])},
    {NicPortText811, NICS, FROM(objects.nic().m_NicTexts[5])},
    {NicPortText812, NICS, FROM(objects.nic().m_NicTexts[6])},
    {NicPortText813, NICS, FROM(objects.nic().m_NicTexts[7])},
    {NicPortText814, NICS, FROM(objects.nic().m_NicTexts[8])},
    {NicPortText843, NICS, FROM(objects.nic().m_NicTexts[9])},
    {NicPortText844, NICS, FROM(objects.nic().m_NicTexts[10])},
    {NicPortText857, NICS, FROM(objects.nic().m_NicTexts[11])},

    {CnaPortText842, ALL, FROM(objects.port.m_PortInfoText)},
    {CnaPortText847, ALL, FROM(objects.port.m_SpeedTexts[SPEED_TEXT_NEGOTIATED])},
    {CnaPortText848, ALL, FROM(objects.port.m_SpeedTexts[SPEED_TEXT_FORCED])},
    {ForcedLinkSpeed, ALL, FROM(objects.port.m_SpeedTexts[SPEED_TEXT_CONFIGURED])},
};
}  // namespace texts

// Returns the state of the function's own link: HBA_PORTSTATE_… for an FCoE function, and otherwise a CnaLinkStatus.
// Both have the same numbers for "up" and "down".
uint32_t getFunctionLinkState(const Objects& objects)
{
    return objects.kind() == FCOES ? objects.port.m_FCoEPortState : objects.function.m_LogicalLinkStatus;
}

namespace numbers {
using Value = uint32_t;
constexpr uint32_t SPEED_10G = 4;  // the value of PortSupportedSpeed for 10 Gbit/s
constexpr Row<Value> ATTRIBUTES[] = {
    {VendorId, ETHERNETS, FROM(objects.function.m_VendorId)},
    {NumberOfPorts, ISCSIS, FROM(Value(objects.adapter.m_iSCSIs.size()))},
    {NumberOfPorts, NICS, FROM(Value(objects.adapter.m_NICs.size()))},
    {DeviceId, ETHERNETS, FROM(objects.function.m_DevId)},
    {FamilyCode, ETHERNETS, FROM(objects.function.m_DevId)},
    {BootBiosState, NICS, FROM(objects.nic().m_NetworkBootState)},
    {HBATemperature, ALL, FROM(objects.adapter.m_Temperature)},
    {PciBusNumber, ETHERNETS, FROM(objects.function.m_PciBus)},
    {SubsystemDeviceId, ETHERNETS, FROM(objects.function.m_SubDeviceId)},
    {CnaHbaAttr558, ETHERNETS, FROM(objects.function.m_InstanceNumber)},
    {CnaHbaAttr558, FCOES, FROM(objects.port.m_InstanceNumber)},
    {CnaHbaAttr559, ETHERNETS, FROM(objects.function.m_PortName)},
    {CnaHbaAttr559, FCOES, FROM(objects.port.m_PortName)},
    {PciFunctionNumber, ETHERNETS, FROM(objects.function.m_PciFunc)},
    {SubsystemVendorId, ETHERNETS, FROM(objects.function.m_SubVendorId)},
    {FirmwareStatus, ALL, FROM(objects.adapter.m_FirmwareStatus)},
    {NicHbaAttr570, NICS, FROM(objects.adapter.m_MaxSupportedController)},
    {RevisionId, ALL, FROM(objects.function.m_RevisionId)},
    {CnaHbaAttr595, ETHERNETS, FROM(objects.function.m_PortNumber)},
    {CnaHbaAttr595, FCOES, FROM(objects.port.m_PortNumber)},
    {OemIndicator, ALL, FROM(Value(objects.adapter.m_OemIndicator))},

    {PortState, ALL, FROM(objects.port.m_PortState ? getFunctionLinkState(objects) : Value(CNA_LINK_PORT_DISABLED))},
    {PortSupportedSpeed, ISCSIS, FROM(objects.iscsi().m_PortMaxSpeed), RM_STATUS_ERROR},
    {PortSupportedSpeed, NICS, FROM(SPEED_10G)},
    {CnaPortAttr784, ETHERNETS, FROM(objects.function.m_MaxMTUSize)},
    {CnaPortAttr785, ISCSIS, FROM(objects.iscsi().m_LDTO), RM_STATUS_ERROR},
    {CnaPortAttr786, ISCSIS, FROM(objects.iscsi().m_DefaultETO), RM_STATUS_ERROR},
    {CnaPortAttr801, ISCSIS, FROM(objects.iscsi().m_MaxCDBLength), RM_STATUS_ERROR},
    {NicPortAttr805, NICS, FROM(objects.nic().m_CurrentMTUSize)},
    {CnaPortAttr818, ETHERNETS, FROM(objects.function.m_vNIC_Enabled)},
    {CnaPortAttr820, ETHERNETS, FROM(objects.function.m_OuterVLANID)},
    {SriovState, NICS, FROM(objects.nic().m_SRIOVEnable), RM_STATUS_ERROR_NOT_SUPPORTED},
    {IscsiBootBiosState, ISCSIS, FROM(objects.iscsi().m_iSCSIBIOSEnable), RM_STATUS_ERROR},
    {VepaState, NICS, FROM(objects.nic().m_VEPAState)},
    {CnaPortAttr866, ALL, FROM(Value(objects.port.m_InterfaceKind))},

    // The numbers are indexes in CnaPort::m_Properties. Most of these elements have no names.
    {CnaPortAttr850, ALL, FROM(objects.word(PORT_WORD_SPEED_MODE))},
    {CnaPortStat826, ALL, FROM(objects.word(3))},
    {CnaPortStat825, ALL, FROM(objects.word(5))},
    {CnaPortStat824, ALL, FROM(objects.word(8))},
    {CnaPortStat840, ALL, FROM(objects.word(10))},
    {CnaPortStat841, ALL, FROM(objects.word(12))},
    {CnaPortStat833, ALL, FROM(objects.word(15))},
    {CnaPortStat834, ALL, FROM(objects.word(16))},
    {CnaPortStat835, ALL, FROM(objects.word(17))},
    {CnaPortStat836, ALL, FROM(objects.word(18))},
    {CnaPortStat827, ALL, FROM(objects.word(23))},
    {CnaPortStat828, ALL, FROM(objects.word(24))},
    {CnaPortStat829, ALL, FROM(objects.word(25))},
    {CnaPortStat830, ALL, FROM(objects.word(26))},
    {CnaPortStat831, ALL, FROM(objects.word(27))},
    {CnaPortStat839, ALL, FROM(objects.word(28))},
    {CnaPortStat855, ALL, FROM(objects.word(29))},
    {CnaStat1060, ALL, FROM(objects.word(30))},
    {CnaStat1061, ALL, FROM(objects.word(31))},
    {CnaStat1062, ALL, FROM(objects.word(32))},
    {CnaStat1064, ALL, FROM(objects.word(36))},
};
}  // namespace numbers

namespace longNumbers {
using Value = uint64_t;
// The attributes with 64 bits. For example, words(13, 14) joins two elements of CnaPort::m_Properties: element 13
// contains the high 32 bits, and element 14 the low 32 bits.
constexpr Row<Value> ATTRIBUTES[] = {
    {CnaPortStat832, ALL, FROM(objects.words(13, 14))},
    {CnaPortStat837, ALL, FROM(objects.words(19, 20))},
    {CnaPortStat838, ALL, FROM(objects.words(21, 22))},
    {CnaStat1063, ALL, FROM(objects.words(35, 34))},
};
}  // namespace longNumbers

#undef FROM

// ---- Speeds as texts

constexpr uint32_t MBIT_PER_GBIT = 1000;
constexpr uint16_t NO_LIMIT = 0xFFFF;

// Formats a rate, which is given in Mbit/s. If the rate is 1000 Mbit/s or more, the text is in Gbit/s, with at most
// `maxDigits` significant digits: "12.5 Gbit/sec", for example, has three.
std::string formatRate(float mbit, int maxDigits)
{
    return mbit >= MBIT_PER_GBIT ? formatText("%.*g Gbit/sec", maxDigits, mbit / MBIT_PER_GBIT)
                                 : formatText("%g Mbit/sec", mbit);
}

// Formats the minimum or the maximum bandwidth of a vNIC. The text is "N/A" for an FCoE function, which has no vNIC,
// and for an iSCSI function if the buffer is too small for the longest possible text. For a NIC function,
// copyValueIfFits() later refuses a text that does not fit.
std::string formatBandwidth(const Objects& objects, bool isMaximum, uint32_t bufferSize)
{
    constexpr uint32_t MBIT_PER_UNIT = 10, MAX_TEXT_LENGTH = 20;
    const bool isBufferSmall = bufferSize <= MAX_TEXT_LENGTH;
    if (objects.kind() == FCOES || (objects.kind() == ISCSIS && isBufferSmall))
        return "N/A";
    const uint32_t units =
        copyUnderLock(&objects.adapter, isMaximum ? objects.function.m_MaxBandwidth : objects.function.m_MinBandwidth);
    if (isMaximum && (units == 0 || units == NO_LIMIT || units == CNA_UNKNOWN))
        return "No Limit";
    if (units < MBIT_PER_GBIT / MBIT_PER_UNIT)
        return std::to_string(units * MBIT_PER_UNIT) + " Mbit/sec";
    return formatText("%.2f Gbit/sec", float(units) * MBIT_PER_UNIT / MBIT_PER_GBIT);
}

// Formats the speed, the minimum bandwidth or the maximum bandwidth of a NIC function. `id` is PortSpeedText,
// MinBandwidthText or MaxBandwidthText. Returns nothing for any other `id`.
std::optional<std::string> formatNicSpeedOrBandwidth(const NIC& nic, uint32_t id)
{
    constexpr uint32_t MBIT_PER_UNIT = 100;
    constexpr int MAX_DIGITS = 4;
    const auto lock = lockFields(nic.m_pAdapter);
    switch (id) {
        case PortSpeedText:
            return nic.m_PortSpeedText;
        case MinBandwidthText:
            return formatRate(float(nic.m_MinBitsPerSec * MBIT_PER_UNIT), MAX_DIGITS);
        case MaxBandwidthText: {
            const uint32_t mbit = nic.m_MaxBitsPerSec * MBIT_PER_UNIT;
            return mbit == 0 ? nic.m_PortSpeedText : formatRate(float(mbit), MAX_DIGITS);  // 0 means "no own limit"
        }
        default:
            return std::nullopt;
    }
}

// Reads the maximum bandwidth of an FCoE function from the driver.
std::string readMaxBandwidthFromDriver(const FCoE& fcoe)
{
    constexpr uint32_t MBIT_PER_UNIT = 10;
    KdlQosLinkSpeed qos{};
    if (const int failed = KDL_GetQoSLinkSpeed(fcoe.m_BoardNum, &qos)) {
        logEntry(fcoe.m_pLog, "[GetPortSpeed] KDL_GetQoSLinkSpeed failed. returnStat=", failed);
        return MAL_NOT_AVAILABLE;
    }
    if (qos.speed == NO_LIMIT)
        return "No Limit";
    return formatRate(float(qos.speed * MBIT_PER_UNIT), /* maxDigits */ 2);
}

// ---- Other values

// These attributes belong to the interface of a port. Their names in RmAttributes.h contain a number in place of a
// description.
constexpr uint32_t CABLE_LENGTH = CnaPortAttr851, INTERFACE_TYPE = CnaPortAttr852;

// Copies a value to the buffer of the caller. Returns RM_STATUS_ERROR if the buffer is too small. Most other attributes
// are cut in this case.
RM_STATUS copyValueIfFits(const void* value, size_t length, char* buffer, uint32_t bufferSize)
{
    if (length > bufferSize)
        return RM_STATUS_ERROR;
    memcpy(buffer, value, length);
    return RM_STATUS_OK;
}

// Returns the MAC address of an FCoE port, which is a part of the port's factory name.
HBA_NAME getMacAddressOfFcoePort(const HbaPort& port)
{
    constexpr size_t MAC_OFFSET = 2;
    HBA_NAME address{};
    std::copy(port.m_DefaultWWPN.wwn + MAC_OFFSET, std::end(port.m_DefaultWWPN.wwn), address.wwn);
    return address;
}

// Returns RM_STATUS_ERROR if the service has not reported the type of the port's interface.
RM_STATUS getPortInterfaceType(const Objects& objects, uint32_t* value)
{
    const auto lock = lockFields(&objects.adapter);
    if (objects.port.m_InterfaceType.empty())
        return RM_STATUS_ERROR;
    *value = uint32_t(MapInterfaceType(objects.port.m_InterfaceType.c_str()));
    return RM_STATUS_OK;
}

// Returns the length of the port's cable, or CNA_UNKNOWN if this type of interface has none. If the type is missing or
// unknown, `value` does not change.
void getCableLength(const Objects& objects, uint32_t* value)
{
    constexpr int UNKNOWN = 0, SFP = 3, SFP_PLUS = 4, QSFP = 11;
    const auto lock = lockFields(&objects.adapter);
    const int type = MapInterfaceType(objects.port.m_InterfaceType.c_str());
    const bool hasCableLength = type == SFP || type == SFP_PLUS || type == QSFP;
    if (type != UNKNOWN)
        *value = hasCableLength ? objects.word(PORT_WORD_CABLE_LENGTH) : CNA_UNKNOWN;
}

}  // namespace

// If the buffer is too small, copyValueIfFits() returns a failure for PortWWN, IeeeAddress and the bandwidths. All
// other texts are cut. A buffer with more than MAL_TEXT_SIZE bytes is refused. The reason is not known.
RM_STATUS CRizCNAMgmt::GetCNAAttrString(HBA_NAME name, uint32_t tag, char* text, uint32_t size)
{
    // The names of these attributes do not say what the attributes contain.
    constexpr uint32_t MIN_BANDWIDTH = CnaPortText821, MAX_BANDWIDTH = CnaPortText822;
    constexpr uint32_t FIRST_SPEED_TEXT = CnaPortText847, LAST_SPEED_TEXT = ForcedLinkSpeed;
    const std::optional<Objects> objects = findFunctionPortAndAdapter(GetCnaFunction(name));
    if (!text || !objects || size > MAL_TEXT_SIZE)
        return RM_STATUS_ERROR;
    const bool isFcoe = objects->kind() == FCOES;
    std::optional<std::string> value;
    switch (tag) {
        case PortWWN: {
            // The name of an FCoE function is its WWN, which the caller already has in `name`. So do not write it.
            const HBA_NAME ownName = objects->function.Name();
            return isFcoe ? RM_STATUS_OK : copyValueIfFits(&ownName, sizeof ownName, text, size);
        }
        case IeeeAddress: {
            // Only FCoE functions have this attribute. For all others, `text` keeps its value.
            const HbaPort* port = isFcoe ? m_pFeatureList->GetHbaPortObject(name) : nullptr;
            return port ? copyValueIfFits(getMacAddressOfFcoePort(*port).wwn, sizeof(HBA_NAME), text, size)
                        : RM_STATUS_OK;
        }
        case MIN_BANDWIDTH:
        case MAX_BANDWIDTH:
            // The text also depends on the buffer size: an iSCSI function has the text "N/A" if the buffer is small.
            value = formatBandwidth(*objects, tag == MAX_BANDWIDTH, size);
            return copyValueIfFits(value->c_str(), value->size() + 1, text, size);
        case HardwareVersion:
            value = getHWRevFromPCIRegs(name);
            break;
        default:
            if (const RM_STATUS failed = findAttributeValue(texts::ATTRIBUTES, *objects, tag, value))
                return failed;
    }
    if (tag == AdapterIdString && value->empty())
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    const bool isSpeedText = tag >= FIRST_SPEED_TEXT && tag <= LAST_SPEED_TEXT;
    if (isSpeedText)  // for these attributes, zeros fill the rest of the buffer after the text
        std::fill_n(text, size, '\0');
    if (value)  // otherwise this kind of function does not have the attribute
        snprintf(text, size, "%s", value->c_str());
    return RM_STATUS_OK;
}

// Returns the state of a port's link (CnaLinkStatus).
uint32_t CRizCNAMgmt::ReadPortLinkState(HBA_NAME name, const CnaFunction& function)
{
    const Objects objects = *findFunctionPortAndAdapter(&function);
    auto lock = lockFields(&objects.adapter);
    if (objects.port.m_PortState == 0)
        return CNA_LINK_PORT_DISABLED;
    const uint32_t reportedLink = objects.port.m_PhysicalLinkStatus;
    const bool hasOwnLink = getFunctionLinkState(objects) == CNA_LINK_UP;
    lock.unlock();
    if (reportedLink == CNA_LINK_UP)
        return CNA_LINK_UP;

    // The management service reports no link, but the port can still have one that only its PCI functions show.
    bool isUp = false;
    if (objects.port.m_NICCount > 1)
        isUp = hasOwnLink || isLinkUpOnAnySiblingPortFuncs(name);
    else if (objects.kind() == FCOES)
        isUp = hasOwnLink;
    else if (objects.kind() == NICS && !hasOwnLink && objects.port.m_FCoECount > 0)
        isUp = isLinkUpOnAnySiblingPortFuncs(name);
    return isUp ? uint32_t(CNA_LINK_UP) : reportedLink;
}

RM_STATUS CRizCNAMgmt::GetCNAAttrInt32(HBA_NAME name, uint32_t tag, uint32_t* value)
{
    const std::optional<Objects> objects = findFunctionPortAndAdapter(GetCnaFunction(name));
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
        case CABLE_LENGTH:
            getCableLength(*objects, value);
            return RM_STATUS_OK;
        case INTERFACE_TYPE:
            return getPortInterfaceType(*objects, value);
        case VNTagState:
            return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
        case HBATemperature:
            if (objects->adapter.IsSecondGeneration())  // these adapters do not report their temperature
                return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
            break;
        case SriovState:
        case VepaState:
            // A NIC function has these attributes only if the function and the operating system support SR-IOV.
            if (objects->kind() == NICS &&
                (copyUnderLock(&objects->adapter, objects->nic().m_SRIOVEnable) == MAL_STATE_UNKNOWN ||
                 !m_pFeatureList->IsSriovSupportedByOs()))
                return RM_STATUS_ERROR_NOT_SUPPORTED;
            break;
    }
    return copyNumberAttribute(numbers::ATTRIBUTES, *objects, tag, value);
}

RM_STATUS CRizCNAMgmt::GetCNAAttrInt64(HBA_NAME name, uint32_t tag, uint64_t* value)
{
    const std::optional<Objects> objects = findFunctionPortAndAdapter(GetCnaFunction(name));
    return value && objects ? copyNumberAttribute(longNumbers::ATTRIBUTES, *objects, tag, value) : RM_STATUS_ERROR;
}

// Returns the speed of the port's link, for example "10 Gbit/sec". Returns "Not Available" if the port has no link.
std::string CRizCNAMgmt::ReadFcoeSpeedText(HBA_NAME name, const CnaFunction& function)
{
    const CnaPort* port = function.m_pPort;
    const CnaAdapter* adapter = function.m_pAdapter;
    if (!port || copyUnderLock(adapter, port->m_PortState) == 0 ||
        copyUnderLock(adapter, port->m_FCoEPortState) != HBA_PORTSTATE_ONLINE)
        return MAL_NOT_AVAILABLE;
    RefreshCNAAttrs(name, CNA_GROUP_PHYSICAL);  // reads m_LinkSpeedText again if it is too old
    return formatLinkSpeed(copyUnderLock(adapter, port->m_LinkSpeedText)).value_or(MAL_NOT_AVAILABLE);
}

// Formats the speed or a bandwidth limit of a function: `id` is PortSpeedText, MinBandwidthText or MaxBandwidthText.
// The buffer `text` must have at least 255 bytes. The last parameter is not used.
RM_STATUS CRizCNAMgmt::GetPortSpeed(HBA_NAME name, char* text, uint32_t id, uint32_t*)
{
    constexpr size_t BUFFER_SIZE = 255;
    if (!text)
        return RM_STATUS_ERROR;
    const CnaFunction* function = GetCnaFunction(name);
    const auto* iscsi = dynamic_cast<const iSCSI*>(function);
    const auto* fcoe = dynamic_cast<const FCoE*>(function);
    std::optional<std::string> speed;
    if (const auto* nic = dynamic_cast<const NIC*>(function))
        speed = formatNicSpeedOrBandwidth(*nic, id);
    else if (iscsi && id == PortSpeedText)
        speed = copyUnderLock(iscsi->m_pAdapter, iscsi->m_PortSpeedText);
    else if (fcoe && id == PortSpeedText)
        speed = ReadFcoeSpeedText(name, *fcoe);
    else if (fcoe && id == MaxBandwidthText)
        speed = readMaxBandwidthFromDriver(*fcoe);
    if (!speed)
        return RM_STATUS_ERROR_NOT_SUPPORTED;
    snprintf(text, BUFFER_SIZE, "%s", speed->c_str());
    return RM_STATUS_OK;
}

std::string CRizCNAMgmt::getHWRevFromPCIRegs(HBA_NAME name)
{
    constexpr std::pair<uint8_t, const char*> DIREZOV_REVISIONS[] = {{0x00, "A0"}, {0x10, "B0"}, {0x30, "P3"}};
    const CnaFunction* function = GetCnaFunction(name);
    if (!function || !function->m_pAdapter)
        return "Unknown";
    const CnaAdapter& adapter = *function->m_pAdapter;
    const auto lock = lockFields(&adapter);
    const uint8_t revision = function->m_RevisionId;
    // For example "E3 B2": the generation of the adapter, and the revision of the function. The revision 0x12 is "B2".
    if (!adapter.m_bDirezov)
        return joinAsText("E", adapter.m_Generation, " ", char('A' + (revision >> 4)), formatHexNumber(revision & 0xF));
    for (const auto& [direzovRevision, text] : DIREZOV_REVISIONS)
        if (revision == direzovRevision)
            return text;
    return "0x" + formatHexNumber(revision);
}
