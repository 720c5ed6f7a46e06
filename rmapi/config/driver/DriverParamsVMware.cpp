// Lists the driver's global parameters on a VMware host, and reads the host's configuration file.
#include "common/Files.h"
#include "rmapi/config/driver/DriverParamsFiles.h"
#include "rmapi/config/driver/DriverParamsRecords.h"

// Converts a record of the driver. Returns whether the parameter is global, which is also true without the flags
// PARAM_GLOBAL and PARAM_PER_PORT.
static bool convertDriverParamAndCheckIfGlobal(RM_DriverParam& param)
{
    param.activation = convertToParamActivation(param.activation);
    const bool isOnlyPerPort = (param.flags & PARAM_PER_PORT) && !(param.flags & PARAM_GLOBAL);
    return (param.flags & PARAM_OFFERED) && !isOnlyPerPort;
}

// Writes the global parameters to gDriverParamsBuf1, with the values of the running driver. Then replaces these values
// by the options that the host has stored for the driver.
RM_STATUS GetDriverParamsGlobalVMware(HBA_NAME port, uint32_t* count)
{
    const RM_STATUS failed = convertAndFilterDriverParams(port, count, convertDriverParamAndCheckIfGlobal);
    return failed ? failed : copyModuleOptionsToParamList(port, *count);
}

// Reads the value of the driver option `name`, and returns the pointer `value`. The file /etc/vmware/esx.conf contains
// one line with the options of each driver, for example:
//
//     /vmkernel/module/frfc/options = "frfc_nodev_tmo=60 frfc_log_verbose=0x10"
int32_t* readVMwareConfFile(const char* name, int32_t* value)
{
    *value = -1;
    Lines lines;
    readLines("/etc/vmware/esx.conf", lines);
    for (const std::string& line : lines) {
        if (line.find("frfc") == std::string::npos || line.find('=') == std::string::npos)
            continue;
        for (std::string option : splitModprobeLine(line.substr(line.find('=') + 1))) {
            std::erase(option, '"');
            constexpr int ANY_BASE = 0;  // accepts decimal, octal and hexadecimal numbers
            if (option.starts_with(name + std::string("=")) || option.starts_with("frfc_" + std::string(name) + "="))
                *value = int32_t(strtoll(option.c_str() + option.rfind('=') + 1, nullptr, ANY_BASE));
        }
    }
    return value;
}

// Not supported. The function is for permanent changes by SetDriverParam() ("Sdp") for all ports of a VMware host.
RM_STATUS SdpVMwarePermGlobal(HBA_NAME, const char*, uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

// Not supported. The function is for permanent changes by SetDriverParam() ("Sdp") for one port of a VMware host.
RM_STATUS SdpVMwarePermSpecific(HBA_NAME, const char*, uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
