// CTest runs this file on a simulated host.
#include "common/security/Sha1.h"

#include <gtest/gtest.h>

#include <numeric>

#include "common/security/tests/TestCiphers.h"

static constexpr size_t DIGEST_SIZE = 20;

TEST(Sha1, ProducesTheSameDigestAsOpenSsl)
{
    // SHA-1 works with blocks of 64 bytes. The last block needs 9 bytes for an end mark and the length of the message.
    // So the sizes are around the multiples of 64, and 9 bytes below them.
    for (size_t size : {0, 1, 55, 56, 63, 64, 65, 119, 120, 128, 100000}) {
        ByteString message(size);
        std::iota(message.begin(), message.end(), uint8_t(0));
        for (size_t piece : {1, 13, 64, 100, 100000}) {
            ByteString digest(DIGEST_SIZE);
            SHA1_CTX context;
            SHA1Init(&context);
            for (size_t at = 0; at < size; at += piece)
                SHA1Update(&context, message.data() + at, uint32_t(std::min(piece, size - at)));
            SHA1Final(digest.data(), &context);
            EXPECT_EQ(digest, sha1(message)) << size << " bytes in pieces of " << piece;
        }
    }
}

// The following tests check generateAntiReplayHash(). This function computes the digest that protects requests with a
// login.

// The maximum length of the credentials: the user name, followed by the password
static constexpr size_t MAX_CREDENTIALS_LENGTH = 96;

TEST(AntiReplayDigest, IsComputedFromCredentialsStaticKeyAndRequestKey)
{
    // computeAntiReplayDigest() computes the expected digest with OpenSSL.
    const ByteString requestKey = {0xA1, 0xB2, 0xC3, 0xD4};
    for (size_t length : {size_t(0), size_t(9), MAX_CREDENTIALS_LENGTH}) {
        const std::string credentials(length, 'x');
        ByteString digest(DIGEST_SIZE);
        ASSERT_EQ(generateAntiReplayHash(credentials.c_str(), uint32_t(length), requestKey.data(), digest.data()),
                  RM_STATUS_OK);
        EXPECT_EQ(digest, computeAntiReplayDigest(credentials, requestKey)) << length;
    }
}

TEST(AntiReplayDigest, RefusesCredentialsOfWrongLength)
{
    // The caller passes a text and its length. The text can be too long, or the length can differ from the real one.
    constexpr uint32_t MAXIMUM = MAX_CREDENTIALS_LENGTH;
    const struct {
        uint32_t realLength, passedLength;
    } rows[] = {{MAXIMUM, MAXIMUM - 1},
                {MAXIMUM, MAXIMUM + 1},
                {MAXIMUM + 1, MAXIMUM + 1},
                {MAXIMUM + 1, MAXIMUM},
                {5000, 5000}};
    for (const auto& [realLength, passedLength] : rows) {
        SCOPED_TRACE(testing::Message() << realLength << " characters, length " << passedLength);
        const std::string credentials(realLength, 'x');
        const uint8_t requestKey[4] = {};
        const ByteString before(DIGEST_SIZE, 0xEE);
        ByteString digest = before;
        EXPECT_EQ(generateAntiReplayHash(credentials.c_str(), passedLength, requestKey, digest.data()),
                  RM_STATUS_ERROR_CREDENTIALS);
        EXPECT_EQ(digest, before) << "the digest must not change";
    }
}

TEST(AntiReplayDigestDeathTest, FailsIfTheHostHasNoAntiReplayKey)
{
    // AntiReplayStaticKey is missing here. With the style "threadsafe", EXPECT_EXIT() makes the call in a new process,
    // which has not read the keys before.
    testing::FLAGS_gtest_death_test_style = "threadsafe";
    const uint8_t requestKey[4] = {};
    uint8_t digest[DIGEST_SIZE];
    // The process exits with the status of the call.
    EXPECT_EXIT(callWithoutKeysAndExit([&] { return generateAntiReplayHash("root", 4, requestKey, digest); }),
                testing::ExitedWithCode(RM_STATUS_ERROR_CREDENTIALS), "");
}
