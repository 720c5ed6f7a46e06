// Helpers for the functions that list and change driver parameters.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "rmapi/config/driver/DriverParams.h"

// Finds the board of a port. Returns RM_STATUS_OK;
// RM_STATUS_ERROR_WWN_FORMAT if the HBA API does not list the port;
// RM_STATUS_ERROR_INVALID_HANDLE if the board map does not contain the port.
RM_STATUS findBoardOfPort(HBA_NAME port, int& board);

// Parses the decimal number, or the hexadecimal number after "0x" or "0X", at the start of a text. -1 becomes
// 0xFFFFFFFF, because configuration files contain large values as negative numbers.
std::optional<uint32_t> parseParamNumber(const char* text);

// Returns the name that a parameter has in configuration files, for example "log_verbose" for "log-verbose".
std::string formatParamNameForConfigFile(const RM_DriverParam& param);

// Lists the parameters that users can change in gDriverParamsBuf1: with the current values for PARAM_PER_PORT, or with
// the default values for PARAM_GLOBAL.
RM_STATUS listChangeableParams(HBA_NAME port, uint16_t kind, uint32_t* count);
// Like listChangeableParams(), but `convertParam` converts each record, and returns whether the list contains it.
// VMware and Solaris need other lists than Linux.
RM_STATUS convertAndFilterDriverParams(HBA_NAME port, uint32_t* count,
                                       const std::function<bool(RM_DriverParam& param)>& convertParam);
// The driver reports for each parameter a number that says when a change takes effect. These two numbers mean that the
// parameter cannot be changed while the driver is loaded.
constexpr uint16_t DRIVER_CLASS_AFTER_REBOOT = 0, DRIVER_CLASS_AFTER_RELOAD = 2;
// Converts the driver's number for a parameter, which says when a change takes effect, into a value of
// RM_ParamActivation.
uint16_t convertToParamActivation(uint16_t driverClass);
// Copies a value from a configuration file to the first `count` records of gDriverParamsBuf1. `key` is for example
// "frfc_log_verbose". Ignores unknown parameters, and values that are not numbers.
void setValueInParamList(std::string_view key, const char* value, uint32_t count);

// A parsed request "name=value".
struct RequestedParam {
    RM_DriverParam record;  // the driver's record of the parameter, with its limits and default value
    int index;              // the position of the parameter in the driver's list, for SetCfgParamUnix()
    uint32_t value;

    bool isInRange() const { return value >= record.low && value <= record.high; }
    bool isDefault() const { return value == record.defaultValue; }
};
// Parses a request. Returns RM_STATUS_OK;
// RM_STATUS_ERROR_PARAM_VALUE if the request contains no number;
// RM_STATUS_ERROR_PARAM_NAME if the board has no such parameter;
// or a failure of GetCfgParamUnix().
RM_STATUS parseRequestAndFindParam(int board, HBA_NAME port, const char* request, RequestedParam& param);

// Reads the driver's options on a VMware host, and copies their values to the first `count` records of
// gDriverParamsBuf1. Returns RM_STATUS_ERROR_NO_RESOURCE if another process holds the port's semaphore.
RM_STATUS copyModuleOptionsToParamList(HBA_NAME port, uint32_t count);
