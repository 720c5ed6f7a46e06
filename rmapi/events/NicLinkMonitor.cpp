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
    HBA_NAME port;  // the MAC address, followed by two zero bytes
    bool linkUp;
    bool reportedLinkUp;  // the state that was last reported to the client
    Clock::time_point earliestNextReport;
};

// The NIC functions that a monitor watches.
class DeviceList {
public:
    void add(const MAL_NicPhysicalProperties& nic)
    {
        const bool up = strcmp(nic.LogicalLinkStatus, "Up") == 0;
        DevElem& device = m_devices.emplace_back(DevElem{nic.IfName, {}, up, up, {}});
        memcpy(device.port.wwn, nic.MACAddress, sizeof nic.MACAddress);
    }

    // Stores the new state of a link. takeChanges() later finds the links whose states have not been reported
    // yet.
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

    // Returns the devices whose links have changed, and marks their new state as reported. A client receives at most
    // one report in a second for the same device. If a report must wait for this reason, nextReportAt receives the time
    // for the next call.
    std::vector<DevElem> takeChanges(std::optional<Clock::time_point>& nextReportAt)
    {
        const Clock::time_point now = Clock::now();
        std::vector<DevElem> changes;
        nextReportAt.reset();
        for (DevElem& device : m_devices) {
            if (device.linkUp == device.reportedLinkUp)
                continue;
            const bool hasClient = isRegisteredForLinkEvents(device.port);  // whether a callback is registered
            if (hasClient && now < device.earliestNextReport) {
                nextReportAt = std::min(nextReportAt.value_or(device.earliestNextReport), device.earliestNextReport);
                continue;
            }
            device.reportedLinkUp = device.linkUp;
            if (!hasClient)
                continue;
            device.earliestNextReport = now + std::chrono::seconds(1);
            changes.push_back(device);
        }
        return changes;
    }

private:
    std::vector<DevElem> m_devices;
};

}  // namespace

// Adds the NIC functions that the management service reports. Stops at the first failure.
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

// ---- The thread that watches the interfaces

namespace {

class Monitor {
public:
    // Throws std::system_error if no thread can be started.
    static std::shared_ptr<Monitor> start(Descriptor socket)
    {
        auto monitor = std::make_shared<Monitor>();
        monitor->m_socket = std::move(socket);
        // The socket was opened before the states of the links are read here. So the monitor does not miss a change in
        // the meantime.
        DiscoverDevices(monitor->m_devices);
        monitor->m_thread = std::thread([monitor] { monitor->run(); });
        return monitor;
    }

    // Requests the end of the thread. After this call, the thread does not start any further callback.
    void requestThreadEnd()
    {
        m_ending = true;
        pthread_kill(m_thread.native_handle(), SIGUSR1);
    }

    // Call this after requestThreadEnd(). If "wait" is true, the function waits until the thread has ended. Otherwise
    // the thread ends by itself when its current callback has returned.
    void joinOrDetachThread(bool wait)
    {
        if (wait)
            m_thread.join();
        else
            m_thread.detach();
    }

private:
    void run()
    {
        // The signal is blocked except while ppoll() waits. So a signal that arrives between the check of m_ending and
        // the wait is not lost.
        sigset_t signal, whileWaiting;
        sigemptyset(&signal);
        sigaddset(&signal, SIGUSR1);
        pthread_sigmask(SIG_BLOCK, &signal, &whileWaiting);
        sigdelset(&whileWaiting, SIGUSR1);

        std::optional<Clock::time_point> nextReportAt;
        while (!m_ending) {
            pollfd socket{m_socket.get(), POLLIN, 0};
            const timespec remaining = getTimeUntil(nextReportAt);
            if (ppoll(&socket, 1, nextReportAt ? &remaining : nullptr, &whileWaiting) > 0 && !receiveChanges())
                return;
            nextReportAt = reportChanges();
        }
    }

    static timespec getTimeUntil(const std::optional<Clock::time_point>& end)
    {
        using namespace std::chrono;
        const auto remaining = end ? std::max(nanoseconds(*end - Clock::now()), nanoseconds(0)) : nanoseconds(0);
        return {time_t(remaining / seconds(1)), long(remaining % seconds(1) / nanoseconds(1))};
    }

