#include "rmapi/adapters/LinkMonitor.h"

#include <linux/rtnetlink.h>
#include <poll.h>
#include <signal.h>
#include <sys/socket.h>

#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <memory>
#include <mutex>
#include <optional>
#include <system_error>
#include <thread>

#include "common/Bytes.h"
#include "common/Files.h"
#include "common/Log.h"
#include "rmapi/adapters/PortEvents.h"
#include "rmapi/cna/Mal.h"
#include "rmapi/cna/MalNic.h"

using Clock = std::chrono::steady_clock;

// ---- The interfaces that are watched

namespace {

class DeviceList {
public:
    void replace(const std::vector<DevElem>& devices)
    {
        std::lock_guard lock(m_mutex);
        m_devices.clear();
        for (const DevElem& device : devices)
            m_devices.push_back({device, device.linkUp, {}});
    }

    void setLinkState(const LinkChange& change)
    {
        std::lock_guard lock(m_mutex);
        for (Watched& each : m_devices) {
            if (each.device.interfaceName != change.interfaceName || each.device.linkUp == change.up)
                continue;
            trace(TRACE_ADAPTER, "\nProcessEvents: Genuine event and not a duplicate one\n");
            each.device.linkUp = change.up;
        }
    }

    // The devices whose client does not know the present state yet, to be told now. A client hears of a device once in
    // a second at most; dueAt says when the next one that has to wait for that can be told.
    std::vector<DevElem> takeChanges(std::optional<Clock::time_point>& dueAt)
    {
        const Clock::time_point now = Clock::now();
        std::vector<DevElem> changes;
        dueAt.reset();
        std::lock_guard lock(m_mutex);
        for (Watched& each : m_devices) {
            if (each.device.linkUp == each.told)
                continue;
            const bool hasClient = isRegisteredForLinkEvents(each.device.port);
            if (hasClient && now < each.quietUntil) {
                dueAt = std::min(dueAt.value_or(each.quietUntil), each.quietUntil);
                continue;
            }
            each.told = each.device.linkUp;
            if (!hasClient)
                continue;
            each.quietUntil = now + std::chrono::seconds(1);
            changes.push_back(each.device);
        }
        return changes;
    }

private:
    struct Watched {
        DevElem device;
        bool told;  // the state that its client knows
        Clock::time_point quietUntil;
    };
    std::mutex m_mutex;
    std::vector<Watched> m_devices;
};

// Lives as long as the process, as the monitor's thread may.
DeviceList& deviceList()
{
    static auto* one = new DeviceList;
    return *one;
}

}  // namespace

// Stops at the first failure, with the devices found so far.
static RM_STATUS findDevices(std::vector<DevElem>& devices)
{
    std::vector<uint32_t> adapters(MAL_MAX_INSTANCES), functions(MAL_MAX_INSTANCES);
    uint32_t adapterCount = MAL_MAX_INSTANCES;
    if (const RM_STATUS failed = MAL_EnumerateBandcores(&adapterCount, adapters.data()))
        return failed;
    for (uint32_t a = 0; a < adapterCount; ++a) {
        const auto adapter = int32_t(adapters[a]);
        if (!MAL_isControllerAlive(adapter))
            continue;
        uint32_t functionCount = MAL_MAX_INSTANCES;
        if (const RM_STATUS failed = MAL_EnumerateHbas(adapter, MAL_NIC_FUNCTIONS, &functionCount, functions.data()))
            return failed;
        for (uint32_t f = 0; f < functionCount; ++f) {
            MAL_NicPhysicalProperties nic{};
            if (const RM_STATUS failed = MAL_GetNicPhysicalPropertiesForDiscovery(int32_t(functions[f]), &nic))
                return failed;
            DevElem& device = devices.emplace_back();
            copyText(device.interfaceName, nic.IfName);
            memcpy(device.port.wwn, nic.MACAddress, sizeof nic.MACAddress);
            device.linkUp = strcmp(nic.LogicalLinkStatus, "Up") == 0;
        }
    }
    return RM_STATUS_OK;
}

int DiscoverDevices()
{
    std::vector<DevElem> devices;
    const RM_STATUS status = findDevices(devices);
    deviceList().replace(devices);
    return int(status);
}

// ---- The thread that watches them

namespace {

class Monitor {
public:
    // Throws when there can be no thread.
    static std::shared_ptr<Monitor> start(Descriptor socket)
    {
        auto monitor = std::make_shared<Monitor>();
        monitor->m_socket = std::move(socket);
        monitor->m_thread = std::thread([monitor] { monitor->run(); });
        return monitor;
    }

