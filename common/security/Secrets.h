// Reads secret keys from a settings file that only root and the management groups can read. The keys are hexadecimal
// texts.
//
// These keys are the same on all hosts that use secure management:
//
//   AntiReplayStaticKey: 24 bytes
//   CipherKey1, Credentials3DESKey, ChapRc4Key: 24 bytes each, three keys for triple-DES
//
// These keys are for adapters that accept only signed firmware:
//
//   DownloadKek1, DownloadKek2: 40 bytes each
//   DownloadKek1Params, DownloadKek2Params: 8 bytes each
#pragma once

#include <array>
#include <cstdint>
#include <span>

using SecretKey = std::array<uint8_t, 24>;

#define ANTI_REPLAY_KEY "AntiReplayStaticKey"
#define THIRD_CIPHER_KEY "CipherKey1"  // only for other programs that call RM_3DES_Crypt()
#define CREDENTIALS_CIPHER_KEY "Credentials3DESKey"
#define CHAP_CIPHER_KEY "ChapRc4Key"
#define DOWNLOAD_KEY "DownloadKek"  // append "1" or "2", the index of the key in gADL_KEK_Data (Signatures.cpp)

// Reads a key, and keeps it for later calls. Returns false if the key cannot be read, is malformed, or has another
// length. The next call then tries again.
bool getSecretKey(const char* name, std::span<uint8_t> key);
