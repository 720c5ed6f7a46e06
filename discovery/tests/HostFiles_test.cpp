// run: simhost --scenario none
// run: threads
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

TEST(HostLines, AreParsedForDiscovery)
{
    constexpr uint16_t DEFAULT = 23333;
    const struct {
        const char *line, *address;
        uint16_t port = DEFAULT;
    } rows[] = {
        {"   10.1.2.3:23334    # hostA\n", "10.1.2.3", 23334},
        {"10.1.2.3 # hostA, since 12:30:00\n", "10.1.2.3"},
        {"1.2.3.4", "1.2.3.4"},
        {"10.1.2.3#hostA", "10.1.2.3"},
        {"10.1.2.3 : 0x5B26\n", "10.1.2.3", 23334},
        {"10.1.2.3:1024", "10.1.2.3", 1024},
        {"10.1.2.3:65535", "10.1.2.3", 65535},
        {"10.1.2.3:1023", "10.1.2.3"},
        {"10.1.2.3:65536", "10.1.2.3"},
        {"10.example.com:5000", "10.example.com", 5000},
        {"[fe80::2]:23334 # hostB\n", "fe80::2", 23334},
        {"[fe80::2]  :23334", "fe80::2", 23334},
        {"[fe80::2]\n", "fe80::2"},
        {"\tfe80::2 # hostB\n", "fe80::2"},
        {"::1 # x\n", "::1"},
        {"[storage.example.com]", "storage.example.com"},
        {"myhost:23334", nullptr},
        {"1.2.\n", nullptr},
        {"  # 10.1.2.3\n", nullptr},
        {"[fe80::2 # hostB", nullptr},
        {"[]:23334", nullptr},
        {"          \n", nullptr},
    };
    for (const auto& row : rows) {
        const auto entry = ParseHostEntry(row.line, DEFAULT);
        ASSERT_EQ(entry.has_value(), row.address != nullptr) << row.line;
        if (!entry)
            continue;
        EXPECT_EQ(entry->address, row.address) << row.line;
        EXPECT_EQ(entry->port, row.port) << row.line;
    }
}

TEST(HostLines, AreParsedForUsers)
{
    const struct {
        const char *line, *address, *name = "*UNKNOWN HOST NAME*";
    } rows[] = {
        {"   10.1.2.3:23334    # hostA\n", "10.1.2.3:23334", "hostA"},
        {"[fe80::2]:23334 # hostB and more\n", "[fe80::2]:23334", "hostB"},
        {"fe80::2\t#\thostC", "fe80::2", "hostC"},
        {"1.2.3.4\n", "1.2.3.4"},
        {"10.1.2.3 hostD", "10.1.2.3"},
        {"10.1.2.3 # \n", "10.1.2.3"},
        {"1.2.3.\n", nullptr},
        {"myhost:23334", nullptr},
        {"# 10.1.2.3 # a comment\n", nullptr},
        {"            \n", nullptr},
    };
    for (const auto& row : rows) {
        const auto entry = ParseListedHost(row.line);
        ASSERT_EQ(entry.has_value(), row.address != nullptr) << row.line;
        if (!entry)
            continue;
        EXPECT_EQ(entry->address, row.address) << row.line;
        EXPECT_EQ(entry->hostName, row.name) << row.line;
    }
}

