// CTest runs this file on a simulated host: --scenario none
// ./test.sh tsan also runs this file, to find data races.
// docs/testing.md explains the lines above.
#include "discovery/HostFiles.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <filesystem>
#include <thread>

#include "RmCim.h"
#include "RmHost.h"
#include "RmLibrary.h"
#include "common/Files.h"
#include "common/Settings.h"
#include "common/security/PasswordMask.h"
#include "discovery/tests/OobTest.h"
#include "rmapi/api/local/HostList.h"
#include "simulation/testing/Processes.h"

// In these tables, an address of nullptr means that the line names no host.

TEST(HostLines, ProvideAddressAndTcpPortForDiscovery)
{
    // Each row contains a line of hbahosts.lst, and the address and the TCP port that discovery must read from it.
    constexpr uint16_t DEFAULT_PORT = 23333;
    const struct {
        const char *line, *address;
        uint16_t port = DEFAULT_PORT;
    } rows[] = {
        {"   10.1.2.3:23334    # hostA\n", "10.1.2.3", 23334},
        {"10.1.2.3 # hostA, since 12:30:00\n", "10.1.2.3"},  // the colons in a comment do not separate a TCP port
        {"1.2.3.4", "1.2.3.4"},
        {"10.1.2.3#hostA", "10.1.2.3"},
        {"10.1.2.3 : 0x5B26\n", "10.1.2.3", 0x5B26},
        {"10.1.2.3:1024", "10.1.2.3", 1024},
        {"10.1.2.3:65535", "10.1.2.3", 65535},
        // No agent can have these TCP ports, so the default is used.
        {"10.1.2.3:1023", "10.1.2.3", DEFAULT_PORT},
        {"10.1.2.3:65536", "10.1.2.3", DEFAULT_PORT},
        // A host name is accepted if it begins with a digit, or if it stands in brackets.
        {"10.example.com:5000", "10.example.com", 5000},
        {"[storage.example.com]", "storage.example.com"},
        {"[fe80::2]:23334 # hostB\n", "fe80::2", 23334},
        {"[fe80::2]  :23334", "fe80::2", 23334},
        {"[fe80::2]\n", "fe80::2"},
        {"\tfe80::2 # hostB\n", "fe80::2"},
        {"::1 # x\n", "::1"},
        // Lines without a host
        {"myhost:23334", nullptr},
        {"1.2.\n", nullptr},
        {"  # 10.1.2.3\n", nullptr},
        {"[fe80::2 # hostB", nullptr},
        {"[]:23334", nullptr},
        {"          \n", nullptr},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.line);
        const auto entry = ParseHostEntry(row.line, DEFAULT_PORT);
        ASSERT_EQ(entry.has_value(), row.address != nullptr) << "whether the line contains a host";
        if (!entry)
            continue;
        EXPECT_EQ(entry->address, row.address);
        EXPECT_EQ(entry->port, row.port);
    }
}

TEST(HostLines, ProvideAddressAndNameForUsers)
{
    // Each row contains a line of hbahosts.lst, and the address and the host name that users must see.
    const struct {
        const char *line, *address, *name = "*UNKNOWN HOST NAME*";
    } rows[] = {
        {"   10.1.2.3:23334    # hostA\n", "10.1.2.3:23334", "hostA"},
        {"[fe80::2]:23334 # hostB and more\n", "[fe80::2]:23334", "hostB"},
        {"fe80::2\t#\thostC", "fe80::2", "hostC"},
        {"1.2.3.4\n", "1.2.3.4"},
        {"10.1.2.3 hostD", "10.1.2.3"},  // without "#", this is no host name
        {"10.1.2.3 # \n", "10.1.2.3"},
        // Lines without an address
        {"1.2.3.\n", nullptr},
        {"myhost:23334", nullptr},
        {"# 10.1.2.3 # a comment\n", nullptr},
        {"            \n", nullptr},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.line);
        const auto entry = ParseListedHost(row.line);
        ASSERT_EQ(entry.has_value(), row.address != nullptr) << "whether the line contains a host";
        if (!entry)
            continue;
        EXPECT_EQ(entry->address, row.address);
        EXPECT_EQ(entry->hostName, row.name);
    }
}

