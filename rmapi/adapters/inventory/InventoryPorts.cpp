// What the inventory reads of a port, and of an adapter. Only a port without a name is left out. No adapter semaphore
// is taken: the inventory is built before there are any.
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
        feature = FEATURE_VALUE_UNNAMED;
}

int HbaPort::SetPCIELinkStatusCtlRegs(uint32_t linkStatusControl)
{
    const uint32_t speed = linkStatusControl >> 16 & 0xF;
    const uint32_t lanes = linkStatusControl >> 20 & 0x3F;
    m_PcieLinkWidth = joinAsText("x", lanes);
    if (speed != 1 && speed != 2)
        return 1;
    m_PcieLinkSpeed = speed == 1 ? "2.5 GHz" : "5 GHz";
    return 0;
}

// ---- Driver and PCI

ReadResult<KdlDrvInfo> HbaPort::DriverInfo() const
{
    return m_DriverInfo.getOrRead([this](KdlDrvInfo& info) -> RM_STATUS {
        if (readDriverRecord(m_BoardNum, info) != KDL_OK)
            return RM_STATUS_ERROR_MAILBOX_FAILED;
        m_drvFeatureList = info.features;
        return RM_STATUS_OK;
    });
}

void HbaPort::UpdateDriverFeatures()
{
    KdlDrvInfo info;
    if (!m_DriverInfo.getIfCached())
        DriverInfo();
    else if (readDriverRecord(m_BoardNum, info) == KDL_OK && info.version == KDL_DRV_INFO_FEATURES)
        m_drvFeatureList = info.features;
}

uint32_t HbaPort::SliMode() const
{
    const KdlDrvInfo* driver = m_DriverInfo.getIfCached();
    return driver ? driver->sliMode : sliLevelOfDevice(m_DevId);
}

ReadResult<PciIds> HbaPort::Ids() const
{
    return m_Ids.getOrRead([this](PciIds& ids) -> RM_STATUS {
        return readPciIds(m_BoardNum, ids) == KDL_OK ? RM_STATUS_OK : RM_STATUS_ERROR_MAILBOX_FAILED;
    });
}

static uint8_t typeOf(uint16_t deviceId)
{
    return isBandcoreFCoEBoard(deviceId)  ? PORT_TYPE_BANDCORE_FCOE
           : isDirezovFCBoard(deviceId)   ? PORT_TYPE_DIREZOV_FC
           : isDirezovFCoEBoard(deviceId) ? PORT_TYPE_DIREZOV_FCOE
           : isZevudeBoard(deviceId)      ? PORT_TYPE_ZEVUDE
                                          : PORT_TYPE_OTHER;
}

static void takePlace(HbaPort& port)
{
    const BoardPciInfo place = getBoardPciInfo(port.m_BoardNum);
    port.m_DevId = place.device;
    port.m_VendorId = place.vendor;
    port.m_PciBus = place.bus;
    port.m_PciFunc = uint16_t(place.slot * 8 + place.function);
    port.m_OrderKey = port.m_PciFunc;
    port.m_PortType = typeOf(place.device);
}

static void readLink(HbaPort& port)
{
    uint32_t link = 0;
    if (IsPCIExpressUsingDeviceID(AdapterFamily(port.m_BoardNum)) >= BUS_DIREZOV &&
        ReadPCIELinkStatusCtl(port.m_BoardNum, &link) == 0)
        port.m_PcieInfoValid = port.SetPCIELinkStatusCtlRegs(link) == 0;
}

// ---- Names and numbers

static void readDefaultName(HbaPort& port, HBAFeatureLogFile* log)
{
    constexpr uint8_t IEEE_NAME = 0x10;
    uint8_t region[1000] = {};
    uint32_t length = sizeof region;
    if (const int failed =
            KDL_IssueDumpMBox(port.m_BoardNum, KDL_DUMP_REGION, 0, REGION_FACTORY_ADDRESS_SLI4, 0, region, &length)) {
        logEntry(log, "[InitFeatureList] Failed getting default WWN. KDL_IssueDumpMBox returned: ", failed,
                 " for board: ", port.m_BoardNum);
        return;
    }
    memcpy(port.m_DefaultWWPN.wwn, region, sizeof port.m_DefaultWWPN.wwn);
    port.m_DefaultWWPN.wwn[0] = IEEE_NAME;
}

static bool isLetter(int character)
{
    return (character >= 'A' && character <= 'Z') || (character >= 'a' && character <= 'z');
}

