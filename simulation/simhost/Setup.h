// How a simulated host is put together. All of this runs in its process 1 and ends it with a message on failure.
#pragma once

#include <sys/types.h>

#include <filesystem>
#include <string>
#include <string_view>

namespace sim {

// Statuses beside the command's own, as shells and container tools use them.
inline constexpr int STATUS_FAILED = 125;
inline constexpr int STATUS_NOT_RUNNABLE = 126;
inline constexpr int STATUS_NOT_FOUND = 127;

// Prints "simhost: WHAT" with the text of errno, when there is one, and ends the process.
[[noreturn]] void exitWithError(const std::string& what);

// The project that this program was built from: above its own place, or where it was when that was built.
std::filesystem::path projectFolder();
std::filesystem::path buildFolder();
// The project's build/ with all of its builds, or the build of this program when it lies elsewhere.
std::filesystem::path buildsFolder(const std::filesystem::path& project);

// First of all in the new mount namespace: from here on no mount reaches the machine, and none of its folders can be
// changed. Gives back the one that still can, for makeDirectories.
int createRoot(const std::filesystem::path& builds);
// Gives the mount namespace its own directories. The project's folder stays reachable, and the build has a second
// place.
void createDirectories(const std::filesystem::path& project, const std::filesystem::path& builds, int writableBuilds);
// For files of the host. It takes the place of a link of the machine that leads out of the host's own directories.
void createOwnDirectory(const std::filesystem::path& path);

// Settings, installed files, groups and services, as on a host with the management software.
void installSoftware();

// Between two looks at what others have to do. The one who asks the host to end does not wait for them.
void sleepOrExit();

// The host's place in a network, as --net names it.
struct NetworkPlace {
    std::string network;
    std::string address;
    std::string ipv6Address;  // "::": none
};
NetworkPlace parseNetwork(const std::string& text);

void startLoopback();
// After makeDirectories, and while /proc still shows the processes of the one who starts the host.
void joinNetwork(const NetworkPlace& place);

// "simhost", or in a network the network's name and the address's last number: "lab-2".
void setHostName(const NetworkPlace& place);

// How many times faster time runs where this program is; 0 on a real machine.
int64_t readClockSpeed();
// Lets the host's time run so many times faster than the machine's; 0: as on the machine.
void startClock(int64_t speed);

// The machine's steady clock in nanoseconds, also within a host whose time runs faster.
int64_t machineTimeNs();

// Replaces what is there.
void writeFile(const std::filesystem::path& path, std::string_view content, mode_t mode);

}  // namespace sim
