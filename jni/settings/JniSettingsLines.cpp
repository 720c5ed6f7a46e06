#include <fcntl.h>

#include <forward_list>

#include "common/FilesLinks.h"
#include "common/security/PasswordMask.h"
#include "jni/settings/JniSettings.h"

static bool isMasked(std::string_view key)
{
    return key == "password" || key == "PassWord";
}

RM_STATUS getCfgFileValue(const char* path, char separator, const char* key, char* value, size_t longest)
{
    if (!value)
        return RM_STATUS_ERROR_BUFFER_ALLOC;
    *value = 0;
    // Members of the management groups may put a link or a pipe in the place of the credentials.
    const Descriptor file = openWithoutForeignLinks(path, O_RDONLY | O_NONBLOCK);
    std::string content;
    if (!file || !readWholeFile(file.get(), content))
        return RM_STATUS_ERROR_FILE_NOT_FOUND;
    const auto found = findValue(content, key, separator);
    if (!found)
        return RM_STATUS_ERROR_NULL_BUFFER;
    value[found->copy(value, longest)] = 0;
    if (isMasked(key))
        EncryptPwd(value, value);
    return RM_STATUS_OK;
}

RM_STATUS setCfgFileValues(const char* path, char separator, std::span<const KeyValue> values)
{
    std::vector<KeyValue> stored(values.begin(), values.end());
    std::forward_list<std::string> masked;
    for (auto& [key, value] : stored) {
        jniTrace(" JNI: setCfgFileValue()\n JNI: key: %.*s\n", int(key.size()), key.data());
        if (isMasked(key)) {
            std::string& text = masked.emplace_front(value);
            EncryptPwd(text.c_str(), text.data());
            value = text;
        }
    }
    return replaceKeyValues(path, separator, stored);
}

RM_STATUS setCfgFileValue(const char* path, char separator, std::string_view key, std::string_view value)
{
    const KeyValue values[] = {{key, value}};
    return setCfgFileValues(path, separator, values);
}
