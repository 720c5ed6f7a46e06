// Secure management. If it is enabled, most requests that change something on a remote host need a login: the encrypted
// name and password of a user of that host. A digest, which is valid only once, prevents others from recording the
// request and sending it again.
#pragma once

#include <sys/types.h>

#include <string>

#include "RmTypes.h"
#include "common/security/Cipher.h"

// The groups of users who may use the libraries without being root. Only members of GROUP_LOCAL_ADMIN and GROUP_ADMIN
// may send requests that need a login.
enum ManagementGroup : uint32_t {
    GROUP_LOCAL_USER = 1,
    GROUP_USER = 2,
    GROUP_LOCAL_ADMIN = 3,
    GROUP_ADMIN = 4,
};

// Reads whether secure management is enabled. If the setting cannot be read, the function returns
// RM_STATUS_ERROR_OPENING_RESOURCE, and this process keeps the value that it has last read. Without such a value, it
// treats secure management as disabled.
RM_STATUS SM_Init();
RM_API int getSecureEnabled(void);  // returns whether secure management is enabled, as SM_Init() has last read it
bool IsPrivilegedUser();            // whether root has started this process

// Checks the password of a user with PAM, and finds his management group. The user and the password are stored for
// later requests. Returns
//   RM_STATUS_OK,
//   RM_STATUS_ERROR_NOT_IN_GROUP if the user is in no management group; the login is stored nevertheless,
//   RM_STATUS_ERROR_CREDENTIALS if the name or the password is empty or too long,
//   RM_STATUS_ERROR_AUTHENTICATION if the password is wrong or the account cannot be used,
//   RM_STATUS_ERROR_UNKNOWN_USER,
//   RM_STATUS_ERROR_INSUFFICIENT_CREDENTIALS if this program may not check passwords,
//   RM_STATUS_ERROR if there is not enough memory,
//   or an error code of PAM.
RM_STATUS SM_AuthenticateUser(const char* user, const char* password, uint32_t* group);
// Finds the management group of a user. Returns RM_STATUS_OK or RM_STATUS_ERROR_NOT_IN_GROUP.
RM_STATUS getUserGroup(const char* user, uint32_t* group);
// Returns the name of a user whose management group may not send requests that need a login. Returns an empty text for
// administrators, for users in no management group, and for unknown users.
std::string findReaderName(uid_t user);

constexpr size_t GROUP_NAME_SIZE = 32;
// Copies the name of the ManagementGroup `group` to `name`. Returns 0, or 1 if there is no such group. A loop can list
// all names if it increments `group` until the result is 1.
int getNextGroupName(uint32_t group, char* name);
std::string findGroupId(const char* name);  // as decimal text; empty if the group is not found

// Copies the user and the password that SM_AuthenticateUser() stored last. The texts are empty if there was no login.
void copyStoredLoginCredentials(char user[USER_FIELD_SIZE], char password[PASSWORD_FIELD_SIZE]);

// An active command changes something, and so needs a login. It is sent with a GS4 header, which contains the login
// (see CtHeader.h). The agent replaces this header by a GS3 header without a login, except for a few commands that need
// the GS4 header. These values select commands for isActiveGsCommand().
enum ActiveCommands {
    ACTIVE_WITH_GS4_HEADER = 1,  // only the active commands that need the GS4 header
    ACTIVE_ALL = 2,              // all active commands
};
// Returns whether a request with this number is one of the active commands that `mode` selects.
bool isActiveGsCommand(uint16_t command, int mode);

// Adds the login that SM_AuthenticateUser() has stored last to a request. requestKey is the key that the agent has
// created for this request.
//
// A GS4 header is filled in place. For a GS3 header, *request receives a longer request from malloc(), even if a later
// step fails. The caller must free both requests. Returns
//   RM_STATUS_OK,
//   RM_STATUS_ERROR_CT_CONVERSION if the header is invalid,
//   RM_STATUS_ERROR if there is not enough memory,
//   RM_STATUS_ERROR_CREDENTIALS or RM_STATUS_ERROR_ENCRYPTION if the login cannot be encrypted.
RM_STATUS SM_FormatSecurityClient(uint8_t** request, uint32_t* size, const uint8_t requestKey[4]);

// The agent calls the next two functions when it receives requests.

// Creates the key for the next request, or returns the current key if mode is 1. Returns
// RM_STATUS_ERROR_SECURE_MODE_OFF if secure management is disabled, or RM_STATUS_ERROR if the kernel provides no random
// bytes.
RM_API RM_STATUS SM_GetSecureRequestKey(int mode, uint8_t key[4]);
// Returns RM_STATUS_OK if a request may be processed. For a request that needs a login, checks the digest, the password
// and the management group. The header of an allowed request is converted to the GS3 form, unless the request needs the
// GS4 header.
RM_API RM_STATUS SM_EnforceSecurityServer(uint8_t* request, uint32_t* size);
