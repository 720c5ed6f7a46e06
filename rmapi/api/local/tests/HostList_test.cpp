// CTest runs this file on a simulated host.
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
std::string formatHostLine(std::string address, const std::string& name)
{
    constexpr size_t COMMENT_COLUMN = 48;
    address.resize(COMMENT_COLUMN, ' ');
    return address + "# " + name + "\n";
}

class HostListFile : public testing::Test {
protected:
    // Each test begins without a host list.
    HostListFile()
    {
        getInstallDirPath(gInstallDir);
        initDirPaths();
        m_path = std::string(gInstallDir) + "hbahosts.lst";
        std::filesystem::remove(m_path);
    }

    void write(const std::string& content) const
    {
        constexpr int ACCESS_RIGHTS = 0640;
        ASSERT_TRUE(replaceFile(m_path.c_str(), content, ACCESS_RIGHTS));
    }
    std::string readContent() const
    {
        std::string content;
        return readWholeFile(m_path.c_str(), content) ? content : NO_FILE;
    }
    static constexpr char NO_FILE[] = "no file";

    std::string m_path;
};

}  // namespace

TEST(HostListLine, IsSplitIntoAddressPortAndName)
{
    constexpr uint32_t UNCHANGED = 7;  // the value before the call, which remains if the line contains no TCP port
    const struct {
        const char* line;
        const char* address;
        uint32_t port = UNCHANGED;
        const char* name = "";
    } validLines[] = {
        {.line = "10.0.0.5:23333 # hostA", .address = "10.0.0.5", .port = 23333, .name = "hostA"},
        {.line = "10.0.0.5 \t: 0x5B25#hostA\tand more\n", .address = "10.0.0.5", .port = 0x5B25, .name = "hostA"},
        {.line = "  1.2.3.4\n", .address = "1.2.3.4"},
        {.line = "1.2.3.4#a", .address = "1.2.3.4", .name = "a"},
        {.line = "10.0.0.5:99 # since 12:30:00", .address = "10.0.0.5", .port = 99, .name = "since"},
        {.line = "[fe80::1]:5000 # b", .address = "fe80::1", .port = 5000, .name = "b"},
        {.line = "[fe80::1] # b", .address = "fe80::1", .name = "b"},
        {.line = "[storage.example.com]", .address = "storage.example.com"},
        {.line = "fe80::1\t# b", .address = "fe80::1", .name = "b"},
        {.line = "::1#b", .address = "::1", .name = "b"},
        // If a line contains only a comment or an incomplete address, CRM_ParseHostFileEntry() returns the whole line
        // as the address.
        {.line = "# a comment alone: 1:2:3", .address = "# a comment alone: 1:2:3"},
        {.line = "10.0.5 # a", .address = "10.0.5 # a"},
    };
    for (const auto& row : validLines) {
        SCOPED_TRACE(row.line);
        std::string line = row.line;
        char *name = nullptr, *address = nullptr;
        uint32_t port = UNCHANGED;
        EXPECT_EQ(CRM_ParseHostFileEntry(line.data(), &name, &address, &port), RM_STATUS_OK);
        EXPECT_STREQ(address, row.address);
        EXPECT_EQ(port, row.port);
        EXPECT_STREQ(name, row.name);
    }

    // These lines begin with something that is not an address. CRM_ParseHostFileEntry() returns no address and no name.
    for (const char* invalidLine : {"hostA # a", "10.0.0.x # a", "1.2.3.", "[fe80::1 # b", "[] # b", " \t\n", ""}) {
        SCOPED_TRACE(invalidLine);
        std::string line = invalidLine;
        char *name = nullptr, *address = nullptr;
        uint32_t port = UNCHANGED;
        EXPECT_EQ(CRM_ParseHostFileEntry(line.data(), &name, &address, &port), RM_STATUS_ERROR_INVALID_ARG);
        EXPECT_STREQ(address, nullptr);
        EXPECT_EQ(port, UNCHANGED);
        EXPECT_STREQ(name, "");
    }

    char* text = nullptr;
    EXPECT_EQ(CRM_ParseHostFileEntry(nullptr, &text, &text, nullptr), RM_STATUS_ERROR_INVALID_ARG);
}

