// adapterctl changes the simulated adapters from a shell of the simulated host.
#include <dlfcn.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <mutex>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "rmapi/adapters/commands/Kdl.h"
#include "simulation/adapters/Control.h"
#include "simulation/adapters/Faults.h"
#include "simulation/adapters/FcPort.h"
#include "simulation/adapters/Scenario.h"
#include "simulation/adapters/Targets.h"
#include "simulation/adapters/VirtualPorts.h"
#include "simulation/simhost/Host.h"

namespace {

constexpr char USAGE[] = R"(usage: adapterctl COMMAND
Changes the adapters of the simulated host on which it runs. BOARD is the driver's number for a port.
  link BOARD up|down|loopback|unplugged    changes the link of a port. If the port is out of service, "up" only plugs
                                           in the cable
  temperature BOARD CELSIUS [overheated]   changes the temperature of an adapter
  dump BOARD                               lets an adapter fail, so that the driver reports a dump
  add-target BOARD WWPN [DISKS]            adds a storage port to the fabric
  remove-target BOARD WWPN                 removes a storage port from the fabric
  add-virtual-port BOARD WWPN              adds a virtual port to a port
  set BOARD KEY VALUE                      changes a value that the scenario defines for a port, for example
                                           statistics.InvalidCRCCount
  reboot [cold]                            restarts the host; "cold" also switches the power off
  reload-driver                            loads the driver of the adapters again
  create SCENARIO-FILE                     replaces all adapters of the host. After this, only programs that have
                                           as many bits (32 or 64) as this adapterctl can use the adapters.
  fail CALL [board=N] [command=N] [skip=N] [times=N] [result=N] [status=N] [response=N] [additional=N] [delay=MS]
       [execute=1]                         lets calls to a function of the driver library or the HBA API fail, and
                                           prints the number of this fault. If CALL is '', all functions fail, each
                                           with its usual error. For the names of the functions, see the headers
                                           rmapi/adapters/commands/Kdl.h and include/HbaApi.h.
  heal [FAULT]                             removes the fault with this number, or all faults
)";

using Arguments = std::span<char*>;

sim::Port* findPort(const char* board)
{
    uint64_t number;
    return sim::parseNumber(board, number) ? sim::Store::get()->findPortByBoard(static_cast<int>(number)) : nullptr;
}

bool setLink(Arguments arguments)
{
    sim::Port* port = findPort(arguments[0]);
    sim::LinkState state;
    if (!port || !sim::parseLinkState(arguments[1], state))
        return false;
    sim::setLink(*port, state);
    return true;
}

bool setTemperature(Arguments arguments)
{
    sim::Port* port = findPort(arguments[0]);
    uint64_t celsius;
    const bool overheated = arguments.size() > 2 && strcmp(arguments[2], "overheated") == 0;
    if (!port || !sim::parseNumber(arguments[1], celsius) || (arguments.size() > 2 && !overheated))
        return false;
    sim::setTemperature(*port, static_cast<int>(celsius), overheated);
    return true;
}

// Finds a function of the driver library or the HBA API. Returns null if there is no function with this name.
void* findLibraryFunction(const char* name)
{
    for (const std::string& path : {std::string(sim::BUILD_DIR) + "/lib/libkdl.so", std::string("libHBAAPI.so.2")}) {
        void* const library = dlopen(path.c_str(), RTLD_LAZY);
        if (void* const function = library ? dlsym(library, name) : nullptr)
            return function;
    }
    return nullptr;
}

bool createDump(Arguments arguments)
{
    sim::Port* port = findPort(arguments[0]);
    const auto setDumpMode = reinterpret_cast<decltype(&KDL_SetDumpEnv)>(findLibraryFunction("KDL_SetDumpEnv"));
    if (!port || !setDumpMode)
        return false;
    // The firmware of a newer adapter stores a dump before the driver reports it. For an older adapter, this call
    // fails, because the management library creates the dump.
    setDumpMode((*port)->board, KDL_ENV_FIRMWARE_DUMP);
    sim::notifyChange(*port, sim::Change::Dump);
    return true;
}

bool addTarget(Arguments arguments)
{
    sim::Port* port = findPort(arguments[0]);
    sim::Target target{.name = "Added storage port"};
    uint64_t disks = 1;
    if (!port || !sim::parseWwn(arguments[1], target.wwpn) ||
        (arguments.size() > 2 && !sim::parseNumber(arguments[2], disks)) || disks > sim::MAX_LUNS)
        return false;
    std::copy_n(target.wwpn, sizeof target.wwpn, target.wwnn);
    constexpr uint32_t FIRST_FC_ID = 0x500000;  // the targets of scenarios have lower addresses
    target.fcId = FIRST_FC_ID | static_cast<uint32_t>(target.wwpn[6]) << 8 | target.wwpn[7];
    constexpr uint32_t BLOCK_SIZE = 512;
    constexpr uint64_t BLOCKS_OF_10_GB = 10ull * 1024 * 1024 * 1024 / BLOCK_SIZE;
    std::vector<sim::Lun> luns(disks, {.blockSize = BLOCK_SIZE, .blocks = BLOCKS_OF_10_GB, .vendor = "SIMDISK"});
    for (uint32_t i = 0; i < disks; ++i)
        luns[i].number = i;
    return sim::addTarget(*port, target, luns);
}

bool removeTarget(Arguments arguments)
{
    sim::Port* port = findPort(arguments[0]);
    uint8_t name[8];
    return port && sim::parseWwn(arguments[1], name) && sim::removeTarget(*port, name);
}