ReadResult<int32_t> HbaPort::PhysicalPortNumber() const
{
    static constexpr int32_t NONE = -1;
    if (m_PortType == PORT_TYPE_OTHER || m_PortType == PORT_TYPE_BANDCORE_FCOE)  // told by who groups or claims it
        return {m_PhysicalPortNumber.getIfCached() ? m_PhysicalPortNumber.getIfCached() : &NONE};
    return m_PhysicalPortNumber.getOrRead([this](int32_t& number) {
        bool has;
        return checkCommandSupport(has, [&] {
            number = SLI_CFG_GetPortNumber(m_BoardNum);
            return number == NONE ? RM_STATUS_ERROR : RM_STATUS_OK;
        });
    });
}

ReadResult<std::array<uint8_t, 4>> HbaAdapter::PortNameCodes() const
{
    return m_PortNameCodes.getOrRead([this](std::array<uint8_t, 4>& names) {
        bool has;
        return checkCommandSupport(has,
                               [&] { return SLI_CFG_GetPortName((*m_Ports.begin())->m_BoardNum, names.data(), 0); });
    });
}

ReadResult<int32_t> HbaAdapter::OemFlag() const
{
    return m_OemFlag.getOrRead([this](int32_t& flag) {
        bool has, isSet = false;
        const RM_STATUS failed =
            checkCommandSupport(has, [&] { return SC_GetOEMIndicator((*m_Ports.begin())->m_BoardNum, isSet); });
        flag = isSet;
        return failed;
    });
}

// The place of a port among those of its adapter, by their numbers.
static RM_STATUS readPlace(const HbaPort& port, size_t& place)
{
    const auto keyOf = [](const HbaPort& each, const int32_t& number) { return std::pair(number, each.m_BoardNum); };
    const ReadResult<int32_t> own = port.PhysicalPortNumber();
    if (!own)
        return own.status;
    place = 0;
    for (const HbaPort* each : port.m_pAdapter->m_Ports) {
        const ReadResult<int32_t> number = each->PhysicalPortNumber();
        if (!number)
            return number.status;
        place += keyOf(*each, *number) < keyOf(port, *own);
    }
    return RM_STATUS_OK;
}

// SLI-4 adapters name their first four ports themselves; on the others a port is known by its place.
RM_STATUS HbaPort::ReadPortNameCode(int32_t& name) const
{
    name = m_PortName;
    const ReadResult<int32_t> number = PhysicalPortNumber();
    if (!m_pAdapter || !number)
        return number.status;
    if (m_PortType == PORT_TYPE_OTHER) {
        name = *number;
        return RM_STATUS_OK;
    }
    size_t place = 0;
    if (const RM_STATUS failed = readPlace(*this, place))
        return failed;
    const auto names = m_pAdapter->PortNameCodes();
    if (!names || place >= names->size())
        return names.status;
    const uint8_t character = (*names)[place];
    const bool isDigit = character >= '0' && character <= '9';
    name = isLetter(character) ? character : isDigit ? character - '0' : *number;
    return RM_STATUS_OK;
}

// ---- Vital product data

static bool endsWithOemId(const std::string& text)
{
    constexpr size_t DIGITS = 4;
    return text.size() >= DIGITS && strtoul(text.c_str() + text.size() - DIGITS, nullptr, 16) == OEM_VENDOR_VG;
}

static int32_t portOf(const std::string& text)
{
    const bool isLetter = !text.empty() && text[0] >= 'A' && text[0] <= 'Z';
    return isLetter ? text[0] : Convert::StringToInt32(text);
}

static constexpr struct {
    const char* keyword;
    void (*take)(PortVpd& vpd, const std::string& text);
} VPD_KEYWORDS[] = {
    {"VG", [](PortVpd& vpd, const std::string& text) { vpd.isZov = vpd.isZov || endsWithOemId(text); }},
    {"V2", [](PortVpd& vpd, const std::string& text) { vpd.model = text; }},
    {"SN", [](PortVpd& vpd, const std::string& text) { vpd.serialNumber = text; }},
    {"V3", [](PortVpd& vpd, const std::string& text) { vpd.v3Text = text; }},
    {"V4", [](PortVpd& vpd, const std::string& text) { vpd.portNumber = portOf(text); }},
};

// A driver that names no model may not have read the product data yet: only the third time it is an answer.
static RM_STATUS findVpd(int board, bool& isThere)
{
    constexpr int TRIES = 3;
    for (int i = 0; i < TRIES && !isThere; ++i) {
        KdlVpdInfo info{.version = 1};
        const int result = TVXKDLGetVPD(board, &info, sizeof info);
        recordCommandResult(result, 0);
        if (const RM_STATUS silence = getNoResponseStatus())
            return silence;
        isThere = result == KDL_OK && info.model[0];
    }
    return RM_STATUS_OK;
}

// A port whose adapter refuses the data has none for now. That holds some seconds, since each question costs several
// commands; then the next caller asks again.
using Clock = std::chrono::steady_clock;
static constexpr std::chrono::seconds PAUSE_AFTER_REFUSAL{5};
static std::atomic<Clock::time_point> nextVpdQuestion[MAX_BOARDS];

