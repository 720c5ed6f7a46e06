#include "rmapi/remote/requests/RrmApiNames.h"

#include <algorithm>

#include "RmAttributes.h"
#include "rmapi/fabric/Fabric.h"
#include "rmapi/remote/ct/Request.h"

constexpr RequestStyle CAPABILITIES = {.rule = rule::getReplyExplanationOrNotSupported};

// Each format lists the first members of RequestFormat: style, opcode, size of the request, size of the reply buffer.
// Missing members have their default values.
constexpr RequestFormat CAPABILITY = {CAPABILITIES, 0x200, CT_REQUEST_SIZE, 112};
constexpr RequestFormat CAPABILITY_LIST = {CAPABILITIES, 0x201, CT_REQUEST_SIZE, CT_GS3_REPLY_DATA + FEATURE_COUNT};

// Reads one feature of a port. `tag` says which one, and is a value of RM_Capability.
RM_STATUS RRM_GetHBAFeature(HBA_NAME host, HBA_NAME port, uint32_t tag, uint32_t* value)
{
    return Request(CAPABILITY, host, port)
        .markFailedIfNull(value, RM_STATUS_ERROR_NULL_BUFFER)
        .writeWord(FIRST_FIELD, tag)
        .readWord(FIRST_FIELD, value);
}

RM_STATUS RRM_GetHBAFeatureList(HBA_NAME host, HBA_NAME port, uint32_t count, uint8_t* values)
{
    return Request(CAPABILITY_LIST, host, port)
        .markFailedIfNull(values, RM_STATUS_ERROR_NULL_BUFFER)
        .writeWord(FIRST_FIELD, count)
        .readBytes(FIRST_FIELD, values, std::min<uint32_t>(count, FEATURE_COUNT));
}

RM_STATUS RRM_GetSymbolicNodeName(HBA_NAME host, HBA_NAME node, char name[256])
{
    return RM_STATUS(GetSymbolicNodeName(host, node, name));
}
