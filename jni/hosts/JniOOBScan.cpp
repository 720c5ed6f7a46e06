// Scans ranges of IP addresses for hosts. One native runs the whole scan. Other natives read its progress and
// stop it, from other threads.
#include <condition_variable>
#include <thread>
#include <utility>

#include "RmLibrary.h"
#include "hbalist.h"
#include "jni/hosts/JniOOB.h"
#include "jni/hosts/JniOOBRanges.h"
#include "jni/support/JniSupport.h"

namespace {

enum ScanStatus : jint { SCAN_NEVER_STARTED, SCAN_IDLE, SCAN_RUNNING, SCAN_STOP_REQUESTED };

class HostRangeDiscovery {
public:
    struct Statistics {
        uint32_t totalAddrs = 0, addrsProcessed = 0, newHosts = 0;
        jint status = SCAN_NEVER_STARTED;  // a ScanStatus, but the front end can also store any other number
    };

    // Starts a scan. Returns false if another scan is running. After each successful call, the caller must call
    // endScan() when the scan has ended.
    bool beginScan()
    {
        const std::lock_guard lock(m_lock);
        if (m_isScanning)
            return false;
        m_isScanning = true;
        m_statistics.status = SCAN_RUNNING;
        return true;
    }
    void endScan()
    {
        const std::lock_guard lock(m_lock);
        m_cursor = HostRangeCursor();
        m_isScanning = false;
        m_statistics.status = SCAN_IDLE;
        m_statusChange.notify_all();
    }

    void setRanges(std::vector<HostRangeEntry> ranges)
    {
        const std::lock_guard lock(m_lock);
        m_cursor = HostRangeCursor(std::move(ranges));
        m_statistics = {.totalAddrs = m_cursor.totalAddrs(), .status = m_statistics.status};
    }

    // Returns the next address to try. Returns nothing after the last address, or if the scan has to stop.
    std::optional<uint32_t> takeNextAddress()
    {
        const std::lock_guard lock(m_lock);
        if (m_statistics.status == SCAN_STOP_REQUESTED)
            return std::nullopt;
        m_cursor.tracePosition();
        jniTrace("totalAddrs: %d\naddrsProcessed: %d\nnewHosts: %d\n", m_statistics.totalAddrs,
                 m_statistics.addrsProcessed, m_statistics.newHosts);
        return m_cursor.getNextHostRangeAddr();
    }
    // Counts an address that was tried, and a new host if there was one at this address.
    void adjustCounters(bool isHostAdded)
    {
        const std::lock_guard lock(m_lock);
        ++m_statistics.addrsProcessed;
        m_statistics.newHosts += isHostAdded;
    }

    Statistics getStatistics()
    {
        const std::lock_guard lock(m_lock);
        return m_statistics;
    }
    void setStatus(jint status)
    {
        const std::lock_guard lock(m_lock);
        m_statistics.status = status;
        m_statusChange.notify_all();
    }

