// The forms in which reports write names, addresses and numbers.
#pragma once

#include <span>
#include <string>
#include <string_view>

#include "RmIscsiNetwork.h"

namespace report {

inline constexpr char NA[] = "n/a", NOT_AVAILABLE[] = "Not Available";

std::string printed(const char* format, ...) __attribute__((format(printf, 1, 2)));

// Bytes as pairs of upper-case digits.
std::string hexPairs(const void* bytes, size_t count, char separator);
std::string wwnText(const HBA_NAME& name);
std::string macText(const HBA_NAME& name);
// The same into a buffer; -1 without one, or when it has less than three bytes for each.
int parseToHexString(const void* bytes, uint16_t count, char* text, uint16_t size, char separator);
// The other way, from "02-D0-F0-51-00-10" or from eight pairs with ":" or blanks. 1 and zeros for any other text.
int CreateHBAName(HBA_NAME& name, const char* text);

std::string setPortSpeed(uint32_t speeds);  // a mask of the HBA API

struct Temperatures {
    unsigned current, warning, alarm;
};
Temperatures HBAINFO_GetTempThresholds(uint32_t word);

std::string ipAddr2String(const RM_IP_INFO& info);    // IPv6 in four groups of eight digits
std::string MAC2String(const _RM_MAC_INFO& address);  // in lower case
// Bytes as decimal numbers. 1 when the text, with its end, would not fit the capacity and ends early.
int intArray2String(std::span<const uint8_t> bytes, std::string& text, std::string_view separator, size_t capacity);
// The numbers of the bits that are set, such as "0,3,5". 1 and nothing for more than eight bits.
int CreateBitmap(std::string& text, uint32_t bits);

size_t RemoveJunkCharacters(std::string& text);  // all but printable ASCII becomes blanks; gives the length

// For callers that keep texts in buffers.
void setValueFromChar(const char* from, char* to);
void CharFromWChar(const char* from, char* to, size_t maxLength);  // the end comes behind so many characters
char* IntToWChar(int32_t number, char (&text)[12]);

}  // namespace report
