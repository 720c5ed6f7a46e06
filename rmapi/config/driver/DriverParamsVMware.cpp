// Lists the driver's global parameters on a VMware host, and reads the host's configuration file.
#include "common/Files.h"
#include "rmapi/config/driver/DriverParamsFiles.h"
#include "rmapi/config/driver/DriverParamsRecords.h"

// Converts a record that the driver has returned, and returns whether users can see the parameter.
static bool convertParamAndCheckVisible(RM_DriverParam& param)
{
    param.activation = convertActivation(param.activation);
    return (param.flags & PARAM_OFFERED) && ((param.flags & PARAM_GLOBAL) || !(param.flags & PARAM_PER_PORT));
}

RM_STATUS GetDriverParamsGlobalVMware(HBA_NAME port, uint32_t* count)
{
    const RM_STATUS failed = fillDriverParamsBuffer(port, count, convertParamAndCheckVisible);
    return failed ? failed : readModuleOptionsIntoBuffer(port, *count);
}

// /etc/vmware/esx.conf contains one line with the options of each driver, for example:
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
            if (option.starts_with(name + std::string("=")) || option.starts_with("frfc_" + std::string(name) + "="))
                *value = int32_t(strtoll(option.c_str() + option.rfind('=') + 1, nullptr, 0));
        }
    }
    return value;
}

RM_STATUS SdpVMwarePermGlobal(HBA_NAME, const char*, uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS SdpVMwarePermSpecific(HBA_NAME, const char*, uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
