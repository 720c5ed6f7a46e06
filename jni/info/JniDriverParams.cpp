// Natives that read and change driver parameters. They also write and check the files in which the front end stores
// driver parameters for batch jobs.
#include <fcntl.h>
#include <strings.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>

#include "RmParams.h"
#include "boe.h"
#include "common/Bytes.h"
#include "common/Files.h"
#include "jni/support/JniSupportAttributes.h"
#include "jni/support/JniSupportFetch.h"

namespace {

// ---- How the front end shows a parameter: as a switch, or as a decimal or hexadecimal number

// clang-format off
constexpr const char* booleanParamTable[] = {
    "ack0", "enable-auth", "enable-npiv", "EnableAUTH", "EnableNPIV", "check-cond-err", "delay_rsp-err",
    "dqfull-throttle", "fcp-on", "network-on", "use-adisc", "device-report", "zone-rscn", "qfull-rsp-err",
    "allowack0", "attemptreestablish", "automap", "brokenrscn", "checkconderr", "class2enable", "crfintrpt",
    "debugerrorint", "delayrsperr", "disableack0", "discmethod", "dgfullthrottle", "elstimeout", "enableack0",
    "enabledfdmi", "enabledpc", "enablefailover", "fcpon", "fctape", "forcelogi", "groupinterrupts", "initialdelay",
    "lipffrecovery", "logerrors", "logonly", "multiplescsiclaims", "networkon", "nsqueryall", "quickfail",
    "regfcptype", "registerforstatechange", "reportasdisk", "resetff", "retrynodepurge", "retryplogiopenfailure",
    "retryunitattention", "scandeviceidorder", "scan-down", "sendecho", "showunknowns", "simulateDevice", "snsall",
    "taperesetmask", "trafficcop", "translatequeuefull", "uniquenodewwns", "useadisc", "usereportluns",
    "useresetforretry", "usetargetreset", "target-mode", "enablefip", "enable-oas", "EnableOAS"};
constexpr const char* hexParamTable[] = {
    "log-verbose", "drivertracemask", "dovoveoption", "hardalpa", "initlinkflags", "logverbose", "fftracemask",
    "console-errors", "console-notices", "console-warnings", "log-errors", "log-notices", "log-warnings", "fm-capable"};
// clang-format on

bool containsNameIgnoringCase(const std::string& name, std::span<const char* const> list)
{
    return std::ranges::any_of(list, [&](const char* each) { return strcasecmp(name.c_str(), each) == 0; });
}

bool isBooleanParam(const std::string& name, const RM_DriverParam& param)
{
    // In some drivers, these two switches are numbers from 0 to 3.
    constexpr const char* SWITCHES_OR_NUMBERS[] = {"logerrors", "automap"};
    const bool isNumber = param.low == 0 && param.high == 3 && containsNameIgnoringCase(name, SWITCHES_OR_NUMBERS);
    return containsNameIgnoringCase(name, booleanParamTable) && !isNumber;
}

// Reads the version of the management software on a host. For the version 11.4.204.0, `numbers` receives 11, 4, 204 and
// 0. If the host does not report a version, all numbers are 0.
RM_STATUS getAdmServerVersionTuples(HBA_NAME port, HBA_NAME host, std::array<int, 4>& numbers)
try {
    constexpr size_t MAX_VERSION_LENGTH = 20;
    numbers = {};
    constexpr uint32_t BLOCK_SIZE = 2048;  // in bytes
    AttributeBlock block(BLOCK_SIZE);
    if (const RM_STATUS failed = block.read(RM_GetServerAttributes, host, port))
        return failed;
    const AttributeValues values = block.values();
    if (const auto bytes = values.findBytes(RemoteManagerVersion); !bytes || bytes->size() > MAX_VERSION_LENGTH)
        return RM_STATUS_OK;
    std::string version(values.text(RemoteManagerVersion));
    for (int& number : numbers) {
        number = atoi(version.c_str());
        // Erase this number and the dot behind it. No dot follows the last number, so the text is empty then.
        const size_t dot = version.find('.');
        version.erase(0, dot == std::string::npos ? version.size() : dot + 1);
    }
    return RM_STATUS_OK;
} catch (const std::bad_alloc&) {
    printToStdout("\nERROR: ZOZIRO_GetServerAttributes: Unable to allocate buffer");
    return RM_STATUS_ERROR;
}

// Returns the RM_ParamActivation of a global parameter: what must happen before the driver uses a changed value.
jint getWhenGlobalParamTakesEffect(const std::string& name, const RM_DriverParam& param, HBA_NAME host, HBA_NAME port)
{
    uint32_t driver = 0;
    std::array<int, 4> version;
    // A Linux driver uses a changed queue depth at once, but only with some versions of the management software: with
    // 12.6, but not with 13.0. Keep this rule, because the front end has always received these results.
    const bool isImmediate =
        strcasecmp(name.c_str(), "lun-queue-depth") == 0 && RM_GetDriverType(host, port, &driver) == RM_STATUS_OK &&
        (driver == LINUX_UP_TO_7 || driver == LINUX_FROM_8) &&
        getAdmServerVersionTuples(port, host, version) == RM_STATUS_OK && version[0] > 11 && version[1] > 5;
    return isImmediate ? jint{PARAM_AT_ONCE} : param.activation;
}

// Returns the text of a field. Ignores the last byte of the field, which must always be the terminating NUL.
template <size_t SIZE>
std::string convertFieldToString(const char (&field)[SIZE])
{
    return {field, strnlen(field, SIZE - 1)};
}

enum class ParamScope { PORT, ALL_PORTS };

// Adds a Java DriverParam to the list for each parameter of a port, or for each parameter that is valid for all ports.
jint listDriverParams(Java& java, ParamScope scope, jobject hostArg, jobject portArg, jobject listArg)
{
    const JavaClass type = java.lookUpClass("DriverParam");
    const auto newParam = type.constructor<>();
    const auto setParam =
        type.method<void(String, jlong, jlong, jlong, jlong, jint, jint, jint, jboolean, String)>("setDriverParam");
    const JavaList list = java.wrapList(listArg);
    const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);

