// The keys that all hosts share which exchange secured requests: hexadecimal texts in a settings file that only root
// and the management groups can read.
//
//   AntiReplayStaticKey:  24 bytes
//   CipherKey1, Credentials3DESKey, ChapRc4Key:  24 bytes each (triple-DES K1, K2, K3)
//
// And those that adapters need for signed firmware:
//
//   DownloadKek1, DownloadKek2:  40 bytes each
//   DownloadKek1Params, DownloadKek2Params:  8 bytes each
#pragma once

#include <array>
#include <cstdint>
#include <span>

using SecretKey = std::array<uint8_t, 24>;

#define ANTI_REPLAY_KEY "AntiReplayStaticKey"
#define THIRD_CIPHER_KEY "CipherKey1"
#define CREDENTIALS_CIPHER_KEY "Credentials3DESKey"
#define CHAP_CIPHER_KEY "ChapRc4Key"
#define DOWNLOAD_KEY "DownloadKek"  // and its number

// Read at the first use and kept. False when the file or the key is missing or malformed; a later call tries again.
bool getSecretKey(const char* name, std::span<uint8_t> key);
