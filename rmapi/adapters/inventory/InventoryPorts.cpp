// Reads the data of a port and of its adapter for the inventory. These functions do not acquire the semaphore of the
// port, because the inventory is built before the semaphores exist.
#include <atomic>
#include <chrono>
#include <cstring>
#include <ostream>
#include <utility>

#include "MakerIds.h"
#include "common/Bytes.h"
#include "common/FieldText.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/DriverRecord.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/boards/ProductData.h"
#include "rmapi/adapters/commands/SliConfig.h"
#include "rmapi/adapters/flash/ConfigRegions.h"
#include "rmapi/adapters/inventory/InventoryContents.h"

HbaPort::HbaPort()
{
    for (auto& feature : m_Features)
        feature = NOT_STORED;
}

// Sets the texts for speed and width of the PCI Express link. The argument is the result of ReadPCIELinkStatusCtl().
// Returns 0, or 1 if there is no text for the speed.
int HbaPort::SetPCIELinkStatusCtlRegs(uint32_t linkStatusControl)
{
    constexpr uint32_t GEN_1 = 1, GEN_2 = 2;
    // The upper 16 bits are the link status register. Its bits 0 to 3 contain the speed, and its bits 4 to 9 the number
    // of lanes.
    const uint32_t speed = linkStatusControl >> 16 & 0xF;
    const uint32_t lanes = linkStatusControl >> 20 & 0x3F;
    m_PcieLinkWidth = joinAsText("x", lanes);
    // There are only texts for the first two generations of PCI Express. For a faster link, the text remains "N/A".
    if (speed != GEN_1 && speed != GEN_2)
        return 1;
    m_PcieLinkSpeed = speed == GEN_1 ? "2.5 GHz" : "5 GHz";
    return 0;
}

// ---- Driver and PCI

ReadResult<KdlDrvInfo> HbaPort::GetOrReadDriverInfo() const
{
    return m_DriverInfo.getOrRead([this](KdlDrvInfo& info) -> RM_STATUS {
        if (readDriverAndPortInfo(m_BoardNum, info) != KDL_OK)
            return RM_STATUS_ERROR_MAILBOX_FAILED;
        m_drvFeatureList = info.features;  // can change later; see RefreshDriverFeatures()
        return RM_STATUS_OK;
    });
}

void HbaPort::RefreshDriverFeatures()
{
    // GetOrReadDriverInfo() reads the driver's record only once, and then also sets m_drvFeatureList. Later, the record
    // must be read again, because the features may have changed.
    KdlDrvInfo info;
    if (!m_DriverInfo.getIfCached())
        GetOrReadDriverInfo();
    else if (readDriverAndPortInfo(m_BoardNum, info) == KDL_OK && info.version == KDL_DRV_INFO_FEATURES)
        m_drvFeatureList = info.features;
}

uint32_t HbaPort::SliMode() const
{
    const KdlDrvInfo* driver = m_DriverInfo.getIfCached();
    return driver ? driver->sliMode : getSliLevelOfDevice(m_DevId);
}

ReadResult<PciIds> HbaPort::GetOrReadPciIds() const
{
    return m_Ids.getOrRead([this](PciIds& ids) -> RM_STATUS {
        return readPciIds(m_BoardNum, ids) == KDL_OK ? RM_STATUS_OK : RM_STATUS_ERROR_MAILBOX_FAILED;
    });
}

static uint8_t findPortType(uint16_t deviceId)
{
    if (isBandcoreFCoEBoard(deviceId))
        return PORT_TYPE_BANDCORE_FCOE;
    if (isDirezovFCBoard(deviceId))
        return PORT_TYPE_DIREZOV_FC;
    if (isDirezovFCoEBoard(deviceId))
        return PORT_TYPE_DIREZOV_FCOE;
    return isZevudeBoard(deviceId) ? PORT_TYPE_ZEVUDE : PORT_TYPE_SLI3;
}

static void setPciIdsAddressAndPortType(HbaPort& port)
{
    constexpr int FUNCTIONS_PER_SLOT = 8;
    const BoardPciInfo pci = getBoardPciInfo(port.m_BoardNum);
    port.m_DevId = pci.device;
    port.m_VendorId = pci.vendor;
    port.m_PciBus = pci.bus;
    port.m_PciFunc = uint16_t(pci.slot * FUNCTIONS_PER_SLOT + pci.function);
    port.m_OrderKey = port.m_PciFunc;  // until the number of the physical port is known
    port.m_PortType = findPortType(pci.device);
}

