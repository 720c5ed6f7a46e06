// Actions and settings for whole controllers: logs, dumps, firmware, and removal of the configuration.
#include <fstream>

#include "simulation/cnaservice/calls/Handlers.h"

namespace service {
namespace {

constexpr char CONTROLLER[] = "Bandcore", LOGGING[] = "ExtFATData", MODE[] = "ExtFATMode";
constexpr int32_t REBOOT_REQUIRED = 55, NO_SUCH_LOG = 205, FILE_ERROR = 319;

constexpr char ROOT[] = "";  // the root of the tree has no type
const Setting debugLevel(ROOT, "DIZADebugLevel");

// ---- Event log

const Action refresh("EventLog", "RefreshEventLog", {}, [](Node&, const Arguments&) -> CallResult { return DONE; });

const Action clearEventLog("EventLog", "ClearEventLog", {}, [](Node& log, const Arguments&) -> CallResult {
    log.removeChildrenOfType("EventLogEntry");
    return DONE;
});

// ---- Dumps. A dump file contains the kind of the dump and the serial number of the adapter.

CallResult writeDump(const Node& controller, const Argument& file, const std::string& kind)
{
    std::ofstream out(*file);
    out << kind << " of " << controller.text("SerialNumber") << std::endl;
    return out ? DONE : FILE_ERROR;
}

// The management service uses the name "FAT data" for the data that a controller collects about its failures. They have
// nothing to do with file systems.
const Action saveFailureData("FATData", "RetrieveFATData", {"File"},
                             [](Node& data, const Arguments& arguments) -> CallResult {
                                 return data.flag("FATDataValid") ? writeDump(*data.parent(), arguments[0], "FAT data")
                                                                  : FAILED;
                             });

const Action clearFailureData("FATData", "ClearFATData", {}, [](Node& data, const Arguments&) -> CallResult {
    data.set("FATDataValid", "False");
    return DONE;
});

const Action saveArmLog(LOGGING, "RetrieveARMLog", {"File", "Snapshot=FLASH|RAM|DDR"},
                        [](Node& logging, const Arguments& arguments) -> CallResult {
                            if (checkValue(logging.text(".Snapshots"), *arguments[1]))
                                return NO_SUCH_LOG;
                            return writeDump(*logging.parent(), arguments[0], *arguments[1] + " log");
                        });

const Action saveCoreDump(CONTROLLER, "RetrieveCobalinkCoreDump", {"File", "[Option]"},
                          [](Node& controller, const Arguments& arguments) -> CallResult {
                              const Argument& option = arguments[1];
                              if (option == "")  // the client can omit the option, but must not pass an empty text
                                  return INVALID_VALUE;
                              return writeDump(controller, arguments[0], option ? *option + " core" : "core");
                          });

// ---- Settings of the firmware log

const Setting portMask(MODE, "PortMask", "0..0xf");
const Setting functionMask(MODE, "PCIFunctionMask", "0..0xff");
const Setting traceLevel(MODE, "TraceLevel", "0|1|4|5|8|16|32|48|64|128|255");

// Changes the log level for the destinations whose argument is "Yes". `firstChoice` is the index of the first of these
// arguments.
CallResult changeLogLevels(Node& logging, const std::string& newLevel, const Arguments& arguments, size_t firstChoice)
{
    for (size_t i = 0; i < std::size(LOG_DESTINATIONS); ++i)
        if (arguments[firstChoice + i] == "Yes")
            setLogLevel(logging, LOG_DESTINATIONS[i], newLevel);
    return DONE;
}

const Action enableLogging(LOGGING, "EnableLoggingOnAllModules",
                           {"Level", "UART=Yes|No", "RAM=Yes|No", "NVRAM=Yes|No", "TFTP=Yes|No"},
                           [](Node& logging, const Arguments& arguments) {
                               constexpr size_t FIRST_CHOICE = 1;  // the argument "UART"
                               return changeLogLevels(logging, *arguments[0], arguments, FIRST_CHOICE);
                           });

const Action disableLogging(LOGGING, "DisableLoggingOnAllModules",
                            {"UART=Yes|No", "RAM=Yes|No", "NVRAM=Yes|No", "TFTP=Yes|No"},
                            [](Node& logging, const Arguments& arguments) {
                                constexpr char NO_LOGGING[] = "255";
                                constexpr size_t FIRST_CHOICE = 0;  // the argument "UART"
                                return changeLogLevels(logging, NO_LOGGING, arguments, FIRST_CHOICE);
                            });

const Action restoreLoggingAction(LOGGING, "SetDefaultLoggingConfiguration", {},
                                  [](Node& logging, const Arguments&) -> CallResult {
                                      restoreLogging(logging);
                                      return DONE;
                                  });

// ---- Firmware

// In the simulation, the first line of a firmware image is its version.
const Action upgradeFirmware(CONTROLLER, "UpgradeFlashROM", {"File"},
                             [](Node& controller, const Arguments& arguments) -> CallResult {
                                 std::ifstream image(*arguments[0]);
                                 std::string version;
                                 if (!getline(image, version))
                                     return FILE_ERROR;
                                 controller.set("FirmwareVersionOnFlash", version);
                                 return DONE;
                             });

const Action saveCommandOutput(CONTROLLER, "RetrieveFwCliData", {"File", "Command"},
                               [](Node& controller, const Arguments& arguments) {
                                   return writeDump(controller, arguments[0], *arguments[1]);
                               });

// ---- Removal of the configuration. These actions only set the property ".Erased", so that tests can see the call.

CallResult markConfigurationAsErased(Node& owner, const Arguments&)
{
    owner.set(".Erased", "yes");
    return DONE;
}

const Action eraseNic("NICPhysicalHBA", "EraseNICConfiguration", {}, markConfigurationAsErased);
const Action erasePort("PortDiscoveryAndConfiguration", "ErasePortAndDiscoveryConfiguration", {},
                       markConfigurationAsErased);
const Action eraseIscsiFunction("iSCSIPhysicalHBA", "EraseConfiguration", {}, markConfigurationAsErased);
const Action eraseInitiator("LogicalHBA", "EraseConfiguration", {}, markConfigurationAsErased);
const Action resetFactoryDefaults(CONTROLLER, "ResetFactoryDefaults", {}, markConfigurationAsErased);
const Action eraseController(CONTROLLER, "EraseAllConfiguration", {}, [](Node& controller, const Arguments& arguments) {
    markConfigurationAsErased(controller, arguments);  // always succeeds
    CallResult result(REBOOT_REQUIRED);
    // CallResult has set the status to FAILED, as for all codes from FIRST_BACKEND_CODE on. But for this action, a real
    // management service returns the code itself.
    result.status = REBOOT_REQUIRED;
    return result;
});

}  // namespace
}  // namespace service
