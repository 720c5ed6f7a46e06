// CTest runs this file on a simulated host.
#include "common/security/Cipher.h"

#include <gtest/gtest.h>

#include <cstring>
#include <numeric>

#include "common/security/tests/TestCiphers.h"

static constexpr size_t BLOCK_SIZE = 8;

// Returns bytes with increasing values, so that each byte differs from its neighbours.
static ByteString createNumberedBytes(size_t size)
{
    constexpr uint8_t FIRST_VALUE = 0x31;  // any other value would do
    ByteString bytes(size);
    std::iota(bytes.begin(), bytes.end(), FIRST_VALUE);
    return bytes;
}

TEST(Cipher, ProducesTheSameBytesAsOpenSsl)
{
    const struct {
        int index;
        const char* name;
    } keys[] = {{CIPHER_KEY_OTHER_PROGRAMS, THIRD_CIPHER_KEY},
                {CIPHER_KEY_CREDENTIALS, CREDENTIALS_CIPHER_KEY},
                {CIPHER_KEY_CHAP, CHAP_CIPHER_KEY}};
    for (const auto& [index, name] : keys) {
        const SecretKey key = readSecretKey(name);
        for (uint32_t size : {0, 8, 16, 24, 32, 40, 64, 4800}) {
            SCOPED_TRACE(std::string(name) + ", " + std::to_string(size) + " bytes");

            const ByteString clearText = createNumberedBytes(size);
            ByteString cipher(size);
            ASSERT_EQ(RM_3DES_Crypt(index, CIPHER_ENCRYPT, size, clearText.data(), cipher.data()), RM_STATUS_OK);
            EXPECT_EQ(decryptWithOpenSsl(key, cipher), clearText);

            // A text of a single block must be encrypted with standard triple-DES. In longer texts, data are also
            // exchanged between neighbouring blocks. So the result differs from standard triple-DES.
            if (size == BLOCK_SIZE) {
                EXPECT_EQ(cipher, tripleDes(key, CIPHER_ENCRYPT, clearText));
            }

            // Decrypt the text with our own function.
            ASSERT_EQ(RM_3DES_Crypt(index, CIPHER_DECRYPT, size, cipher.data(), cipher.data()), RM_STATUS_OK);
            EXPECT_EQ(cipher, clearText);
        }
    }
}

TEST(Cipher, RefusesInvalidLengthsAndKeys)
{
    constexpr int BELOW_FIRST_KEY = 0, ABOVE_LAST_KEY = 4;
    const struct {
        int keyIndex;
        uint32_t length;
    } rows[] = {
        {CIPHER_KEY_CREDENTIALS, 12},  // not a multiple of the block size
        {CIPHER_KEY_CREDENTIALS, 7},
        {BELOW_FIRST_KEY, BLOCK_SIZE},
        {ABOVE_LAST_KEY, BLOCK_SIZE},
    };
    for (const auto& [keyIndex, length] : rows) {
        SCOPED_TRACE(testing::Message() << "key " << keyIndex << ", length " << length);
        const ByteString before = createNumberedBytes(16);
        ByteString bytes = before;
        EXPECT_EQ(RM_3DES_Crypt(keyIndex, CIPHER_ENCRYPT, length, bytes.data(), bytes.data()),
                  RM_STATUS_ERROR_ENCRYPTION);
        EXPECT_EQ(bytes, before) << "the bytes must not change";
    }
}

TEST(CipherDeathTest, FailsWithoutItsKey)
{
    // With the style "threadsafe", EXPECT_EXIT() makes the call in a new process, which has not read the keys before.
    testing::FLAGS_gtest_death_test_style = "threadsafe";
    uint8_t block[8] = {};
    // The process exits with the status of the call.
    EXPECT_EXIT(callWithoutKeysAndExit(
                    [&] { return RM_3DES_Crypt(CIPHER_KEY_CHAP, CIPHER_ENCRYPT, sizeof block, block, block); }),
                testing::ExitedWithCode(RM_STATUS_ERROR_ENCRYPTION), "");
}

