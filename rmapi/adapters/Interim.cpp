// What callers need of functions that are not built yet. Weak, and linked before the lists of what is missing: the real
// functions replace them. A function that has one goes from here.
#include "common/AttributeList.h"
#include "rmapi/adapters/AttributeBlocks.h"
#include "rmapi/adapters/BoardMap.h"

#define INTERIM __attribute__((weak))

// Only the driver's version.
INTERIM RM_STATUS buildHbaAttributes(const HBA_NAME* port, void* entries, uint32_t* count, uint16_t* used,
                                     uint16_t size)
{
    const LocalAdapter adapter(*port);
    if (!adapter)
        return RM_STATUS_ERROR_NOT_FOUND;
    HBA_ADAPTERATTRIBUTES attributes{};
    if (const HBA_STATUS failed = HBA_GetAdapterAttributes(adapter.handle(), &attributes))
        return failed;
    *count = 0;
    *used = sizeof *count;
    const char* end =
        appendStringAttribute(count, static_cast<char*>(entries), DriverVersion, attributes.DriverVersion, used, size);
    return end ? RM_STATUS_OK : RM_STATUS_ERROR_BUFFER_TOO_SMALL;
}
