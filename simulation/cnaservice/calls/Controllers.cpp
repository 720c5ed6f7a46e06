// Calls for whole controllers: logs, dumps, firmware, and removal of the configuration.
#include <fstream>

#include "simulation/cnaservice/calls/Handlers.h"

namespace service {
namespace {

constexpr char CONTROLLER[] = "Bandcore", LOGGING[] = "ExtFATData", MODE[] = "ExtFATMode";
constexpr int32_t REBOOT_REQUIRED = 55, NO_SUCH_LOG = 205, FILE_ERROR = 319;

const Setting debugLevel("", "DIZADebugLevel");

// ---- Event log

const Action refresh("EventLog", "RefreshEventLog", {}, [](Node&, const Slots&) -> CallResult { return DONE; });

const Action clear("EventLog", "ClearEventLog", {}, [](Node& log, const Slots&) -> CallResult {
    log.removeAll("EventLogEntry");
    return DONE;
});

// ---- Dumps. A dump file contains the kind of the dump and the serial number of the adapter.

CallResult writeDump(const Node& controller, const Slot& file, const std::string& kind)
{
    std::ofstream out(*file);
    out << kind << " of " << controller.text("SerialNumber") << std::endl;
    return out ? DONE : FILE_ERROR;
}

const Action fatData("FATData", "RetrieveFATData", {"File"}, [](Node& data, const Slots& slots) -> CallResult {
    return data.flag("FATDataValid") ? writeDump(*data.parent(), slots[0], "FAT data") : FAILED;
});

const Action clearFatData("FATData", "ClearFATData", {}, [](Node& data, const Slots&) -> CallResult {
    data.set("FATDataValid", "False");
    return DONE;
});

const Action armLog(LOGGING, "RetrieveARMLog", {"File", "Snapshot=FLASH|RAM|DDR"},
                    [](Node& logging, const Slots& slots) -> CallResult {
                        if (checkValue(logging.text(".Snapshots"), *slots[1]))
                            return NO_SUCH_LOG;
                        return writeDump(*logging.parent(), slots[0], *slots[1] + " log");
                    });

const Action coreDump(CONTROLLER, "RetrieveCobalinkCoreDump", {"File", "[Option]"},
                      [](Node& controller, const Slots& slots) -> CallResult {
                          if (slots[1] == "")
                              return INVALID_VALUE;
                          return writeDump(controller, slots[0], slots[1] ? *slots[1] + " core" : "core");
                      });

// ---- Settings of the firmware log

const Setting portMask(MODE, "PortMask", "0..0xf");
const Setting functionMask(MODE, "PCIFunctionMask", "0..0xff");
const Setting traceLevel(MODE, "TraceLevel", "0|1|4|5|8|16|32|48|64|128|255");

// Sets the log level for those destinations (UART, RAM, NVRAM, TFTP) whose parameter is "Yes". `slot` is the index of
// the first of these four parameters.
CallResult setAllLevels(Node& logging, const std::string& newLevel, const Slots& slots, size_t slot)
{
    for (const char* destination : LOG_DESTINATIONS)
        if (slots[slot++] == "Yes")
            setLogLevel(logging, destination, newLevel);
    return DONE;
}

const Action enableLogging(LOGGING, "EnableLoggingOnAllModules",
                           {"Level", "UART=Yes|No", "RAM=Yes|No", "NVRAM=Yes|No", "TFTP=Yes|No"},
                           [](Node& logging, const Slots& slots) {
                               return setAllLevels(logging, *slots[0], slots, 1);
                           });

const Action disableLogging(LOGGING, "DisableLoggingOnAllModules",
                            {"UART=Yes|No", "RAM=Yes|No", "NVRAM=Yes|No", "TFTP=Yes|No"},
                            [](Node& logging, const Slots& slots) { return setAllLevels(logging, "255", slots, 0); });

const Action defaults(LOGGING, "SetDefaultLoggingConfiguration", {}, [](Node& logging, const Slots&) -> CallResult {
    restoreLogging(logging);
    return DONE;
});

// ---- Firmware

// The first line of a firmware image is its version.
const Action upgrade(CONTROLLER, "UpgradeFlashROM", {"File"}, [](Node& controller, const Slots& slots) -> CallResult {
    std::ifstream image(*slots[0]);
    std::string version;
    if (!getline(image, version))
        return FILE_ERROR;
    controller.set("FirmwareVersionOnFlash", version);
    return DONE;
});

const Action commandLine(CONTROLLER, "RetrieveFwCliData", {"File", "Command"},
                         [](Node& controller, const Slots& slots) {
                             return writeDump(controller, slots[0], *slots[1]);
                         });

// ---- Removal of the configuration. The node then has the property ".Erased", so that tests can see the call.

CallResult erase(Node& owner, const Slots&)
{
    owner.set(".Erased", "yes");
    return DONE;
}

const Action eraseNic("NICPhysicalHBA", "EraseNICConfiguration", {}, erase);
const Action erasePort("PortDiscoveryAndConfiguration", "ErasePortAndDiscoveryConfiguration", {}, erase);
const Action eraseIscsiFunction("iSCSIPhysicalHBA", "EraseConfiguration", {}, erase);
const Action eraseInitiator("LogicalHBA", "EraseConfiguration", {}, erase);
const Action factory(CONTROLLER, "ResetFactoryDefaults", {}, erase);
const Action eraseAll(CONTROLLER, "EraseAllConfiguration", {}, [](Node& controller, const Slots& slots) {
    CallResult result = erase(controller, slots);
    result.status = result.code = REBOOT_REQUIRED;
    return result;
});

}  // namespace
}  // namespace service