TEST(HostLines, OfCimHostsContainCredentials)
{
    // Each row contains a line of the file of CIM hosts, and the fields that must be read from it.
    constexpr size_t PASSWORD_FIELD = 5;
    const std::string longestName(63, 'u');
    const struct {
        std::string line;
        // Address, port, user, name space, host name, password; empty if the line is invalid.
        std::vector<std::string> fields;
    } rows[] = {
        // Blanks are ignored, and the password can contain a comma.
        {" 10.1.2.5 , 5989, user,root/cim, hostA , se,cr et # note\n",
         {"10.1.2.5", "5989", "user", "root/cim", "hostA", "se,cret"}},
        {"10.1.2.5,0x1765,user,,hostA,secret", {"10.1.2.5", "5989", "user", "", "hostA", "secret"}},
        {"10.1.2.5\n", {"10.1.2.5", "5988", "", "", "", ""}},
        {"10.1.2.5,5989," + longestName + "uu", {"10.1.2.5", "5989", longestName, "", "", ""}},
        // Invalid lines
        {"10.1.2.5,,user", {}},                         // no TCP port, although another field follows
        {"10.1.2.5,5989,user,ns,,secret", {}},          // no host name, although another field follows
        {"10.1.2.5,5989,user,,,secret", {}},            // the same without a name space, which may be missing
        {"10.1.2.5,5989,user,ns,hostA,se,cret,,", {}},  // the password contains two commas in succession
        {",5989,user,ns,hostA,secret", {}},             // no address
        {"1.2.3\n", {}},                                // too short for an address
        {"# 10.1.2.5\n", {}},
        {"          \n", {}},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.line);
        const auto host = ParseCimHostEntry(row.line);
        ASSERT_EQ(host.has_value(), !row.fields.empty()) << "whether the line is valid";
        if (!host)
            continue;
        char password[64] = {};
        EncryptPwd(host->password, password);  // the result is plain text, because host->password is already masked
        EXPECT_EQ((std::vector<std::string>{host->address, std::to_string(host->port), host->userName, host->nameSpace,
                                            host->hostName, password}),
                  row.fields);
        EXPECT_TRUE(row.fields[PASSWORD_FIELD].empty() || host->password != row.fields[PASSWORD_FIELD])
            << "the password must not be plain text";
    }
}

namespace {

class HostFiles : public testing::Test {
protected:
    HostFiles() { EXPECT_EQ(RM_InitLib(), RM_STATUS_OK); }
    ~HostFiles() override { EXPECT_EQ(RM_ExitLib(), RM_STATUS_OK); }

    static std::string path(const HostListFileKind& kind) { return std::string(gInstallDir) + kind.name; }
    static void writeFile(const HostListFileKind& kind, const std::string& content)
    {
        ASSERT_TRUE(replaceFile(path(kind).c_str(), content));
    }
    static std::string readFile(const HostListFileKind& kind)
    {
        std::string content;
        return readWholeFile(path(kind).c_str(), content) ? content : "no file";
    }
    static void setPermissions(const HostListFileKind& kind, mode_t mode) { chmod(path(kind).c_str(), mode); }
    static mode_t readPermissions(const HostListFileKind& kind)
    {
        struct stat status {};
        EXPECT_EQ(stat(path(kind).c_str(), &status), 0);
        return status.st_mode & 0777;
    }

    TestOwner owner;
    COOBHbaDiscover discoverer{&owner};  // not started, so its thread is not running
};

}  // namespace

