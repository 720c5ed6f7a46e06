// The readers of the host files, until they are built. The real definitions replace the weak ones here.
#include "hbadisc.h"

#define WEAK __attribute__((weak))

constexpr int FAILED = 1;

WEAK int HBADisc_GetOOBHostList(hbadiscovery_oob_host_list* list)
{
    list->count = 0;
    return FAILED;
}
WEAK int HBADisc_GetCimCount(uint32_t*)
{
    return FAILED;
}
WEAK int HBADisc_GetCimEntries(uint32_t, CIMCredentials**)
{
    return FAILED;
}
WEAK int HBADisc_UpdateCimEntries()
{
    return FAILED;
}
