#include "rmapi/cna/console/Listing.h"

#include <algorithm>

#include "common/Bytes.h"
#include "common/Log.h"
#include "rmapi/cna/console/Console.h"
#include "rmapi/cna/console/Routines.h"

// ---- Listings

Listing& Listing::addText(std::string text)
{
    m_lines.push_back({.start = std::move(text), .value = {}, .isField = false});
    return *this;
}

Listing& Listing::addFields(Fields fields, size_t indent)
{
    for (const Field& field : fields)
        m_lines.push_back({.start = std::string(indent, ' ') + field.label, .value = field.value, .isField = true});
    return *this;
}

Listing& Listing::addSection(const std::string& heading, Fields rows, size_t indent)
{
    // The heading begins one column to the left of its fields.
    const std::string headingIndent(indent - 1, ' ');
    return addText(headingIndent + heading + "\n").addFields(rows, indent);
}

RM_STATUS Listing::print() const
{
    // The "=" of all fields must be in the same column. This column depends on the longest field.
    size_t column = 0;
    for (const Line& line : m_lines)
        column = std::max(column, line.isField ? line.start.size() : 0);
    for (const Line& line : m_lines) {
        if (line.isField)
            rm_printf("%-*s = %s\n", int(column), line.start.c_str(), line.value.c_str());
        else
            rm_printf("%s", line.start.c_str());
    }
    return RM_STATUS_OK;
}

static constexpr int32_t ALL_ENTRIES = -1;

bool isSelected(int32_t selector, uint32_t index)
{
    return selector == ALL_ENTRIES || uint32_t(selector) == index;
}

RM_STATUS checkEntrySelector(int32_t selector, uint32_t count)
{
    return selector == ALL_ENTRIES || uint32_t(selector) < count ? RM_STATUS_OK : RM_STATUS_ERROR_ILLEGAL_INDEX;
}

void MALTST_PrintMacAddress(const uint8_t address[6])
{
    rm_printf("%s", formatMacAddress(address).c_str());
}

void MALTST_PrintIpAddress(const uint8_t address[4])
{
    rm_printf("%s", formatIpv4Address(address).c_str());
}

// ---- Addresses

namespace {
struct AddressFormat {
    size_t byteCount, minLength, maxLength;
    const char *separator, *allowedCharacters;
    int base;  // 10 if the numbers in the address are decimal, and 16 if they are hexadecimal
};
}  // namespace

static RM_STATUS parseIpOrMacAddress(uint8_t* address, const char* textOrNull, const AddressFormat& format)
{
    const std::string_view text = textOrNull ? textOrNull : "";
    if (text.size() < format.minLength || text.size() > format.maxLength ||
        text.find_first_not_of(format.allowedCharacters) != text.npos ||
        size_t(std::ranges::count(text, *format.separator)) != format.byteCount - 1)
        return RM_STATUS_ERROR_PARAM_VALUE;
    // splitText() skips empty pieces. So "10..0.10" has the right number of separators, but only three pieces.
    const std::vector<std::string> pieces = splitText(text, format.separator);
    for (const std::string& piece : pieces) {
        const unsigned long long number = strtoull(piece.c_str(), nullptr, format.base);
        if (number > UINT8_MAX)
            return RM_STATUS_ERROR_PARAM_VALUE;
        *address++ = uint8_t(number);
    }
    return pieces.size() == format.byteCount ? RM_STATUS_OK : RM_STATUS_ERROR_PARAM_VALUE;
}

RM_STATUS MAL_StrToIpAddress(uint8_t address[4], const char* text)
{
    return parseIpOrMacAddress(address, text,
                               {.byteCount = 4,
                                .minLength = 7,
                                .maxLength = 15,
                                .separator = ".",
                                .allowedCharacters = "0123456789.",
                                .base = 10});
}

RM_STATUS MAL_StrToMacAddress(uint8_t address[6], const char* text)
{
    return parseIpOrMacAddress(address, text,
                               {.byteCount = 6,
                                .minLength = 17,
                                .maxLength = 17,
                                .separator = "-",
                                .allowedCharacters = "0123456789abcdefABCDEF-",
                                .base = 16});
}

RM_STATUS parseAddressIfGiven(uint8_t (&address)[4], const char* text)
{
    return *text ? MAL_StrToIpAddress(address, text) : RM_STATUS_OK;
}

RM_STATUS parseAddressIfGiven(uint8_t (&address)[6], const char* text)
{
    return *text ? MAL_StrToMacAddress(address, text) : RM_STATUS_OK;
}

// ---- Setting members by their names

int32_t parseDecimal(const char* text)
{
    return int32_t(strtoll(text, nullptr, 10));
}

SettableMember::SettableMember(const char* name, int32_t& number)
    : name(name), set([&number](const char* value) {
          number = parseDecimal(value);
          return RM_STATUS_OK;
      })
{
}

SettableMember::SettableMember(const char* name, uint8_t (&address)[4])
    : name(name), set([&address](const char* value) { return MAL_StrToIpAddress(address, value); })
{
}

SettableMember::SettableMember(const char* name, uint8_t (&address)[6])
    : name(name), set([&address](const char* value) { return parseAddressIfGiven(address, value); })
{
}

SettableMember::SettableMember(const char* name, char* text, size_t capacity)
    : name(name), set([=](const char* value) {
          ByteWriter(text, capacity).text(value, capacity);
          return RM_STATUS_OK;
      })
{
}

RM_STATUS setMemberByName(const char* name, const char* value, std::initializer_list<SettableMember> members)
{
    for (const SettableMember& member : members)
        if (equalsAnyIgnoringCase(name, {member.name}))
            return member.set(value);
    return RM_STATUS_ERROR_BAD_PARAMETER_NAME;
}
