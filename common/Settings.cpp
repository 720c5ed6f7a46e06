#include "common/Settings.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <optional>
#include <string>
#include <string_view>

#include "RmHost.h"
#include "common/DiscSettings.h"
#include "common/Files.h"
#include "common/FilesLinks.h"
#include "common/Log.h"
#include "common/SettingsLines.h"
#include "common/SettingsNote.h"

static constexpr mode_t NEW_FILE_MODE_OF_SETTER = 0644;  // the mode of a settings file that setKeyValue() creates

// While members of the management groups can write the settings files, root reads some settings from the settings note
// (see SettingsNote.h).
enum class SettingSource { SettingsFile, SettingsNote, Unreadable };

// Returns the file from which root must read this setting. If this is the settings note, `note` receives its content.
static SettingSource findSettingSourceForRootUser(const char* key, std::string& note)
{
    if (!readWholeFile(SETTINGS_NOTE_FILE, note))
        return errno == ENOENT ? SettingSource::SettingsFile : SettingSource::Unreadable;
    return isCopiedInSettingsNote(note, key) ? SettingSource::SettingsNote : SettingSource::SettingsFile;
}

// Reads the settings file, or the settings note if root must use it for this setting. Sets isNote to true if `content`
// is the content of the note.
static bool readSettingsFileOrSettingsNote(const char* path, const char* key, std::string& content, bool& isNote)
{
    std::string note;
    SettingSource source = findSettingSourceForRootUser(key, note);
    if (source == SettingSource::SettingsFile) {
        if (!readWholeFile(path, content))
            return false;
        source =
            findSettingSourceForRootUser(key, note);  // the note may have been created while the settings file was read
    }
    isNote = source == SettingSource::SettingsNote;
    if (isNote)
        content = std::move(note);
    return source != SettingSource::Unreadable;
}

RM_STATUS getKeyValue(const char* path, const char* key, char* value, int size)
{
    if (!value || size <= 0)
        return RM_STATUS_ERROR_BUFFER_ALLOC;
    *value = 0;
    std::string content;
    bool isNote = false;
    // Root reads some settings from the settings note, a copy that other users cannot change (see SettingsNote.h).
    const bool isRead = mustBeReadFromSettingsNote(path, key)
                            ? readSettingsFileOrSettingsNote(path, key, content, isNote)
                            : readWholeFile(path, content);
    if (!isRead)
        return RM_STATUS_ERROR_OPENING_RESOURCE;
    const auto found = findValue(content, key);
    // In the settings note, an empty value means that the settings file did not contain the key.
    if (!found || (isNote && found->empty()))
        return RM_STATUS_ERROR_READING_RESOURCE;
    value[found->copy(value, size - 1)] = 0;
    return RM_STATUS_OK;
}

// Returns the content of a settings file after the line has been appended. editSettingsFile() calls this function.
static std::string appendSetting(std::string content, std::string_view /* key */, std::string_view line, char)
{
    return appendLine(std::move(content), line);
}

// Returns the content of the settings note after a call of setKeyValue(), which changes only keys without a value. The
// note is root's copy of some settings (see SettingsNote.h).
static std::string setInSettingsNoteIfUnset(std::string note, std::string_view key, std::string_view line, char)
{
    const bool isUnset = findValue(note, key) == "";
    return isUnset ? replaceOrAppendLine(note, key, line) : note;
}

// Only appends a line. If the file already contains the key, its old value remains in effect, because readers use the
// first line of a key. replaceKeyValue() changes an existing value.
RM_STATUS setKeyValue(const char* path, const char* key, const char* value)
{
    const KeyValue values[] = {{key, value}};
    return editSettingsFile(path, ':', values, NEW_FILE_MODE_OF_SETTER, appendSetting, setInSettingsNoteIfUnset);
}

RM_STATUS replaceKeyValue(const char* path, const char* key, const char* value)
{
    const KeyValue values[] = {{key, value}};
    return replaceKeyValues(path, ':', values);
}

// ---- The main settings file

// A setting in the main settings file. If it has no value, its reader writes the default to the file. The messages are
// part of the product's output, so do not correct them.
struct Setting {
    const char* key;
    const char* defaultValue;
    const char* readError;          // the message if the file cannot be read
    const char* defaultWriteError;  // the message if the default cannot be written
};

// Prints the message. Returns the status that all functions for the main settings file return after a failure.
static RM_STATUS printAndReturnFailure(const char* message)
{
    rm_printf("%s", message);
    return RM_STATUS_ERROR_OPENING_RESOURCE;
}

