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

template <typename... Arguments>
static uint32_t noAnswer(Arguments...)
{
    return MAL_VERSION_MISMATCH;
}

static constexpr MalService ABSENT = {noAnswer, noAnswer, noAnswer, noAnswer, noAnswer,
                                      noAnswer, noAnswer, noAnswer, noAnswer, noAnswer};
static std::atomic<const MalService*> currentService = &ABSENT;

void setMalService(const MalService* service)
{
    currentService = service ? service : &ABSENT;
}

static const MalService& service()
{
    return *currentService;
}

// ---- Secrets

namespace {

constexpr int PARAMETERS_SHOWN = 5;
constexpr uint32_t VALUE = 1u << PARAMETERS_SHOWN;  // of a property

// What a name hides from traces: VALUE, or a bit for each parameter of an action.
constexpr struct {
    std::string_view name;
    uint32_t hidden;
} SECRETS[] = {{"InitiatorSecret", VALUE}, {"TargetSecret", VALUE}, {"ConfigureCHAP", 1u << 2 | 1u << 4}};

// By tag, since the calls that carry a secret know no names.
class SecretTags {
public:
    void remember(int32_t tag, std::string_view name)
    {
        std::lock_guard lock(m_mutex);
        m_hidden.erase(tag);  // a service that started anew numbers its tree anew
        for (const auto& secret : SECRETS)
            if (secret.name == name)
                m_hidden[tag] = secret.hidden;
    }

    uint32_t hiddenBy(int32_t tag)
    {
        std::lock_guard lock(m_mutex);
        const auto found = m_hidden.find(tag);
        return found == m_hidden.end() ? 0 : found->second;
    }

private:
    std::mutex m_mutex;
    std::map<int32_t, uint32_t> m_hidden;
};
SecretTags secretTags;

// ---- Traces

// The trace of one call, written as a whole. What does not fit is cut.
class Trace {
public:
    Trace& add(const char* format, ...) __attribute__((format(printf, 2, 3)))
    {
        if (!tracing(TRACE_MAL))
            return *this;
        va_list arguments;
        va_start(arguments, format);
        const int length = vsnprintf(m_text + m_length, sizeof m_text - m_length, format, arguments);
        va_end(arguments);
        m_length = std::min(m_length + size_t(std::max(length, 0)), sizeof m_text - 1);
        return *this;
    }

    // A text of at most so many characters; of a secret one only how many there are.
    Trace& addText(const char* text, size_t room, bool secret)
    {
        if (!tracing(TRACE_MAL))
            return *this;
        const size_t length = strnlen(text, room);
        return add("%s", secret ? std::string(length, '*').c_str() : std::string(text, length).c_str());
    }

    Trace& addParameters(int32_t action, const MAL_ActionParams& params)
    {
        const uint32_t hidden = secretTags.hiddenBy(action);
        for (int i = 0; i < PARAMETERS_SHOWN; ++i)
            if (params.texts[i][0])
                add("  params[%d]: ", i).addText(params.texts[i], sizeof params.texts[i], hidden & 1u << i).add("\n");
        return *this;
    }

    Trace& addResult(uint32_t status, const char* call)
    {
        return status == MAL_SUCCESS ? add("OK\n") : add("ERROR: %s: status=%d\n", call, int(status));
    }

    void end(uint32_t status, const char* success = "")
    {
        if (status == MAL_SUCCESS)
            add("%s", success);
        else
            add("ERROR: status=%d\n", int(status));
        write();
    }

    void write()
    {
        if (tracing(TRACE_MAL))
            LogMessage(LogFp, m_text);
    }

private:
    char m_text[512] = "";
    size_t m_length = 0;
};

}  // namespace

// ---- From the service's status to ours

RM_STATUS MAL_ProcessDIZAStatus(RM_STATUS status)
{
    if (status != MAL_SUCCESS) {
        int32_t code = 0;
        char text[MAL_STATUS_TEXT_SIZE] = "";
        MAL_get_last_status(&code, text);  // for its trace
    }
    return status;
}

static RM_STATUS resultOfLookup(uint32_t status)
{
    return MAL_ProcessDIZAStatus(status) == MAL_SUCCESS ? RM_STATUS_OK : RM_STATUS_ERROR_MAL;
}

// For the calls that tell a busy adapter from other failures.
static RM_STATUS resultOf(uint32_t status, RM_STATUS failure = RM_STATUS_ERROR_MAL)
{
    if (status == MAL_ADAPTER_BUSY)
        return RM_STATUS_ERROR_HBA_BUSY;
    return status == MAL_SUCCESS ? RM_STATUS_OK : failure;
}

// ---- Primitives

RM_STATUS MAL_get_node_tag(int32_t parent, const char* name, int32_t* tag, int kind)
{
    Trace line;
    line.add("get_node_tag:     parent=%d, name=%s, type=%d: ", parent, name, kind);
    const uint32_t status = service().findNodeTag(parent, name, tag, kind);
    if (status == MAL_SUCCESS) {
        secretTags.remember(*tag, name);
        line.add("tag=%d\n", *tag);
    }
    line.end(status);
    return resultOfLookup(status);
}

RM_STATUS MAL_get_valid_instances(int32_t parent, const char* type, uint32_t* instances, uint32_t* count)
{
    Trace line;
    line.add("get_valid_inst:   parent=%d, name=%s:  ", parent, type);
    const uint32_t status = service().listInstances(parent, type, instances, count);
    if (status == MAL_SUCCESS)
        line.add("count=%d\n", int(*count));
    line.end(status);
    return resultOfLookup(status);
}

