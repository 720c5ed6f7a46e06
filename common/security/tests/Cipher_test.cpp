// run: simhost
#include "common/security/Cipher.h"

#include <gtest/gtest.h>

#include <cstring>
#include <numeric>

#include "common/security/tests/TestCiphers.h"

static ByteString numbered(size_t size)
{
    ByteString bytes(size);
    std::iota(bytes.begin(), bytes.end(), uint8_t(0x31));
    return bytes;
}

TEST(Cipher, AgreesWithUnitsBuiltFromAnotherDes)
{
    const struct {
        int index;
        const char* name;
    } keys[] = {{1, THIRD_CIPHER_KEY}, {2, CREDENTIALS_CIPHER_KEY}, {3, CHAP_CIPHER_KEY}};

    for (const auto& row : keys) {
        const SecretKey key = readSecretKey(row.name);
        for (uint32_t size : {0, 8, 16, 24, 32, 40, 64, 4800}) {
            SCOPED_TRACE(std::string(row.name) + ", " + std::to_string(size));
            const ByteString clear = numbered(size);
            ByteString cipher(size);
            ASSERT_EQ(RM_3DES_Crypt(row.index, CIPHER_ENCRYPT, size, clear.data(), cipher.data()), 0u);
            EXPECT_EQ(decryptUnits(key, cipher), clear);
            if (size == 8) {
                EXPECT_EQ(cipher, tripleDes(key, CIPHER_ENCRYPT, clear));
            }
            ASSERT_EQ(RM_3DES_Crypt(row.index, CIPHER_DECRYPT, size, cipher.data(), cipher.data()), 0u);
            EXPECT_EQ(cipher, clear);
        }
    }
}

TEST(Cipher, RefusesOtherLengthsAndKeys)
{
    const struct {
        int index;
        uint32_t length;
    } cases[] = {{2, 12}, {2, 7}, {0, 8}, {4, 8}};
    for (const auto& row : cases) {
        ByteString bytes = numbered(16);
        EXPECT_EQ(RM_3DES_Crypt(row.index, CIPHER_ENCRYPT, row.length, bytes.data(), bytes.data()), 176u);
        EXPECT_EQ(bytes, numbered(16));
    }
}

TEST(CipherDeathTest, NeedsItsKey)
{
    testing::FLAGS_gtest_death_test_style = "threadsafe";
    uint8_t block[8] = {};
    EXPECT_EXIT(
        exitWithoutKeys([&] { return RM_3DES_Crypt(CIPHER_KEY_CHAP, CIPHER_ENCRYPT, sizeof block, block, block); }),
        testing::ExitedWithCode(176), "");
}

TEST(Cipher, CredentialsNeverLookTheSameTwice)
{
    char users[2][USER_FIELD_SIZE] = {}, passwords[2][PASSWORD_FIELD_SIZE] = {};
    for (int i = 0; i < 2; ++i) {
        strcpy(users[i], "root");
        strcpy(passwords[i], "secret");
        ASSERT_EQ(encryptCredentials(CIPHER_ENCRYPT, users[i], passwords[i]), 0u);
    }
    EXPECT_NE(memcmp(users[0], users[1], sizeof users[0]), 0);
    EXPECT_NE(memcmp(passwords[0], passwords[1], sizeof passwords[0]), 0);
    for (int i = 0; i < 2; ++i) {
        ASSERT_EQ(encryptCredentials(CIPHER_DECRYPT, users[i], passwords[i]), 0u);
        EXPECT_STREQ(users[i], "root");
        EXPECT_STREQ(passwords[i], "secret");
    }
}

TEST(Cipher, CredentialsFitTheirFields)
{
    const std::string longestUser(31, 'u'), longestPassword(63, 'p');
    char user[USER_FIELD_SIZE], password[PASSWORD_FIELD_SIZE];
    auto set = [&] {
        strcpy(user, longestUser.c_str());
        strcpy(password, longestPassword.c_str());
    };
    set();
    EXPECT_EQ(encryptCredentials(CIPHER_ENCRYPT, user, password), 0u);
    EXPECT_EQ(encryptCredentials(CIPHER_DECRYPT, user, password), 0u);
    EXPECT_EQ(user, longestUser);
    EXPECT_EQ(password, longestPassword);

    user[31] = 'u';
    EXPECT_EQ(encryptCredentials(CIPHER_ENCRYPT, user, password), 165u);
    set();
    password[63] = 'p';
    EXPECT_EQ(encryptCredentials(CIPHER_ENCRYPT, user, password), 165u);
    EXPECT_EQ(encryptCredentials(CIPHER_ENCRYPT, user, nullptr), 165u);
}

TEST(Cipher, EnciphersOnlyTheChapSecretsThatAreThere)
{
    const SecretKey key = readSecretKey(CHAP_CIPHER_KEY);
    ByteString target = numbered(20), initiator = numbered(20);
    ASSERT_EQ(encryptChapData(CIPHER_ENCRYPT, {nullptr, initiator.data()}), 0u);
    EXPECT_EQ(decryptUnits(key, {initiator.begin(), initiator.begin() + 16}), numbered(16));
    EXPECT_EQ(initiator[16], numbered(20)[16]);

    ASSERT_EQ(encryptChapData(CIPHER_ENCRYPT, {target.data(), nullptr}), 0u);
    EXPECT_EQ(target, initiator);
    ASSERT_EQ(encryptChapData(CIPHER_DECRYPT, {target.data(), initiator.data()}), 0u);
    EXPECT_EQ(target, numbered(20));
    EXPECT_EQ(initiator, numbered(20));
}