TEST_F(HostFiles, KeepOtherHostsAndPermissionsWhenAHostIsRemoved)
{
    constexpr int REMOVED = 1, NOT_LISTED = 0;
    constexpr mode_t HOST_LIST_PERMISSIONS = 0604, CIM_LIST_PERMISSIONS = 0600;

    // The host list contains the host 10.1.2.3 twice, with different TCP ports. Both lines must be removed. The TCP
    // port that the caller passes does not matter.
    const std::string otherLines = "# 10.1.2.3\nmyhost\n10.1.2.30 # hostB\n", lastLine = "10.1.2.4";
    writeFile(OOB_HOSTS_FILE,
              "10.1.2.3 # hostA\n[fe80::2]:5000 # hostC\n" + otherLines + "  10.1.2.3:24000\n" + lastLine);
    setPermissions(OOB_HOSTS_FILE, HOST_LIST_PERMISSIONS);
    EXPECT_EQ(discoverer.RemoveOOBHost("10.1.2.3:23334"), REMOVED);
    EXPECT_EQ(readFile(OOB_HOSTS_FILE), "[fe80::2]:5000 # hostC\n" + otherLines + lastLine);
    EXPECT_EQ(discoverer.RemoveOOBHost(" [fe80::2]:1 "), REMOVED);

    // Both hosts have been removed now, and the other addresses are invalid. So these calls change nothing.
    EXPECT_EQ(discoverer.RemoveOOBHost("fe80::2"), NOT_LISTED);
    for (const char* host : {"10.1.2.3", "[fe80::2", "", "[]"})
        EXPECT_EQ(discoverer.RemoveOOBHost(host), NOT_LISTED) << host;
    EXPECT_EQ(discoverer.RemoveOOBHost(nullptr), NOT_LISTED);
    EXPECT_EQ(readFile(OOB_HOSTS_FILE), otherLines + lastLine);
    EXPECT_EQ(readPermissions(OOB_HOSTS_FILE), HOST_LIST_PERMISSIONS);
    EXPECT_EQ(discoverer.AddOOBHost("10.1.2.9"), OOB_HOST_INVALID)
        << "hosts cannot be added while out-of-band discovery is not running";

    // Hosts with a CIM server are listed in another file. RemoveCimHost() works like RemoveOOBHost(), but AddCimHost()
    // is not supported and always fails.
    CIMCredentials host{"10.1.2.5"};
    const std::string otherCimHosts = "10.1.2.50,5989\n";
    EXPECT_EQ(discoverer.RemoveCimHost(&host), NOT_LISTED);
    writeFile(CIM_HOSTS_FILE, "10.1.2.5,5989,user,ns,hostA,secret\n" + otherCimHosts);
    setPermissions(CIM_HOSTS_FILE, CIM_LIST_PERMISSIONS);
    EXPECT_EQ(discoverer.RemoveCimHost(&host), REMOVED);
    EXPECT_EQ(discoverer.RemoveCimHost(&host), NOT_LISTED);
    EXPECT_EQ(discoverer.RemoveCimHost(nullptr), NOT_LISTED);
    EXPECT_EQ(discoverer.AddCimHost(&host), OOB_HOST_INVALID);
    EXPECT_EQ(readFile(CIM_HOSTS_FILE), otherCimHosts);
    EXPECT_EQ(readPermissions(CIM_HOSTS_FILE), CIM_LIST_PERMISSIONS);
}

TEST_F(HostFiles, AreNotChangedIfTheirLockIsNotAvailable)
{
    constexpr int NOT_REMOVED = 0;
    writeFile(OOB_HOSTS_FILE, "10.1.2.3\n");

    // A folder in place of the lock file makes it impossible to open the lock.
    const std::filesystem::path lock = std::string(FLOCK_SEMAPHORE_DIRECTORY) + "hbahost_lock.sem";
    std::filesystem::remove(lock);
    std::filesystem::create_directory(lock);
    EXPECT_EQ(discoverer.RemoveOOBHost("10.1.2.3"), NOT_REMOVED);
    EXPECT_EQ(readFile(OOB_HOSTS_FILE), "10.1.2.3\n");
    std::filesystem::remove(lock);
}

// The hosts of the next test belong to groups. The second number of an address is the number of the group.
static constexpr int HOSTS_PER_GROUP = 25;
static std::string getHostAddress(int group, int host)
{
    return "10." + std::to_string(group) + ".0." + std::to_string(host);
}

// Adds all hosts of the group through the management library, in a new process. Returns the process.
static pid_t addHostsInOtherProcess(int group)
{
    const pid_t process = fork();
    if (process != 0)
        return process;
    for (int host = 0; host < HOSTS_PER_GROUP; ++host) {
        RM_IP_INFO ip{{10, uint8_t(group), 0, uint8_t(host)}};
        CRM_AddOrReplaceHostInHostFile(getHostAddress(group, host).c_str(), ip);
    }
    _exit(0);
}

