#include "common/SettingsLines.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "common/Files.h"

std::string_view takeLine(std::string_view& content, size_t longest)
{
    const std::string_view line = content.substr(0, std::min(content.find('\n'), longest - 1) + 1);
    content.remove_prefix(line.size());
    return line;
}

std::string_view withoutLineEnd(std::string_view line)
{
    return line.substr(0, line.find('\n'));
}

static bool answers(std::string_view line, std::string_view key, char separator)
{
    const size_t keyEnd = line.find(separator);
    return keyEnd != std::string_view::npos && key.starts_with(line.substr(0, keyEnd));
}

std::optional<std::string_view> findValue(std::string_view content, std::string_view key, char separator)
{
    while (!content.empty()) {
        const std::string_view line = takeLine(content);
        if (answers(line, key, separator))
            return withoutLineEnd(line.substr(line.find(separator) + 1));
    }
    return std::nullopt;
}

std::string withLine(std::string content, std::string_view line)
{
    if (!content.empty() && !content.ends_with('\n'))
        content += '\n';
    return content.append(line);
}

std::string withValue(std::string_view content, std::string_view key, std::string_view newLine, char separator)
{
    std::string result;
    bool replaced = false;
    while (!content.empty()) {
        std::string_view line = takeLine(content);
        if (!answers(line, key, separator)) {
            result += line;
            continue;
        }
        result += newLine;
        replaced = true;
        while (!line.ends_with('\n') && !content.empty())  // the rest of an overlong value goes with its beginning
            line = takeLine(content);
    }
    return replaced ? result : withLine(std::move(result), newLine);
}

RM_STATUS changeKeys(const char* path, char separator, std::span<const KeyValue> values, unsigned newFileMode,
                     EditLine edit)
{
    const FileChangeLock lock(path);
    std::string content;
    if (!lock || (!readWholeFile(path, content) && errno != ENOENT))
        return RM_STATUS_ERROR_OPENING_RESOURCE;
    for (const auto& [key, value] : values) {
        const std::string line = (std::string(key) + separator).append(value) + '\n';
        if (std::string_view rest = line; takeLine(rest) != line)
            return RM_STATUS_ERROR_OPENING_RESOURCE;
        content = edit(std::move(content), key, line, separator);
    }
    return replaceFile(path, content, newFileMode) ? RM_STATUS_OK : RM_STATUS_ERROR_OPENING_RESOURCE;
}

RM_STATUS replaceKeyValues(const char* path, char separator, std::span<const KeyValue> values)
{
    return changeKeys(path, separator, values, SETTINGS_MODE,
                      [](std::string content, std::string_view key, std::string_view line, char separator) {
                          return withValue(content, key, line, separator);
                      });
}

bool createIfMissing(const char* path, std::string_view content)
{
    if (access(path, F_OK) == 0)
        return true;
    const FileChangeLock lock(path);
    return access(path, F_OK) == 0 || (lock && replaceFile(path, content, SETTINGS_MODE));
}
