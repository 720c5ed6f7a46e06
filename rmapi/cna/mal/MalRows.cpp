#include "rmapi/cna/mal/MalRows.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "common/Bytes.h"

// ---- Store a text in a member

static void storeNumberInCallerRecord(const MalRow& row, uint64_t number)
{
    // The processor is little-endian. So the first row.width bytes of the number are its low bytes.
    ByteWriter(row.field, row.width).bytes(&number, std::min(row.width, sizeof number));
}

// Stores a text and a terminating zero in the caller's record, in the member `row.field`. If the text is too long, it
// is cut so that the zero still fits.
static void storeTextInMember(const MalRow& row, std::string_view text)
{
    ByteWriter(row.field, row.width).text(text, std::min(row.width, text.size() + 1));
}

static MalState parseFlag(const std::string& text)
{
    // "CEE" and "CIN" are the two values of the property "DCBXMode": two variants of the DCBX protocol.
    if (equalsAnyIgnoringCase(text, {"yes", "enabled", "true", "CEE"}))
        return MAL_ENABLED;
    return equalsAnyIgnoringCase(text, {"no", "disabled", "false", "CIN"}) ? MAL_DISABLED : MAL_STATE_UNKNOWN;
}

// Stores a hexadecimal number in the member. If the text is not a number, for example "N/A", the member keeps its
// value.
static void parseAndStoreHexNumber(const MalRow& row, const std::string& text)
{
    char* end = nullptr;
    const uint64_t number = strtoull(text.c_str(), &end, 16);
    if (end != text.c_str())
        storeNumberInCallerRecord(row, number);
}

static uint64_t parseInteger(std::string_view name, const std::string& text)
{
    // "ETO" and "DefaultETO" are time-outs. A time-out that is not available has the value NO_TIME_OUT, and not 0.
    constexpr uint64_t NO_TIME_OUT = 0x0FFFFFFF;
    const bool isNotAvailable = text.starts_with("N/");  // the service returns "N/A"
    if (isNotAvailable)
        return name == "ETO" || name == "DefaultETO" ? NO_TIME_OUT : 0;
    return strtoull(text.c_str(), nullptr, 10);  // also parses negative numbers, and counters of 64 bits
}

// Stores 0.0.0.0 if the text does not begin with a digit, or has fewer than four parts.
static void parseAndStoreIpv4Address(const MalRow& row, const std::string& text)
{
    const std::vector<std::string> parts = splitText(text, ".");
    const bool isAddress = parts.size() >= MAL_IPV4_BYTES && text[0] >= '0' && text[0] <= '9';
    ByteWriter out(row.field, row.width);
    for (size_t i = 0; i < MAL_IPV4_BYTES; ++i)
        out.u8(isAddress ? uint8_t(strtoul(parts[i].c_str(), nullptr, 10)) : 0);
}

static void parseAndStoreIpv6Address(const MalRow& row, const std::string& text)
{
    MAL_Ipv6Address address;
    copyText(address.text, text);
    MAL_IPv6_StrToBin(std::string(address.text).data(), address.bytes);  // passes a copy, because the text can be cut
    if (isIpv6AddressAllZeros(address.bytes))
        copyText(address.text, MAL_NOT_AVAILABLE);
    ByteWriter(row.field, row.width).raw(address);
}

// Returns RM_STATUS_ERROR if the text has fewer than six parts.
static RM_STATUS parseAndStoreMacAddress(const MalRow& row, const std::string& text)
{
    const std::vector<std::string> parts = splitText(text, "-:");
    if (parts.size() < MAL_MAC_BYTES)
        return RM_STATUS_ERROR;
    ByteWriter out(row.field, row.width);
    for (size_t i = 0; i < MAL_MAC_BYTES; ++i)
        out.u8(uint8_t(malParseLeadingHex(parts[i].substr(0, 2))));
    return RM_STATUS_OK;
}

static RM_STATUS parseAndStoreInMember(MalPropertyKind kind, const MalRow& row, const std::string& text)
{
    switch (kind) {
        case MAL_FLAGS:
            storeNumberInCallerRecord(row, parseFlag(text));
            break;
        case MAL_HEX:
            parseAndStoreHexNumber(row, text);
            break;
        case MAL_INTEGERS:
            storeNumberInCallerRecord(row, parseInteger(row.name, text));
            break;
        case MAL_IPV4S:
            parseAndStoreIpv4Address(row, text);
            break;
        case MAL_IPV6S:
            parseAndStoreIpv6Address(row, text);
            break;
        case MAL_MACS:
            return parseAndStoreMacAddress(row, text);
        case MAL_TEXTS:
            storeTextInMember(row, text);
            break;
    }
    return RM_STATUS_OK;
}

