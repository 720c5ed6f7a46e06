// Keys for signed firmware. An adapter has one key (KEK, key-encryption key), and accepts a signed file only if the
// file needs this key. These functions replace the key of the adapter.
//
// The caller must hold the semaphore of the port. Unless its comment says otherwise, a function returns 0 after a
// success, RM_STATUS_ERROR_NOT_SUPPORTED if the adapter does not support the commands for keys, and KEY_FAILED after
// any other failure.
#pragma once

#include "rmapi/firmware/checks/Signatures.h"

// Replaces the adapter's key with the key that is called targetId. An adapter accepts only the key that follows its
// present key (see KekEntry in Signatures.h). So the function also sends all keys between these two keys.
uint32_t ProcessKek(uint32_t board, const char* targetId, int unused = 0);
// Sends one key to the adapter.
uint32_t SetDownloadKek(uint32_t board, const KekEntry* entry);
// Reads the name of the adapter's key. Before the call, *length is the size of idOut, which must be at least
// KEY_ID_SIZE. Afterwards, it is the length that the adapter reports.
uint32_t GetDownloadKekId(uint32_t board, char* idOut, uint32_t* length);
// Deletes the security data of the adapter. Returns RM_STATUS_ERROR_DOWNLOAD_IN_PROGRESS, which is no failure here, if
// the adapter restarts by itself. Returns RM_STATUS_OK if the adapter still needs a reset.
uint32_t ZeroizeSecurityData(uint32_t board);

// These functions send the key that a signed image or program needs to the adapter. Only the adapter checks the
// signature. The read position of the file must be after the header, and does not change. If the image is signed,
// signedFlag becomes 1, and the caller must call ZeroizeSecurityData() after the download.
//
// The functions return 0 if the adapter does not support the commands for keys, and IMAGE_NOT_SIGNED or another failure
// of Signatures.h if they find no key.
uint32_t AuthenticateAWC(uint32_t board, FILE* file, const Aif_header* header, uint8_t* signedFlag);
uint32_t AuthenticatePRG(uint32_t board, FILE* file, const Image_header* header, uint8_t* signedFlag);
uint32_t AuthenticateFWC(uint32_t board, FILE* file, uint8_t* signedFlag);