TEST(HostLines, OfCimHostsContainCredentials)
{
    const std::string longest(63, 'u');
    const struct {
        std::string line;
        // Address, port, user, name space, host name, password; empty if the line is invalid.
        std::vector<std::string> fields;
    } rows[] = {
        {" 10.1.2.5 , 5989, user,root/cim, hostA , se,cr et # note\n",
         {"10.1.2.5", "5989", "user", "root/cim", "hostA", "se,cret"}},
        {"10.1.2.5,0x1765,user,,hostA,secret", {"10.1.2.5", "5989", "user", "", "hostA", "secret"}},
        {"10.1.2.5\n", {"10.1.2.5", "5988", "", "", "", ""}},
        {"10.1.2.5,5989," + longest + "uu", {"10.1.2.5", "5989", longest, "", "", ""}},
        {"10.1.2.5,,user", {}},
        {"10.1.2.5,5989,user,ns,,secret", {}},
        {"10.1.2.5,5989,user,,,secret", {}},
        {"10.1.2.5,5989,user,ns,hostA,se,cret,,", {}},
        {",5989,user,ns,hostA,secret", {}},
        {"1.2.3\n", {}},
        {"# 10.1.2.5\n", {}},
        {"          \n", {}},
    };
    for (const auto& row : rows) {
        const auto host = ParseCimHostEntry(row.line);
        ASSERT_EQ(host.has_value(), !row.fields.empty()) << row.line;
        if (!host)
            continue;
        char password[64] = {};
        EncryptPwd(host->password, password);
        EXPECT_EQ((std::vector<std::string>{host->address, std::to_string(host->port), host->userName, host->nameSpace,
                                            host->hostName, password}),
                  row.fields)
            << row.line;
        EXPECT_TRUE(row.fields[5].empty() || host->password != row.fields[5]) << "the password must not be plain text";
    }
}

namespace {

class HostFiles : public testing::Test {
protected:
    HostFiles() { EXPECT_EQ(RM_InitLib(), RM_STATUS_OK); }
    ~HostFiles() override { EXPECT_EQ(RM_ExitLib(), RM_STATUS_OK); }

    static std::string path(const HostsFileKind& kind) { return std::string(gInstallDir) + kind.name; }
    static void write(const HostsFileKind& kind, const std::string& content)
    {
        ASSERT_TRUE(replaceFile(path(kind).c_str(), content));
    }
    static std::string read(const HostsFileKind& kind)
    {
        std::string content;
        return readWholeFile(path(kind).c_str(), content) ? content : "no file";
    }

    TestOwner owner;
    COOBHbaDiscover discoverer{&owner};  // not started, so its thread is not running
};

}  // namespace

