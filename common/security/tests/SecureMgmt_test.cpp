// CTest runs this file on a simulated host.
#include "common/security/SecureMgmt.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <thread>

#include "common/Files.h"
#include "common/Settings.h"
#include "simulation/testing/Processes.h"
#include "simulation/testing/TestAccounts.h"
#include "simulation/testing/TestFolder.h"

TEST(SecureMgmt, ReadsItsModeFromTheSettings)
{
    // The mode is enabled only if the value is "enabled". A missing or empty value is replaced by "disabled".
    const struct {
        std::string before;
        bool isEnabled;
        std::string after;
    } rows[] = {
        {"SecureManagement:enabled\n", true, "SecureManagement:enabled\n"},
        {"SecureManagement:Enabled\n", false, "SecureManagement:Enabled\n"},
        {"SecureManagement:yes\n", false, "SecureManagement:yes\n"},
        {"A:1\n", false, "A:1\nSecureManagement:disabled\n"},
        {"SecureManagement:\nA:1\n", false, "SecureManagement:disabled\nA:1\n"},
    };
    const std::string original = readFileContent(MAIN_SETTINGS_FILE);
    for (const auto& row : rows) {
        SCOPED_TRACE(row.before);
        ASSERT_TRUE(replaceFile(MAIN_SETTINGS_FILE, row.before));
        EXPECT_EQ(SM_Init(), RM_STATUS_OK);
        EXPECT_EQ(getSecureEnabled(), row.isEnabled);
        EXPECT_EQ(readFileContent(MAIN_SETTINGS_FILE), row.after);
    }

    // If the settings file is missing, SM_Init() creates it.
    unlink(MAIN_SETTINGS_FILE);
    EXPECT_EQ(SM_Init(), RM_STATUS_OK);
    EXPECT_EQ(readFileContent(MAIN_SETTINGS_FILE), "SecureManagement:disabled\n");

    // If the settings cannot be read, secure management keeps its mode.
    ASSERT_TRUE(replaceFile(MAIN_SETTINGS_FILE, "SecureManagement:enabled\n"));
    EXPECT_EQ(SM_Init(), RM_STATUS_OK);
    ASSERT_EQ(rename(SETTINGS_DIR, "/etc/dovove/away"), 0);
    EXPECT_EQ(SM_Init(), RM_STATUS_ERROR_OPENING_RESOURCE);
    EXPECT_EQ(getSecureEnabled(), 1);
    ASSERT_EQ(rename("/etc/dovove/away", SETTINGS_DIR), 0);
    ASSERT_TRUE(replaceFile(MAIN_SETTINGS_FILE, original));
    SM_Init();
}

static constexpr uint32_t NO_GROUP = 0;

