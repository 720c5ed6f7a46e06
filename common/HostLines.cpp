#include "common/HostLines.h"

#include <algorithm>
#include <cstdlib>

#include "RmHost.h"
#include "common/Bytes.h"
#include "common/SettingsLines.h"
#include "common/TextPieces.h"
#include "common/security/PasswordMask.h"

std::string_view withoutLeadingBlanks(std::string_view text)
{
    text.remove_prefix(std::min(text.find_first_not_of(BLANKS), text.size()));
    return text;
}

std::string RemoveAllWhiteSpaces(std::string_view text)
{
    std::string result(text);
    std::erase_if(result, [](char character) { return character == ' ' || character == '\t'; });
    return result;
}

bool ValidateCredentialsString(std::string_view text)
{
    // No part between two commas may be empty, except for the name space. The password is the last field, and may
    // contain commas. Check only the first 8 parts, because existing lines can have a password such as "a,b,c,d,,e".
    constexpr int CHECKED_PARTS = 8, PARTS_BEFORE_NAME_SPACE = 3;
    for (int part = 1; part <= CHECKED_PARTS; ++part) {
        const size_t end = text.find(',');
        if (end == 0)
            return false;
        if (end == std::string_view::npos)
            return true;
        text.remove_prefix(end + 1);
        if (part == PARTS_BEFORE_NAME_SPACE && text.starts_with(','))
            text.remove_prefix(1);  // skip the empty name space, which does not count as a part
    }
    return true;
}

std::optional<CIMCredentials> ParseCimHostEntry(std::string_view line)
{
    constexpr size_t MIN_LINE_LENGTH = std::string_view("1.1.1.1").size();  // no IPv4 address is shorter
    if (line.size() < MIN_LINE_LENGTH)
        return std::nullopt;
    const std::string entry = RemoveAllWhiteSpaces(withoutLineEnd(line).substr(0, line.find('#')));
    if (entry.empty() || !ValidateCredentialsString(entry))
        return std::nullopt;

    std::string_view text = entry;
    CIMCredentials host{};
    copyText(host.address, takeToken(text, ','));
    const std::string port(takeToken(text, ','));
    host.port = port.empty() ? DEFAULT_CIM_PORT : int32_t(strtol(port.c_str(), nullptr, 0));
    copyText(host.userName, takeToken(text, ','));
    copyText(host.nameSpace, takeToken(text, ','));
    copyText(host.hostName, takeToken(text, ','));
    copyText(host.password, text);
    EncryptPwd(host.password, host.password);  // masks the password in place
    return host;
}
