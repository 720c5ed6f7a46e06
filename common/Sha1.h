// SHA-1 (FIPS 180-4) and the digest that protects a secured request against being sent twice.
#pragma once

#include <string_view>

#include "RmTypes.h"

struct SHA1_CTX {
    uint32_t state[5];
    uint32_t count[2];  // message length in bits, low half first
    uint8_t buffer[64];
};

void SHA1Init(SHA1_CTX* context);
void SHA1Update(SHA1_CTX* context, const uint8_t* data, uint32_t length);
void SHA1Final(uint8_t digest[20], SHA1_CTX* context);
void SHA1Transform(uint32_t state[5], const uint8_t block[64]);

// credentials: user name and password, one behind the other; length: their length, at most 96. 0 or 165.
RM_STATUS generateAntiReplayHash(const char* credentials, uint32_t length, const uint8_t requestKey[4],
                                 uint8_t digest[20]);
