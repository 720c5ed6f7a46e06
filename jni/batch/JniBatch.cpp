#include "jni/batch/JniBatch.h"

#include <mutex>
#include <set>

#include "RmAdapterInfo.h"
#include "common/Bytes.h"
#include "common/CallResults.h"
#include "jni/batch/JniBatchQueue.h"
#include "jni/support/JniSupport.h"
#include "jni/support/JniSupportMembers.h"

namespace {

// ---- The jobs that the front end has created and not yet closed

struct OpenJobs {
    std::mutex lock;
    std::set<uint32_t> ids;
};

OpenJobs& getOpenJobs()
{
    // The list is never destroyed, because other threads can still use it while the process ends.
    static OpenJobs& jobs = *new OpenJobs;
    return jobs;
}

void addToOpenJobs(uint32_t job)
{
    const std::lock_guard lock(getOpenJobs().lock);
    getOpenJobs().ids.insert(job);
}

void eraseFromOpenJobs(uint32_t job)
{
    const std::lock_guard lock(getOpenJobs().lock);
    getOpenJobs().ids.erase(job);
}

// ---- Creating a job

// Converts a Java object of the class Port to the record that a batch job needs for this port.
class PortReader {
public:
    explicit PortReader(Java& java) : m_java(java), m_type(java.lookUpClass("Port")) {}

    // Returns nothing if the user has not selected the port, or if the job must skip it.
    std::optional<BOE_BATCH_ARG> operator()(jobject from) const
    {
        if (!m_isSelected(from) || m_isSkipped(from))
            return std::nullopt;
        BOE_BATCH_ARG port{m_java.readWwn(m_getName(from)), m_java.readWwn(m_getHost(from))};
        copyText(port.hostName, m_getHostName(from).view());
        port.globalFlag = m_isGlobal(from);
        if (isOnLocalHost(port.hbaAddress))
            copyText(port.hostName, BOE_LOCAL_HOST);
        return port;
    }

private:
    Java& m_java;
    const JavaClass m_type;
    const Method<jboolean()> m_isSelected = lookUp(m_type, "isSelected");
    const Method<jboolean()> m_isSkipped = lookUp(m_type, "skipProcessing");
    const Method<Wwn()> m_getName = lookUp(m_type, "getPortWWN");
    const Method<Wwn()> m_getHost = lookUp(m_type, "getProxyAddress");
    const Method<String()> m_getHostName = lookUp(m_type, "getHostName");
    const Method<jboolean()> m_isGlobal = lookUp(m_type, "isGlobal");
};

// Adds a port to a job. If the batch library refuses the port, the function returns false. In this case it also queues
// an event, so that the front end shows the failure.
bool addPort(uint32_t job, bool isFirmware, const BOE_BATCH_ARG& port)
{
    if (JNI_DEBUG) {
        printToStdout("Calling BOE_AddBatchArg: JobID=%d, global=%d, host=%s, ", job, port.globalFlag, port.hostName);
        dumpmem(&port.hbaAddress, sizeof port.hbaAddress);
        printToStdout("\n");
    }
    const BOE_RESULT result = BOE_AddBatchArg(job, &port);
    jniTrace("BOE_AddBatchARg returned %d\n", result);
    if (result == BOE_RSLT_SUCCESS)
        return true;
    jniTrace("status != BOE_RSLT_SUCCESS: (%d)\n", result);
    queueBatchEvent({job, isFirmware ? BOE_CB_COPY_FAILED : BOE_CB_DPDL_FAILED, port, int32_t(result)});
    return false;
}

// Starts a job. A parameter job is executed at once. A firmware job only copies its file to the hosts. Later the front
// end executes the job.
BOE_RESULT startJob(uint32_t job, bool isFirmware)
{
    jniTrace("Ready to call BOE_RegisterCallBack: JobID=%d\n", job);
    BOE_RESULT result = BOE_RegisterCallBack(job, BatchCB, nullptr);
    jniTrace("BOE_RegisterCallBack returned %d\n", result);
    if (result != BOE_RSLT_SUCCESS)
        return result;
    if (!isFirmware)
        return BOE_ExecuteBatchJob(job);
    constexpr int DO_NOT_WAIT = 0;
    jniTrace("Ready to call BOE_PreExecutedBatchJob: JobID=%d\n", job);
    result = BOE_PreExecuteBatchJob(job, DO_NOT_WAIT);
    jniTrace("BOE_PreExecuteBatchJob returned %d\n", result);
    return result;
}

}  // namespace

