// The public functions for the encryption of LUNs. They always run on this host, and ignore the arguments `host` and
// `port`.
#include "RmEncryption.h"
#include "common/Log.h"

#define DEFINE_LOCAL_CALL(name, arguments, ...)                        \
    RM_STATUS RM_##name(HBA_NAME, HBA_NAME __VA_OPT__(, ) __VA_ARGS__) \
    {                                                                  \
        trace(TRACE_ENTRY, "%s:", __func__);                           \
        return LRM_##name arguments;                                   \
    }

// Define a public function for each local function in the list RM_ENCRYPTION_CALLS (RmEncryption.h).
RM_ENCRYPTION_CALLS(DEFINE_LOCAL_CALL)
DEFINE_LOCAL_CALL(InitializeKeyManagerClient, ())  // RM_ENCRYPTION_CALLS lists only functions with arguments

// Returns the text for the result of the last call to the encryption library.
const char* RM_GetRizSecErrorString(HBA_NAME, HBA_NAME)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return LRM_GetRizSecErrorString();
}
