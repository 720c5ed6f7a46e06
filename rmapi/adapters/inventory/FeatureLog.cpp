#include "rmapi/adapters/inventory/FeatureLog.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>

#include "common/FilesLinks.h"
#include "common/HexText.h"
#include "common/Lines.h"
#include "common/Settings.h"
#include "common/security/Cipher.h"

// ---- Log file

std::string getLogDirectory()
{
    char optDir[256] = "";
    return (getOptDirPath(optDir) == RM_STATUS_OK ? std::string(optDir) : "/tmp") + "/logs";
}

// Searches only the first `searchedLength` characters of each line in rm.conf.
bool isFileLogEnabledInSettings(size_t searchedLength)
{
    // The number is the flag TRACE_ADAPTER (Log.h). The option must be written exactly like this.
    constexpr char ENABLING_OPTION[] = "LOG_MODE=0x00008000";
    Lines options;
    readLines(SETTINGS_DIR "rm.conf", options);
    return std::ranges::any_of(options, [&](const std::string& line) {
        return line.substr(0, searchedLength).find(ENABLING_OPTION) != line.npos;
    });
}

// Opens the log file, and deletes its old contents. Other users may have created a link or a file with the name of the
// log. So the log must be a regular file of this user without another hard link.
static Descriptor openAndEmptyLog(const std::string& path)
{
    constexpr mode_t OWNER_ONLY = 0600;
    constexpr nlink_t ONE_LINK = 1;
    Descriptor file =
        openUnlessLinkOfOtherUser(path, O_WRONLY | O_CREAT | O_APPEND | O_NOFOLLOW | O_NONBLOCK, OWNER_ONLY);
    struct stat state;
    const bool isUsable = file && fstat(file.get(), &state) == 0 && S_ISREG(state.st_mode) &&
                          state.st_uid == geteuid() && state.st_nlink == ONE_LINK &&
                          fchmod(file.get(), OWNER_ONLY) == 0 && ftruncate(file.get(), 0) == 0;
    return isUsable ? std::move(file) : Descriptor();
}

HBAFeatureLogFile::HBAFeatureLogFile(const std::string& path) : m_File(openAndEmptyLog(path)) {}

// The kernel appends each block as a whole, so no lock is needed. If a thread held a lock during fork(), the child
// process would wait for it forever.
void HBAFeatureLogFile::write(const std::string& block)
{
    writeAll(m_File.get(), block);  // ignore a failure, for example a full disk, because it affects only the log
}

void HBAFeatureLogFile::writeHeader(const std::string& title)
{
    const std::string line = std::string(51, '~') + "\n";
    write(line + " " + title + " \n Run date: " + todayDate() + "\n" + line);
}

void HBAFeatureLogFile::entry(const std::string& text)
{
    write(text + "\n");
}

// Writes a text to the log, between two lines of asterisks.
void HBAFeatureLogFile::comment(const std::string& text)
{
    const std::string line = std::string(53, '*') + "\n";
    write(line + "*" + text + "\n" + line);
}

std::string HBAFeatureLogFile::todayDate()
{
    const time_t now = time(nullptr);
    char text[26] = "";
    return ctime_r(&now, text) ? text : "\n";  // the text of ctime_r() also ends with a new line
}

// ---- Conversions

constexpr size_t MAC_SIZE = 6;

std::string Convert::toString(unsigned char value)
{
    char digits[3];
    snprintf(digits, sizeof digits, "%x", value);
    return digits;
}

std::string Convert::toString(const uint8_t* bytes, size_t length)
{
    if (!bytes)
        return "";
    // A text would not begin with two zeros. So these 6 bytes are a MAC address. Other MAC addresses are not
    // recognized.
    if (length == MAC_SIZE && bytes[0] == 0 && bytes[1] == 0)
        return hexText(bytes, length);
    const auto* text = reinterpret_cast<const char*>(bytes);
    return std::string(text, strnlen(text, length));
}

std::string Convert::toString(const HBA_NAME* name)
{
    return name ? formatWwn(*name) : "";
}

std::string Convert::MACtoString(const uint8_t* mac)
{
    return mac ? hexText(mac, MAC_SIZE, "-") : "";
}

int32_t Convert::StringToInt32(const std::string& text)
{
    // "0x" is expected at the start of the text. If it is at another position, the result has no meaning.
    constexpr size_t PREFIX_LENGTH = 2;
    const bool hexadecimal = text.find("0x") != std::string::npos;
    return int32_t(hexadecimal ? strtoll(text.c_str() + PREFIX_LENGTH, nullptr, 16)
                               : strtoll(text.c_str(), nullptr, 10));
}

// Returns a random number from value to value + 9.
int Convert::GenerateRandomNear(int value)
{
    uint8_t random = 0;
    fillWithRandomBytes(&random, 1);
    constexpr int RANGE = 10;
    return value + random % RANGE;
}

bool Convert::isValidMACAddress(const uint8_t* mac)
{
    return std::any_of(mac, mac + MAC_SIZE, [](uint8_t byte) { return byte != 0; });
}

static constexpr struct {
    const char* name;
    int number;
} InterfaceTypeMap[] = {
    {"CX4_10GB_TYPE", 1},   {"XFP_10GB_TYPE", 2}, {"SFP_1GB_TYPE", 3},    {"SFP_PLUS_10GB_TYPE", 4},
    {"KR_10GB_TYPE", 5},    {"KX4_10GB_TYPE", 6}, {"BASET_10GB_TYPE", 7}, {"BASET_1000_TYPE", 8},
    {"BASEX_1000_TYPE", 9}, {"SGMII_TYPE", 10},   {"QSFP_TYPE", 11},
};

int MapInterfaceType(const char* name)
{
    for (const auto& type : InterfaceTypeMap)
        if (name && strcmp(type.name, name) == 0)
            return type.number;
    return 0;
}
