// The lines of a settings file: a key, a separator, a value. A line answers for every key that begins with its own.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "RmTypes.h"

// Lines are read in pieces of this many characters, line end included; a longer line counts as several.
constexpr size_t MAX_SETTINGS_LINE_LENGTH = 254;
constexpr unsigned SETTINGS_FILE_MODE = 0660;

struct KeyValue {
    std::string_view key, value;
};

// The next line, or piece of an overlong one, with its line end. Empty at the end of the file.
std::string_view takeLine(std::string_view& content, size_t longest = MAX_SETTINGS_LINE_LENGTH);
std::string_view withoutLineEnd(std::string_view line);
std::optional<std::string_view> findValue(std::string_view content, std::string_view key, char separator = ':');

std::string formatSettingsLine(const KeyValue& value, char separator = ':');
std::string appendLine(std::string content, std::string_view line);
// The content with every answering line replaced, or with the line at its end when there is none. It may be empty. Of
// an overlong line only the pieces that answer are replaced: readers see further keys in the others.
std::string replaceOrAppendLine(std::string_view content, std::string_view key, std::string_view newLine, char separator = ':');

// Changes the lines of some keys in one replacement of the file: edit(content, key, line) returns the new content.
// 0; 200 and an unchanged file, also for a line that would not be read back as it was written (a line end in it, too
// long). editNote does the same for those that root reads from a note (SettingsNote.h); without it the note stays.
using EditLine = std::string (*)(std::string content, std::string_view key, std::string_view line, char separator);
RM_STATUS editSettingsFile(const char* path, char separator, std::span<const KeyValue> values, unsigned newFileMode,
                     EditLine edit, EditLine editNote = nullptr);
RM_STATUS replaceKeyValues(const char* path, char separator, std::span<const KeyValue> values);

// As replaceFile, but false for content that is too long to be read again: each of many lines that answer may grow.
bool replaceSettingsFile(const char* path, std::string_view content, unsigned mode);

// An empty file counts as missing where there is content for it, and stays empty for a caller who may only read it.
// False when it is not there afterwards.
bool createFileIfMissing(const char* path, std::string_view content = "");
