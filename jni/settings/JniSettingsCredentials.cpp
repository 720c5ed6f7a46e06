// The credentials that the front end offers for CIM hosts.
#include "RmLibrary.h"
#include "common/Bytes.h"
#include "common/Settings.h"
#include "jni/settings/JniSettings.h"

// ---- The file

// Empty before the load, when there is no install directory yet.
static std::string credentialsFile()
{
    constexpr char NAME[] = "didadod.so";
    char directory[246] = "";
    const bool isWhole =
        RM_GetAppInstallDirA(directory, sizeof directory) == RM_STATUS_OK && strlen(directory) < sizeof directory - 1;
    if (isWhole && !*directory)
        return "";
    return (isWhole ? directory : std::string(DIREZE_INSTALL_DIR) + "/") + NAME;
}

static void setDefaults(CIMCredentials& credentials)
{
    constexpr int32_t PORT = 5989;
    const auto configured = [](const char* key, auto& field) {
        if (getKeyValue(SECRET_SETTINGS_FILE, key, field, sizeof field) != RM_STATUS_OK)
            copyText(field, "rero");
    };
    credentials.port = PORT;
    configured("DefaultCimUser", credentials.userName);
    configured("DefaultCimPassword", credentials.password);
    copyText(credentials.nameSpace, "root/dovove");
}

RM_STATUS readPCIMCredentials(CIMCredentials* credentials)
{
    jniTrace(" JNI: readPCIMCredentials()\n");
    setDefaults(*credentials);
    const std::string path = credentialsFile();
    char value[sizeof credentials->password];
    const auto isStored = [&](const char* key) {
        return getCfgFileValue(path.c_str(), ':', key, value, sizeof value - 1) == RM_STATUS_OK;
    };
    if (isStored("portnumber"))
        credentials->port = atoi(value);
    if (isStored("username"))
        copyText(credentials->userName, value);
    if (isStored("password"))
        copyText(credentials->password, value);
    if (isStored("namespace"))
        copyText(credentials->nameSpace, value);
    explicit_bzero(value, sizeof value);
    return RM_STATUS_OK;
}

RM_STATUS savePCIMCredentials(const CIMCredentials& credentials)
{
    const std::string port = std::to_string(credentials.port);
    const KeyValue values[] = {{"portnumber", port},
                               {"username", textOf(credentials.userName)},
                               {"password", textOf(credentials.password)},
                               {"namespace", textOf(credentials.nameSpace)}};
    const std::string path = credentialsFile();
    return path.empty() ? RM_STATUS_ERROR_OPENING_RESOURCE : setCfgFileValues(path.c_str(), ':', values);
}

// ---- From and to Java

static void readCredentials(Java& java, jobject from, CIMCredentials& credentials)
{
    const JavaClass type = java.lookUpClass("CIMHostCredentials");
    const auto getHostName = type.method<StringOrNull()>("getHostName");
    const auto getAddress = type.method<StringOrNull()>("getIpAddressStr");
    type.method<jint()>("getProtocol");
    const auto getPort = type.method<jint()>("getPort");
    const auto getUserName = type.method<StringOrNull()>("getUserName");
    const auto getPassword = type.method<StringOrNull()>("getPassWord");
    const auto getNameSpace = type.method<StringOrNull()>("getNameSpace");

    const auto copyCut = [](auto& field, const std::optional<JavaText>& text) {
        if (text)
            copyText(field, text->view());
    };
    const auto copyWhole = [](auto& field, const std::optional<JavaText>& text) {  // a part would name another host
        if (text && text->view().size() < sizeof field)
            copyText(field, text->view());
    };
    copyWhole(credentials.hostName, getHostName(from));
    copyWhole(credentials.address, getAddress(from));
    credentials.port = getPort(from);
    copyCut(credentials.userName, getUserName(from));
    copyCut(credentials.password, getPassword(from));
    copyCut(credentials.nameSpace, getNameSpace(from));
}

void traceCredentials(const char* caller, const CIMCredentials& credentials)
{
    jniTrace(" JNI: %s()IpAddress...%s\n", caller, credentials.address);
    jniTrace(" JNI: %s()HostName...%s\n", caller, credentials.hostName);
    jniTrace(" JNI: %s()portNumber...%d\n", caller, credentials.port);
    jniTrace(" JNI: %s()UserName...%s\n", caller, credentials.userName);
    jniTrace(" JNI: %s()NameSpace...%s\n", caller, credentials.nameSpace);
}

jint LoadPCIMCredentials(Java& java, jobject from, CIMCredentials* credentials)
{
    jniTrace(" JNI: getPCIMCredentials()\n");
    if (!credentials)
        return RM_STATUS_ERROR;
    if (const jint failed = java.runCatchingFailure([&] { readCredentials(java, from, *credentials); }))
        return failed;
    traceCredentials("getPCIMCredentials", *credentials);
    return RM_STATUS_OK;
}

static jobject newCredentials(Java& java, Callback<void(CIMCredentials&)> fill)
{
    const auto make = java.lookUpClass("CIMHostCredentials").constructor<jint, String, String, String>();
    Wiped<CIMCredentials> credentials;
    fill(credentials);
    return make(credentials.port, credentials.userName, credentials.password, credentials.nameSpace);
}

jobject Java_RmApiJni_JniGetDiscoveryCIMCredentials(JNIEnv* env, jobject)
{
    return runObjectNative(env, {}, [](Java& java) {
        return newCredentials(java, [](CIMCredentials& credentials) { readPCIMCredentials(&credentials); });
    });
}

jobject Java_RmApiJni_JniGetDefaultCIMCredentials(JNIEnv* env, jobject)
{
    return runObjectNative(env, {}, [](Java& java) { return newCredentials(java, setDefaults); });
}

jint Java_RmApiJni_JniSaveDiscoveryCIMCredentials(JNIEnv* env, jobject, jobject from)
{
    return runNative(env, [&](Java& java) {
        Wiped<CIMCredentials> credentials;
        const jint failed = LoadPCIMCredentials(java, from, &credentials);
        return failed ? failed : jint(savePCIMCredentials(credentials));
    });
}
