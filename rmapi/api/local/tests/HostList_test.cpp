// run: simhost
#include "rmapi/api/local/HostList.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <string>

#include "common/Files.h"
#include "common/Settings.h"

namespace {

RM_IP_INFO toAddress(const std::string& text)
{
    RM_IP_INFO info{};
    const bool isV6 = text.find(':') != std::string::npos;
    info.flags = isV6 ? RM_IP_V6 : 0;
    EXPECT_EQ(inet_pton(isV6 ? AF_INET6 : AF_INET, text.c_str(), info.address), 1);
    return info;
}

// Returns a line of the host list as the library writes it.
std::string formatLine(std::string address, const std::string& name)
{
    address.resize(48, ' ');
    return address + "# " + name + "\n";
}

class HostListFile : public testing::Test {
protected:
    HostListFile()
    {
        getInstallDirPath(gInstallDir);
        initDirPaths();
        m_path = std::string(gInstallDir) + "hbahosts.lst";
        std::filesystem::remove(m_path);
    }

    void write(const std::string& content) const { ASSERT_TRUE(replaceFile(m_path.c_str(), content, 0640)); }
    std::string readContent() const
    {
        std::string content;
        return readWholeFile(m_path.c_str(), content) ? content : "no file";
    }

    std::string m_path;
};

}  // namespace

TEST(HostListLine, IsSplitIntoAddressPortAndName)
{
    constexpr uint32_t NO_PORT = 7;  // the value before the call, which stays if the line has no port
    constexpr RM_STATUS OK = RM_STATUS_OK, INVALID = RM_STATUS_ERROR_INVALID_ARG;
    const struct {
        const char* line;
        RM_STATUS status;
        const char* address;
        uint32_t port;
        const char* name;
    } rows[] = {
        {"10.0.0.5:23333 # hostA", OK, "10.0.0.5", 23333, "hostA"},
        {"10.0.0.5 \t: 0x5B25#hostA\tand more\n", OK, "10.0.0.5", 23333, "hostA"},
        {"  1.2.3.4\n", OK, "1.2.3.4", NO_PORT, ""},
        {"1.2.3.4#a", OK, "1.2.3.4", NO_PORT, "a"},
        {"10.0.0.5:99 # since 12:30:00", OK, "10.0.0.5", 99, "since"},
        {"[fe80::1]:5000 # b", OK, "fe80::1", 5000, "b"},
        {"[fe80::1] # b", OK, "fe80::1", NO_PORT, "b"},
        {"[storage.example.com]", OK, "storage.example.com", NO_PORT, ""},
        {"fe80::1\t# b", OK, "fe80::1", NO_PORT, "b"},
        {"::1#b", OK, "::1", NO_PORT, "b"},
        {"# a comment alone: 1:2:3", OK, "# a comment alone: 1:2:3", NO_PORT, ""},
        {"10.0.5 # a", OK, "10.0.5 # a", NO_PORT, ""},
        {"hostA # a", INVALID, nullptr, NO_PORT, ""},
        {"10.0.0.x # a", INVALID, nullptr, NO_PORT, ""},
        {"1.2.3.", INVALID, nullptr, NO_PORT, ""},
        {"[fe80::1 # b", INVALID, nullptr, NO_PORT, ""},
        {"[] # b", INVALID, nullptr, NO_PORT, ""},
        {" \t\n", INVALID, nullptr, NO_PORT, ""},
        {"", INVALID, nullptr, NO_PORT, ""},
    };
    for (const auto& row : rows) {
        std::string text = row.line;
        char *name = nullptr, *address = nullptr;
        uint32_t port = NO_PORT;
        EXPECT_EQ(CRM_ParseHostFileEntry(text.data(), &name, &address, &port), row.status) << row.line;
        EXPECT_STREQ(address, row.address) << row.line;
        EXPECT_EQ(port, row.port) << row.line;
        EXPECT_STREQ(name, row.name) << row.line;
    }
    char* text = nullptr;
    EXPECT_EQ(CRM_ParseHostFileEntry(nullptr, &text, &text, nullptr), RM_STATUS_ERROR_INVALID_ARG);
}

TEST_F(HostListFile, KeepsTheLinesOfOtherHosts)
{
    const std::string comment = "# hosts of the laboratory\n", nameless = "10.0.0.9\n",
                      old = "10.0.0.5:24000 # hostA\n", second = "fe80::2 # hostA\n";
    const std::string others = "\n#\nx\nhostB # no address\n[fe80::3]:5000 # hostC\n" + std::string(3000, 'l') + "\n";
    write(comment + old + nameless + second + others + "10.0.0.7 # last");
    chmod(m_path.c_str(), 0604);

    // Both lines of hostA are replaced by one line, which keeps the port. The file keeps its access rights.
    EXPECT_EQ(CRM_AddOrReplaceHostInHostFile("hostA", toAddress("10.0.0.5")), RM_STATUS_OK);
    const std::string otherLines = comment + nameless + others + "10.0.0.7 # last\n";
    EXPECT_EQ(readContent(), otherLines + formatLine("10.0.0.5:24000", "hostA"));
    struct stat fileStatus;
    ASSERT_EQ(stat(m_path.c_str(), &fileStatus), 0);
    EXPECT_EQ(fileStatus.st_mode & 0777, 0604u);

    // The host gets another address, then another name, and is then removed.
    EXPECT_EQ(CRM_AddOrReplaceHostInHostFile("hostA", toAddress("fe80::9")), RM_STATUS_OK);
    EXPECT_EQ(readContent(), otherLines + formatLine("[fe80::9]:24000", "hostA"));
    EXPECT_EQ(CRM_AddOrReplaceHostInHostFile("renamed", toAddress("fe80::9")), RM_STATUS_OK);
    EXPECT_EQ(readContent(), otherLines + formatLine("[fe80::9]:24000", "renamed"));
    EXPECT_EQ(CRM_RemoveHostInHostFile("renamed", toAddress("10.9.9.9")), RM_STATUS_OK);
    EXPECT_EQ(readContent(), otherLines);

    // A host without a name is found by its address only. Other lines without a name are unchanged.
    EXPECT_EQ(CRM_RemoveHostInHostFile("", toAddress("10.0.0.8")), RM_STATUS_OK);
    EXPECT_EQ(readContent(), otherLines);
    EXPECT_EQ(CRM_RemoveHostInHostFile("", toAddress("10.0.0.9")), RM_STATUS_OK);
    EXPECT_EQ(readContent(), comment + others + "10.0.0.7 # last\n");
}

