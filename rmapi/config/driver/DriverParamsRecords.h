// Helpers for the functions that list and change driver parameters.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "rmapi/config/driver/DriverParams.h"

// Finds the board of a port. Returns RM_STATUS_ERROR_WWN_FORMAT if the HBA API does not list the port, or
// RM_STATUS_ERROR_INVALID_HANDLE if the port has no board.
RM_STATUS findParamBoard(HBA_NAME port, int& board);

// Parses the number at the start of a text: decimal, or hexadecimal after "0x". Returns no value if there is no number,
// or if it does not fit into 32 bits.
std::optional<uint32_t> parseParamNumber(const char* text);

// Returns a parameter's name in the form of configuration files, for example "log_verbose" for "log-verbose".
std::string formatConfParamName(const RM_DriverParam& param);

// Writes the parameters that users can change to gDriverParamsBuf1. `kind` is PARAM_PER_PORT, for the current values of
// the running driver, or PARAM_GLOBAL, for the default values.
RM_STATUS fillDriverParamsBuffer(HBA_NAME port, uint16_t kind, uint32_t* count);
// Like the function above, for other platforms. `convertParam` changes a record of the driver into the form for users,
// and returns whether the list contains this parameter.
RM_STATUS fillDriverParamsBuffer(HBA_NAME port, uint32_t* count,
                                 const std::function<bool(RM_DriverParam& param)>& convertParam);
// The driver's own codes for parameters that cannot be changed while the driver is loaded.
constexpr uint16_t DRIVER_CLASS_AFTER_REBOOT = 0, DRIVER_CLASS_AFTER_RELOAD = 2;
// Converts such a code into a value of RM_ParamActivation.
uint16_t convertActivation(uint16_t driverClass);
// Changes the current value of a parameter in gDriverParamsBuf1. `key` and `value` come from a configuration file, for
// example "frfc_log_verbose" and "0x40". Does nothing if there is no such parameter, or no number.
void setBufferedParamValue(std::string_view key, const char* value, uint32_t count);

// A parsed request "name=value", with the parameter that it changes.
struct RequestedParam {
    RM_DriverParam record;
    int index;  // the position in the driver's list, for SetCfgParamUnix()
    uint32_t value;

    bool isInRange() const { return value >= record.low && value <= record.high; }
    bool isDefault() const { return value == record.defaultValue; }
};
// Parses a request. Returns RM_STATUS_OK;
// RM_STATUS_ERROR_PARAM_VALUE if the request contains no number;
// RM_STATUS_ERROR_PARAM_NAME if the board has no such parameter;
// or a failure of GetCfgParamUnix().
RM_STATUS parseParamRequest(int board, HBA_NAME port, const char* request, RequestedParam& param);

// Reads the driver's options on a VMware host, and sets these values in the first `count` records of gDriverParamsBuf1.
// Returns RM_STATUS_ERROR_NO_RESOURCE if another process holds the port's semaphore.
RM_STATUS setBufferedModuleOptions(HBA_NAME port, uint32_t count);
