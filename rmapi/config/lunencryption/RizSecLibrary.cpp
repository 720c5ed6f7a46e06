#include "rmapi/config/lunencryption/RizSecLibrary.h"

#include <dlfcn.h>

#include "rmapi/config/lunencryption/Encryption.h"

constexpr char LIBRARY[] = "/usr/local/lib/libsealClient.so";

std::atomic<int32_t> gLastRizSecStatus;

template <typename Function>
static void findFunction(void* library, RizSecEntry<Function>& entry)
{
    entry.function = reinterpret_cast<Function*>(dlsym(library, entry.name));
}

// Loads and initializes the encryption library. If an older library does not have a function, only calls of this
// function fail later.
//
// RIZSEC_FUNCTIONS applies the macro RIZSEC_FIND to each function.
RM_STATUS RM_LoadRizSecLibrary()
{
    void* library = dlopen(LIBRARY, RTLD_LAZY);
    if (!library)
        return RM_STATUS_ERROR;
#define RIZSEC_FIND(prefix, name, type) findFunction(library, pRizSec_##name);
    RIZSEC_FUNCTIONS(RIZSEC_FIND)
#undef RIZSEC_FIND
    if (pRizSec_LibraryInitialize.function)
        gLastRizSecStatus = pRizSec_LibraryInitialize.function();
    return RM_STATUS_OK;
}

// Always returns RM_STATUS_OK, as RmEncryption.h promises. If the library fails, only CRM_GetRizSecErrorString()
// reports this.
RM_STATUS RM_CloseRizSecLibrary()
{
    if (pRizSec_LibraryClose.function)
        gLastRizSecStatus = pRizSec_LibraryClose.function();
    return RM_STATUS_OK;
}

const char* CRM_GetRizSecErrorString()
{
    if (!pRizSec_GetErrorString.function)
        return "RizSec library load failed";
    const int32_t status = gLastRizSecStatus;
    if (status == RIZSEC_START_FAILED)
        return "RizSec library initialization failed.";
    const char* text = pRizSec_GetErrorString.function(status);
    return text ? text : "";
}
