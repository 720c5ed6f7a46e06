// Triple-DES as the agents of other hosts expect it, and the secrets that travel enciphered in requests.
#pragma once

#include "RmTypes.h"

enum CipherKeyIndex { CIPHER_KEY_THIRD = 1, CIPHER_KEY_CREDENTIALS = 2, CIPHER_KEY_CHAP = 3 };
enum CipherDirection { CIPHER_ENCRYPT = 0, CIPHER_DECRYPT = 1 };

constexpr size_t USER_FIELD_SIZE = 32;
constexpr size_t PASSWORD_FIELD_SIZE = 64;

// The length is a multiple of 8; output may be input. 0 or 176.
RM_API RM_STATUS RM_3DES_Crypt(int keyIndex, int direction, uint32_t length, const uint8_t* input, uint8_t* output);

// Works on the 32-byte user field and the 64-byte password field in place. Enciphering takes texts and fills the rest
// of the fields at random. 0, 165 or 176.
RM_STATUS encryptCredentials(int direction, char* user, char* password);

// The CHAP secrets of an iSCSI request; where they stand in the record is known to the record's owner.
struct ChapSecrets {
    uint8_t* targetSecret;  // 16 bytes, or null when the record carries none
    uint8_t* initiatorSecret;
};
RM_STATUS encryptChapData(int direction, const ChapSecrets& secrets);

// Bytes from the system's random source.
bool fillWithRandomBytes(void* buffer, size_t size);
