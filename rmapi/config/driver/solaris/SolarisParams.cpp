#include "rmapi/config/driver/solaris/SolarisParams.h"

#include <cstring>
#include <span>

#include "common/FieldText.h"
#include "common/Log.h"
#include "common/locks/Semaphores.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/DriverRecord.h"
#include "rmapi/adapters/readings/LinuxDistribution.h"
#include "rmapi/config/driver/DriverParamsRecords.h"
#include "rmapi/config/driver/solaris/SolarisFiles.h"

// ---- The driver and its files

namespace {

struct Driver {
    int board;
    uint32_t type;
    std::string name;
};

// The configuration files of a driver (see SolarisParams.h).
struct Files {
    explicit Files(const Driver& driver);
    RM_STATUS read();
    RM_STATUS write() const;

    bool isRelease510;  // release 5.10 of Solaris has only one file
    SolarisFile primary;
    std::optional<SolarisFile> legacy;
    bool hasLegacyChanged = false;
};

}  // namespace

// Reads the type and the name of a board's driver. Returns no value if the driver does not reply.
static std::optional<Driver> readDriverTypeAndName(int board)
{
    constexpr uint8_t INITIATOR_DRIVER = 20, TARGET_DRIVER = 22;
    KdlDrvInfo info;
    if (readDriverAndPortInfo(board, info) != KDL_OK)
        return std::nullopt;
    if (info.driverType != INITIATOR_DRIVER && info.driverType != TARGET_DRIVER)
        return Driver{board, SOLARIS_FRFC, "frfc"};
    return Driver{board, info.driverType == TARGET_DRIVER ? SOLARIS_TARGET : SOLARIS_INITIATOR,
                  std::string(fieldText(info.driverName))};
}

static RM_STATUS readDriverTypeAndNameOfPort(const HBA_NAME& port, Driver& driver)
{
    const int board = RizGetBoardNumber(&port);
    if (board < 0)
        return RM_STATUS_ERROR_INVALID_HANDLE;
    const std::optional<Driver> found = readDriverTypeAndName(board);
    if (found)
        driver = *found;
    return found ? RM_STATUS_OK : RM_STATUS_ERROR;
}

// On release 5.10 of Solaris, a driver has only its legacy file. On later releases, it has a primary and a legacy file.
Files::Files(const Driver& driver) : primary{driver.type, driver.name}
{
    char version[64] = "";
    CRM_GetOsVersionStr(version, sizeof version);
    isRelease510 = strstr(version, "5.10");
    if (isRelease510)
        primary.name += "_legacy";
    else if (driver.type != SOLARIS_FRFC)
        legacy = SolarisFile{driver.type, driver.name + "_legacy"};
    // If the driver has an unknown name, SolarisFile::path() returns the same path for both files. Then there is only
    // one file to change.
    if (legacy && strcmp(legacy->path(), primary.path()) == 0)
        legacy.reset();
}

RM_STATUS Files::read()
{
    if (const RM_STATUS failed = primary.read())
        return failed;
    return legacy ? legacy->read() : RM_STATUS_OK;
}

RM_STATUS Files::write() const
{
    if (hasLegacyChanged)
        if (const RM_STATUS failed = legacy->write())
            return failed;
    return primary.write();
}

// Calls `visit(line, entry)` for each line whose first entry sets the parameter `name`. `entry` is this first entry.
static void forEachLineThatBeginsWithParam(SolarisFile& file, const Driver& driver, const std::string& name, auto visit)
{
    for (std::string& line : file.lines)
        if (const auto entry = parseSolarisConfigEntry(line, driver.name); entry && entry->name == name)
            visit(line, *entry);
}

// ---- Lists

// Like listChangeableParams(), but for Solaris, where the driver uses other numbers for the activation.
static RM_STATUS listSolarisParams(HBA_NAME port, uint16_t kind, uint32_t* count)
{
    return convertAndFilterDriverParams(port, count, [kind](RM_DriverParam& param) {
        // The index is the number with which the driver says when a change takes effect. On Solaris, the numbers 2 and
        // 3 have the same meaning.
        constexpr RM_ParamActivation ACTIVATIONS[] = {PARAM_ACTIVATION_UNKNOWN, PARAM_AT_ONCE, PARAM_AFTER_RESET,
                                                      PARAM_AFTER_RESET};
        param.activation = ACTIVATIONS[param.activation < std::size(ACTIVATIONS) ? param.activation : 0];
        if (kind == PARAM_GLOBAL)
            param.current = param.defaultValue;
        return (param.flags & PARAM_OFFERED) && (param.flags & kind);
    });
}

