// A setter that is fed from an attribute block is a table with a row for each argument; its signature follows from it.
//
//     constexpr AttributeRow HOST[] = {row::text(HostName), row::number(PortCount, -1), row::computed(temperature)};
//
//     const AttributeSetter setInfo(java.find("HostInfo"), "SetHostInfo", HOST);
//     AttributeBlock block(1024);
//     const RM_STATUS status = block.read(RM_GetServerAttributes, host, port);
//     if (status == RM_STATUS_OK)
//         setInfo(holder, block.values());
//
// A value that is shorter than its type is missing.
#pragma once

#include "RmAttributes.h"
#include "common/CallAnswers.h"
#include "jni/support/JniSupport.h"

// What stands for a missing value.
inline constexpr char na[] = "Unknown";
inline constexpr char notAvail[] = "Not Available";
inline constexpr uint8_t nullByteArray[32] = {};
inline constexpr jint unfoundint = 0;

struct AttributeRow {
    enum Kind : uint8_t { TEXT, NUMBER, NUMBER64, LOW_BYTE, FLAG, BIT, BIT64, WWN, BYTES, COMPUTED, GIVEN };

    const char* code;  // of the argument's type
    Kind kind;
    uint16_t tag = 0;
    jlong number = 0;  // when it is missing; the bit; the count of bytes
    const char* text = nullptr;
    bool isRequired = false;
    jint (*computeNumber)(const AttributeValues&) = nullptr;
    jlong (*computeNumber64)(const AttributeValues&) = nullptr;
    bool (*computeFlag)(const AttributeValues&) = nullptr;
    std::string (*computeText)(const AttributeValues&) = nullptr;
};

namespace row {

// clang-format off
constexpr AttributeRow text(uint16_t tag, const char* missing = na)     { return {CODE_OF<String>.text, AttributeRow::TEXT, tag, 0, missing}; }
constexpr AttributeRow number(uint16_t tag, jint missing = unfoundint)  { return {"I", AttributeRow::NUMBER, tag, missing}; }
constexpr AttributeRow number64(uint16_t tag, jlong missing = 0)        { return {"J", AttributeRow::NUMBER64, tag, missing}; }
constexpr AttributeRow lowByte(uint16_t tag)                            { return {"B", AttributeRow::LOW_BYTE, tag}; }      // of 32 bits
constexpr AttributeRow flag(uint16_t tag)                               { return {"Z", AttributeRow::FLAG, tag}; }          // 32 bits, not 0
constexpr AttributeRow bit(uint16_t tag, int bit)                       { return {"Z", AttributeRow::BIT, tag, bit}; }      // of 32
constexpr AttributeRow bit64(uint16_t tag, int bit)                     { return {"Z", AttributeRow::BIT64, tag, bit}; }
constexpr AttributeRow wwn(uint16_t tag)                                { return {CODE_OF<Wwn>.text, AttributeRow::WWN, tag}; }
constexpr AttributeRow bytes32(uint16_t tag)                            { return {"[B", AttributeRow::BYTES, tag, sizeof nullByteArray}; }

// What takes more than one look at the block.
constexpr AttributeRow computed(jint (*how)(const AttributeValues&))        { return {.code = "I", .kind = AttributeRow::COMPUTED, .computeNumber = how}; }
constexpr AttributeRow computed(jlong (*how)(const AttributeValues&))       { return {.code = "J", .kind = AttributeRow::COMPUTED, .computeNumber64 = how}; }
constexpr AttributeRow computed(bool (*how)(const AttributeValues&))        { return {.code = "Z", .kind = AttributeRow::COMPUTED, .computeFlag = how}; }
constexpr AttributeRow computed(std::string (*how)(const AttributeValues&)) { return {.code = CODE_OF<String>.text, .kind = AttributeRow::COMPUTED, .computeText = how}; }
// clang-format on

// What is not in the block: the native passes it, as in setInfo(holder, values, {Argument<Mac>(mac)}).
template <typename Type>
constexpr AttributeRow given()
{
    return {CODE_OF<Type>.text, AttributeRow::GIVEN};
}

// 1004 when it is missing, and the setter is not called.
constexpr AttributeRow required(AttributeRow row)
{
    row.isRequired = true;
    return row;
}

}  // namespace row

class AttributeSetter {
public:
    AttributeSetter(const JavaClass& type, const char* name, std::span<const AttributeRow> rows);

    void operator()(jobject object, const AttributeValues& values, JavaValues given = {}) const;

private:
    std::span<const AttributeRow> m_rows;
    JavaMember m_member;
};
