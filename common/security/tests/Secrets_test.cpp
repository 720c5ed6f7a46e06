// CTest runs this file on a simulated host.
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
    // The file does not contain the key yet.
    SecretKey key{};
    EXPECT_FALSE(getSecretKey("TestKey", key));

    // A key has 24 bytes, with two hexadecimal digits each. If the text is malformed, the key must not change.
    const std::string text = "000102030405060708090A0b0C0d0E0f1011121314151617";
    const std::string oneByteLess = text.substr(2);
    const std::string malformedTexts[] = {
        "", oneByteLess, text + "18", text.substr(1) + "g", oneByteLess + " 1", oneByteLess + "-1", oneByteLess + "1\r",
    };
    for (const std::string& malformed : malformedTexts) {
        ASSERT_EQ(replaceKeyValue(SECRET_SETTINGS_FILE, "TestKey", malformed.c_str()), RM_STATUS_OK);
        EXPECT_FALSE(getSecretKey("TestKey", key)) << malformed;
        EXPECT_EQ(key, SecretKey{}) << malformed;
    }

    // The text is well-formed. It contains the bytes from 0 to 23.
    ASSERT_EQ(replaceKeyValue(SECRET_SETTINGS_FILE, "TestKey", text.c_str()), RM_STATUS_OK);
    ASSERT_TRUE(getSecretKey("TestKey", key));
    SecretKey expected;
    std::iota(expected.begin(), expected.end(), uint8_t(0));
    EXPECT_EQ(key, expected);
}

TEST(Secrets, ForkedChildKeepsTheKeysOfItsParent)
{
    // The parent reads a key whose bytes are all 0xAA.
    const std::string text(2 * sizeof(SecretKey), 'A');
    ASSERT_EQ(replaceKeyValue(SECRET_SETTINGS_FILE, "ParentsKey", text.c_str()), RM_STATUS_OK);
    const auto canReadKey = [] {
        SecretKey key{}, expected;
        expected.fill(0xAA);
        return getSecretKey("ParentsKey", key) && key == expected;
    };
    ASSERT_TRUE(canReadKey());

    // Another thread of the parent reads the key all the time, so its lock can be held during a fork.
    std::atomic<int> reads = 0;
    const std::jthread busy([&](std::stop_token stop) {
        while (!stop.stop_requested())
            reads += canReadKey();
    });
    while (reads == 0)
        usleep(1000);

    // The children are not root, so they cannot read the file. They must find the key of their parent.
    constexpr uid_t USER = 1234;
    for (int child = 0; child < 100; ++child)
        ASSERT_TRUE(runInOtherProcess([&] {
            alarm(60);  // ends the child if it waits for a lock endlessly
            return setuid(USER) == 0 && canReadKey();
        })) << child;
}