ReadResult<PortVpd> HbaPort::Vpd() const
{
    static const PortVpd NONE;
    if (!m_Vpd.getIfCached() && m_BoardNum >= 0 && Clock::now() < nextVpdQuestion[m_BoardNum].load())
        return {&NONE};
    bool isRefused = false;
    const ReadResult<PortVpd> answer = m_Vpd.getOrRead([&](PortVpd& vpd) -> RM_STATUS {
        const RM_STATUS silence = findVpd(m_BoardNum, vpd.isPresent);
        if (!silence && !vpd.isPresent)
            return RM_STATUS_OK;
        // A driver that fails does not say why, so an older adapter is asked itself: its data tell which firmware it
        // takes. Data that it does not give, or that are damaged, name nothing, and it must still take some.
        if (silence && m_PortType != PORT_TYPE_OTHER)
            return silence;
        uint8_t data[RM_VPD_SIZE];
        const RM_STATUS failed = checkCommandSupport(vpd.isPresent, [&] {
            uint32_t length = sizeof data;
            return GetVPD(m_HbaName, data, &length);
        });
        if (failed)
            return failed;
        isRefused = !vpd.isPresent;
        if (isRefused)
            return RM_STATUS_ERROR;
        char keyword[4];
        uint8_t value[256];
        const uint8_t* next = data;
        while ((next = GetNextVpdEntry(next, keyword, sizeof keyword, value, sizeof value)))
            for (const auto& known : VPD_KEYWORDS)
                if (strcmp(keyword, known.keyword) == 0)
                    known.take(vpd, Convert::toString(value, sizeof value));
        return RM_STATUS_OK;
    });
    if (!isRefused)
        return answer;
    if (m_BoardNum >= 0)
        nextVpdQuestion[m_BoardNum] = Clock::now() + PAUSE_AFTER_REFUSAL;
    return {&NONE};
}

RM_STATUS HbaPort::ReadVpdPortNumber(int32_t& number) const
{
    number = -1;
    if (IsSli4Fc())
        if (const RM_STATUS failed = ReadPortNameCode(number); failed || number != -1)
            return failed;
    const ReadResult<PortVpd> vpd = Vpd();
    if (vpd && vpd->portNumber != -1) {
        number = vpd->portNumber;
        return RM_STATUS_OK;
    }
    if (m_PortType == PORT_TYPE_OTHER || !vpd)
        return vpd.status;
    const ReadResult<int32_t> physical = PhysicalPortNumber();
    number = m_PortName != -1 ? m_PortName : physical ? *physical : -1;
    return physical.status;
}

template <typename T>
static void logFailure(HBAFeatureLogFile* log, const char* what, const HbaPort& port, const ReadResult<T>& answer)
{
    if (!answer)
        logEntry(log, "[InitFeatureList] Failed getting ", what, ". Status: ", answer.status,
                 " for board: ", port.m_BoardNum);
}

std::unique_ptr<HbaPort> createHbaPort(int board, HBAFeatureLogFile* log)
{
    auto port = std::make_unique<HbaPort>();
    port->m_BoardNum = board;
    if (RizGetWwpn(board, &port->m_HbaName) != 0 || port->m_HbaName == HBA_NAME{})
        return nullptr;
    takePlace(*port);
    char serialNumber[64] = "";
    if (GetSerialNumUsingBoardNum(board, serialNumber) == RM_STATUS_OK)
        port->m_SerialNumber = fieldText(serialNumber);
    logFailure(log, "driver information", *port, port->DriverInfo());
    logFailure(log, "PCI ids", *port, port->Ids());

    // Each command to an adapter that is busy takes its time, so one that keeps even its family to itself is left
    // alone.
    const ReadResult<uint32_t> family = getOrReadFamily(board);
    logFailure(log, "adapter family", *port, family);
    if (!family)
        return port;
    readLink(*port);
    if (port->IsFcoe())
        readDefaultName(*port, log);
    if (const ReadResult<int32_t> number = port->PhysicalPortNumber(); number && *number != -1)
        port->m_OrderKey = uint32_t(*number);
    nextVpdQuestion[board] = Clock::time_point{};
    logFailure(log, "VPD", *port, port->Vpd());
    return port;
}

// ---- Log

// clang-format off
std::ostream& operator<<(std::ostream& out, const HbaPort& port)
{
    const auto known = []<typename T>(const CachedValue<T>& learned) { return learned.getIfCached() ? *learned.getIfCached() : T{}; };
    const PciIds ids = known(port.m_Ids);
    const KdlDrvInfo driver = known(port.m_DriverInfo);
    const PortVpd vpd = known(port.m_Vpd);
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
