// Creates the ports and PCI functions of a converged adapter. No other thread uses the adapter yet, so this file
// changes the members of the adapter without its lock.
#include <algorithm>

#include "MakerIds.h"
#include "common/HexText.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/boards/ProductData.h"
#include "rmapi/adapters/commands/SliConfig.h"
#include "rmapi/cna/mal/MalDiag.h"
#include "rmapi/cna/mal/MalVpd.h"
#include "rmapi/cna/mal/TagList.h"
#include "rmapi/cna/model/CnaAdapter.h"

// Creates the ports and the functions of the adapter. The ports come first, because each function belongs to a port.
void CnaAdapter::Init(int* nextBoard)
{
    InitPhysicalPortMgmt();
    InitiSCSIMgmt(nextBoard);
    InitNICMgmt(nextBoard);
    InitFCoEMgmt();
    m_bAdapterInit = true;
}

// ---- Ports

// Creates a CnaPort for each physical port of the adapter.
void CnaAdapter::InitPhysicalPortMgmt()
{
    constexpr char STEP[] = "[InitPhysicalPortMgmt]MAL_EnumerateHbas (MAL_GID_PortDiscoveryAndConfiguration)";
    const TagList tags(MAL_EnumerateHbas, m_AdapterTag, MAL_PORT_CONFIGURATIONS);
    if (const RM_STATUS failed = tags.status)
        logEntry(m_pLog, STEP, " failed. Error= ", failed, " .BladeTag tag= 0x", formatHexNumber(m_AdapterTag));
    else
        logEntry(m_pLog, STEP, " OK.\n BladeTag= 0x", formatHexNumber(m_AdapterTag), " , PhysCount= ", tags.size());

    for (size_t i = 0; i < tags.size(); ++i) {
        auto port = std::make_unique<CnaPort>(tags[i], m_pLog);
        port->m_InstanceNumber = uint32_t(i);
        port->m_SerialNumber = m_SerialNumber;
        port->m_pAdapter = this;
        if (const RM_STATUS failed = port->GetProps())
            logEntry(m_pLog, "[InitPhysicalPortMgmt]GetPortProps failed. Error= ", failed, "\n .PhysicalTag= 0x",
                     formatHexNumber(tags[i]));
        m_Ports.insert(std::move(port));
    }
    ReadLoopbackSupport();
}

void CnaAdapter::ReadLoopbackSupport()
{
    // The log has another name for the call below, MAL_GetDiagnosticsProperties().
    constexpr char STEP[] = "[InitNICMgmt]MAL_Diagnostics_GetAttributes(m_BandcoreTag, &PortDiagProperties)";
    int32_t supported = 0;
    if (const RM_STATUS failed = MAL_GetDiagnosticsProperties(m_AdapterTag, &supported)) {
        logEntry(m_pLog, STEP, " failed. Error= ", failed, " .BladeTag= 0x", formatHexNumber(m_AdapterTag));
        return;
    }
    logEntry(m_pLog, STEP, " OK. BladeTag= 0x", formatHexNumber(m_AdapterTag));
    m_bLoopbackSupported = supported != 0;
}

// ---- All kinds of functions

void CnaAdapter::SetInstanceNumberAndAdapter(CnaFunction& function, size_t instance)
{
    function.m_InstanceNumber = uint32_t(instance);
    function.m_SerialNumber = m_SerialNumber;
    function.m_pAdapter = this;
}

void CnaAdapter::AddFunctionToPortAndCount(CnaFunction& function, uint32_t CnaPort::*counter)
{
    // Find the port that has the same number as the function. `counter` is the counter of the port for this kind of
    // function, for example CnaPort::m_NICCount.
    const auto found = std::ranges::find(m_Ports, function.m_PortNumber, &CnaPort::m_PortNumber);
    if (found == m_Ports.end())
        return;
    CnaPort& port = **found;
    function.m_pPort = &port;
    function.m_PortName = port.m_PortName;
    ++(port.*counter);
    port.m_Functions.push_back(&function);
}

// Drussel is the second generation of adapters, Brondel the third, and Morvane the fourth. The last three parameters
// check the device ID, which is different for NIC, iSCSI and FCoE functions.
void CnaAdapter::SetAdapterGenerationByDeviceId(const CnaFunction& function, FamilyCheck isDrussel,
                                                FamilyCheck isBrondel, FamilyCheck isMorvane)
{
    const uint16_t device = function.m_DevId;
    const char* generation = nullptr;
    if (isDrussel(device))
        generation = "2";
    else if (isBrondel(device))
        generation = "3";
    else if (isMorvane(device))
        generation = "4";
    // Keep a generation that is already known, for example from the description of the adapter.
    if (m_bGenerationKnown || !generation)
        return;
    m_Generation = generation;
    m_bMorvane = m_Generation == "4";
    m_bGenerationKnown = true;
}

