// Connects simulated hosts. Each network is a bridge in a network namespace. A "cable", which is a pair of virtual
// interfaces, connects each host to this bridge. The kernel removes the network after the last host has ended.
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
#include <set>

#include "common/HexText.h"
#include "simulation/adapters/Store.h"
#include "simulation/simhost/Setup.h"

namespace fs = std::filesystem;

namespace sim {

// In this folder, each host mounts the namespace of its network. The mounted file has the name of the network, so that
// other hosts can find the network.
static const fs::path NETWORKS = "/run/simhost/networks";

// Time limits for a new host with the address of an earlier host, in nanoseconds. The new host waits until the earlier
// host has ended, and then until the kernel has removed its cable.
static constexpr int64_t HOST_WAIT = 5'000'000'000, CABLE_WAIT = 300'000'000'000;

NetworkPlace parseNetworkOption(const std::string& text)
{
    char network[64], address[64], ipv6Address[64] = "::";
    const int parts = sscanf(text.c_str(), "%63[^=/]=%63[^,],%63s", network, address, ipv6Address);
    const bool hasRequiredParts = parts >= 2;  // the third part, the IPv6 address, is optional
    in6_addr parsedAddress;
    // An IPv4-mapped address, such as ::ffff:10.1.0.1, is not valid here: it is only another form of an IPv4 address.
    if (!hasRequiredParts || inet_pton(AF_INET, address, &parsedAddress) != 1 ||
        inet_pton(AF_INET6, ipv6Address, &parsedAddress) != 1 || IN6_IS_ADDR_V4MAPPED(&parsedAddress))
        exitWithMessage(
            "\"" + text +
            "\" is not a valid network. Use --net NAME=ADDRESS[,IPV6-ADDRESS], for example --net lab=10.1.0.1");
    return {network, address, ipv6Address};
}

void sleepOrExitOnSignal()
{
    sigset_t endSignals;
    sigemptyset(&endSignals);
    sigaddset(&endSignals, SIGINT);
    sigaddset(&endSignals, SIGTERM);
    const timespec millisecond{0, 1'000'000};
    const int signal = sigtimedwait(&endSignals, nullptr, &millisecond);
    if (signal > 0)
        _exit(STATUS_SIGNAL_BASE + signal);
}

// Runs the program "ip" in the current network namespace. Each line of `commands` is a command for this program.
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
    if (status != 0)
        exitWithMessage("The network cannot be created. The program \"ip\" has printed the reason above.");
}

// Opens the file of a namespace. Returns -1 if the file does not exist, or does not belong to a namespace.
static int openNamespace(const char* path)
{
    const int descriptor = open(path, O_RDONLY | O_CLOEXEC);
    if (descriptor < 0)
        return -1;
    struct statfs fileSystem;
    const bool isNamespace = fstatfs(descriptor, &fileSystem) == 0 && fileSystem.f_type == NSFS_MAGIC;
    if (isNamespace)
        return descriptor;
    close(descriptor);
    return -1;
}

static void enterNetworkNamespace(int networkNamespace)
{
    if (setns(networkNamespace, CLONE_NEWNET))
        exitWithError("cannot enter a network namespace");
}

// Returns the namespace of the network, or -1 if no running host is connected to it. Ignores hosts of other builds, so
// that their tests can run at the same time.
static int findAndOpenNetworkNamespace(const std::string& name)
{
    const fs::path program = fs::read_symlink("/proc/self/exe");
    for (const auto& process : fs::directory_iterator("/proc")) {
        std::error_code ignoredError;
        const bool isProcess = isdigit(process.path().filename().native()[0]);
        if (!isProcess || fs::read_symlink(process.path() / "exe", ignoredError) != program)
            continue;
        const fs::path place = process.path() / "root" / (NETWORKS / name).relative_path();
        if (const int descriptor = openNamespace(place.c_str()); descriptor >= 0)
            return descriptor;
    }
    return -1;
}

