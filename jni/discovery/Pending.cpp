// What is declared and called but not built yet. A real definition replaces the weak one here; what has one goes from
// this list.
#include "hbalist.h"
#include "jni/discovery/JniDiscoveryQueues.h"

#define WEAK __attribute__((weak))

// JniDiscoveryQueues.h
WEAK void openDiscEventQueues() {}
WEAK void closeDiscEventQueues() {}

// hbalist.h, for as long as the build has no library for it
#ifndef HAS_ADAPTER_LIST
WEAK void HBAList_PauseDiscovery() {}
WEAK void HBAList_TerminateEnum() {}
WEAK void HBAList_ChangeDiscoveryInterval(uint32_t) {}
WEAK void HBAList_ChangeOOBDiscoveryInterval(uint32_t) {}
WEAK void HBAList_SetUndiscoveredHbaExpirationTime(int32_t) {}
WEAK uint32_t HBAList_GetDiscoveryInterval()
{
    return 0;
}
WEAK uint32_t HBAList_GetOOBDiscoveryInterval()
{
    return 0;
}
WEAK int32_t HBAList_GetUndiscoveredHbaExpirationTime()
{
    return 0;
}
#endif
