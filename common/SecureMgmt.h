// Secure management: while it is on, a request that changes state on another host carries the credentials of a user
// of that host, enciphered, and a digest that is good once. This holds the mode, the login with its management
// groups, and both ends of a secured request.
#pragma once

#include "RmTypes.h"

enum ManagementGroup : uint32_t {
    GROUP_LOCAL_USER = 1,
    GROUP_USER = 2,
    GROUP_LOCAL_ADMIN = 3,
    GROUP_ADMIN = 4,
};

RM_STATUS SM_Init();  // 0, or 200 with the mode off
RM_API int getSecureEnabled(void);

// Logs in through PAM, finds the user's group (1 to 4) and keeps the credentials for later requests.
RM_STATUS SM_AuthenticateUser(const char* user, const char* password, uint32_t* group);
RM_STATUS getUserGroup(const char* user, uint32_t* group);  // 0, 1 or 183
int getNextGroupName(uint32_t group, char* name);           // 1 for anything but 1 to 4

// True when the request changes state and has to be secured; mode 1 asks for the requests that stay in the secured
// form at the receiver, 2 for all.
bool isActiveGsCommand(uint16_t command, int mode);

// Sending side. The request is a header of host-order words with its payload, on the heap (malloc); it is replaced by
// a longer one, which the caller frees beside the old one. 0, 166, 1, 165 or 176.
RM_STATUS SM_FormatSecurityClient(uint8_t** request, uint32_t* size, const uint8_t requestKey[4]);
RM_STATUS convertGs3ToGs4(uint8_t** request, uint32_t* size);
RM_STATUS convertGs4ToGs3(uint8_t* request, uint32_t* size);

// Receiving side, called by the agent. 0 means that the request may run.
RM_API RM_STATUS SM_GetSecureRequestKey(int mode, uint8_t key[4]);
RM_API RM_STATUS SM_EnforceSecurityServer(uint8_t* request, uint32_t* size);
