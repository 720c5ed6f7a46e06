#include "rmapi/cna/mal/Mal.h"

#include <pthread.h>

#include <algorithm>
#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <map>
#include <mutex>
#include <string>
#include <string_view>

#include "common/Log.h"

// ---- The service

// Replaces each function of the service if there is no service. MAL_VERSION_MISMATCH also stands for this case.
template <typename... Arguments>
static uint32_t returnVersionMismatch(Arguments...)
{
    return MAL_VERSION_MISMATCH;
}

static constexpr MalService NO_SERVICE = {
    returnVersionMismatch, returnVersionMismatch, returnVersionMismatch, returnVersionMismatch, returnVersionMismatch,
    returnVersionMismatch, returnVersionMismatch, returnVersionMismatch, returnVersionMismatch, returnVersionMismatch};
static std::atomic<const MalService*> currentService = &NO_SERVICE;

void setMalService(const MalService* service)
{
    currentService = service ? service : &NO_SERVICE;
}

static const MalService& getMalService()
{
    return *currentService;
}

// ---- Secrets

namespace {

constexpr int PARAMETERS_SHOWN = 5;  // the trace contains only the first five parameters of an action
constexpr uint32_t PROPERTY_VALUE = 1u << PARAMETERS_SHOWN;

// The trace must hide these secrets. In `hiddenPartsMask`, PROPERTY_VALUE stands for the value of a property, and bit n
// for parameter n of an action (the first parameter is 0).
constexpr struct {
    std::string_view name;
    uint32_t hiddenPartsMask;
} SECRETS[] = {
    {"InitiatorSecret", PROPERTY_VALUE}, {"TargetSecret", PROPERTY_VALUE}, {"ConfigureCHAP", 1u << 2 | 1u << 4}};

// Remembers which tags belong to SECRETS. The calls that read or write a secret receive only its tag, and not its name.
// So MAL_get_node_tag(), which finds the tag for a name, calls rememberTagIfSecret().
class SecretTags {
public:
    void rememberTagIfSecret(int32_t tag, std::string_view name)
    {
        std::lock_guard lock(m_mutex);
        m_masks.erase(tag);  // after a restart of the service, the same tag can belong to another name
        for (const auto& secret : SECRETS)
            if (secret.name == name)
                m_masks[tag] = secret.hiddenPartsMask;
    }

    // Returns which parts of a property or an action the trace must hide (see SECRETS), or 0 if it can show everything.
    uint32_t getHiddenPartsMask(int32_t tag)
    {
        std::lock_guard lock(m_mutex);
        const auto found = m_masks.find(tag);
        return found == m_masks.end() ? 0 : found->second;
    }

private:
    std::mutex m_mutex;
    std::map<int32_t, uint32_t> m_masks;  // key: the tag; value: the `hiddenPartsMask` of SECRETS
};
SecretTags secretTags;

// ---- Traces

// Collects the trace of one call, and cuts it if it is too long. To write the trace to the log, call finish(), which
// adds the result of the call, or write().
class Trace {
public:
    Trace& add(const char* format, ...) __attribute__((format(printf, 2, 3)))
    {
        if (!isTracing(TRACE_MAL))
            return *this;
        va_list arguments;
        va_start(arguments, format);
        const int length = vsnprintf(m_text + m_length, sizeof m_text - m_length, format, arguments);
        va_end(arguments);
        m_length = std::min(m_length + size_t(std::max(length, 0)), sizeof m_text - 1);
        return *this;
    }

    // Adds at most `maxLength` characters of a text. Each character of a secret becomes an asterisk.
    Trace& addText(const char* text, size_t maxLength, bool isSecret)
    {
        if (!isTracing(TRACE_MAL))
            return *this;
        const size_t length = strnlen(text, maxLength);
        return add("%s", isSecret ? std::string(length, '*').c_str() : std::string(text, length).c_str());
    }

    // Adds the parameters of an action. Parameters that are secrets appear as asterisks.
    Trace& addParameters(int32_t action, const MAL_ActionParams& params)
    {
        // Bit i of the mask is set if parameter i is a secret, for example a password.
        const uint32_t hiddenPartsMask = secretTags.getHiddenPartsMask(action);
        for (int i = 0; i < PARAMETERS_SHOWN; ++i)
            if (params.texts[i][0])
                add("  params[%d]: ", i)
                    .addText(params.texts[i], sizeof params.texts[i], hiddenPartsMask & 1u << i)
                    .add("\n");
        return *this;
    }

    // Adds "OK", or the name of the failed call and its status.
    Trace& addResult(uint32_t status, const char* call)
    {
        return status == MAL_SUCCESS ? add("OK\n") : add("ERROR: %s: status=%d\n", call, int(status));
    }

    // Adds the text `success` or the failed status, and writes the trace to the log. Do not call write() after this.
    void finish(uint32_t status, const char* success = "")
    {
        if (status == MAL_SUCCESS)
            add("%s", success);
        else
            add("ERROR: status=%d\n", int(status));
        write();
    }

