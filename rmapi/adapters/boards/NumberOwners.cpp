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

// A port in /sys/class/fc_host. This can be a virtual port. Then pciFunction is not the inode of a PCI function, but
// that of a folder which only this virtual port has.
struct SysfsPort {
    int host = -1;             // the number in the name of its folder, for example 3 for "host3"
    HBA_NAME name{};           // zero if the kernel does not know the name yet
    uint32_t pciFunction = 0;  // the inode of the PCI function's folder, which identifies the PCI function
};

// The owner of a board number: the port that had this number when the board map was built.
struct Owner {
    HBA_NAME originalName{};          // the WWPN when the map was built
    HBA_NAME lastName{};              // the WWPN that the driver has last reported for this port
    SysfsPort sysfsPort;              // the last known entry of the port in sysfs
    bool isReplaced = false;          // the number now belongs to another port
    uint64_t eventsWhenVerified = 0;  // countDeviceEvents() at the last check that has found the port

    // A driver can need a long time to reply. So a check that did not find the port is repeated only after pauseEnd, or
    // when the result of countDeviceEvents() has changed.
    uint64_t eventsAtPause = 0;
    Clock::time_point pauseEnd;
};

Owner gOwners[MAX_BOARDS];
// Each board has its own lock, because a check can take a long time if the port does not reply.
std::mutex gOwnerLocks[MAX_BOARDS];
// If a thread holds one of these locks during fork(), nobody can unlock it in the child process. So the child process
// creates new locks.
const int gForkGuard = pthread_atfork(nullptr, nullptr, [] {
    for (std::mutex& lock : gOwnerLocks)
        new (&lock) std::mutex;
});

std::optional<SysfsPort> readSysfsPort(int host)
{
    const std::string path = "/sys/class/fc_host/host" + std::to_string(host);
    // The inode of the PCI function's folder identifies the PCI function.
    struct stat folder;
    if (stat((path + "/device/..").c_str(), &folder) != 0)
        return {};
    SysfsPort port{.host = host, .pciFunction = uint32_t(folder.st_ino)};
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

// Finds the port with this name. Returns nothing if there is no such port, or more than one. A virtual port is found
// only if no physical port has this name.
std::optional<SysfsPort> findPort(std::vector<SysfsPort> ports, const HBA_NAME& name)
{
    std::erase_if(ports, [&](const SysfsPort& port) { return !(port.name == name); });
    if (ports.size() > 1)
        std::erase_if(ports,
                      [](const SysfsPort& port) { return isVirtualPortInSysfs("host" + std::to_string(port.host)); });
    return ports.size() == 1 ? std::optional(ports[0]) : std::nullopt;
}

// Says whether a board number still belongs to the port that had the number when the board map was built.
enum class CheckResult { SamePort, AnotherPort, Unknown };

// Checks whether a board number still belongs to its owner. currentName is the WWPN that the driver now reports for the
// number. This can be a new name of the owner, but a port keeps its PCI function. If the owner is found, updates
// owner.sysfsPort.
CheckResult checkIfPortStillHasBoardNumber(Owner& owner, const HBA_NAME& currentName)
{
    const auto isOwner = [&](const SysfsPort& port) {
        return port.name == currentName && port.pciFunction == owner.sysfsPort.pciFunction;
    };
    // Usually the port still has the same entry in sysfs. Then it is not necessary to read all entries.
    if (const auto port = readSysfsPort(owner.sysfsPort.host); port && isOwner(*port))
        return CheckResult::SamePort;
    const std::vector<SysfsPort> ports = readSysfsPorts();
    if (const auto port = std::ranges::find_if(ports, isOwner); port != ports.end()) {
        owner.sysfsPort = *port;
        return CheckResult::SamePort;
    }
    // The name has not changed, so this is the same port. It can have a new PCI function, for example because its
    // adapter was removed and inserted again.
    if (currentName == owner.originalName) {
        owner.sysfsPort = findPort(ports, currentName).value_or(owner.sysfsPort);
        return CheckResult::SamePort;
    }
    // The name is new, and the PCI function of the owner does not have it. If another PCI function has this name, the
    // number now belongs to another port.
    const bool isInSysfs = std::ranges::any_of(ports, [&](const SysfsPort& port) { return port.name == currentName; });
    const bool isPciFunctionOfOwnerKnown = owner.sysfsPort.pciFunction != 0;
    return isInSysfs && isPciFunctionOfOwnerKnown ? CheckResult::AnotherPort : CheckResult::Unknown;
}

// Returns true if the result of the last check is still valid. `events` is the current result of countDeviceEvents(),
// or 0 if the events cannot be counted.
bool canReuseLastCheckResult(const Owner& owner, uint64_t events, Clock::time_point now)
{
    const bool wasFoundSinceLastEvent = events && events == owner.eventsWhenVerified;
    // Without this pause after a failed check, each call could wait a long time for a driver that does not reply.
    const bool isInPause = events == owner.eventsAtPause && now < owner.pauseEnd;
    return wasFoundSinceLastEvent || isInPause;
}

// Makes the last result valid for a while, although the check did not find the port. Because the pause is ten times as
// long as the check, callers wait for a slow driver during at most a tenth of the time.
void pauseChecks(Owner& owner, uint64_t events, Clock::time_point beginOfCheck)
{
    constexpr int PAUSE_FACTOR = 10;
    owner.eventsAtPause = events;
    owner.pauseEnd = Clock::now() + PAUSE_FACTOR * (Clock::now() - beginOfCheck);
}

}  // namespace

