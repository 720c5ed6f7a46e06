// Reads the product data that the driver reports, and parses the list of programs that the adapter accepts.
#include <algorithm>
#include <cctype>
#include <cstring>
#include <string_view>

#include "common/TextPieces.h"
#include "rmapi/adapters/boards/ProductData.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/adapters/commands/Mailbox.h"

// Reads the product data (VPD) that the driver reports. The last parameter, the size of the record, is not used.
int TVXKDLGetVPD(int board, void* record, uint32_t)
{
    return GetVPDInfo(board, static_cast<KdlVpdInfo*>(record));
}

int HexToInt(char digit)
{
    if (digit <= '9')
        return digit - '0';
    // In ASCII, the small letters follow after 'Z'.
    return digit > 'Z' ? digit - 'a' + 10 : digit - 'A' + 10;
}

// Parses the hexadecimal number at the start of the text. Returns its lowest 8 bits.
static uint8_t parseHexByte(std::string_view text)
{
    uint8_t value = 0;
    for (size_t i = 0; i < text.size() && isxdigit(static_cast<unsigned char>(text[i])); ++i)
        value = uint8_t(value << 4 | HexToInt(text[i]));
    return value;
}

// The text has a form such as "T2:0X01,0X05 T3:0X07". ProductData.h explains it.
int checkVPDProgType(const char* programTypes, uint8_t type, uint8_t family)
{
    constexpr int CONTAINED = 0, NOT_CONTAINED = 1;
    constexpr size_t MAX_LENGTH = 256;
    std::string_view text(programTypes, strnlen(programTypes, MAX_LENGTH));
    takeToken(text, 'T');  // skip the text before the first entry
    while (!text.empty()) {
        std::string_view entry = takeToken(text, 'T');  // for example "2:0X01,0X05 "
        if (parseHexByte(takeToken(entry, ':')) != type)
            continue;
        while (!entry.empty()) {
            std::string_view number = takeToken(entry, ',');
            number.remove_prefix(number.starts_with("0X") ? 2 : 0);
            if (parseHexByte(number) == family)
                return CONTAINED;
        }
        return NOT_CONTAINED;
    }
    return NOT_CONTAINED;
}
