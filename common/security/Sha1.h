// Computes SHA-1 digests (FIPS 180-4), and the digest in requests of secure management.
#pragma once

#include "RmTypes.h"

struct SHA1_CTX {
    uint32_t state[5];
    uint32_t count[2];  // length of the message in bits; count[0] contains the low 32 bits
    uint8_t buffer[64];
};

// To compute a digest, call SHA1Init(), then SHA1Update() for each part of the message, and at last SHA1Final().
// SHA1Final() also clears the context.
void SHA1Init(SHA1_CTX* context);
void SHA1Update(SHA1_CTX* context, const uint8_t* data, uint32_t length);
void SHA1Final(uint8_t digest[20], SHA1_CTX* context);

// Computes the digest that prevents a recorded request from being sent again. `credentials` is the user name followed
// by the password, at most 96 characters. Returns RM_STATUS_ERROR_CREDENTIALS if the length is wrong, or if
// AntiReplayStaticKey is missing.
RM_STATUS generateAntiReplayHash(const char* credentials, uint32_t length, const uint8_t requestKey[4],
                                 uint8_t digest[20]);