void storePortsForLaterBoardChecks(uint64_t events)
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
            // 0 means that the port was not found. Then the next call of verifyBoardIsStillSamePort() searches for it
            // again.
            .eventsWhenVerified = sysfsPort ? events : 0,
        };
    }
}

// Returns false if the driver has given the number to another port since the board map was built.
bool verifyBoardIsStillSamePort(int board)
{
    const uint64_t events = countDeviceEvents();
    const std::lock_guard lock(gOwnerLocks[board]);
    Owner& owner = gOwners[board];
    const Clock::time_point begin = Clock::now();
    if (canReuseLastCheckResult(owner, events, begin))
        return !owner.isReplaced;

    HBA_NAME currentName;
    const bool hasName = readPortWwn(board, currentName) == KDL_OK;
    const CheckResult result = hasName ? checkIfPortStillHasBoardNumber(owner, currentName) : CheckResult::Unknown;
    if (result == CheckResult::AnotherPort && !owner.isReplaced)
        LogMessage2(LogFp, "Board %d has become another port, and its former one is not found any more", board);
    if (result != CheckResult::Unknown)
        owner.isReplaced = result == CheckResult::AnotherPort;
    if (hasName && !owner.isReplaced)
        owner.lastName = currentName;

    if (result == CheckResult::SamePort && owner.sysfsPort.pciFunction) {
        // This member must be changed last, because it makes the others valid. If another thread calls fork() before
        // this, the child process repeats the check.
        owner.eventsWhenVerified = events;
    } else {
        pauseChecks(owner, events, begin);  // after the pause, sysfs may contain the port
    }
    return !owner.isReplaced;
}

HBA_NAME getLastKnownWwpn(int board)
{
    const std::lock_guard lock(gOwnerLocks[board]);
    return gOwners[board].lastName;
}

uint32_t getLastKnownPciFunction(int board)
{
    const std::lock_guard lock(gOwnerLocks[board]);
    return gOwners[board].sysfsPort.pciFunction;
}

// Returns a number that identifies the PCI function of the port, or 0 if sysfs does not contain the port.
uint32_t findPciFunctionOfPort(const HBA_NAME& port)
{
    return findPort(readSysfsPorts(), port).value_or(SysfsPort{}).pciFunction;
}

bool isPciFunctionGone(uint32_t pciFunction)
{
    const std::vector<SysfsPort> ports = readSysfsPorts();
    // Without any ports in sysfs, it is unknown whether this PCI function still exists.
    return !ports.empty() && std::ranges::find(ports, pciFunction, &SysfsPort::pciFunction) == ports.end();
}