// ---- Properties that cannot be read

// Some adapters do not have these properties. If a property is missing, its member receives the text in this table.
static constexpr struct {
    std::string_view name;
    const char* text;
} DEFAULT_TEXTS[] = {{"LogicalLinkStatus", "n/a"},
                     {"LUNSize", MAL_NOT_AVAILABLE},
                     {"BlockSize", MAL_NOT_AVAILABLE},
                     {"PortSpeed", MAL_NOT_AVAILABLE},
                     {"PortMaxSpeed", MAL_NOT_AVAILABLE}};

// Returns the text that a property has if it cannot be read, or null if the property is not in DEFAULT_TEXTS.
static const char* findDefaultTextOfProperty(std::string_view name)
{
    for (const auto& defaultText : DEFAULT_TEXTS)
        if (defaultText.name == name)
            return defaultText.text;
    return nullptr;
}

// Returns true if a read can succeed without this property. `name` can be null for all kinds except MAL_TEXTS and
// MAL_MACS.
static bool isOptionalProperty(MalPropertyKind kind, const char* name)
{
    // The property "MACAddress" can be missing. Callers recognise this by the address 0.
    return kind == MAL_FLAGS || (kind == MAL_TEXTS && findDefaultTextOfProperty(name)) ||
           (kind == MAL_MACS && strcmp(name, "MACAddress") == 0);
}

// Stores the value for a property that cannot be read (see MalPropertyKind).
static void storeDefaultInCallerRecord(MalPropertyKind kind, const MalRow& row)
{
    switch (kind) {
        case MAL_FLAGS:
            storeNumberInCallerRecord(row, MAL_STATE_UNKNOWN);
            break;
        case MAL_IPV6S:
            copyText(static_cast<MAL_Ipv6Address*>(row.field)->text, MAL_NOT_AVAILABLE);
            break;
        case MAL_TEXTS: {
            const char* defaultText = findDefaultTextOfProperty(row.name);
            storeTextInMember(row, defaultText ? defaultText : "");
            break;
        }
        default:
            memset(row.field, 0, row.width);
    }
}

// ---- Lists and groups

RM_STATUS readPropertiesOfKind(const MalNode& node, MalPropertyKind kind, std::span<const MalRow> rows)
{
    RM_STATUS lastFailure = RM_STATUS_OK;
    std::string text;
    for (const MalRow& row : rows) {
        const RM_STATUS status = node.get(row.name, text);
        if (status == RM_STATUS_OK) {
            // Only a malformed MAC address is a failure. It ends the function at once, and the remaining members keep
            // their values.
            if (const RM_STATUS malformed = parseAndStoreInMember(kind, row, text))
                return malformed;
            continue;
        }
        // If the adapter is busy, flags and MAC addresses receive the default value, and all other members keep their
        // values. Only MAC addresses are still read after this. The reason for these differences is not known.
        const bool isBusy = status == RM_STATUS_ERROR_HBA_BUSY;
        const bool keepsValue = isBusy && kind != MAL_FLAGS && kind != MAL_MACS;
        const bool isLastRead = isBusy && kind != MAL_MACS;
        if (!keepsValue)
            storeDefaultInCallerRecord(kind, row);
        if (isLastRead)
            return status;
        if (!isOptionalProperty(kind, row.name))
            lastFailure = status;
    }
    return lastFailure;
}

// Changes the members of a list that could not be read completely (see MalFallback).
static void storeFallbackValues(const MalRowList& list)
{
    for (const MalRow& row : list.rows) {
        if (list.fallback == MAL_FILL_WITH_ONES)
            memset(row.field, 0xFF, row.width);
        else if (list.fallback == MAL_NOT_AVAILABLE_IF_EMPTY && !*static_cast<char*>(row.field))
            storeTextInMember(row, MAL_NOT_AVAILABLE);
    }
}

