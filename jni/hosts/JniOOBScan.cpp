// The scan of address ranges for hosts. One native runs it to its end; others, on other threads, watch and stop it.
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
        jint status = SCAN_NEVER_STARTED;  // the front end may store anything here
    };

    // One scan at a time: false while another is between these two.
    bool begin()
    {
        const std::lock_guard lock(m_lock);
        if (std::exchange(m_isScanning, true))
            return false;
        m_statistics.status = SCAN_RUNNING;
        return true;
    }
    void end()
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

    // Nothing at the end, and after a request to stop.
    std::optional<uint32_t> takeAddress()
    {
        const std::lock_guard lock(m_lock);
        if (m_statistics.status == SCAN_STOP_REQUESTED)
            return std::nullopt;
        m_cursor.trace();
        jniTrace("totalAddrs: %d\naddrsProcessed: %d\nnewHosts: %d\n", m_statistics.totalAddrs,
                 m_statistics.addrsProcessed, m_statistics.newHosts);
        return m_cursor.getNextHostRangeAddr();
    }
    void adjustCounters(bool isAdded)
    {
        const std::lock_guard lock(m_lock);
        ++m_statistics.addrsProcessed;
        m_statistics.newHosts += isAdded;
    }

    Statistics statistics()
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

    // False when the scan has not ended in time.
    bool stop()
    {
        const auto isOver = [this] {
            return m_statistics.status == SCAN_NEVER_STARTED || m_statistics.status == SCAN_IDLE;
        };
        std::unique_lock lock(m_lock);
        if (!isOver())
            m_statistics.status = SCAN_STOP_REQUESTED;
        return m_statusChange.wait_for(lock, std::chrono::seconds(30), isOver);
    }

private:
    std::mutex m_lock;
    std::condition_variable m_statusChange;
    bool m_isScanning = false;
    Statistics m_statistics;
    HostRangeCursor m_cursor;
};

// Never destroyed: workers may still run while the process ends.
HostRangeDiscovery& hostRangeDiscovery()
{
    static HostRangeDiscovery& scan = *new HostRangeDiscovery;
    return scan;
}

void hostRangeDiscoveryThread(bool addCimHosts)
{
    constexpr uint32_t NO_CYCLE = 0;  // one follows the scan
    jniTrace(" JNI: hostRangeDiscoveryThread()\n");
    RM_NewThread();
    while (const auto address = hostRangeDiscovery().takeAddress()) {
        std::string host = ipAddrToString(*address);
        int result = HBAList_AddOOBHostA(host.data(), NO_CYCLE);
        if (addCimHosts && result != OOB_HOST_ADDED && result != OOB_HOST_LISTED)
            result = AddCIMHostWithDefaults(host.c_str(), NO_CYCLE);
        hostRangeDiscovery().adjustCounters(result == OOB_HOST_ADDED);
    }
    RM_ThreadExit();
    jniTrace(" JNI: hostRangeDiscoveryThread()DONE !!!\n");
}

void runWorkers(bool addCimHosts)
{
    std::jthread workers[10];
    try {
        for (std::jthread& worker : workers)
            worker = std::jthread(hostRangeDiscoveryThread, addCimHosts);
    } catch (const std::system_error&) {  // the system has no more threads: this one helps
        hostRangeDiscoveryThread(addCimHosts);
    }
}

std::vector<HostRangeEntry> readRanges(Java& java, jobject list)
{
    const JavaClass type = java.lookUpClass("HostRange");
    const auto getStart = type.method<jlong()>("getStartAddr"), getEnd = type.method<jlong()>("getEndAddr");
    std::vector<HostRangeEntry> ranges;
    java.list(list).forEach([&](jobject range) {
        ranges.push_back({uint32_t(getStart(range)), uint32_t(getEnd(range))});
    });
    return ranges;
}

void scan(Java& java, jobject ranges, bool addCimHosts)
{
    struct Ending {
        ~Ending() { hostRangeDiscovery().end(); }
    } ending;
    hostRangeDiscovery().setRanges(readRanges(java, ranges));
    HBAList_StartAddMultipleOOBHosts();
    runWorkers(addCimHosts);
}

}  // namespace

jint Java_RmApiJni_JniStartOOBHostRangeDiscovery(JNIEnv* env, jobject, jobject ranges, jboolean addCimHosts)
{
    return runNative(env, [&](Java& java) {
        if (!hostRangeDiscovery().begin())
            return RM_STATUS_ERROR;
        scan(java, ranges, addCimHosts);
        jniTrace(" \t\t Calling HBAList_DoDiscoveryNow()\n");
        HBAList_DoDiscoveryNow();
        return RM_STATUS_OK;
    });
}

// Each worker ends after the address that it is trying.
jint Java_RmApiJni_JniStopOOBHostRangeDiscovery(JNIEnv* env, jobject)
{
    return runNative(env, [](Java& java) {
        if (hostRangeDiscovery().stop())
            return RM_STATUS_OK;
        java.traceNativeName(" return (1). SOMETHING IS WRONG");
        return RM_STATUS_ERROR;
    });
}

jint Java_RmApiJni_JniGetHostRangeDiscStatistics(JNIEnv* env, jobject, jobject control)
{
    return runNative(env, [&](Java& java) {
        const auto set = java.method<void(jlong, jlong, jlong, jint)>("HostRangeDiscoveryControl", "setStatistics");
        const auto now = hostRangeDiscovery().statistics();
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
