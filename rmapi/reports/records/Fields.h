// What a report knows of a thing is a table of fields: where each value comes from, how it is written and what the two
// documents call it. A view puts fields of several tables into the order of a row or an element.
//
//     inline constexpr Field sVMEntry[] = {{"VMMemory", MEMBER(RM_VM_INFO, memory), DECIMAL}, ...};
//     inline constexpr View VMHeader = {adapterName, portWwn, sVMEntry};
//
// A field is known by its address, so tables that several files use are "inline".
#pragma once

#include <algorithm>
#include <cstring>
#include <optional>
#include <string>

#include "RmAttributes.h"
#include "rmapi/reports/records/Texts.h"

namespace report {

// The bytes of one attribute or member. There may be fewer than its kind has.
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

using Text = std::optional<std::string>;  // nothing: the field stays as it is

struct NamedNumber {
    int32_t number;
    const char* text;
};

// The word for the number, else the number in the pattern, which may be a plain text. Or a function.
struct Format {
    const char* pattern = "";
    std::initializer_list<NamedNumber> namedNumbers = {};
    uint32_t mask = ~0u;
    Text (*write)(Value) = nullptr;

    Text operator()(Value value) const;
};

constexpr Format custom(Text (*write)(Value))
{
    return {.write = write};
}

constexpr Format masked(Format format, uint32_t mask)
{
    format.mask = mask;
    return format;
}

Text asText(Value value);
Text asWwn(Value value);
Text asIpAddress(Value value);  // of an RM_IP_INFO
Text asSpeeds(Value value);
Text asBitNumbers(Value value);
Text asCounter(Value value);  // of 64 bits

inline constexpr Format TEXT = custom(asText), WWN = custom(asWwn), IP_ADDRESS = custom(asIpAddress), DECIMAL = {"%d"};
inline constexpr Format DECIMAL_IF_KNOWN = {"%d", {{-1, NOT_AVAILABLE}}};
inline constexpr Format ID_IF_KNOWN = {"%04X", {{-1, NOT_AVAILABLE}}};
inline constexpr Format ID_WITH_NEWLINE = {"%04X\n"};
inline constexpr Format ENABLED = {"Enabled", {{0, "Disabled"}}};
inline constexpr Format YES_LOWER = {"yes", {{0, "no"}}}, YES_CAPITAL = {"Yes", {{0, "No"}}};
inline constexpr Format YES_UPPER = {"YES", {{0, "NO"}}};

// ---- Fields

// An attribute, a member of a record of the API, or nothing: then code sets the field.
struct Source {
    constexpr Source() = default;
    constexpr Source(RM_AttributeTag first, RM_AttributeTag fallback = {}) : tag(first), fallbackTag(fallback) {}
    constexpr Source(size_t memberOffset, size_t memberSize) : offset(memberOffset), size(memberSize) {}

    uint16_t tag = 0, fallbackTag = 0;
    size_t offset = 0, size = 0;
};

#define MEMBER(Type, member) Source(offsetof(Type, member), sizeof(std::declval<Type>().member))
#define WHOLE(Type) Source(0, sizeof(Type))

struct Field {
    const char* title;  // empty: the label of its record
    Source source = {};
    Format format = TEXT;
    const char* xmlName = nullptr;  // where it differs
    const char* missingText = nullptr;  // for a block that lacks the attribute
};

// ---- Views

class Record;
using Condition = bool (*)(const Record&);

// The kinds of records that hang from others.
enum class List {
    none,
    hosts,
    adapters,
    // of an adapter
    fcPorts,  // FCoE ports too
    iscsiPorts,
    nicPorts,
    qevList,
    profileList,
    // of a port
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
    // further down
    luns,
    portals,
    sessions,
    isnsServers,
    groups,
    activeProfile,
    configuredProfile,
    profilePorts,
};

// Neighbours in a table: all of it, one field, or those from one title to another. A wrong title does not compile.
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

    // One field under another name.
    constexpr Fields as(const char* otherName) const
    {
        Fields changed = *this;
        changed.name = otherName;
        return changed;
    }
    // Else they are left out; a CSV row has the text in their cells, if one is given.
    constexpr Fields when(Condition holds, const char* text = nullptr) const
    {
        Fields changed = *this;
        changed.condition = holds;
        changed.fallbackText = text;
        return changed;
    }
    // Once for each record of the list.
    constexpr Fields ofEach(List records) const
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

// The one field of records that are no more than a label and a text.
inline constexpr Field LABELLED[] = {{""}};

}  // namespace report