void CnaAdapter::StoreIfPrimaryFunction(CnaFunction& function)
{
    // The primary function of an adapter has the PCI function number 0. If a card has several adapters, the name of
    // this function's port determines their order.
    if (function.m_PciFunc != 0)
        return;
    m_pPrimaryFunction = &function;
    m_SortKey = function.m_PortName;
}

// `step` is the prefix of the log entry, and `what` is the name of the value.
static void logReplacementByVpd(HBAFeatureLogFile* log, const std::string& step, const char* what,
                                const std::string& formerValue, const std::string& newValue)
{
    const std::string indent(step.size(), ' ');
    logEntry(log, step, "Replace current ", what, ": ", formerValue, "\n", indent, "with VPD ", what, ":        ",
             newValue);
}

// Copies the model and the description from the product data (VPD) of a function to the adapter. If the adapter has no
// serial number, the adapter and the function receive the one from the VPD. `kind` only appears in the log.
void CnaAdapter::CopyModelAndSerialNumberFromVpd(CnaFunction& function, const char* kind)
{
    // An entry consists of a keyword with two letters, one byte for the length, and a text with up to 255 bytes.
    constexpr uint32_t VPD_SIZE = 1024, MAX_ENTRY_SIZE = 2 + 1 + 255;
    const std::string step = joinAsText("[Init", kind, "Mgmt]");
    // If the data is damaged, the last entry can seem to be longer than the data. So the buffer has additional bytes.
    uint8_t vpd[VPD_SIZE + MAX_ENTRY_SIZE] = {};
    uint32_t length = VPD_SIZE;
    if (const RM_STATUS failed = MAL_GetVPD(function.GetHandle(), vpd, &length)) {
        logEntry(m_pLog, step, kind, " GetVPD failed. Error= ", failed);
        return;
    }
    // Replaces the raw data by entries: keyword, length and text. A zero byte ends the list, and GetNextVpdEntry() then
    // returns null.
    CRM_ConvertVPD(vpd, int(length));

    const auto replace = [&](std::string& field, const std::string& value, const char* what) {
        if (value != field)
            logReplacementByVpd(m_pLog, step, what, field, value);
        field = value;
    };
    char key[4];
    uint8_t data[256];
    const uint8_t* next = vpd;
    while (next < vpd + length) {
        const uint8_t* afterEntry = GetNextVpdEntry(next, key, sizeof key, data, sizeof data);
        if (!afterEntry || afterEntry > vpd + length)
            break;
        next = afterEntry;
        const std::string keyword = key, value = Convert::toString(data, sizeof data);
        if (keyword == "V2") {
            replace(m_ModelNumber, value, "model");
        } else if (keyword == "V1") {
            replace(m_Description, value, "model desc");
        } else if (keyword == "SN" && (m_SerialNumber.empty() || m_SerialNumber == "0")) {
            logEntry(m_pLog, step, "Replaced current empty BC serial number: ", m_SerialNumber,
                     "\n             with VPD serial number:        ", value);
            function.m_SerialNumber = m_SerialNumber = value;
        }
    }
    if (next == vpd)
        logEntry(m_pLog, step, "No VPD data");
}

// Adds the critical temperature and the warning temperature to m_Temperature. Does nothing if m_Temperature already
// contains them, or if the current temperature has not been read.
void CnaAdapter::SetDefaultTemperatureThresholds(bool isDirezov)
{
    constexpr uint32_t CRITICAL = 110, WARNING = 105, WARNING_OF_DIREZOV = 100;
    const auto current = uint8_t(m_Temperature), critical = uint8_t(m_Temperature >> 8);
    if (current != 0 && critical == 0)
        m_Temperature |= CRITICAL << 8 | (isDirezov ? WARNING_OF_DIREZOV : WARNING) << 16;
}

// ---- iSCSI

