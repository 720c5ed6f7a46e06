// Formats names, addresses and numbers for reports.
#pragma once

#include <span>
#include <string>
#include <string_view>

#include "RmIscsiNetwork.h"

namespace report {

inline constexpr char NA[] = "n/a", NOT_AVAILABLE[] = "Not Available";

// Formats a text like sprintf(), but always with a decimal point, whatever the locale of the program is.
std::string formatText(const char* format, ...) __attribute__((format(printf, 1, 2)));

// Formats bytes as pairs of upper-case hexadecimal digits, with the separator between the pairs, such as "02:D0:F0".
std::string formatHexPairs(const void* bytes, size_t count, char separator);
std::string formatNameAsWwn(const HBA_NAME& name);
std::string formatNameAsMac(const HBA_NAME& name);
// Like formatHexPairs(), but writes to the buffer `text` of `size` bytes. Returns 0, or -1 if the buffer is null or has
// fewer than three bytes for each pair.
int parseToHexString(const void* bytes, uint16_t count, char* text, uint16_t size, char separator);
// Parses a MAC address such as "02-D0-F0-51-00-10", or a WWN with ":" or blanks between its pairs of digits. Returns 0.
// If the text is not valid, returns 1 and a name of zeros.
int CreateHBAName(HBA_NAME& name, const char* text);

// Formats one or more speeds, which are bits of the HBA API, such as "8 16 Gbit/sec".
std::string setPortSpeed(uint32_t speeds);

struct Temperatures {
    unsigned current, warning, alarm;
};
Temperatures HBAINFO_GetTempThresholds(uint32_t word);  // unpacks the value of the attribute HBATemperature

std::string ipAddr2String(const RM_IP_INFO& info);    // IPv6 addresses as four groups of eight digits
std::string MAC2String(const _RM_MAC_INFO& address);  // in lower-case digits
// Formats bytes as decimal numbers with the separator between them. Returns 0. Returns 1 if the text and its
// terminating zero exceed the capacity; then the text is incomplete.
int intArray2String(std::span<const uint8_t> bytes, std::string& text, std::string_view separator, size_t capacity);
// Lists the numbers of the bits that are set, such as "0,3,5". Returns 0. If a bit above bit 7 is set, returns 1, and
// the text is empty.
int CreateBitmap(std::string& text, uint32_t bits);

// Replaces all characters except for printable ASCII by blanks. Returns the length of the text.
size_t RemoveJunkCharacters(std::string& text);

// These functions write a text or a number to a buffer of the caller, which needs space for a terminating zero. Despite
// their names, the functions do not use wchar_t.
void setValueFromChar(const char* from, char* to);
void CharFromWChar(const char* from, char* to, size_t maxLength);
char* IntToWChar(int32_t number, char (&text)[12]);

}  // namespace report
