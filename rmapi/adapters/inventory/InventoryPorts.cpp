// Reading one port for the inventory. What a port does not tell keeps its first value; only a port without a name is
// left out. No adapter semaphore is taken: the inventory is built before there are any.
#include <cstring>
#include <ostream>

#include "MakerIds.h"
#include "common/Bytes.h"
#include "common/FieldText.h"
#include "rmapi/adapters/boards/BoardMap.h"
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
    m_PcieLinkWidth = joined("x", lanes);
    if (speed != 1 && speed != 2)
        return 1;
    m_PcieLinkSpeed = speed == 1 ? "2.5 GHz" : "5 GHz";
    return 0;
}

void HbaPort::ReadDriverFeatures()
{
    KdlDrvInfo info{.version = KDL_DRV_INFO_FEATURES};
    if (m_drvInfoVer == KDL_DRV_INFO_FEATURES && KDL_GetDrvInfo(m_BoardNum, &info) == KDL_OK)
        m_drvFeatureList = info.features;
}

// ---- Driver and PCI

static bool readDriverInfo(int board, uint8_t version, KdlDrvInfo& info, HBAFeatureLogFile* log)
{
    info = {.version = version};
    const int failed = KDL_GetDrvInfo(board, &info);
    if (failed)
        logEntry(log, "[InitFeatureList]KDL_GetDrvInfo (v", int(version), ")returned: ", failed, " for board: ", board);
    return !failed;
}

static void readDriver(HbaPort& port, HBAFeatureLogFile* log)
{
    KdlDrvInfo info;
    if (readDriverInfo(port.m_BoardNum, KDL_DRV_INFO_FEATURES, info, log)) {
        port.m_drvType = info.driverType;
        port.m_drvFeatureList = info.features;
        port.m_SliMode = info.sliMode;
    } else if (!readDriverInfo(port.m_BoardNum, KDL_DRV_INFO_NAMES, info, log)) {
        return;
    }
    port.m_drvInfoVer = info.version;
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
    const BoardPlace place = placeOf(port.m_BoardNum);
    port.m_DevId = place.device;
    port.m_VendorId = place.vendor;
    port.m_PciBus = place.bus;
    port.m_PciFunc = uint16_t(place.slot * 8 + place.function);
    port.m_OrderKey = port.m_PciFunc;
    port.m_PortType = typeOf(place.device);
    port.m_SliMode = sliLevelOfDevice(place.device);
}

