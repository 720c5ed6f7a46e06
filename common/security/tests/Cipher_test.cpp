// run: simhost
#include "common/security/Cipher.h"

#include <gtest/gtest.h>

#include <cstring>
#include <numeric>

#include "common/security/tests/TestCiphers.h"

static ByteString createNumberedBytes(size_t size)
{
    ByteString bytes(size);
    std::iota(bytes.begin(), bytes.end(), uint8_t(0x31));
    return bytes;
}

TEST(Cipher, ProducesTheSameBytesAsOpenSsl)
{
    const struct {
        int index;
        const char* name;
    } keys[] = {{CIPHER_KEY_THIRD, THIRD_CIPHER_KEY},
                {CIPHER_KEY_CREDENTIALS, CREDENTIALS_CIPHER_KEY},
                {CIPHER_KEY_CHAP, CHAP_CIPHER_KEY}};

    for (const auto& row : keys) {
        const SecretKey key = readSecretKey(row.name);
        for (uint32_t size : {0, 8, 16, 24, 32, 40, 64, 4800}) {
            SCOPED_TRACE(std::string(row.name) + ", " + std::to_string(size));
            const ByteString clear = createNumberedBytes(size);
            ByteString cipher(size);
            ASSERT_EQ(RM_3DES_Crypt(row.index, CIPHER_ENCRYPT, size, clear.data(), cipher.data()), RM_STATUS_OK);
            EXPECT_EQ(decryptUnits(key, cipher), clear);
            if (size == 8) {  // only a single block is encrypted with the usual triple-DES
                EXPECT_EQ(cipher, tripleDes(key, CIPHER_ENCRYPT, clear));
            }
            ASSERT_EQ(RM_3DES_Crypt(row.index, CIPHER_DECRYPT, size, cipher.data(), cipher.data()), RM_STATUS_OK);
            EXPECT_EQ(cipher, clear);
        }
    }
}

TEST(Cipher, RefusesInvalidLengthsAndKeys)
{
    const struct {
        int index;
        uint32_t length;
    } cases[] = {{CIPHER_KEY_CREDENTIALS, 12}, {CIPHER_KEY_CREDENTIALS, 7}, {0, 8}, {4, 8}};
    for (const auto& row : cases) {
        ByteString bytes = createNumberedBytes(16);
        EXPECT_EQ(RM_3DES_Crypt(row.index, CIPHER_ENCRYPT, row.length, bytes.data(), bytes.data()),
                  RM_STATUS_ERROR_ENCRYPTION);
        EXPECT_EQ(bytes, createNumberedBytes(16));
    }
}

TEST(CipherDeathTest, FailsWithoutItsKey)
{
    testing::FLAGS_gtest_death_test_style = "threadsafe";
    uint8_t block[8] = {};
    EXPECT_EXIT(callWithoutKeysAndExit(
                    [&] { return RM_3DES_Crypt(CIPHER_KEY_CHAP, CIPHER_ENCRYPT, sizeof block, block, block); }),
                testing::ExitedWithCode(RM_STATUS_ERROR_ENCRYPTION), "");
}

TEST(Cipher, SameCredentialsLookDifferentEachTime)
{
    char users[2][USER_FIELD_SIZE] = {}, passwords[2][PASSWORD_FIELD_SIZE] = {};
    for (int i = 0; i < 2; ++i) {
        strcpy(users[i], "root");
        strcpy(passwords[i], "secret");
        ASSERT_EQ(encryptCredentials(CIPHER_ENCRYPT, users[i], passwords[i]), RM_STATUS_OK);
    }
    EXPECT_NE(memcmp(users[0], users[1], sizeof users[0]), 0);
    EXPECT_NE(memcmp(passwords[0], passwords[1], sizeof passwords[0]), 0);
    for (int i = 0; i < 2; ++i) {
        ASSERT_EQ(encryptCredentials(CIPHER_DECRYPT, users[i], passwords[i]), RM_STATUS_OK);
        EXPECT_STREQ(users[i], "root");
        EXPECT_STREQ(passwords[i], "secret");
    }
}

TEST(Cipher, AcceptsCredentialsThatFitIntoTheirFields)
{
    const std::string longestUser(USER_FIELD_SIZE - 1, 'u'), longestPassword(PASSWORD_FIELD_SIZE - 1, 'p');
    char user[USER_FIELD_SIZE], password[PASSWORD_FIELD_SIZE];
    auto setLongestTexts = [&] {
        strcpy(user, longestUser.c_str());
        strcpy(password, longestPassword.c_str());
    };
    setLongestTexts();
    EXPECT_EQ(encryptCredentials(CIPHER_ENCRYPT, user, password), RM_STATUS_OK);
    EXPECT_EQ(encryptCredentials(CIPHER_DECRYPT, user, password), RM_STATUS_OK);
    EXPECT_EQ(user, longestUser);
    EXPECT_EQ(password, longestPassword);

    // The user or the password has no NUL at its end, or is missing.
    user[USER_FIELD_SIZE - 1] = 'u';
    EXPECT_EQ(encryptCredentials(CIPHER_ENCRYPT, user, password), RM_STATUS_ERROR_CREDENTIALS);
    setLongestTexts();
    password[PASSWORD_FIELD_SIZE - 1] = 'p';
    EXPECT_EQ(encryptCredentials(CIPHER_ENCRYPT, user, password), RM_STATUS_ERROR_CREDENTIALS);
    EXPECT_EQ(encryptCredentials(CIPHER_ENCRYPT, user, nullptr), RM_STATUS_ERROR_CREDENTIALS);
}

TEST(Cipher, EncryptsOnlyExistingChapSecrets)
{
    const SecretKey key = readSecretKey(CHAP_CIPHER_KEY);
    // Each secret has 16 bytes. The bytes after it must not change.
    ByteString target = createNumberedBytes(20), initiator = createNumberedBytes(20);
    ASSERT_EQ(encryptChapData(CIPHER_ENCRYPT, {nullptr, initiator.data()}), RM_STATUS_OK);
    EXPECT_EQ(decryptUnits(key, {initiator.begin(), initiator.begin() + 16}), createNumberedBytes(16));
    EXPECT_EQ(initiator[16], createNumberedBytes(20)[16]);

    ASSERT_EQ(encryptChapData(CIPHER_ENCRYPT, {target.data(), nullptr}), RM_STATUS_OK);
    EXPECT_EQ(target, initiator);
    ASSERT_EQ(encryptChapData(CIPHER_DECRYPT, {target.data(), initiator.data()}), RM_STATUS_OK);
    EXPECT_EQ(target, createNumberedBytes(20));
    EXPECT_EQ(initiator, createNumberedBytes(20));
}