// Writes the list of parameters to gDriverParamsBuf1.
RM_STATUS GetDriverParamsSolaris(HBA_NAME port, uint32_t* count)
{
    return listSolarisParams(port, PARAM_PER_PORT, count);
}

// Copies the values of the file's global entries to the first `count` records of gDriverParamsBuf1.
static void copyGlobalParamValuesToList(SolarisFile& file, const Driver& driver, uint32_t count)
{
    for (RM_DriverParam& param : std::span(gDriverParamsBuf1, count))
        forEachLineThatBeginsWithParam(file, driver, param.name, [&](const std::string&, const SolarisEntry& entry) {
            if (entry.instance.empty() && entry.value)
                param.current = *entry.value;
        });
}

// Writes to gDriverParamsBuf1 a list of the parameters that apply to all ports. `count` receives their number. A
// parameter has its default value, unless a configuration file contains another value.
RM_STATUS GetDriverParamsGlobalSolaris(HBA_NAME port, uint32_t* count)
{
    Driver driver;
    if (const RM_STATUS failed = listSolarisParams(port, PARAM_GLOBAL, count))
        return failed;
    if (const RM_STATUS failed = readDriverTypeAndNameOfPort(port, driver))
        return failed;
    Files files(driver);
    // For an unknown reason, it is no failure if the primary file cannot be read. The parameters then have their
    // default values, even if the legacy file contains others.
    if (files.primary.read() != RM_STATUS_OK)
        return RM_STATUS_OK;
    if (files.legacy) {
        if (const RM_STATUS failed = files.legacy->read())
            return failed;
        copyGlobalParamValuesToList(*files.legacy, driver, *count);
    }
    // The values in the primary file have priority, so they are copied last.
    copyGlobalParamValuesToList(files.primary, driver, *count);
    return RM_STATUS_OK;
}

// ---- The running driver

// Changes a parameter of one board in the running driver. If `board` is BOARD_OF_PORT, uses the board of `port`.
static RM_STATUS setParamOnBoard(int board, HBA_NAME port, const char* request)
{
    RequestedParam param;
    if (const RM_STATUS failed = parseRequestAndFindParam(board, port, request, param))
        return failed;
    if (param.record.activation == DRIVER_CLASS_AFTER_REBOOT)
        return RM_STATUS_ERROR_PARAM_NOT_DYNAMIC;
    if (!param.isInRange())
        return RM_STATUS_ERROR_PARAM_RANGE;
    return SetCfgParamUnix(board, port, param.index, param.value);
}

// Changes a parameter in the running driver: for one port, or with SET_PARAM_GLOBAL for all ports that have the same
// driver.
RM_STATUS SdpSolarisDynamic(HBA_NAME port, const char* request, uint32_t flags)
{
    if (!(flags & SET_PARAM_GLOBAL))
        return setParamOnBoard(BOARD_OF_PORT, port, request);
    Driver driver;
    if (const RM_STATUS failed = readDriverTypeAndNameOfPort(port, driver))
        return failed;
    for (int board = 0; board < int(RizGetDovoveBoardCount()); ++board) {
        const std::optional<Driver> other = board == driver.board ? driver : readDriverTypeAndName(board);
        if (!other || other->name != driver.name)
            continue;
        HBA_NAME name;
        if (RizGetWwpn(board, &name) != RM_STATUS_OK) {
            LogMessage2(LogFp, "ERROR: SdpSolarisDynamic: RizGetWwpn() failed");
            continue;
        }
        if (!IsDovoveHBA(&name))
            continue;
        if (const RM_STATUS failed = setParamOnBoard(board, name, request))
            return failed;
    }
    return RM_STATUS_OK;
}

// ---- The files

// Returns the part of a line that follows the name of the parameter, for example "=30;\n". A decimal number above
// 0x7FFFFFFF is written as a negative number, for example 0xFFFFFFFF as -1.
static std::string formatEqualsSignAndValue(uint32_t value, bool useHex)
{
    char text[16];
    snprintf(text, sizeof text, useHex ? "=0x%x;\n" : "=%d;\n", value);
    return text;
}

// Returns the text after the first entry if it contains another entry. This text must remain when the first entry is
// changed or removed.
static std::string getTextAfterFirstParam(const std::string& line)
{
    const size_t next = line.find_first_not_of("; \t", line.find(';'));
    const std::string textAfterEntry = next == std::string::npos ? "" : line.substr(next);
    // Each entry contains the character '='. If this character comes after a '#', it is a part of a comment.
    const bool hasEntry = textAfterEntry.find('=') < textAfterEntry.find('#');
    return hasEntry ? textAfterEntry : "";
}