// Reads a value into a buffer of TEXT_BUFFER_SIZE bytes. The value is empty if the key is missing. Returns false if the
// file cannot be read.
static bool readFromMainSettingsFile(const char* key, char* value)
{
    createFileIfMissing(MAIN_SETTINGS_FILE);  // a missing file must not count as an error, but as a file without keys
    return getKeyValue(MAIN_SETTINGS_FILE, key, value, TEXT_BUFFER_SIZE) != RM_STATUS_ERROR_OPENING_RESOURCE;
}

// Writes the default value of a key. Does nothing if the key already has a value, because another process may have just
// written it. Also does nothing if the default is empty.
static RM_STATUS writeDefaultIfUnset(const char* key, const char* value)
{
    if (!*value)
        return RM_STATUS_OK;
    const KeyValue values[] = {{key, value}};
    return editSettingsFile(
        MAIN_SETTINGS_FILE, ':', values, SETTINGS_FILE_MODE,
        [](std::string content, std::string_view key, std::string_view line, char) {
            return findValue(content, key).value_or("").empty() ? replaceOrAppendLine(content, key, line) : content;
        });
}

// Reads a setting into `value`. If the setting has no value, the function writes the default to the settings file, and
// returns it.
static RM_STATUS readSettingOrWriteDefault(const Setting& setting, char* value)
{
    if (!readFromMainSettingsFile(setting.key, value))
        return printAndReturnFailure(setting.readError);
    if (*value)
        return RM_STATUS_OK;
    if (writeDefaultIfUnset(setting.key, setting.defaultValue) != RM_STATUS_OK)
        return printAndReturnFailure(setting.defaultWriteError);
    snprintf(value, TEXT_BUFFER_SIZE, "%s", setting.defaultValue);
    return RM_STATUS_OK;
}

RM_STATUS getInstallDirPath(char* path)
{
    return readSettingOrWriteDefault(
        {.key = "InstallDir",
         .defaultValue = "/opt/dovove/vorevuzad/",
         .readError = "getInstallDirPath: call to getKeyValue INSTALL_DIR_KEY failed\n",
         .defaultWriteError = "getInstallDirPath: call to setKeyValue INSTALL_DIR_KEY failed\n"},
        path);
}

RM_STATUS getOptDirPath(char* path)
{
    return readSettingOrWriteDefault({.key = "OptDir",
                                      .defaultValue = "/var/opt/dovove/vorevuzad",
                                      .readError = "getOptDirPath: call to getKeyValue OPT_DIR_KEY failed\n",
                                      .defaultWriteError = "getOptDirPath: call to setKeyValue OPT_DIR_KEY failed\n"},
                                     path);
}

RM_STATUS getLogFilePath(char* path)
{
    return readSettingOrWriteDefault({.key = "LogFilePath",
                                      .defaultValue = LOG_FILE_PATH_DEFAULT,
                                      .readError = "getLogFilePath: call to getKeyValue failed\n",
                                      // The function name is wrong, but the text must not change (see Setting).
                                      .defaultWriteError = "getLogFileName: call to setKeyValue failed\n"},
                                     path);
}

RM_STATUS getIniFilePath(char* path)
{
    return readSettingOrWriteDefault({.key = "ConfFilePath",
                                      .defaultValue = SETTINGS_DIR "rm.conf",
                                      .readError = "getIniFilePath: call to getKeyValue failed\n",
                                      // The function name is wrong, but the text must not change (see Setting).
                                      .defaultWriteError = "getIniFileName: call to setKeyValue failed\n"},
                                     path);
}

// Creates the directory for firmware files, the repository, if it is missing.
static RM_STATUS createRepositoryIfMissing(const char* path)
{
    struct stat status;
    const bool isMissing = stat(path, &status) != 0 && errno == ENOENT;  // after another error, it may exist
    // Create the directory only if it is missing. This fails, for example, if a link of another user is in the path.
    if (!isMissing || createDirectoryUnlessLinkOfOtherUser(path, 0770))
        return RM_STATUS_OK;
    rm_printf("getRepository: call to mkdir failed. repository is <%s>\n", path);
    return RM_STATUS_ERROR_OPENING_RESOURCE;
}