TEST(Cipher, SameCredentialsLookDifferentEachTime)
{
    // Encrypt the same login twice. encryptCredentials() fills the unused bytes with random data before it encrypts
    // them.
    char users[2][USER_FIELD_SIZE] = {}, passwords[2][PASSWORD_FIELD_SIZE] = {};
    for (int i = 0; i < 2; ++i) {
        strcpy(users[i], "root");
        strcpy(passwords[i], "secret");
        ASSERT_EQ(encryptCredentials(CIPHER_ENCRYPT, users[i], passwords[i]), RM_STATUS_OK);
    }
    EXPECT_NE(memcmp(users[0], users[1], sizeof users[0]), 0) << "the encrypted names must differ";
    EXPECT_NE(memcmp(passwords[0], passwords[1], sizeof passwords[0]), 0) << "the encrypted passwords must differ";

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
    const auto setLongestTexts = [&] {
        strcpy(user, longestUser.c_str());
        strcpy(password, longestPassword.c_str());
    };

    // The texts and their NULs fill the fields.
    setLongestTexts();
    EXPECT_EQ(encryptCredentials(CIPHER_ENCRYPT, user, password), RM_STATUS_OK);
    EXPECT_EQ(encryptCredentials(CIPHER_DECRYPT, user, password), RM_STATUS_OK);
    EXPECT_EQ(user, longestUser);
    EXPECT_EQ(password, longestPassword);

    // The name has no NUL at its end.
    user[USER_FIELD_SIZE - 1] = 'u';
    EXPECT_EQ(encryptCredentials(CIPHER_ENCRYPT, user, password), RM_STATUS_ERROR_CREDENTIALS);

    // The password has no NUL at its end, or there is no password.
    setLongestTexts();
    password[PASSWORD_FIELD_SIZE - 1] = 'p';
    EXPECT_EQ(encryptCredentials(CIPHER_ENCRYPT, user, password), RM_STATUS_ERROR_CREDENTIALS);
    EXPECT_EQ(encryptCredentials(CIPHER_ENCRYPT, user, nullptr), RM_STATUS_ERROR_CREDENTIALS);
}

TEST(Cipher, EncryptsOnlyExistingChapSecrets)
{
    // A request can have a secret of the target and one of the initiator. Each secret has 16 bytes. Four more bytes
    // follow, which must not change.
    constexpr size_t SECRET_SIZE = 16;
    const ByteString clearText = createNumberedBytes(SECRET_SIZE + 4);
    ByteString target = clearText, initiator = clearText;

    // Encrypt only the secret of the initiator. Decrypting it with OpenSSL must return the clear text.
    const SecretKey key = readSecretKey(CHAP_CIPHER_KEY);
    ASSERT_EQ(encryptChapData(CIPHER_ENCRYPT, {.targetSecret = nullptr, .initiatorSecret = initiator.data()}),
              RM_STATUS_OK);
    EXPECT_EQ(decryptWithOpenSsl(key, {initiator.begin(), initiator.begin() + SECRET_SIZE}),
              createNumberedBytes(SECRET_SIZE));
    EXPECT_EQ(initiator[SECRET_SIZE], clearText[SECRET_SIZE]);

    // Encrypt only the secret of the target. Both secrets had the same text, so both results must be equal.
    ASSERT_EQ(encryptChapData(CIPHER_ENCRYPT, {.targetSecret = target.data(), .initiatorSecret = nullptr}),
              RM_STATUS_OK);
    EXPECT_EQ(target, initiator);

    ASSERT_EQ(encryptChapData(CIPHER_DECRYPT, {.targetSecret = target.data(), .initiatorSecret = initiator.data()}),
              RM_STATUS_OK);
    EXPECT_EQ(target, clearText);
    EXPECT_EQ(initiator, clearText);
}
