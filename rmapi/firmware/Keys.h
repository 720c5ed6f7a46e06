// Keys for signed firmware. A signed file contains the name of the key that the adapter needs (KEK, key-encryption
// key). An adapter has one such key, and accepts the file only if it has the right key. These functions replace the key
// of the adapter with the key that a file needs.
//
// The caller must hold the semaphore of the port. Unless the comment of a function says otherwise, the functions return
// 0 after a success, RM_STATUS_ERROR_NOT_SUPPORTED if the adapter does not support the commands for keys, and
// KEY_FAILED after any other failure.
#pragma once

#include "rmapi/firmware/checks/Signatures.h"

// Replaces the adapter's key with the key that is called targetId. The keys have an order (see KekEntry in
// Signatures.h), and an adapter accepts only the key that follows its present key. So the function also sends all keys
// between these two keys. It reads the keys from the secrets of the installation.
uint32_t ProcessKek(uint32_t board, const char* targetId, int unused = 0);
// Sends one key to the adapter.
uint32_t SetDownloadKek(uint32_t board, const KekEntry* entry);
// Reads the name of the adapter's key. Before the call, *length is the size of idOut, which must be at least
// KEY_ID_SIZE, although the function writes only 64 bytes. Afterwards, *length is the length that the adapter reports.
uint32_t GetDownloadKekId(uint32_t board, char* idOut, uint32_t* length);
// Deletes the security data of the adapter. Normally, the adapter then restarts by itself. In this case, the function
// returns RM_STATUS_ERROR_DOWNLOAD_IN_PROGRESS, which is not a failure here. It returns RM_STATUS_OK if the adapter has
// not restarted, and still needs a reset.
uint32_t ZeroizeSecurityData(uint32_t board);

// These functions read the name of the key from a signed image or program, and call ProcessKek(), which sends this key
// to the adapter. They do not check the signature, because only the adapter can do this. The read position of the file
// must be at the first byte after the header, and does not change. If the image is signed, signedFlag becomes 1, and
// the caller must call ZeroizeSecurityData() after the download.
//
// If the adapter does not support the commands for keys, the functions return 0. If they do not find the name of a key
// in the image, they return IMAGE_NOT_SIGNED or another failure of the functions in Signatures.h.
uint32_t AuthenticateAWC(uint32_t board, FILE* file, const Aif_header* header, uint8_t* signedFlag);
uint32_t AuthenticatePRG(uint32_t board, FILE* file, const Image_header* header, uint8_t* signedFlag);
uint32_t AuthenticateFWC(uint32_t board, FILE* file, uint8_t* signedFlag);
