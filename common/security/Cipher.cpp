// Implements DES as FIPS 46-3 describes it. The standard numbers the bits from 1, and bit 1 is the most significant
// one. The tables below use these numbers.
#include "common/security/Cipher.h"

#include <sys/random.h>

#include <array>
#include <bit>
#include <cerrno>
#include <cstring>
#include <utility>

#include "common/Bytes.h"
#include "common/Log.h"
#include "common/security/Secrets.h"

namespace {

constexpr int ROUNDS = 16;
constexpr int BOXES = 8;
constexpr size_t BLOCK_SIZE = 8;
constexpr size_t MAX_BLOCKS = 3;  // how many blocks are encrypted together, see RM_tripleDes()

using RoundKey = std::array<uint8_t, BOXES>;  // 6 bits for each substitution box
using DesKey = std::array<RoundKey, ROUNDS>;
using TripleKey = std::array<DesKey, 3>;

constexpr uint8_t KEY_CHOICE_1[] = {57, 49, 41, 33, 25, 17, 9,  1,  58, 50, 42, 34, 26, 18, 10, 2,  59, 51, 43,
                                    35, 27, 19, 11, 3,  60, 52, 44, 36, 63, 55, 47, 39, 31, 23, 15, 7,  62, 54,
                                    46, 38, 30, 22, 14, 6,  61, 53, 45, 37, 29, 21, 13, 5,  28, 20, 12, 4};
constexpr uint8_t KEY_CHOICE_2[] = {14, 17, 11, 24, 1,  5,  3,  28, 15, 6,  21, 10, 23, 19, 12, 4,
                                    26, 8,  16, 7,  27, 20, 13, 2,  41, 52, 31, 37, 47, 55, 30, 40,
                                    51, 45, 33, 48, 44, 49, 39, 56, 34, 53, 46, 42, 50, 36, 29, 32};
constexpr uint8_t KEY_SHIFTS[ROUNDS] = {1, 1, 2, 2, 2, 2, 2, 2, 1, 2, 2, 2, 2, 2, 2, 1};

constexpr uint8_t PERMUTATION[] = {16, 7, 20, 21, 29, 12, 28, 17, 1,  15, 23, 26, 5,  18, 31, 10,
                                   2,  8, 24, 14, 32, 27, 3,  9,  19, 13, 30, 6,  22, 11, 4,  25};

// Each line contains one substitution box. A box has four rows, and each row is one number here: it consists of 16
// values with 4 bits each.
constexpr uint64_t SUBSTITUTION[BOXES][4] = {
    {0xE4D12FB83A6C5907, 0x0F74E2D1A6CB9538, 0x41E8D62BFC973A50, 0xFC8249175B3EA06D},
    {0xF18E6B34972DC05A, 0x3D47F28EC01A69B5, 0x0E7BA4D158C6932F, 0xD8A13F42B67C05E9},
    {0xA09E63F51DC7B428, 0xD709346A285ECBF1, 0xD6498F30B12C5AE7, 0x1AD069874FE3B52C},
    {0x7DE3069A1285BC4F, 0xD8B56F03472C1AE9, 0xA690CB7DF13E5284, 0x3F06A1D8945BC72E},
    {0x2C417AB6853FD0E9, 0xEB2C47D150FA3986, 0x421BAD78F9C5630E, 0xB8C71E2D6F09A453},
    {0xC1AF92680D34E75B, 0xAF427C9561DE0B38, 0x9EF528C3704A1DB6, 0x432C95FABE17608D},
    {0x4B2EF08D3C975A61, 0xD0B7491AE35C2F86, 0x14BDC37EAF680592, 0x6BD814A7950FE23C},
    {0xD2846FB1A93E50C7, 0x1FD8A374C56B0E92, 0x7B419CE206ADF358, 0x21E74A8DFC90356B},
};

// Returns the bits that the table lists, in this order. The table counts the `width` bits of the value from the left:
// bit 1 is the highest bit.
template <size_t N>
constexpr uint64_t permuteBits(uint64_t value, int width, const uint8_t (&table)[N])
{
    uint64_t result = 0;
    for (uint8_t bit : table)
        result = (result << 1) | ((value >> (width - bit)) & 1);
    return result;
}

// The output of each substitution box for each input, after the permutation.
constexpr auto BOX_OUTPUT = [] {
    std::array<std::array<uint32_t, 64>, BOXES> output{};
    for (int box = 0; box < BOXES; ++box)
        for (uint32_t input = 0; input < 64; ++input) {
            // The first and the last of the six input bits select the row, and the other four select the column.
            const uint32_t row = (input >> 4 & 2) | (input & 1);
            const uint32_t column = input >> 1 & 15;
            const uint32_t value = SUBSTITUTION[box][row] >> (60 - 4 * column) & 15;
            output[box][input] = uint32_t(permuteBits(value << (28 - 4 * box), 32, PERMUTATION));
        }
    return output;
}();

// Computes the round keys of a DES key. Decryption uses them in reverse order.
DesKey RM_DesKey(const uint8_t* key, int direction)
{
    constexpr uint32_t HALF_MASK = (1 << 28) - 1;  // each half has 28 bits
    const uint64_t chosen = permuteBits(loadBe<uint64_t>(key), 64, KEY_CHOICE_1);
    uint32_t left = uint32_t(chosen >> 28);
    uint32_t right = chosen & HALF_MASK;

    DesKey schedule;
    for (int round = 0; round < ROUNDS; ++round) {
        const int shift = KEY_SHIFTS[round];
        left = (left << shift | left >> (28 - shift)) & HALF_MASK;
        right = (right << shift | right >> (28 - shift)) & HALF_MASK;
        const uint64_t bits = permuteBits(uint64_t(left) << 28 | right, 56, KEY_CHOICE_2);
        RoundKey& roundKey = schedule[direction == CIPHER_ENCRYPT ? round : ROUNDS - 1 - round];
        // Each box gets six of the 48 bits. Box 0 gets the highest ones.
        for (int box = 0; box < BOXES; ++box)
            roundKey[box] = bits >> (42 - 6 * box) & 63;
    }
    return schedule;
}

TripleKey RM_desTripleKey(const SecretKey& key, int direction)
{
    // Triple-DES encrypts with the first key, decrypts with the second one, and encrypts with the third one.
    const uint8_t *first = key.data(), *second = first + BLOCK_SIZE, *third = second + BLOCK_SIZE;
    if (direction == CIPHER_ENCRYPT)
        return {RM_DesKey(first, CIPHER_ENCRYPT), RM_DesKey(second, CIPHER_DECRYPT), RM_DesKey(third, CIPHER_ENCRYPT)};
    return {RM_DesKey(third, CIPHER_DECRYPT), RM_DesKey(second, CIPHER_ENCRYPT), RM_DesKey(first, CIPHER_DECRYPT)};
}

// Exchanges bits between two words: the bits of `lower` that the mask selects, and the bits of `upper` that are `shift`
// places further left.
void exchangeBits(uint32_t& upper, uint32_t& lower, int shift, uint32_t mask)
{
    // XOR with the difference turns the bits of one word into those of the other.
    const uint32_t difference = ((upper >> shift) ^ lower) & mask;
    lower ^= difference;
    upper ^= difference << shift;
}

// Encrypts or decrypts one block, which consists of two halves, with DES.
void RM_DesBase(const DesKey& key, uint32_t& left, uint32_t& right)
{
    // the initial permutation
    exchangeBits(left, right, 4, 0x0F0F0F0F);
    exchangeBits(left, right, 16, 0x0000FFFF);
    exchangeBits(right, left, 2, 0x33333333);
    exchangeBits(right, left, 8, 0x00FF00FF);
    exchangeBits(left, right, 1, 0x55555555);

    for (const RoundKey& roundKey : key) {
        // The input of each box consists of four bits of the right half, and of the next bit on each side.
        uint32_t mixed = left;
        for (int box = 0; box < BOXES; ++box)
            mixed ^= BOX_OUTPUT[box][(std::rotl(right, 4 * box + 5) & 63) ^ roundKey[box]];
        left = std::exchange(right, mixed);
    }
    std::swap(left, right);

    // the inverse of the initial permutation
    exchangeBits(left, right, 1, 0x55555555);
    exchangeBits(right, left, 8, 0x00FF00FF);
    exchangeBits(right, left, 2, 0x33333333);
    exchangeBits(left, right, 16, 0x0000FFFF);
    exchangeBits(left, right, 4, 0x0F0F0F0F);
}

// Encrypts or decrypts one to three blocks with triple-DES. Several blocks are mixed between the stages, because the
// agents expect this: the right half of each block is exchanged with the left half of the next block.
void RM_tripleDes(const TripleKey& key, size_t blocks, const uint8_t* input, uint8_t* output)
{
    uint32_t halves[2 * MAX_BLOCKS];
    for (size_t i = 0; i < 2 * blocks; ++i)
        halves[i] = loadBe<uint32_t>(input + 4 * i);

    auto exchangeNeighbours = [&] {
        for (size_t i = 1; i + 1 < 2 * blocks; i += 2)
            std::swap(halves[i], halves[i + 1]);
    };
    auto runStage = [&](const DesKey& stageKey) {
        for (size_t i = 0; i < 2 * blocks; i += 2)
            RM_DesBase(stageKey, halves[i], halves[i + 1]);
    };
    runStage(key[0]);
    exchangeNeighbours();
    runStage(key[1]);
    exchangeNeighbours();
    runStage(key[2]);

    for (size_t i = 0; i < 2 * blocks; ++i)
        storeBe(output + 4 * i, halves[i]);
}

const char* getCipherKeyName(int keyIndex)
{
    switch (keyIndex) {
        case CIPHER_KEY_OTHER_PROGRAMS:
            return THIRD_CIPHER_KEY;  // only for programs that call the exported function RM_3DES_Crypt() themselves
        case CIPHER_KEY_CREDENTIALS:
            return CREDENTIALS_CIPHER_KEY;
        case CIPHER_KEY_CHAP:
            return CHAP_CIPHER_KEY;
        default:
            return nullptr;
    }
}

RM_STATUS encryptOrDecryptInPlace(int keyIndex, int direction, void* data, uint32_t size)
{
    uint8_t* bytes = static_cast<uint8_t*>(data);
    return RM_3DES_Crypt(keyIndex, direction, size, bytes, bytes);
}

// Fills the bytes after the text of a field with random data. So the encrypted field looks different each time.
void randomizeBytesAfterText(char* field, size_t size)
{
    const size_t end = strlen(field) + 1;
    if (!fillWithRandomBytes(field + end, size - end))
        memset(field + end, 0, size - end);
}

}  // namespace

