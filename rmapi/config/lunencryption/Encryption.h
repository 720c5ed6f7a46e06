// The bridge to the encryption-management library. Arguments and statuses are those of RmEncryption.h.
#pragma once

#include "RmEncryption.h"

#define DECLARE_BRIDGE_CALL(name, arguments, ...) RM_API RM_STATUS CRM_##name(__VA_ARGS__);
RM_ENCRYPTION_CALLS(DECLARE_BRIDGE_CALL)
#undef DECLARE_BRIDGE_CALL

RM_API RM_STATUS CRM_InitializeKeyManagerClient();
RM_API const char* CRM_GetRizSecErrorString();
