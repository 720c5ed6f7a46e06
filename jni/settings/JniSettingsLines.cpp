#include <fcntl.h>
#include <unistd.h>

#include <forward_list>

#include "common/FilesLinks.h"
#include "common/security/PasswordMask.h"
#include "jni/settings/JniSettings.h"

// Returns true if the value of this key is masked in the file. Other spellings, such as "PASSWORD", are other keys,
// whose values are not masked.
static bool isPasswordSetting(std::string_view key)
{
    return key == "password" || key == "PassWord";
}

// Natives return the status of this function to the front end. So it must not change, although the codes for a null
// buffer and for a missing key look exchanged.
RM_STATUS getCfgFileValue(const char* path, char separator, const char* key, char* value, size_t maxLength)
{
    if (!value)
        return RM_STATUS_ERROR_BUFFER_ALLOC;
    *value = 0;
    // Members of the management groups can replace this file. So do not follow links that belong to other users, and do
    // not wait for data from a pipe.
    const Descriptor file = openUnlessLinkOfOtherUser(path, O_RDONLY | O_NONBLOCK);
    std::string content;
    if (!file || !readWholeFile(file.get(), content))
        return RM_STATUS_ERROR_FILE_NOT_FOUND;
    const auto storedValue = findValue(content, key, separator);
    if (!storedValue)
        return RM_STATUS_ERROR_NULL_BUFFER;
    value[storedValue->copy(value, maxLength)] = 0;
    if (isPasswordSetting(key))
        EncryptPwd(value, value);  // masking a masked text restores the plain text
    return RM_STATUS_OK;
}

RM_STATUS setCfgFileValues(const char* path, char separator, std::span<const KeyValue> values)
{
    std::vector<KeyValue> stored(values.begin(), values.end());
    std::forward_list<std::string> maskedValues;  // `stored` only points to these texts, so they must not move
    for (auto& [key, value] : stored) {
        jniTrace(" JNI: setCfgFileValue()\n JNI: key: %.*s\n", int(key.size()), key.data());
        if (isPasswordSetting(key)) {
            std::string& maskedValue = maskedValues.emplace_front(value);
            EncryptPwd(maskedValue.c_str(), maskedValue.data());
            value = maskedValue;
        }
    }
    const bool hasPassword = !maskedValues.empty();
    return replaceKeyValues(path, separator, stored, hasPassword ? PASSWORD_FILE_MODE : SETTINGS_FILE_MODE);
}

RM_STATUS setCfgFileValue(const char* path, char separator, std::string_view key, std::string_view value)
{
    const KeyValue values[] = {{key, value}};
    return setCfgFileValues(path, separator, values);
}

void throwIfCallerMayRead(const char* path)
{
    if (eaccess(path, R_OK) == 0)
        throw JavaFailure{RM_STATUS_ERROR_OPENING_RESOURCE};
}