// Creates the objects that represent the iSCSI functions of the adapter. For each function, also reads its properties,
// creates its initiators, and attaches it to its port.
void CnaAdapter::InitiSCSIMgmt(int* nextBoard)
{
    constexpr char STEP[] = "[InitiSCSIMgmt]MAL_EnumerateHbas (MAL_GID_iSCSIPhysicalHBA)";
    const TagList tags(MAL_EnumerateHbas, m_AdapterTag, MAL_ISCSI_FUNCTIONS);
    if (const RM_STATUS failed = tags.status) {
        logEntry(m_pLog, STEP, "failed. Error= ", failed, "\n .BladeTag= ", m_AdapterTag);
        return;
    }
    logEntry(m_pLog, STEP, " OK. BladeTag= 0x", formatHexNumber(m_AdapterTag), " , PhysCount= ", tags.size());

    for (size_t i = 0; i < tags.size(); ++i) {
        iSCSI& function = *m_iSCSIs.emplace_back(std::make_unique<iSCSI>(tags[i], m_pLog));
        SetInstanceNumberAndAdapter(function, i);
        if (const RM_STATUS failed = function.GetProps(/* unused */ false))
            logEntry(m_pLog, "[InitiSCSIMgmt]GetiSCSIProps failed. Error= ", failed, "\n .PhysicalTag= 0x",
                     formatHexNumber(tags[i]));
        logEntry(m_pLog, "[InitiSCSIMgmt]Calling MAL_EnumerateHbas (MAL_GID_iSCSILogicalHBA). BladeTag= 0x",
                 formatHexNumber(m_AdapterTag), ". PhysicalTag= 0x", formatHexNumber(tags[i]),
                 "\n Time: ", HBAFeatureLogFile::todayDate());
        if (i == 0) {  // the product data of the first function describes the whole adapter
            CopyModelAndSerialNumberFromVpd(function, "iSCSI");
            SetDefaultTemperatureThresholds(/* isDirezov */ false);
        }
        CreateInitiators(function, nextBoard);
        AddFunctionToPortAndCount(function, /* counter to increase */ &CnaPort::m_iSCSICount);
        SetAdapterGenerationByDeviceId(function, isDrusseliSCSIBoard, isBrondeliSCSIBoard, isMorvaneiSCSIBoard);
        StoreIfPrimaryFunction(function);
    }
}

// Creates the initiators of an iSCSI function. CRizCNAMgmt then also finds the function by the name or board number of
// an initiator. The first initiator has the same name as the function.
void CnaAdapter::CreateInitiators(iSCSI& function, int* nextBoard)
{
    constexpr char STEP[] = "[InitiSCSIMgmt]MAL_EnumerateHbas (MAL_GID_iSCSILogicalHBA)";
    constexpr size_t INSTANCE_BYTE = 6;  // the first byte of the name after the MAC address
    const std::string tagTexts = joinAsText(" BladeTag= 0x", formatHexNumber(m_AdapterTag), " .PhysicalTag= 0x",
                                            formatHexNumber(function.m_PhysicalTag));
    const TagList tags(MAL_EnumerateHbas, function.m_PhysicalTag, MAL_LOGICAL);
    if (const RM_STATUS failed = tags.status) {
        logEntry(m_pLog, STEP, " failed. Error= ", failed, tagTexts);
        return;
    }
    logEntry(m_pLog, STEP, " returned OK.", tagTexts, " .LogicalCount= 0x", formatHexNumber(uint32_t(tags.size())),
             " Time: ", HBAFeatureLogFile::todayDate());

    for (uint32_t i = 0; i < tags.size(); ++i) {
        iSCSILogicalHBA logical = {uint32_t(tags[i]), i, function.m_HbaName, uint32_t(*nextBoard)};
        ++*nextBoard;
        logical.m_HbaName.wwn[INSTANCE_BYTE] = uint8_t(i);
        function.m_LogicalHBAs.push_back(logical);
        ++m_LogicalHBACount;
        m_pMgmt->AddFunctionUnderBoardNumber(logical.m_VirtualBoardNum, function);
        m_pMgmt->AddFunctionUnderName(logical.m_HbaName, function);
    }
}

// ---- NIC