// LastFWDir is the directory in which the front end first looks for firmware files. If this setting is missing, the
// function sets it to the repository.
static RM_STATUS setFirmwareDirectoryIfUnset(const char* repository)
{
    char last[256];
    if (!readFromMainSettingsFile("LastFWDir", last))
        return printAndReturnFailure("getRepository: 2nd call to getKeyValue failed\n");
    if (!*last && writeDefaultIfUnset("LastFWDir", repository) != RM_STATUS_OK)
        return printAndReturnFailure("getRepository: 2nd call to setKeyValue failed\n");
    return RM_STATUS_OK;
}

// Stores the path of the repository, the directory for firmware files, in `path`, and creates this directory. Also
// writes the defaults of RepositoryDir and LastFWDir if they have no value.
RM_STATUS getRepository(char* path)
{
    if (IsReadOnlyFS())
        return RM_STATUS_OK;  // There is no repository. The caller's text in `path` does not change.
    char repository[256];
    if (!readFromMainSettingsFile("RepositoryDir", repository))
        return printAndReturnFailure("getRepository: call to getKeyValue failed\n");
    if (!*repository) {
        snprintf(repository, sizeof repository, "%s", REP_DIR_DEFAULT);
        if (writeDefaultIfUnset("RepositoryDir", repository) != RM_STATUS_OK)
            return printAndReturnFailure("getRepository: call to setKeyValue failed\n");
    }
    // Some callers ignore a failure of the next steps, and use this path. After success, the path ends with a slash.
    snprintf(path, TEXT_BUFFER_SIZE, "%s", repository);
    if (const RM_STATUS status = setFirmwareDirectoryIfUnset(repository)) {
        // A member of the management groups can make the settings file unusable. Root must still be able to start the
        // library, which needs the repository.
        const bool mayBeCausedByGroupMember = canManagementGroupsWriteSettings();
        if (!mayBeCausedByGroupMember)
            return status;
    }
    if (RM_STATUS status = createRepositoryIfMissing(repository))
        return status;
    snprintf(path, TEXT_BUFFER_SIZE, "%s/", repository);
    return RM_STATUS_OK;
}

// ---- Flags and the management host

// Reads a setting into *flag. isSet(value) returns whether a value of the setting means 1. If the setting has no value,
// the function writes the default to the settings file, and returns it.
static RM_STATUS readFlagOrWriteDefault(const Setting& setting, bool (*isSet)(std::string_view value), uint32_t* flag)
{
    char value[256];
    *flag = 0;
    if (RM_STATUS status = readSettingOrWriteDefault(setting, value))
        return status;
    *flag = isSet(value);
    return RM_STATUS_OK;
}

// Reads whether the setting ServerRemoteOperation has the value "enabled".
RM_STATUS getServerOperatingMode(uint32_t* enabled)
{
    return readFlagOrWriteDefault(
        {.key = "ServerRemoteOperation",
         .defaultValue = "disabled",
         .readError = "getServerOperatingMode: call to getKeyValue failed\n",
         .defaultWriteError = "getServerOperatingMode: call to setKeyValue failed\n"},
        [](std::string_view value) { return value == "enabled"; }, enabled);
}

RM_STATUS getSecurityMode_Lin(uint32_t* enabled)
{
    return readFlagOrWriteDefault(
        {.key = "SecureManagement",
         .defaultValue = "disabled",
         .readError = "getServerSecurityMode: call to getKeyValue failed\n",
         .defaultWriteError = "getServerSecurityMode: call to setKeyValue failed\n"},
        [](std::string_view value) { return value == "enabled"; }, enabled);
}

RM_STATUS getManagementHostMode(uint32_t* enabled)
{
    return readFlagOrWriteDefault(
        {.key = "ManagementHost",
         .defaultValue = "false",
         .readError = "getManagementHostMode: call to getKeyValue failed for 'management_host' key\n",
         .defaultWriteError = "getManagementHostMode: call to setKeyValue failed\n"},
        // Unlike the other flags, this flag is set by every text except "false".
        [](std::string_view value) { return value != "false"; }, enabled);
}

RM_STATUS getExclusiveHostMgmnt(uint32_t* enabled)
{
    return readFlagOrWriteDefault(
        {.key = "ExclusiveHostMgmnt",
         .defaultValue = "false",
         .readError = "getExclusiveHostMgmnt: call to getKeyValue failed for 'exclusive' key\n",
         .defaultWriteError = "getExclusiveHostMgmnt: call to setKeyValue failed\n"},
        [](std::string_view value) { return value == "true"; }, enabled);
}

