#include "rmapi/reports/records/Fields.h"

namespace report {

Text Format::operator()(Value value) const
{
    if (write)
        return write(value);
    const int32_t number = int32_t(value.number() & mask);
    const NamedNumber* word = std::ranges::find(namedNumbers, number, &NamedNumber::number);
    return word != namedNumbers.end() ? word->text : printed(pattern, number);
}

Text asText(Value value)
{
    return value.text();
}

Text asWwn(Value value)
{
    return wwnText(value.as<HBA_NAME>());
}

Text asIpAddress(Value value)
{
    return ipAddr2String(value.as<RM_IP_INFO>());
}

Text asSpeeds(Value value)
{
    return setPortSpeed(value.number());
}

Text asBitNumbers(Value value)
{
    std::string text;
    CreateBitmap(text, value.number());
    return text;
}

Text asCounter(Value value)
{
    const long long count = value.signedNumber();
    return count == -1 ? NA : count == -2 ? NOT_AVAILABLE : std::to_string(count);
}

}  // namespace report
