#include "rmapi/events/NicLinkMonitor.h"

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

#include "common/Files.h"
#include "common/Log.h"
#include "common/ProcessWide.h"
#include "rmapi/cna/mal/Mal.h"
#include "rmapi/cna/mal/MalController.h"
#include "rmapi/cna/mal/MalNic.h"
#include "rmapi/cna/mal/TagList.h"
#include "rmapi/events/PortEvents.h"

using Clock = std::chrono::steady_clock;

// ---- The interfaces that are watched

namespace {

struct DevElem {
    std::string interfaceName;
    HBA_NAME port;  // the MAC address and two zero bytes
    bool linkUp;
    bool told;  // the state that its client knows
    Clock::time_point quietUntil;
};

// Belongs to one monitor: a later one finds the devices anew.
class DeviceList {
public:
    void add(const MAL_NicPhysicalProperties& nic)
    {
        const bool up = strcmp(nic.LogicalLinkStatus, "Up") == 0;
        DevElem& device = m_devices.emplace_back(DevElem{nic.IfName, {}, up, up, {}});
        memcpy(device.port.wwn, nic.MACAddress, sizeof nic.MACAddress);
    }

    void setLinkState(const LinkChange& change)
    {
        for (DevElem& device : m_devices) {
            if (device.interfaceName != change.interfaceName)
                continue;
            const uint8_t* mac = device.port.wwn;
            trace(TRACE_ADAPTER, "\nGot MAC address for device devName %s : %2X-%2X-%2X-%2X-%2X-%2X\n",
                  device.interfaceName.c_str(), mac[0], mac[1], mac[2], mac[3], mac[4], mac[5]);
            if (device.linkUp == change.isUp)
                continue;
            trace(TRACE_ADAPTER, "\nProcessEvents: Genuine event and not a duplicate one\n");
            device.linkUp = change.isUp;
        }
    }

    // The devices whose client does not know the present state yet, to be told now. A client hears of a device once in
    // a second at most; dueAt says when the next one that has to wait for that can be told.
    std::vector<DevElem> takeChanges(std::optional<Clock::time_point>& dueAt)
    {
        const Clock::time_point now = Clock::now();
        std::vector<DevElem> changes;
        dueAt.reset();
        for (DevElem& device : m_devices) {
            if (device.linkUp == device.told)
                continue;
            const bool hasClient = isRegisteredForLinkEvents(device.port);
            if (hasClient && now < device.quietUntil) {
                dueAt = std::min(dueAt.value_or(device.quietUntil), device.quietUntil);
                continue;
            }
            device.told = device.linkUp;
            if (!hasClient)
                continue;
            device.quietUntil = now + std::chrono::seconds(1);
            changes.push_back(device);
        }
        return changes;
    }

private:
    std::vector<DevElem> m_devices;
};

}  // namespace

// Adds the NIC functions that the converged-adapter service reports, up to the first failure.
static RM_STATUS DiscoverDevices(DeviceList& devices)
{
    const TagList adapters(MAL_EnumerateBandcores);
    if (adapters.status)
        return adapters.status;
    for (const int32_t adapter : adapters) {
        if (!MAL_isControllerAlive(adapter))
            continue;
        const TagList functions(MAL_EnumerateHbas, adapter, MAL_NIC_FUNCTIONS);
        if (functions.status)
            return functions.status;
        for (const int32_t function : functions) {
            MAL_NicPhysicalProperties nic{};
            if (const RM_STATUS failed = MAL_GetNicPhysicalPropertiesForDiscovery(function, &nic))
                return failed;
            devices.add(nic);
        }
    }
    return RM_STATUS_OK;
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
        DiscoverDevices(monitor->m_devices);  // with the socket open already, so that no later change is missed
        monitor->m_thread = std::thread([monitor] { monitor->run(); });
        return monitor;
    }

    // The thread tells no further changes.
    void end()
    {
        m_ending = true;
        pthread_kill(m_thread.native_handle(), SIGUSR1);
    }

    // The thread is gone, or, without waiting, goes as soon as it comes back from the callback that it may be in.
    void release(bool wait)
    {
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
            for (const LinkChange& change : parseLinkChanges(buffer, size_t(received)))
                m_devices.setLinkState(change);
        return true;
    }

    std::optional<Clock::time_point> tellChanges()
    {
        std::optional<Clock::time_point> dueAt;
        for (const DevElem& device : m_devices.takeChanges(dueAt)) {
            if (m_ending)
                break;
            trace(TRACE_ADAPTER, "\nProcessEvents: New event and not spurious one\n");
            if (device.linkUp)
                notifyPortEvent(device.port, PORT_EVENT_LINK, PORT_CONNECTED, "Port Connected");
            else
                notifyPortEvent(device.port, PORT_EVENT_LINK, PORT_DISCONNECTED, "Port Disconnected");
        }
        return dueAt;
    }

    Descriptor m_socket;
    DeviceList m_devices;  // the thread's own once it runs
    std::thread m_thread;
    std::atomic<bool> m_ending{false};
};

struct RunningMonitor {
    std::mutex mutex;
    std::shared_ptr<Monitor> monitor;  // null: none runs
};

ProcessWide<RunningMonitor, AfterFork::Recreate> gRunning;

RunningMonitor& running()
{
    return gRunning.get();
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
    if (!socket) {
        rm_printf("invalid socket %s", strerror(errno));
        return socket;
    }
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
    interrupt.sa_flags = SA_ONSTACK;
    Descriptor socket = openSocket();
    if (!socket || sigaction(SIGUSR1, &interrupt, nullptr))
        return 1;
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
        if (!running().monitor || hasLinkEventRegistrations())
            return 0;
        ended = std::move(running().monitor);
        ended->end();  // before another one can start, or both would tell the same changes
    }
    ended->release(wait);  // a callback that it waits for may register anew
    return 1;
}