// Creates an object for each NIC function of the adapter, and attaches it to its port.
void CnaAdapter::InitNICMgmt(int* nextBoard)
{
    constexpr char STEP[] = "[InitNICMgmt]MAL_EnumerateHbas (MAL_GID_NicPhysicalHBA)";
    const TagList tags(MAL_EnumerateHbas, m_AdapterTag, MAL_NIC_FUNCTIONS);
    if (const RM_STATUS failed = tags.status) {
        logEntry(m_pLog, STEP, " failed. Error= ", failed, "\n .BladeTag= 0x", formatHexNumber(m_AdapterTag));
        return;
    }
    logEntry(m_pLog, STEP, " OK.\n BladeTag= 0x", formatHexNumber(m_AdapterTag), " , PhysCount= ", tags.size());

    for (size_t i = 0; i < tags.size(); ++i) {
        NIC& function = *m_NICs.emplace_back(std::make_unique<NIC>(tags[i], m_pLog));
        ++m_NICFunctionCount;
        SetInstanceNumberAndAdapter(function, i);
        function.m_VirtualBoardNum = uint32_t(*nextBoard);
        ++*nextBoard;
        if (const RM_STATUS failed = function.GetProps(/* unused */ true))
            logEntry(m_pLog, "[InitNICMgmt]GetNICProps failed. Error= ", failed, "\n .PhysicalTag= 0x",
                     formatHexNumber(tags[i]));
        // If GetProps() has failed, the next steps use default values.
        UpdateBaseMAC(function);
        AddFunctionToPortAndCount(function, /* counter to increase */ &CnaPort::m_NICCount);
        if (i == 0) {  // the product data of the first function describes the whole adapter
            CopyModelAndSerialNumberFromVpd(function, "NIC");
            SetDefaultTemperatureThresholds(isDirezovNICBoard(function.m_DevId));
        }
        SetAdapterGenerationByDeviceId(function, isDrusselNICBoard, isBrondelNICBoard, isMorvaneNICBoard);
        SetDefaultAdapterModelIfMissing();  // the model depends on the generation
        m_pMgmt->AddFunctionUnderBoardNumber(function.m_VirtualBoardNum, function);
        m_pMgmt->AddFunctionUnderName(function.m_HbaName, function);
        m_pMgmt->AddFunctionUnderCurrentMAC(function);
        StoreIfPrimaryFunction(function);           // uses the port name that AddFunctionToPortAndCount() has set
        SetGenerationIfDirezovOrMorvane(function);  // also replaces a generation that is already known
    }
}

// Replaces the generation of a Direzov or Morvane adapter. SetAdapterGenerationByDeviceId() would keep a generation
// that is already known.
void CnaAdapter::SetGenerationIfDirezovOrMorvane(const NIC& function)
{
    constexpr uint16_t MORVANE_NIC = 0x0720;
    if (function.m_VendorId != RIZ_PCI_VENDOR_ID)
        return;
    if (isDirezovNICBoard(function.m_DevId)) {
        m_Generation = "0";
        m_bDirezov = true;
    } else if (function.m_DevId == MORVANE_NIC) {
        m_Generation = "4";
    }
}

void CnaAdapter::UpdateBaseMAC(const NIC& function)
{
    // The base address of an adapter is the lowest MAC address of its NIC functions. The name of a NIC function begins
    // with its MAC address.
    decltype(m_BaseMAC) mac;
    std::copy_n(function.m_HbaName.wwn, mac.size(), mac.begin());
    if (Convert::isValidMACAddress(m_BaseMAC.data()) && m_BaseMAC <= mac)
        return;
    m_BaseMAC = mac;
    m_BaseMACAddr = hexText(mac.data(), mac.size());
}

void CnaAdapter::SetDefaultAdapterModelIfMissing()
{
    // If the adapter has not reported its model, use the usual model of its generation.
    constexpr std::pair<std::string_view, const char*> MODELS[] = {
        {"2", "VTe74745"}, {"3", "VTe77745"}, {"4", "VTe79744"}};
    for (const auto& [generation, model] : MODELS)
        if (m_Generation == generation && isPlaceholderText(m_ModelNumber))
            m_ModelNumber = model;
}

// ---- FCoE

static void logMissingFactoryName(HBAFeatureLogFile* log, const HbaPort& port)
{
    logEntry(log, "[InitFCoEMgmt] Warning: HbaPort DefaultWWPN is invalid\n   HbaPort BoardNum    : ", port.m_BoardNum,
             "\n   HbaPort HbaName     : ", Convert::toString(&port.m_HbaName),
             "\n   HbaPort DefaultWWPN : ", Convert::toString(&port.m_DefaultWWPN));
}

static void logEqualFactoryNames(HBAFeatureLogFile* log, const HbaPort& hbaPort, const CnaPort& port)
{
    logEntry(log, "[InitFCoEMgmt] DIZA FCoEWWPN == HbaPort DefaultWWPN\nHbaPort HbaName     : ",
             Convert::toString(&hbaPort.m_HbaName),
             "\nHbaPort DefaultWWPN : ", Convert::toString(&hbaPort.m_DefaultWWPN),
             "\nPortDiscoConfig FCoEWWPN : ", Convert::toString(&port.m_FCoEWWPN));
}

