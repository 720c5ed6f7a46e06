// What the front end keeps for itself: its options, its context, and the aliases of ports.
#include <charconv>

#include "common/Files.h"
#include "common/Settings.h"
#include "jni/settings/JniSettings.h"

namespace {

constexpr char CONTEXT_FILE[] = "/etc/direzeContext";
constexpr size_t LONGEST_CONTEXT = 255;

constexpr char ALIAS_FILE[] = "/etc/dovoveHBAalias";
constexpr char ALIAS_SEPARATOR = '=';  // port names hold colons
constexpr size_t LONGEST_PORT_NAME = 31, LONGEST_ALIAS = 47;

RM_STATUS writeWhole(const char* path, std::string_view content)
{
    return replaceFile(path, content, SETTINGS_FILE_MODE) ? RM_STATUS_OK : RM_STATUS_ERROR_OPENING_RESOURCE;
}

// ---- Options

struct Option {
    const char* key;
    const char* getter;
    const char* initial;
};

// In the order of the file, and of the setter's arguments.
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

std::string lineOf(const Option& option, const std::string& value)
{
    return option.key + (':' + value) + '\n';
}

std::string initialOptions()
{
    std::string content;
    for (const auto options : std::initializer_list<std::span<const Option>>{SWITCHES, WINDOW, SPLITTER})
        for (const Option& option : options)
            content += lineOf(option, option.initial);
    return content;
}

std::string valueOf(const Option& option, const char* missing)
{
    char value[256];
    return getKeyValue(OPTIONS_SETTINGS_FILE, option.key, value, sizeof value) == RM_STATUS_OK ? value : missing;
}

// Fractions have a point whatever the locale, which the VM sets to the user's.
double splitterPosition()
{
    const std::string text = valueOf(SPLITTER[0], "");
    double position = 0;
    std::from_chars(text.data() + std::min(text.find_first_not_of(' '), text.size()), text.data() + text.size(),
                    position);
    return position;
}

std::string optionText(jdouble fraction)
{
    char text[320];  // the largest has 309 digits
    return {text, std::to_chars(text, std::end(text), fraction, std::chars_format::fixed, 2).ptr};
}

std::string optionText(bool isOn)
{
    return isOn ? "true" : "false";
}

std::string optionText(jint number)
{
    return std::to_string(number);
}

// The getters of the options of one type.
template <typename Type>
class OptionGetters {
public:
    OptionGetters(const JavaClass& type, std::span<const Option> options)
    {
        for (const Option& option : options)
            m_getters.emplace_back(option, type.method<Type()>(option.getter));
    }

    std::string linesOf(jobject object) const
    {
        std::string lines;
        for (const auto& [option, get] : m_getters)
            lines += lineOf(option, optionText(get(object)));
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
        type.constructor<>();
        const auto setOptions =
            type.method<void(jboolean, jboolean, jboolean, jboolean, jboolean, jint, jint, jint, jint, jdouble)>(
                "SetRMOptions");
        java.requireNotNull(holder);
        if (!createFileIfMissing(OPTIONS_SETTINGS_FILE, initialOptions()))
            return RM_STATUS_ERROR_OPENING_RESOURCE;

        const auto isOn = [](size_t place) { return valueOf(SWITCHES[place], "") == "true"; };
        const auto window = [](size_t place) { return atoi(valueOf(WINDOW[place], "-1").c_str()); };
        setOptions(holder, isOn(0), isOn(1), isOn(2), isOn(3), isOn(4), window(0), window(1), window(2), window(3),
                   splitterPosition());
        java.traceNativeName();
        return RM_STATUS_OK;
    });
}

jint Java_RmApiJni_JniSetRMOptions(JNIEnv* env, jobject, jobject options)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const JavaClass type = java.lookUpClass("RMOptions");
        type.constructor<>();
        const OptionGetters<jboolean> switches(type, SWITCHES);
        const OptionGetters<jint> window(type, WINDOW);
        const OptionGetters<jdouble> splitter(type, SPLITTER);

        std::string content = switches.linesOf(options);
        content += window.linesOf(options);
        content += splitter.linesOf(options);
        const RM_STATUS status = writeWhole(OPTIONS_SETTINGS_FILE, content);
        if (status == RM_STATUS_OK)
            java.traceNativeName(" NOT DONE");
        return status;
    });
}

// ---- Context

jstring Java_RmApiJni_JniGetDirezeContext(JNIEnv* env, jobject)
{
    return runTextNative(env, {.trace = NO_TRACE}, [](Java&) {
        std::string file;
        std::string_view content = readWholeFile(CONTEXT_FILE, file) ? file : std::string_view();
        return std::string(takeLine(content, LONGEST_CONTEXT));
    });
}

jint Java_RmApiJni_JniSaveDirezeContext(JNIEnv* env, jobject, jstring context)
{
    return runNative(env, {.trace = NO_TRACE},
                  [&](Java& java) { return writeWhole(CONTEXT_FILE, java.text(context, LONGEST_CONTEXT)); });
}

// ---- Aliases

jint Java_RmApiJni_JniWriteHbaAlias(JNIEnv* env, jobject, jobject port)
{
    return runNative(env, [&](Java& java) {
        const auto getName = java.method<String()>("PortInfo", "getWwpnString");
        const auto getAlias = java.method<String()>("PortInfo", "getHbaAlias");
        const JavaText name = getName(port).truncate(LONGEST_PORT_NAME);
        return setCfgFileValue(ALIAS_FILE, ALIAS_SEPARATOR, name, getAlias(port).truncate(LONGEST_ALIAS));
    });
}

jint Java_RmApiJni_JniReadHbaAlias(JNIEnv* env, jobject, jobject port)
{
    return runNative(env, {.noObjectCode = BRIDGE_NO_METHOD}, [&](Java& java) {
        const auto getName = java.method<String()>("PortInfo", "getWwpnString");
        const auto setAlias = java.method<void(String)>("PortInfo", "setHbaAlias");
        const JavaText name = getName(port).truncate(LONGEST_PORT_NAME);
        char alias[LONGEST_ALIAS + 1];
        const RM_STATUS status = getCfgFileValue(ALIAS_FILE, ALIAS_SEPARATOR, name.c_str(), alias, LONGEST_ALIAS);
        if (status == RM_STATUS_OK)
            setAlias(port, alias);
        return status;
    });
}
