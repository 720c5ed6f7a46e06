// The steps that create a simulated host. They run in process 1 of the host. If a step fails, it prints a message and
// ends this process.
#pragma once

#include <sys/types.h>

#include <filesystem>
#include <string>
#include <string_view>

namespace sim {

// Exit statuses of simhost if it cannot run the command. Shells and container tools use the same numbers.
inline constexpr int STATUS_FAILED = 125;
inline constexpr int STATUS_NOT_RUNNABLE = 126;
inline constexpr int STATUS_NOT_FOUND = 127;

// Prints "simhost: MESSAGE" and the description of errno, unless errno is 0. Then ends the process.
[[noreturn]] void exitWithError(const std::string& what);

// Returns the folder of the project that contains this program. If no folder above the program belongs to a project,
// returns the source folder of the build.
std::filesystem::path projectFolder();
std::filesystem::path buildFolder();
// Returns the folder build/ of the project with all builds. If this program is in another folder, returns only the
// build of this program.
std::filesystem::path buildsFolder(const std::filesystem::path& project);

// Creates the root folder of the host. Must be the first step in the new mount namespace. After this step, new mounts
// do not appear on the real machine, and all of its folders are read-only. Returns a descriptor of the builds folder
// that is still writable, for createDirectories().
int createRoot(const std::filesystem::path& builds);
// Mounts the host's own folders. The folder of the project stays visible, and the build also appears at BUILD_DIR.
void createDirectories(const std::filesystem::path& project, const std::filesystem::path& builds, int writableBuilds);
// Creates a folder for files of the host. If a part of the path is a link to a folder that the host cannot change,
// replaces the link by a folder.
void createOwnDirectory(const std::filesystem::path& path);

// Creates the settings, files, groups and scripts that exist on a host with the management software.
void installSoftware();

// Waits for a moment, for loops that wait for other processes. Ends the process if a signal to end the host has arrived
// in the meantime.
void sleepOrExit();

// The value of the option --net.
struct NetworkPlace {
    std::string network;
    std::string address;
    std::string ipv6Address;  // "::" if the host has no IPv6 address
};
NetworkPlace parseNetwork(const std::string& text);

void startLoopback();
// Connects the host to its network. Call this after createDirectories(), and while /proc still shows the processes of
// the machine, because other hosts are found there.
void joinNetwork(const NetworkPlace& place);

// Sets the host name to "simhost", or in a network to the name of the network and the last number of the address, for
// example "lab-2".
void setHostName(const NetworkPlace& place);

// Returns the factor by which time runs faster for this program, or 0 on a real machine.
int64_t readClockSpeed();
// Lets time run faster by this factor on the host. With 0, time runs as on the machine.
void startClock(int64_t speed);

// Returns the CLOCK_MONOTONIC of the real machine in nanoseconds, even if time runs faster on this host.
int64_t machineTimeNs();

// Creates a file, or replaces the existing one.
void writeFile(const std::filesystem::path& path, std::string_view content, mode_t mode);

}  // namespace sim
