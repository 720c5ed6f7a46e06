// Natives for this host: its software, its firmware repository and its adapters. Some natives also read information
// about ports of other hosts.
#include <sys/utsname.h>

#include "RmAdapterInfo.h"
#include "RmAttributes.h"
#include "RmFirmware.h"
#include "RmLibrary.h"
#include "RmProductData.h"
#include "RmProfiles.h"
#include "RmServices.h"
#include "jni/support/JniSupport.h"
#include "jni/support/JniSupportFetch.h"

// ---- The host and its software

static FetchedEntries<char> readSoftwareVersion(uint32_t kind)
{
    return fetchEntries<char>(
        {.firstCapacity = 256, .retryCodes = {RM_STATUS_ERROR_BUFFER_OVERFLOW}}, [&](char* buffer, uint32_t* size) {
            const RM_STATUS status = RM_GetVersion(kind, buffer, size);
            ++*size;  // RM_GetVersion() reports the length without the NUL, but the buffer needs space for it
            return status;
        });
}

jint Java_RmApiJni_JniGetVersion(JNIEnv* env, jobject, jint kind, jobject holder)
{
    return runNative(env, {.noMemoryCode = RM_STATUS_ERROR_MEMORY}, [&](Java& java) -> jint {
        const JavaClass type = java.lookUpClass("GenericStringWrapper");
        const auto setText = type.method<void(String, jint)>("setGenericStringWrapper");
        const auto setStatus = type.method<void(jint)>("setStatus");
        if (kind == VERSION_CNA_SERVICE)
            return RM_STATUS_ERROR_NOT_SUPPORTED;
        const FetchedEntries<char> version = readSoftwareVersion(uint32_t(kind));
        if (version.status != RM_STATUS_OK)
            return version.status;
        // If the VM cannot create the text, Java receives only the status of this failure.
        jobject text = nullptr;
        const jint status = java.runCatchingFailure([&] { text = java.make<String>(version.entries.data()); });
        if (status == RM_STATUS_OK)
            setText(holder, jstring(text), status);
        else
            setStatus(holder, status);
        return status;
    });
}

jstring Java_RmApiJni_JniGetPlatform(JNIEnv* env, jobject)
{
    return runNativeReturningText(env, {.trace = NO_TRACE}, [](Java&) -> std::string {
        utsname system;
        return uname(&system) == 0 ? system.sysname : "";
    });
}

jstring Java_RmApiJni_JniGetAppInstallDir(JNIEnv* env, jobject)
{
    return runNativeReturningText(env, {.trace = NO_TRACE}, [](Java&) {
        char directory[256] = "";
        RM_GetAppInstallDirA(directory, sizeof directory);
        return std::string(getTextView(directory));
    });
}

// Always returns 1, which means that the front end may scan ranges of IP addresses for hosts.
jint Java_RmApiJni_JniIPRangeScanningAllowed(JNIEnv*, jobject)
{
    return 1;
}

jint Java_RmApiJni_JniIsWindowsSeven(JNIEnv*, jobject)
{
    return 0;
}

// ---- The firmware repository of this host

jint Java_RmApiJni_JniImportHBAFile(JNIEnv* env, jobject, jstring path)
{
    return runNative(env, [&](Java& java) {
        constexpr size_t MAX_PATH_LENGTH = 255;
        return RM_ImportHBAFileA(java.readText(path, MAX_PATH_LENGTH).c_str());
    });
}

// Deletes nothing, because this is not supported. But still returns RM_STATUS_OK if the arguments are valid.
jint Java_RmApiJni_JniDeleteSoftwareResource(JNIEnv* env, jobject, jobject host, jobject port, jstring name)
{
    return runNative(env, [&](Java& java) {
        java.readHostAndWwpn(host, port);
        java.throwIfNull(name);
        return RM_STATUS_OK;
    });
}

// ---- The ports of this host

jint Java_RmApiJni_JniGetNumberOfLocalAdapters(JNIEnv*, jobject)
{
    return jint(RM_GetNumberOfLocalAdapters());
}

