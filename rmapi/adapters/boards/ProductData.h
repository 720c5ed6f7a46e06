// Reads the vital product data (VPD) of adapters,
// and converts them into the entries that the public API returns; see RmProductData.h.
#pragma once

#include "RmProductData.h"

// Like CRM_GetVPD() (PortProductData.h), but does not check first whether the port has VPD. If the buffer is too small
// for the raw data, returns RM_STATUS_ERROR_MORE_DATA and does not change *length.
RM_STATUS GetVPD(HBA_NAME port, uint8_t* buffer, uint32_t* length);
// Replaces raw VPD in the buffer by entries that consist of a key, a length and a text.
RM_API RM_STATUS CRM_ConvertVPD(uint8_t* data, int length);
// Copies the entry at this position, and returns the next position, or null at the end or if a buffer is too small:
// `key` needs 4 bytes, and `data` 256.
const uint8_t* GetNextVpdEntry(const uint8_t* position, char* key, uint32_t keySize, uint8_t* data, uint32_t dataSize);

// ---- Field-replaceable unit (FRU)

// A field in the FRU image, which the adapter stores. Each field becomes an entry of the converted data.
struct FruField {
    char key[2];
    uint8_t length;
    uint16_t offset;                  // in the image
    bool hasHalvesExchanged = false;  // the image contains the second half of the text before the first half
};
// The firmware version. If the adapter has a second chip, the version of that chip follows in the image.
constexpr FruField FRU_FIRMWARE = {{'F', 'W'}, 36, 1030};
// All fields, in the order in which the converted data contain them.
constexpr FruField FRU_FIELDS[] = {
    {{'P', 'A'}, 128, 270}, {{'S', 'N'}, 12, 84, true}, {{'P', 'N'}, 12, 60},
    {{'M', 'N'}, 4, 96},    {{'D', 'M'}, 4, 107},       {{'U', 'U'}, 16, 159},
    {{'C', 'F'}, 1, 215},   {{'R', 'I'}, 1, 101},       {{'F', 'N'}, 12, 72},
    FRU_FIRMWARE,
};

// Converts an FRU image into entries of a key, a length of 1 byte and a text, followed by zeros. Sets *length, the
// size of the buffer, to RM_FRU_VPD_SIZE. Returns RM_STATUS_ERROR_SMALL_BUFFER if the buffer is smaller.
RM_STATUS convertFruImageToVpdEntries(const uint8_t (&image)[RM_VPD_SIZE], uint8_t* buffer, uint32_t* length);
// Like convertFruImageToVpdEntries(), but with only one buffer: it contains the FRU image before the call, and the
// entries after the call.
RM_API RM_STATUS CRM_ConvertFRUVPD(uint8_t* buffer, uint32_t* length);

// ---- Product data that the driver reports

// Reads the VPD that the driver reports. The record is a KdlVpdInfo, in which the caller has set the version. Returns
// the status of the driver library.
int TVXKDLGetVPD(int board, void* record, uint32_t size);
// Does not check whether the character is a hexadecimal digit.
int HexToInt(char digit);
// Checks whether an adapter accepts a program for its flash. In the text from the VPD, "T2:0X01,0X05 T3:0X07" means
// type 2 for the families 1 and 5, and type 3 for the family 7. Returns 0 if the adapter accepts the program, otherwise
// 1.
int checkVPDProgType(const char* programTypes, uint8_t type, uint8_t family);
