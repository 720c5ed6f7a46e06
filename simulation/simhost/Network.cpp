// Connects simulated hosts. Each network is a bridge in its own network namespace, and each host is connected to the
// bridge by a pair of virtual interfaces (its cable). Only the hosts keep the namespace open, so the kernel removes the
// network when the last host has ended.
#include <arpa/inet.h>
#include <fcntl.h>
#include <linux/magic.h>
#include <net/if.h>
#include <sched.h>
#include <signal.h>
#include <sys/file.h>
#include <sys/ioctl.h>
#include <sys/mount.h>
#include <sys/un.h>
#include <sys/vfs.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <fstream>

#include "simulation/simhost/Setup.h"

namespace fs = std::filesystem;

namespace sim {

// In this folder, each host mounts the namespace of its network under the name of the network.
static const fs::path NETWORKS = "/run/simhost/networks";

// If another host has the same address, a new host waits for the end of this host, and then until the kernel has
// removed the cable. In nanoseconds.
static constexpr int64_t HOST_WAIT = 5'000'000'000, CABLE_WAIT = 300'000'000'000;

NetworkPlace parseNetwork(const std::string& text)
{
    char network[64], address[64], address6[64] = "::";
    in6_addr binary;
    if (sscanf(text.c_str(), "%63[^=/]=%63[^,],%63s", network, address, address6) < 2 ||
        inet_pton(AF_INET, address, &binary) != 1 || inet_pton(AF_INET6, address6, &binary) != 1 ||
        IN6_IS_ADDR_V4MAPPED(&binary)) {
        errno = 0;
        exitWithError(
            "\"" + text +
            "\" is not a valid network. Use --net NAME=ADDRESS[,IPV6-ADDRESS], for example --net lab=10.1.0.1");
    }
    return {network, address, address6};
}

void sleepOrExit()
{
    sigset_t endSignals;
    sigemptyset(&endSignals);
    sigaddset(&endSignals, SIGINT);
    sigaddset(&endSignals, SIGTERM);
    const timespec moment{0, 1'000'000};
    if (const int signal = sigtimedwait(&endSignals, nullptr, &moment); signal > 0)
        _exit(128 + signal);
}

// Runs commands of the program "ip" in the current network namespace, one command per line.
static void runIpCommands(const std::string& commands)
{
    int input[2];
    if (pipe2(input, O_CLOEXEC))
        exitWithError("cannot create a pipe");
    const pid_t child = fork();
    if (child == 0) {
        dup2(input[0], STDIN_FILENO);
        execl("/sbin/ip", "ip", "-batch", "-", nullptr);
        exitWithError("cannot run /sbin/ip");
    }
    close(input[0]);
    (void)!write(input[1], commands.data(), commands.size());
    close(input[1]);
    int status = 0;
    if (child < 0 || waitpid(child, &status, 0) < 0)
        exitWithError("cannot run /sbin/ip");
    errno = 0;
    if (status != 0)
        exitWithError("The network cannot be created. The program \"ip\" has printed the reason above.");
}

static int openNamespace(const char* path)
{
    const int descriptor = open(path, O_RDONLY | O_CLOEXEC);
    struct statfs fileSystem;
    if (descriptor < 0 || (fstatfs(descriptor, &fileSystem) == 0 && fileSystem.f_type == NSFS_MAGIC))
        return descriptor;
    close(descriptor);
    return -1;
}

static void enterNamespace(int networkNamespace)
{
    if (setns(networkNamespace, CLONE_NEWNET))
        exitWithError("cannot enter a network namespace");
}

// Searches for a network with this name among the running hosts of the same build. Hosts of other builds are ignored,
// so that people can test several builds on one machine. Returns the namespace, or -1.
static int findNetwork(const std::string& name)
{
    const fs::path program = fs::read_symlink("/proc/self/exe");
    for (const auto& process : fs::directory_iterator("/proc")) {
        std::error_code ignoredError;
        if (!isdigit(process.path().filename().native()[0]) ||
            fs::read_symlink(process.path() / "exe", ignoredError) != program)
            continue;
        const fs::path place = process.path() / "root" / (NETWORKS / name).relative_path();
        if (const int descriptor = openNamespace(place.c_str()); descriptor >= 0)
            return descriptor;
    }
    return -1;
}

static int createNetwork()
{
    if (unshare(CLONE_NEWNET))
        exitWithError("cannot create a network namespace");
    runIpCommands(
        "link add name switch type bridge mcast_snooping 0\n"
        "link set dev switch up\n");
    return openNamespace("/proc/self/ns/net");
}

static void mountNetwork(const std::string& name)
{
    fs::create_directories(NETWORKS);
    const fs::path place = NETWORKS / name;
    writeFile(place, "", 0600);
    if (mount("/proc/self/ns/net", place.c_str(), nullptr, MS_BIND, nullptr))
        exitWithError("cannot mount the namespace of the network");
}

// Enters the namespace of this network and returns it. Creates the network if it does not exist.
static int findOrCreateNetwork(const std::string& name)
{
    const int lock = open("/proc/self/exe", O_RDONLY | O_CLOEXEC);
    if (flock(lock, LOCK_EX))
        exitWithError("cannot lock the list of networks");
    int network = findNetwork(name);
    if (network < 0)
        network = createNetwork();
    enterNamespace(network);
    mountNetwork(name);
    close(lock);
    return network;
}

// Reserves the address. A host binds a socket to the name of its address, inside the network namespace. The kernel
// closes this socket when the first process of the host ends. The cable can exist for many seconds longer on a busy
// machine, because the kernel removes network namespaces in the background.
static void reserveAddress(const NetworkPlace& place)
{
    const int addressSocket = socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    sockaddr_un name{AF_UNIX};
    place.address.copy(name.sun_path + 1, sizeof name.sun_path - 1);
    const auto waitWhile = [&](int64_t limit, const auto& isInUse) {
        for (const int64_t end = machineTimeNs() + limit; isInUse(); sleepOrExit()) {
            errno = 0;
            if (machineTimeNs() > end)
                exitWithError("The network " + place.network + " already has a host with the address " + place.address +
                              ". Choose another address, or end this host.");
        }
    };
    waitWhile(HOST_WAIT, [&] { return bind(addressSocket, reinterpret_cast<sockaddr*>(&name), sizeof name) != 0; });
    waitWhile(CABLE_WAIT, [&] { return if_nametoindex(place.address.c_str()) != 0; });
}

void startLoopback()
{
    const int socket = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    ifreq request{};
    strcpy(request.ifr_name, "lo");
    request.ifr_flags = IFF_UP;
    if (ioctl(socket, SIOCSIFFLAGS, &request))
        exitWithError("cannot start the loopback interface");
    close(socket);
}

// Waits until the kernel has noticed that the cable is connected. Packets that are sent before this are lost, and the
// product waits less than a second for a connection.
static void waitForLink(const std::string& interface)
{
    const int socket = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    ifreq request{};
    interface.copy(request.ifr_name, IFNAMSIZ - 1);
    while (ioctl(socket, SIOCGIFFLAGS, &request) == 0 && !(request.ifr_flags & IFF_RUNNING))
        sleepOrExit();
    close(socket);
}

// Waits until programs can use the IPv6 address. This takes a moment even if the kernel does not search for duplicates.
static void waitForAddress6(const std::string& address)
{
    const int socket = ::socket(AF_INET6, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    sockaddr_in6 name{AF_INET6};
    inet_pton(AF_INET6, address.c_str(), &name.sin6_addr);
    while (bind(socket, reinterpret_cast<sockaddr*>(&name), sizeof name) && errno == EADDRNOTAVAIL)
        sleepOrExit();
    close(socket);
}

// Returns a hardware address that depends only on the IP address. Other hosts remember the hardware address for a
// while, so the next host with the same IP address needs the same one.
static std::string getHardwareAddress(const std::string& address)
{
    uint8_t ipv4[4] = {};
    inet_pton(AF_INET, address.c_str(), ipv4);
    char text[18];
    snprintf(text, sizeof text, "02:00:%02x:%02x:%02x:%02x", ipv4[0], ipv4[1], ipv4[2], ipv4[3]);
    return text;
}

void joinNetwork(const NetworkPlace& place)
{
    // Without a search for duplicate addresses, new addresses can be used sooner.
    std::ofstream("/proc/sys/net/ipv6/conf/default/accept_dad") << 0;

    const int host = openNamespace("/proc/self/ns/net");
    const int network = findOrCreateNetwork(place.network);
    reserveAddress(place);

    // The other end of the cable has the address of the host as its name. So two hosts in a network cannot have the
    // same address.
    enterNamespace(host);
    runIpCommands("link add name eth0 address " + getHardwareAddress(place.address) + " type veth peer name " +
                  place.address + " netns " + (NETWORKS / place.network).string() + "\naddress add " + place.address +
                  "/24 dev eth0" +
                  (place.ipv6Address == "::" ? "" : "\naddress add " + place.ipv6Address + "/64 dev eth0 nodad") +
                  "\nlink set dev eth0 up\n");
    enterNamespace(network);
    runIpCommands("link set dev " + place.address + " master switch up\n");
    waitForLink(place.address);
    enterNamespace(host);
    waitForLink("eth0");
    waitForAddress6(place.ipv6Address);
    close(network);
    close(host);
}

void setHostName(const NetworkPlace& place)
{
    std::string name = "simhost";
    std::string address = "127.0.1.1";
    if (!place.network.empty()) {
        address = place.address;
        name = place.network + "-" + address.substr(address.rfind('.') + 1);
    }
    if (sethostname(name.data(), name.size()))
        exitWithError("cannot set the host name");
    writeFile("/etc/hostname", name + "\n", 0644);
    writeFile("/etc/hosts", "127.0.0.1 localhost\n::1 localhost\n" + address + " " + name + "\n", 0644);
    writeFile("/etc/resolv.conf", "", 0644);
}

}  // namespace sim