static void readPcieLink(HbaPort& port)
{
    uint32_t link = 0;
    const auto busKind = BusKind(IsPCIExpressUsingDeviceID(AdapterFamily(port.m_BoardNum)));
    // The link registers can be read only for the newer families: Direzov, Bandcore and Zevude.
    if (busKind >= BUS_DIREZOV && ReadPCIELinkStatusCtl(port.m_BoardNum, &link) == 0)
        port.m_PcieInfoValid = port.SetPCIELinkStatusCtlRegs(link) == 0;
}

// ---- Names and numbers

// Reads the port name that the port got in the factory. The flash region REGION_FACTORY_ADDRESS_SLI4 contains an
// address of 8 bytes. With the right first byte, this address becomes the port name.
static void readFactoryWwpn(HbaPort& port, HBAFeatureLogFile* log)
{
    constexpr uint8_t PORT_NAME = 0x10;          // the first byte of a port name that contains an IEEE address
    constexpr uint32_t ANY_PORT = 0, START = 0;  // the port number does not matter for a region
    uint8_t region[1000] = {};                   // more than enough; only the first 8 bytes are used
    uint32_t length = sizeof region;
    if (const int failed = KDL_IssueDumpMBox(port.m_BoardNum, KDL_DUMP_REGION, ANY_PORT, REGION_FACTORY_ADDRESS_SLI4,
                                             START, region, &length)) {
        logEntry(log, "[InitFeatureList] Failed getting default WWN. KDL_IssueDumpMBox returned: ", failed,
                 " for board: ", port.m_BoardNum);
        return;
    }
    memcpy(port.m_DefaultWWPN.wwn, region, sizeof port.m_DefaultWWPN.wwn);
    port.m_DefaultWWPN.wwn[0] = PORT_NAME;
}

static bool isLetter(int character)
{
    return (character >= 'A' && character <= 'Z') || (character >= 'a' && character <= 'z');
}

ReadResult<int32_t> HbaPort::GetOrReadPhysicalPortNumber() const
{
    static constexpr int32_t NONE = -1;
    // SLI-3 and Bandcore adapters do not report the number of the physical port. For them, InventoryAdapters.cpp or
    // CRizCNAMgmt stores a number.
    if (m_PortType == PORT_TYPE_SLI3 || m_PortType == PORT_TYPE_BANDCORE_FCOE) {
        if (const int32_t* number = m_PhysicalPortNumber.getIfCached())
            return {number};
        return {&NONE};
    }
    return m_PhysicalPortNumber.getOrRead([this](int32_t& number) {
        const auto readNumber = [&] {
            number = SLI_CFG_GetPortNumber(m_BoardNum);  // NONE after a failure
            return number == NONE ? RM_STATUS_ERROR : RM_STATUS_OK;
        };
        bool isSupported;  // not needed: if the adapter does not support the command, the number is NONE
        return checkSupportBySendingCommand(isSupported, readNumber);
    });
}

ReadResult<std::array<uint8_t, 4>> HbaAdapter::GetOrReadShortPortNames() const
{
    constexpr int PORT_NAMES = 0;  // selects the names of ports, not of links
    return m_PortNameCodes.getOrRead([this](std::array<uint8_t, 4>& names) {
        bool isSupported;  // ignored: if the adapter does not support the command, the names remain zeros
        return checkSupportBySendingCommand(
            isSupported, [&] { return SLI_CFG_GetPortName((*m_Ports.begin())->m_BoardNum, names.data(), PORT_NAMES); });
    });
}

ReadResult<int32_t> HbaAdapter::GetOrReadOemIndicator() const
{
    return m_OemIndicatorFlag.getOrRead([this](int32_t& flag) {
        bool isSupported;  // ignored: if the adapter does not support the command, isSet remains false
        bool isSet = false;
        const RM_STATUS failed = checkSupportBySendingCommand(
            isSupported, [&] { return SC_GetOEMIndicator((*m_Ports.begin())->m_BoardNum, isSet); });
        flag = isSet;
        return failed;
    });
}

