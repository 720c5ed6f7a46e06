// adapterctl: what tests do to the adapters of a simulated host, from a shell on that host.
#include <dlfcn.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <mutex>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "simulation/adapters/Control.h"
#include "simulation/adapters/Faults.h"
#include "simulation/adapters/Scenario.h"
#include "simulation/adapters/Targets.h"
#include "simulation/adapters/VirtualPorts.h"
#include "simulation/simhost/Host.h"

namespace {

constexpr char USAGE[] = R"(usage: adapterctl COMMAND, on a simulated host
  link BOARD up|down|loopback|unplugged
  temperature BOARD CELSIUS [overheated]
  dump BOARD                             the driver tells that a dump is due
  add-target BOARD PORTNAME [DISKS]      storage that appears in the fabric
  remove-target BOARD PORTNAME
  add-virtual-port BOARD PORTNAME
  set BOARD KEY VALUE                    what the scenario says of a port
  reboot [cold]
  reload-driver
  create SCENARIO-FILE                   the host's adapters anew, for programs of this one's width
  fail CALL [board=N] [command=N] [skip=N] [times=N] [result=N] [status=N] [response=N] [additional=N] [delay=MS]
       [execute=1]     lets a call of the driver library or the HBA API fail; prints the fault's number. Without a
                       name ('') it is an outage: each call fails in its own way, whatever result= says
  heal [FAULT]         takes back one fault or all
)";

using Arguments = std::span<char*>;

sim::Port* portOf(const char* board)
{
    uint64_t number;
    return sim::parseNumber(board, number) ? sim::Store::get()->findPortByBoard(static_cast<int>(number)) : nullptr;
}

bool link(Arguments arguments)
{
    sim::Port* port = portOf(arguments[0]);
    sim::LinkState state;
    if (!port || !sim::parseLinkState(arguments[1], state))
        return false;
    sim::setLink(*port, state);
    return true;
}

bool temperature(Arguments arguments)
{
    sim::Port* port = portOf(arguments[0]);
    uint64_t celsius;
    const bool overheated = arguments.size() > 2 && strcmp(arguments[2], "overheated") == 0;
    if (!port || !sim::parseNumber(arguments[1], celsius) || (arguments.size() > 2 && !overheated))
        return false;
    sim::setTemperature(*port, static_cast<int>(celsius), overheated);
    return true;
}

bool dump(Arguments arguments)
{
    sim::Port* port = portOf(arguments[0]);
    if (port)
        sim::notifyChange(*port, sim::Change::Dump);
    return port;
}

bool addTarget(Arguments arguments)
{
    sim::Port* port = portOf(arguments[0]);
    sim::Target target{.name = "Added storage port"};
    uint64_t disks = 1;
    if (!port || !sim::parseWwn(arguments[1], target.wwpn) ||
        (arguments.size() > 2 && !sim::parseNumber(arguments[2], disks)) || disks > sim::MAX_LUNS)
        return false;
    std::copy_n(target.wwpn, sizeof target.wwpn, target.wwnn);
    target.fcId = 0x500000u | static_cast<uint32_t>(target.wwpn[6]) << 8 | target.wwpn[7];
    std::vector<sim::Lun> luns(disks, {.blockSize = 512, .blocks = 20971520, .vendor = "SIMDISK"});
    for (uint32_t i = 0; i < disks; ++i)
        luns[i].number = i;
    return sim::addTarget(*port, target, luns);
}

bool removeTarget(Arguments arguments)
{
    sim::Port* port = portOf(arguments[0]);
    uint8_t name[8];
    return port && sim::parseWwn(arguments[1], name) && sim::removeTarget(*port, name);
}

bool addVirtualPort(Arguments arguments)
{
    sim::Port* port = portOf(arguments[0]);
    sim::VirtualPort added{.name = "Added virtual port"};
    if (!port || !sim::parseWwn(arguments[1], added.wwpn))
        return false;
    std::copy_n(added.wwpn, sizeof added.wwpn, added.wwnn);
    const std::lock_guard lock(*port);
    return sim::addVirtualPort(*port, added);
}

bool setSetting(Arguments arguments)
{
    const sim::Port* port = portOf(arguments[0]);
    if (port)
        port->changeSetting(arguments[1], arguments[2]);
    return port;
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

bool create(Arguments arguments)
{
    std::string error;
    const bool isMade = sim::Store::create(arguments[0], error);
    if (!isMade)
        fprintf(stderr, "adapterctl: %s\n", error.c_str());
    return isMade;
}

bool setFault(sim::Fault& fault, const std::string& key, uint32_t value)
{
    const auto plain = [](int32_t& place) { return reinterpret_cast<uint32_t*>(&place); };
    const std::pair<const char*, uint32_t*> places[] = {
        {"board", plain(fault.board)},
        {"command", plain(fault.command)},
        {"skip", &fault.skip},
        {"times", &fault.times},
        {"result", plain(fault.result)},
        {"status", &fault.status},
        {"response", &fault.responseStatus},
        {"additional", &fault.additionalStatus},
        {"delay", &fault.delayMs},
    };
    if (key == "execute") {
        fault.takesEffect = value != 0;
        return true;
    }
    for (const auto& [name, place] : places) {
        if (key == name) {
            *place = value;
            return true;
        }
    }
    return false;
}

bool isCall(const char* name)
{
    for (const std::string& library : {std::string(sim::BUILD_DIR) + "/lib/libkdl.so", std::string("libHBAAPI.so.2")})
        if (void* const calls = dlopen(library.c_str(), RTLD_LAZY); calls && dlsym(calls, name))
            return true;
    return false;
}

bool failCall(Arguments arguments)
{
    if (*arguments[0] && !isCall(arguments[0]))  // without a name, any call fails
        return false;
    sim::Fault fault{.call = arguments[0]};
    for (const std::string argument : arguments.subspan(1)) {
        const size_t sign = argument.find('=');
        uint64_t value;
        if (sign == std::string::npos || !sim::parseNumber(argument.substr(sign + 1), value) ||
            !setFault(fault, argument.substr(0, sign), static_cast<uint32_t>(value)))
            return false;
    }
    printf("%d\n", sim::injectFault(fault));
    return true;
}

bool heal(Arguments arguments)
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
    size_t least, most;  // arguments
    bool (*run)(Arguments arguments);
};

constexpr Command COMMANDS[] = {
    {"link", 2, 2, link},
    {"temperature", 2, 3, temperature},
    {"dump", 1, 1, dump},
    {"add-target", 2, 3, addTarget},
    {"remove-target", 2, 2, removeTarget},
    {"add-virtual-port", 2, 2, addVirtualPort},
    {"set", 3, 3, setSetting},
    {"reboot", 0, 1, reboot},
    {"reload-driver", 0, 0, reloadDriver},
    {"create", 1, 1, create},
    {"fail", 1, 11, failCall},
    {"heal", 0, 1, heal},
};

}  // namespace

int main(int count, char** values)
{
    const Arguments all(values, static_cast<size_t>(count));
    for (const Command& command : COMMANDS) {
        if (all.size() < 2 || strcmp(all[1], command.name) != 0)
            continue;
        const Arguments arguments = all.subspan(2);
        if (arguments.size() < command.least || arguments.size() > command.most)
            break;
        if (command.run != create && !sim::Store::get()) {
            fprintf(stderr, "adapterctl: this host has no simulated adapters\n");
            return 1;
        }
        if (command.run(arguments))
            return 0;
        break;
    }
    fputs(USAGE, stderr);
    return 2;
}
