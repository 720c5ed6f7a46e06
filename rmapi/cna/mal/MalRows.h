// Properties as rows: a name and the member that it fills, whose width comes from its type. Rows of one kind form a
// list, which also says what its failure does; a group is a node and its lists.
//
//     return readGroup(MalNode(session) / "Connection0",
//                      {{MAL_TEXTS, {ROWS(connection, Status)}, MAL_IGNORE},
//                       {MAL_INTEGERS, {ROWS(connection, TCPMSS, SourcePortNumber), {"ID", connection->id}}}});
#pragma once

#include <optional>
#include <span>

#include "rmapi/cna/mal/MalNodes.h"
#include "rmapi/cna/mal/MalTexts.h"

// A flag as it is read (never MAL_UNCHANGED) or to be written (never MAL_STATE_UNKNOWN).
enum MalState : int32_t { MAL_DISABLED = 0, MAL_ENABLED = 1, MAL_STATE_UNKNOWN = 2, MAL_UNCHANGED = -1 };

// Rows for up to 24 members that are named as their properties. Each scan of the preprocessor unfolds one more.
// clang-format off
#define ROWS(record, ...) MAL_SCAN(MAL_SCAN(MAL_SCAN(MAL_SCAN(MAL_ROWS(record, __VA_ARGS__)))))
#define MAL_ROWS(record, member, ...) \
    {#member, (record)->member} __VA_OPT__(, MAL_MORE_ROWS MAL_PARENTHESES (record, __VA_ARGS__))
#define MAL_MORE_ROWS() MAL_ROWS
#define MAL_PARENTHESES ()
#define MAL_SCAN(...) MAL_SAME(MAL_SAME(MAL_SAME(MAL_SAME(MAL_SAME(__VA_ARGS__)))))
#define MAL_SAME(...) __VA_ARGS__
// clang-format on

// ---- Reading

// What a member gets when its property cannot be read stands behind each. A busy adapter ends a list; another failure
// lets it go on, and the last one is its status.
enum MalPropertyKind {
    MAL_FLAGS,     // MAL_STATE_UNKNOWN, and no failure
    MAL_HEX,       // 0
    MAL_INTEGERS,  // 0
    MAL_IPV4S,     // 0.0.0.0
    MAL_IPV6S,     // the text MAL_NOT_AVAILABLE
    MAL_MACS,      // zeros, and no failure for "MACAddress"; busy is a failure like others
    MAL_TEXTS,     // empty; a few have a word of their own, and no failure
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

enum MalFailurePolicy {
    MAL_STOP_ON_FAILURE,       // the group ends with it
    MAL_RETURN_FIRST_FAILURE,  // the group goes on, and ends with the first of these
    MAL_IGNORE_FAILURE,
    MAL_STOP_IF_BUSY,  // the group ends with a busy adapter, and ignores the rest
};

// What all members of a list get when it fails and the group goes on.
enum MalFallback { MAL_NO_FALLBACK, MAL_FILL_WITH_ONES, MAL_NOT_AVAILABLE_IF_EMPTY };

struct MalRowList {
    MalPropertyKind kind;
    std::initializer_list<MalRow> rows;
    MalFailurePolicy failurePolicy = MAL_STOP_ON_FAILURE;
    MalFallback fallback = MAL_NO_FALLBACK;
};

// A node that was not found leaves the members alone in readGroup; in the other two each of its properties fails.
RM_STATUS readGroup(const MalNode& node, std::initializer_list<MalRowList> lists);
RM_STATUS readLists(const MalNode& node, std::initializer_list<MalRowList> lists);
RM_STATUS readRows(const MalNode& node, MalPropertyKind kind, std::span<const MalRow> rows);

// The same for programs outside, each with the properties of one node. Fields are as wide as their kind: 32 or 64
// bits, 4 or 6 bytes, a MAL_Ipv6Address, a text of 256 bytes.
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

// In their order, up to the first failure. A value that is neither 1, 0 nor the one for "unchanged" is 21.
RM_STATUS writeFlags(const MalNode& node, MalFlagWords words, std::initializer_list<MalFlag> flags,
                     std::optional<int32_t> unchanged = MAL_UNCHANGED);