static void readPciState(HbaPort& port)
{
    const int board = port.m_BoardNum;
    uint16_t device, vendor;
    ReadHbaPciIds(board, &device, &vendor, &port.m_SubDeviceId, &port.m_SubVendorId, &port.m_RevisionId,
                  &port.m_SingleFunction);

    uint32_t link = 0;
    if (IsPCIExpressUsingDeviceID(uint32_t(port.m_AdapterFamily)) >= BUS_DIREZOV &&
        ReadPCIELinkStatusCtl(board, &link) == 0)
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

static void readPortNumber(HbaPort& port)
{
    port.m_PortNumber = SLI_CFG_GetPortNumber(port.m_BoardNum);
    port.m_VpdPortNum = port.m_PortNumber;
    port.m_PortNumValid = true;
    port.m_OrderKey = uint32_t(port.m_PortNumber);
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
    void (*take)(HbaPort& port, const std::string& text);
} VPD_KEYWORDS[] = {
    {"VG", [](HbaPort& port, const std::string& text) { port.m_IsZov = port.m_IsZov || endsWithOemId(text); }},
    {"V2", [](HbaPort& port, const std::string& text) { port.m_VpdModel = text; }},
    {"SN", [](HbaPort& port, const std::string& text) { port.m_VpdSerialNumber = text; }},
    {"V3", [](HbaPort& port, const std::string& text) { port.m_VpdV3 = text; }},
    {"V4", [](HbaPort& port, const std::string& text) { port.m_VpdPortNum = portOf(text); }},
};

static bool hasVpd(int board)
{
    KdlVpdInfo info{.version = 1};
    return TVXKDLGetVPD(board, &info, sizeof info) == 0 && info.model[0];
}

static void readVpd(HbaPort& port, HBAFeatureLogFile* log)
{
    port.m_VpdValid = port.m_PortNumValid = true;
    uint8_t vpd[RM_VPD_SIZE];
    uint32_t length = sizeof vpd;
    if (const RM_STATUS failed = GetVPD(port.m_HbaName, vpd, &length)) {
        logEntry(log, "[InitFeatureList] Failed getting VPD. GetVPD() returned: ", failed,
                 " for board: ", port.m_BoardNum);
        return;
    }
    char keyword[4];
    uint8_t value[256];
    const uint8_t* next = vpd;
    while ((next = GetNextVpdEntry(next, keyword, sizeof keyword, value, sizeof value)))
        for (const auto& known : VPD_KEYWORDS)
            if (strcmp(keyword, known.keyword) == 0)
                known.take(port, Convert::toString(value, sizeof value));
}

std::unique_ptr<HbaPort> readPort(int board, HBAFeatureLogFile* log)
{
    auto port = std::make_unique<HbaPort>();
    port->m_BoardNum = board;
    port->m_AdapterFamily = int32_t(AdapterFamily(board));
    if (RizGetWwpn(board, &port->m_HbaName) != 0 || port->m_HbaName == HBA_NAME{})
        return nullptr;
    takePlace(*port);
    readDriver(*port, log);
    readPciState(*port);
    if (port->IsFcoe())
        readDefaultName(*port, log);
    if (port->m_PortType == PORT_TYPE_DIREZOV_FC || port->m_PortType == PORT_TYPE_DIREZOV_FCOE ||
        port->m_PortType == PORT_TYPE_ZEVUDE)
        readPortNumber(*port);
    if (hasVpd(board))
        readVpd(*port, log);
    char serialNumber[64] = "";
    if (GetSerialNumUsingBoardNum(board, serialNumber) == RM_STATUS_OK)
        port->m_SerialNumber = fieldText(serialNumber);
    return port;
}

// ---- Log

// clang-format off
std::ostream& operator<<(std::ostream& out, const HbaPort& port)
{
    return out << std::dec
        <<   "Board           : " << uint32_t(port.m_BoardNum)
        << "\nPort Number     : " << uint32_t(port.m_PortNumber)
        << "\nPort Name       : " << uint32_t(port.m_PortName)
        << "\nIs Init         : " << port.m_bFeaturesInit
        << std::hex
        << "\nm_DevId         : " << port.m_DevId
        << "\nm_VendorId      : " << port.m_VendorId
        << "\nm_SubVendorId   : " << port.m_SubVendorId
        << "\nm_SubDeviceId   : " << port.m_SubDeviceId
        << "\nm_RevisionId    : " << uint32_t(port.m_RevisionId)
        << "\nm_drvFeatureList: " << port.m_drvFeatureList
        << std::dec
        << "\nm_drvInfoVer    : " << Convert::toString(port.m_drvInfoVer)
        << "\nm_drvType       : " << Convert::toString(port.m_drvType)
        << "\nm_HbaName       : " << Convert::toString(&port.m_HbaName)
        << "\nm_DefaultWWPN   : " << Convert::toString(&port.m_DefaultWWPN)
        << "\nIs ZOV          : " << port.m_IsZov
        << "\nSLI mode        : " << port.m_SliMode
        << "\nPCI Bus . #     : " << port.m_PciBus
        << "\nPCI Func. #     : " << port.m_PciFunc
        << "\nVPD Port# (V4)  : " << uint32_t(port.m_VpdPortNum)
        << "\nVPD SN (SN)     : " << port.m_VpdSerialNumber
        << "\nVPD Model (V2)  : " << port.m_VpdModel
        << "\nm_PortType       : " << Convert::toString(port.m_PortType);
}
// clang-format on
