// The mode of secure management, the login, and the management groups. SecureRequest.cpp contains the functions for
// requests.
#include "common/security/SecureMgmt.h"

#include <grp.h>
#include <pthread.h>
#include <pwd.h>
#include <security/pam_appl.h>
#include <strings.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <type_traits>
#include <vector>

#include "common/Bytes.h"
#include "common/Log.h"
#include "common/Settings.h"
#include "common/security/Cipher.h"

static std::atomic<int> gSecureEnabled;

static std::mutex credentialsLock;
static char g_userName[USER_FIELD_SIZE];
static char g_passWord[PASSWORD_FIELD_SIZE];

// Called after each fork, in the parent and in the child
static void unlockCredentialsMutex()
{
    credentialsLock.unlock();
}

// fork() waits until no other thread has locked the credentials, so that the child can use them.
static const int gForkGuard =
    pthread_atfork([] { credentialsLock.lock(); }, unlockCredentialsMutex, unlockCredentialsMutex);

RM_STATUS SM_Init()
{
    uint32_t enabled;
    const RM_STATUS status = getSecurityMode_Lin(&enabled);
    if (status == RM_STATUS_OK)
        gSecureEnabled = int(enabled);
    return status;
}

// Returns whether secure management is enabled, as SM_Init() has last read it.
int getSecureEnabled(void)
{
    return gSecureEnabled;
}

// The data that pamConversation() needs and returns.
struct Login {
    const char* password;
    bool outOfMemory;
};

// PAM calls this function to ask the user for his password. The function replies to each question with a copy of the
// password. PAM releases these copies.
static int pamConversation(int count, const pam_message** messages, pam_response** responses, void* data)
{
    Login& login = *static_cast<Login*>(data);
    if (count <= 0 || count > PAM_MAX_NUM_MSG)
        return PAM_CONV_ERR;

    pam_response* answers = static_cast<pam_response*>(calloc(size_t(count), sizeof(pam_response)));
    login.outOfMemory = !answers;
    for (int i = 0; i < count && !login.outOfMemory; ++i) {
        const int style = messages[i]->msg_style;
        if (style != PAM_PROMPT_ECHO_OFF && style != PAM_PROMPT_ECHO_ON)
            continue;
        answers[i].resp = strdup(login.password);
        login.outOfMemory = !answers[i].resp;
    }
    if (!login.outOfMemory) {
        *responses = answers;
        return PAM_SUCCESS;
    }
    for (int i = 0; answers && i < count; ++i)
        free(answers[i].resp);
    free(answers);
    return PAM_BUF_ERR;
}

static RM_STATUS traceAndConvertPamError(int pamStatus)
{
    switch (pamStatus) {
        case PAM_AUTH_ERR:
            trace(TRACE_SECURITY, "\nauthenticateUser_Unix: User failed PAM authentication.\nstatus = %x", pamStatus);
            return RM_STATUS_ERROR_AUTHENTICATION;
        case PAM_USER_UNKNOWN:
            trace(TRACE_SECURITY, "\nauthenticateUser_Unix: User Unknown to PAM authentication.\nstatus = %x",
                  pamStatus);
            return RM_STATUS_ERROR_UNKNOWN_USER;
        case PAM_CRED_INSUFFICIENT:
            trace(TRACE_SECURITY,
                  "\nauthenticateUser_Unix: application has insufficient privilege to make PAM authentication call.\n"
                  "status = %x",
                  pamStatus);
            return RM_STATUS_ERROR_INSUFFICIENT_CREDENTIALS;
        default:
            trace(TRACE_SECURITY, "\nauthenticateUser_Unix: pam authenticate error.\nstatus = %x", pamStatus);
            return RM_STATUS_ERROR_AUTHENTICATION;
    }
}

static RM_STATUS checkPassword(pam_handle_t* pam, const Login& login)
{
    // Without this flag, any password would be accepted for an account that has none.
    const int error = pam_authenticate(pam, PAM_DISALLOW_NULL_AUTHTOK);
    if (login.outOfMemory) {
        LogMessage2(LogFp, "\nauthenticateUser_Unix: allocation failed.\n");
        return RM_STATUS_ERROR;
    }
    if (error)
        return traceAndConvertPamError(error);
    // The password is right, but the account can have expired or be locked.
    if (int accountError = pam_acct_mgmt(pam, 0)) {
        trace(TRACE_SECURITY, "\nauthenticateUser_Unix: account not usable.\nstatus = %x", accountError);
        return RM_STATUS_ERROR_AUTHENTICATION;
    }
    trace(TRACE_SECURITY, "\nauthenticateUser_Unix: Authentication success.\n");
    return RM_STATUS_OK;
}