TEST_F(HostFiles, LoseOnlyRemovedHostsAndKeepTheirPermissions)
{
    constexpr int REMOVED = 1, NOT_LISTED = 0;

    // Hosts with an agent. The TCP port does not matter.
    const std::string others = "# 10.1.2.3\nmyhost\n10.1.2.30 # hostB\n", last = "10.1.2.4";
    write(OOB_HOSTS_FILE, "10.1.2.3 # hostA\n[fe80::2]:5000 # hostC\n" + others + "  10.1.2.3:24000\n" + last);
    chmod(path(OOB_HOSTS_FILE).c_str(), 0604);
    EXPECT_EQ(discoverer.RemoveOOBHost("10.1.2.3:23334"), REMOVED);
    EXPECT_EQ(read(OOB_HOSTS_FILE), "[fe80::2]:5000 # hostC\n" + others + last);
    EXPECT_EQ(discoverer.RemoveOOBHost(" [fe80::2]:1 "), REMOVED);
    EXPECT_EQ(discoverer.RemoveOOBHost("fe80::2"), NOT_LISTED);
    for (const char* host : {"10.1.2.3", "[fe80::2", "", "[]"})
        EXPECT_EQ(discoverer.RemoveOOBHost(host), NOT_LISTED) << host;
    EXPECT_EQ(discoverer.RemoveOOBHost(nullptr), NOT_LISTED);
    EXPECT_EQ(read(OOB_HOSTS_FILE), others + last);
    struct stat status;
    ASSERT_EQ(stat(path(OOB_HOSTS_FILE).c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0604u);
    EXPECT_EQ(discoverer.AddOOBHost("10.1.2.9"), OOB_HOST_INVALID)
        << "hosts cannot be added while out-of-band discovery is not running";

    // Hosts with a CIM server are listed in a file of their own, to which the same rules apply.
    CIMCredentials host{"10.1.2.5"};
    const std::string cimHosts = "10.1.2.50,5989\n";
    EXPECT_EQ(discoverer.RemoveCimHost(&host), NOT_LISTED);
    write(CIM_HOSTS_FILE, "10.1.2.5,5989,user,ns,hostA,secret\n" + cimHosts);
    chmod(path(CIM_HOSTS_FILE).c_str(), 0600);
    EXPECT_EQ(discoverer.RemoveCimHost(&host), REMOVED);
    EXPECT_EQ(discoverer.RemoveCimHost(&host), NOT_LISTED);
    EXPECT_EQ(discoverer.RemoveCimHost(nullptr), NOT_LISTED);
    EXPECT_EQ(discoverer.AddCimHost(&host), OOB_HOST_INVALID);
    EXPECT_EQ(read(CIM_HOSTS_FILE), cimHosts);
    ASSERT_EQ(stat(path(CIM_HOSTS_FILE).c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0600u);
}

TEST_F(HostFiles, AreNotChangedIfTheirLockIsNotAvailable)
{
    write(OOB_HOSTS_FILE, "10.1.2.3\n");

    // A folder in place of the lock file makes it impossible to open the lock.
    const std::filesystem::path lock = std::string(FLOCK_SEMAPHORE_DIRECTORY) + "hbahost_lock.sem";
    std::filesystem::remove(lock);
    std::filesystem::create_directory(lock);
    EXPECT_EQ(discoverer.RemoveOOBHost("10.1.2.3"), 0);
    EXPECT_EQ(read(OOB_HOSTS_FILE), "10.1.2.3\n");
    std::filesystem::remove(lock);
}

// Two threads remove hosts, while two other processes add hosts through the management library.
TEST_F(HostFiles, KeepSimultaneousChangesOfOtherThreadsAndProcesses)
{
    constexpr int HOSTS = 25;
    const auto address = [](int group, int host) {
        return "10." + std::to_string(group) + ".0." + std::to_string(host);
    };
    std::string former;
    for (int group = 0; group < 2; ++group)
        for (int host = 0; host < HOSTS; ++host)
            former += address(group, host) + "\n";
    write(OOB_HOSTS_FILE, former + "10.9.9.9 # stays\n");

    std::vector<pid_t> children;
    for (int group = 2; group < 4; ++group) {
        children.push_back(fork());
        if (children.back() != 0)
            continue;
        for (int host = 0; host < HOSTS; ++host) {
            RM_IP_INFO ip{{10, uint8_t(group), 0, uint8_t(host)}};
            CRM_AddOrReplaceHostInHostFile(address(group, host).c_str(), ip);
        }
        _exit(0);
    }
    std::vector<std::thread> removers;
    for (int group = 0; group < 2; ++group)
        removers.emplace_back([&, group] {
            for (int host = 0; host < HOSTS; ++host)
                EXPECT_EQ(discoverer.RemoveOOBHost(address(group, host).c_str()), 1);
        });
    for (std::thread& remover : removers)
        remover.join();
    for (const pid_t child : children)
        waitpid(child, nullptr, 0);

    std::set<std::string> left;
    const auto lines = ReadHostsFile(OOB_HOSTS_FILE);
    for (const std::string& line : *lines)
        left.insert(ParseHostEntry(line, 0)->address);
    std::set<std::string> expected = {"10.9.9.9"};
    for (int group = 2; group < 4; ++group)
        for (int host = 0; host < HOSTS; ++host)
            expected.insert(address(group, host));
    EXPECT_EQ(left, expected);
}

TEST_F(HostFiles, ListHostsWithACimServer)
{
    std::filesystem::remove(path(CIM_HOSTS_FILE));
    EXPECT_FALSE(discoverer.CheckDuplicateCIMHostEntry("10.3.0.1"));
    EXPECT_FALSE(std::filesystem::exists(path(CIM_HOSTS_FILE)));

    // The last line of a host counts.
    const std::string lines = "10.3.0.1,5989,first\n# 10.3.0.3\n10.3.0.20\n10.3.0.1,5990,later";
    write(CIM_HOSTS_FILE, lines);
    EXPECT_FALSE(discoverer.CheckDuplicateCIMHostEntry("10.3.0.2"));
    EXPECT_TRUE(discoverer.CheckDuplicateCIMHostEntry("10.3.0.20"));
    EXPECT_EQ(read(CIM_HOSTS_FILE), lines + "\n");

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
    std::vector<uint64_t> memory(1 + 20 * sizeof(hbadiscovery_oob_host) / 8, 0x5555555555555555);
    auto* list = reinterpret_cast<hbadiscovery_oob_host_list*>(memory.data());
    std::filesystem::remove(path(OOB_HOSTS_FILE));
    list->count = 16;
    EXPECT_EQ(HBADisc_GetOOBHostList(list), COMPLETE);
    EXPECT_EQ(list->count, 0u);

    // The list has space for 16 of 20 hosts. Its count then says how many are needed.
    std::string lines = "# comment\n";
    for (int i = 0; i < 20; ++i)
        lines += "10.1.2." + std::to_string(100 + i) + " # a-name-that-is-too-long-for-the-list-" + "\n";
    write(OOB_HOSTS_FILE, lines);
    list->count = 16;
    EXPECT_EQ(HBADisc_GetOOBHostList(list), TOO_SMALL);
    EXPECT_EQ(list->count, 20u);
    EXPECT_STREQ(list->hosts[15].address, "10.1.2.115");
    EXPECT_STREQ(list->hosts[15].hostName, "a-name-that-is-too-long-for-the");
    EXPECT_EQ(list->hosts[16].address[0], 0x55) << "written behind the end of the list";
    EXPECT_EQ(HBADisc_GetOOBHostList(list), COMPLETE);
    EXPECT_STREQ(list->hosts[19].address, "10.1.2.119");
}

TEST_F(HostFiles, CimHostsAreCopiedToTheCallerAndToTheLibrary)
{
    constexpr int SUCCESS = 0, FAILURE = 1;
    constexpr uint32_t MAX_HOSTS = 1000;
    const auto formatLines = [](int count) {
        std::string lines;
        for (int i = 0; i < count; ++i)
            lines += "10.1." + std::to_string(i / 250) + "." + std::to_string(i % 250) + ",5989\n";
        return lines;
    };
    uint32_t count = 99;
    std::filesystem::remove(path(CIM_HOSTS_FILE));
    EXPECT_EQ(HBADisc_GetCimCount(&count), SUCCESS);
    EXPECT_EQ(count, 0u);
    EXPECT_EQ(HBADisc_GetCimCount(nullptr), FAILURE);

    write(CIM_HOSTS_FILE, "not, valid,,,\n" + formatLines(2) + "10.1.0.0,5990,later\n");
    EXPECT_EQ(HBADisc_GetCimCount(&count), SUCCESS);
    EXPECT_EQ(count, 3u);
    CIMCredentials records[2] = {};
    CIMCredentials* entries[] = {&records[0], nullptr, &records[1]};
    EXPECT_EQ(HBADisc_GetCimEntries(3, entries), FAILURE) << "the second pointer is null";
    EXPECT_STREQ(records[0].address, "10.1.0.0");
    EXPECT_EQ(HBADisc_GetCimEntries(1, entries), SUCCESS);
    EXPECT_EQ(HBADisc_GetCimEntries(0, entries), FAILURE);
    EXPECT_EQ(HBADisc_GetCimEntries(1, nullptr), FAILURE);

    EXPECT_EQ(HBADisc_UpdateCimEntries(), SUCCESS);
    EXPECT_EQ(RM_GetCimCount(&count), RM_STATUS_OK);
    EXPECT_EQ(count, 2u);
    EXPECT_EQ(RM_GetCimHostEntry("10.1.0.0", &records[0]), RM_STATUS_OK);
    EXPECT_EQ(records[0].port, 5990);
    EXPECT_STREQ(records[0].userName, "later");

    write(CIM_HOSTS_FILE, formatLines(1500));
    EXPECT_EQ(HBADisc_UpdateCimEntries(), SUCCESS);
    RM_GetCimCount(&count);
    EXPECT_EQ(count, MAX_HOSTS);
    write(CIM_HOSTS_FILE, "");
    EXPECT_EQ(HBADisc_UpdateCimEntries(), SUCCESS);
    RM_GetCimCount(&count);
    EXPECT_EQ(count, MAX_HOSTS) << "an empty file must not clear the table";
}
