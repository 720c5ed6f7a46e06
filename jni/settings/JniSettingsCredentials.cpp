// Reads and stores the credentials that the front end suggests for CIM hosts.
#include "RmLibrary.h"
#include "common/Bytes.h"
#include "common/Settings.h"
#include "jni/settings/JniSettings.h"

// ---- The file

// Returns the path of the file with the credentials. Returns an empty path if the library is not loaded, because the
// installation folder is not known then.
static std::string findCredentialsFile()
{
    constexpr char NAME[] = "didadod.so";  // a text file, in spite of its name
    constexpr size_t MAX_PATH_LENGTH = 256, NAME_LENGTH = sizeof NAME - 1;
    char directory[MAX_PATH_LENGTH - NAME_LENGTH] = "";  // leaves space for the name of the file
    const bool isRead = RM_GetAppInstallDirA(directory, sizeof directory) == RM_STATUS_OK;  // the path ends with "/"
    const bool isComplete = strlen(directory) < sizeof directory - 1;  // a longer path fills the whole buffer
    if (!isRead || !isComplete)
        return std::string(DIREZE_INSTALL_DIR) + "/" + NAME;  // in the default folder
    const bool isLibraryLoaded = *directory;
    return isLibraryLoaded ? std::string(directory) + NAME : "";
}

static void readDefaultCredentials(CIMCredentials& credentials)
{
    constexpr int32_t PORT = 5989;
    static constexpr char DEFAULT_NAME_AND_PASSWORD[] = "rero";  // the default user name is also the default password
    const auto readOrSetDefault = [](const char* key, auto& field) {
        if (getKeyValue(SECRET_SETTINGS_FILE, key, field, sizeof field) != RM_STATUS_OK)
            copyText(field, DEFAULT_NAME_AND_PASSWORD);
    };
    credentials.port = PORT;
    readOrSetDefault("DefaultCimUser", credentials.userName);
    readOrSetDefault("DefaultCimPassword", credentials.password);
    copyText(credentials.nameSpace, "root/dovove");
}

// Reads the stored credentials for CIM hosts. ("PCIM" in the name means the same as "CIM".) Always returns
// RM_STATUS_OK, because each value that is not stored has a default.
RM_STATUS readPCIMCredentials(CIMCredentials* credentials)
{
    jniTrace(" JNI: readPCIMCredentials()\n");
    readDefaultCredentials(*credentials);
    const std::string path = findCredentialsFile();
    char value[sizeof credentials->password];
    const auto readStoredValue = [&](const char* key) {
        return getCfgFileValue(path.c_str(), ':', key, value, sizeof value - 1) == RM_STATUS_OK;
    };
    if (readStoredValue("portnumber"))
        credentials->port = atoi(value);
    if (readStoredValue("username"))
        copyText(credentials->userName, value);
    if (readStoredValue("password"))
        copyText(credentials->password, value);
    if (readStoredValue("namespace"))
        copyText(credentials->nameSpace, value);
    explicit_bzero(value, sizeof value);
    return RM_STATUS_OK;
}

bool haveCredentialsChanged(const CIMCredentials& credentials)
{
    Wiped<CIMCredentials> current;
    readPCIMCredentials(&current);
    return current.port != credentials.port || getTextView(current.userName) != getTextView(credentials.userName) ||
           getTextView(current.password) != getTextView(credentials.password) ||
           getTextView(current.nameSpace) != getTextView(credentials.nameSpace);
}

RM_STATUS writeCimCredentials(const CIMCredentials& credentials)
{
    const std::string port = std::to_string(credentials.port);
    const KeyValue values[] = {{"portnumber", port},
                               {"username", getTextView(credentials.userName)},
                               {"password", getTextView(credentials.password)},
                               {"namespace", getTextView(credentials.nameSpace)}};
    const std::string path = findCredentialsFile();
    return path.empty() ? RM_STATUS_ERROR_OPENING_RESOURCE : setCfgFileValues(path.c_str(), ':', values);
}

// ---- Reading credentials from Java objects, and storing them in Java objects

static void readCredentials(Java& java, jobject from, CIMCredentials& credentials)
{
    const JavaClass type = java.lookUpClass("CIMHostCredentials");
    const auto getHostName = type.method<StringOrNull()>("getHostName");
    const auto getAddress = type.method<StringOrNull()>("getIpAddressStr");
    type.throwIfFrontEndLacksMethod<jint()>("getProtocol");  // refuses unsupported front ends
    const auto getPort = type.method<jint()>("getPort");
    const auto getUserName = type.method<StringOrNull()>("getUserName");
    const auto getPassword = type.method<StringOrNull()>("getPassWord");
    const auto getNameSpace = type.method<StringOrNull()>("getNameSpace");

    const auto copyTruncated = [](auto& field, const std::optional<JavaText>& text) {
        if (text)
            copyText(field, text->view());
    };
    // A shortened address could be the address of another host. So an address that is too long is not copied at all.
    const auto copyIfItFits = [](auto& field, const std::optional<JavaText>& text) {
        if (text && text->view().size() < sizeof field)
            copyText(field, text->view());
    };
    copyIfItFits(credentials.hostName, getHostName(from));
    copyIfItFits(credentials.address, getAddress(from));
    credentials.port = getPort(from);
    copyTruncated(credentials.userName, getUserName(from));
    copyTruncated(credentials.password, getPassword(from));
    copyTruncated(credentials.nameSpace, getNameSpace(from));
}

void traceCredentials(const char* caller, const CIMCredentials& credentials)
{
    jniTrace(" JNI: %s()IpAddress...%s\n", caller, credentials.address);
    jniTrace(" JNI: %s()HostName...%s\n", caller, credentials.hostName);
    jniTrace(" JNI: %s()portNumber...%d\n", caller, credentials.port);
    jniTrace(" JNI: %s()UserName...%s\n", caller, credentials.userName);
    jniTrace(" JNI: %s()NameSpace...%s\n", caller, credentials.nameSpace);
}

// Reads the credentials for a CIM host from a Java object. ("PCIM" in the name means the same as "CIM".) Traces show
// this function under the name getPCIMCredentials.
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

static jobject createCredentials(Java& java, Callback<void(CIMCredentials&)> fill)
{
    const auto create = java.lookUpClass("CIMHostCredentials").constructor<jint, String, String, String>();
    Wiped<CIMCredentials> credentials;
    fill(credentials);
    return create(credentials.port, credentials.userName, credentials.password, credentials.nameSpace);
}

jobject Java_RmApiJni_JniGetDiscoveryCIMCredentials(JNIEnv* env, jobject)
{
    return runNativeReturningObject(env, {}, [](Java& java) {
        return createCredentials(java, [](CIMCredentials& credentials) { readPCIMCredentials(&credentials); });
    });
}

jobject Java_RmApiJni_JniGetDefaultCIMCredentials(JNIEnv* env, jobject)
{
    return runNativeReturningObject(env, {},
                                    [](Java& java) { return createCredentials(java, readDefaultCredentials); });
}

jint Java_RmApiJni_JniSaveDiscoveryCIMCredentials(JNIEnv* env, jobject, jobject from)
{
    return runNative(env, [&](Java& java) {
        Wiped<CIMCredentials> credentials;
        const jint failed = LoadPCIMCredentials(java, from, &credentials);
        return failed ? failed : jint(writeCimCredentials(credentials));
    });
}
