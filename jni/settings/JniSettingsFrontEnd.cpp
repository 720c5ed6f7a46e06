// Reads and writes the front end's own data: its options, its context (a line of text), and the aliases of ports.
#include <charconv>

#include "common/Files.h"
#include "common/Settings.h"
#include "jni/settings/JniSettings.h"

namespace {

constexpr char CONTEXT_FILE[] = "/etc/direzeContext";
constexpr size_t MAX_CONTEXT_LENGTH = 255;

constexpr char ALIAS_FILE[] = "/etc/dovoveHBAalias";
constexpr char ALIAS_SEPARATOR = '=';  // not a colon, because port names contain colons
constexpr size_t MAX_PORT_NAME_LENGTH = 31, MAX_ALIAS_LENGTH = 47;

RM_STATUS replaceFileContent(const char* path, std::string_view content)
{
    return replaceFile(path, content, SETTINGS_FILE_MODE) ? RM_STATUS_OK : RM_STATUS_ERROR_OPENING_RESOURCE;
}

// ---- Options

struct Option {
    const char* key;
    const char* getter;
    const char* defaultValue;
};

// The options of the front end. Their order is the order of the lines in OPTIONS_SETTINGS_FILE, and the order of the
// arguments of the Java method SetRMOptions().
constexpr Option SWITCHES[] = {
    {"GroupByHost", "getGroupByHostNameOption", "true"},  {"GroupByFabric", "getGroupByFabricAddressOption", "false"},
    {"LocalHBAsOnly", "getLocalHBAsOnlyOption", "false"}, {"AdvancedMode", "getAdvancedModeOption", "false"},
    {"ToolTips", "getToolTipsOption", "false"},
};
constexpr Option WINDOW[] = {
    {"ScreenPosX", "getScreenPosX", "-1"},
    {"ScreenPosY", "getScreenPosY", "-1"},
    {"FrameWidth", "getFrameWidth", "-1"},
    {"FrameHeight", "getFrameHeight", "-1"},
};
constexpr Option SPLITTER[] = {{"MainSplitterPosition", "getMainSplitterPosition", "0.0"}};

std::string formatOptionLine(const Option& option, const std::string& value)
{
    return option.key + (':' + value) + '\n';
}

std::string formatDefaultFrontEndOptions()
{
    std::string content;
    for (const auto options : std::initializer_list<std::span<const Option>>{SWITCHES, WINDOW, SPLITTER})
        for (const Option& option : options)
            content += formatOptionLine(option, option.defaultValue);
    return content;
}

std::string readFrontEndOption(const Option& option, const char* defaultValue)
{
    char value[256];
    return getKeyValue(OPTIONS_SETTINGS_FILE, option.key, value, sizeof value) == RM_STATUS_OK ? value : defaultValue;
}

// Reads the position of the splitter, which divides the window of the front end into two parts.
double readSplitterPosition()
{
    const Option& splitterPosition = SPLITTER[0];  // the only option of the splitter
    const std::string text = readFrontEndOption(splitterPosition, "");
    const size_t start = std::min(text.find_first_not_of(' '), text.size());  // from_chars() does not skip blanks
    double position = 0;
    // The file contains a decimal point. atof() would expect a decimal comma if the language of the user has one.
    std::from_chars(text.data() + start, text.data() + text.size(), position);
    return position;
}

std::string formatOptionValue(jdouble fraction)
{
    char text[320];  // the largest double has 309 digits before the point
    return {text, std::to_chars(text, std::end(text), fraction, std::chars_format::fixed, 2).ptr};
}

std::string formatOptionValue(bool isOn)
{
    return isOn ? "true" : "false";
}

std::string formatOptionValue(jint number)
{
    return std::to_string(number);
}

// The Java methods that return the options of one type: the switches (jboolean), the position and the size of the
// window (jint), or the position of the splitter (jdouble)
template <typename Type>
class OptionGetters {
public:
    OptionGetters(const JavaClass& type, std::span<const Option> options)
    {
        for (const Option& option : options)
            m_getters.emplace_back(option, type.method<Type()>(option.getter));
    }

    // Reads the options from the Java object. Returns their lines for OPTIONS_SETTINGS_FILE.
    std::string formatOptionLines(jobject object) const
    {
        std::string lines;
        for (const auto& [option, get] : m_getters)
            lines += formatOptionLine(option, formatOptionValue(get(object)));
        return lines;
    }

private:
    std::vector<std::pair<Option, Method<Type()>>> m_getters;
};

}  // namespace

