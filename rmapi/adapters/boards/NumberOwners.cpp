#include "rmapi/adapters/boards/NumberOwners.h"

#include <pthread.h>
#include <sys/stat.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <mutex>
#include <new>
#include <optional>
#include <string>
#include <vector>

#include "common/Files.h"
#include "common/Log.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/DriverRecord.h"
#include "rmapi/adapters/boards/Sysfs.h"

using Clock = std::chrono::steady_clock;

namespace {

struct ShownPort {
    int host = -1;          // its number in /sys
    HBA_NAME name{};        // may come late
    uint32_t function = 0;  // the inode of its PCI function's directory
};

struct Owner {
    HBA_NAME port{}, lastName{};  // at the start, and as the driver told it last
    ShownPort shown;              // by the kernel, when it last did
    bool isAnother = false;       // the last answer
    uint64_t events = 0;          // the kernel's count of device events when the port was surely there
    // Otherwise it is asked again after some time, as a driver may take long to tell nothing, or after the next event.
    uint64_t pauseEvents = 0;
    Clock::time_point pauseEnd;
};

Owner gOwners[MAX_BOARDS];
std::mutex gOwnerLocks[MAX_BOARDS];  // each port's own, as one may be silent
const int gForkGuard = pthread_atfork(nullptr, nullptr, [] {
    for (std::mutex& lock : gOwnerLocks)
        new (&lock) std::mutex;
});

std::optional<ShownPort> readShownPort(int host)
{
    const std::string path = "/sys/class/fc_host/host" + std::to_string(host);
    struct stat function;
    if (stat((path + "/device/..").c_str(), &function) != 0)
        return {};
    ShownPort port{.host = host, .function = uint32_t(function.st_ino)};
    char text[32];
    if (readSysfsNode((path + "/port_name").c_str(), text, sizeof text) == 0)
        strWwn2HbaName(&port.name, text);
    return port;
}

std::vector<ShownPort> readShownPorts()
{
    std::vector<ShownPort> ports;
    for (const std::string& entry : listDirectory("/sys/class/fc_host"))
        if (int host; sscanf(entry.c_str(), "host%d", &host) == 1)
            if (const auto port = readShownPort(host))
                ports.push_back(*port);
    return ports;
}

// Nothing when there is no port of this name, or two.
std::optional<ShownPort> findPort(const std::vector<ShownPort>& ports, const HBA_NAME& name)
{
    std::optional<ShownPort> found;
    for (const ShownPort& port : ports) {
        if (!(port.name == name))
            continue;
        if (found)
            return {};
        found = port;
    }
    return found;
}

// Nothing when it is not known yet.
std::optional<bool> isAnother(Owner& owner, const HBA_NAME& now)
{
    const auto isOwn = [&](const ShownPort& port) { return port.name == now && port.function == owner.shown.function; };
    if (const auto port = readShownPort(owner.shown.host); port && isOwn(*port))  // saves reading them all
        return false;
    const std::vector<ShownPort> ports = readShownPorts();
    if (const auto own = std::ranges::find_if(ports, isOwn); own != ports.end()) {
        owner.shown = *own;
        return false;
    }
    if (now == owner.port) {  // at a new function when it was pulled and plugged in again
        owner.shown = findPort(ports, now).value_or(owner.shown);
        return false;
    }
    const bool isShown = std::ranges::any_of(ports, [&](const ShownPort& port) { return port.name == now; });
    return isShown && owner.shown.function ? std::optional(true) : std::nullopt;
}

}  // namespace

void recordBoardOwners(uint64_t events)
{
    const std::vector<ShownPort> ports = readShownPorts();
    for (int board = 0; board < MAX_BOARDS; ++board) {
        const std::lock_guard lock(gOwnerLocks[board]);
        const HBA_NAME& port = _gBoardNumberMap[board].wwpn;
        const std::optional<ShownPort> shown = findPort(ports, port);
        gOwners[board] = {
            .port = port, .lastName = port, .shown = shown.value_or(ShownPort{}), .events = shown ? events : 0};
    }
}

bool verifyBoardOwner(int board)
{
    const uint64_t events = countDeviceEvents();
    const std::lock_guard lock(gOwnerLocks[board]);
    Owner& owner = gOwners[board];
    const Clock::time_point begin = Clock::now();
    if ((events && events == owner.events) || (events == owner.pauseEvents && begin < owner.pauseEnd))
        return !owner.isAnother;
    HBA_NAME now;
    const bool isTold = readPortWwn(board, now) == KDL_OK;
    const std::optional<bool> another = isTold ? isAnother(owner, now) : std::nullopt;
    if (another && *another && !owner.isAnother)
        LogMessage2(LogFp, "Board %d has become another port, and its former one is not found any more", board);
    owner.isAnother = another.value_or(owner.isAnother);
    if (isTold && !owner.isAnother)
        owner.lastName = now;
    if (another == false && owner.shown.function) {  // last, as another thread may fork meanwhile
        owner.events = events;
    } else {
        owner.pauseEvents = events;
        owner.pauseEnd = Clock::now() + 10 * (Clock::now() - begin);
    }
    return !owner.isAnother;
}

HBA_NAME getLastPortWwn(int board)
{
    const std::lock_guard lock(gOwnerLocks[board]);
    return gOwners[board].lastName;
}

uint32_t getLastPciFunction(int board)
{
    const std::lock_guard lock(gOwnerLocks[board]);
    return gOwners[board].shown.function;
}

uint32_t findPciFunction(const HBA_NAME& port)
{
    return findPort(readShownPorts(), port).value_or(ShownPort{}).function;
}

bool isPciFunctionGone(uint32_t function)
{
    const std::vector<ShownPort> ports = readShownPorts();
    return !ports.empty() && std::ranges::find(ports, function, &ShownPort::function) == ports.end();
}
