// Keys for signed firmware. An adapter accepts signed firmware only if it holds the key for which the file was signed.
// These functions bring the adapter to this key (KEK, key-encryption key). The caller holds the semaphore of the port.
//
// The functions return 0, RM_STATUS_ERROR_NOT_SUPPORTED if the adapter does not support the commands, or KEY_FAILED.
#pragma once

#include "rmapi/firmware/checks/Signatures.h"

// Gives the adapter all keys of the chain between its current key and the given key. The secrets of the installation
// must contain these keys.
uint32_t ProcessKek(uint32_t board, const char* targetId, int unused = 0);
uint32_t SetDownloadKek(uint32_t board, const KekEntry* entry);
// Reads the name of the adapter's key. idOut must have at least KEY_ID_SIZE bytes, and *length must say how many. The
// function writes 64 bytes to idOut. Afterwards *length is the length that the adapter reports.
uint32_t GetDownloadKekId(uint32_t board, char* idOut, uint32_t* length);
// Deletes the security data of the adapter, which then restarts. Returns RM_STATUS_ERROR_DOWNLOAD_IN_PROGRESS if the
// adapter is ready again, and RM_STATUS_OK if it still needs a reset.
uint32_t ZeroizeSecurityData(uint32_t board);

// These functions find the key for which an image or a program was signed, and bring the adapter to this key. The
// position of the file must be directly behind the header, and does not change. They return 0 also if the adapter does
// not support keys, and pass on the failures of findKeyBlock(). signedFlag becomes 1 if the image is signed: then the
// security data must be deleted after the download.
uint32_t AuthenticateAWC(uint32_t board, FILE* file, const Aif_header* header, uint8_t* signedFlag);
uint32_t AuthenticatePRG(uint32_t board, FILE* file, const Image_header* header, uint8_t* signedFlag);
uint32_t AuthenticateFWC(uint32_t board, FILE* file, uint8_t* signedFlag);
