#include "common/SettingsLines.h"

#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <iterator>
#include <vector>

#include "common/Files.h"
#include "common/FilesLinks.h"
#include "common/SettingsNote.h"
#include "common/locks/RootLock.h"

std::string_view takeLine(std::string_view& content, size_t maxLength)
{
    // The last character is the line end. If the line is longer than maxLength, only a part of this length is returned.
    const size_t lastCharacter = std::min(content.find('\n'), maxLength - 1);
    const std::string_view line = content.substr(0, lastCharacter + 1);
    content.remove_prefix(line.size());
    return line;
}

std::string_view withoutLineEnd(std::string_view line)
{
    return line.substr(0, line.find('\n'));
}

// A line also matches longer keys that begin with its key: the line "Log:x" matches the key "LogFilePath". This unusual
// rule belongs to the format of the settings files (see Settings.h).
static bool matchesKey(std::string_view line, std::string_view key, char separator)
{
    const size_t keyEnd = line.find(separator);
    return keyEnd != std::string_view::npos && key.starts_with(line.substr(0, keyEnd));
}

std::optional<std::string_view> findValue(std::string_view content, std::string_view key, char separator)
{
    while (!content.empty()) {
        const std::string_view line = takeLine(content);
        if (matchesKey(line, key, separator))
            return withoutLineEnd(line.substr(line.find(separator) + 1));
    }
    return std::nullopt;
}

std::string formatSettingsLine(const KeyValue& value, char separator)
{
    return (std::string(value.key) + separator).append(value.value) + '\n';
}

std::string appendLine(std::string content, std::string_view line)
{
    if (!content.empty() && !content.ends_with('\n'))
        content += '\n';
    content += line;
    return content;
}

std::string replaceOrAppendLine(std::string_view content, std::string_view key, std::string_view newLine,
                                char separator)
{
    std::string result;
    bool replaced = false;
    while (!content.empty()) {
        const std::string_view line = takeLine(content);
        if (matchesKey(line, key, separator)) {
            result = appendLine(std::move(result), newLine);
            replaced = true;
        } else {
            result += line;
        }
    }
    return replaced ? result : appendLine(std::move(result), newLine);
}

// Returns false if readers would see several lines, because the line contains an additional line end or is too long.
static bool fitsInOneLine(std::string_view line)
{
    std::string_view content = line;
    return takeLine(content) == line;  // takeLine() returns only the first line, or a part of it if it is too long
}

bool replaceSettingsFile(const char* path, std::string_view content, unsigned mode)
{
    const auto replace = mode == PASSWORD_FILE_MODE ? replaceByNewFile : replaceFile;
    return content.size() <= MAX_FILE_SIZE && replace(path, content, mode);
}

// Changes the lines of these keys with the function `edit`. The caller must hold the FileChangeLock of the file.
static bool changeSettingsFile(const char* path, char separator, std::span<const KeyValue> values, unsigned newFileMode,
                               EditLine edit)
{
    std::string content;
    if (!readWholeFile(path, content) && errno != ENOENT)
        return false;
    for (const KeyValue& value : values)
        content = edit(std::move(content), value.key, formatSettingsLine(value, separator), separator);
    return replaceSettingsFile(path, content, newFileMode);
}

// Changes the copies of these settings in the settings note, if the note exists (see SettingsNote.h). oldNote receives
// the former content of the note, or an empty text if the note does not change.
static bool changeSettingsNote(const char* path, std::span<const KeyValue> values, EditLine edit, std::string& oldNote)
{
    std::vector<KeyValue> valuesInNote;
    std::ranges::copy_if(values, std::back_inserter(valuesInNote),
                         [&](const KeyValue& value) { return mustBeReadFromSettingsNote(path, value.key); });
    if (valuesInNote.empty())
        return true;
    if (!readWholeFile(SETTINGS_NOTE_FILE, oldNote))
        return errno == ENOENT;  // there is no note, so nothing has to change
    return changeSettingsFile(SETTINGS_NOTE_FILE, ':', valuesInNote, SETTINGS_FILE_MODE, edit);
}

RM_STATUS editSettingsFile(const char* path, char separator, std::span<const KeyValue> values, unsigned newFileMode,
                           EditLine edit, EditLine editNote)
{
    const auto isReadable = [&](const KeyValue& value) { return fitsInOneLine(formatSettingsLine(value, separator)); };
    const FileChangeLock lock(path);
    if (!lock || !std::ranges::all_of(values, isReadable))
        return RM_STATUS_ERROR_OPENING_RESOURCE;
    // Change the settings note first, because root reads some settings only from there (see SettingsNote.h). If the
    // settings file cannot be changed after that, restore the old note.
    std::string oldNote;
    if (editNote && !changeSettingsNote(path, values, editNote, oldNote))
        return RM_STATUS_ERROR_OPENING_RESOURCE;
    if (changeSettingsFile(path, separator, values, newFileMode, edit))
        return RM_STATUS_OK;
    const bool hasNoteChanged = !oldNote.empty();
    if (hasNoteChanged)
        replaceFile(SETTINGS_NOTE_FILE, oldNote);
    return RM_STATUS_ERROR_OPENING_RESOURCE;
}

RM_STATUS replaceKeyValues(const char* path, char separator, std::span<const KeyValue> values, unsigned newFileMode)
{
    const EditLine replace = [](std::string content, std::string_view key, std::string_view line, char separator) {
        return replaceOrAppendLine(content, key, line, separator);
    };
    // Some settings also have a copy in the settings note (see SettingsNote.h). Replace their lines in both files.
    return editSettingsFile(path, separator, values, newFileMode, /* edit */ replace, /* editNote */ replace);
}

// Also writes the content to an existing file if this file is empty.
bool createFileIfMissing(const char* path, std::string_view content)
{
    struct stat file;
    const auto exists = [&] { return stat(path, &file) == 0; };
    // After any error except ENOENT, the file may exist, and must keep its content.
    const auto mustBeWritten = [&] { return exists() ? file.st_size == 0 && !content.empty() : errno == ENOENT; };
    if (mustBeWritten()) {
        const FileChangeLock lock(path);
        if (lock && mustBeWritten())  // another process may have just written the file
            replaceFile(path, content, SETTINGS_FILE_MODE);
    }
    // An existing file is sufficient, even if it is empty and the caller may not write it.
    return exists();
}