    // Stops the scan, and waits for its end. Returns false if it has not ended after 30 seconds.
    bool stopScan()
    {
        constexpr std::chrono::seconds MAX_WAIT(30);
        const auto hasEnded = [this] {
            return m_statistics.status == SCAN_NEVER_STARTED || m_statistics.status == SCAN_IDLE;
        };
        std::unique_lock lock(m_lock);
        if (!hasEnded())
            m_statistics.status = SCAN_STOP_REQUESTED;
        return m_statusChange.wait_for(lock, MAX_WAIT, hasEnded);
    }

private:
    std::mutex m_lock;
    std::condition_variable m_statusChange;
    bool m_isScanning = false;
    Statistics m_statistics;
    HostRangeCursor m_cursor;
};

// Returns the object that all scans share. It is never destroyed, because the threads of a scan can still run while the
// process ends.
HostRangeDiscovery& hostRangeDiscovery()
{
    static HostRangeDiscovery& discovery = *new HostRangeDiscovery;
    return discovery;
}

// Runs in each thread of the scan. Tries one address after the other, until there is none left or the scan has to stop.
void hostRangeDiscoveryThread(bool addCimHosts)
{
    constexpr uint32_t NO_DISCOVERY_CYCLE = 0;  // do not start a cycle for each host; one cycle starts after the scan
    jniTrace(" JNI: hostRangeDiscoveryThread()\n");
    RM_NewThread();
    while (const auto address = hostRangeDiscovery().takeNextAddress()) {
        std::string host = ipAddrToString(*address);
        int result = HBAList_AddOOBHostA(host.data(), NO_DISCOVERY_CYCLE);
        if (addCimHosts && result != OOB_HOST_ADDED && result != OOB_HOST_LISTED)
            result = AddCIMHostWithDefaults(host.c_str(), NO_DISCOVERY_CYCLE);
        const bool isHostAdded = result == OOB_HOST_ADDED;
        hostRangeDiscovery().adjustCounters(isHostAdded);
    }
    RM_ThreadExit();
    jniTrace(" JNI: hostRangeDiscoveryThread()DONE !!!\n");
}

// Tries all addresses with several threads, because it takes some time until an address without an agent fails. Returns
// when all threads have ended.
void runHostScanThreadsAndWait(bool addCimHosts)
{
    std::jthread threads[10];
    try {
        for (std::jthread& thread : threads)
            thread = std::jthread(hostRangeDiscoveryThread, addCimHosts);
    } catch (const std::system_error&) {
        // The system cannot create more threads. So this thread takes part in the scan.
        hostRangeDiscoveryThread(addCimHosts);
    }
}

std::vector<HostRangeEntry> readHostRanges(Java& java, jobject list)
{
    const JavaClass type = java.lookUpClass("HostRange");
    const auto getStart = type.method<jlong()>("getStartAddr"), getEnd = type.method<jlong()>("getEndAddr");
    std::vector<HostRangeEntry> ranges;
    java.wrapList(list).forEach([&](jobject range) {
        ranges.push_back({uint32_t(getStart(range)), uint32_t(getEnd(range))});
    });
    return ranges;
}

void scanHostRanges(Java& java, jobject ranges, bool addCimHosts)
{
    // Ends the scan also after an exception.
    struct EndOfScan {
        ~EndOfScan() { hostRangeDiscovery().endScan(); }
    } endOfScan;
    hostRangeDiscovery().setRanges(readHostRanges(java, ranges));
    // Announces to the discovery daemon that several hosts will follow.
    HBAList_StartAddMultipleOOBHosts();
    runHostScanThreadsAndWait(addCimHosts);
}

}  // namespace

// Scans ranges of IP addresses for hosts. Returns when the scan has ended. Fails if another scan is running.
jint Java_RmApiJni_JniStartOOBHostRangeDiscovery(JNIEnv* env, jobject, jobject ranges, jboolean addCimHosts)
{
    return runNative(env, [&](Java& java) {
        if (!hostRangeDiscovery().beginScan())
            return RM_STATUS_ERROR;
        scanHostRanges(java, ranges, addCimHosts);
        // The scan itself has started no discovery cycle. So start one now, which finds the ports of the new hosts.
        jniTrace(" \t\t Calling HBAList_DoDiscoveryNow()\n");
        HBAList_DoDiscoveryNow();
        return RM_STATUS_OK;
    });
}

// Stops the scan, and waits for its end. Each thread first finishes the address that it is trying.
jint Java_RmApiJni_JniStopOOBHostRangeDiscovery(JNIEnv* env, jobject)
{
    return runNative(env, [](Java& java) {
        if (hostRangeDiscovery().stopScan())
            return RM_STATUS_OK;
        // The scan has not ended within 30 seconds.
        java.traceNativeName(" return (1). SOMETHING IS WRONG");
        return RM_STATUS_ERROR;
    });
}

jint Java_RmApiJni_JniGetHostRangeDiscStatistics(JNIEnv* env, jobject, jobject control)
{
    return runNative(env, [&](Java& java) {
        const auto set = java.method<void(jlong, jlong, jlong, jint)>("HostRangeDiscoveryControl", "setStatistics");
        const auto now = hostRangeDiscovery().getStatistics();
        set(control, jlong(now.totalAddrs), jlong(now.addrsProcessed), jlong(now.newHosts), now.status);
        return RM_STATUS_OK;
    });
}

jint Java_RmApiJni_JniSetHostRangeDiscStatus(JNIEnv* env, jobject, jint status)
{
    return runNative(env, [&](Java&) {
        hostRangeDiscovery().setStatus(status);
        return RM_STATUS_OK;
    });
}
