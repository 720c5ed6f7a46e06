#include "rmapi/cna/model/CnaAdapter.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "common/Bytes.h"
#include "rmapi/cna/mal/MalController.h"
#include "rmapi/cna/mal/MalPersonality.h"

CnaAdapter::CnaAdapter(int tag, HBAFeatureLogFile* log, CRizCNAMgmt* manager)
    : m_AdapterTag(tag), m_pMgmt(manager), m_EventLog(unsigned(tag))
{
    m_pLog = log;
    m_OemIndicator = 0;
}

// Not supported: always fails. Only the status says whether the caller has passed a valid pointer.
RM_STATUS CnaAdapter::GetVNTagState(uint32_t* state)
{
    return state ? RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED : RM_STATUS_ERROR_INVALID_ARG;
}

// Erases all settings of the adapter at the next reboot.
RM_STATUS CnaAdapter::EraseConfig()
{
    return scheduleConfigEraseAtReboot(m_AdapterTag, "EraseAllConfiguration");
}

// ---- Properties

// Converts the text of the management service to a value of the attribute FirmwareStatus.
static uint32_t parseFirmwareStatus(std::string_view text)
{
    constexpr uint32_t OTHER = 2;
    constexpr std::pair<std::string_view, uint32_t> CODES[] = {
        {"Ready", 1}, {"Working", 3}, {"Degraded", 4}, {"Critical", 5}, {"Failed", 6}};
    for (const auto& [word, code] : CODES)
        if (text == word)
            return code;
    return OTHER;
}

void CnaAdapter::CopyFirmwareVersionsAndStatusFrom(const MAL_ControllerProperties& properties)
{
    m_ActiveFWVersion = copyFieldText(properties.ActiveFirmwareVersion);
    m_FWVersionOnFlash = copyFieldText(properties.FirmwareVersionOnFlash);
    m_BIOSVersion = copyFieldText(properties.BIOSVersion);
    m_BootCodeVersion = copyFieldText(properties.BootCodeVersion);
    m_FirmwareStatus = parseFirmwareStatus(copyFieldText(properties.FirmwareStatus));
    // This array is indexed by CnaVersionText, so its texts must have the order of that enum.
    m_VersionTexts = {copyFieldText(properties.IPLFileName),          copyFieldText(properties.NCSIVersion),
                      copyFieldText(properties.FCoEUniversalVersion), copyFieldText(properties.FCoEx86BIOSVersion),
                      copyFieldText(properties.FCoEEFIVersion),       copyFieldText(properties.FCoEFCODEVersion),
                      copyFieldText(properties.UEFIBIOSVersion),      copyFieldText(properties.UEFINICVersion),
                      copyFieldText(properties.UEFIFCODEVersion),     copyFieldText(properties.UEFISCSIVersion),
                      copyFieldText(properties.PHYConfigurationId),   copyFieldText(properties.PHYFirmwareVersion),
                      copyFieldText(properties.PXEBIOSVersion)};
}

// Copies the names that the management service reports. But names from the product data and from the FCoE ports have
// priority: this function keeps them.
void CnaAdapter::CopyNamesAndAdapterGenerationFrom(const MAL_ControllerProperties& properties)
{
    m_Manufacturer = copyFieldText(properties.Manufacturer);
    if (m_Description.empty())
        m_Description = copyFieldText(properties.Description);
    if (m_ModelNumber.empty())
        m_ModelNumber = copyFieldText(properties.ModelNumber);
    // If a port has an FCoE function, the driver reports the board number and the model of this function. For all other
    // ports, the board number is -1, and the model is empty.
    const auto portWithOtherModel = std::ranges::find_if(m_Ports, [&](const auto& port) {
        const bool isReportedByDriver = port->m_FCoECount > 0 && port->m_BoardNum != -1;
        return isReportedByDriver && !port->m_ModelText.empty() && port->m_ModelText != m_ModelNumber;
    });
    if (portWithOtherModel != m_Ports.end())
        m_ModelNumber = (*portWithOtherModel)->m_ModelText;

    // Normally, the description begins with this word and the digit of the generation, for example "Bandcore 3 2-port".
    // The code relies on this: it only checks that the description contains the word.
    constexpr std::string_view BEFORE_GENERATION = "Bandcore ";
    if (m_Description.find(BEFORE_GENERATION) == std::string::npos)
        return;
    m_bGenerationKnown = true;
    if (m_Description.size() > BEFORE_GENERATION.size())
        m_Generation = m_Description.substr(BEFORE_GENERATION.size(), 1);
}

void CnaAdapter::CopySerialNumbersFrom(const MAL_ControllerProperties& properties)
{
    m_VendorSerialNumber = copyFieldText(properties.DovoveSerialNumber);
    m_OEMSerialNumber = copyFieldText(properties.OEMSerialNumber);
    if (!m_SerialNumber.empty() && m_SerialNumber != "0")
        return;
    // The adapter has no serial number yet. Use the first of these three that is not missing.
    const std::string candidates[] = {copyFieldText(properties.SerialNumber), m_OEMSerialNumber, m_VendorSerialNumber};
    const std::string* first = std::ranges::find_if(
        candidates, [](const std::string& text) { return !text.empty() && text != "N/A" && text != "n/a"; });
    m_SerialNumber = first == std::end(candidates) ? "N/A" : *first;
}

