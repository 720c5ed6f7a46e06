// Primitives over the converged-adapter management service: a tree of nodes, properties and actions addressed by tags.
//
// The service is absent on this platform, so each primitive answers 114. What stands behind them is one table of
// functions; tests put a tree in memory there. Secrets never reach a trace: which tags name one is remembered from
// their lookup.
#pragma once

#include "RmTypes.h"

enum MalLookup { MAL_PATH = 0, MAL_CHILD = 1, MAL_PROPERTY = 2, MAL_ACTION = 3 };

constexpr int32_t MAL_ROOT = 0;
constexpr uint32_t MAL_TEXT_SIZE = 256;  // of a value or a parameter, with its end
constexpr uint32_t MAL_MAX_PARAMETERS = 6;

struct MAL_ActionParams {
    char texts[MAL_MAX_PARAMETERS][MAL_TEXT_SIZE];  // first byte 0xFF: not given
};
static_assert(sizeof(MAL_ActionParams) == 1536);

struct MAL_ActionResult {
    int32_t value;
    uint8_t data[16384];
};
static_assert(sizeof(MAL_ActionResult) == 16388);

// What an action takes, in the order of its slots.
struct MalActionDescription {
    uint32_t count;
    struct {
        char name[MAL_TEXT_SIZE];
        bool required;
    } parameters[MAL_MAX_PARAMETERS];
};

constexpr size_t MAL_STATUS_TEXT_SIZE = 604;
constexpr uint32_t MAL_MAX_INSTANCES = 1024;

enum MalServiceStatus : uint32_t { MAL_SUCCESS = 0, MAL_VERSION_MISMATCH = 2, MAL_ADAPTER_BUSY = 14 };

// 0, 64 (the service is busy) or 114, except where a call passes the service's own status on.
RM_API RM_STATUS MAL_get_node_tag(int32_t parent, const char* name, int32_t* tag, int kind);
RM_API RM_STATUS MAL_get_valid_instances(int32_t parent, const char* type, uint32_t* instances, uint32_t* count);
RM_API RM_STATUS MAL_get_property_val(int32_t parent, int32_t property, char* value, uint32_t size);
RM_API RM_STATUS MAL_set_property_val(int32_t parent, int32_t property, const char* value, uint32_t length);
RM_API RM_STATUS MAL_refresh_group(int32_t node);
RM_API RM_STATUS MAL_do_action(int32_t parent, int32_t action, const MAL_ActionParams* params, MAL_ActionResult* result,
                               int32_t rawStatus);
RM_API RM_STATUS MAL_do_action_with_status(int32_t parent, int32_t action, const MAL_ActionParams* params,
                                           MAL_ActionResult* result, int32_t* code, char text[MAL_STATUS_TEXT_SIZE]);
RM_API RM_STATUS MAL_get_last_status(int32_t* code, char text[MAL_STATUS_TEXT_SIZE]);
RM_STATUS malDescribeAction(int32_t parent, int32_t action, MalActionDescription& description);  // 2: no service
RM_API RM_STATUS MAL_ProcessDIZAStatus(RM_STATUS status);
RM_API RM_STATUS MAL_DIZA_Init(char serviceVersion[256], char hierarchyVersion[256]);
RM_API RM_STATUS MAL_DIZA_Exit();
RM_API int MAL_EnterCriticalSection();
RM_API int MAL_LeaveCriticalSection();

// The service's side. Each function returns a MalServiceStatus.
struct MalService {
    uint32_t (*findNodeTag)(int32_t parent, const char* name, int32_t* tag, int kind);
    uint32_t (*listInstances)(int32_t parent, const char* type, uint32_t* instances, uint32_t* count);
    uint32_t (*getProperty)(int32_t parent, int32_t property, char* value, uint32_t size);
    uint32_t (*setProperty)(int32_t parent, int32_t property, const char* value, uint32_t length);
    uint32_t (*refreshGroup)(int32_t node);
    uint32_t (*doAction)(int32_t parent, int32_t action, const MAL_ActionParams* params, MAL_ActionResult* result);
    uint32_t (*getLastStatus)(int32_t* code, char* text);
    uint32_t (*init)();
    uint32_t (*exit)();
    uint32_t (*describeAction)(int32_t parent, int32_t action, MalActionDescription* description);
};
void setMalService(const MalService* service);  // null: the service is absent, as on this platform
