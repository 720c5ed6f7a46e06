// A network is a bridge in a network namespace of its own, and each host has a cable to it. Nothing else knows the
// network: its hosts keep the namespace, and it goes with the last of them, however that one ends.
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

// A host keeps the namespace of its network here, by the network's name.
static const fs::path NETWORKS = "/run/simhost/networks";

// Nanoseconds for which a host waits for the end of another with its address, and then for that one's cable to go.
static constexpr int64_t HOST_WAIT = 5'000'000'000, CABLE_WAIT = 300'000'000'000;

NetworkPlace parseNetwork(const std::string& text)
{
    char network[64], address[64], address6[64] = "::";
    in6_addr binary;
    if (sscanf(text.c_str(), "%63[^=/]=%63[^,],%63s", network, address, address6) < 2 ||
        inet_pton(AF_INET, address, &binary) != 1 || inet_pton(AF_INET6, address6, &binary) != 1 ||
        IN6_IS_ADDR_V4MAPPED(&binary)) {
        errno = 0;
        exitWithError("--net wants NAME=ADDRESS[,ADDRESS6], not " + text);
    }
    return {network, address, address6};
}

void sleepOrExit()
{
    sigset_t ends;
    sigemptyset(&ends);
    sigaddset(&ends, SIGINT);
    sigaddset(&ends, SIGTERM);
    const timespec moment{0, 1'000'000};
    if (const int signal = sigtimedwait(&ends, nullptr, &moment); signal > 0)
        _exit(128 + signal);
}

// Runs commands of ip(8) in the present namespace, one per line.
static void ip(const std::string& commands)
{
    int input[2];
    if (pipe2(input, O_CLOEXEC))
        exitWithError("making a pipe");
    const pid_t child = fork();
    if (child == 0) {
        dup2(input[0], STDIN_FILENO);
        execl("/sbin/ip", "ip", "-batch", "-", nullptr);
        exitWithError("running /sbin/ip");
    }
    close(input[0]);
    (void)!write(input[1], commands.data(), commands.size());
    close(input[1]);
    int status = 0;
    if (child < 0 || waitpid(child, &status, 0) < 0)
        exitWithError("running /sbin/ip");
    errno = 0;
    if (status != 0)
        exitWithError("cannot set up the network");
}

static int openNamespace(const char* path)
{
    const int found = open(path, O_RDONLY | O_CLOEXEC);
    struct statfs system;
    if (found < 0 || (fstatfs(found, &system) == 0 && system.f_type == NSFS_MAGIC))
        return found;
    close(found);
    return -1;
}

static void enter(int networkNamespace)
{
    if (setns(networkNamespace, CLONE_NEWNET))
        exitWithError("entering a network namespace");
}

// The network of that name among the hosts that run on this machine, or inside this host, from the same build: people
// who test several builds side by side do not meet.
static int findNetwork(const std::string& name)
{
    const fs::path program = fs::read_symlink("/proc/self/exe");
    for (const auto& process : fs::directory_iterator("/proc")) {
        std::error_code ended;
        if (!isdigit(process.path().filename().native()[0]) ||
            fs::read_symlink(process.path() / "exe", ended) != program)
            continue;
        const fs::path place = process.path() / "root" / (NETWORKS / name).relative_path();
        if (const int found = openNamespace(place.c_str()); found >= 0)
            return found;
    }
    return -1;
}

static int makeNetwork()
{
    if (unshare(CLONE_NEWNET))
        exitWithError("making a network namespace");
    ip("link add name switch type bridge mcast_snooping 0\n"
       "link set dev switch up\n");
    return openNamespace("/proc/self/ns/net");
}

static void keepNetwork(const std::string& name)
{
    fs::create_directories(NETWORKS);
    const fs::path place = NETWORKS / name;
    writeFile(place, "", 0600);
    if (mount("/proc/self/ns/net", place.c_str(), nullptr, MS_BIND, nullptr))
        exitWithError("keeping the network");
}