RM_STATUS RM_3DES_Crypt(int keyIndex, int direction, uint32_t length, const uint8_t* input, uint8_t* output)
{
    if (length % BLOCK_SIZE != 0) {
        trace(TRACE_DETAIL, "error: encryption/decryption must be on 8 byte boundary; length = %d.\n", int(length));
        return RM_STATUS_ERROR_ENCRYPTION;
    }
    const char* name = getCipherKeyName(keyIndex);
    if (!name) {
        trace(TRACE_DETAIL, "RM_Encrypt: Error: bad key index passed into routine.\n");
        return RM_STATUS_ERROR_ENCRYPTION;
    }
    SecretKey secret;
    if (!getSecretKey(name, secret))
        return RM_STATUS_ERROR_ENCRYPTION;

    // Unlike standard triple-DES, RM_tripleDes() exchanges data between neighbouring blocks. So it must get up to
    // MAX_BLOCKS blocks in one call.
    const TripleKey key = RM_desTripleKey(secret, direction);
    for (size_t remaining = length / BLOCK_SIZE; remaining;) {
        const size_t blocks = remaining < MAX_BLOCKS ? remaining : MAX_BLOCKS;
        RM_tripleDes(key, blocks, input, output);
        input += blocks * BLOCK_SIZE;
        output += blocks * BLOCK_SIZE;
        remaining -= blocks;
    }
    return RM_STATUS_OK;
}