jint Java_RmApiJni_JniGetRMOptions(JNIEnv* env, jobject, jobject holder)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const JavaClass type = java.lookUpClass("RMOptions");
        type.throwIfFrontEndLacksConstructor();  // refuses unsupported front ends
        const auto setOptions =
            type.method<void(jboolean, jboolean, jboolean, jboolean, jboolean, jint, jint, jint, jint, jdouble)>(
                "SetRMOptions");
        java.throwIfNull(holder);
        if (!createFileIfMissing(OPTIONS_SETTINGS_FILE, formatDefaultFrontEndOptions()))
            return RM_STATUS_ERROR_OPENING_RESOURCE;

        const auto isOn = [](size_t index) { return readFrontEndOption(SWITCHES[index], "") == "true"; };
        const auto readWindowValue = [](size_t index) { return atoi(readFrontEndOption(WINDOW[index], "-1").c_str()); };
        setOptions(holder, isOn(0), isOn(1), isOn(2), isOn(3), isOn(4), readWindowValue(0), readWindowValue(1),
                   readWindowValue(2), readWindowValue(3), readSplitterPosition());
        java.traceNativeName();
        return RM_STATUS_OK;
    });
}

jint Java_RmApiJni_JniSetRMOptions(JNIEnv* env, jobject, jobject options)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const JavaClass type = java.lookUpClass("RMOptions");
        type.throwIfFrontEndLacksConstructor();  // refuses unsupported front ends
        const OptionGetters<jboolean> switches(type, SWITCHES);
        const OptionGetters<jint> window(type, WINDOW);
        const OptionGetters<jdouble> splitter(type, SPLITTER);

        std::string content = switches.formatOptionLines(options);
        content += window.formatOptionLines(options);
        content += splitter.formatOptionLines(options);
        const RM_STATUS status = replaceFileContent(OPTIONS_SETTINGS_FILE, content);
        if (status == RM_STATUS_OK)
            java.traceNativeName(" NOT DONE");  // the text is wrong, but the traces have always contained it
        return status;
    });
}

// ---- Context

// Returns the line of text that the front end has stored with JniSaveDirezeContext().
jstring Java_RmApiJni_JniGetDirezeContext(JNIEnv* env, jobject)
{
    return runNativeReturningText(env, {.trace = NO_TRACE}, [](Java&) {
        std::string file;
        std::string_view content = readWholeFile(CONTEXT_FILE, file) ? file : std::string_view();
        return std::string(takeLine(content, MAX_CONTEXT_LENGTH));
    });
}

// Stores the context of the front end: a line of text, whose meaning only the front end defines.
jint Java_RmApiJni_JniSaveDirezeContext(JNIEnv* env, jobject, jstring context)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        return replaceFileContent(CONTEXT_FILE, java.readText(context, MAX_CONTEXT_LENGTH));
    });
}

// ---- Aliases

jint Java_RmApiJni_JniWriteHbaAlias(JNIEnv* env, jobject, jobject port)
{
    return runNative(env, [&](Java& java) {
        const auto getName = java.method<String()>("PortInfo", "getWwpnString");
        const auto getAlias = java.method<String()>("PortInfo", "getHbaAlias");
        const JavaText name = getName(port).truncate(MAX_PORT_NAME_LENGTH);
        return setCfgFileValue(ALIAS_FILE, ALIAS_SEPARATOR, name, getAlias(port).truncate(MAX_ALIAS_LENGTH));
    });
}

jint Java_RmApiJni_JniReadHbaAlias(JNIEnv* env, jobject, jobject port)
{
    // If the VM cannot create the Java text of the alias, the front end expects BRIDGE_NO_METHOD. Most other natives
    // return BRIDGE_NO_OBJECT in this case.
    return runNative(env, {.noObjectCode = BRIDGE_NO_METHOD}, [&](Java& java) {
        const auto getName = java.method<String()>("PortInfo", "getWwpnString");
        const auto setAlias = java.method<void(String)>("PortInfo", "setHbaAlias");
        const JavaText name = getName(port).truncate(MAX_PORT_NAME_LENGTH);
        char alias[MAX_ALIAS_LENGTH + 1];
        const RM_STATUS status = getCfgFileValue(ALIAS_FILE, ALIAS_SEPARATOR, name.c_str(), alias, MAX_ALIAS_LENGTH);
        if (status == RM_STATUS_OK)
            setAlias(port, alias);
        return status;
    });
}
