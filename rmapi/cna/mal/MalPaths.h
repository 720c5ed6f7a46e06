// Accesses any property or action of the management service by its path, for example "/Bandcore1/SerialNumber". A
// backslash also separates names.
//
// The functions return RM_STATUS_ERROR_INVALID_ARG for a malformed parameter, and RM_STATUS_ERROR_TARGET_NOT_FOUND if
// the path does not exist. If the service refuses the request, `serviceStatus` receives the service's own code, and
// otherwise 0. It can be null.
#pragma once

#include "RmTypes.h"

// Reads a property. `valueSize` is the buffer size. Returns RM_STATUS_ERROR_MORE_DATA if the buffer is too small;
// `valueSize` is then the required size, with the final zero.
RM_API RM_STATUS MAL_GetPropValFromPath(const char* path, char* value, uint32_t* valueSize, int32_t* serviceStatus);
RM_API RM_STATUS MAL_SetPropValFromPath(const char* path, const char* value, uint32_t length, int32_t* serviceStatus);
// Runs an action. Each parameter is a text "name=value", in any order. Parameters that the action does not have are
// ignored.
RM_API RM_STATUS MAL_DoActionFromPath(const char* path, uint32_t count, const char* const* parameters,
                                      int32_t* serviceStatus);

// Finds the tag of the node, property or action at the end of a path, and the tag of its parent.
RM_STATUS _GetDizaTagFromPath(const char* path, int32_t* tag, int32_t* parent);