TEST_F(HostListFile, KeepsTheLinesOfOtherHosts)
{
    // The list contains two lines of hostA, and the lines of other hosts. Only the first line of hostA has a TCP port.
    const std::string comment = "# hosts of the laboratory\n", nameless = "10.0.0.9\n";
    const std::string hostA = "10.0.0.5:24000 # hostA\n", hostAWithIpv6 = "fe80::2 # hostA\n";
    const std::string others = "\n#\nx\nhostB # no address\n[fe80::3]:5000 # hostC\n" + std::string(3000, 'l') + "\n";
    const std::string lastWithoutLineBreak = "10.0.0.7 # last", last = lastWithoutLineBreak + "\n";
    write(comment + hostA + nameless + hostAWithIpv6 + others + lastWithoutLineBreak);
    constexpr mode_t UNUSUAL_RIGHTS = 0604, RIGHTS_MASK = 0777;
    chmod(m_path.c_str(), UNUSUAL_RIGHTS);

    // hostA is added again. One line at the end replaces its two lines, and keeps the TCP port. The access rights of
    // the file do not change.
    EXPECT_EQ(CRM_AddOrReplaceHostInHostFile("hostA", toAddress("10.0.0.5")), RM_STATUS_OK);
    const std::string otherLines = comment + nameless + others + last;
    EXPECT_EQ(readContent(), otherLines + formatHostLine("10.0.0.5:24000", "hostA"));
    struct stat fileStatus;
    ASSERT_EQ(stat(m_path.c_str(), &fileStatus), 0);
    EXPECT_EQ(fileStatus.st_mode & RIGHTS_MASK, UNUSUAL_RIGHTS);

    // hostA gets another address.
    EXPECT_EQ(CRM_AddOrReplaceHostInHostFile("hostA", toAddress("fe80::9")), RM_STATUS_OK);
    EXPECT_EQ(readContent(), otherLines + formatHostLine("[fe80::9]:24000", "hostA"));

    // hostA gets the name "renamed".
    EXPECT_EQ(CRM_AddOrReplaceHostInHostFile("renamed", toAddress("fe80::9")), RM_STATUS_OK);
    EXPECT_EQ(readContent(), otherLines + formatHostLine("[fe80::9]:24000", "renamed"));

    // This host is removed. The library finds its line by the name, although the address in the call is another one.
    EXPECT_EQ(CRM_RemoveHostInHostFile("renamed", toAddress("10.9.9.9")), RM_STATUS_OK);
    EXPECT_EQ(readContent(), otherLines);

    // The list contains a host without a name, 10.0.0.9. A call without a name removes this host only if the address is
    // also correct.
    EXPECT_EQ(CRM_RemoveHostInHostFile("", toAddress("10.0.0.8")), RM_STATUS_OK);
    EXPECT_EQ(readContent(), otherLines);
    EXPECT_EQ(CRM_RemoveHostInHostFile("", toAddress("10.0.0.9")), RM_STATUS_OK);
    EXPECT_EQ(readContent(), comment + others + last);
}

TEST_F(HostListFile, HasOneLineForEachAddedHost)
{
    // The list does not exist yet. The removal of a host succeeds, and does not create the list.
    EXPECT_EQ(CRM_RemoveHostInHostFile("hostA", toAddress("10.0.0.5")), RM_STATUS_OK);
    EXPECT_EQ(readContent(), NO_FILE);

    // The first host creates the list. The name of the second host ends at its line break, so that it cannot add
    // another line to the list.
    EXPECT_EQ(CRM_AddOrReplaceHostInHostFile("hostA", toAddress("10.0.0.5")), RM_STATUS_OK);
    EXPECT_EQ(CRM_AddOrReplaceHostInHostFile("hostB\n10.6.6.6 # evil", toAddress("fe80::1")), RM_STATUS_OK);
    EXPECT_EQ(readContent(), formatHostLine("10.0.0.5", "hostA") + formatHostLine("fe80::1", "hostB"));

    // The list already contains the host in a line of a user, which the library does not change. The name of the host
    // ends at the first blank, so it contains the comma.
    const std::string userLine = "\t10.0.0.5:24000 # hostA, with a comment";
    const char* const name = "hostA,";
    write(userLine);
    EXPECT_EQ(CRM_AddOrReplaceHostInHostFile(name, toAddress("10.0.0.5")), RM_STATUS_OK);
    EXPECT_EQ(readContent(), userLine);

    // The list contains this line twice. The library replaces both lines by one line in its own format.
    write(userLine + "\n" + userLine);
    EXPECT_EQ(CRM_AddOrReplaceHostInHostFile(name, toAddress("10.0.0.5")), RM_STATUS_OK);
    EXPECT_EQ(readContent(), formatHostLine("10.0.0.5:24000", name));
}

