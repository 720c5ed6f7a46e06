// Reads the driver's options on a VMware host, which esxcfg-module prints in one line:
//
//     frfc enabled = 1 options = 'frfc_nodev_tmo=60 frfc_log_verbose=0x10'
//
// libadmlocal has its own version of this file, because it must not run programs.
#include <sys/mman.h>
#include <unistd.h>

#include <cstring>

#include "common/Files.h"
#include "common/Log.h"
#include "rmapi/adapters/boards/HbaApiPort.h"
#include "rmapi/config/driver/DriverParamsFiles.h"
#include "rmapi/config/driver/DriverParamsRecords.h"

// Runs esxcfg-module for a driver. Returns the first line of its output, or an empty text if the tool cannot be run.
static std::string readEsxcfgModuleOutput(const std::string& module)
{
    constexpr size_t MAX_LENGTH = 5118;  // an arbitrary limit; the rest of a longer line is ignored
    for (const std::string directory : {"/usr/local/sbin", "/usr/sbin", "/sbin"}) {
        const std::string tool = directory + "/esxcfg-module";
        if (access(tool.c_str(), X_OK) != 0)
            continue;
        const Descriptor output(memfd_create("options", MFD_CLOEXEC));
        char text[MAX_LENGTH + 1] = "";
        // runProgram() returns -1 if the tool has not run. The exit status of the tool does not matter.
        if (output && runProgram({tool, "-g", module}, output.get()) >= 0 &&
            pread(output.get(), text, MAX_LENGTH, 0) > 0)
            return {text, strcspn(text, "\n")};
        break;  // only the first tool is used, even if it fails
    }
    return {};
}

// Returns the options of a module. In the output of esxcfg-module, they stand between apostrophes.
static Lines readModuleOptions(const std::string& module)
{
    const std::string line = readEsxcfgModuleOutput(module);
    const size_t quote = line.find('\'');
    if (quote == std::string::npos)
        return {};
    return splitModprobeLine(line.substr(quote + 1, line.find('\'', quote + 1) - quote - 1));
}

// Reads the name of the port's driver, which is a kernel module. `module` remains empty if the HBA API does not list
// the port.
static RM_STATUS readKernelModuleName(HBA_NAME port, std::string& module)
{
    constexpr size_t MAX_LENGTH = 15;  // sufficient for the names of our drivers
    HbaApiPort api(port, "GetDriverParamsGlobalVMware");
    if (api.status() == RM_STATUS_ERROR_HBA_BUSY) {
        // This message names another function. It remains as it is, because scripts may search the log for it.
        rm_fprintf(LogFp, "\nbuildHbaAttributes: ERROR could NOT acquire semaphore; handle = %x", api.handle());
        return RM_STATUS_ERROR_NO_RESOURCE;
    }
    // Without the name of the module, its options cannot be read. This is no failure, because gDriverParamsBuf1 already
    // contains the values of the running driver.
    if (api.status() != RM_STATUS_OK)
        return RM_STATUS_OK;
    HBA_ADAPTERATTRIBUTES attributes{};
    const RM_STATUS status = api.read(attributes);
    module.assign(attributes.DriverName, strnlen(attributes.DriverName, MAX_LENGTH));
    return status;
}

RM_STATUS copyModuleOptionsToParamList(HBA_NAME port, uint32_t count)
{
    std::string module;
    if (const RM_STATUS failed = readKernelModuleName(port, module))
        return failed;
    if (module.empty())  // the HBA API does not list the port, so gDriverParamsBuf1 does not change
        return RM_STATUS_OK;
    for (const std::string& option : readModuleOptions(module))
        if (const size_t sign = option.find('='); sign != std::string::npos)
            setValueInParamList(option.substr(0, sign), option.c_str() + sign + 1, count);
    return RM_STATUS_OK;
}
