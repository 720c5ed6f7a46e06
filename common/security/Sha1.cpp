#include "common/security/Sha1.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "common/Bytes.h"
#include "common/Log.h"
#include "common/security/Secrets.h"

static constexpr size_t BLOCK_SIZE = sizeof SHA1_CTX::buffer;
static constexpr size_t LENGTH_POSITION = BLOCK_SIZE - sizeof(uint64_t);  // where the last block contains the length

void SHA1Init(SHA1_CTX* context)
{
    *context = {.state = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476, 0xC3D2E1F0}};
}

static void SHA1Transform(uint32_t state[5], const uint8_t block[64])
{
    uint32_t words[16];  // only the last 16 words of the message schedule are needed
    for (int i = 0; i < 16; ++i)
        words[i] = loadBe<uint32_t>(block + 4 * i);

    uint32_t a = state[0], b = state[1], c = state[2], d = state[3], e = state[4];
    auto twentyRounds = [&](int first, uint32_t constant, auto mix) {
#pragma GCC unroll 20  // doubles the speed, because the indexes of `words` become constants
        for (int i = first; i < first + 20; ++i) {
            uint32_t& word = words[i % 16];
            if (i >= 16)
                word = std::rotl(words[(i - 3) % 16] ^ words[(i - 8) % 16] ^ words[(i - 14) % 16] ^ word, 1);
            const uint32_t next = std::rotl(a, 5) + mix(b, c, d) + e + constant + word;
            e = d;
            d = c;
            c = std::rotl(b, 30);
            b = a;
            a = next;
        }
    };
    twentyRounds(0, 0x5A827999, [](uint32_t x, uint32_t y, uint32_t z) { return z ^ (x & (y ^ z)); });
    twentyRounds(20, 0x6ED9EBA1, [](uint32_t x, uint32_t y, uint32_t z) { return x ^ y ^ z; });
    twentyRounds(40, 0x8F1BBCDC, [](uint32_t x, uint32_t y, uint32_t z) { return (x & y) + (z & (x ^ y)); });
    twentyRounds(60, 0xCA62C1D6, [](uint32_t x, uint32_t y, uint32_t z) { return x ^ y ^ z; });

    state[0] += a;
    state[1] += b;
    state[2] += c;
    state[3] += d;
    state[4] += e;
}

static uint64_t getMessageLengthInBits(const SHA1_CTX& context)
{
    return uint64_t(context.count[1]) << 32 | context.count[0];
}

void SHA1Update(SHA1_CTX* context, const uint8_t* data, uint32_t length)
{
    size_t buffered = getMessageLengthInBits(*context) / 8 % BLOCK_SIZE;
    const uint64_t bits = getMessageLengthInBits(*context) + uint64_t(length) * 8;
    context->count[0] = uint32_t(bits);
    context->count[1] = uint32_t(bits >> 32);

    while (length) {
        if (buffered == 0 && length >= BLOCK_SIZE) {
            SHA1Transform(context->state, data);
            data += BLOCK_SIZE;
            length -= BLOCK_SIZE;
            continue;
        }
        const size_t part = std::min<size_t>(length, BLOCK_SIZE - buffered);
        memcpy(context->buffer + buffered, data, part);
        data += part;
        length -= part;
        buffered += part;
        if (buffered == BLOCK_SIZE) {
            SHA1Transform(context->state, context->buffer);
            buffered = 0;
        }
    }
}

void SHA1Final(uint8_t digest[20], SHA1_CTX* context)
{
    static constexpr uint8_t padding[BLOCK_SIZE] = {0x80};
    uint8_t length[sizeof(uint64_t)];
    storeBe(length, getMessageLengthInBits(*context));

    // The last block ends with the length of the message. Fill the space before it with the padding.
    const size_t buffered = getMessageLengthInBits(*context) / 8 % BLOCK_SIZE;
    const size_t end = buffered < LENGTH_POSITION ? LENGTH_POSITION : LENGTH_POSITION + BLOCK_SIZE;
    SHA1Update(context, padding, uint32_t(end - buffered));
    SHA1Update(context, length, sizeof length);

    for (int i = 0; i < 5; ++i)
        storeBe(digest + 4 * i, context->state[i]);
    explicit_bzero(context, sizeof *context);
}

RM_STATUS generateAntiReplayHash(const char* credentials, uint32_t length, const uint8_t requestKey[4],
                                 uint8_t digest[20])
{
    constexpr size_t MAX_CREDENTIALS_LENGTH = 96;
    constexpr size_t REQUEST_KEY_SIZE = 4;
    constexpr int REPETITIONS = 1000;

    const size_t used = strlen(credentials);
    if (used != length || used > MAX_CREDENTIALS_LENGTH) {
        trace(TRACE_SECURITY, "error: bad length for credentials passed in  = %d.\n", int(used));
        return RM_STATUS_ERROR_CREDENTIALS;
    }
    SecretKey staticKey;
    if (!getSecretKey(ANTI_REPLAY_KEY, staticKey))
        return RM_STATUS_ERROR_CREDENTIALS;

    // The request key overwrites the first bytes of the static key, but the block is as long as both keys together.
    // Remote hosts compute the digest in the same way.
    uint8_t block[MAX_CREDENTIALS_LENGTH + staticKey.size() + REQUEST_KEY_SIZE] = {};
    memcpy(block, credentials, used);
    memcpy(block + used, staticKey.data(), staticKey.size());
    memcpy(block + used, requestKey, REQUEST_KEY_SIZE);
    const size_t blockSize = used + staticKey.size() + REQUEST_KEY_SIZE;

    SHA1_CTX context;
    SHA1Init(&context);
    for (int i = 0; i < REPETITIONS; ++i)
        SHA1Update(&context, block, uint32_t(blockSize));
    SHA1Final(digest, &context);
    explicit_bzero(block, sizeof block);
    return RM_STATUS_OK;
}
