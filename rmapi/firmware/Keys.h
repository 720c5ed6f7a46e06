// The key that an adapter has to hold for signed firmware. The caller holds the port's semaphore.
//
// Results: 0; 2 the adapter does not know the commands; KEY_FAILED.
#pragma once

#include "rmapi/firmware/checks/Signatures.h"

// Gives the adapter the keys from its own up to this one, which the installation's secrets have to hold.
uint32_t ProcessKek(uint32_t board, const char* targetId, int unused = 0);
uint32_t SetDownloadKek(uint32_t board, const KekEntry* entry);
// idOut has room for *length bytes, at least KEY_ID_SIZE, and gets 64. The length is what the adapter claims.
uint32_t GetDownloadKekId(uint32_t board, char* idOut, uint32_t* length);
// It restarts the adapter: 189 when that is ready again, 0 when it still needs a reset.
uint32_t ZeroizeSecurityData(uint32_t board);

// Bring the adapter to the key of the image or program behind whose header the file stands, and stays. 0 also for an
// adapter without keys; results of findKeyBlock too. The flag is set when the security data are to be zeroized
// afterwards.
uint32_t AuthenticateAWC(uint32_t board, FILE* file, const Aif_header* header, uint8_t* signedFlag);
uint32_t AuthenticatePRG(uint32_t board, FILE* file, const Image_header* header, uint8_t* signedFlag);
uint32_t AuthenticateFWC(uint32_t board, FILE* file, uint8_t* signedFlag);
