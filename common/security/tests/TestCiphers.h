// Encrypts and decrypts texts and computes digests with OpenSSL, so that tests can check the results of our own
// functions.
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

// Encrypts or decrypts each block of 8 bytes separately, with standard triple-DES. RM_3DES_Crypt() differs from this if
// there are several blocks (see decryptWithOpenSsl()).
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

// Encrypts or decrypts with part 0, 1 or 2 of a key. Triple-DES with the same part in all three stages is single DES,
// because the second stage undoes the first one.
inline ByteString singleDes(const SecretKey& key, int part, int direction, const ByteString& input)
{
    SecretKey repeated;
    for (size_t i = 0; i < repeated.size(); ++i)
        repeated[i] = key[size_t(part) * 8 + i % 8];
    return tripleDes(repeated, direction, input);
}

// Decrypts data as RM_3DES_Crypt() does, but with OpenSSL. Up to three blocks of 8 bytes form a unit. The blocks of a
// unit are processed together, and exchange their halves between the stages.
inline ByteString decryptWithOpenSsl(const SecretKey& key, const ByteString& input)
{
    ByteString output;
    constexpr size_t BLOCK = 8, HALF_BLOCK = 4, MAX_UNIT = 3 * BLOCK;
    for (size_t at = 0; at < input.size(); at += MAX_UNIT) {
        ByteString unit(input.begin() + at, input.begin() + std::min(at + MAX_UNIT, input.size()));
        // Exchanges the second half of each block with the first half of the next block.
        const auto exchange = [&] {
            for (size_t next = BLOCK; next < unit.size(); next += BLOCK)
                std::swap_ranges(&unit[next - HALF_BLOCK], &unit[next], &unit[next]);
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

// Computes the digest that generateAntiReplayHash() must return for a request with a login.
inline ByteString computeAntiReplayDigest(const std::string& credentials, const ByteString& requestKey)
{
    const SecretKey staticKey = readSecretKey(ANTI_REPLAY_KEY);
    ByteString block(credentials.begin(), credentials.end());
    // The request key replaces the first four bytes of the static key, and four zeros follow.
    block.insert(block.end(), requestKey.begin(), requestKey.end());
    block.insert(block.end(), staticKey.begin() + 4, staticKey.end());
    block.insert(block.end(), 4, 0);
    ByteString message;
    constexpr int REPETITIONS = 1000;
    for (int i = 0; i < REPETITIONS; ++i)
        message.insert(message.end(), block.begin(), block.end());
    return sha1(message);
}

// Calls a function while the file with the keys is missing, and exits with its status. Run this in a new process,
// because a process keeps the keys that it has read.
template <typename Call>
[[noreturn]] void callWithoutKeysAndExit(Call call)
{
    rename(SECRET_SETTINGS_FILE, SECRET_SETTINGS_FILE ".away");
    const RM_STATUS status = call();
    rename(SECRET_SETTINGS_FILE ".away", SECRET_SETTINGS_FILE);
    _exit(int(status));
}
