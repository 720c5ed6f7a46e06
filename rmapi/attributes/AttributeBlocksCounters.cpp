// Finds attributes in a block, and resets the counters of a port's PHY.
#include "RmAttributes.h"
#include "common/AttributeList.h"
#include "common/Bytes.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/attributes/AttributeBlocks.h"
#include "rmapi/cna/mal/MalPhy.h"

void* CRM_GetAttributeValue(const void* block, uint32_t tag, uint16_t* length, uint32_t* status)
{
    uint32_t unused;
    uint32_t& result = status ? *status : unused;
    result = RM_STATUS_ERROR_INVALID_ARG;
    if (!block || !length)
        return nullptr;
    char* entry = static_cast<char*>(const_cast<void*>(block)) + sizeof(RM_AttributeBlock);
    for (uint32_t entriesLeft = loadLe<uint32_t>(block); entriesLeft > 0; --entriesLeft) {
        uint16_t entryTag, entryLength;
        char* value;
        entry = getNextAttr(entry, &entryTag, &value, &entryLength);
        if (entryTag != uint16_t(tag))
            continue;
        *length = entryLength;
        result = RM_STATUS_OK;
        return value;
    }
    return nullptr;
}

void* GetAttributeValue(const void* block, uint16_t tag, uint16_t* length, uint32_t* status)
{
    return CRM_GetAttributeValue(block, tag, length, status);
}

void* RM_GetAttributeValue(const void* block, uint32_t tag, uint16_t* length, uint32_t* status)
{
    return CRM_GetAttributeValue(block, tag, length, status);
}

RM_STATUS CRM_Clear10GBaseTCounters(HBA_NAME port)
{
    uint32_t adapterTag, portTag;
    if (const RM_STATUS failed = RizGetCNAPortDiscoConfigTags(port, &adapterTag, &portTag))
        return failed;
    return MAL_10GBaseT_ClearCounters(int32_t(portTag));
}