// Adds an object for each port that can be read. Returns the status of the last port, even if other ports could not be
// read.
jint Java_RmApiJni_JniGetLocalAdapters(JNIEnv* env, jobject, jobject listArg)
{
    return runNative(env, [&](Java& java) {
        const JavaClass type = java.lookUpClass("PortInfo");
        const auto make = type.constructor<>();
        const auto setWwpn = type.method<void(Wwn)>("SetPortWWN");
        const auto setModel = type.method<void(String)>("setHbaTypeString");
        const auto setHostName = type.method<void(String)>("setHostName");
        const auto setManufacturer = type.method<void(String)>("setMfgName");
        const auto setSerialNumber = type.method<void(String)>("setHbaSerialNumber");
        const auto setPortNumber = type.method<void(String)>("setPortNumber");
        const JavaList list = java.wrapList(listArg);

        RM_STATUS status = RM_STATUS_OK;
        list.createAndInsertElements(RM_GetNumberOfLocalAdapters(), [&](size_t index) -> jobject {
            RM_LocalPort request{.adapterIndex = uint32_t(index), .word2 = 1};  // the call fails if word2 is 0
            HBA_info_v2 info{};
            status = RM_GetLocalHBAInfoV2(&request, &info);
            if (status != RM_STATUS_OK)
                return nullptr;
            const jobject port = make();
            setWwpn(port, info.wwpn);
            setModel(port, info.modelDescription);
            setHostName(port, info.hostName);
            setManufacturer(port, info.manufacturer);
            setSerialNumber(port, info.serialNumber);
            setPortNumber(port, info.vpdPortNumber);
            return port;
        });
        return status;
    });
}

// ---- Ports of any host

// Returns the model for a PCI device id, or an empty text if this id is unknown.
jstring Java_RmApiJni_JniGetAdapterType(JNIEnv* env, jobject, jint code)
{
    return runNativeReturningText(env, {}, [&](Java&) {
        char model[256] = "";
        RM_GetAdapterType(uint32_t(code), model);
        return std::string(model);
    });
}

jint Java_RmApiJni_JniValidateWwn(JNIEnv* env, jobject, jobject nameArg)
{
    return runNative(env, [&](Java& java) {
        const HBA_NAME name = java.readWwn(nameArg);
        const RM_STATUS status = RM_ValidateWwn(&name);
        jniTrace(" JNI: RM_ValidateWwn() returned %d\n", status);
        return status;
    });
}

// Returns the type of the driver, or -1 if it cannot be read.
jint Java_RmApiJni_JniGetDriverType(JNIEnv* env, jobject, jobject hostArg, jobject portArg)
{
    return runNative(env, [&](Java& java) {
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        uint32_t type = 0;
        return RM_GetDriverType(host, port, &type) == RM_STATUS_OK ? jint(type) : -1;
    });
}

// Reads the product data (VPD) of an adapter, such as its serial number.
jint Java_RmApiJni_JniGetVPD(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject holder)
{
    return runNative(env, [&](Java& java) -> jint {
        constexpr int MAX_ENTRIES = 20;
        const auto add = java.method<void(ByteArray, ByteArray)>("HbaVPDInfo", "addVPDAttr");
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        constexpr uint32_t MAX_VPD_SIZE = 20480;
        uint32_t length = MAX_VPD_SIZE;
        std::vector<uint8_t> data(length);
        if (RM_GetVPD(host, port, data.data(), &length) != RM_STATUS_OK)
            return BRIDGE_NO_METHOD;  // the front end expects this code after any failure

        const uint8_t* position = data.data();
        for (int i = 0; i < MAX_ENTRIES; ++i) {
            char keyword[4] = {};
            uint8_t value[256] = {};
            position = RM_GetNextVpdEntry(position, keyword, sizeof keyword, value, sizeof value);
            if (!position)
                break;
            add(holder, keyword, getTextView(value));
        }
        return RM_STATUS_OK;
    });
}

// ---- Personalities of a converged adapter

// Lists the personalities of a converged adapter. The personality says which protocols the adapter supports. Traces
// show this native under a different name, which must not change.
jint Java_RmApiJni_JniGetAdapterPersonalityInfo(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject listArg)
{
    return runNative(env, {.trace = "JniGetPersonalityInfo"}, [&](Java& java) {
        const JavaClass type = java.lookUpClass("PersonalityInfo");
        const auto make = type.constructor<>();
        const auto set = type.method<void(String, jboolean, jboolean)>("setPersonalityInfo");
        const JavaList list = java.wrapList(listArg);
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        const auto found = fetchList(&RM_PersonalityInfo::names, {.firstCapacity = 256}, [&](RM_PersonalityInfo* info) {
            return RM_GetAdapterPersonalityInfo(host, port, info);
        });
        list.createAndInsertElements(found.entries.size(), [&](size_t i) {
            const jobject personality = make();
            set(personality, found.entries[i], i == found.list->CurrentPersonalityInd,
                i == found.list->ConfigPersonalityInd);
            return personality;
        });
        return found.status;
    });
}

jint Java_RmApiJni_JniChangeAdapterPersonality(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jstring name)
{
    return runNative(env, [&](Java& java) {
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        constexpr size_t MAX_NAME_LENGTH = 127;
        return RM_ChangeAdapterPersonality(host, port, java.readText(name, MAX_NAME_LENGTH).c_str());
    });
}