// Creates a job, adds its ports, and starts the job. If a step after the creation fails, the job exists until the front
// end closes it.
jint Java_RmApiJni_JniBOEInitializeBatchOperation(JNIEnv* env, jobject, jobject batch)
{
    // The process must not end before the new job is in the list of open jobs, because only these jobs are cancelled at
    // the end.
    return runNative(env, {.delaysProcessEnd = true}, [&](Java& java) -> jint {
        constexpr size_t MAX_FILE_NAME_LENGTH = 255;
        const PortReader readPort(java);
        const JavaClass info = java.lookUpClass("BatchInfo");
        const auto getType = info.method<jint()>("getBatchOpType");
        const auto getFileName = info.method<String()>("getFileName");
        const auto getPorts = info.method<ArrayList()>("getHbaList");
        const auto setJobId = info.method<void(jint)>("setJobID");

        const jint type = getType(batch);
        const JavaText file = getFileName(batch).truncate(MAX_FILE_NAME_LENGTH);
        jniTrace("Ready to call BOE_CreateBatchJob: JobType=%d, DataFile=%s\n", type, file.c_str());
        uint32_t job = 0;
        const BOE_RESULT createResult = BOE_CreateBatchJob(type, file.c_str(), &job);
        jniTrace("BOE_CreateBatchJob returned %d\n", createResult);
        if (createResult != BOE_RSLT_SUCCESS)
            return jint(createResult);
        addToOpenJobs(job);
        jniTrace("Job ID is %d\n", job);
        setJobId(batch, job);

        const bool isFirmware = type == BOE_JOB_FIRMWARE || type == BOE_JOB_CHIP_FIRMWARE;
        bool hasPorts = false;
        java.wrapList(getPorts(batch)).forEach([&](jobject element) {
            // readPort() returns nothing for a port that the job must leave out.
            if (const auto port = readPort(element))
                hasPorts |= addPort(job, isFirmware, *port);
        });
        if (hasPorts)
            return jint(startJob(job, isFirmware));
        // A job without ports cannot be started, and so the batch library reports no event. But the front end waits for
        // the event that the job is done, so add this event here.
        queueBatchEvent({job, BOE_CB_JOB_DONE});
        return BOE_RSLT_SUCCESS;
    });
}

// ---- Controlling a job

jint Java_RmApiJni_JniBOEExecuteBatchJob(JNIEnv* env, jobject, jint job)
{
    return runNative(env, [&](Java&) { return BOE_ExecuteBatchJob(uint32_t(job)); });
}

jint Java_RmApiJni_JniBOEPauseBatchJob(JNIEnv* env, jobject, jint job)
{
    return runNative(env, [&](Java&) { return BOE_PauseBatchJob(uint32_t(job)); });
}

jint Java_RmApiJni_JniBOEResumeBatchJob(JNIEnv* env, jobject, jint job)
{
    return runNative(env, [&](Java&) { return BOE_ResumeBatchJob(uint32_t(job)); });
}

jint Java_RmApiJni_JniBOECancelBatchJob(JNIEnv* env, jobject, jint job)
{
    return runNative(env, [&](Java&) { return BOE_CancelBatchJob(uint32_t(job)); });
}

jint Java_RmApiJni_JniBOECloseBatchJob(JNIEnv* env, jobject, jint job)
{
    return runNative(env, [id = uint32_t(job)](Java&) {
        const BOE_RESULT result = BOE_CloseBatchJob(id);
        // Even if BOE_CloseBatchJob() returns a failure, the job no longer exists.
        eraseFromOpenJobs(id);
        clearJobEntriesFromBatchQueue(id);
        return result;
    });
}

void pauseBatchJobs()
{
    const std::lock_guard lock(getOpenJobs().lock);
    for (const uint32_t job : getOpenJobs().ids)
        BOE_PauseBatchJob(job);
}

void cancelBatchJobs()
{
    const std::lock_guard lock(getOpenJobs().lock);
    for (const uint32_t job : getOpenJobs().ids)
        BOE_CancelBatchJob(job);
}

// ---- Events of a job

// Returns 1 if the front end has not read all events of the job, and otherwise 0.
jint Java_RmApiJni_JniAreBatchEventsAvailable(JNIEnv* env, jobject, jint job)
{
    return runNative(env, {.trace = NO_TRACE, .failureResult = 0},
                     [&](Java&) { return isEventAvailableForJob(uint32_t(job)); });
}

// Removes the oldest event of a job from the queue, and stores it in a Java object. Returns RM_STATUS_ERROR if there is
// no event. If the event cannot be stored, it is lost.
jint Java_RmApiJni_JniGetNextBatchEvent(JNIEnv* env, jobject, jint job, jobject holder)
{
    return runNative(env, [&](Java& java) {
        java.throwIfNull(holder);
        const auto event = getNextBatchEvent(uint32_t(job));
        if (!event)
            return RM_STATUS_ERROR;
        // If this Java method does not exist, the event is lost. It would not help to keep the event in the queue,
        // because each further attempt would fail in the same way.
        const auto setEvent =
            java.method<void(jint, jint, String, Wwn, jboolean, jint, String)>("BatchEvent", "setBatchEvent");
        const BOE_BATCH_ARG& port = event->adapter;
        setEvent(holder, event->jobId, event->reason, port.hostName, port.hbaAddress, uint8_t(port.globalFlag),
                 event->status, event->paramText);
        return RM_STATUS_OK;
    });
}
