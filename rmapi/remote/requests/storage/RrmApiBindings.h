// Requests for the persistent bindings of remote ports. RmBindings.h describes the arguments and status codes.
#pragma once

#include "RmBindings.h"

RM_API RM_STATUS RRM_GetBindingCapability(HBA_NAME host, HBA_NAME port, uint32_t* capability);
RM_API RM_STATUS RRM_GetBindingSupport(HBA_NAME host, HBA_NAME port, int source, int32_t* support);
RM_API RM_STATUS RRM_SetBindingSupport(HBA_NAME host, HBA_NAME port, uint32_t support);
RM_API RM_STATUS RRM_GetPersistentBinding(HBA_NAME host, HBA_NAME port, int source, RM_BindingList* list);
RM_API RM_STATUS RRM_SetPersistentBinding(HBA_NAME host, HBA_NAME port, uint32_t mode, RM_BindingList* list);
RM_API RM_STATUS RRM_RemovePersistentBinding(HBA_NAME host, HBA_NAME port, RM_BindingList* list);
RM_API RM_STATUS RRM_RemoveAllPersistentBindings(HBA_NAME host, HBA_NAME port);
RM_API RM_STATUS RRM_GetRangeValue(HBA_NAME host, HBA_NAME port, RM_BindingRange* range);
RM_API RM_STATUS RRM_AutoPBState(HBA_NAME host, HBA_NAME port, int32_t* state);
RM_API RM_STATUS RRM_AutoPBConfigure(HBA_NAME host, HBA_NAME port, uint32_t value);
