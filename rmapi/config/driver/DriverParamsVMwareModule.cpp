// The driver's options on VMware, which a tool of the platform tells. The library for this host alone does not ask.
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
    return splitModprobeLine(line.substr(quote + 1, line.find('\'', quote + 1) - quote - 1));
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

RM_STATUS setBufferedModuleOptions(HBA_NAME port, uint32_t count)
{
    std::string module;
    if (const RM_STATUS failed = readModuleName(port, module); failed || module.empty())
        return failed;
    for (const std::string& option : optionsOf(module))
        if (const size_t sign = option.find('='); sign != std::string::npos)
            setBufferedParamValue(option.substr(0, sign), option.c_str() + sign + 1, count);
    return RM_STATUS_OK;
}