// Enters it, too.
static int findOrMakeNetwork(const std::string& name)
{
    const int lock = open("/proc/self/exe", O_RDONLY | O_CLOEXEC);
    if (flock(lock, LOCK_EX))
        exitWithError("locking the networks");
    int network = findNetwork(name);
    if (network < 0)
        network = makeNetwork();
    enter(network);
    keepNetwork(name);
    close(lock);
    return network;
}

// Who has an address keeps a socket of that name in the network, which goes with the host's first process. The cable
// stays longer, on a busy machine for many seconds: the kernel clears network namespaces away on the side.
static void claimAddress(const NetworkPlace& place)
{
    const int claim = socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    sockaddr_un name{AF_UNIX};
    place.address.copy(name.sun_path + 1, sizeof name.sun_path - 1);
    const auto waitWhile = [&](int64_t limit, const auto& isTaken) {
        for (const int64_t end = machineTimeNs() + limit; isTaken(); sleepOrExit()) {
            errno = 0;
            if (machineTimeNs() > end)
                exitWithError("network " + place.network + " has a host " + place.address + " already");
        }
    };
    waitWhile(HOST_WAIT, [&] { return bind(claim, reinterpret_cast<sockaddr*>(&name), sizeof name) != 0; });
    waitWhile(CABLE_WAIT, [&] { return if_nametoindex(place.address.c_str()) != 0; });
}

void startLoopback()
{
    const int socket = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    ifreq request{};
    strcpy(request.ifr_name, "lo");
    request.ifr_flags = IFF_UP;
    if (ioctl(socket, SIOCSIFFLAGS, &request))
        exitWithError("starting the loopback interface");
    close(socket);
}

// The kernel notices a plugged cable on the side, too. What is sent before that is lost, and a caller waits less than
// a second for his connection.
static void waitForLink(const std::string& interface)
{
    const int socket = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    ifreq request{};
    interface.copy(request.ifr_name, IFNAMSIZ - 1);
    while (ioctl(socket, SIOCGIFFLAGS, &request) == 0 && !(request.ifr_flags & IFF_RUNNING))
        sleepOrExit();
    close(socket);
}

// Likewise an IPv6 address is tentative at first, even without a search for duplicates.
static void waitForAddress6(const std::string& address)
{
    const int socket = ::socket(AF_INET6, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    sockaddr_in6 name{AF_INET6};
    inet_pton(AF_INET6, address.c_str(), &name.sin6_addr);
    while (bind(socket, reinterpret_cast<sockaddr*>(&name), sizeof name) && errno == EADDRNOTAVAIL)
        sleepOrExit();
    close(socket);
}

// The same for each host that has the address, one after the other: others remember it for a while.
static std::string cardAddress(const std::string& address)
{
    uint8_t ipv4[4] = {};
    inet_pton(AF_INET, address.c_str(), ipv4);
    char text[18];
    snprintf(text, sizeof text, "02:00:%02x:%02x:%02x:%02x", ipv4[0], ipv4[1], ipv4[2], ipv4[3]);
    return text;
}

void joinNetwork(const NetworkPlace& place)
{
    // Without a search for duplicates, addresses are soon of use.
    std::ofstream("/proc/sys/net/ipv6/conf/default/accept_dad") << 0;

    const int host = openNamespace("/proc/self/ns/net");
    const int network = findOrMakeNetwork(place.network);
    claimAddress(place);

    // The cable's far end is named by the host's address, so no two hosts can have the same.
    enter(host);
    ip("link add name eth0 address " + cardAddress(place.address) + " type veth peer name " + place.address +
       " netns " + (NETWORKS / place.network).string() + "\naddress add " + place.address + "/24 dev eth0" +
       (place.ipv6Address == "::" ? "" : "\naddress add " + place.ipv6Address + "/64 dev eth0 nodad") +
       "\nlink set dev eth0 up\n");
    enter(network);
    ip("link set dev " + place.address + " master switch up\n");
    waitForLink(place.address);
    enter(host);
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
        exitWithError("naming the host");
    writeFile("/etc/hostname", name + "\n", 0644);
    writeFile("/etc/hosts", "127.0.0.1 localhost\n::1 localhost\n" + address + " " + name + "\n", 0644);
    writeFile("/etc/resolv.conf", "", 0644);
}

}  // namespace sim
