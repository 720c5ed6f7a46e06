// run: simhost
#include "common/security/Secrets.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <numeric>
#include <thread>

#include "common/Settings.h"
#include "simulation/testing/Processes.h"

TEST(Secrets, ReadsAKeyAsSoonAsItIsWellFormed)
{
    const std::string text = "000102030405060708090A0b0C0d0E0f1011121314151617";
    SecretKey key{};
    EXPECT_FALSE(getSecretKey("TestKey", key));
    for (const std::string& malformed : {std::string(), text.substr(2), text + "18", text.substr(1) + "g",
                                         text.substr(2) + " 1", text.substr(2) + "-1", text.substr(2) + "1\r"}) {
        ASSERT_EQ(replaceKeyValue(SECRET_SETTINGS_FILE, "TestKey", malformed.c_str()), RM_STATUS_OK);
        EXPECT_FALSE(getSecretKey("TestKey", key)) << malformed;
        EXPECT_EQ(key, SecretKey{});
    }
    ASSERT_EQ(replaceKeyValue(SECRET_SETTINGS_FILE, "TestKey", text.c_str()), RM_STATUS_OK);
    ASSERT_TRUE(getSecretKey("TestKey", key));
    SecretKey expected;
    std::iota(expected.begin(), expected.end(), uint8_t(0));
    EXPECT_EQ(key, expected);
}

TEST(Secrets, ForkedChildKeepsTheKeysOfItsParent)
{
    const std::string text(48, 'A');
    ASSERT_EQ(replaceKeyValue(SECRET_SETTINGS_FILE, "ParentsKey", text.c_str()), RM_STATUS_OK);
    const auto canReadKey = [] {
        SecretKey key{};
        return getSecretKey("ParentsKey", key) && std::ranges::count(key, 0xAA) == ssize_t(key.size());
    };
    ASSERT_TRUE(canReadKey());

    // Another thread reads the key all the time, while the children are forked. The children may not read the file.
    std::atomic<int> reads = 0;
    const std::jthread busy([&](std::stop_token stop) {
        while (!stop.stop_requested())
            reads += canReadKey();
    });
    while (reads == 0)
        usleep(1000);
    for (int child = 0; child < 100; ++child)
        ASSERT_TRUE(runInOtherProcess([&] {
            alarm(60);  // ends the child if it waits for a lock endlessly
            return setuid(1234) == 0 && canReadKey();
        })) << child;
}
