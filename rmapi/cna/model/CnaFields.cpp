/*
 * Supplies the lock for adapter members and the conversions applied to values read from the
 * management service. The conversions use no shared state, so they may run under the lock, but
 * scheduleConfigEraseAtReboot() calls the service and must run without it.
 */
#include "rmapi/cna/model/CnaFields.h"

#include <algorithm>

#include "rmapi/cna/mal/MalController.h"
#include "rmapi/cna/model/CnaAdapter.h"

std::unique_lock<std::mutex> lockFields(const CnaAdapter* adapter)
{
    // The empty lock owns no mutex, so its destructor unlocks nothing.
    return adapter ? std::unique_lock(adapter->m_FieldsLock) : std::unique_lock<std::mutex>();
}

CnaLinkStatus parseLinkStatus(std::string_view text)
{
    if (text == "Up")
        return CNA_LINK_UP;
    if (text == "Down")
        return CNA_LINK_DOWN;
    // The comparisons are exact: "up" or an empty text gives CNA_LINK_OTHER.
    return text == "n/a" ? CNA_LINK_NOT_APPLICABLE : CNA_LINK_OTHER;
}

std::optional<std::string> formatLinkSpeed(std::string speed)
{
    constexpr std::pair<std::string_view, std::string_view> UNITS[] = {{"Gb", " Gbit/sec"}, {"Mb", " Mbit/sec"}};
    for (const auto& [unit, spelled] : UNITS)
        if (const size_t place = speed.find(unit); place != std::string::npos)
            return speed.replace(place, unit.size(), spelled);
    return std::nullopt;
}

HBA_NAME convertMacToHbaName(const uint8_t (&mac)[6])
{
    HBA_NAME name{};
    std::ranges::copy(mac, name.wwn);
    return name;
}

std::string formatHexNumber(uint32_t number)
{
    return joinAsText(std::hex, number);
}

bool isFresh(time_t readAt)
{
    constexpr double MAX_AGE_SECONDS = 3.0;
    // A `readAt` of 0, the initial value of m_LastRefreshTime, gives a huge age and so is not
    // fresh.
    const double age = difftime(time(nullptr), readAt);
    return age >= 0 && age < MAX_AGE_SECONDS;  // the age is negative if somebody has set the clock back
}

RM_STATUS scheduleConfigEraseAtReboot(int32_t node, const char* action)
{
    constexpr uint8_t EMPTY_PARAMETER = 0;  // MAL_EraseConfig() then sends an empty text, which these actions need
    const RM_STATUS status = MAL_EraseConfig(node, action, EMPTY_PARAMETER);
    return status == RM_STATUS_OK ? RM_STATUS_ERROR_REBOOT_REQUIRED : status;
}
