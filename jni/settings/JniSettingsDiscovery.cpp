// Reads and changes the settings of discovery: its intervals, the time after which lost ports are removed from the list
// of ports, and whether discovery starts when the system boots.
#include <strings.h>

#include "common/DiscSettings.h"
#include "common/Settings.h"
#include "hbalist.h"
#include "jni/settings/JniSettings.h"

using Credentials = Object<"CIMHostCredentials">;

constexpr char AUTOSTART[] = "AUTOSTART";

jint Java_RmApiJni_JniGetDiscoverySettings(JNIEnv* env, jobject self, jobject holder)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const auto setSettings =
            java.method<void(jboolean, jint, jint, jint, Credentials)>("DiscoverySettings", "SetDiscoverySettings");
        const uint32_t inBand = HBAList_GetDiscoveryInterval();
        const uint32_t outOfBand = HBAList_GetOOBDiscoveryInterval();
        const int32_t expiration = HBAList_GetUndiscoveredHbaExpirationTime();
        jniTrace(" JNI: refreshRate: %d\n JNI: refreshRateOOB: %d\n JNI: hbaExpirationTime: %d\n", inBand, outOfBand,
                 expiration);
        char atBoot[10];  // empty if the file has no such key
        const RM_STATUS status = getKeyValue(DISC_SETTINGS_FILE, AUTOSTART, atBoot, sizeof atBoot);
        setSettings(holder, strcasecmp(atBoot, "true") == 0, inBand, outOfBand, expiration,
                    Java_RmApiJni_JniGetDiscoveryCIMCredentials(env, self));
        java.traceNativeName();
        // Check this last: a front end that ignores the status must not store intervals of 0 from an empty object.
        if (status == RM_STATUS_ERROR_OPENING_RESOURCE)
            throwIfCallerMayRead(DISC_SETTINGS_FILE);
        return RM_STATUS_OK;
    });
}

// Reads all settings from the Java object. If a value cannot be read, nothing changes. Then changes all settings, even
// if one of these changes fails. The result only says whether the credentials and the start at boot could be stored.
jint Java_RmApiJni_JniSetDiscoverySettings(JNIEnv* env, jobject, jobject settings)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) -> jint {
        const JavaClass type = java.lookUpClass("DiscoverySettings");
        const auto getStartedAtBoot = type.method<jboolean()>("isServerStartedAtBoot");
        const auto getInBand = type.method<jint()>("getRefreshRate");
        const auto getOutOfBand = type.method<jint()>("getRefreshRateOOB");
        const auto getExpiration = type.method<jint()>("getHbaExpirationTime");
        const auto getCredentials = type.method<Credentials()>("getCIMHostCredentials");

        const bool atBoot = getStartedAtBoot(settings);
        const jint inBand = getInBand(settings), outOfBand = getOutOfBand(settings);
        const jint expiration = getExpiration(settings);
        const jobject credentialsObject = getCredentials(settings);
        Wiped<CIMCredentials> credentials;
        if (credentialsObject) {
            // In the traces, this step has the name of the native that stores only the credentials.
            jniTrace(" JNI: Java_RmApiJni_JniSaveDiscoveryCIMCredentials()\n");
            if (const jint failed = LoadPCIMCredentials(java, credentialsObject, &credentials))
                return failed;
        }

        HBAList_ChangeDiscoveryInterval(uint32_t(inBand));
        HBAList_ChangeOOBDiscoveryInterval(uint32_t(outOfBand));
        HBAList_SetUndiscoveredHbaExpirationTime(expiration);
        setServiceEnabled("varezuderozuv.service", atBoot);
        const bool isAutostartStored = setDiscConfigStrValue(atBoot ? "true" : "false", AUTOSTART) == 0;
        // Do not store credentials that the user has not changed. He may have no right to write their file, and the
        // defaults must not be stored, because an administrator can change them later.
        const bool mustStoreCredentials = credentialsObject && haveCredentialsChanged(credentials);
        const RM_STATUS credentialsStatus = mustStoreCredentials ? writeCimCredentials(credentials) : RM_STATUS_OK;
        java.traceNativeName();  // after the traces of all steps
        if (credentialsStatus != RM_STATUS_OK)
            return jint(credentialsStatus);
        return isAutostartStored ? RM_STATUS_OK : RM_STATUS_ERROR_OPENING_RESOURCE;
    });
}
