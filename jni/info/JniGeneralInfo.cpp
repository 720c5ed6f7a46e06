// Native methods that read the capabilities of a port and write the SAN report, and some small services for the front
// end.
#include <syslog.h>

#include "RmAttributes.h"
#include "RmLibrary.h"
#include "RmReport.h"
#include "common/CallResults.h"
#include "common/HexText.h"
#include "common/LetterCase.h"
#include "common/Settings.h"
#include "jni/support/JniSupport.h"

// ---- Capabilities

// Returns the Java class that contains the capabilities of an adapter.
static JavaClass lookUpFeatureClass(Java& java)
{
    const JavaClass type = java.lookUpClass("HbaFeature");
    type.throwIfFrontEndLacksConstructor();  // refuses unsupported front ends
    return type;
}

jint Java_RmApiJni_JniGetHbaFeature(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject holder, jint tag)
{
    return runNative(env, [&](Java& java) -> jint {
        const auto setFeature = lookUpFeatureClass(java).method<void(jint)>("setHbaFeature");
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        jniTrace(" JNI: tag=%d\n", tag);
        uint32_t value = 0;
        if (const RM_STATUS failed = RM_GetHBAFeature(host, port, uint32_t(tag), &value)) {
            jniTrace(" JNI: RM_GetHBAFeature: status=%d()\n", failed);
            return failed;
        }
        jniTrace(" JNI: tag=%d, featureValue=%d\n", tag, value);
        setFeature(holder, value);
        java.traceNativeName(": SUCCESS");
        return RM_STATUS_OK;
    });
}

jint Java_RmApiJni_JniGetHbaFeatureList(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject holder)
{
    return runNative(env, [&](Java& java) -> jint {
        const auto setFeature = lookUpFeatureClass(java).method<void(IntArray)>("setHbaFeatureList");
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        uint8_t values[FEATURE_COUNT] = {};
        if (const RM_STATUS failed = RM_GetHBAFeatureList(host, port, FEATURE_COUNT, values)) {
            jniTrace(" JNI: RM_GetHBAFeatureList: status=%d()\n", failed);
            return failed;
        }
        for (int i = 0; i < FEATURE_COUNT; ++i)
            jniTrace(" JNI: pFeatureBuf[%d]=%d\n", i, values[i]);
        setFeature(holder, std::vector<jint>(values, values + FEATURE_COUNT));
        java.traceNativeName(": SUCCESS");
        return RM_STATUS_OK;
    });
}

// ---- The system log

// Returns true if the adapter supports secure firmware: such an adapter can refuse firmware that has no valid
// signature. Returns false if this cannot be read.
static bool supportsSecureFirmware(HBA_NAME host, HBA_NAME port)
{
    uint32_t value = 0;
    const auto canRead = [&](uint32_t tag) { return RM_GetHBAFeature(host, port, tag, &value) == RM_STATUS_OK; };
    // These capabilities say to which family the adapter belongs. The native has always ignored their values, and only
    // checked whether one of them can be read. The reason for this is not known.
    if (!canRead(FEATURE_DIREZOV_FC) && !canRead(FEATURE_DIREZOV_CNA) && !canRead(FEATURE_ZEVUDE))
        return false;
    value = 0;
    return canRead(FEATURE_SECURE_FW_SUPPORTED) && value == 1;
}

// Returns false if the state cannot be read, for example because another process is using the port.
static bool reportsSecureFirmwareAsEnabled(HBA_NAME host, HBA_NAME port)
{
    constexpr uint32_t BLOCK_SIZE = 4096;  // in bytes
    constexpr uint32_t ENABLED = 1;
    AttributeBlock block(BLOCK_SIZE);
    return block.read(RM_GetHBAAttributes, host, port) == RM_STATUS_OK &&
           block.values().findNumber32(SecureFwState) == ENABLED;
}

// Writes to the system log that a firmware update has failed.
jint Java_RmApiJni_JniSystemLog(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jint status, jstring pathArg)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        constexpr size_t MAX_PATH_LENGTH = 255;
        const JavaText path = java.readText(pathArg, MAX_PATH_LENGTH);
        const std::string name = upperCase(formatWwn(port));
        char reason[256] = "";
        RM_StatusString(RM_STATUS(status), reason, sizeof reason - 1);
        // If the state is unknown, the message also says that secure firmware is disabled. This can be wrong, but must
        // not change, because somebody may search the log for this message.
        const bool isDisabled = supportsSecureFirmware(host, port) && !reportsSecureFirmwareAsEnabled(host, port);
        syslog(LOG_ERR, "Attempt to update adapter %s using image file '%s' failed - error %d. %s %s", name.c_str(),
               path.c_str(), status, reason, isDisabled ? "Secure Firmware is disabled." : "");
        return RM_STATUS_OK;
    });
}

// ---- The SAN report

// Writes a report about all ports to a file, as XML or as plain text.
jint Java_RmApiJni_JniGetReport(JNIEnv* env, jobject, jstring pathArg, jstring format)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const JavaText path = pathArg ? java.readText(pathArg) : JavaText(0);  // null counts as an empty text
        const bool isXml = format && java.readText(format).view() == "xml";
        return RM_GenerateSANReport(path.c_str(), isXml);
    });
}

// Returns how many ports JniGetReport() still has to read. Other threads can call this native to show the progress of
// the report.
jint Java_RmApiJni_JniGetReportingStatus(JNIEnv*, jobject)
{
    uint8_t portsLeft = 0;
    RM_GetReportHostCount(&portsLeft);
    return portsLeft;
}

// ---- Small services

jstring Java_RmApiJni_JniGetIpAddrString(JNIEnv* env, jobject, jobject from)
{
    return runNativeReturningText(env, {.trace = NO_TRACE}, [&](Java& java) -> std::string {
        const JavaClass type = java.lookUpClass("IPInfo");
        const auto getByte = type.method<jbyte(jint)>("getIpAddressByte");
        const auto getPort = type.method<jint()>("getPort");
        const auto getVersion = type.method<jint()>("getIpVersion");
        RM_IP_INFO info{};
        readBytes(getByte, from, info.address);
        info.port = uint16_t(getPort(from));
        constexpr jint IPV6 = 1;
        info.flags = getVersion(from) == IPV6 ? RM_IP_V6 : 0;
        char text[64] = "";
        return RM_IPtoStrA(&info, text);
    });
}

jint Java_RmApiJni_JniRizSleep(JNIEnv*, jobject, jint milliseconds)
{
    riz_usleep(uint32_t(milliseconds) * 1000);
    return RM_STATUS_OK;
}

jstring Java_RmApiJni_JniGetDIZAVersion(JNIEnv* env, jobject)
{
    return runNativeReturningText(env, {.trace = NO_TRACE}, [](Java&) {
        char version[64] = "";
        RM_DizaVersion(version, sizeof version);
        return std::string(getTextView(version));
    });
}

// Always returns 1, because this library supports IPv6 addresses.
jint Java_RmApiJni_JniIsIPV6(JNIEnv*, jobject)
{
    return 1;
}
