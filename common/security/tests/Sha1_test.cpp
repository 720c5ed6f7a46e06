// run: simhost
#include "common/security/Sha1.h"

#include <gtest/gtest.h>

#include <numeric>

#include "common/security/tests/TestCiphers.h"

TEST(Sha1, ProducesTheSameDigestAsOpenSsl)
{
    for (size_t size : {0, 1, 55, 56, 63, 64, 65, 119, 120, 128, 100000}) {
        ByteString message(size);
        std::iota(message.begin(), message.end(), uint8_t(0));
        for (size_t piece : {1, 13, 64, 100, 100000}) {
            ByteString digest(20);
            SHA1_CTX context;
            SHA1Init(&context);
            for (size_t at = 0; at < size; at += piece)
                SHA1Update(&context, message.data() + at, uint32_t(std::min(piece, size - at)));
            SHA1Final(digest.data(), &context);
            EXPECT_EQ(digest, sha1(message)) << size << " bytes in pieces of " << piece;
        }
    }
}

TEST(AntiReplayDigest, IsComputedFromCredentialsAndBothKeys)
{
    const ByteString requestKey = {0xA1, 0xB2, 0xC3, 0xD4};
    for (size_t length : {0, 9, 96}) {
        const std::string credentials(length, 'x');
        ByteString digest(20);
        ASSERT_EQ(generateAntiReplayHash(credentials.c_str(), uint32_t(length), requestKey.data(), digest.data()),
                  RM_STATUS_OK);
        EXPECT_EQ(digest, computeAntiReplayDigest(credentials, requestKey)) << length;
    }
}

TEST(AntiReplayDigest, RefusesCredentialsOfWrongLength)
{
    constexpr size_t MAX_LENGTH = 96;
    const std::string longest(MAX_LENGTH, 'x'), tooLong(MAX_LENGTH + 1, 'x'), farTooLong(5000, 'x');
    const struct {
        const std::string& credentials;
        uint32_t length;
    } cases[] = {{longest, 95}, {longest, 97}, {tooLong, 97}, {tooLong, 96}, {farTooLong, 5000}};
    for (const auto& row : cases) {
        const uint8_t requestKey[4] = {};
        ByteString digest(20, 0xEE);  // must not change
        EXPECT_EQ(generateAntiReplayHash(row.credentials.c_str(), row.length, requestKey, digest.data()),
                  RM_STATUS_ERROR_CREDENTIALS);
        EXPECT_EQ(digest, ByteString(20, 0xEE));
    }
}

TEST(AntiReplayDigestDeathTest, FailsWithoutTheStaticKey)
{
    testing::FLAGS_gtest_death_test_style = "threadsafe";
    const uint8_t requestKey[4] = {};
    uint8_t digest[20];
    EXPECT_EXIT(callWithoutKeysAndExit([&] { return generateAntiReplayHash("root", 4, requestKey, digest); }),
                testing::ExitedWithCode(RM_STATUS_ERROR_CREDENTIALS), "");
}
