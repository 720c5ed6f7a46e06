// SHA-1 (FIPS 180-4) and the digest that protects a secured request against being sent twice.
#pragma once

#include "RmTypes.h"

struct SHA1_CTX {
    uint32_t state[5];
    uint32_t count[2];  // message length in bits, low half first
    uint8_t buffer[64];
};

// A digest begins with SHA1Init, takes the message in pieces of any length and ends with SHA1Final, which wipes the
// context.
void SHA1Init(SHA1_CTX* context);
void SHA1Update(SHA1_CTX* context, const uint8_t* data, uint32_t length);
void SHA1Final(uint8_t digest[20], SHA1_CTX* context);

// credentials: user name and password, one behind the other; length: their length, at most 96. 0, or 165 and no digest:
// they are longer, have another length, or the host has no static key.
RM_STATUS generateAntiReplayHash(const char* credentials, uint32_t length, const uint8_t requestKey[4],
                                 uint8_t digest[20]);
