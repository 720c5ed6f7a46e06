// An adapter's vital product data (VPD).
#pragma once

#include "RmProductData.h"

// As CRM_GetVPD, without asking whether the port has any. 7 leaves the length alone.
RM_STATUS GetVPD(HBA_NAME port, uint8_t* buffer, uint32_t* length);
RM_API RM_STATUS CRM_ConvertVPD(uint8_t* data, int length);  // raw VPD to entries of key, length and data, in place
const uint8_t* GetNextVpdEntry(const uint8_t* position, char* key, uint32_t keySize, uint8_t* data, uint32_t dataSize);

// ---- The field-replaceable unit

struct FruField {
    char key[2];
    uint8_t length;
    uint16_t offset;  // in the image that adapters keep
    bool hasHalvesExchanged = false;
};
constexpr FruField FRU_FIRMWARE = {{'F', 'W'}, 36, 1030};  // that of a second chip stands behind it
// In the order of their entries.
constexpr FruField FRU_FIELDS[] = {
    {{'P', 'A'}, 128, 270}, {{'S', 'N'}, 12, 84, true}, {{'P', 'N'}, 12, 60},
    {{'M', 'N'}, 4, 96},    {{'D', 'M'}, 4, 107},       {{'U', 'U'}, 16, 159},
    {{'C', 'F'}, 1, 215},   {{'R', 'I'}, 1, 101},       {{'F', 'N'}, 12, 72},
    FRU_FIRMWARE,
};

// The entries of an image, and zeros behind them. length: the room, then RM_FRU_VPD_SIZE; 29 when it is less.
RM_STATUS convertFruImage(const uint8_t (&image)[RM_VPD_SIZE], uint8_t* buffer, uint32_t* length);
RM_API RM_STATUS CRM_ConvertFRUVPD(uint8_t* buffer, uint32_t* length);  // in place; 4 for a null pointer

// ---- What the driver tells

// Fills a KdlVpdInfo whose version is set; the status of the driver library.
int TVXKDLGetVPD(int board, void* record, uint32_t size);
int HexToInt(char digit);  // of a hexadecimal digit
// 0 when a VPD text such as "T2:0X01,0X05 T3:0X07" lists the value for the program type, else 1.
int checkVPDProgType(const char* programTypes, uint8_t type, uint8_t value);
