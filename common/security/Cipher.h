// Encrypts the passwords and other secrets in requests to remote hosts. Their agents expect triple-DES.
#pragma once

#include "RmTypes.h"

// The keys for RM_3DES_Crypt()
enum CipherKeyIndex {
    CIPHER_KEY_OTHER_PROGRAMS = 1,  // not used by this library, but other programs can call RM_3DES_Crypt() with it
    CIPHER_KEY_CREDENTIALS = 2,
    CIPHER_KEY_CHAP = 3,
};
enum CipherDirection { CIPHER_ENCRYPT = 0, CIPHER_DECRYPT = 1 };

constexpr size_t USER_FIELD_SIZE = 32;
constexpr size_t PASSWORD_FIELD_SIZE = 64;

// Encrypts or decrypts data. keyIndex is a CipherKeyIndex, and direction is a CipherDirection. input and output may be
// the same. Returns RM_STATUS_ERROR_ENCRYPTION if the length is not a multiple of 8, or if the key cannot be read.
RM_API RM_STATUS RM_3DES_Crypt(int keyIndex, int direction, uint32_t length, const uint8_t* input, uint8_t* output);

// Encrypts or decrypts the user and the password in place, in fields of USER_FIELD_SIZE and PASSWORD_FIELD_SIZE bytes.
// Returns RM_STATUS_OK, RM_STATUS_ERROR_CREDENTIALS if a text is missing or too long, or RM_STATUS_ERROR_ENCRYPTION.
RM_STATUS encryptCredentials(int direction, char* user, char* password);

constexpr uint32_t CHAP_SECRET_SIZE = 16;  // in bytes
// Pointers to the CHAP secrets in an iSCSI request. Each secret has CHAP_SECRET_SIZE bytes. A pointer is null if there
// is no such secret.
struct ChapSecrets {
    uint8_t* targetSecret;
    uint8_t* initiatorSecret;
};
// Encrypts or decrypts the secrets in place. Returns RM_STATUS_OK or RM_STATUS_ERROR_ENCRYPTION.
RM_STATUS encryptChapData(int direction, const ChapSecrets& secrets);

// Fills the buffer with random bytes from the kernel. Returns false if this fails.
bool fillWithRandomBytes(void* buffer, size_t size);