    void write()
    {
        if (isTracing(TRACE_MAL))
            LogMessage(LogFp, m_text);
    }

private:
    char m_text[512] = "";
    size_t m_length = 0;
};

}  // namespace

// ---- Convert the service's status to a status of the library
//
// After a failure, the functions whose names begin with "traceFailure" also log the code and the text that the service
// has recorded.

// Returns `status` unchanged. Only writes details to the trace if `status` is a failure.
RM_STATUS MAL_ProcessDIZAStatus(RM_STATUS status)
{
    if (status != MAL_SUCCESS) {
        int32_t code = 0;
        char text[MAL_STATUS_TEXT_SIZE] = "";
        MAL_get_last_status(&code, text);  // writes the code and the text to the trace
    }
    return status;
}

// Converts the status of a search for nodes. Returns RM_STATUS_ERROR_MAL for every failure, even if the adapter is
// busy. After a failure, also writes the service's last code and text to the trace.
static RM_STATUS traceFailureAndConvertNodeSearchStatus(uint32_t status)
{
    // MAL_ProcessDIZAStatus() writes the trace, and returns `status` unchanged.
    return MAL_ProcessDIZAStatus(status) == MAL_SUCCESS ? RM_STATUS_OK : RM_STATUS_ERROR_MAL;
}

// Returns RM_STATUS_ERROR_HBA_BUSY if the adapter is busy, and `otherFailure` on other failures.
static RM_STATUS convertServiceStatusToRmStatus(uint32_t status, RM_STATUS otherFailure = RM_STATUS_ERROR_MAL)
{
    if (status == MAL_ADAPTER_BUSY)
        return RM_STATUS_ERROR_HBA_BUSY;
    return status == MAL_SUCCESS ? RM_STATUS_OK : otherFailure;
}

// Like convertServiceStatusToRmStatus(), but also writes the service's last code and text to the trace after a failure.
static RM_STATUS traceFailureAndConvertToRmStatus(uint32_t status, RM_STATUS otherFailure = RM_STATUS_ERROR_MAL)
{
    return convertServiceStatusToRmStatus(MAL_ProcessDIZAStatus(status), otherFailure);
}

// ---- Nodes, properties and actions

RM_STATUS MAL_get_node_tag(int32_t parent, const char* name, int32_t* tag, int kind)
{
    Trace trace;
    trace.add("get_node_tag:     parent=%d, name=%s, type=%d: ", parent, name, kind);
    const uint32_t status = getMalService().findNodeTag(parent, name, tag, kind);
    if (status == MAL_SUCCESS) {
        secretTags.rememberTagIfSecret(*tag, name);
        trace.add("tag=%d\n", *tag);
    }
    trace.finish(status);
    return traceFailureAndConvertNodeSearchStatus(status);
}

// Lists the numbers of the child nodes that exist. For example, 0 and 4 are the valid instances of the type "LUN" if
// `parent` has the child nodes "LUN0" and "LUN4".
RM_STATUS MAL_get_valid_instances(int32_t parent, const char* type, uint32_t* instances, uint32_t* count)
{
    Trace trace;
    trace.add("get_valid_inst:   parent=%d, name=%s:  ", parent, type);
    const uint32_t status = getMalService().listInstances(parent, type, instances, count);
    if (status == MAL_SUCCESS)
        trace.add("count=%d\n", int(*count));
    trace.finish(status);
    return traceFailureAndConvertNodeSearchStatus(status);
}

RM_STATUS MAL_get_property_val(int32_t parent, int32_t property, char* value, uint32_t size)
{
    Trace trace;
    trace.add("get_property_val: parent=%d, tag=%d:  ", parent, property);
    const uint32_t status = getMalService().getProperty(parent, property, value, size);
    if (status == MAL_SUCCESS)
        trace.add("val=").addText(value, size, secretTags.getHiddenPartsMask(property)).add("\n");
    trace.finish(status);
    return traceFailureAndConvertToRmStatus(status);
}

RM_STATUS MAL_set_property_val(int32_t parent, int32_t property, const char* value, uint32_t length)
{
    Trace trace;
    trace.add("set_property_val: parent=%d, tag=%d, val=", parent, property)
        .addText(value, length, secretTags.getHiddenPartsMask(property))
        .add(", len=%d:  ", int(length));
    const uint32_t status = getMalService().setProperty(parent, property, value, length);
    trace.finish(status, "OK\n");
    return traceFailureAndConvertToRmStatus(status);
}

// Makes the service read the properties of a node from the adapter again. "Group" is another word for a node.
RM_STATUS MAL_refresh_group(int32_t node)
{
    Trace trace;
    trace.add("refresh_group:    group=%d: ", node);
    const uint32_t status = getMalService().refreshGroup(node);
    trace.finish(status, "OK\n");
    return traceFailureAndConvertToRmStatus(status);
}