// Finds the position of a port among the ports of its adapter, which are sorted by their numbers.
static RM_STATUS findPortIndexOnAdapter(const HbaPort& port, size_t& position)
{
    // Several ports can have the same number: -1, if the adapter does not report the numbers. The board number then
    // determines their order.
    const auto makeSortKey = [](const HbaPort& port, const int32_t& number) {
        return std::pair(number, port.m_BoardNum);
    };
    const ReadResult<int32_t> ownNumber = port.GetOrReadPhysicalPortNumber();
    if (!ownNumber)
        return ownNumber.status;
    position = 0;
    for (const HbaPort* other : port.m_pAdapter->m_Ports) {
        const ReadResult<int32_t> number = other->GetOrReadPhysicalPortNumber();
        if (!number)
            return number.status;
        position += makeSortKey(*other, *number) < makeSortKey(port, *ownNumber);
    }
    return RM_STATUS_OK;
}

// SLI-4 adapters report names for their first four ports, and the other ports have no name (-1). The ports of SLI-3
// adapters use their number as name.
RM_STATUS HbaPort::ReadPortLetterOrNumber(int32_t& name) const
{
    name = m_PortName;  // set only by CRizCNAMgmt for its FCoE ports; -1 for all other ports
    const ReadResult<int32_t> number = GetOrReadPhysicalPortNumber();
    if (!m_pAdapter || !number)  // the inventory has no adapters for FCoE ports
        return number.status;
    if (m_PortType == PORT_TYPE_SLI3) {
        name = *number;
        return RM_STATUS_OK;
    }
    size_t position = 0;
    if (const RM_STATUS failed = findPortIndexOnAdapter(*this, position))
        return failed;
    const auto names = m_pAdapter->GetOrReadShortPortNames();
    if (!names || position >= names->size())  // the names cannot be read, or there is none for this port
        return names.status;
    // The adapter reports a letter, a digit, or 0. If it reports 0, the port number is used as the name.
    const uint8_t character = (*names)[position];
    if (isLetter(character))
        name = character;
    else
        name = character >= '0' && character <= '9' ? character - '0' : *number;
    return RM_STATUS_OK;
}

// ---- Vital product data

// Returns whether the text ends with OEM_VENDOR_VG, the vendor id of the server manufacturer "Zov".
static bool endsWithZovVendorId(const std::string& text)
{
    constexpr size_t DIGITS = 4;
    return text.size() >= DIGITS && strtoul(text.c_str() + text.size() - DIGITS, nullptr, 16) == OEM_VENDOR_VG;
}

// Returns the ASCII code if the text begins with a capital letter, otherwise the number in the text.
static int32_t parsePortLetterOrNumber(const std::string& text)
{
    const bool isLetter = !text.empty() && text[0] >= 'A' && text[0] <= 'Z';
    return isLetter ? text[0] : Convert::StringToInt32(text);
}

// The keywords of the VPD that the inventory uses, and the functions that copy their values.
static constexpr struct {
    const char* keyword;
    void (*copy)(PortVpd& vpd, const std::string& text);
} VPD_KEYWORDS[] = {
    {"VG", [](PortVpd& vpd, const std::string& text) { vpd.isZov = vpd.isZov || endsWithZovVendorId(text); }},
    {"V2", [](PortVpd& vpd, const std::string& text) { vpd.model = text; }},
    {"SN", [](PortVpd& vpd, const std::string& text) { vpd.serialNumber = text; }},
    {"V3", [](PortVpd& vpd, const std::string& text) { vpd.v3Text = text; }},
    {"V4", [](PortVpd& vpd, const std::string& text) { vpd.portNumber = parsePortLetterOrNumber(text); }},
};

// Copies the values of VPD_KEYWORDS from the data that GetVPD() has returned.
static void parseVpdValues(const uint8_t* data, PortVpd& vpd)
{
    char keyword[4];
    uint8_t value[256];
    const uint8_t* next = data;
    while ((next = GetNextVpdEntry(next, keyword, sizeof keyword, value, sizeof value)))
        for (const auto& row : VPD_KEYWORDS)
            if (strcmp(keyword, row.keyword) == 0)
                row.copy(vpd, Convert::toString(value, sizeof value));
}