RM_STATUS getMgmntHostIpAddress(char* address)
{
    if (!readFromMainSettingsFile("MngmtHostIpAddress", address))
        return printAndReturnFailure("getMgmntHostIpAddress: call to getKeyValue failed for MngmtHostIpAddress key\n");
    return RM_STATUS_OK;
}

// Writes a setting. If this fails, the function prints a message that begins with the text `caller`. In the message,
// the key is called keyInMessage, which can differ from the real key.
static RM_STATUS writeSettingToMainFile(const char* key, const char* value, const char* caller,
                                        const char* keyInMessage)
{
    char old[256];
    if (!readFromMainSettingsFile(key, old)) {
        rm_printf("%s: call to getKeyValue failed for %s key\n", caller, keyInMessage);
        return RM_STATUS_ERROR_OPENING_RESOURCE;
    }
    const RM_STATUS status = replaceKeyValue(MAIN_SETTINGS_FILE, key, value);
    // This message is part of the output of the product, so its texts must not change. They name setKeyValue() if the
    // key had no value, although this function always calls replaceKeyValue().
    if (status != RM_STATUS_OK)
        rm_printf("%s: call to %s failed\n", caller, *old ? "replaceKeyValue" : "setKeyValue");
    return status;
}

RM_STATUS setManagementHostMode(const uint32_t* enabled)
{
    return writeSettingToMainFile("ManagementHost", *enabled ? "true" : "false", "setManagementHostMode",
                                  /* keyInMessage */ "'management host'");
}

RM_STATUS setExclusiveHostMgmnt(const uint32_t* enabled)
{
    return writeSettingToMainFile("ExclusiveHostMgmnt", *enabled ? "true" : "false", "setExclusiveHostMgmnt",
                                  /* keyInMessage */ "'exclusive'");
}

RM_STATUS setMgmntHostIpAddress(const char* address)
{
    constexpr size_t MAX_ADDRESS_LENGTH = 256;
    // All functions for the main settings file create the file, even if they fail afterwards.
    createFileIfMissing(MAIN_SETTINGS_FILE);
    if (std::string_view(address).size() > MAX_ADDRESS_LENGTH) {
        rm_printf("setMgmntHostIpAddress: ip address passed in = %s is too long.\n", address);
        return RM_STATUS_ERROR_OPENING_RESOURCE;
    }
    return writeSettingToMainFile("MngmtHostIpAddress", address, "setMgmntHostIpAddress",
                                  /* keyInMessage */ "MngmtHostIpAddress");
}

// ---- The discovery settings file

// Returns the second field of a line whose fields are separated by colons. Empty fields are not counted.
static std::string getSecondColonSeparatedField(std::string_view line)
{
    line = withoutLineEnd(line);
    line.remove_prefix(std::min(line.find_first_not_of(':'), line.size()));
    line.remove_prefix(std::min(line.find(':'), line.size()));
    line.remove_prefix(std::min(line.find_first_not_of(':'), line.size()));
    return std::string(line.substr(0, line.find(':')));
}

RM_STATUS getTcpPortNumber(uint16_t* port)
{
    *port = DEFAULT_OOB_PORT;
    std::string file;
    if (!readWholeFile(DISC_SETTINGS_FILE, file)) {
        rm_printf("\ngetTcpPortNumber: error on OPEN of %s file.\n", DISC_SETTINGS_FILE);
        return RM_STATUS_ERROR_FILE_NOT_FOUND;
    }
    RM_STATUS status = RM_STATUS_ERROR_READING_RESOURCE;
    std::string_view content = file;
    while (!content.empty()) {
        constexpr size_t MAX_LINE_LENGTH = 255;  // a longer line is read in pieces of this length
        const std::string_view line = takeLine(content, MAX_LINE_LENGTH);
        if (line.find(AGENT_PORT_KEY) == std::string_view::npos)
            continue;
        status = RM_STATUS_OK;
        const std::string field = getSecondColonSeparatedField(line);
        if (field.empty())
            continue;
        const long number = strtol(field.c_str(), nullptr, 0);
        // The number 0 is returned to the caller like a valid port, although no agent can use it.
        if (number != 0 && !isValidAgentPort(number)) {
            rm_printf("Port number must be greater than 1023 and less than 65536.\n");
            return RM_STATUS_ERROR_CNA_MAXIMUM;  // means that a number is out of range, not only for CNAs
        }
        *port = uint16_t(number);
    }
    return status;
}
