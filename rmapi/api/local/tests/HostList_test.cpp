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

RM_IP_INFO ip(const std::string& text)
{
    RM_IP_INFO info{};
    const bool isV6 = text.find(':') != std::string::npos;
    info.flags = isV6 ? RM_IP_V6 : 0;
    EXPECT_EQ(inet_pton(isV6 ? AF_INET6 : AF_INET, text.c_str(), info.address), 1);
    return info;
}

std::string line(std::string address, const std::string& name)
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
    std::string content() const
    {
        std::string content;
        return readWholeFile(m_path.c_str(), content) ? content : "no file";
    }

    std::string m_path;
};

}  // namespace

TEST(HostListLine, IsCutIntoItsTexts)
{
    constexpr uint32_t NO_PORT = 7;
    const struct {
        const char* line;
        RM_STATUS status;
        const char* address;
        uint32_t port;
        const char* name;
    } rows[] = {
        {"10.0.0.5:23333 # hostA", 0, "10.0.0.5", 23333, "hostA"},
        {"10.0.0.5 \t: 0x5B25#hostA\tand more\n", 0, "10.0.0.5", 23333, "hostA"},
        {"  1.2.3.4\n", 0, "1.2.3.4", NO_PORT, ""},
        {"1.2.3.4#a", 0, "1.2.3.4", NO_PORT, "a"},
        {"10.0.0.5:99 # since 12:30:00", 0, "10.0.0.5", 99, "since"},
        {"[fe80::1]:5000 # b", 0, "fe80::1", 5000, "b"},
        {"[fe80::1] # b", 0, "fe80::1", NO_PORT, "b"},
        {"[storage.example.com]", 0, "storage.example.com", NO_PORT, ""},
        {"fe80::1\t# b", 0, "fe80::1", NO_PORT, "b"},
        {"::1#b", 0, "::1", NO_PORT, "b"},
        {"# a comment alone: 1:2:3", 0, "# a comment alone: 1:2:3", NO_PORT, ""},
        {"10.0.5 # a", 0, "10.0.5 # a", NO_PORT, ""},
        {"hostA # a", 4, nullptr, NO_PORT, ""},
        {"10.0.0.x # a", 4, nullptr, NO_PORT, ""},
        {"1.2.3.", 4, nullptr, NO_PORT, ""},
        {"[fe80::1 # b", 4, nullptr, NO_PORT, ""},
        {"[] # b", 4, nullptr, NO_PORT, ""},
        {" \t\n", 4, nullptr, NO_PORT, ""},
        {"", 4, nullptr, NO_PORT, ""},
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
    EXPECT_EQ(CRM_ParseHostFileEntry(nullptr, &text, &text, nullptr), 4u);
}

TEST_F(HostListFile, ChangesOnlyTheLinesOfTheHost)
{
    const std::string comment = "# hosts of the laboratory\n", nameless = "10.0.0.9\n",
                      old = "10.0.0.5:24000 # hostA\n", second = "fe80::2 # hostA\n";
    const std::string others = "\n#\nx\nhostB # no address\n[fe80::3]:5000 # hostC\n" + std::string(3000, 'l') + "\n";
    write(comment + old + nameless + second + others + "10.0.0.7 # last");
    chmod(m_path.c_str(), 0604);
    EXPECT_EQ(CRM_AddOrReplaceHostInHostFile("hostA", ip("10.0.0.5")), 0u);
    const std::string rest = comment + nameless + others + "10.0.0.7 # last\n";
    EXPECT_EQ(content(), rest + line("10.0.0.5:24000", "hostA"));
    struct stat status;
    ASSERT_EQ(stat(m_path.c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0604u);

    EXPECT_EQ(CRM_AddOrReplaceHostInHostFile("hostA", ip("fe80::9")), 0u);
    EXPECT_EQ(content(), rest + line("[fe80::9]:24000", "hostA"));
    EXPECT_EQ(CRM_AddOrReplaceHostInHostFile("renamed", ip("fe80::9")), 0u);
    EXPECT_EQ(content(), rest + line("[fe80::9]:24000", "renamed"));
    EXPECT_EQ(CRM_RemoveHostInHostFile("renamed", ip("10.9.9.9")), 0u);
    EXPECT_EQ(content(), rest);

    // A host without a name has nothing in common with other lines that name none.
    EXPECT_EQ(CRM_RemoveHostInHostFile("", ip("10.0.0.8")), 0u);
    EXPECT_EQ(content(), rest);
    EXPECT_EQ(CRM_RemoveHostInHostFile("", ip("10.0.0.9")), 0u);
    EXPECT_EQ(content(), comment + others + "10.0.0.7 # last\n");
}

TEST_F(HostListFile, IsMadeWithTheFirstHost)
{
    EXPECT_EQ(CRM_RemoveHostInHostFile("hostA", ip("10.0.0.5")), 0u);
    EXPECT_EQ(content(), "no file");
    EXPECT_EQ(CRM_AddOrReplaceHostInHostFile("hostA", ip("10.0.0.5")), 0u);
    EXPECT_EQ(CRM_AddOrReplaceHostInHostFile("hostB\n10.6.6.6 # evil", ip("fe80::1")), 0u);
    EXPECT_EQ(content(), line("10.0.0.5", "hostA") + line("fe80::1", "hostB"));

    const std::string asItIs = "\t10.0.0.5:24000 # hostA, twice";
    write(asItIs);
    EXPECT_EQ(CRM_AddOrReplaceHostInHostFile("hostA,", ip("10.0.0.5")), 0u);
    EXPECT_EQ(content(), asItIs);
    write(asItIs + "\n" + asItIs);
    EXPECT_EQ(CRM_AddOrReplaceHostInHostFile("hostA,", ip("10.0.0.5")), 0u);
    EXPECT_EQ(content(), line("10.0.0.5:24000", "hostA,"));
}

TEST_F(HostListFile, KeepsWhatSeveralProcessesAddAtOnce)
{
    constexpr int PROCESSES = 4, HOSTS = 25;
    for (int process = 0; process < PROCESSES; ++process) {
        if (fork() != 0)
            continue;
        for (int i = 0; i < HOSTS; ++i) {
            const std::string number = std::to_string(process) + "." + std::to_string(i);
            CRM_AddOrReplaceHostInHostFile(("host" + number).c_str(), ip("10.0." + number));
        }
        _exit(0);
    }
    while (wait(nullptr) > 0) {
    }
    const std::string all = content();
    EXPECT_EQ(all.size(), PROCESSES * HOSTS * line("", "").size() + 4 * (10 * 7 + 15 * 8));
    for (int process = 0; process < PROCESSES; ++process)
        for (int i = 0; i < HOSTS; ++i)
            EXPECT_NE(all.find("# host" + std::to_string(process) + "." + std::to_string(i) + "\n"), std::string::npos);
}

TEST_F(HostListFile, StaysWhenItCannotBeWritten)
{
    std::filesystem::create_directories("/etc/full");
    ASSERT_EQ(mount("full", "/etc/full", "tmpfs", 0, "size=4k"), 0);  // no room for a second copy
    const std::string before = line("10.0.0.5", "hostA") + line("10.0.0.7", "hostC");
    ASSERT_TRUE(replaceFile("/etc/full/hosts", before));
    std::filesystem::create_symlink("/etc/full/hosts", m_path);
    EXPECT_EQ(CRM_AddOrReplaceHostInHostFile("hostB", ip("10.0.0.6")), 1u);
    EXPECT_EQ(CRM_RemoveHostInHostFile("hostA", ip("10.0.0.5")), 1u);
    EXPECT_EQ(content(), before);
    EXPECT_EQ(listDirectory("/etc/full").size(), 1u);
    umount("/etc/full");

    std::filesystem::remove(m_path);
    std::filesystem::create_directory(m_path);  // a list that cannot be read is not taken for an empty one
    EXPECT_EQ(CRM_AddOrReplaceHostInHostFile("hostB", ip("10.0.0.6")), 1u);
    EXPECT_EQ(CRM_RemoveHostInHostFile("hostA", ip("10.0.0.5")), 1u);
    std::filesystem::remove(m_path);
}
