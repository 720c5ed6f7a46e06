#include "rmapi/adapters/boards/Sysfs.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <string>

#include "common/Bytes.h"
#include "common/Files.h"
#include "common/Log.h"

int readSysfsNode(const char* path, char* text, int size)
{
    const Descriptor file(open(path, O_RDONLY | O_CLOEXEC));
    if (!file) {
        trace(TRACE_DETAIL, "[readSysfsNode]: Failed to open file: %s", path);
        return 1;
    }
    const ssize_t length = read(file.get(), text, static_cast<size_t>(size - 1));
    text[std::max<ssize_t>(length, 0)] = '\0';
    text[strcspn(text, "\n")] = '\0';
    if (length > 0)
        return 0;
    trace(TRACE_DETAIL, "[readSysfsNode]: Failed to read file: %s", path);
    return 1;
}

// Parses the name of a port from sysfs, such as "0x10000002d0f00001". Returns 0, or 1 if the text is not a valid name.
int strWwn2HbaName(HBA_NAME* name, const char* text)
{
    constexpr size_t LENGTH_LIMIT = 24;  // the text must be shorter than this
    constexpr size_t DIGITS = 16;        // of a WWN; up to 5 more digits are accepted, and ignored
    *name = {};
    if (strnlen(text, LENGTH_LIMIT) == LENGTH_LIMIT || text[0] != '0' || (text[1] != 'x' && text[1] != 'X'))
        return 1;
    const std::string digits = text + 2;
    if (digits.size() < DIGITS || digits.find_first_not_of("0123456789abcdefABCDEF") != std::string::npos)
        return 1;
    storeBe<uint64_t>(name->wwn, strtoull(digits.substr(0, DIGITS).c_str(), nullptr, 16));
    return 0;
}

bool isVirtualPortInSysfs(const std::string& host)
{
    char type[64] = "";
    readSysfsNode(("/sys/class/fc_host/" + host + "/port_type").c_str(), type, sizeof type);
    return strcmp(type, "NPIV VPORT") == 0;
}

uint64_t countDeviceEvents()
{
    char count[32] = "";
    readSysfsNode("/sys/kernel/uevent_seqnum", count, sizeof count);
    return strtoull(count, nullptr, 10);
}