static RM_STATUS authenticateUser(const char* user, const char* password)
{
    Login login{.password = password, .outOfMemory = false};
    const pam_conv conversation{pamConversation, &login};
    pam_handle_t* pam = nullptr;
    if (int error = pam_start("passwd", user, &conversation, &pam)) {
        trace(TRACE_SECURITY, "\nauthenticateUser_Unix: error on pam_start.\nstatus = %x", error);
        return RM_STATUS(error);  // the caller receives the number of the PAM error, as SecureMgmt.h says
    }
    const RM_STATUS status = checkPassword(pam, login);
    if (int error = pam_end(pam, PAM_SUCCESS))
        trace(TRACE_SECURITY, "\nauthenticateUser_Unix:pam_end failure.\nstatus = %x", error);
    return status;
}

// Despite its name, this function copies the name of the management group `group` itself, and not of the next one. A
// loop calls it for one group after another, until it returns 1.
int getNextGroupName(uint32_t group, char* name)
{
    static constexpr const char* names[] = {"vtmlocaluser", "vtmuser", "vtmlocaladmin", "vtmadmin"};
    if (group < GROUP_LOCAL_USER || group > GROUP_ADMIN)
        return 1;
    strcpy(name, names[group - GROUP_LOCAL_USER]);
    return 0;
}

// An entry of the user database (passwd) or of the group database (group).
template <typename Record>
class SystemEntry {
public:
    template <typename Key>
    SystemEntry(int (*lookUpEntry)(Key, Record*, char*, size_t, Record**), std::type_identity_t<Key> key)
    {
        while (lookUpEntry(key, &m_record, m_texts.data(), m_texts.size(), &m_found) == ERANGE)
            m_texts.resize(2 * m_texts.size());
    }
    explicit operator bool() const { return m_found; }
    const Record* operator->() const { return m_found; }

private:
    Record m_record;
    std::vector<char> m_texts = std::vector<char>(1024);
    Record* m_found = nullptr;
};

std::string findGroupId(const char* name)
{
    const SystemEntry<group> entry(getgrnam_r, name);
    return entry ? std::to_string(entry->gr_gid) : "";
}

// Finds a management group by its name. Returns a value of ManagementGroup, or 0 if no management group has this name.
static uint32_t findManagementGroup(const char* groupName)
{
    char name[GROUP_NAME_SIZE];
    // Despite its name, getNextGroupName() copies the name of the group `level` itself. It returns 0 if this succeeds.
    for (uint32_t level = GROUP_LOCAL_USER; getNextGroupName(level, name) == 0; ++level) {
        trace(TRACE_SECURITY, "group name = (%s)\n", groupName);
        trace(TRACE_SECURITY, "VTM group name = (%s)\n", name);
        if (strcasecmp(groupName, name) == 0)
            return level;
    }
    return 0;
}

// Returns the first management group in the list of the user's groups, or 0 if there is none. If the list has more than
// `count` entries, the function returns 0 and sets `count` to the necessary number.
static uint32_t getUsersGroups(const char* user, int& count)
{
    const SystemEntry<passwd> account(getpwnam_r, user);
    if (!account) {
        trace(TRACE_SECURITY, "\ngetUserGroup: ERROR: getting the uid for this user.\n");
        return 0;
    }
    std::vector<gid_t> ids(count);
    if (getgrouplist(account->pw_name, account->pw_gid, ids.data(), &count) == -1) {
        trace(TRACE_SECURITY, "\ngetgrouplist() returned -1; ngroups = %d\n", count);
        return 0;
    }
    for (int i = 0; i < count; ++i) {
        const SystemEntry<group> entry(getgrgid_r, ids[i]);
        if (uint32_t found = entry ? findManagementGroup(entry->gr_name) : 0)
            return found;
    }
    return 0;
}

