// For tests: the system's ciphers and digests once more, put together from OpenSSL's.
#pragma once

#include <gtest/gtest.h>
#include <openssl/evp.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <string>
#include <vector>

#include "common/Settings.h"
#include "common/security/Cipher.h"
#include "common/security/Secrets.h"

using ByteString = std::vector<uint8_t>;

inline SecretKey readSecretKey(const char* name)
{
    SecretKey key{};
    EXPECT_TRUE(getSecretKey(name, key)) << name;
    return key;
}

// Plain triple-DES of each 8-byte block.
inline ByteString tripleDes(const SecretKey& key, int direction, const ByteString& input)
{
    ByteString output(input.size() + 8);
    int size = 0;
    EVP_CIPHER_CTX* context = EVP_CIPHER_CTX_new();
    EXPECT_TRUE(EVP_CipherInit(context, EVP_des_ede3_ecb(), key.data(), nullptr, direction == CIPHER_ENCRYPT));
    EVP_CIPHER_CTX_set_padding(context, 0);
    EXPECT_TRUE(EVP_CipherUpdate(context, output.data(), &size, input.data(), int(input.size())));
    EVP_CIPHER_CTX_free(context);
    output.resize(size_t(size));
    return output;
}

// Single DES under one third of a key: of three stages with the same key, two cancel out.
inline ByteString singleDes(const SecretKey& key, int third, int direction, const ByteString& input)
{
    SecretKey repeated;
    for (size_t i = 0; i < repeated.size(); ++i)
        repeated[i] = key[size_t(third) * 8 + i % 8];
    return tripleDes(repeated, direction, input);
}

// What hosts exchange: units of 24 bytes, then one of 16 or 8, whose blocks are mixed between the stages.
inline ByteString decryptUnits(const SecretKey& key, const ByteString& input)
{
    ByteString output;
    for (size_t at = 0; at < input.size(); at += 24) {
        ByteString unit(input.begin() + at, input.begin() + std::min(at + 24, input.size()));
        auto exchange = [&] {
            if (unit.size() >= 16)
                std::swap_ranges(&unit[4], &unit[8], &unit[8]);
            if (unit.size() == 24)
                std::swap_ranges(&unit[12], &unit[16], &unit[16]);
        };
        unit = singleDes(key, 2, CIPHER_DECRYPT, unit);
        exchange();
        unit = singleDes(key, 1, CIPHER_ENCRYPT, unit);
        exchange();
        unit = singleDes(key, 0, CIPHER_DECRYPT, unit);
        output.insert(output.end(), unit.begin(), unit.end());
    }
    return output;
}

inline ByteString sha1(const ByteString& message)
{
    ByteString digest(20);
    EXPECT_TRUE(EVP_Digest(message.data(), message.size(), digest.data(), nullptr, EVP_sha1(), nullptr));
    return digest;
}

// The digest of a secured request, over a message written out in full.
inline ByteString antiReplayDigest(const std::string& credentials, const ByteString& requestKey)
{
    const SecretKey staticKey = readSecretKey(ANTI_REPLAY_KEY);
    ByteString block(credentials.begin(), credentials.end());
    block.insert(block.end(), requestKey.begin(), requestKey.end());
    block.insert(block.end(), staticKey.begin() + 4, staticKey.end());
    block.insert(block.end(), 4, 0);
    ByteString message;
    for (int i = 0; i < 1000; ++i)
        message.insert(message.end(), block.begin(), block.end());
    return sha1(message);
}

// Ends the process with the status of a call that finds no keys. A process keeps the keys that it has read, so this is
// for a new one.
template <typename Call>
[[noreturn]] void exitWithoutKeys(Call call)
{
    rename(SECRET_SETTINGS_FILE, SECRET_SETTINGS_FILE ".away");
    const RM_STATUS status = call();
    rename(SECRET_SETTINGS_FILE ".away", SECRET_SETTINGS_FILE);
    _exit(int(status));
}
