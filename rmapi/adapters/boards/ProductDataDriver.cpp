// What the driver reports of the product data, and the list of programs in it that fit the adapter.
#include <algorithm>
#include <cctype>
#include <cstring>
#include <string_view>

#include "common/TextPieces.h"
#include "rmapi/adapters/boards/ProductData.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/adapters/commands/Mailbox.h"

int TVXKDLGetVPD(int board, void* record, uint32_t)
{
    return GetVPDInfo(board, static_cast<KdlVpdInfo*>(record));
}

int HexToInt(char digit)
{
    if (digit <= '9')
        return digit - '0';
    return digit > 'Z' ? digit - 'a' + 10 : digit - 'A' + 10;
}

// The last two of the hexadecimal digits that the text begins with.
static uint8_t readByte(std::string_view text)
{
    uint8_t value = 0;
    for (size_t i = 0; i < text.size() && isxdigit(static_cast<unsigned char>(text[i])); ++i)
        value = uint8_t(value << 4 | HexToInt(text[i]));
    return value;
}

int checkVPDProgType(const char* programTypes, uint8_t type, uint8_t value)
{
    constexpr size_t LIMIT = 256;
    std::string_view text(programTypes, strnlen(programTypes, LIMIT));
    takeToken(text, 'T');
    while (!text.empty()) {  // an entry, such as "2:0X01,0X05 "
        std::string_view entry = takeToken(text, 'T');
        if (readByte(takeToken(entry, ':')) != type)
            continue;
        while (!entry.empty()) {
            std::string_view number = takeToken(entry, ',');
            number.remove_prefix(number.starts_with("0X") ? 2 : 0);
            if (readByte(number) == value)
                return 0;
        }
        return 1;
    }
    return 1;
}
