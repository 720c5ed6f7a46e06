// Calls to the management service that do not belong to a certain function of a converged adapter.
#pragma once

#include "RmCna.h"

RM_API RM_STATUS CRM_ListDeadNicPorts(RM_DEAD_NIC_PORT* ports, uint32_t* count);
RM_API int CRM_RunningInVM();

// The next three functions read a property of the management service, write a property, or run an action. RmServices.h
// describes them.
RM_API RM_STATUS CRM_GetDizaPropValFromPath(const char* path, char* value, uint32_t* size, int32_t* lastStatus);
RM_API RM_STATUS CRM_SetDizaPropValFromPath(const char* path, const char* value, int32_t length, int32_t* lastStatus);
RM_API RM_STATUS CRM_DoDizaActionFromPath(const char* path, int32_t count, const char* const* parameters,
                                          int32_t* lastStatus);