// Creates a network namespace with a bridge, and enters this namespace. Returns a descriptor of the namespace.
static int createAndEnterNetworkNamespace()
{
    if (unshare(CLONE_NEWNET))
        exitWithError("cannot create a network namespace");
    runIpCommands(
        "link add name switch type bridge mcast_snooping 0\n"
        "link set dev switch up\n");
    return openNamespace("/proc/self/ns/net");
}

// Mounts the current network namespace in the folder NETWORKS, so that other hosts can find the network.
static void publishNetworkNamespace(const std::string& name)
{
    fs::create_directories(NETWORKS);
    const fs::path place = NETWORKS / name;
    writeFile(place, "", 0600);
    if (mount("/proc/self/ns/net", place.c_str(), nullptr, MS_BIND, nullptr))
        exitWithError("cannot mount the namespace of the network");
}

// Enters the namespace of this network, and returns the namespace. Creates the network if it does not exist.
static int enterOrCreateNetworkNamespace(const std::string& name)
{
    // This lock prevents two hosts from creating the same network at the same time. Only hosts with the same simhost
    // program can share a network.
    const int lock = open("/proc/self/exe", O_RDONLY | O_CLOEXEC);
    if (flock(lock, LOCK_EX))
        exitWithError("cannot lock the list of networks");
    int network = findAndOpenNetworkNamespace(name);
    if (network < 0)
        network = createAndEnterNetworkNamespace();
    enterNetworkNamespace(network);  // has no effect if this process has just created the network
    // All hosts of the network do this. So a new host can find the network as long as any of them runs.
    publishNetworkNamespace(name);
    close(lock);
    return network;
}

// Binds a socket with this name in the current network namespace. Other hosts of the network cannot use the name until
// the socket is closed. Returns false if another host has the name.
static bool reserveName(int socket, const std::string& text)
{
    sockaddr_un name{AF_UNIX};
    // The name begins with a zero byte. Linux creates no file for such a name.
    text.copy(name.sun_path + 1, sizeof name.sun_path - 1);
    return bind(socket, reinterpret_cast<sockaddr*>(&name), sizeof name) == 0;
}

// Reserves the address in the network, until process 1 of the host ends. Waits if another host has the address.
//
// Then waits until the kernel has removed the cable of an earlier host with this address. This can take many seconds.
static void waitForAndReserveIpAddress(const NetworkPlace& place)
{
    const int addressSocket = socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    const auto waitWhile = [&](const auto& isInUse, int64_t timeLimit) {
        const int64_t end = readMachineMonotonicTimeNs() + timeLimit;
        while (isInUse()) {
            if (readMachineMonotonicTimeNs() > end)
                exitWithMessage("The network " + place.network + " already has a host with the address " +
                                place.address + ". Choose another address, or end this host.");
            sleepOrExitOnSignal();
        }
    };
    const auto hasOtherHost = [&] { return !reserveName(addressSocket, place.address); };
    // The old cable is a virtual interface that has the address of the host as its name.
    const auto hasOldCable = [&] { return if_nametoindex(place.address.c_str()) != 0; };
    waitWhile(hasOtherHost, HOST_WAIT);
    waitWhile(hasOldCable, CABLE_WAIT);
}

void startLoopbackInterface()
{
    const int socket = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    ifreq request{};
    strcpy(request.ifr_name, "lo");
    request.ifr_flags = IFF_UP;
    if (ioctl(socket, SIOCSIFFLAGS, &request))
        exitWithError("cannot start the loopback interface");
    close(socket);
}

// Waits until the cable is connected. Earlier packets are lost, and are only sent again after a second. The management
// library does not wait that long.
static void waitUntilInterfaceIsConnected(const std::string& interface)
{
    const int socket = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    ifreq request{};
    interface.copy(request.ifr_name, IFNAMSIZ - 1);
    while (ioctl(socket, SIOCGIFFLAGS, &request) == 0 && !(request.ifr_flags & IFF_RUNNING))
        sleepOrExitOnSignal();
    close(socket);
}