TEST_F(HostListFile, IsCreatedWhenTheFirstHostIsAdded)
{
    EXPECT_EQ(CRM_RemoveHostInHostFile("hostA", toAddress("10.0.0.5")), RM_STATUS_OK);
    EXPECT_EQ(readContent(), "no file");
    // The name ends at a line break, so that it cannot add another line.
    EXPECT_EQ(CRM_AddOrReplaceHostInHostFile("hostA", toAddress("10.0.0.5")), RM_STATUS_OK);
    EXPECT_EQ(CRM_AddOrReplaceHostInHostFile("hostB\n10.6.6.6 # evil", toAddress("fe80::1")), RM_STATUS_OK);
    EXPECT_EQ(readContent(), formatLine("10.0.0.5", "hostA") + formatLine("fe80::1", "hostB"));

    // A line that already contains the host is unchanged. Two such lines are replaced by one.
    const std::string existing = "\t10.0.0.5:24000 # hostA, twice";
    write(existing);
    EXPECT_EQ(CRM_AddOrReplaceHostInHostFile("hostA,", toAddress("10.0.0.5")), RM_STATUS_OK);
    EXPECT_EQ(readContent(), existing);
    write(existing + "\n" + existing);
    EXPECT_EQ(CRM_AddOrReplaceHostInHostFile("hostA,", toAddress("10.0.0.5")), RM_STATUS_OK);
    EXPECT_EQ(readContent(), formatLine("10.0.0.5:24000", "hostA,"));
}

TEST_F(HostListFile, ContainsAllHostsThatSeveralProcessesAddAtTheSameTime)
{
    constexpr int PROCESSES = 4, HOSTS = 25;
    constexpr size_t NAME_LENGTHS = 10 * strlen("host0.0") + 15 * strlen("host0.10");  // of the hosts of one process
    for (int process = 0; process < PROCESSES; ++process) {
        if (fork() != 0)
            continue;
        for (int i = 0; i < HOSTS; ++i) {
            const std::string number = std::to_string(process) + "." + std::to_string(i);
            CRM_AddOrReplaceHostInHostFile(("host" + number).c_str(), toAddress("10.0." + number));
        }
        _exit(0);
    }
    while (wait(nullptr) > 0) {
    }
    const std::string all = readContent();
    EXPECT_EQ(all.size(), PROCESSES * HOSTS * formatLine("", "").size() + PROCESSES * NAME_LENGTHS);
    for (int process = 0; process < PROCESSES; ++process)
        for (int i = 0; i < HOSTS; ++i)
            EXPECT_NE(all.find("# host" + std::to_string(process) + "." + std::to_string(i) + "\n"), std::string::npos);
}

TEST_F(HostListFile, IsUnchangedIfItCannotBeWritten)
{
    std::filesystem::create_directories("/etc/full");
    ASSERT_EQ(mount("full", "/etc/full", "tmpfs", 0, "size=4k"), 0);  // too small for a second copy of the list
    const std::string before = formatLine("10.0.0.5", "hostA") + formatLine("10.0.0.7", "hostC");
    ASSERT_TRUE(replaceFile("/etc/full/hosts", before));
    std::filesystem::create_symlink("/etc/full/hosts", m_path);
    EXPECT_EQ(CRM_AddOrReplaceHostInHostFile("hostB", toAddress("10.0.0.6")), RM_STATUS_ERROR);
    EXPECT_EQ(CRM_RemoveHostInHostFile("hostA", toAddress("10.0.0.5")), RM_STATUS_ERROR);
    EXPECT_EQ(readContent(), before);
    EXPECT_EQ(listDirectory("/etc/full").size(), 1u) << "a temporary file is left";
    umount("/etc/full");

    std::filesystem::remove(m_path);
    std::filesystem::create_directory(m_path);  // so the list cannot be read, which must not count as an empty list
    EXPECT_EQ(CRM_AddOrReplaceHostInHostFile("hostB", toAddress("10.0.0.6")), RM_STATUS_ERROR);
    EXPECT_EQ(CRM_RemoveHostInHostFile("hostA", toAddress("10.0.0.5")), RM_STATUS_ERROR);
    std::filesystem::remove(m_path);
}