// Changes the value of the first entry in a line. Other entries in the same line remain.
static void setValueOfFirstParamInLine(std::string& line, uint32_t value, bool useHex)
{
    line = line.substr(0, line.find('=')) + formatEqualsSignAndValue(value, useHex) + getTextAfterFirstParam(line);
}

// Removes the first entry in a line. Other entries in the same line remain.
static void removeFirstParamFromLine(std::string& line)
{
    line = getTextAfterFirstParam(line);
}

// Reads the driver's configuration files, calls `edit(files, driver)`, and writes the files. Holds DRIVER_CONF_LOCK, so
// that no other process changes the files in the meantime.
static RM_STATUS changeConfigFiles(HBA_NAME port, auto edit)
{
    Driver driver;
    if (const RM_STATUS failed = readDriverTypeAndNameOfPort(port, driver))
        return failed;
    const FileLock lock(DRIVER_CONF_LOCK);
    if (!lock)
        return RM_STATUS_ERROR_PARAM_FILE_WRITE;
    Files files(driver);
    if (const RM_STATUS failed = files.read())
        return failed;
    edit(files, driver);
    return files.write();
}

// Parses a request to change the configuration files. Returns RM_STATUS_ERROR_PARAM_RANGE if its value is outside the
// limits of the parameter.
static RM_STATUS parseParamRequestAndCheckRange(HBA_NAME port, const char* request, RequestedParam& param)
{
    const RM_STATUS status = parseRequestAndFindParam(BOARD_OF_PORT, port, request, param);
    return status == RM_STATUS_OK && !param.isInRange() ? RM_STATUS_ERROR_PARAM_RANGE : status;
}

// Parses a request to change a value for all ports. Like parseParamRequestAndCheckRange(), but also accepts
// "ddi-forceattach", which is an option of the operating system and not a parameter of the driver.
static RM_STATUS parseDriverParamOrSystemOption(HBA_NAME port, const char* request, RequestedParam& param)
{
    constexpr std::string_view FORCE_ATTACH = "ddi-forceattach=";
    const RM_STATUS status = parseParamRequestAndCheckRange(port, request, param);
    if (status != RM_STATUS_ERROR_PARAM_NAME || !std::string_view(request).starts_with(FORCE_ATTACH))
        return status;
    // RM_STATUS_ERROR_PARAM_NAME means that the request contains a valid number, but not the name of a parameter. So
    // parseParamNumber() cannot fail.
    constexpr int NOT_IN_DRIVER_LIST = -1;
    param = {{.name = "ddi-forceattach"}, NOT_IN_DRIVER_LIST, *parseParamNumber(request + FORCE_ATTACH.size())};
    return RM_STATUS_OK;
}

// Sets the first global entry for a parameter, and removes all others. If `value` is empty, removes all entries.
// Returns false if there was no global entry.
static bool setGlobalEntryAndRemoveOthers(SolarisFile& file, const Driver& driver, const std::string& name,
                                          std::optional<uint32_t> value, bool useHex)
{
    bool hasGlobalEntry = false;
    forEachLineThatBeginsWithParam(file, driver, name, [&](std::string& line, const SolarisEntry& entry) {
        const bool isGlobal = entry.instance.empty();
        const bool isFirstGlobalEntry = isGlobal && !hasGlobalEntry;
        if (isGlobal)
            hasGlobalEntry = true;
        if (isFirstGlobalEntry && value)
            setValueOfFirstParamInLine(line, *value, useHex);
        else
            removeFirstParamFromLine(line);
    });
    return hasGlobalEntry;
}

// Resets the global entry in the legacy file, and removes the entries for single instances. The driver uses this file
// if the primary file does not contain the parameter.
static void setParamToDefaultInLegacyFile(Files& files, const Driver& driver, const RequestedParam& param, bool useHex)
{
    const std::string name = param.record.name;
    // If the legacy file contains no entry for this parameter, the file is not written.
    const auto markAsChanged = [&](const std::string&, const SolarisEntry&) { files.hasLegacyChanged = true; };
    forEachLineThatBeginsWithParam(*files.legacy, driver, name, markAsChanged);
    setGlobalEntryAndRemoveOthers(*files.legacy, driver, name, param.record.defaultValue, useHex);
}

