// The calls to the management service of converged adapters, called DIZA in names and logs. The service offers a tree
// of nodes with properties and actions. A tag is the service's number for a node, a property or an action.
//
// The service does not exist on Linux, so these calls fail, mostly with RM_STATUS_ERROR_MAL. Tests provide a simulated
// service with setMalService().
//
// In the traces of these calls, secrets are replaced by asterisks.
#pragma once

#include "RmTypes.h"

// Says what MAL_get_node_tag() searches for: a child node, a property, an action, or any of these three (MAL_PATH).
enum MalLookup { MAL_PATH = 0, MAL_CHILD = 1, MAL_PROPERTY = 2, MAL_ACTION = 3 };

constexpr int32_t MAL_ROOT = 0;          // the tag of the node at the top of the tree
constexpr uint32_t MAL_TEXT_SIZE = 256;  // size of the text of a property or a parameter, with its final zero
constexpr uint32_t MAL_MAX_PARAMETERS = 6;

struct MAL_ActionParams {
    char texts[MAL_MAX_PARAMETERS][MAL_TEXT_SIZE];  // the first byte is 0xFF if the caller omits the parameter
};
static_assert(sizeof(MAL_ActionParams) == 1536);

struct MAL_ActionResult {
    int32_t value;
    uint8_t data[16384];
};
static_assert(sizeof(MAL_ActionResult) == 16388);

// The names of the parameters of an action, in the order of MAL_ActionParams::texts.
struct MalActionDescription {
    uint32_t count;
    struct {
        char name[MAL_TEXT_SIZE];
        bool required;
    } parameters[MAL_MAX_PARAMETERS];
};

constexpr size_t MAL_STATUS_TEXT_SIZE = 604;
constexpr int32_t MAL_NO_CODE = -1;           // the service has recorded no code, or the code cannot be read
constexpr uint32_t MAL_MAX_INSTANCES = 1024;  // the largest number of child nodes of one type that can be listed

// The statuses of the service that the library interprets.
enum MalServiceStatus : uint32_t {
    MAL_SUCCESS = 0,
    MAL_VERSION_MISMATCH = 2,  // also the status of all calls if there is no service
    MAL_ADAPTER_BUSY = 14
};

// Finds a node, a property or an action below `parent`. `kind` is a MalLookup. Returns RM_STATUS_ERROR_MAL if the
// lookup fails, even if the reason is a busy adapter.
RM_API RM_STATUS MAL_get_node_tag(int32_t parent, const char* name, int32_t* tag, int kind);

// Lists the numbers of the child nodes of a type, for example 0 and 4 for "LUN0" and "LUN4". `count` is the capacity of
// `instances` before the call, and the number of child nodes afterwards. Returns RM_STATUS_ERROR_MAL on any failure.
RM_API RM_STATUS MAL_get_valid_instances(int32_t parent, const char* type, uint32_t* instances, uint32_t* count);

// The next three functions return RM_STATUS_ERROR_HBA_BUSY if the adapter is busy, and RM_STATUS_ERROR_MAL on other
// failures.
RM_API RM_STATUS MAL_get_property_val(int32_t parent, int32_t property, char* value, uint32_t size);
RM_API RM_STATUS MAL_set_property_val(int32_t parent, int32_t property, const char* value, uint32_t length);
RM_API RM_STATUS MAL_refresh_group(int32_t node);

// Runs an action. Returns RM_STATUS_ERROR_HBA_BUSY if the adapter is busy. On other failures, returns the service's own
// status if `keepServiceStatus` is not 0, and otherwise RM_STATUS_ERROR_MAL.
RM_API RM_STATUS MAL_do_action(int32_t parent, int32_t action, const MAL_ActionParams* params, MAL_ActionResult* result,
                               int32_t keepServiceStatus);

// Runs an action, and then reads the code and the text that the service has recorded for it. `code` is MAL_NO_CODE if
// they cannot be read. Returns RM_STATUS_ERROR_HBA_BUSY if the adapter is busy, and otherwise the service's own status.
RM_API RM_STATUS MAL_do_action_with_status(int32_t parent, int32_t action, const MAL_ActionParams* params,
                                           MAL_ActionResult* result, int32_t* code, char text[MAL_STATUS_TEXT_SIZE]);

// Reads the code and the text that the service has recorded for the last call of this thread. Returns a
// MalServiceStatus.
RM_API RM_STATUS MAL_get_last_status(int32_t* code, char text[MAL_STATUS_TEXT_SIZE]);

// Reads the names of an action's parameters. Returns RM_STATUS_ERROR_NOT_SUPPORTED if there is no service,
// RM_STATUS_ERROR_HBA_BUSY if the adapter is busy, and RM_STATUS_ERROR_MAL on other failures.
RM_STATUS malDescribeAction(int32_t parent, int32_t action, MalActionDescription& description);

// Returns `status` unchanged. If `status` is a failure, also writes the service's last code and text to the trace.
RM_API RM_STATUS MAL_ProcessDIZAStatus(RM_STATUS status);

// Starts the service and reads its two versions. If one version cannot be read, both parameters keep their values.
RM_API RM_STATUS MAL_DIZA_Init(char serviceVersion[256], char hierarchyVersion[256]);
// Stops the service. Returns RM_STATUS_ERROR_MAL if this fails.
RM_API RM_STATUS MAL_DIZA_Exit();

// Programs outside this library can lock this mutex during several calls to the service. The library itself never locks
// it. The functions return 0, or an error number such as EINVAL.
RM_API int MAL_EnterCriticalSection();
RM_API int MAL_LeaveCriticalSection();

// The functions of the service. Each returns a status of the service. MalServiceStatus contains only the statuses that
// the library interprets.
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

// Replaces the service for all later calls. With null, no service exists, which is the normal state on Linux.
void setMalService(const MalService* service);
