// Port and node names as sysfs writes them: "0x10000002d0f00001".
#include <cstdlib>
#include <cstring>
#include <string>

#include "common/Bytes.h"
#include "rmapi/adapters/Nvme.h"

int strWwn2HbaName(HBA_NAME* name, const char* text)
{
    constexpr size_t TOO_LONG = 24;
    constexpr size_t DIGITS = 16;
    *name = {};
    if (strnlen(text, TOO_LONG) == TOO_LONG || text[0] != '0' || (text[1] != 'x' && text[1] != 'X'))
        return 1;
    const std::string digits = text + 2;
    if (digits.size() < DIGITS || digits.find_first_not_of("0123456789abcdefABCDEF") != std::string::npos)
        return 1;
    storeBe<uint64_t>(name->wwn, strtoull(digits.substr(0, DIGITS).c_str(), nullptr, 16));
    return 0;
}