RM_STATUS MAL_do_action(int32_t parent, int32_t action, const MAL_ActionParams* params, MAL_ActionResult* result,
                        int32_t keepServiceStatus)
{
    Trace trace;
    trace.add("do_action:        parent=%d, action=%d:  \n", parent, action).addParameters(action, *params);
    const uint32_t status = getMalService().doAction(parent, action, params, result);
    trace.finish(status, "OK\n");
    // This is the result for all failures except a busy adapter.
    const RM_STATUS otherFailure = keepServiceStatus ? status : RM_STATUS_ERROR_MAL;
    return traceFailureAndConvertToRmStatus(status, otherFailure);
}

// Returns only the status of the action, even if the code and the text cannot be read.
RM_STATUS MAL_do_action_with_status(int32_t parent, int32_t action, const MAL_ActionParams* params,
                                    MAL_ActionResult* result, int32_t* code, char text[MAL_STATUS_TEXT_SIZE])
{
    Trace trace;
    trace.add("do_action_with_status:        parent=%d, action=%d:  \n", parent, action).addParameters(action, *params);
    const uint32_t actionStatus = getMalService().doAction(parent, action, params, result);
    trace.add("  DIZA_do_action: ").finish(actionStatus, "OK\n");

    const uint32_t fetchStatus = getMalService().getLastStatus(code, text);
    if (fetchStatus != MAL_SUCCESS)
        *code = MAL_NO_CODE;
    Trace fetchTrace;
    if (fetchStatus == MAL_SUCCESS)
        fetchTrace.add("  DIZA_get_last_status: OK\n");
    else
        fetchTrace.add("  DIZA_get_last_status: ERROR: status=%d\n", int(fetchStatus));
    fetchTrace.add("  status_code = %d\n  status_string = ", *code);
    if (fetchStatus == MAL_SUCCESS)
        fetchTrace.addText(text, MAL_STATUS_TEXT_SIZE, /* isSecret */ false);
    fetchTrace.add("\n").write();
    return convertServiceStatusToRmStatus(actionStatus,
                                          /* otherFailure */ actionStatus);  // keeps the service's own failed status
}

// This function must not call MAL_ProcessDIZAStatus(), because MAL_ProcessDIZAStatus() calls MAL_get_last_status().
RM_STATUS MAL_get_last_status(int32_t* code, char text[MAL_STATUS_TEXT_SIZE])
{
    Trace trace;
    trace.add("get_last_status: ");
    const uint32_t status = getMalService().getLastStatus(code, text);
    if (status == MAL_SUCCESS)
        trace.add("string=").addText(text, MAL_STATUS_TEXT_SIZE, /* isSecret */ false).add("\n");
    trace.finish(status);
    return status;
}

// Reads the names of an action's parameters.
RM_STATUS malDescribeAction(int32_t parent, int32_t action, MalActionDescription& description)
{
    const uint32_t status = getMalService().describeAction(parent, action, &description);
    const bool hasNoService = status == MAL_VERSION_MISMATCH;  // the status of all calls if there is no service
    return traceFailureAndConvertToRmStatus(status, hasNoService ? RM_STATUS_ERROR_NOT_SUPPORTED : RM_STATUS_ERROR_MAL);
}

// ---- Start and stop the service; the mutex for callers outside the library

namespace {
struct Version {
    char text[256];
};
}  // namespace

static RM_STATUS readVersionProperty(const char* property, Version& version)
{
    int32_t tag = 0;
    if (const RM_STATUS failed = MAL_get_node_tag(MAL_ROOT, property, &tag, MAL_PROPERTY))
        return failed;
    return MAL_get_property_val(MAL_ROOT, tag, version.text, sizeof version.text);
}

RM_STATUS MAL_DIZA_Init(char serviceVersion[256], char hierarchyVersion[256])
{
    const uint32_t status = getMalService().init();
    Trace().add("MAL_DIZA_init:\n").addResult(status, "DIZA_init").write();
    if (status != MAL_SUCCESS)
        return convertServiceStatusToRmStatus(status);

    // Read both versions before one of them is written to the buffers of the caller.
    Version readServiceVersion{}, readHierarchyVersion{};
    if (const RM_STATUS failed = readVersionProperty("DIZAServiceVersion", readServiceVersion))
        return failed;
    if (const RM_STATUS failed = readVersionProperty("DIZAHierarchyVersion", readHierarchyVersion))
        return failed;
    memcpy(serviceVersion, readServiceVersion.text, sizeof readServiceVersion.text);
    memcpy(hierarchyVersion, readHierarchyVersion.text, sizeof readHierarchyVersion.text);
    return RM_STATUS_OK;
}

RM_STATUS MAL_DIZA_Exit()
{
    Trace().add("MAL_DIZA_exit:\n").write();
    const uint32_t status = getMalService().exit();
    Trace().addResult(status, "DIZA_exit").write();
    return status == MAL_SUCCESS ? RM_STATUS_OK : RM_STATUS_ERROR_MAL;
}

static pthread_mutex_t gDizaMutex = PTHREAD_MUTEX_INITIALIZER;

int MAL_EnterCriticalSection()
{
    return pthread_mutex_lock(&gDizaMutex);
}

int MAL_LeaveCriticalSection()
{
    return pthread_mutex_unlock(&gDizaMutex);
}
