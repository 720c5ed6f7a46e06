// Secure management: while it is on, a request that changes state on another host carries the credentials of a user
// of that host, enciphered, and a digest that is good once. This holds the mode, the login with its management
// groups, and both ends of a secured request.
#pragma once

#include <string>

#include "RmTypes.h"
#include "common/security/Cipher.h"

enum ManagementGroup : uint32_t {
    GROUP_LOCAL_USER = 1,
    GROUP_USER = 2,
    GROUP_LOCAL_ADMIN = 3,
    GROUP_ADMIN = 4,
};

RM_STATUS SM_Init();  // 0, or 200 with the mode off
RM_API int getSecureEnabled(void);
bool IsPrivilegedUser();  // the real user is root

// Logs in through PAM, finds the user's group (1 to 4) and keeps the credentials for later requests, also when the
// user is in no group (183). 165, 180, 181, 206, 1 or PAM's own code when the login fails.
RM_STATUS SM_AuthenticateUser(const char* user, const char* password, uint32_t* group);
RM_STATUS getUserGroup(const char* user, uint32_t* group);  // 0, or 183 and the group untouched

constexpr size_t GROUP_NAME_SIZE = 32;
int getNextGroupName(uint32_t group, char* name);  // 0, or 1 for anything but 1 to 4
std::string findGroupId(const char* name);           // empty when the system does not tell it

// What the last login left for secured requests; empty texts before any.
void getLoginCredentials(char user[USER_FIELD_SIZE], char password[PASSWORD_FIELD_SIZE]);

// True when the request changes state and has to be secured.
enum ActiveCommands {
    ACTIVE_IN_SECURED_FORM = 1,  // only those that the receiver runs in the secured form
    ACTIVE_ALL = 2,
};
bool isActiveGsCommand(uint16_t command, int mode);

// Sending side. The request is a header of host-order words (see CtHeader.h) with its payload, filled with the
// credentials of the last login. A plain one is replaced by a longer one on the heap (malloc), also when a later step
// fails; the caller frees it beside the old one. 0, 166, 1, 165 or 176.
RM_STATUS SM_FormatSecurityClient(uint8_t** request, uint32_t* size, const uint8_t requestKey[4]);

// Receiving side, called by the agent.
// Issues the key for one request, in place of any that is still unused; mode 1 shows the present one. 143 with the
// mode off.
RM_API RM_STATUS SM_GetSecureRequestKey(int mode, uint8_t key[4]);
// 0 means that the request may run; it is then in its plain form again, apart from the commands that keep the secured
// one. A refused request is left as it came.
RM_API RM_STATUS SM_EnforceSecurityServer(uint8_t* request, uint32_t* size);