TEST_F(HostFiles, KeepSimultaneousChangesOfOtherThreadsAndProcesses)
{
    // The host list contains the hosts of groups 0 and 1, and one more host.
    constexpr int REMOVED_GROUPS[] = {0, 1}, ADDED_GROUPS[] = {2, 3};
    constexpr int REMOVED = 1;
    std::string lines;
    for (const int group : REMOVED_GROUPS)
        for (int host = 0; host < HOSTS_PER_GROUP; ++host)
            lines += getHostAddress(group, host) + "\n";
    writeFile(OOB_HOSTS_FILE, lines + "10.9.9.9 # stays\n");

    // Two threads remove the hosts of groups 0 and 1, while two other processes add the hosts of groups 2 and 3.
    std::vector<pid_t> addingProcesses;
    for (const int group : ADDED_GROUPS)
        addingProcesses.push_back(addHostsInOtherProcess(group));
    std::vector<std::thread> removingThreads;
    for (const int group : REMOVED_GROUPS)
        removingThreads.emplace_back([&, group] {
            for (int host = 0; host < HOSTS_PER_GROUP; ++host)
                EXPECT_EQ(discoverer.RemoveOOBHost(getHostAddress(group, host).c_str()), REMOVED);
        });
    for (std::thread& thread : removingThreads)
        thread.join();
    for (const pid_t process : addingProcesses)
        waitpid(process, nullptr, 0);

    // The host list must contain the results of all changes.
    std::set<std::string> expectedHosts = {"10.9.9.9"};
    for (const int group : ADDED_GROUPS)
        for (int host = 0; host < HOSTS_PER_GROUP; ++host)
            expectedHosts.insert(getHostAddress(group, host));
    std::set<std::string> listedHosts;
    const auto listedLines = ReadHostListFile(OOB_HOSTS_FILE);
    for (const std::string& line : *listedLines)
        listedHosts.insert(ParseHostEntry(line, DEFAULT_OOB_PORT)->address);
    EXPECT_EQ(listedHosts, expectedHosts);
}

TEST_F(HostFiles, CimHostsCanBeFoundByAddressAndReadByDiscovery)
{
    // The file of CIM hosts is missing. This counts as a file without hosts, and the file is not created.
    std::filesystem::remove(path(CIM_HOSTS_FILE));
    EXPECT_FALSE(discoverer.CheckDuplicateCIMHostEntry("10.3.0.1"));
    EXPECT_FALSE(std::filesystem::exists(path(CIM_HOSTS_FILE)));

    // CheckDuplicateCIMHostEntry() finds only complete addresses. It also ends the last line with a newline.
    const std::string lines = "10.3.0.1,5989,first\n# 10.3.0.3\n10.3.0.20\n10.3.0.1,5990,later";
    writeFile(CIM_HOSTS_FILE, lines);
    EXPECT_FALSE(discoverer.CheckDuplicateCIMHostEntry("10.3.0.2"));
    EXPECT_TRUE(discoverer.CheckDuplicateCIMHostEntry("10.3.0.20"));
    EXPECT_EQ(readFile(CIM_HOSTS_FILE), lines + "\n");

    // The host 10.3.0.1 has two lines. It is listed once, with the user name of its last line.
    COobIpAddressList hosts;
    discoverer.ProcessCimHostsFile(hosts);
    ASSERT_EQ(hosts.GetCount(), 2u);
    EXPECT_EQ(hosts.InterlockedGetNextEntry()->flags, RM_IP_CIM);
    CIMCredentials host;
    ASSERT_EQ(RM_GetCimHostEntry("10.3.0.1", &host), RM_STATUS_OK);
    EXPECT_STREQ(host.userName, "later");
}

// ---- Functions of hbadisc.h

TEST_F(HostFiles, HostsWithAnAgentAreCopiedToTheCaller)
{
    constexpr int COMPLETE = 0, TOO_SMALL = 1;
    constexpr uint32_t HOSTS = 20, CAPACITY = 16;
    // The list of the caller is at the beginning of a larger buffer. So the test notices if the library writes beyond
    // the end of the list.
    constexpr uint64_t UNTOUCHED = 0x5555555555555555;
    constexpr size_t HEADER_WORDS = 1, WORDS_PER_HOST = sizeof(hbadiscovery_oob_host) / sizeof UNTOUCHED;
    std::vector<uint64_t> memory(HEADER_WORDS + HOSTS * WORDS_PER_HOST, UNTOUCHED);
    auto* list = reinterpret_cast<hbadiscovery_oob_host_list*>(memory.data());

    // Without a file, there are no hosts.
    std::filesystem::remove(path(OOB_HOSTS_FILE));
    list->count = CAPACITY;
    EXPECT_EQ(HBADisc_GetOOBHostList(list), COMPLETE);
    EXPECT_EQ(list->count, 0u);

    // The caller's list has space for 16 of 20 hosts. The call copies 16 hosts, and sets the count to 20.
    std::string lines = "# comment\n";
    for (uint32_t i = 0; i < HOSTS; ++i)
        lines += "10.1.2." + std::to_string(100 + i) + " # a-name-that-is-too-long-for-the-list-" + "\n";
    writeFile(OOB_HOSTS_FILE, lines);
    list->count = CAPACITY;
    EXPECT_EQ(HBADisc_GetOOBHostList(list), TOO_SMALL);
    EXPECT_EQ(list->count, HOSTS);
    EXPECT_STREQ(list->hosts[CAPACITY - 1].address, "10.1.2.115");
    EXPECT_STREQ(list->hosts[CAPACITY - 1].hostName, "a-name-that-is-too-long-for-the");
    EXPECT_EQ(list->hosts[CAPACITY].address[0], char(UNTOUCHED)) << "the library has written beyond the list";

    // The call has set list->count to 20, the number of all hosts. So the next call copies all of them.
    EXPECT_EQ(HBADisc_GetOOBHostList(list), COMPLETE);
    EXPECT_STREQ(list->hosts[HOSTS - 1].address, "10.1.2.119");
}

