#include "rmapi/config/boot/QualifiedNames.h"

#include <cstring>
#include <string_view>

RM_STATUS CRM_ValidateNQN(const char* name)
{
    constexpr size_t MAX_LENGTH = 223;
    constexpr std::string_view ALLOWED = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz-.:_";
    if (!name)
        return RM_STATUS_ERROR_INVALID_ARG;
    const std::string_view text(name, strnlen(name, MAX_LENGTH + 1));
    const bool isValid = text.size() <= MAX_LENGTH && text.find_first_not_of(ALLOWED) == text.npos;
    return isValid ? RM_STATUS_OK : RM_STATUS_ERROR_PARAM_VALUE;
}