    // Without waiting, the thread ends on its own as soon as it comes back from the callback that it may be in.
    void end(bool wait)
    {
        m_ending = true;
        pthread_kill(m_thread.native_handle(), SIGUSR1);
        if (wait)
            m_thread.join();
        else
            m_thread.detach();
    }

private:
    void run()
    {
        // The signal reaches this thread only while it waits: none is lost between the look at m_ending and the wait.
        sigset_t signal, whileWaiting;
        sigemptyset(&signal);
        sigaddset(&signal, SIGUSR1);
        pthread_sigmask(SIG_BLOCK, &signal, &whileWaiting);
        sigdelset(&whileWaiting, SIGUSR1);

        std::optional<Clock::time_point> dueAt;
        while (!m_ending) {
            pollfd socket{m_socket.get(), POLLIN, 0};
            const timespec rest = timeUntil(dueAt);
            if (ppoll(&socket, 1, dueAt ? &rest : nullptr, &whileWaiting) > 0 && !receive())
                return;
            dueAt = tellChanges();
        }
    }

    static timespec timeUntil(const std::optional<Clock::time_point>& end)
    {
        using namespace std::chrono;
        const auto rest = end ? std::max(nanoseconds(*end - Clock::now()), nanoseconds(0)) : nanoseconds(0);
        return {time_t(rest / seconds(1)), long(rest % seconds(1) / nanoseconds(1))};
    }

    bool receive()
    {
        uint8_t buffer[4096];
        const ssize_t received = recv(m_socket.get(), buffer, sizeof buffer, MSG_DONTWAIT);
        if (received < 0 && errno != EINTR && errno != EAGAIN && errno != ENOBUFS) {  // the last: messages were lost
            rm_printf("recved failed\n");
            return false;
        }
        if (received > 0)
            for (const LinkChange& change : readLinkChanges(buffer, size_t(received)))
                deviceList().setLinkState(change);
        return true;
    }

    std::optional<Clock::time_point> tellChanges()
    {
        std::optional<Clock::time_point> dueAt;
        for (const DevElem& device : deviceList().takeChanges(dueAt)) {
            if (m_ending)
                break;
            const uint8_t* mac = device.port.wwn;
            trace(TRACE_ADAPTER, "\nGot MAC address for device devName %s : %2X-%2X-%2X-%2X-%2X-%2X\n",
                  device.interfaceName, mac[0], mac[1], mac[2], mac[3], mac[4], mac[5]);
            trace(TRACE_ADAPTER, "\nProcessEvents: New event and not spurious one\n");
            if (device.linkUp)
                deliverPortEvent(device.port, PORT_EVENT_LINK, PORT_CONNECTED, "Port Connected");
            else
                deliverPortEvent(device.port, PORT_EVENT_LINK, PORT_DISCONNECTED, "Port Disconnected");
        }
        return dueAt;
    }

    Descriptor m_socket;
    std::thread m_thread;
    std::atomic<bool> m_ending{false};
};

struct RunningMonitor {
    std::mutex mutex;
    std::shared_ptr<Monitor> monitor;  // null: none runs
};

RunningMonitor& running()
{
    static auto* one = new RunningMonitor;
    return *one;
}

}  // namespace

template <typename Call>
static int retried(Call call)
{
    int result;
    do
        result = call();
    while (result < 0 && (errno == EINTR || errno == EAGAIN));
    return result;
}

// A socket to which the kernel tells the changes of links, or none.
static Descriptor openSocket()
{
    Descriptor socket(retried([] { return ::socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_ROUTE); }));
    if (!socket)
        rm_printf("invalid socket %s", strerror(errno));
    const sockaddr_nl links{.nl_family = AF_NETLINK, .nl_groups = RTMGRP_LINK};
    if (retried([&] { return bind(socket.get(), reinterpret_cast<const sockaddr*>(&links), sizeof links); }) < 0)
        socket.reset();
    return socket;
}

int subscribeForEvents()
{
    std::lock_guard lock(running().mutex);
    if (running().monitor)
        return 0;
    struct sigaction interrupt = {};  // without SA_RESTART: the signal ends a wait
    interrupt.sa_handler = [](int) {};
    Descriptor socket = openSocket();
    if (!socket || sigaction(SIGUSR1, &interrupt, nullptr))
        return 1;
    DiscoverDevices();  // with the socket open already, so that no later change is missed
    try {
        running().monitor = Monitor::start(std::move(socket));
    } catch (const std::system_error&) {
        return 1;
    }
    return 0;
}

int unSubscribeForEvent(bool wait)
{
    std::shared_ptr<Monitor> ended;
    {
        std::lock_guard lock(running().mutex);
        if (!isAnyoneRegisteredForLinkEvents())
            ended = std::move(running().monitor);
    }
    if (!ended)
        return 0;
    ended->end(wait);  // a callback that it waits for may register anew
    return 1;
}
