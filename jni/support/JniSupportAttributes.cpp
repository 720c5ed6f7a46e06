#include "jni/support/JniSupportAttributes.h"

#include <forward_list>
#include <stdexcept>

// Returns the JNI signature of a Java method with one parameter for each row, such as "(IZ)V". V means that the method
// returns nothing.
static std::string buildJniSignature(std::span<const AttributeRow> rows)
{
    std::string signature = "(";
    for (const AttributeRow& row : rows)
        signature += row.code;
    return signature + ")V";
}

AttributeSetter::AttributeSetter(const JavaClass& type, const char* name, std::span<const AttributeRow> rows)
    : m_rows(rows), m_member(type.lookUpMethodOrConstructor(name, buildJniSignature(rows).c_str()))
{
}

// Returns the value of an attribute, or the default if the attribute is missing. If a required attribute is missing,
// the native ends.
template <typename Value>
static Value getValueOrDefault(const std::optional<Value>& value, std::type_identity_t<Value> defaultValue,
                               bool isRequired)
{
    if (!value && isRequired)
        throw JavaFailure{BRIDGE_NO_ATTRIBUTE};
    return value.value_or(defaultValue);
}

// Returns the value of an attribute as an argument of the Java method. If a required attribute is missing, the native
// ends.
static JavaValue convertAttributeToJavaArgument(const AttributeRow& row, const AttributeValues& values)
{
    const auto read32 = [&](jlong defaultValue) {
        return getValueOrDefault(values.findNumber32(row.tag), uint32_t(defaultValue), row.isRequired);
    };
    const auto read64 = [&](jlong defaultValue) {
        return getValueOrDefault(values.findNumber64(row.tag), uint64_t(defaultValue), row.isRequired);
    };
    switch (row.kind) {
        case AttributeRow::TEXT:
            return Argument<String>(getValueOrDefault(values.findText(row.tag), row.text, row.isRequired));
        case AttributeRow::NUMBER:
            return Argument<jint>(read32(row.number));  // `number` is the default
        case AttributeRow::NUMBER64:
            return Argument<jlong>(read64(row.number));
        case AttributeRow::LOW_BYTE:
            return Argument<jbyte>(uint8_t(read32(0)));
        case AttributeRow::FLAG:
            return Argument<jboolean>(read32(0) != 0);
        case AttributeRow::BIT:
            return Argument<jboolean>(bool(read32(0) >> row.number & 1));  // `number` is the number of the bit
        case AttributeRow::BIT64:
            return Argument<jboolean>(bool(read64(0) >> row.number & 1));
        case AttributeRow::WWN:
            return Argument<Wwn>(getValueOrDefault(values.findWwn(row.tag), {}, row.isRequired));
        default:  // only BYTES, because other kinds of rows have no attribute; `number` is the length
            return Argument<ByteArray>(
                getValueOrDefault(values.findBytes(row.tag, size_t(row.number)), nullByteArray, row.isRequired));
    }
}

// Calculates the value of a row. A text is stored in `texts`, because the JavaValue only points to it.
static JavaValue computeJavaArgument(const AttributeRow& row, const AttributeValues& values,
                                     std::forward_list<std::string>& texts)
{
    if (row.computeNumber)
        return Argument<jint>(row.computeNumber(values));
    if (row.computeNumber64)
        return Argument<jlong>(row.computeNumber64(values));
    if (row.computeFlag)
        return Argument<jboolean>(row.computeFlag(values));
    return Argument<String>(texts.emplace_front(row.computeText(values)));
}

// Calls the setter. Each row describes one argument. The value comes from the attribute block, or from `given` for rows
// of the kind GIVEN.
void AttributeSetter::operator()(jobject object, const AttributeValues& values, JavaValues given) const
{
    std::forward_list<std::string> texts;
    std::vector<JavaValue> arguments;
    arguments.reserve(m_rows.size());
    const JavaValue* nextGiven = given.begin();
    for (const AttributeRow& row : m_rows) {
        if (row.kind == AttributeRow::COMPUTED)
            arguments.push_back(computeJavaArgument(row, values, texts));
        else if (row.kind != AttributeRow::GIVEN)
            arguments.push_back(convertAttributeToJavaArgument(row, values));
        else if (nextGiven == given.end())
            throw std::logic_error("a row without its value");
        else {
            arguments.push_back(*nextGiven);
            ++nextGiven;
        }
    }
    constexpr char VOID_RESULT = 'V';
    m_member.call(object, VOID_RESULT, arguments);
}
