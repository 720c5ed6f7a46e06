// The driver's options on VMware, which a tool of the platform tells:
//
//     frfc enabled = 1 options = 'frfc_nodev_tmo=60 frfc_log_verbose=0x10'
#include <sys/mman.h>
#include <unistd.h>

#include <cstring>

#include "common/Files.h"
#include "common/Log.h"
#include "rmapi/adapters/boards/HbaApiPort.h"
#include "rmapi/config/driver/DriverParamsFiles.h"
#include "rmapi/config/driver/DriverParamsRecords.h"

// The first line that the tool prints; empty when it cannot be run.
static std::string askTool(const std::string& module)
{
    constexpr size_t LONGEST = 5118;
    for (const std::string directory : {"/usr/local/sbin", "/usr/sbin", "/sbin"}) {
        const std::string tool = directory + "/esxcfg-module";
        if (access(tool.c_str(), X_OK) != 0)
            continue;
        const Descriptor output(memfd_create("options", MFD_CLOEXEC));
        char text[LONGEST + 1] = "";
        if (output && runProgram({tool, "-g", module}, output.get()) >= 0 && pread(output.get(), text, LONGEST, 0) > 0)
            return {text, strcspn(text, "\n")};
        break;
    }
    return {};
}

static Lines optionsOf(const std::string& module)
{
    const std::string line = askTool(module);
    const size_t quote = line.find('\'');
    if (quote == std::string::npos)
        return {};
    return wordsOf(line.substr(quote + 1, line.find('\'', quote + 1) - quote - 1));
}

// The name stays empty for a port that the HBA API does not know.
static RM_STATUS readModuleName(HBA_NAME port, std::string& module)
{
    constexpr size_t LONGEST = 15;
    HbaApiPort api(port, "GetDriverParamsGlobalVMware");
    if (api.status() == RM_STATUS_ERROR_HBA_BUSY) {
        rm_fprintf(LogFp, "\nbuildHbaAttributes: ERROR could NOT acquire semaphore; handle = %x", api.handle());
        return RM_STATUS_ERROR_NO_RESOURCE;
    }
    if (api.status() != RM_STATUS_OK)
        return RM_STATUS_OK;
    HBA_ADAPTERATTRIBUTES attributes{};
    const RM_STATUS status = api.read(attributes);
    module.assign(attributes.DriverName, strnlen(attributes.DriverName, LONGEST));
    return status;
}

static bool adaptForVMware(RM_DriverParam& param)
{
    param.activation = reportedActivation(param.activation);
    return (param.flags & PARAM_OFFERED) && ((param.flags & PARAM_GLOBAL) || !(param.flags & PARAM_PER_PORT));
}

RM_STATUS GetDriverParamsGlobalVMware(HBA_NAME port, uint32_t* count)
{
    std::string module;
    if (const RM_STATUS failed = stageDriverParams(port, count, adaptForVMware))
        return failed;
    if (const RM_STATUS failed = readModuleName(port, module); failed || module.empty())
        return failed;
    for (const std::string& option : optionsOf(module))
        if (const size_t sign = option.find('='); sign != std::string::npos)
            stageConfiguredValue(option.substr(0, sign), option.c_str() + sign + 1, *count);
    return RM_STATUS_OK;
}

// Its lines are like: /vmkernel/module/frfc/options = "frfc_nodev_tmo=60 frfc_log_verbose=0x10"
int32_t* readVMwareConfFile(const char* name, int32_t* value)
{
    *value = -1;
    Lines lines;
    readLines("/etc/vmware/esx.conf", lines);
    for (const std::string& line : lines) {
        if (line.find("frfc") == std::string::npos || line.find('=') == std::string::npos)
            continue;
        for (std::string option : wordsOf(line.substr(line.find('=') + 1))) {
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
