// run: simhost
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

TEST(SecureMgmt, TakesItsModeFromTheSettings)
{
    const struct {
        std::string before;
        int enabled;
        std::string after;
    } cases[] = {
        {"SecureManagement:enabled\n", 1, "SecureManagement:enabled\n"},
        {"SecureManagement:Enabled\n", 0, "SecureManagement:Enabled\n"},
        {"SecureManagement:yes\n", 0, "SecureManagement:yes\n"},
        {"A:1\n", 0, "A:1\nSecureManagement:disabled\n"},
        {"SecureManagement:\nA:1\n", 0, "SecureManagement:disabled\nA:1\n"},
    };
    const std::string original = contentOf(MAIN_SETTINGS_FILE);
    for (const auto& row : cases) {
        SCOPED_TRACE(row.before);
        ASSERT_TRUE(replaceFile(MAIN_SETTINGS_FILE, row.before));
        EXPECT_EQ(SM_Init(), 0u);
        EXPECT_EQ(getSecureEnabled(), row.enabled);
        EXPECT_EQ(contentOf(MAIN_SETTINGS_FILE), row.after);
    }

    unlink(MAIN_SETTINGS_FILE);
    EXPECT_EQ(SM_Init(), 0u);
    EXPECT_EQ(contentOf(MAIN_SETTINGS_FILE), "SecureManagement:disabled\n");

    ASSERT_TRUE(replaceFile(MAIN_SETTINGS_FILE, "SecureManagement:enabled\n"));
    EXPECT_EQ(SM_Init(), 0u);
    ASSERT_EQ(rename(SETTINGS_DIR, "/etc/dovove/away"), 0);
    EXPECT_EQ(SM_Init(), 200u);
    EXPECT_EQ(getSecureEnabled(), 0);
    ASSERT_EQ(rename("/etc/dovove/away", SETTINGS_DIR), 0);
    ASSERT_TRUE(replaceFile(MAIN_SETTINGS_FILE, original));
}

TEST(SecureMgmt, LogsInMembersOfTheManagementGroups)
{
    const std::string longestName(31, 'n'), longestPassword(63, 'p');
    addAccount("visitor", "-G vtmlocaluser", "secret");
    addAccount("reader", "-G vtmuser", "secret");
    addAccount("keeper", "-G vtmlocaladmin", "secret");
    addAccount("master", "-G vtmadmin", "secret");
    addAccount("stranger", "-G users", "secret");
    addAccount("former", "-G vtmadmin -e 2001-01-01", "secret");
    addAccount(longestName, "-G vtmadmin", longestPassword);
    runShell("useradd -M -G vtmadmin open && passwd -d open && sed -i 's/nodelay/& nullok/' /etc/pam.d/passwd");

    const struct {
        std::string user, password;
        RM_STATUS status;
        uint32_t group;
        std::string keptUser;
    } cases[] = {
        {"visitor", "secret", 0, GROUP_LOCAL_USER, "visitor"},
        {"reader", "secret", 0, GROUP_USER, "reader"},
        {"keeper", "secret", 0, GROUP_LOCAL_ADMIN, "keeper"},
        {"master", "secret", 0, GROUP_ADMIN, "master"},
        {"reader", "Secret", 206, 0, "master"},
        {"former", "secret", 206, 0, "master"},
        {"open", "secret", 206, 0, "master"},
        {"nobodyknows", "secret", 180, 0, "master"},
        {"", "secret", 165, 0, "master"},
        {"reader", "", 165, 0, "master"},
        {longestName, longestPassword, 0, GROUP_ADMIN, longestName},
        {longestName + "n", longestPassword, 165, 0, longestName},
        {longestName, longestPassword + "p", 165, 0, longestName},
        {"stranger", "secret", 183, 0, "stranger"},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.user + ", " + row.password);
        uint32_t group = 0;
        EXPECT_EQ(SM_AuthenticateUser(row.user.c_str(), row.password.c_str(), &group), row.status);
        EXPECT_EQ(group, row.group);
        char user[USER_FIELD_SIZE], password[PASSWORD_FIELD_SIZE];
        getLoginCredentials(user, password);
        EXPECT_EQ(user, row.keptUser);
        EXPECT_EQ(password, row.keptUser == longestName ? longestPassword : "secret");
    }
}

TEST(SecureMgmt, FindsTheGroupOfAUser)
{
    auto groupOf = [](const char* user) {
        uint32_t group = 0;
        const RM_STATUS status = getUserGroup(user, &group);
        EXPECT_EQ(status, group ? 0u : 183u);
        return group;
    };
    runShell("useradd -M -g vtmadmin -G vtmuser double");
    EXPECT_EQ(groupOf("double"), GROUP_ADMIN);  // the first in the user's own list
    runShell("useradd -M -g vtmadmin unnamed");
    runShell("for i in $(seq 7001 7070); do echo group$i:x:$i:double,unnamed >>/etc/group; done");
    EXPECT_EQ(groupOf("double"), GROUP_USER);  // too many to list: the lowest that names the user
    EXPECT_EQ(groupOf("unnamed"), GROUP_ADMIN);

    runShell("useradd -M -G vtmadmin robin && useradd -M --badname Robin");
    EXPECT_EQ(groupOf("robin"), GROUP_ADMIN);
    EXPECT_EQ(groupOf("Robin"), 0u);
}

TEST(SecureMgmt, GivesAForkedChildTheKeptCredentials)
{
    const auto askForThem = [] {
        char user[USER_FIELD_SIZE], password[PASSWORD_FIELD_SIZE];
        getLoginCredentials(user, password);
        return true;
    };
    std::atomic<bool> ends = false;
    std::jthread other([&] {
        while (!ends)
            askForThem();
    });
    for (int i = 0; i < 100 && !HasFailure(); ++i)
        EXPECT_TRUE(runInOtherProcess([&] {
            alarm(60);
            return askForThem();
        }));
    ends = true;
}
