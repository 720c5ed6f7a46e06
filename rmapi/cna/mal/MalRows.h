// Reads the properties of a node into the members of a record.
//
// A row consists of the name of a property, and the member that receives its value. A list contains rows with the same
// kind of values, and says what happens if one of them cannot be read. This example reads the text "Status" and three
// numbers:
//
//     return readProperties(MalNode(session) / "Connection0",
//                           {{MAL_TEXTS, {MEMBERS(connection, Status)}, MAL_IGNORE_FAILURE},
//                            {MAL_INTEGERS, {MEMBERS(connection, TCPMSS, SourcePortNumber), {"ID", connection->id}}}});
#pragma once

#include <optional>
#include <span>

#include "rmapi/cna/mal/MalNodes.h"
#include "rmapi/cna/mal/MalTexts.h"

// The value of a flag. MAL_STATE_UNKNOWN is only used for flags that are read. MAL_UNCHANGED is only used for flags
// that are written: it means "do not write this flag".
enum MalState : int32_t { MAL_DISABLED = 0, MAL_ENABLED = 1, MAL_STATE_UNKNOWN = 2, MAL_UNCHANGED = -1 };

// Makes rows for up to 24 members of a record, which have the same names as their properties. The preprocessor has no
// recursion. Instead, each MAL_SAME below makes it expand one more row.
// clang-format off
#define MEMBERS(record, ...) MAL_SCAN(MAL_SCAN(MAL_SCAN(MAL_SCAN(MAL_ROWS(record, __VA_ARGS__)))))
#define MAL_ROWS(record, member, ...) \
    {#member, (record)->member} __VA_OPT__(, MAL_MORE_ROWS MAL_PARENTHESES (record, __VA_ARGS__))
#define MAL_MORE_ROWS() MAL_ROWS
#define MAL_PARENTHESES ()
#define MAL_SCAN(...) MAL_SAME(MAL_SAME(MAL_SAME(MAL_SAME(MAL_SAME(__VA_ARGS__)))))
#define MAL_SAME(...) __VA_ARGS__
// clang-format on

// ---- Reading

// The kinds of values. The comments say which value a member receives if its property cannot be read.
//
// If the adapter is busy, the remaining properties of a list are not read. After other failures, they are read, and the
// list has the status of the last failure. But MAC addresses are read even if the adapter is busy, and a missing
// property "MACAddress" is not a failure.
enum MalPropertyKind {
    MAL_FLAGS,     // MAL_STATE_UNKNOWN; a missing flag is not a failure
    MAL_HEX,       // 0
    MAL_INTEGERS,  // 0
    MAL_IPV4S,     // 0.0.0.0
    MAL_IPV6S,     // MAL_NOT_AVAILABLE in MAL_Ipv6Address::text; MAL_Ipv6Address::bytes keeps its value
    MAL_MACS,      // zeros
    MAL_TEXTS,     // ""; but a few properties can be missing without a failure, and then have a default such as "n/a"
};

struct MalRow {
    template <typename Member>
    MalRow(const char* name, Member& member) : MalRow(name, &member, sizeof member)
    {
    }
    MalRow(const char* name, void* field, size_t width) : name(name), field(field), width(width) {}

    const char* name;
    void* field;
    size_t width;
};

// readProperties() reads several lists of properties, one after the other. Each list (a MalRowList) has one of these
// policies. It says what readProperties() does if a property of this list cannot be read.
enum MalFailurePolicy {
    MAL_STOP_ON_FAILURE,       // return the failure, and do not read the next lists
    MAL_RETURN_FIRST_FAILURE,  // read the next lists, and then return the first failure of all lists with this policy
    MAL_IGNORE_FAILURE,        // read the next lists, and do not return the failure
    MAL_STOP_IF_BUSY,          // like MAL_STOP_ON_FAILURE if the adapter is busy, otherwise like MAL_IGNORE_FAILURE
};

// Says how readProperties() changes the caller's record if a property of a MalRowList cannot be read. This has no
// effect if the policy of the list is to stop.
enum MalFallback {
    MAL_NO_FALLBACK,             // unread members have the default values of MalPropertyKind, such as 0 or ""
    MAL_FILL_WITH_ONES,          // set all bits of all members, even of those that have been read
    MAL_NOT_AVAILABLE_IF_EMPTY,  // replace empty texts by MAL_NOT_AVAILABLE
};

// A list of properties that have the same kind of values.
struct MalRowList {
    MalPropertyKind kind;
    std::initializer_list<MalRow> rows;
    MalFailurePolicy failurePolicy = MAL_STOP_ON_FAILURE;
    MalFallback fallback = MAL_NO_FALLBACK;
};

// Reads the properties of all lists into the members of the caller's record. If the node has not been found, returns
// the status of the search (MalNode::status()), and all members keep their values.
RM_STATUS readProperties(const MalNode& node, std::initializer_list<MalRowList> lists);
// Like readProperties(), but if the node has not been found, treats all properties as unreadable. So the members
// receive the values that the comments at MalPropertyKind describe.
RM_STATUS readPropertiesOrDefaults(const MalNode& node, std::initializer_list<MalRowList> lists);
// Like readPropertiesOrDefaults(), but reads only one list.
RM_STATUS readPropertiesOfKind(const MalNode& node, MalPropertyKind kind, std::span<const MalRow> rows);

// Programs outside this library use these functions to read properties of one kind. `field` must have 32 or 64 bits for
// numbers and flags, 4 bytes for IPv4 addresses, 6 bytes for MAC addresses, sizeof(MAL_Ipv6Address), or MAL_TEXT_SIZE
// for texts.
struct MAL_PropertyItem {
    const char* name;
    void* field;
};
using MAL_PropertyItem64 = MAL_PropertyItem;

RM_API RM_STATUS MAL_GetBoolProperties(int32_t node, uint32_t count, const MAL_PropertyItem* items);
RM_API RM_STATUS MAL_GetHexProperties(int32_t node, uint32_t count, const MAL_PropertyItem* items);
RM_API RM_STATUS MAL_GetHex64Properties(int32_t node, uint32_t count, const MAL_PropertyItem64* items);
RM_API RM_STATUS MAL_GetIntProperties(int32_t node, uint32_t count, const MAL_PropertyItem* items);
RM_API RM_STATUS MAL_GetInt64Properties(int32_t node, uint32_t count, const MAL_PropertyItem64* items);
RM_API RM_STATUS MAL_GetIpAddrProperties(int32_t node, uint32_t count, const MAL_PropertyItem* items);
RM_API RM_STATUS MAL_GetIpV6AddrProperties(int32_t node, uint32_t count, const MAL_PropertyItem* items);
RM_API RM_STATUS MAL_GetMacAddrProperties(int32_t node, uint32_t count, const MAL_PropertyItem* items);
RM_API RM_STATUS MAL_GetStringProperties(int32_t node, uint32_t count, const MAL_PropertyItem* items);

// ---- Writing

// The two texts that the service expects for a flag.
struct MalFlagWords {
    const char* yes;
    const char* no;

    const char* wordFor(bool value) const { return value ? yes : no; }
};
constexpr MalFlagWords MAL_YES_NO = {"yes", "no"};
constexpr MalFlagWords MAL_ENABLED_DISABLED = {"Enabled", "Disabled"};

struct MalFlag {
    const char* name;
    int32_t value;
};

// Pass this constant to writeFlagProperties() as `unchanged` if all flags must be written. A flag with the value
// MAL_UNCHANGED is then a failure, and is not skipped.
constexpr std::nullopt_t MAL_ALWAYS_WRITE = std::nullopt;

// Writes the flags in the given order, and stops at the first failure. Does not write a flag whose value is
// `unchanged`. Returns RM_STATUS_ERROR_PARAM_VALUE if a value is neither MAL_ENABLED, MAL_DISABLED nor `unchanged`.
RM_STATUS writeFlagProperties(const MalNode& node, MalFlagWords words, std::initializer_list<MalFlag> flags,
                              std::optional<int32_t> unchanged = MAL_UNCHANGED);
