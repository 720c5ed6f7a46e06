#include "platform/adapters/Store.h"

#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <mutex>

namespace {

using sim::Port;
using sim::Store;

// Runs a function in another process; true when it returned true there.
template <typename Function>
bool inOtherProcess(Function function)
{
    const pid_t child = fork();
    if (child == 0)
        _exit(function() ? 0 : 1);
    int status = 0;
    waitpid(child, &status, 0);
    return status == 0;
}

class StoreTest : public testing::Test {
protected:
    // A /run of its own: stores made here are nobody else's.
    static void SetUpTestSuite()
    {
        if (geteuid() != 0)
            GTEST_SKIP() << "needs root";
        ASSERT_EQ(unshare(CLONE_NEWNS), 0);
        ASSERT_EQ(mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr), 0);
        ASSERT_EQ(mount("run", "/run", "tmpfs", 0, nullptr), 0);
    }

    static std::string scenario(const std::string& name)
    {
        return (std::filesystem::current_path() / "../scenarios" / name).string();
    }
};

struct Counter {
    uint32_t value;
    uint8_t more[5000];
};

}  // namespace

TEST_F(StoreTest, ProcessesShareOneState)
{
    std::string error;
    ASSERT_TRUE(Store::create(scenario("default.scn"), error)) << error;
    Port& port = *Store::get()->byBoard(3);
    ASSERT_EQ(port.record<Counter>("counter").value, 0u);
    ASSERT_TRUE(inOtherProcess([] {
        const Port& same = *Store::get()->byBoard(3);
        same->temperature = 99;
        same.record<Counter>("counter").value = 7;
        same.record<Counter>("first used by the child").more[4999] = 5;
        same.writeBlob("/dbg/core%1", "abc", 3);
        same.changeSetting("sensor", "broken");
        return true;
    }));
    EXPECT_EQ(port->temperature, 99);
    EXPECT_EQ(port.record<Counter>("counter").value, 7u);
    EXPECT_EQ(port.record<Counter>("first used by the child").more[4999], 5);
    std::vector<uint8_t> content;
    ASSERT_TRUE(port.readBlob("/dbg/core%1", content));
    EXPECT_EQ(std::string(content.begin(), content.end()), "abc");
    EXPECT_EQ(port.blobs("/dbg/"), std::vector<std::string>{"/dbg/core%1"});
    EXPECT_EQ(port.setting("sensor"), "broken");
    EXPECT_EQ(Store::get()->byBoard(4)->setting("sensor", "none"), "none");
}

TEST_F(StoreTest, LockOutlivesItsHolder)
{
    std::string error;
    ASSERT_TRUE(Store::create(scenario("default.scn"), error)) << error;
    ASSERT_TRUE(inOtherProcess([] {
        Store::get()->port(0).lock();
        return true;  // dies with it
    }));
    Port& port = Store::get()->port(0);
    port.lock();
    port.unlock();
    EXPECT_TRUE(inOtherProcess([] {
        std::lock_guard guard(Store::get()->port(0));
        return true;
    }));
}

TEST_F(StoreTest, ScenarioErrorsNameTheirLine)
{
    const struct {
        const char* text;
        const char* error;
    } cases[] = {
        {"[kind a]\nsli = 4\n[adapter b]\n", ":3: no kind \"b\""},
        {"[kind a]\nsli = 400\n[adapter a]\n", ":2: \"400\" does not fit \"sli\""},
        {"[kind a]\n[adapter a]\n\nwwpn = 10:00\n", ":4: \"10:00\" does not fit \"wwpn\""},
        {"[kind a]\n[adapter a]\nboard = 1\ncount = 2\n", ":2: two ports have the same board number"},
        {"[kind a]\n[adapter a]\n[port 1]\n", ":3: the adapter has no port \"1\""},
        {"sli = 4\n", ":1: a key outside any section"},
        {"[kind a]\n[adapter a]\nlink\n", ":3: expected KEY = VALUE"},
        {"# more\ninclude nowhere.scn\n", ":2: cannot read /run/nowhere.scn"},
        {"[kind a]\n[adapter a]\ncount = 301\n", ":3: \"301\" does not fit \"count\""},
    };
    for (const auto& row : cases) {
        std::ofstream("/run/faulty.scn") << row.text;
        std::string error;
        EXPECT_FALSE(Store::create("/run/faulty.scn", error)) << row.text;
        EXPECT_EQ(error, std::string("/run/faulty.scn") + row.error);
    }
}

TEST_F(StoreTest, EveryScenarioCanBeMade)
{
    for (const auto& file : std::filesystem::directory_iterator(scenario(""))) {
        std::string error;
        EXPECT_TRUE(Store::create(file.path().string(), error)) << error;
    }
    std::string error;
    ASSERT_TRUE(Store::create(scenario("256_ports.scn"), error)) << error;
    EXPECT_NE(Store::get()->byBoard(255), nullptr);
    EXPECT_NE(Store::get()->byHbaIndex(255), nullptr);
    EXPECT_EQ(Store::get()->portCount(), 256);
}