    // Reads new messages of the kernel, and updates the states of the links. Returns false if the socket has failed.
    bool receiveChanges()
    {
        uint8_t buffer[4096];
        const ssize_t received = recv(m_socket.get(), buffer, sizeof buffer, MSG_DONTWAIT);
        // ENOBUFS means that the kernel has discarded some messages. The socket still works.
        if (received < 0 && errno != EINTR && errno != EAGAIN && errno != ENOBUFS) {
            rm_printf("recved failed\n");
            return false;
        }
        if (received > 0)
            for (const LinkChange& change : parseLinkChanges(buffer, size_t(received)))
                m_devices.setLinkState(change);
        return true;
    }

    // Reports the changed links to the clients. Returns the time at which a delayed report must be sent, if
    // there is one.
    std::optional<Clock::time_point> reportChanges()
    {
        std::optional<Clock::time_point> nextReportAt;
        for (const DevElem& device : m_devices.takeChanges(nextReportAt)) {
            if (m_ending)
                break;
            trace(TRACE_ADAPTER, "\nProcessEvents: New event and not spurious one\n");
            if (device.linkUp)
                notifyPortEvent(device.port, PORT_EVENT_LINK, PORT_CONNECTED, "Port Connected");
            else
                notifyPortEvent(device.port, PORT_EVENT_LINK, PORT_DISCONNECTED, "Port Disconnected");
        }
        return nextReportAt;
    }

    Descriptor m_socket;
    DeviceList m_devices;  // has no lock, because only m_thread uses the list once this thread is running
    std::thread m_thread;
    std::atomic<bool> m_ending{false};
};

struct RunningMonitor {
    std::mutex mutex;
    std::shared_ptr<Monitor> monitor;  // null if no monitor is running
};

ProcessWide<RunningMonitor, AfterFork::Recreate> gRunning;

RunningMonitor& getRunningLinkMonitor()
{
    return gRunning.get();
}

}  // namespace

// Repeats a system call as long as it fails for a temporary reason: a signal has interrupted the call (EINTR), or the
// kernel has no resources for it at the moment (EAGAIN).
template <typename Call>
static int retryAfterTemporaryFailures(Call call)
{
    int result;
    do
        result = call();
    while (result < 0 && (errno == EINTR || errno == EAGAIN));
    return result;
}

// Opens a socket on which the kernel reports changes of links. Returns an invalid descriptor if this fails.
static Descriptor openSocketForLinkChanges()
{
    Descriptor socket(
        retryAfterTemporaryFailures([] { return ::socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_ROUTE); }));
    if (!socket) {
        rm_printf("invalid socket %s", strerror(errno));
        return socket;
    }
    const sockaddr_nl links{.nl_family = AF_NETLINK, .nl_groups = RTMGRP_LINK};
    if (retryAfterTemporaryFailures(
            [&] { return bind(socket.get(), reinterpret_cast<const sockaddr*>(&links), sizeof links); }) < 0)
        socket.reset();
    return socket;
}

// Starts the thread that monitors the links of NIC functions, unless it is already running. Returns 0 if the thread is
// running now, and 1 if it cannot be started.
int subscribeForEvents()
{
    std::lock_guard lock(getRunningLinkMonitor().mutex);
    if (getRunningLinkMonitor().monitor)
        return 0;
    // The handler does nothing: the signal only has to interrupt ppoll() in the monitor's thread.
    struct sigaction interrupt = {};
    interrupt.sa_handler = [](int) {};
    interrupt.sa_flags = SA_ONSTACK;
    Descriptor socket = openSocketForLinkChanges();
    if (!socket || sigaction(SIGUSR1, &interrupt, nullptr))
        return 1;
    try {
        getRunningLinkMonitor().monitor = Monitor::start(std::move(socket));
    } catch (const std::system_error&) {
        return 1;
    }
    return 0;
}

// Ends the thread that monitors the links, unless callbacks still need it. Returns 1 if the thread was ended, and
// otherwise 0.
int unSubscribeForEvent(bool wait)
{
    std::shared_ptr<Monitor> ended;
    {
        std::lock_guard lock(getRunningLinkMonitor().mutex);
        if (!getRunningLinkMonitor().monitor || hasLinkEventRegistrations())
            return 0;
        ended = std::move(getRunningLinkMonitor().monitor);
        // Request the end while the mutex is locked, because no new monitor can start during this time. Otherwise the
        // old and the new monitor could report the same change.
        ended->requestThreadEnd();
    }
    // The mutex must be unlocked here: the thread may be executing a callback that starts a new monitor.
    ended->joinOrDetachThread(wait);
    return 1;
}