bool addVirtualPort(Arguments arguments)
{
    sim::Port* port = findPort(arguments[0]);
    sim::VirtualPort added{.name = "Added virtual port"};
    if (!port || !sim::parseWwn(arguments[1], added.wwpn))
        return false;
    // The command has no argument for the node name, so the virtual port uses its port name as its node name, too.
    std::copy_n(added.wwpn, sizeof added.wwpn, added.wwnn);
    const std::lock_guard lock(*port);
    return sim::addVirtualPort(*port, added);
}

bool changeSetting(Arguments arguments)
{
    const sim::Port* port = findPort(arguments[0]);
    if (!port)
        return false;
    // A scenario defines only the first values of the counters. The port ignores these settings later.
    constexpr std::string_view COUNTER_PREFIX = "statistics.";
    const std::string_view key = arguments[1];
    if (key.starts_with(COUNTER_PREFIX)) {
        uint64_t value;
        const std::lock_guard lock(*port);
        return sim::parseNumber(arguments[2], value) &&
               sim::setCounter(*port, key.substr(COUNTER_PREFIX.size()), HBA_INT64(value));
    }
    port->changeSetting(arguments[1], arguments[2]);
    return true;
}

bool reboot(Arguments arguments)
{
    const bool cold = !arguments.empty();
    if (cold && strcmp(arguments[0], "cold") != 0)
        return false;
    sim::reboot(cold);
    return true;
}

bool reloadDriver(Arguments)
{
    sim::reloadDriver();
    return true;
}

bool createAdapters(Arguments arguments)
{
    std::string error;
    const bool isCreated = sim::Store::create(arguments[0], error);
    if (!isCreated)
        fprintf(stderr, "adapterctl: %s\n", error.c_str());
    return isCreated;
}

// Sets a member of the fault. `key` is a key of the command "fail", for example "times". Returns false if there is no
// such key.
bool setFaultMember(sim::Fault& fault, const std::string& key, uint32_t value)
{
    const auto asUnsigned = [](int32_t& value32) { return reinterpret_cast<uint32_t*>(&value32); };
    const std::pair<const char*, uint32_t*> numbers[] = {
        {"board", asUnsigned(fault.board)},
        {"command", asUnsigned(fault.command)},
        {"skip", &fault.skip},
        {"times", &fault.times},
        {"result", asUnsigned(fault.result)},
        {"status", &fault.status},
        {"response", &fault.responseStatus},
        {"additional", &fault.additionalStatus},
        {"delay", &fault.delayMs},
    };
    if (key == "execute") {
        fault.callTakesEffect = value != 0;
        return true;
    }
    for (const auto& [name, member] : numbers) {
        if (key == name) {
            *member = value;
            return true;
        }
    }
    return false;
}

bool addFault(Arguments arguments)
{
    const bool appliesToAllFunctions = !*arguments[0];
    if (!appliesToAllFunctions && !findLibraryFunction(arguments[0]))
        return false;
    sim::Fault fault{.call = arguments[0]};
    for (const std::string argument : arguments.subspan(1)) {
        const size_t equalsSign = argument.find('=');
        uint64_t value;
        if (equalsSign == std::string::npos || !sim::parseNumber(argument.substr(equalsSign + 1), value) ||
            !setFaultMember(fault, argument.substr(0, equalsSign), static_cast<uint32_t>(value)))
            return false;
    }
    printf("%d\n", sim::injectFault(fault));
    return true;
}

bool removeFaults(Arguments arguments)
{
    uint64_t number;
    if (arguments.empty())
        sim::removeAllFaults();
    else if (sim::parseNumber(arguments[0], number))
        sim::removeFault(static_cast<int>(number));
    else
        return false;
    return true;
}

struct Command {
    const char* name;
    size_t minArguments, maxArguments;
    bool (*run)(Arguments arguments);
};

constexpr Command COMMANDS[] = {
    {"link", 2, 2, setLink},
    {"temperature", 2, 3, setTemperature},
    {"dump", 1, 1, createDump},
    {"add-target", 2, 3, addTarget},
    {"remove-target", 2, 2, removeTarget},
    {"add-virtual-port", 2, 2, addVirtualPort},
    {"set", 3, 3, changeSetting},
    {"reboot", 0, 1, reboot},
    {"reload-driver", 0, 0, reloadDriver},
    {"create", 1, 1, createAdapters},
    {"fail", 1, 11, addFault},
    {"heal", 0, 1, removeFaults},
};

}  // namespace

int main(int count, char** values)
{
    const Arguments commandLine(values, static_cast<size_t>(count));
    for (const Command& command : COMMANDS) {
        if (commandLine.size() < 2 || strcmp(commandLine[1], command.name) != 0)
            continue;
        const Arguments arguments = commandLine.subspan(2);
        if (arguments.size() < command.minArguments || arguments.size() > command.maxArguments) {
            fprintf(stderr, "adapterctl: The number of arguments of \"%s\" is wrong.\n", command.name);
            break;
        }
        if (command.run != createAdapters && !sim::Store::get()) {
            fprintf(stderr, "adapterctl: This host has no simulated adapters. Start it with another scenario.\n");
            return 1;
        }
        if (command.run(arguments))
            return 0;
        fprintf(stderr, "adapterctl: \"%s\" has failed. Check its arguments.\n", command.name);
        break;
    }
    fputs(USAGE, stderr);
    return 2;
}