// Waits until programs can use the IPv6 address. The kernel needs a moment for this.
static void waitForIpv6Address(const std::string& address)
{
    const int socket = ::socket(AF_INET6, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    sockaddr_in6 name{AF_INET6};
    inet_pton(AF_INET6, address.c_str(), &name.sin6_addr);
    while (bind(socket, reinterpret_cast<sockaddr*>(&name), sizeof name) && errno == EADDRNOTAVAIL)
        sleepOrExitOnSignal();
    close(socket);
}

// Returns the hardware address for a host. It depends only on the IP address. Otherwise a new host with the IP address
// of an earlier one could not be reached for a while.
static std::string createMacAddressFromIp(const std::string& address)
{
    uint8_t ipv4[4] = {};
    inet_pton(AF_INET, address.c_str(), ipv4);
    char text[18];
    snprintf(text, sizeof text, "02:00:%02x:%02x:%02x:%02x", ipv4[0], ipv4[1], ipv4[2], ipv4[3]);
    return text;
}

void connectHostToNetwork(const NetworkPlace& place)
{
    // Normally, the kernel first checks whether another host uses the same IPv6 address, which takes a second.
    constexpr int DISABLE_CHECK = 0;
    std::ofstream("/proc/sys/net/ipv6/conf/default/accept_dad") << DISABLE_CHECK;

    const int hostNamespace = openNamespace("/proc/self/ns/net");
    const int networkNamespace = enterOrCreateNetworkNamespace(place.network);
    waitForAndReserveIpAddress(place);  // in the namespace of the network

    // Connect the host to the bridge by a pair of virtual interfaces. The interface on the bridge has the address of
    // the host as its name.
    const std::string& bridgeEnd = place.address;
    const std::string networkFile = NETWORKS / place.network;
    std::string commands = "link add name eth0 address " + createMacAddressFromIp(place.address) +
                           " type veth peer name " + bridgeEnd + " netns " + networkFile + "\n";
    commands += "address add " + place.address + "/24 dev eth0\n";
    const bool hasIpv6Address = place.ipv6Address != "::";
    if (hasIpv6Address)
        commands += "address add " + place.ipv6Address + "/64 dev eth0 nodad\n";
    commands += "link set dev eth0 up\n";
    enterNetworkNamespace(hostNamespace);
    runIpCommands(commands);
    enterNetworkNamespace(networkNamespace);
    runIpCommands("link set dev " + bridgeEnd + " master switch up\n");
    waitUntilInterfaceIsConnected(bridgeEnd);
    enterNetworkNamespace(hostNamespace);
    waitUntilInterfaceIsConnected("eth0");
    waitForIpv6Address(place.ipv6Address);
    close(networkNamespace);
    close(hostNamespace);
}

void warnIfOtherHostHasSamePorts(const NetworkPlace& place)
{
    Store* store = Store::get();
    if (place.network.empty() || !store)
        return;
    std::set<std::string> portNames;
    for (int i = 0; i < store->portCount(); ++i)
        portNames.insert(hexText(store->port(i)->wwpn, sizeof store->port(i)->wwpn));

    const int hostNamespace = openNamespace("/proc/self/ns/net");
    const int networkNamespace = openNamespace((NETWORKS / place.network).c_str());
    enterNetworkNamespace(networkNamespace);
    bool isAnyNameTaken = false;
    for (const std::string& name : portNames) {
        const int reservation = socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0);  // open until process 1 of the host ends
        isAnyNameTaken |= !reserveName(reservation, name);
    }
    enterNetworkNamespace(hostNamespace);
    close(networkNamespace);
    close(hostNamespace);
    if (isAnyNameTaken)
        fprintf(stderr,
                "simhost: warning: another host of the network %s has ports with the same WWPNs. Programs cannot tell "
                "these ports apart. Use a scenario with another host number, such as luns_2.scn for luns.scn.\n",
                place.network.c_str());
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
