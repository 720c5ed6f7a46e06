// The LUNs that a driver serves first, and the priority of their frames.
#include "RmAttributes.h"
#include "common/Bytes.h"
#include "common/CallAnswers.h"
#include "common/HexText.h"
#include "common/LetterCase.h"
#include "jni/luns/JniLun.h"

static constexpr uint8_t VERSION = 1;

static HBA_NAME initiatorOf(const TargetPath& path)
{
    return path.virtualPort.value_or(path.port);
}

// ---- Reading

static OasSettings::Setting settingIn(const RM_OAS_LUN_ENTRY& entry)
{
    return {entry.state, 0};
}

static OasSettings::Setting settingIn(const RM_OAS_LUN_ENTRY_V2& entry)
{
    return {entry.state, entry.priority};
}

template <typename Read>
void OasSettings::storeSettings(const Read& read)
{
    if (read.status != RM_STATUS_OK)
        return;
    m_settings.emplace();
    for (const auto& entry : read.entries)
        m_settings->emplace(loadLe<FcpLun>(entry.fcpLun), settingIn(entry));
}

OasSettings::OasSettings(const TargetPath& path)
{
    if (!supportsFeature(path.host, path.port, FEATURE_OAS_SUPPORTED))
        return;
    const HBA_NAME initiator = initiatorOf(path);
    if (supportsFeature(path.host, path.port, FEATURE_QUORVAL_SUPPORTED)) {
        constexpr FetchOptions ROOM = {.first = LUN_DETAILS_CAPACITY, .retryCodes = {}, .countOffset = offsetof(RM_OAS_LUN_LIST_V2, count)};
        storeSettings(fetchList(&RM_OAS_LUN_LIST_V2::entries, ROOM, [&](RM_OAS_LUN_LIST_V2* list) {
            list->version = VERSION;
            return RM_GetOASLunListV2(path.host, path.port, initiator, path.target, OAS_CURRENT, list);
        }));
    } else {
        storeSettings(fetchList(&RM_OAS_LUN_LIST::entries, {.first = LUN_DETAILS_CAPACITY, .retryCodes = {}}, [&](RM_OAS_LUN_LIST* list) {
            return RM_GetOASLunList(path.host, path.port, initiator, path.target, OAS_CURRENT, list);
        }));
    }
}

OasSettings::Setting OasSettings::getSetting(const FcpLun& lun) const
{
    constexpr Setting OFF = {0, 0}, NOT_KNOWN = {2, 0};
    if (!m_settings)
        return NOT_KNOWN;
    const auto found = m_settings->find(lun);
    return found == m_settings->end() ? OFF : found->second;
}

// ---- Changing, at once and for good

static std::string digitsOf(const HBA_NAME& name)
{
    return upperCase(formatWwn(name));
}

// Without the end of its last line.
static void traceRequest(const char* call, const TargetPath& path, jint lun, jint state)
{
    jniTrace("  calling %s():\nobjectHbaWwpn = %s\ninitiatorHbaWwpn = %s\nSCSI target = %s, oslun=%d, state=%d, ", call,
             digitsOf(path.port).c_str(), digitsOf(initiatorOf(path)).c_str(), digitsOf(path.target).c_str(), lun,
             state);
}

static RM_STATUS setState(const TargetPath& path, jint lun, jint state)
{
    const RM_STATUS status =
        RM_SetOASLunState(path.host, path.port, initiatorOf(path), path.target, lun, state, OAS_BOTH);
    jniTrace("  RM_SetOASLunState() returned status=%d\n", status);
    return status;
}

jint Java_RmApiJni_JniSetLunOASState(JNIEnv* env, jobject, jobject host, jobject port, jobject initiator,
                                     jobject target, jint lun, jint state)
{
    return runNative(env, [&](Java& java) {
        const TargetPath path = readTargetPath(java, host, port, initiator, target);
        traceRequest("RM_SetOASLunState", path, lun, state);
        jniTrace("option=%d\n", OAS_BOTH);
        return setState(path, lun, state);
    });
}

jint Java_RmApiJni_JniSetLunOASInfo(JNIEnv* env, jobject, jobject host, jobject port, jobject initiator, jobject target,
                                    jint lun, jint state, jbyte priority)
{
    return runNative(env, [&](Java& java) {
        const TargetPath path = readTargetPath(java, host, port, initiator, target);
        traceRequest("RM_SetOASLunInfo", path, lun, state);
        jniTrace("priority=%d, option=%d\n", priority, OAS_BOTH);
        if (!supportsFeature(path.host, path.port, FEATURE_QUORVAL_SUPPORTED))
            return setState(path, lun, state);
        const RM_OAS_LUN_INFO info{
            .version = VERSION, .priority = uint8_t(priority), .lun = uint32_t(lun), .state = uint32_t(state)};
        const RM_STATUS status =
            RM_SetOASLunInfo(path.host, path.port, initiatorOf(path), path.target, OAS_BOTH, &info);
        jniTrace("  RM_SetOASLunInfo() returned status=%d\n", status);
        return status;
    });
}