// Finds out whether an adapter has VPD: then the driver reports a model name. The driver may not have read the VPD yet,
// so the function tries three times.
static RM_STATUS checkVpdPresence(int board, bool& isPresent)
{
    constexpr int TRIES = 3, NO_MAILBOX_STATUS = 0;
    isPresent = false;
    for (int i = 0; i < TRIES && !isPresent; ++i) {
        KdlVpdInfo info{.version = 1};
        const int result = TVXKDLGetVPD(board, &info, sizeof info);
        updateReasonForNoReplyToLastCommand(result, NO_MAILBOX_STATUS);
        if (const RM_STATUS noResponse = getReasonForNoReplyToLastCommand())
            return noResponse;
        isPresent = result == KDL_OK && info.model[0];
    }
    return RM_STATUS_OK;
}

// An adapter can refuse to return its VPD for a short time. Reading VPD needs several commands, so the inventory waits
// some seconds before it tries again.
using Clock = std::chrono::steady_clock;
static constexpr std::chrono::seconds PAUSE_AFTER_REFUSAL{5};
static std::atomic<Clock::time_point> nextVpdAttempt[MAX_BOARDS];  // by board number

// Reads the VPD of a port. If the adapter refuses to return them, sets isRefused to true, and returns RM_STATUS_ERROR.
static RM_STATUS readVpd(const HbaPort& port, PortVpd& vpd, bool& isRefused)
{
    const RM_STATUS noResponse = checkVpdPresence(port.m_BoardNum, vpd.isPresent);
    if (!noResponse && !vpd.isPresent)
        return RM_STATUS_OK;
    // If the driver cannot say whether an SLI-3 adapter has VPD, try to read them from the adapter itself, because they
    // decide which firmware the adapter accepts.
    if (noResponse && port.m_PortType != PORT_TYPE_SLI3)
        return noResponse;
    uint8_t data[RM_VPD_SIZE];
    // isPresent becomes false if the adapter refuses to return its VPD.
    const RM_STATUS failed = checkSupportBySendingCommand(vpd.isPresent, [&] {
        uint32_t length = sizeof data;
        return GetVPD(port.m_HbaName, data, &length);
    });
    if (failed)
        return failed;
    isRefused = !vpd.isPresent;
    if (isRefused)
        return RM_STATUS_ERROR;
    parseVpdValues(data, vpd);
    return RM_STATUS_OK;
}

ReadResult<PortVpd> HbaPort::GetOrReadVpd() const
{
    static const PortVpd NO_VPD;
    // If the adapter has refused to return its VPD, the next attempt follows only after a pause; see nextVpdAttempt.
    if (!m_Vpd.getIfCached() && m_BoardNum >= 0 && Clock::now() < nextVpdAttempt[m_BoardNum].load())
        return {&NO_VPD};
    bool isRefused = false;
    const ReadResult<PortVpd> result = m_Vpd.getOrRead([&](PortVpd& vpd) { return readVpd(*this, vpd, isRefused); });
    if (!isRefused)
        return result;
    // The port now counts as a port without VPD. Then any firmware is accepted, because a download may be necessary to
    // repair the adapter.
    if (m_BoardNum >= 0)
        nextVpdAttempt[m_BoardNum] = Clock::now() + PAUSE_AFTER_REFUSAL;
    return {&NO_VPD};
}

// Reads the port number that programs show to users. The first of these sources that has a number is used:
// - SLI-3 port: the VPD
// - SLI-4 Fibre Channel port: the name of the port, the VPD, the number of the physical port
// - FCoE port: the VPD, the number from CRizCNAMgmt, the number of the physical port
RM_STATUS HbaPort::ReadDisplayedPortNumber(int32_t& number) const
{
    number = -1;
    if (IsSli4Fc())
        if (const RM_STATUS failed = ReadPortLetterOrNumber(number); failed || number != -1)
            return failed;
    const ReadResult<PortVpd> vpd = GetOrReadVpd();
    if (vpd && vpd->portNumber != -1) {
        number = vpd->portNumber;
        return RM_STATUS_OK;
    }
    if (m_PortType == PORT_TYPE_SLI3 || !vpd)
        return vpd.status;
    const ReadResult<int32_t> physical = GetOrReadPhysicalPortNumber();
    const int32_t numberFromCnaMgmt = m_PortName;  // -1 if there is none
    if (numberFromCnaMgmt != -1)
        number = numberFromCnaMgmt;
    else if (physical)
        number = *physical;
    return physical.status;  // can be an error although the caller receives the number from CRizCNAMgmt
}

