// Any property or action of the service's tree, by its path from the root: names behind "/" or "\".
//
// 4 for a malformed path or argument, 27 for a path that leads nowhere. serviceStatus is 0 unless the service refused
// the access itself.
#pragma once

#include "RmTypes.h"

// room: with 7 the size that is needed, the text's end included.
RM_API RM_STATUS MAL_GetPropValFromPath(const char* path, char* value, uint32_t* valueSize, int32_t* serviceStatus);
RM_API RM_STATUS MAL_SetPropValFromPath(const char* path, const char* value, uint32_t length, int32_t* serviceStatus);
// Parameters are "name=value", in any order; names that the action does not know are passed over.
RM_API RM_STATUS MAL_DoActionFromPath(const char* path, uint32_t count, const char* const* parameters,
                                      int32_t* serviceStatus);

RM_STATUS _GetDizaTagFromPath(const char* path, int32_t* tag, int32_t* parent);