TEST_F(HostListFile, ContainsAllHostsThatSeveralProcessesAddAtTheSameTime)
{
    // Each process adds its own hosts. The number of the process and the number of the host are the end of the address
    // and of the name: 10.0.2.7 is "host2.7".
    constexpr int PROCESSES = 4, HOSTS_PER_PROCESS = 25;
    const auto formatNumber = [](int process, int host) {
        return std::to_string(process) + "." + std::to_string(host);
    };
    for (int process = 0; process < PROCESSES; ++process) {
        const bool isChild = fork() == 0;
        if (!isChild)
            continue;
        for (int i = 0; i < HOSTS_PER_PROCESS; ++i) {
            const std::string number = formatNumber(process, i);
            CRM_AddOrReplaceHostInHostFile(("host" + number).c_str(), toAddress("10.0." + number));
        }
        _exit(0);
    }
    while (wait(nullptr) > 0) {
        // wait() returns -1 when all child processes have ended.
    }

    // The list has a line for each host, and nothing else. The order of the lines depends on the processes.
    const std::string content = readContent();
    size_t expectedSize = 0;
    for (int process = 0; process < PROCESSES; ++process) {
        for (int i = 0; i < HOSTS_PER_PROCESS; ++i) {
            const std::string number = formatNumber(process, i),
                              line = formatHostLine("10.0." + number, "host" + number);
            EXPECT_NE(content.find(line), std::string::npos) << "the line of host " << number << " is missing";
            expectedSize += line.size();
        }
    }
    EXPECT_EQ(content.size(), expectedSize);
}

TEST_F(HostListFile, IsUnchangedIfItCannotBeWritten)
{
    // To change the list, the library first writes a second copy of the file. The disk is too small for this copy.
    std::filesystem::create_directories("/etc/full");
    ASSERT_EQ(mount("full", "/etc/full", "tmpfs", 0, "size=4k"), 0);
    const std::string before = formatHostLine("10.0.0.5", "hostA") + formatHostLine("10.0.0.7", "hostC");
    ASSERT_TRUE(replaceFile("/etc/full/hosts", before));
    std::filesystem::create_symlink("/etc/full/hosts", m_path);
    EXPECT_EQ(CRM_AddOrReplaceHostInHostFile("hostB", toAddress("10.0.0.6")), RM_STATUS_ERROR);
    EXPECT_EQ(CRM_RemoveHostInHostFile("hostA", toAddress("10.0.0.5")), RM_STATUS_ERROR);
    EXPECT_EQ(readContent(), before);
    EXPECT_EQ(listDirectory("/etc/full").size(), 1u) << "no temporary file may be left beside the list";
    umount("/etc/full");

    // The list cannot be read, because a directory has the name of the file. The library must not treat this as an
    // empty list, and must not write a new one.
    std::filesystem::remove(m_path);
    std::filesystem::create_directory(m_path);
    EXPECT_EQ(CRM_AddOrReplaceHostInHostFile("hostB", toAddress("10.0.0.6")), RM_STATUS_ERROR);
    EXPECT_EQ(CRM_RemoveHostInHostFile("hostA", toAddress("10.0.0.5")), RM_STATUS_ERROR);
    std::filesystem::remove(m_path);
}
