// Passes calls to the external library that manages the encryption of LUNs. Each function CRM_X() does the work of
// RM_X(). RmEncryption.h describes the parameters and the status codes.
#pragma once

#include "RmEncryption.h"

// This macro declares all functions CRM_X(), for example CRM_ProvisionELun() for RM_ProvisionELun().
#define DECLARE_LIBRARY_CALL(name, arguments, ...) RM_API RM_STATUS CRM_##name(__VA_ARGS__);
RM_ENCRYPTION_CALLS(DECLARE_LIBRARY_CALL)
#undef DECLARE_LIBRARY_CALL

RM_API RM_STATUS CRM_InitializeKeyManagerClient();
RM_API const char* CRM_GetRizSecErrorString();
