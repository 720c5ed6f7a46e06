// Passes values from an attribute block to a Java method. A table with a row for each argument also determines the
// signature of the method.
//
//     constexpr AttributeRow HOST[] = {row::text(HostName), row::number(PortCount, -1), row::computed(getTemperature)};
//
//     const AttributeSetter setInfo(java.lookUpClass("HostInfo"), "SetHostInfo", HOST);
//     AttributeBlock block(1024);
//     const RM_STATUS status = block.read(RM_GetServerAttributes, host, port);
//     if (status == RM_STATUS_OK)
//         setInfo(hostInfo, block.values());
//
// An attribute counts as missing if its value is shorter than its row expects.
#pragma once

#include "RmAttributes.h"
#include "common/CallResults.h"
#include "jni/support/JniSupport.h"

// If an attribute is missing, Java receives one of these values instead.
inline constexpr char na[] = "Unknown";
inline constexpr char notAvail[] = "Not Available";
inline constexpr uint8_t nullByteArray[32] = {};
inline constexpr jint unfoundint = 0;

struct AttributeRow {
    enum Kind : uint8_t { TEXT, NUMBER, NUMBER64, LOW_BYTE, FLAG, BIT, BIT64, WWN, BYTES, COMPUTED, GIVEN };

    const char* code;  // the code for the type of the argument in a JNI signature, such as "I"
    Kind kind;
    uint16_t tag = 0;
    // The meaning depends on the kind. NUMBER and NUMBER64: the value for a missing attribute. BIT and BIT64: the
    // number of the bit. BYTES: the length.
    jlong number = 0;
    const char* text = nullptr;  // TEXT: the value for a missing attribute
    bool isRequired = false;     // see required()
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
constexpr AttributeRow wwn(uint16_t tag)                                { return {CODE_OF<Wwn>.text, AttributeRow::WWN, tag}; }
constexpr AttributeRow bytes32(uint16_t tag)                            { return {"[B", AttributeRow::BYTES, tag, sizeof nullByteArray}; }

// Parts of an attribute with 32 or 64 bits: its lowest byte, whether it is not 0, or one of its bits
constexpr AttributeRow lowByte(uint16_t tag)                            { return {"B", AttributeRow::LOW_BYTE, tag}; }
constexpr AttributeRow flag(uint16_t tag)                               { return {"Z", AttributeRow::FLAG, tag}; }
constexpr AttributeRow bit(uint16_t tag, int bit)                       { return {"Z", AttributeRow::BIT, tag, bit}; }
constexpr AttributeRow bit64(uint16_t tag, int bit)                     { return {"Z", AttributeRow::BIT64, tag, bit}; }

// An argument that the function `compute` calculates from all attributes of the block
constexpr AttributeRow computed(jint (*compute)(const AttributeValues&))        { return {.code = "I", .kind = AttributeRow::COMPUTED, .computeNumber = compute}; }
constexpr AttributeRow computed(jlong (*compute)(const AttributeValues&))       { return {.code = "J", .kind = AttributeRow::COMPUTED, .computeNumber64 = compute}; }
constexpr AttributeRow computed(bool (*compute)(const AttributeValues&))        { return {.code = "Z", .kind = AttributeRow::COMPUTED, .computeFlag = compute}; }
constexpr AttributeRow computed(std::string (*compute)(const AttributeValues&)) { return {.code = CODE_OF<String>.text, .kind = AttributeRow::COMPUTED, .computeText = compute}; }
// clang-format on

// Returns the row for an argument that does not come from the attribute block. The caller of the setter passes the
// value of this argument, as in setInfo(object, values, {Argument<Mac>(mac)}).
template <typename Type>
constexpr AttributeRow valuePassedByCaller()
{
    return {CODE_OF<Type>.text, AttributeRow::GIVEN};
}

// Marks an attribute as required. If it is missing, the setter is not called, and the native method ends with
// BRIDGE_NO_ATTRIBUTE.
constexpr AttributeRow required(AttributeRow row)
{
    row.isRequired = true;
    return row;
}

}  // namespace row

class AttributeSetter {
public:
    AttributeSetter(const JavaClass& type, const char* name, std::span<const AttributeRow> rows);

    // Calls the setter. `given` contains a value for each row that was created with row::valuePassedByCaller(), in the
    // order of these rows.
    void operator()(jobject object, const AttributeValues& values, JavaValues given = {}) const;

private:
    std::span<const AttributeRow> m_rows;
    JavaMember m_member;
};