// Despite its name, this function also decrypts, if direction is CIPHER_DECRYPT.
RM_STATUS encryptCredentials(int direction, char* user, char* password)
{
    const bool isEncrypting = direction == CIPHER_ENCRYPT;
    if (!user || !password)
        return RM_STATUS_ERROR_CREDENTIALS;
    if (isEncrypting) {
        if (strnlen(user, USER_FIELD_SIZE) == USER_FIELD_SIZE ||
            strnlen(password, PASSWORD_FIELD_SIZE) == PASSWORD_FIELD_SIZE)
            return RM_STATUS_ERROR_CREDENTIALS;
        randomizeBytesAfterText(user, USER_FIELD_SIZE);
        randomizeBytesAfterText(password, PASSWORD_FIELD_SIZE);
    }
    RM_STATUS status = encryptOrDecryptInPlace(CIPHER_KEY_CREDENTIALS, direction, user, USER_FIELD_SIZE);
    if (status == RM_STATUS_OK)
        status = encryptOrDecryptInPlace(CIPHER_KEY_CREDENTIALS, direction, password, PASSWORD_FIELD_SIZE);
    if (status != RM_STATUS_OK)
        trace(isEncrypting ? TRACE_DETAIL : TRACE_SECURITY, "error: back from call to %s credentials, status  = %x.\n",
              isEncrypting ? "encrypt" : "decrypt", status);

    return status;
}

// Despite its name, this function also decrypts, if direction is CIPHER_DECRYPT.
RM_STATUS encryptChapData(int direction, const ChapSecrets& secrets)
{
    const std::pair<uint8_t*, const char*> fields[] = {{secrets.targetSecret, "target"},
                                                       {secrets.initiatorSecret, "initiator"}};
    for (auto [secret, owner] : fields) {
        if (!secret)
            continue;
        if (RM_STATUS status = encryptOrDecryptInPlace(CIPHER_KEY_CHAP, direction, secret, CHAP_SECRET_SIZE)) {
            trace(TRACE_DETAIL, "error: back from call to encrypt chap %s secret, status  = %x.\n", owner, status);
            return status;
        }
    }
    return RM_STATUS_OK;
}

bool fillWithRandomBytes(void* buffer, size_t size)
{
    for (uint8_t* to = static_cast<uint8_t*>(buffer); size;) {
        const ssize_t got = getrandom(to, size, 0);
        if (got < 0 && errno == EINTR)
            continue;
        if (got < 0)
            return false;
        to += got;
        size -= size_t(got);
    }
    return true;
}
