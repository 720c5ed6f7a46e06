// Describes the contents of a report as data. Each kind of object, such as a port, has a table of fields. A view lists
// the fields of a row or an element, which can come from several tables.
//
//     inline constexpr Field sVMEntry[] = {{"VMMemory", MEMBER(RM_VM_INFO, memory), DECIMAL}, ...};
//     inline constexpr View VMHeader = {adapterName, portWwn, sVMEntry};
//
// Records identify a field by its address in memory. So a table that several files use must be "inline": otherwise each
// file would have its own copy.
#pragma once

#include <algorithm>
#include <cstring>
#include <optional>
#include <string>

#include "RmAttributes.h"
#include "rmapi/reports/records/Texts.h"

namespace report {

// The bytes of an attribute, or of a member of an API record. If a number has fewer bytes than its type, the missing
// bytes are 0.
class Value {
public:
    Value(const void* bytes, size_t size) : m_bytes(static_cast<const uint8_t*>(bytes), size) {}

    template <typename T>
    T as() const
    {
        T value{};
        memcpy(&value, m_bytes.data(), std::min(sizeof value, m_bytes.size()));
        return value;
    }
    uint32_t number() const { return as<uint32_t>(); }
    long long signedNumber() const { return m_bytes.size() < sizeof(int64_t) ? as<int32_t>() : as<int64_t>(); }
    std::string text() const { return {m_bytes.begin(), std::find(m_bytes.begin(), m_bytes.end(), 0)}; }
    std::span<const uint8_t> bytes() const { return m_bytes; }

private:
    std::span<const uint8_t> m_bytes;
};

// ---- Formats

// The text for a field. If it is std::nullopt, the field keeps the text that it already has.
using Text = std::optional<std::string>;

struct NamedNumber {
    int32_t number;
    const char* text;
};

// Converts a value to text.
struct Format {
    // The pattern for printf(), which formats all numbers that are not in namedNumbers. If the pattern contains no "%",
    // all these numbers get the same text.
    const char* pattern = "";
    std::initializer_list<NamedNumber> namedNumbers = {};
    uint32_t mask = ~0u;                // the bits of the number that are used
    Text (*function)(Value) = nullptr;  // if not null, converts the value, and the other members have no effect

    Text operator()(Value value) const;
};

constexpr Format formattedBy(Text (*function)(Value))
{
    return {.function = function};
}

constexpr Format masked(Format format, uint32_t mask)
{
    format.mask = mask;
    return format;
}

Text formatTextValue(Value value);
Text formatWwnValue(Value value);
Text formatIpAddress(Value value);  // the value is an RM_IP_INFO
Text formatPortSpeeds(Value value);
Text formatBitNumbers(Value value);
Text formatCounter(Value value);  // the value has 64 bits

inline constexpr Format TEXT = formattedBy(formatTextValue), WWN = formattedBy(formatWwnValue),
                        IP_ADDRESS = formattedBy(formatIpAddress), DECIMAL = {"%d"};
// The pairs after the pattern for printf() are numbers with a text of their own: ENABLED formats 0 as "Disabled", and
// all other numbers as "Enabled".
inline constexpr Format DECIMAL_IF_KNOWN = {"%d", {{-1, NOT_AVAILABLE}}};
inline constexpr Format ID_IF_KNOWN = {"%04X", {{-1, NOT_AVAILABLE}}};
inline constexpr Format ID_WITH_NEWLINE = {"%04X\n"};  // keep the line break: the texts of a report must not change
inline constexpr Format ENABLED = {"Enabled", {{0, "Disabled"}}};
inline constexpr Format YES_LOWER = {"yes", {{0, "no"}}}, YES_CAPITAL = {"Yes", {{0, "No"}}};
inline constexpr Format YES_UPPER = {"YES", {{0, "NO"}}};

// ---- Fields

// Where the value of a field comes from: an attribute with an optional fallback, or a member of an API record. A field
// without a source is set by other code.
struct Source {
    constexpr Source() = default;
    constexpr Source(RM_AttributeTag first, RM_AttributeTag fallback = {}) : tag(first), fallbackTag(fallback) {}
    constexpr Source(size_t memberOffset, size_t memberSize) : offset(memberOffset), size(memberSize) {}

    uint16_t tag = 0, fallbackTag = 0;
    size_t offset = 0, size = 0;
};

// MEMBER() returns the source for a member of an API record, and WHOLE() returns the source for a whole API record.
#define MEMBER(Type, member) Source(offsetof(Type, member), sizeof(std::declval<Type>().member))
#define WHOLE(Type) Source(0, sizeof(Type))

struct Field {
    const char* title;  // if empty, the label of the record is the title
    Source source = {};
    Format format = TEXT;
    const char* xmlName = nullptr;      // the name in the XML document, if it is not the title
    const char* missingText = nullptr;  // the text if the attribute block does not contain the attribute
};

// ---- Views

class Record;
using Condition = bool (*)(const Record&);

// The lists of child records that a record can have.
enum class List {
    none,
    hosts,
    adapters,
    // lists of an adapter
    fcPorts,  // Fibre Channel and FCoE ports
    iscsiPorts,
    nicPorts,
    qevList,
    profileList,
    // lists of a port
    comstarStatistics,
    driverParameters,
    pciData,
    flashContents,
    targets,
    dhchapConfigs,
    transceiver,
    vpdEntries,
    cnaCeeInfo,
    zozoviParams,
    loopMap,
    vports,
    vms,
    nicFunctions,
    virtualFunctions,
    logicalHbas,
    routes,
    arpEntries,
    isnsList,
    // lists of a target, a profile, or another record below a port or an adapter
    luns,
    portals,
    sessions,
    isnsServers,
    groups,
    activeProfile,
    configuredProfile,
    profilePorts,
};

// Selects fields of a table: all, one, or all from one title to another. A title that is not in the table is an error
// at compile time.
struct Fields {
    template <size_t N>
    constexpr Fields(const Field (&table)[N]) : fields(table)
    {
    }
    template <size_t N>
    consteval Fields(const Field (&table)[N], std::string_view first, std::string_view last = {})
    {
        const auto find = [&](std::string_view title) {
            size_t index = 0;
            while (table[index].title != title)
                ++index;
            return index;
        };
        fields = std::span(table).subspan(find(first), find(last.empty() ? first : last) - find(first) + 1);
    }

    // Returns these fields with another title. Use it for a single field.
    constexpr Fields as(const char* newName) const
    {
        Fields changed = *this;
        changed.name = newName;
        return changed;
    }
    // Returns these fields with a condition. If a record does not meet it, the XML document omits the fields, and the
    // CSV document shows the fallback text. Fields without a fallback text must be at the end of a row, because their
    // cells are omitted.
    constexpr Fields when(Condition newCondition, const char* newFallbackText = nullptr) const
    {
        Fields changed = *this;
        changed.condition = newCondition;
        changed.fallbackText = newFallbackText;
        return changed;
    }
    // Returns these fields with a list of child records. A row or an element then contains the fields once for each
    // child record in this list.
    constexpr Fields repeatedForEach(List records) const
    {
        Fields changed = *this;
        changed.list = records;
        return changed;
    }

    std::span<const Field> fields;
    const char* name = nullptr;
    Condition condition = nullptr;
    const char* fallbackText = nullptr;
    List list = List::none;
};

using View = std::initializer_list<Fields>;

// The field of records that contain only a label and a text. Documents show the label in place of the empty title.
inline constexpr Field LABELLED[] = {{""}};

}  // namespace report
