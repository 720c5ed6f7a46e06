#include "jni/support/JniSupportAttributes.h"

#include <forward_list>
#include <stdexcept>

static std::string signatureOf(std::span<const AttributeRow> rows)
{
    std::string signature = "(";
    for (const AttributeRow& row : rows)
        signature += row.code;
    return signature + ")V";
}

AttributeSetter::AttributeSetter(const JavaClass& type, const char* name, std::span<const AttributeRow> rows)
    : m_rows(rows), m_member(type.lookUpMember(name, signatureOf(rows).c_str()))
{
}

template <typename Value>
static Value valueOr(const AttributeRow& row, const std::optional<Value>& found, std::type_identity_t<Value> missing)
{
    if (!found && row.isRequired)
        throw JavaFailure{BRIDGE_NO_ATTRIBUTE};
    return found.value_or(missing);
}

static JavaValue fromBlock(const AttributeRow& row, const AttributeValues& values)
{
    const auto word = [&](jlong missing) { return valueOr(row, values.find32(row.tag), uint32_t(missing)); };
    const auto wide = [&](jlong missing) { return valueOr(row, values.find64(row.tag), uint64_t(missing)); };
    switch (row.kind) {
        case AttributeRow::TEXT:
            return Argument<String>(valueOr(row, values.findText(row.tag), row.text));
        case AttributeRow::NUMBER:
            return Argument<jint>(word(row.number));
        case AttributeRow::NUMBER64:
            return Argument<jlong>(wide(row.number));
        case AttributeRow::LOW_BYTE:
            return Argument<jbyte>(uint8_t(word(0)));
        case AttributeRow::FLAG:
            return Argument<jboolean>(word(0) != 0);
        case AttributeRow::BIT:
            return Argument<jboolean>(bool(word(0) >> row.number & 1));
        case AttributeRow::BIT64:
            return Argument<jboolean>(bool(wide(0) >> row.number & 1));
        case AttributeRow::WWN:
            return Argument<Wwn>(valueOr(row, values.findName(row.tag), {}));
        default:
            return Argument<ByteArray>(valueOr(row, values.findBytes(row.tag, size_t(row.number)), nullByteArray));
    }
}

// texts: keeps those that are made here until the call.
static JavaValue computed(const AttributeRow& row, const AttributeValues& values, std::forward_list<std::string>& texts)
{
    if (row.computeNumber)
        return Argument<jint>(row.computeNumber(values));
    if (row.computeNumber64)
        return Argument<jlong>(row.computeNumber64(values));
    if (row.computeFlag)
        return Argument<jboolean>(row.computeFlag(values));
    return Argument<String>(texts.emplace_front(row.computeText(values)));
}

void AttributeSetter::operator()(jobject object, const AttributeValues& values, JavaValues given) const
{
    std::forward_list<std::string> texts;
    std::vector<JavaValue> arguments;
    arguments.reserve(m_rows.size());
    const JavaValue* next = given.begin();
    for (const AttributeRow& row : m_rows) {
        if (row.kind == AttributeRow::COMPUTED)
            arguments.push_back(computed(row, values, texts));
        else if (row.kind != AttributeRow::GIVEN)
            arguments.push_back(fromBlock(row, values));
        else if (next != given.end())
            arguments.push_back(*next++);
        else
            throw std::logic_error("a row without its value");
    }
    m_member.call(object, 'V', arguments);
}