    const bool isGlobal = scope == ParamScope::ALL_PORTS;
    const auto read = isGlobal ? RM_GetDriverParamsGlobal : RM_GetDriverParams;
    const auto params = fetchEntries<RM_DriverParam>(
        {.firstCapacity = 256, .retryCodes = {RM_STATUS_ERROR_BUFFER_TOO_SMALL}},
        [&](RM_DriverParam* buffer, uint32_t* count) { return read(host, port, buffer, count); });
    list.fill(params.entries, [&](const RM_DriverParam& param) {
        const std::string name = convertFieldToString(param.name);
        const jobject object = newParam();
        // When a global parameter takes effect can also depend on the versions of the driver and of the agent.
        const jint activation =
            isGlobal ? getWhenGlobalParamTakesEffect(name, param, host, port) : jint{param.activation};
        const bool isHexadecimal = containsNameIgnoringCase(name, hexParamTable);
        setParam(object, name, jlong{param.current}, jlong{param.defaultValue}, jlong{param.low}, jlong{param.high},
                 activation, jint{param.flags}, jint{isBooleanParam(name, param)}, isHexadecimal,
                 convertFieldToString(param.help));
        return object;
    });
    return jint(params.status);
}

// ---- Parameter files

constexpr char MAGIC[] = "DPV";
constexpr size_t MAX_PATH_LENGTH = 255;
constexpr size_t MAX_ENTRY_LENGTH = 127;

RM_STATUS writeDriverParamFile(const char* path, BOE_PARAM_FILE_HEADER header, const std::vector<std::string>& entries)
{
    copyText(header.magic, MAGIC);
    copyText(header.count, std::to_string(entries.size()));
    std::string content(reinterpret_cast<const char*>(&header), sizeof header);
    for (const std::string& entry : entries)
        content += (&entry == entries.data() ? "" : ",") + entry;  // a comma before each entry except the first
    if (replaceFile(path, content))
        return RM_STATUS_OK;
    // replaceFile() has set errno.
    return errno == ENOENT ? RM_STATUS_ERROR_NO_ENTITY : RM_STATUS_ERROR_OPENING_RESOURCE;
}

}  // namespace