void CnaAdapter::CopyHardwarePropertiesFrom(const MAL_ControllerProperties& properties)
{
    constexpr uint32_t THRESHOLDS = 0x00FFFF00;  // the second and the third byte of m_Temperature
    m_PersonalityWord = properties.PersonalityManagementWord;
    m_Capabilities = copyFieldText(properties.Capabilities);
    m_ControllerType = copyFieldText(properties.ControllerType);
    m_PortControllerName = copyFieldText(properties.PortControllerName);
    m_ProtocolSupported = copyFieldText(properties.ProtocolSupported);
    m_MaxSupportedController = uint32_t(properties.MaxSupportedController);
    if (!m_bPcieFromPort) {  // otherwise the members contain the values that the driver has reported
        m_PcieLinkSpeed = copyFieldText(properties.PCIExpressLinkSpeed);
        m_PcieBusWidth = copyFieldText(properties.PCIExpressBusWidth);
    }
    // The current temperature is in the lowest byte.
    m_Temperature = (m_Temperature & THRESHOLDS) | uint8_t(properties.BandcoreOnDieTemperature);
}

// Reads the properties of the adapter into the members of this object, unless they are less than 3 seconds old.
RM_STATUS CnaAdapter::GetProps()
{
    if (isFresh(copyUnderLock(this, m_LastPropsTime)))
        return copyUnderLock(this, m_PropsStatus);
    // A failure does not change m_LastPropsTime, so the next call tries again to read the properties.
    if (!MAL_isControllerAlive(m_AdapterTag)) {
        // If another thread has just read the properties, they count as fresh. The next calls then return this failure.
        const auto lock = lockFields(this);
        m_PropsStatus = RM_STATUS_ERROR;
        return RM_STATUS_ERROR;
    }
    MAL_ControllerProperties properties{};
    if (const RM_STATUS failed = MAL_GetBCProperties(m_AdapterTag, &properties)) {
        logEntry(m_pLog, "[GetProps]MAL_GetBCProperties returned status= ", failed, "\n .bc tag= ", m_AdapterTag);
        return failed;  // the controller is only busy, so m_PropsStatus does not change
    }
    const auto lock = lockFields(this);
    CopyFirmwareVersionsAndStatusFrom(properties);
    CopyNamesAndAdapterGenerationFrom(properties);
    CopySerialNumbersFrom(properties);
    CopyHardwarePropertiesFrom(properties);
    m_LastPropsTime = time(nullptr);
    m_PropsStatus = RM_STATUS_OK;
    return RM_STATUS_OK;
}

// ---- Personalities

// Finds the index of a personality in the list of available personalities. `index` keeps its value if the list does not
// contain the name.
static void findPersonalityIndex(const PersonalityProp& personalities,
                                 const char (&name)[sizeof PersonalityProp::current], uint32_t& index)
{
    // A name that fills its field has no final zero. So compare the whole fields, and not the texts.
    for (uint32_t i = 0; i < personalities.count; ++i)
        if (memcmp(personalities.available[i], name, sizeof personalities.available[i]) == 0) {
            index = i;
            return;
        }
}

RM_STATUS CnaAdapter::GetAdapterPersonalityInfo(RM_PersonalityInfo* info)
{
    if (!info)
        return RM_STATUS_ERROR_INVALID_ARG;
    PersonalityProp personalities{};
    const RM_STATUS status = MAL_GetAdapterPersonalityInfo(m_AdapterTag, &personalities);
    logComment(m_pLog, "CBandcore::GetAdapterPersonalityInfo. m_BandcoreTag: 0x", formatHexNumber(m_AdapterTag));
    logEntry(m_pLog, "MAL_GetAdapterPersonalityInfo status: 0x", formatHexNumber(status));
    if (status != RM_STATUS_OK)
        return status;

    const uint32_t count = std::min(personalities.count, MAL_MAX_PERSONALITIES);
    personalities.count = count;
    const uint32_t capacity = info->NumberOfEntries;
    info->NumberOfEntries = count;
    if (capacity < count) {
        logEntry(m_pLog, "Returning RM_STATUS_ERROR_MORE_DATA...\n    (in)pPersInfo->NumberOfEntries:", capacity,
                 "    (required)PersonalityProp.NumAvailPersonalities:", count);
        return RM_STATUS_ERROR_MORE_DATA;
    }
    findPersonalityIndex(personalities, personalities.current, info->CurrentPersonalityInd);
    findPersonalityIndex(personalities, personalities.configured, info->ConfigPersonalityInd);
    logEntry(m_pLog, "pPersInfo->NumberOfEntries:        ", info->NumberOfEntries,
             "\npPersInfo->CurrentPersonalityInd:  ", info->CurrentPersonalityInd,
             "\npPersInfo->ConfigPersonalityInd:   ", info->ConfigPersonalityInd);
    for (uint32_t i = 0; i < count; ++i) {
        char* end = std::ranges::copy(personalities.available[i], info->names[i]).out;
        *end = '\0';
        logEntry(m_pLog, "PersonalityProp.AvailPersonalities[", i, "].Name:  ", info->names[i]);
    }
    return RM_STATUS_OK;
}

RM_STATUS CnaAdapter::ChangeAdapterPersonality(const char* name)
{
    if (!name)
        return RM_STATUS_ERROR_INVALID_ARG;
    char personality[sizeof PersonalityProp::current];  // with a final zero, so a longer name is cut
    copyText(personality, std::string_view(name, strnlen(name, sizeof personality)));
    const RM_STATUS status = MAL_ChangeAdapterPersonality(m_AdapterTag, personality);
    logComment(m_pLog, "CBandcore::ChangeAdapterPersonality. m_BandcoreTag: 0x", formatHexNumber(m_AdapterTag));
    logEntry(m_pLog, "MAL_ChangeAdapterPersonality status: 0x", formatHexNumber(status),
             " . NewPersonality: ", personality);
    return status;
}