RM_STATUS readPropertiesOrDefaults(const MalNode& node, std::initializer_list<MalRowList> lists)
{
    RM_STATUS firstFailure = RM_STATUS_OK;
    for (const MalRowList& list : lists) {
        const RM_STATUS status = readPropertiesOfKind(node, list.kind, list.rows);
        if (status == RM_STATUS_OK)
            continue;
        if (list.failurePolicy == MAL_STOP_ON_FAILURE ||
            (list.failurePolicy == MAL_STOP_IF_BUSY && status == RM_STATUS_ERROR_HBA_BUSY))
            return status;
        storeFallbackValues(list);
        if (list.failurePolicy == MAL_RETURN_FIRST_FAILURE && !firstFailure)
            firstFailure = status;
    }
    return firstFailure;
}

// Like readPropertiesOrDefaults(), but if the node has not been found, nothing in the caller's record changes.
RM_STATUS readProperties(const MalNode& node, std::initializer_list<MalRowList> lists)
{
    return node.status() ? node.status() : readPropertiesOrDefaults(node, lists);
}

// Reads properties of the same kind into members that all have `width` bytes.
static RM_STATUS readPropertiesOfSize(int32_t node, MalPropertyKind kind, size_t width, uint32_t count,
                                      const MAL_PropertyItem* items)
{
    std::vector<MalRow> rows;
    for (const MAL_PropertyItem& item : std::span(items, count))
        rows.emplace_back(item.name, item.field, width);
    return readPropertiesOfKind(MalNode(node), kind, rows);
}

RM_STATUS MAL_GetBoolProperties(int32_t node, uint32_t count, const MAL_PropertyItem* items)
{
    return readPropertiesOfSize(node, MAL_FLAGS, sizeof(int32_t), count, items);
}

RM_STATUS MAL_GetHexProperties(int32_t node, uint32_t count, const MAL_PropertyItem* items)
{
    return readPropertiesOfSize(node, MAL_HEX, sizeof(uint32_t), count, items);
}

RM_STATUS MAL_GetHex64Properties(int32_t node, uint32_t count, const MAL_PropertyItem64* items)
{
    return readPropertiesOfSize(node, MAL_HEX, sizeof(uint64_t), count, items);
}

RM_STATUS MAL_GetIntProperties(int32_t node, uint32_t count, const MAL_PropertyItem* items)
{
    return readPropertiesOfSize(node, MAL_INTEGERS, sizeof(int32_t), count, items);
}

RM_STATUS MAL_GetInt64Properties(int32_t node, uint32_t count, const MAL_PropertyItem64* items)
{
    return readPropertiesOfSize(node, MAL_INTEGERS, sizeof(int64_t), count, items);
}

RM_STATUS MAL_GetIpAddrProperties(int32_t node, uint32_t count, const MAL_PropertyItem* items)
{
    return readPropertiesOfSize(node, MAL_IPV4S, MAL_IPV4_BYTES, count, items);
}

RM_STATUS MAL_GetIpV6AddrProperties(int32_t node, uint32_t count, const MAL_PropertyItem* items)
{
    return readPropertiesOfSize(node, MAL_IPV6S, sizeof(MAL_Ipv6Address), count, items);
}

RM_STATUS MAL_GetMacAddrProperties(int32_t node, uint32_t count, const MAL_PropertyItem* items)
{
    return readPropertiesOfSize(node, MAL_MACS, MAL_MAC_BYTES, count, items);
}

RM_STATUS MAL_GetStringProperties(int32_t node, uint32_t count, const MAL_PropertyItem* items)
{
    return readPropertiesOfSize(node, MAL_TEXTS, MAL_TEXT_SIZE, count, items);
}

// ---- Writing

RM_STATUS writeFlagProperties(const MalNode& node, MalFlagWords words, std::initializer_list<MalFlag> flags,
                              std::optional<int32_t> unchanged)
{
    if (node.status())
        return node.status();
    for (const MalFlag& flag : flags) {
        if (flag.value == unchanged)
            continue;  // the caller does not want to write this flag
        if (flag.value != MAL_ENABLED && flag.value != MAL_DISABLED)
            return RM_STATUS_ERROR_PARAM_VALUE;
        if (const RM_STATUS failed = node.set(flag.name, words.wordFor(flag.value)))
            return failed;
    }
    return RM_STATUS_OK;
}