// Sets the global entry in the primary file to the new value, and removes the entries for single instances.
static void setGlobalValueInPrimaryFile(Files& files, const Driver& driver, const RequestedParam& param, bool useHex)
{
    // After release 5.10, a default value is not stored: the global entry is removed instead.
    const bool mustStoreValue = files.isRelease510 || !param.isDefault();
    const auto value = mustStoreValue ? std::optional(param.value) : std::nullopt;
    const std::string name = param.record.name;
    const bool hasEntry = setGlobalEntryAndRemoveOthers(files.primary, driver, name, value, useHex);
    constexpr bool AS_DECIMAL = false;  // new entries are always decimal, even if the request is hexadecimal
    if (!hasEntry && value)
        files.primary.appended.push_back(name + formatEqualsSignAndValue(*value, AS_DECIMAL));
}

// Makes a permanent change ("Perm") for SetDriverParamSolaris() ("Sdp"): changes the global entry in the configuration
// files, and removes the entries for single instances of the driver.
RM_STATUS SdpSolarisPermGlobal(HBA_NAME port, const char* request, uint32_t)
{
    RequestedParam param;
    if (const RM_STATUS failed = parseDriverParamOrSystemOption(port, request, param))
        return failed;
    const bool useHex = strstr(request, "=0x");
    return changeConfigFiles(port, [&](Files& files, const Driver& driver) {
        if (files.legacy)
            setParamToDefaultInLegacyFile(files, driver, param, useHex);
        setGlobalValueInPrimaryFile(files, driver, param, useHex);
    });
}

// Sets the value for one instance of the driver. If this is the same as the global value, removes the entry
// for the instance.
static void setValueForDriverInstance(SolarisFile& file, const Driver& driver, const std::string& instance,
                                      const RequestedParam& param)
{
    // Find the line with the global entry, and the line with the entry for the instance. If the file contains one of
    // these entries again, remove the repeated entry.
    std::string *globalLine = nullptr, *instanceLine = nullptr;
    uint32_t globalValue = param.record.defaultValue;
    forEachLineThatBeginsWithParam(file, driver, param.record.name, [&](std::string& line, const SolarisEntry& entry) {
        const bool isGlobal = entry.instance.empty();
        if (isGlobal && !globalLine) {
            globalLine = &line;
            globalValue = entry.value.value_or(globalValue);
        } else if (entry.instance == instance && !instanceLine) {
            instanceLine = &line;
        } else if (isGlobal || entry.instance == instance) {
            removeFirstParamFromLine(line);
        }
    });

    // The instance needs its own entry only if its value differs from the global value. This entry uses the same number
    // format as the global entry.
    const bool useHex = globalLine && globalLine->find("0x") != std::string::npos;
    if (instanceLine && param.value == globalValue)
        removeFirstParamFromLine(*instanceLine);
    else if (instanceLine)
        setValueOfFirstParamInLine(*instanceLine, param.value, useHex);
    else if (param.value != globalValue)
        file.appended.push_back(instance + '-' + param.record.name + formatEqualsSignAndValue(param.value, useHex));
}

// Changes a parameter permanently for one port, in the entry for this port's instance of the driver.
RM_STATUS SdpSolarisPermSpecific(HBA_NAME port, const char* request, uint32_t)
{
    RequestedParam param;
    if (const RM_STATUS failed = parseParamRequestAndCheckRange(port, request, param))
        return failed;
    if (!LocalAdapterHandle(port))  // only checks whether the HBA API lists the port
        return RM_STATUS_ERROR_WWN_FORMAT;
    return changeConfigFiles(port, [&](Files& files, const Driver& driver) {
        const std::string instance = driver.name + std::to_string(adapters[driver.board].driverInstance);
        // The new entry is stored in the primary file. So remove the old entry for this instance from the legacy file.
        if (files.legacy)
            forEachLineThatBeginsWithParam(*files.legacy, driver, param.record.name,
                                           [&](std::string& line, const SolarisEntry& entry) {
                                               if (entry.instance != instance)
                                                   return;
                                               removeFirstParamFromLine(line);
                                               files.hasLegacyChanged = true;
                                           });
        setValueForDriverInstance(files.primary, driver, instance, param);
    });
}

RM_STATUS SetDriverParamSolaris(HBA_NAME port, const char* request, uint32_t flags)
{
    // Some parameters cannot be changed in the running driver, but still in its configuration files.
    const RM_STATUS status = SdpSolarisDynamic(port, request, flags);
    const bool canChangeFiles = status == RM_STATUS_OK || status == RM_STATUS_ERROR_PARAM_NOT_DYNAMIC;
    const bool isPermanent = flags & SET_PARAM_PERMANENT;
    if (!isPermanent || !canChangeFiles)
        return status;
    const auto changeFiles = flags & SET_PARAM_GLOBAL ? SdpSolarisPermGlobal : SdpSolarisPermSpecific;
    return changeFiles(port, request, flags);
}