// Returns the content of a file that lists this number of CIM hosts. Their addresses are 10.1.0.0, 10.1.0.1 and so on.
static std::string formatLinesOfCimHosts(int count)
{
    constexpr int HOSTS_PER_NETWORK = 250;
    std::string lines;
    for (int i = 0; i < count; ++i)
        lines +=
            "10.1." + std::to_string(i / HOSTS_PER_NETWORK) + "." + std::to_string(i % HOSTS_PER_NETWORK) + ",5989\n";
    return lines;
}

TEST_F(HostFiles, CimHostsAreCopiedToTheCallerAndToTheLibrary)
{
    constexpr int SUCCESS = 0, FAILURE = 1;
    constexpr uint32_t MAX_HOSTS = 1000;

    // Without a file, there are no hosts.
    uint32_t count = 99;  // must be replaced by 0
    std::filesystem::remove(path(CIM_HOSTS_FILE));
    EXPECT_EQ(HBADisc_GetCimCount(&count), SUCCESS);
    EXPECT_EQ(count, 0u);
    EXPECT_EQ(HBADisc_GetCimCount(nullptr), FAILURE);

    // The caller receives each valid line: two hosts, and the first host once more.
    writeFile(CIM_HOSTS_FILE, "not, valid,,,\n" + formatLinesOfCimHosts(2) + "10.1.0.0,5990,later\n");
    EXPECT_EQ(HBADisc_GetCimCount(&count), SUCCESS);
    EXPECT_EQ(count, 3u);
    CIMCredentials records[2] = {};
    CIMCredentials* entries[] = {&records[0], nullptr, &records[1]};
    EXPECT_EQ(HBADisc_GetCimEntries(3, entries), FAILURE) << "the second pointer is null";
    EXPECT_STREQ(records[0].address, "10.1.0.0");
    EXPECT_EQ(HBADisc_GetCimEntries(1, entries), SUCCESS);
    EXPECT_EQ(HBADisc_GetCimEntries(0, entries), FAILURE);
    EXPECT_EQ(HBADisc_GetCimEntries(1, nullptr), FAILURE);

    // The table of the library contains each host only once, with the data of its last line.
    EXPECT_EQ(HBADisc_UpdateCimEntries(), SUCCESS);
    EXPECT_EQ(RM_GetCimCount(&count), RM_STATUS_OK);
    EXPECT_EQ(count, 2u);
    EXPECT_EQ(RM_GetCimHostEntry("10.1.0.0", &records[0]), RM_STATUS_OK);
    EXPECT_EQ(records[0].port, 5990);
    EXPECT_STREQ(records[0].userName, "later");

    // The table has a limit. An empty file does not clear it.
    writeFile(CIM_HOSTS_FILE, formatLinesOfCimHosts(MAX_HOSTS + 500));
    EXPECT_EQ(HBADisc_UpdateCimEntries(), SUCCESS);
    RM_GetCimCount(&count);
    EXPECT_EQ(count, MAX_HOSTS);
    writeFile(CIM_HOSTS_FILE, "");
    EXPECT_EQ(HBADisc_UpdateCimEntries(), SUCCESS);
    RM_GetCimCount(&count);
    EXPECT_EQ(count, MAX_HOSTS) << "an empty file must not clear the table";
}