TEST(SecureMgmt, ChecksLoginsAndStoresThem)
{
    const std::string longestName(USER_FIELD_SIZE - 1, 'n'), longestPassword(PASSWORD_FIELD_SIZE - 1, 'p');
    addAccount("visitor", "-G vtmlocaluser", "secret");
    addAccount("reader", "-G vtmuser", "secret");
    addAccount("keeper", "-G vtmlocaladmin", "secret");
    addAccount("master", "-G vtmadmin", "secret");
    addAccount("stranger", "-G users", "secret");
    addAccount("former", "-G vtmadmin -e 2001-01-01", "secret");
    addAccount(longestName, "-G vtmadmin", longestPassword);
    // The account "open" has no password. With this setting of PAM ("nullok"), any password would be accepted for it.
    runShell("useradd -M -G vtmadmin open && passwd -d open && sed -i 's/nodelay/& nullok/' /etc/pam.d/passwd");

    const struct {
        std::string user, password;
        RM_STATUS status;
        uint32_t group;
        std::string storedUser;  // the last user whose password was right
    } rows[] = {
        {"visitor", "secret", RM_STATUS_OK, GROUP_LOCAL_USER, "visitor"},
        {"reader", "secret", RM_STATUS_OK, GROUP_USER, "reader"},
        {"keeper", "secret", RM_STATUS_OK, GROUP_LOCAL_ADMIN, "keeper"},
        {"master", "secret", RM_STATUS_OK, GROUP_ADMIN, "master"},

        // wrong password, expired account, account without a password, unknown user
        {"reader", "Secret", RM_STATUS_ERROR_AUTHENTICATION, NO_GROUP, "master"},
        {"former", "secret", RM_STATUS_ERROR_AUTHENTICATION, NO_GROUP, "master"},
        {"open", "secret", RM_STATUS_ERROR_AUTHENTICATION, NO_GROUP, "master"},
        {"nobodyknows", "secret", RM_STATUS_ERROR_UNKNOWN_USER, NO_GROUP, "master"},

        // texts that are empty or too long, and the longest valid texts
        {"", "secret", RM_STATUS_ERROR_CREDENTIALS, NO_GROUP, "master"},
        {"reader", "", RM_STATUS_ERROR_CREDENTIALS, NO_GROUP, "master"},
        {longestName, longestPassword, RM_STATUS_OK, GROUP_ADMIN, longestName},
        {longestName + "n", longestPassword, RM_STATUS_ERROR_CREDENTIALS, NO_GROUP, longestName},
        {longestName, longestPassword + "p", RM_STATUS_ERROR_CREDENTIALS, NO_GROUP, longestName},

        // The password is right, but the user is in no management group.
        {"stranger", "secret", RM_STATUS_ERROR_NOT_IN_GROUP, NO_GROUP, "stranger"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.user + ", " + row.password);
        uint32_t group = NO_GROUP;
        EXPECT_EQ(SM_AuthenticateUser(row.user.c_str(), row.password.c_str(), &group), row.status);
        EXPECT_EQ(group, row.group);
        char user[USER_FIELD_SIZE], password[PASSWORD_FIELD_SIZE];
        copyStoredLoginCredentials(user, password);
        EXPECT_EQ(user, row.storedUser);
        // All users have the password "secret", except for longestName.
        EXPECT_EQ(password, row.storedUser == longestName ? longestPassword : "secret");
    }
}

// Returns the management group of a user, or NO_GROUP.
static uint32_t findGroup(const char* user)
{
    uint32_t group = NO_GROUP;
    const RM_STATUS status = getUserGroup(user, &group);
    EXPECT_EQ(status, group == NO_GROUP ? RM_STATUS_ERROR_NOT_IN_GROUP : RM_STATUS_OK);
    return group;
}

TEST(SecureMgmt, FindsTheGroupOfAUser)
{
    // The user "double" is in two management groups. The first one in his list of groups is used.
    runShell("useradd -M -g vtmadmin -G vtmuser double");
    EXPECT_EQ(findGroup("double"), GROUP_ADMIN);

    // For users in more than 64 groups, the first management group that lists them as members is used. No group lists
    // "unnamed", because vtmadmin is his primary group. So his own list of groups is used again.
    runShell("useradd -M -g vtmadmin unnamed");
    runShell("for i in $(seq 7001 7070); do echo group$i:x:$i:double,unnamed >>/etc/group; done");
    EXPECT_EQ(findGroup("double"), GROUP_USER);
    EXPECT_EQ(findGroup("unnamed"), GROUP_ADMIN);

    // The names of two users differ only in upper and lower case.
    runShell("useradd -M -G vtmadmin robin && useradd -M --badname Robin");
    EXPECT_EQ(findGroup("robin"), GROUP_ADMIN);
    EXPECT_EQ(findGroup("Robin"), NO_GROUP);
}

TEST(SecureMgmt, ForkedChildCanReadTheStoredLogin)
{
    // Another thread reads the login all the time, so the lock of the login can be held during a fork.
    const auto readLogin = [] {
        char user[USER_FIELD_SIZE], password[PASSWORD_FIELD_SIZE];
        copyStoredLoginCredentials(user, password);
    };
    std::atomic<bool> hasFinished = false;
    std::jthread other([&] {
        while (!hasFinished)
            readLogin();
    });

    // If a child waited for the lock of the login, it would wait endlessly. So it is killed after 60 seconds, which is
    // a failure.
    for (int child = 0; child < 100 && !HasFailure(); ++child)
        EXPECT_TRUE(runInOtherProcess([&] {
            alarm(60);
            readLogin();
            return true;
        }));
    hasFinished = true;
}
