// How the console prints records, and how it finds the member that a command names.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "common/FormattedText.h"
#include "rmapi/cna/mal/MalRows.h"

// ---- Listings: sections of fields, whose values stand in one column

struct Field {
    Field(const char* label, std::string value) : label(label), value(std::move(value)) {}
    Field(const char* label, int32_t number) : Field(label, std::to_string(number)) {}
    Field(const char* label, const uint8_t (&address)[4]) : Field(label, malIpv4Text(address)) {}
    Field(const char* label, const uint8_t (&address)[6]) : Field(label, malMacText(address)) {}
    Field(const char* label, const MAL_IpAddress& address) : Field(label, address.v4) {}

    const char* label;
    std::string value;
};
using Fields = std::initializer_list<Field>;

// Beside ROWS: a member that a command can set, and one in another form than "%d".
#define SETTABLE(record, member)      \
    {                                 \
#member "*", (record)->member \
    }
#define SHOWN_AS(format, record, member)             \
    {                                                \
#member, formatText(format, (record)->member) \
    }

// The indents of fields.
constexpr size_t TOP_INDENT = 1, SECTION_INDENT = 2, SUBSECTION_INDENT = 3;

class Listing {
public:
    explicit Listing(std::string title) { text(std::move(title)); }

    Listing& text(std::string text);  // as it stands
    Listing& addFields(Fields fields, size_t indent = SECTION_INDENT);
    Listing& addSection(const std::string& heading, Fields fields, size_t indent = SECTION_INDENT);  // the heading by one less
    RM_STATUS print() const;                                                               // 0

private:
    struct Line {
        std::string start, value;
        bool isField;
    };
    std::vector<Line> m_lines;
};

// For the commands that take the number of an entry, or -1 for all.
bool isSelected(int32_t selector, uint32_t index);
RM_STATUS checkSelector(int32_t selector, uint32_t count);  // 6: there is no such entry

// ---- Members by their names

// Numbers are decimal, texts are cut to fit, addresses must be well-formed (21).
struct SettableMember {
    SettableMember(const char* name, int32_t& number);
    SettableMember(const char* name, uint8_t (&address)[4]);
    SettableMember(const char* name, uint8_t (&address)[6]);  // left alone for an empty text
    template <size_t N>
    SettableMember(const char* name, char (&text)[N]) : SettableMember(name, text, N)
    {
    }
    SettableMember(const char* name, char* text, size_t capacity);

    const char* name;
    std::function<RM_STATUS(const char* value)> set;
};

// The name in any case. 215: none has it.
RM_STATUS setMember(const char* name, const char* value, std::initializer_list<SettableMember> members);
int32_t parseDecimal(const char* text);
// An empty text leaves the address alone.
RM_STATUS parseAddressIfGiven(uint8_t (&address)[4], const char* text);
RM_STATUS parseAddressIfGiven(uint8_t (&address)[6], const char* text);

// A record of which nothing is written but what is set afterwards.
template <typename Record>
Record createUnchangedRecord()
{
    Record record;
    memset(static_cast<void*>(&record), 0xFF, sizeof record);
    return record;
}