jint Java_RmApiJni_JniGetDriverParams(JNIEnv* env, jobject, jobject host, jobject port, jobject list,
                                      jboolean isNewThread)
{
    return runNative(env, {.registersThread = isNewThread},
                     [&](Java& java) { return listDriverParams(java, ParamScope::PORT, host, port, list); });
}

jint Java_RmApiJni_JniGetDriverParamsGlobal(JNIEnv* env, jobject, jobject host, jobject port, jobject list,
                                            jboolean isNewThread)
{
    return runNative(env, {.registersThread = isNewThread},
                     [&](Java& java) { return listDriverParams(java, ParamScope::ALL_PORTS, host, port, list); });
}

jint Java_RmApiJni_JniSetDriverParam(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject param,
                                     jboolean isNewThread)
{
    return runNative(env, {.registersThread = isNewThread}, [&](Java& java) {
        const JavaClass type = java.lookUpClass("DriverParam");
        const auto getName = type.method<String()>("getDriverParamName");
        const auto getValue = type.method<jlong()>("getDriverParamValue");
        const auto isTemporary = type.method<jboolean()>("getDriverParamTemporary");
        const auto isGlobal = type.method<jboolean()>("getDriverParamGlobal");
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);

        constexpr size_t MAX_NAME_LENGTH = 77;  // so that the assignment fits into `request`; real names are shorter
        const JavaText name = getName(param).truncate(MAX_NAME_LENGTH);
        char request[128];
        snprintf(request, sizeof request, "%s=0x%llx", name.c_str(), static_cast<unsigned long long>(getValue(param)));
        const int duration = isTemporary(param) ? 0 : SET_PARAM_PERMANENT;
        return RM_SetDriverParam(host, port, request, duration | (isGlobal(param) ? SET_PARAM_GLOBAL : 0));
    });
}

// Writes the selected parameters to a file, which a batch job can apply to other ports. The front end defines the
// meaning of `first`, `second` and `third`.
jint Java_RmApiJni_JniSaveDriverParameters(JNIEnv* env, jobject, jstring pathArg, jstring first, jstring second,
                                           jstring third, jobject listArg)
{
    return runNative(env, [&](Java& java) {
        const JavaClass type = java.lookUpClass("DriverParam");
        const auto getNameAndValue = type.method<String()>("getNameValuePair");
        const auto isSelected = type.method<jboolean()>("isSelected");
        const JavaList list = java.wrapList(listArg);
        const JavaText path = java.readText(pathArg, MAX_PATH_LENGTH);
        BOE_PARAM_FILE_HEADER header{};
        copyText(header.firstText, java.readText(first).view());
        copyText(header.secondText, java.readText(second).view());
        copyText(header.thirdText, java.readText(third).view());
        std::vector<std::string> entries;
        list.forEach([&](jobject param) {
            if (isSelected(param))
                entries.emplace_back(getNameAndValue(param).truncate(MAX_ENTRY_LENGTH).view());
        });

        const RM_STATUS status = writeDriverParamFile(path.c_str(), header, entries);
        if (status == RM_STATUS_OK)
            java.traceNativeName(" done");
        return status;
    });
}

// Checks a file that JniSaveDriverParameters() has written. Returns the texts `first` and `second` that this function
// has stored, separated by ":::", or an empty text if the file is not valid.
jstring Java_RmApiJni_JniValidateDpvFile(JNIEnv* env, jobject, jstring path)
{
    return runNativeReturningText(env, {.trace = NO_TRACE}, [&](Java& java) -> std::string {
        const Descriptor file(open(java.readText(path, MAX_PATH_LENGTH).c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
        BOE_PARAM_FILE_HEADER header;
        if (!file || read(file.get(), &header, sizeof header) != sizeof header ||
            memcmp(header.magic, MAGIC, sizeof MAGIC) != 0)
            return "";
        java.traceNativeName();
        return std::string(getTextView(header.firstText)).append(":::").append(getTextView(header.secondText));
    });
}
