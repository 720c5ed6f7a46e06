#include "rmapi/cna/model/CnaPort.h"

#include <algorithm>
#include <cctype>
#include <functional>

#include "rmapi/cna/mal/MalPort.h"

CnaPort::CnaPort(int tag, HBAFeatureLogFile* log) : m_PortTag(tag), m_pLog(log)
{
    // Until the properties are read, these elements of m_Properties are 0, and all others are CNA_UNKNOWN. No attribute
    // uses the elements 4, 7 and 33.
    constexpr size_t STATISTIC_825 = 5;  // the value of the attribute CnaPortStat825
    constexpr size_t INITIALLY_ZERO[] = {
        PORT_WORD_SPEED_MODE, PORT_WORD_CABLE_LENGTH, PORT_WORD_FLAGS, 4, STATISTIC_825, 7, 33};
    m_Properties.fill(CNA_UNKNOWN);
    for (const size_t word : INITIALLY_ZERO)
        m_Properties[word] = 0;
}

CnaPort::~CnaPort() = default;

RM_STATUS CnaPort::LogIfFailed(RM_STATUS status, const char* message) const
{
    if (status != RM_STATUS_OK)
        logEntry(m_pLog, message, status);
    return status;
}

RM_BEACON_STATE CnaPort::GetBeaconing()
{
    MAL_PortProperties properties{};
    const RM_STATUS status = MAL_GetGroup_PortDiscoveryAndConfiguration(m_PortTag, &properties);
    if (LogIfFailed(
            status,
            "[PortDiscoConfig::Beaconing] Get op failed (MAL_GetGroup_PortDiscoveryAndConfiguration). rmStatus="))
        return RM_BEACON_UNKNOWN;
    if (properties.BeaconState == MAL_ENABLED)
        return RM_BEACON_ON;
    return properties.BeaconState == MAL_DISABLED ? RM_BEACON_OFF : RM_BEACON_UNKNOWN;
}

RM_STATUS CnaPort::SetBeaconing(RM_BEACON_STATE state)
{
    const MAL_PortSettings settings = {.Beacon = state == RM_BEACON_ON ? MAL_ENABLED : MAL_DISABLED};
    return LogIfFailed(MAL_SetPortPhysicalProperties(m_PortTag, &settings),
                       "[PortDiscoConfig::Beaconing] Set op failed (MAL_SetPortPhysicalProperties). rmStatus=");
}

RM_STATUS CnaPort::GetTxThrottle(uint32_t* value)
{
    if (!value)
        return RM_STATUS_ERROR;
    int32_t throttle = 0;
    const RM_STATUS status = MAL_GetTxThrottle(m_PortTag, &throttle);
    if (LogIfFailed(status, "[PortDiscoConfig::GetTxThrottle] Get op failed (MAL_GetTxThrottle). rmStatus="))
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    *value = uint32_t(throttle);
    return RM_STATUS_OK;
}

RM_STATUS CnaPort::SetTxThrottle(uint32_t value)
{
    // "Get op failed" is the fixed text of this failure, although the call is a change. Only the log contains the
    // status of the service.
    const RM_STATUS status = MAL_SetTxThrottle(m_PortTag, int32_t(value));
    if (LogIfFailed(status, "[PortDiscoConfig::SetTxThrottle] Get op failed (MAL_SetTxThrottle). err="))
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    return RM_STATUS_OK;
}

// Configures the VN-tags of a PCI function with the file `info->path`.
RM_STATUS CnaPort::SetVNTagConfigInfo(rmvntagconfigInfo* info, uint32_t function)
{
    if (!info)
        return RM_STATUS_ERROR_INVALID_ARG;
    return LogIfFailed(MAL_VNTagConfigProvisionInfo(m_PortTag, int32_t(function), copyFieldText(info->path).c_str()),
                       "[PortDiscoConfig::SetVNTagConfigInfo] Failed (MAL_VNTagConfigProvisionInfo). err=");
}

RM_STATUS CnaPort::SetPhyPortSpeed(const char* speed, RM_PHY_SPEED_MODE mode, int cableLength)
{
    if (mode != PHY_SPEED_DEFAULT && mode != PHY_SPEED_AUTO && mode != PHY_SPEED_FORCE)
        return RM_STATUS_ERROR_INVALID_ARG;
    // "Get op failed" is the fixed text of this failure in the log, although the call is a change.
    return LogIfFailed(MAL_SetPhyPortSpeedSettings(m_PortTag, speed, mode, int8_t(cableLength)),
                       "[PortDiscoConfig::SetPhyPortSpeed] Get op failed (MAL_SetPhyPortSpeedSettings). err=");
}

// Erases the settings of the port at the next reboot.
RM_STATUS CnaPort::EraseConfig()
{
    return scheduleConfigEraseAtReboot(m_PortTag, "ErasePortAndDiscoveryConfiguration");
}

// Parses a list of the speeds that a port can choose by auto-negotiation ("AN"). Adds the first `count` speeds of
// `list` to `speeds`, and sorts `speeds` from high to low.
void CnaPort::ANspeedVals(uint32_t count, std::string unit, const std::string* list, std::vector<uint32_t>* speeds)
{
    // `list` is a text such as "10gb,40gb,1gb". The unit follows each number, and a comma separates the speeds.
    constexpr size_t UNIT_AND_COMMA_LENGTH = 3;
    std::ranges::transform(unit, unit.begin(), [](unsigned char letter) { return char(tolower(letter)); });
    const size_t oldCount = speeds->size();
    size_t position = 0;
    for (; count > 0; --count) {
        const size_t found = list->find(unit, position);
        if (found == std::string::npos)
            break;
        const size_t comma = list->rfind(',', found);
        const size_t start = comma == std::string::npos ? position : comma + 1;
        const size_t length = found - position;  // at least the length of the number; atoi() ignores the rest
        speeds->push_back(uint32_t(atoi(list->substr(start, length).c_str())));
        position = found + UNIT_AND_COMMA_LENGTH;  // the next number begins here
    }
    if (speeds->size() > oldCount)
        std::ranges::sort(*speeds, std::greater());
}