template <typename T>
static void logIfFailed(HBAFeatureLogFile* log, const char* what, const HbaPort& port, const ReadResult<T>& result)
{
    if (!result)
        logEntry(log, "[InitFeatureList] Failed getting ", what, ". Status: ", result.status,
                 " for board: ", port.m_BoardNum);
}

std::unique_ptr<HbaPort> createHbaPort(int board, HBAFeatureLogFile* log)
{
    auto port = std::make_unique<HbaPort>();
    port->m_BoardNum = board;
    if (RizGetWwpn(board, &port->m_HbaName) != 0 || port->m_HbaName == HBA_NAME{})
        return nullptr;
    setPciIdsAddressAndPortType(*port);
    char serialNumber[64] = "";
    if (GetSerialNumUsingBoardNum(board, serialNumber) == RM_STATUS_OK)
        port->m_SerialNumber = fieldText(serialNumber);
    logIfFailed(log, "driver information", *port, port->GetOrReadDriverInfo());
    logIfFailed(log, "PCI ids", *port, port->GetOrReadPciIds());

    // If the family cannot be read, the adapter is probably busy. Then each further command would take a long time.
    const ReadResult<uint32_t> family = getOrReadAdapterFamily(board);
    logIfFailed(log, "adapter family", *port, family);
    if (!family)
        return port;
    readPcieLink(*port);
    if (port->IsFcoe())
        readFactoryWwpn(*port, log);
    // The ports are sorted by their physical numbers, if they have such numbers.
    if (const ReadResult<int32_t> number = port->GetOrReadPhysicalPortNumber(); number && *number != -1)
        port->m_OrderKey = uint32_t(*number);
    nextVpdAttempt[board] = Clock::time_point{};  // a new inventory always tries to read the VPD
    logIfFailed(log, "VPD", *port, port->GetOrReadVpd());
    return port;
}

// ---- Log

// clang-format off
std::ostream& operator<<(std::ostream& out, const HbaPort& port)
{
    const auto getIfCached = []<typename T>(const CachedValue<T>& value) {
        return value.getIfCached() ? *value.getIfCached() : T{};
    };
    const PciIds ids = getIfCached(port.m_Ids);
    const KdlDrvInfo driver = getIfCached(port.m_DriverInfo);
    const PortVpd vpd = getIfCached(port.m_Vpd);
    return out << std::dec
        <<   "Board           : " << uint32_t(port.m_BoardNum)
        << "\nPort Number     : " << uint32_t(port.m_PhysicalPortNumber.getIfCached() ? *port.m_PhysicalPortNumber.getIfCached() : -1)
        << "\nPort Name       : " << uint32_t(port.m_PortName)
        << "\nIs Init         : " << port.m_bFeaturesInit
        << std::hex
        << "\nm_DevId         : " << port.m_DevId
        << "\nm_VendorId      : " << port.m_VendorId
        << "\nm_SubVendorId   : " << ids.subsystemVendor
        << "\nm_SubDeviceId   : " << ids.subsystem
        << "\nm_RevisionId    : " << uint32_t(ids.revision)
        << "\nm_drvFeatureList: " << port.m_drvFeatureList
        << std::dec
        << "\nm_drvInfoVer    : " << Convert::toString(driver.version)
        << "\nm_drvType       : " << Convert::toString(driver.driverType)
        << "\nm_HbaName       : " << Convert::toString(&port.m_HbaName)
        << "\nm_DefaultWWPN   : " << Convert::toString(&port.m_DefaultWWPN)
        << "\nIs ZOV          : " << vpd.isZov
        << "\nSLI mode        : " << port.SliMode()
        << "\nPCI Bus . #     : " << port.m_PciBus
        << "\nPCI Func. #     : " << port.m_PciFunc
        << "\nVPD Port# (V4)  : " << uint32_t(vpd.portNumber)
        << "\nVPD SN (SN)     : " << vpd.serialNumber
        << "\nVPD Model (V2)  : " << vpd.model
        << "\nm_PortType       : " << Convert::toString(port.m_PortType);
}
// clang-format on