// Adds an FCoE function for each FCoE port of this adapter that the driver reports. The CnaPort of an FCoE port is the
// one with the same factory name.
void CnaAdapter::InitFCoEMgmt()
{
    const HbaPortList* inventory = getInventory().GetHbaPortList();
    if (!inventory)
        return;
    for (HbaPort* hbaPort : *inventory) {
        if (hbaPort->m_DefaultWWPN == HBA_NAME{}) {
            logMissingFactoryName(m_pLog, *hbaPort);
            continue;
        }
        const auto found =
            std::ranges::find_if(m_Ports, [&](const auto& port) { return port->m_FCoEWWPN == hbaPort->m_DefaultWWPN; });
        const bool hasFcoeFunction = hbaPort->m_FcoeMapped;
        if (!hbaPort->IsFcoe() || hasFcoeFunction || found == m_Ports.end())
            continue;
        CnaPort& port = **found;
        hbaPort->m_FcoeMapped = true;
        logEqualFactoryNames(m_pLog, *hbaPort, port);
        CopyPortValuesInBothDirections(*hbaPort, port);
        AddFcoeFunction(*hbaPort, port);
    }
}

// Copies values between a port of the inventory and its CnaPort. The CnaPort and its adapter receive values that the
// driver reports, and the port of the inventory receives values that the management service reports.
void CnaAdapter::CopyPortValuesInBothDirections(HbaPort& hbaPort, CnaPort& port)
{
    port.m_FCoEWWPN = hbaPort.m_HbaName;
    port.m_BoardNum = hbaPort.m_BoardNum;
    if (const ReadResult<PortVpd> vpd = hbaPort.GetOrReadVpd(); vpd && !vpd->model.empty())
        m_ModelNumber = port.m_ModelText = vpd->model;
    if (!m_bOemIndicatorRead) {
        m_OemIndicator = SLI_CFG_GetOEMIndicator(hbaPort.m_BoardNum);
        m_bOemIndicatorRead = true;
    }
    // Stores the port number in the inventory, unless the inventory already has it.
    hbaPort.m_PhysicalPortNumber.getOrRead([&](int32_t& number) {
        number = int32_t(port.m_PortNumber);
        return RM_STATUS_OK;
    });
    hbaPort.m_PortName = int32_t(port.m_PortName);  // the names of physical ports are numbers, too
    if (!m_bPcieFromPort && hbaPort.m_PcieInfoValid) {
        m_PcieLinkSpeed = hbaPort.m_PcieLinkSpeed;
        m_PcieBusWidth = hbaPort.m_PcieLinkWidth;
        m_bPcieFromPort = true;
    }
}

void CnaAdapter::AddFcoeFunction(const HbaPort& hbaPort, CnaPort& port)
{
    FCoE& function = *m_FCoEs.emplace_back(std::make_unique<FCoE>(hbaPort.m_HbaName, m_pLog));
    // If the product data (VPD) do not contain the model, they are incomplete. Then use the adapter's serial number.
    const ReadResult<PortVpd> vpd = hbaPort.GetOrReadVpd();
    function.m_SerialNumber = vpd && !vpd->model.empty() ? vpd->serialNumber : m_SerialNumber;
    int32_t number = -1;  // keeps this value if the driver does not know the number
    hbaPort.ReadDisplayedPortNumber(number);
    function.m_PortNumber = uint32_t(number);
    function.m_PortName = port.m_PortName;
    function.m_PortTag = port.GetHandle();
    function.m_BoardNum = port.m_BoardNum;
    function.m_DevId = hbaPort.m_DevId;
    function.m_VendorId = hbaPort.m_VendorId;
    if (const ReadResult<PciIds> ids = hbaPort.GetOrReadPciIds()) {
        function.m_SubVendorId = ids->subsystemVendor;
        function.m_SubDeviceId = ids->subsystem;
        function.m_RevisionId = ids->revision;
    }
    function.m_PciBus = hbaPort.m_PciBus;
    // m_PciFunc also contains the device number: device * PCI_FUNCTIONS_PER_DEVICE + function.
    function.m_PciDevice = hbaPort.m_PciFunc / PCI_FUNCTIONS_PER_DEVICE;
    function.m_PciFunc = hbaPort.m_PciFunc;
    function.m_pPort = &port;
    function.m_pAdapter = this;

    port.m_Functions.push_back(&function);
    ++port.m_FCoECount;
    ++m_FCoEFunctionCount;
    m_pMgmt->AddFunctionUnderName(function.m_HbaName, function);
    m_pMgmt->AddFunctionUnderBoardNumber(uint32_t(port.m_BoardNum), function);
    StoreIfPrimaryFunction(function);
    SetAdapterGenerationByDeviceId(function, isDrusselFCoEBoard, isBrondelFCoEBoard, isMorvaneFCoEBoard);
}
