// Reads the driver's options on a VMware host. A tool of the host prints these options in one line. The library for
// local ports (libadmlocal) does not contain this file, and does not read them.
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

// Returns the first line that the tool prints, or an empty text if the tool cannot be run.
static std::string runTool(const std::string& module)
{
    constexpr size_t MAX_LENGTH = 5118;
    for (const std::string directory : {"/usr/local/sbin", "/usr/sbin", "/sbin"}) {
        const std::string tool = directory + "/esxcfg-module";
        if (access(tool.c_str(), X_OK) != 0)
            continue;
        const Descriptor output(memfd_create("options", MFD_CLOEXEC));
        char text[MAX_LENGTH + 1] = "";
        if (output && runProgram({tool, "-g", module}, output.get()) >= 0 &&
            pread(output.get(), text, MAX_LENGTH, 0) > 0)
            return {text, strcspn(text, "\n")};
        break;
    }
    return {};
}

static Lines readOptions(const std::string& module)
{
    const std::string line = runTool(module);
    const size_t quote = line.find('\'');
    if (quote == std::string::npos)
        return {};
    return splitModprobeLine(line.substr(quote + 1, line.find('\'', quote + 1) - quote - 1));
}

// Reads the name of the port's driver. `module` remains empty if the HBA API does not list the port.
static RM_STATUS readModuleName(HBA_NAME port, std::string& module)
{
    constexpr size_t MAX_LENGTH = 15;
    HbaApiPort api(port, "GetDriverParamsGlobalVMware");
    if (api.status() == RM_STATUS_ERROR_HBA_BUSY) {
        rm_fprintf(LogFp, "\nbuildHbaAttributes: ERROR could NOT acquire semaphore; handle = %x", api.handle());
        return RM_STATUS_ERROR_NO_RESOURCE;
    }
    if (api.status() != RM_STATUS_OK)
        return RM_STATUS_OK;
    HBA_ADAPTERATTRIBUTES attributes{};
    const RM_STATUS status = api.read(attributes);
    module.assign(attributes.DriverName, strnlen(attributes.DriverName, MAX_LENGTH));
    return status;
}

RM_STATUS setBufferedModuleOptions(HBA_NAME port, uint32_t count)
{
    std::string module;
    if (const RM_STATUS failed = readModuleName(port, module); failed || module.empty())
        return failed;
    for (const std::string& option : readOptions(module))
        if (const size_t sign = option.find('='); sign != std::string::npos)
            setBufferedParamValue(option.substr(0, sign), option.c_str() + sign + 1, count);
    return RM_STATUS_OK;
}