static bool hasMember(const SystemEntry<group>& entry, const char* user)
{
    for (char** member = entry->gr_mem; *member; ++member)
        if (strcmp(*member, user) == 0)
            return true;
    return false;
}

// Despite its name, this function returns the management group of the user, or 0. It searches the member lists of the
// groups. The log messages are part of the product's output, so do not correct them.
static uint32_t getGroupsUsers(const char* user)
{
    constexpr gid_t FIRST_DOMAIN_GROUP = 500;  // groups with smaller ids are local groups of this host

    const SystemEntry<passwd> account(getpwnam_r, user);
    char name[GROUP_NAME_SIZE];
    for (uint32_t level = GROUP_LOCAL_USER; getNextGroupName(level, name) == 0; ++level) {
        const SystemEntry<group> entry(getgrnam_r, name);
        if (!entry) {
            trace(TRACE_SECURITY,
                  "\ngetUserGroup: ERROR: VTM group not configured/found in the domain; group name is:size=%s", name);
            continue;
        }
        // Some directory services also accept a name in other capital letters. The account then contains the real name.
        if (!hasMember(entry, account ? account->pw_name : user))
            continue;
        // A local group of this host is only logged. Its members get the rights of the group nevertheless.
        const bool isLocalGroup = entry->gr_gid < FIRST_DOMAIN_GROUP;
        const bool isAdministratorGroup = level > GROUP_USER;
        if (isLocalGroup && !isAdministratorGroup)
            trace(TRACE_SECURITY,
                  "\ngetUserGroup: ERROR: local machine group used for domain group privileges.\nsize=%s", name);
        return level;
    }
    trace(TRACE_SECURITY, "\ngetUserGroup: ERROR: user not a member of any VTM group; user = user=%s", user);
    return 0;
}

RM_STATUS getUserGroup(const char* user, uint32_t* group)
{
    constexpr int SHORT_LIST = 64;

    // First search the list of the user's groups for a management group.
    int count = SHORT_LIST;  // getUsersGroups() changes it to the number of groups if the user has more
    uint32_t found = getUsersGroups(user, count);
    // Then search the member list of each management group for the user.
    if (!found)
        found = getGroupsUsers(user);
    // If the user has more groups than fit into the short list, read them again. Many directory services do not list
    // the members of a group.
    if (!found && count > SHORT_LIST)
        found = getUsersGroups(user, count);
    trace(TRACE_SECURITY, " getUserGroup: value of group type = %d.\n", int(found));
    if (!found)
        return RM_STATUS_ERROR_NOT_IN_GROUP;
    *group = found;
    return RM_STATUS_OK;
}

std::string findReaderName(uid_t user)
{
    const SystemEntry<passwd> account(getpwuid_r, user);
    uint32_t group = 0;
    const bool isMember = account && getUserGroup(account->pw_name, &group) == RM_STATUS_OK;
    return isMember && (group == GROUP_LOCAL_USER || group == GROUP_USER) ? account->pw_name : "";
}

// Returns whether the text is not empty, and fits into a field of this size with its NUL.
static bool hasValidLength(const char* text, size_t fieldSize)
{
    return text && *text && strnlen(text, fieldSize) < fieldSize;
}

RM_STATUS SM_AuthenticateUser(const char* user, const char* password, uint32_t* group)
{
    if (!hasValidLength(user, USER_FIELD_SIZE) || !hasValidLength(password, PASSWORD_FIELD_SIZE))
        return RM_STATUS_ERROR_CREDENTIALS;
    if (RM_STATUS status = authenticateUser(user, password))
        return status;
    {
        // Later requests to remote hosts contain this login (see copyStoredLoginCredentials()).
        std::lock_guard guard(credentialsLock);
        copyText(g_userName, user);
        copyText(g_passWord, password);
    }
    return getUserGroup(user, group);
}

void copyStoredLoginCredentials(char user[USER_FIELD_SIZE], char password[PASSWORD_FIELD_SIZE])
{
    std::lock_guard guard(credentialsLock);
    memcpy(user, g_userName, sizeof g_userName);
    memcpy(password, g_passWord, sizeof g_passWord);
}

bool IsPrivilegedUser()
{
    return getuid() == 0;
}
