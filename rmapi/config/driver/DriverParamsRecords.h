// What the lists and the setters of driver parameters share.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "rmapi/config/driver/DriverParams.h"

// 0 and the board of a port; 5 when the HBA API does not know the port, 3 when it has no board.
RM_STATUS findParamBoard(HBA_NAME port, int& board);

// The number that a text begins with: decimal, or hexadecimal behind "0x". None when 32 bits cannot hold it.
std::optional<uint32_t> parseParamNumber(const char* text);

// A parameter's name as configuration files write it: "log_verbose".
std::string formatConfParamName(const RM_DriverParam& param);

// Puts the parameters of a kind that users may change into gDriverParamsBuf1: PARAM_PER_PORT with the values of the
// running driver, PARAM_GLOBAL with the defaults.
RM_STATUS fillDriverParamsBuffer(HBA_NAME port, uint16_t kind, uint32_t* count);
// The same for other platforms: adapt() makes a record of the driver's one for users, and says whether they see it.
RM_STATUS fillDriverParamsBuffer(HBA_NAME port, uint32_t* count, const std::function<bool(RM_DriverParam& param)>& convertParam);
// Classes of parameters as the driver counts them; a change of these waits for its next start.
constexpr uint16_t DRIVER_CLASS_AFTER_REBOOT = 0, DRIVER_CLASS_AFTER_RELOAD = 2;
uint16_t convertActivation(uint16_t driverClass);  // the driver's class of a parameter, as users see it
// Gives the staged parameter of this key ("frfc_log_verbose") the value that a configuration file has for it.
void setBufferedParamValue(std::string_view key, const char* value, uint32_t count);

// A parameter of a board, and what a request "name=value" wants of it.
struct RequestedParam {
    RM_DriverParam record;
    int index;  // for SetCfgParamUnix
    uint32_t value;

    bool isInRange() const { return value >= record.low && value <= record.high; }
    bool isDefault() const { return value == record.defaultValue; }
};
// 0, 21 without a number, 208 when the board has no such parameter, or what GetCfgParamUnix answers.
RM_STATUS parseParamRequest(int board, HBA_NAME port, const char* request, RequestedParam& param);

// Replaces the values of so many staged parameters by the driver's options on VMware. 8: the port is busy.
RM_STATUS setBufferedModuleOptions(HBA_NAME port, uint32_t count);
