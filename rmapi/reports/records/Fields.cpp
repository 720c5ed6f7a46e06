#include "rmapi/reports/records/Fields.h"

namespace report {

// Converts a value with `function`. If `function` is null, the value is a number: namedNumbers can contain a text for
// it, and the pattern formats all other numbers.
Text Format::operator()(Value value) const
{
    if (function)
        return function(value);
    const int32_t number = int32_t(value.number() & mask);
    const NamedNumber* named = std::ranges::find(namedNumbers, number, &NamedNumber::number);
    return named != namedNumbers.end() ? named->text : formatText(pattern, number);
}

Text formatTextValue(Value value)
{
    return value.text();
}

Text formatWwnValue(Value value)
{
    return formatNameAsWwn(value.as<HBA_NAME>());
}

Text formatIpAddress(Value value)
{
    return ipAddr2String(value.as<RM_IP_INFO>());
}

Text formatPortSpeeds(Value value)
{
    return setPortSpeed(value.number());  // despite its name, this function only formats the speeds
}

Text formatBitNumbers(Value value)
{
    std::string text;
    CreateBitmap(text, value.number());  // writes the numbers of the bits to the text, such as "0,3,5"
    return text;
}

Text formatCounter(Value value)
{
    constexpr long long NOT_APPLICABLE = -1, UNAVAILABLE = -2;
    const long long count = value.signedNumber();
    if (count == NOT_APPLICABLE)
        return NA;
    return count == UNAVAILABLE ? NOT_AVAILABLE : std::to_string(count);
}

}  // namespace report
