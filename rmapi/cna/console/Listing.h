// Prints records on the console, and sets members of records by their names.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "common/FormattedText.h"
#include "rmapi/cna/mal/MalRows.h"

// ---- Listings: sections with fields. All values of a listing are in the same column.

struct Field {
    Field(const char* label, std::string value) : label(label), value(std::move(value)) {}
    Field(const char* label, int32_t number) : Field(label, std::to_string(number)) {}
    Field(const char* label, const uint8_t (&address)[4]) : Field(label, formatIpv4Address(address)) {}
    Field(const char* label, const uint8_t (&address)[6]) : Field(label, formatMacAddress(address)) {}
    Field(const char* label, const MAL_IpAddress& address) : Field(label, address.v4) {}

    const char* label;
    std::string value;
};
using Fields = std::initializer_list<Field>;

// These macros create a Field for one member of a record; MEMBERS creates several. WITH_ASTERISK marks a member that a
// command can set. SHOWN_AS formats a number, for example with "0x%x".
// clang-format off
#define WITH_ASTERISK(record, member) {#member "*", (record)->member}
#define SHOWN_AS(format, record, member) {#member, formatText(format, (record)->member)}
// clang-format on

// The number of spaces before a field.
constexpr size_t TOP_INDENT = 1, SECTION_INDENT = 2, SUBSECTION_INDENT = 3;

class Listing {
public:
    explicit Listing(std::string title) { addText(std::move(title)); }

    Listing& addText(std::string text);
    Listing& addFields(Fields fields, size_t indent = SECTION_INDENT);
    // Adds a heading and the fields below it. The heading begins one column to the left of the fields.
    Listing& addSection(const std::string& heading, Fields fields, size_t indent = SECTION_INDENT);
    RM_STATUS print() const;  // always returns RM_STATUS_OK

private:
    struct Line {
        std::string start;  // the label of a field, or a whole text
        std::string value;  // the value of a field; empty for a text
        bool isField;
    };
    std::vector<Line> m_lines;
};

// A selector chooses the entries that a command prints. It is the index of one entry, or -1 for all entries.
bool isSelected(int32_t selector, uint32_t index);
// Returns RM_STATUS_ERROR_ILLEGAL_INDEX if `selector` is neither -1 nor the index of one of `count` entries.
RM_STATUS checkEntrySelector(int32_t selector, uint32_t count);

// ---- Setting members by their names

// A member of a record that a command can set. `set` reads numbers as decimal, cuts texts that are too long, and
// returns RM_STATUS_ERROR_PARAM_VALUE for an invalid address.
struct SettableMember {
    SettableMember(const char* name, int32_t& number);
    SettableMember(const char* name, uint8_t (&address)[4]);
    SettableMember(const char* name, uint8_t (&address)[6]);  // an empty value does not change the address
    template <size_t N>
    SettableMember(const char* name, char (&text)[N]) : SettableMember(name, text, N)
    {
    }
    SettableMember(const char* name, char* text, size_t capacity);

    const char* name;
    std::function<RM_STATUS(const char* value)> set;
};

// Sets the member with this name. The comparison ignores upper and lower case. Returns
// RM_STATUS_ERROR_BAD_PARAMETER_NAME if no member has this name.
RM_STATUS setMemberByName(const char* name, const char* value, std::initializer_list<SettableMember> members);
int32_t parseDecimal(const char* text);
// The next two functions parse an address. If the text is empty, the address keeps its value.
RM_STATUS parseAddressIfGiven(uint8_t (&address)[4], const char* text);
RM_STATUS parseAddressIfGiven(uint8_t (&address)[6], const char* text);

// Returns a record whose members are all MAL_UNCHANGED. The caller sets only the members that must change. When the
// record is written, all other settings keep their values.
template <typename Record>
Record createRecordThatChangesNothing()
{
    Record record;
    memset(static_cast<void*>(&record), 0xFF, sizeof record);
    return record;
}
