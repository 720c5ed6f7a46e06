// run: simhost
#include "common/security/Secrets.h"

#include <gtest/gtest.h>

#include <numeric>

#include "common/Settings.h"

TEST(Secrets, ReadsAKeyOnceItIsWellFormed)
{
    const std::string text = "000102030405060708090A0b0C0d0E0f1011121314151617";
    SecretKey key{};
    EXPECT_FALSE(getSecretKey("TestKey", key));
    for (const std::string& malformed : {std::string(), text.substr(2), text + "18", text.substr(1) + "g",
                                         text.substr(2) + " 1", text.substr(2) + "-1", text.substr(2) + "1\r"}) {
        ASSERT_EQ(replaceKeyValue(SECRET_SETTINGS_FILE, "TestKey", malformed.c_str()), 0u);
        EXPECT_FALSE(getSecretKey("TestKey", key)) << malformed;
        EXPECT_EQ(key, SecretKey{});
    }
    ASSERT_EQ(replaceKeyValue(SECRET_SETTINGS_FILE, "TestKey", text.c_str()), 0u);
    ASSERT_TRUE(getSecretKey("TestKey", key));
    SecretKey expected;
    std::iota(expected.begin(), expected.end(), uint8_t(0));
    EXPECT_EQ(key, expected);
}
