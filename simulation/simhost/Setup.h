// The steps that create a simulated host. If a step fails, it ends process 1 of the host.
//
// "The machine" is the real computer on which the simulated hosts run.
#pragma once

#include <sys/types.h>

#include <filesystem>
#include <string>
#include <string_view>

namespace sim {

// Exit statuses of simhost if it fails or cannot run the command. Shells and container tools use the same numbers.
inline constexpr int STATUS_FAILED = 125;
inline constexpr int STATUS_NOT_RUNNABLE = 126;
inline constexpr int STATUS_NOT_FOUND = 127;
// If a signal has ended the command, the exit status is the sum of this number and the number of the signal.
inline constexpr int STATUS_SIGNAL_BASE = 128;

// Prints the message and ends the process. If errno is not 0, its description is added to the message.
[[noreturn]] void exitWithError(const std::string& message);
// Like exitWithError(), for failures that errno does not describe: prints only the message.
[[noreturn]] void exitWithMessage(const std::string& message);

// Returns the nearest folder above this program that contains simulation/scenarios/default.scn. If there is none,
// returns the source folder from which this program was built.
std::filesystem::path projectFolder();
std::filesystem::path getFolderOfThisBuild();  // the build to which this program belongs
// Returns the folder build/ of the project, which contains all builds. If this program is not below that folder,
// returns getFolderOfThisBuild().
std::filesystem::path findFolderOfAllBuilds(const std::filesystem::path& project);

// Creates the root folder of the simulated host, and makes the folders of the machine read-only. This must be the first
// step, because new mounts would otherwise appear on the machine. Returns a descriptor through which the host can still
// write to `allBuilds`.
int createHostRootAndOpenBuildFolder(const std::filesystem::path& allBuilds);
// Mounts the simulated host's own folders. The folder of the project remains visible, and the build also appears at
// BUILD_DIR. `writableBuilds` is the descriptor that createHostRootAndOpenBuildFolder() has returned.
void mountFoldersOfSimulatedHost(const std::filesystem::path& project, const std::filesystem::path& allBuilds,
                                 int writableBuilds);
// Creates a folder in which the host can create files. Replaces links in the path that lead to a read-only folder.
void createWritableFolder(const std::filesystem::path& path);

// Creates the settings, files, groups and scripts that exist on a host with the management software.
void installManagementSoftware();

// Sleeps for a millisecond, or ends the process if it has received SIGINT or SIGTERM. These signals are blocked, so all
// loops that wait for other processes must call this function.
void sleepOrExitOnSignal();

// The parts of the option --net.
struct NetworkPlace {
    std::string network;
    std::string address;
    std::string ipv6Address;  // "::" if the host has no IPv6 address
};
NetworkPlace parseNetworkOption(const std::string& text);

void startLoopbackInterface();  // the network interface "lo", with the address 127.0.0.1
// Connects the host to its network. This step must come after mountFoldersOfSimulatedHost(), but before the host gets
// its own /proc: the function searches for other hosts among all processes of the machine.
void connectHostToNetwork(const NetworkPlace& place);
// Prints a warning if another host of the network has a port with the same WWPN. Programs then use the port of their
// own host, although they have passed the address of the other host.
void warnIfOtherHostHasSamePorts(const NetworkPlace& place);

// Sets the name of the host. In a network, the name consists of the network and the last number of the address, for
// example "lab-2". Otherwise it is "simhost".
void setHostName(const NetworkPlace& place);

// Returns how many times faster time runs for this process than on the machine. Returns 0 if this process does not run
// on a simulated host with a faster clock.
int64_t readHostClockSpeed();
// Lets time on the host run `speed` times as fast as on the machine. If `speed` is 0, the host uses the normal clock of
// the machine.
void setHostClockSpeed(int64_t speed);

// Returns CLOCK_MONOTONIC of the machine in nanoseconds, even if this process runs on a host with a faster clock.
int64_t readMachineMonotonicTimeNs();

// Creates a file. An existing file is replaced.
void writeFile(const std::filesystem::path& path, std::string_view content, mode_t mode);

}  // namespace sim