RM_STATUS MAL_get_property_val(int32_t parent, int32_t property, char* value, uint32_t size)
{
    Trace line;
    line.add("get_property_val: parent=%d, tag=%d:  ", parent, property);
    const uint32_t status = service().getProperty(parent, property, value, size);
    if (status == MAL_SUCCESS)
        line.add("val=").addText(value, size, secretTags.hiddenBy(property)).add("\n");
    line.end(status);
    return resultOf(MAL_ProcessDIZAStatus(status));
}

RM_STATUS MAL_set_property_val(int32_t parent, int32_t property, const char* value, uint32_t length)
{
    Trace line;
    line.add("set_property_val: parent=%d, tag=%d, val=", parent, property)
        .addText(value, length, secretTags.hiddenBy(property))
        .add(", len=%d:  ", int(length));
    const uint32_t status = service().setProperty(parent, property, value, length);
    line.end(status, "OK\n");
    return resultOf(MAL_ProcessDIZAStatus(status));
}

RM_STATUS MAL_refresh_group(int32_t node)
{
    Trace line;
    line.add("refresh_group:    group=%d: ", node);
    const uint32_t status = service().refreshGroup(node);
    line.end(status, "OK\n");
    return resultOf(MAL_ProcessDIZAStatus(status));
}

RM_STATUS MAL_do_action(int32_t parent, int32_t action, const MAL_ActionParams* params, MAL_ActionResult* result,
                        int32_t rawStatus)
{
    Trace line;
    line.add("do_action:        parent=%d, action=%d:  \n", parent, action).addParameters(action, *params);
    const uint32_t status = service().doAction(parent, action, params, result);
    line.end(status, "OK\n");
    return resultOf(MAL_ProcessDIZAStatus(status), rawStatus ? status : RM_STATUS_ERROR_MAL);
}

RM_STATUS MAL_do_action_with_status(int32_t parent, int32_t action, const MAL_ActionParams* params,
                                    MAL_ActionResult* result, int32_t* code, char text[MAL_STATUS_TEXT_SIZE])
{
    Trace line;
    line.add("do_action_with_status:        parent=%d, action=%d:  \n", parent, action).addParameters(action, *params);
    const uint32_t status = service().doAction(parent, action, params, result);
    line.add("  DIZA_do_action: ").end(status, "OK\n");

    const uint32_t fetched = service().getLastStatus(code, text);
    if (fetched != MAL_SUCCESS)
        *code = -1;
    Trace outcome;
    if (fetched == MAL_SUCCESS)
        outcome.add("  DIZA_get_last_status: OK\n");
    else
        outcome.add("  DIZA_get_last_status: ERROR: status=%d\n", int(fetched));
    outcome.add("  status_code = %d\n  status_string = ", *code);
    if (fetched == MAL_SUCCESS)
        outcome.addText(text, MAL_STATUS_TEXT_SIZE, false);
    outcome.add("\n").write();
    return resultOf(status, status);
}

// Its own status is not processed: that would ask for the last status again.
RM_STATUS MAL_get_last_status(int32_t* code, char text[MAL_STATUS_TEXT_SIZE])
{
    Trace line;
    line.add("get_last_status: ");
    const uint32_t status = service().getLastStatus(code, text);
    if (status == MAL_SUCCESS)
        line.add("string=").addText(text, MAL_STATUS_TEXT_SIZE, false).add("\n");
    line.end(status);
    return status;
}

RM_STATUS malDescribeAction(int32_t parent, int32_t action, MalActionDescription& description)
{
    const uint32_t status = MAL_ProcessDIZAStatus(service().describeAction(parent, action, &description));
    return resultOf(status, status == MAL_VERSION_MISMATCH ? RM_STATUS_ERROR_NOT_SUPPORTED : RM_STATUS_ERROR_MAL);
}

// ---- Start, end and the common mutex

namespace {
struct Version {
    char text[256];
};
}  // namespace

static RM_STATUS readVersion(const char* property, Version& version)
{
    int32_t tag = 0;
    if (const RM_STATUS failed = MAL_get_node_tag(MAL_ROOT, property, &tag, MAL_PROPERTY))
        return failed;
    return MAL_get_property_val(MAL_ROOT, tag, version.text, sizeof version.text);
}

RM_STATUS MAL_DIZA_Init(char serviceVersion[256], char hierarchyVersion[256])
{
    const uint32_t status = service().init();
    Trace().add("MAL_DIZA_init:\n").addResult(status, "DIZA_init").write();
    if (status != MAL_SUCCESS)
        return resultOf(status);

    Version ofService{}, ofHierarchy{};
    if (const RM_STATUS failed = readVersion("DIZAServiceVersion", ofService))
        return failed;
    if (const RM_STATUS failed = readVersion("DIZAHierarchyVersion", ofHierarchy))
        return failed;
    memcpy(serviceVersion, ofService.text, sizeof ofService.text);
    memcpy(hierarchyVersion, ofHierarchy.text, sizeof ofHierarchy.text);
    return RM_STATUS_OK;
}

RM_STATUS MAL_DIZA_Exit()
{
    Trace().add("MAL_DIZA_exit:\n").write();
    const uint32_t status = service().exit();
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
