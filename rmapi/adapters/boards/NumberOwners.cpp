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

// A port in /sys/class/fc_host.
struct SysfsPort {
    int host = -1;          // the number in the name of its folder
    HBA_NAME name{};        // zero if the kernel does not know the name yet
    uint32_t function = 0;  // identifies the PCI function: the inode of its folder
};

// The port that had a board number when the board map was built, and the result of the last check.
struct Owner {
    HBA_NAME originalName{};          // the WWPN when the map was built
    HBA_NAME lastName{};              // the WWPN that the driver has last reported for this port
    SysfsPort sysfsPort;              // the last known entry of the port in sysfs
    bool isReplaced = false;          // the number now belongs to another port
    uint64_t eventsWhenVerified = 0;  // countDeviceEvents() at the last check that has found the port

    // If a check has not found the port, the next check waits until pauseEnd, because a driver can need a long time to
    // reply. It does not wait if countDeviceEvents() has changed since then.
    uint64_t eventsAtPause = 0;
    Clock::time_point pauseEnd;
};

Owner gOwners[MAX_BOARDS];
std::mutex
    gOwnerLocks[MAX_BOARDS];  // one lock for each board, because a check can take long if the port does not reply
const int gForkGuard = pthread_atfork(nullptr, nullptr, [] {
    for (std::mutex& lock : gOwnerLocks)
        new (&lock) std::mutex;
});

std::optional<SysfsPort> readSysfsPort(int host)
{
    const std::string path = "/sys/class/fc_host/host" + std::to_string(host);
    struct stat function;
    if (stat((path + "/device/..").c_str(), &function) != 0)
        return {};
    SysfsPort port{.host = host, .function = uint32_t(function.st_ino)};
    char text[32];
    if (readSysfsNode((path + "/port_name").c_str(), text, sizeof text) == 0)
        strWwn2HbaName(&port.name, text);
    return port;
}

std::vector<SysfsPort> readSysfsPorts()
{
    std::vector<SysfsPort> ports;
    for (const std::string& entry : listDirectory("/sys/class/fc_host"))
        if (int host; sscanf(entry.c_str(), "host%d", &host) == 1)
            if (const auto port = readSysfsPort(host))
                ports.push_back(*port);
    return ports;
}

// Finds the port with this name. Returns nothing if there is no such port, or more than one.
std::optional<SysfsPort> findPort(const std::vector<SysfsPort>& ports, const HBA_NAME& name)
{
    std::optional<SysfsPort> found;
    for (const SysfsPort& port : ports) {
        if (!(port.name == name))
            continue;
        if (found)
            return {};
        found = port;
    }
    return found;
}

// Returns true if the board number now belongs to another port. The parameter currentName is the WWPN that the driver
// reports for the number. Returns nothing if the owner is not known yet; see the table in NumberOwners.h.
std::optional<bool> isNowAnotherPort(Owner& owner, const HBA_NAME& currentName)
{
    const auto isSamePort = [&](const SysfsPort& port) {
        return port.name == currentName && port.function == owner.sysfsPort.function;
    };
    // Usually the port still has the same entry in sysfs. Then it is not necessary to read all entries.
    if (const auto port = readSysfsPort(owner.sysfsPort.host); port && isSamePort(*port))
        return false;
    const std::vector<SysfsPort> ports = readSysfsPorts();
    if (const auto samePort = std::ranges::find_if(ports, isSamePort); samePort != ports.end()) {
        owner.sysfsPort = *samePort;
        return false;
    }
    if (currentName == owner.originalName) {  // an adapter that was removed and inserted again has a new PCI function
        owner.sysfsPort = findPort(ports, currentName).value_or(owner.sysfsPort);
        return false;
    }
    const bool isInSysfs = std::ranges::any_of(ports, [&](const SysfsPort& port) { return port.name == currentName; });
    return isInSysfs && owner.sysfsPort.function ? std::optional(true) : std::nullopt;
}

}  // namespace

void recordBoardOwners(uint64_t events)
{
    const std::vector<SysfsPort> ports = readSysfsPorts();
    for (int board = 0; board < MAX_BOARDS; ++board) {
        const std::lock_guard lock(gOwnerLocks[board]);
        const HBA_NAME& port = _gBoardNumberMap[board].wwpn;
        const std::optional<SysfsPort> sysfsPort = findPort(ports, port);
        gOwners[board] = {
            .originalName = port,
            .lastName = port,
            .sysfsPort = sysfsPort.value_or(SysfsPort{}),
            .eventsWhenVerified = sysfsPort ? events : 0,
        };
    }
}

bool verifyBoardOwner(int board)
{
    const uint64_t events = countDeviceEvents();
    const std::lock_guard lock(gOwnerLocks[board]);
    Owner& owner = gOwners[board];
    const Clock::time_point begin = Clock::now();
    // Without new device events, the last result is still valid.
    if ((events && events == owner.eventsWhenVerified) || (events == owner.eventsAtPause && begin < owner.pauseEnd))
        return !owner.isReplaced;
    HBA_NAME currentName;
    const bool hasName = readPortWwn(board, currentName) == KDL_OK;
    const std::optional<bool> isReplaced = hasName ? isNowAnotherPort(owner, currentName) : std::nullopt;
    if (isReplaced && *isReplaced && !owner.isReplaced)
        LogMessage2(LogFp, "Board %d has become another port, and its former one is not found any more", board);
    owner.isReplaced = isReplaced.value_or(owner.isReplaced);
    if (hasName && !owner.isReplaced)
        owner.lastName = currentName;
    // Store the number of events last. If another thread forks before this, the child process repeats the check.
    if (isReplaced == false && owner.sysfsPort.function) {
        owner.eventsWhenVerified = events;
    } else {
        constexpr int PAUSE_FACTOR = 10;  // the pause is ten times as long as the check
        owner.eventsAtPause = events;
        owner.pauseEnd = Clock::now() + PAUSE_FACTOR * (Clock::now() - begin);
    }
    return !owner.isReplaced;
}

HBA_NAME getLastPortWwn(int board)
{
    const std::lock_guard lock(gOwnerLocks[board]);
    return gOwners[board].lastName;
}

uint32_t getLastPciFunction(int board)
{
    const std::lock_guard lock(gOwnerLocks[board]);
    return gOwners[board].sysfsPort.function;
}

uint32_t findPciFunction(const HBA_NAME& port)
{
    return findPort(readSysfsPorts(), port).value_or(SysfsPort{}).function;
}

bool isPciFunctionGone(uint32_t function)
{
    const std::vector<SysfsPort> ports = readSysfsPorts();
    return !ports.empty() && std::ranges::find(ports, function, &SysfsPort::function) == ports.end();
}
