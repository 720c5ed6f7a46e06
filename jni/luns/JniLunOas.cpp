// Reads and changes the OAS settings of LUNs: whether the driver gives priority to a LUN, and the
// priority of its frames.
#include "RmAttributes.h"
#include "common/Bytes.h"
#include "common/CallResults.h"
#include "common/HexText.h"
#include "common/LetterCase.h"
#include "jni/luns/JniLun.h"

static constexpr uint8_t VERSION = 1;  // the version of the records RM_OAS_LUN_LIST_V2 and RM_OAS_LUN_INFO

// Returns the name of the port or virtual port that sends commands to the target.
static HBA_NAME getInitiator(const TargetPath& path)
{
    return path.virtualPort.value_or(path.port);
}

// ---- Reading

static OasSettings::Setting getStateAndPriority(const RM_OAS_LUN_ENTRY& entry)
{
    constexpr uint8_t NO_PRIORITY = 0;  // this version of the list contains no levels of priority
    return {entry.state, NO_PRIORITY};
}

static OasSettings::Setting getStateAndPriority(const RM_OAS_LUN_ENTRY_V2& entry)
{
    return {entry.state, entry.priority};
}

template <typename FetchedList>
void OasSettings::copySettingsFromList(const FetchedList& list)
{
    if (list.status != RM_STATUS_OK)
        return;
    // Create the map even if the list is empty. As long as m_settings has no value, the settings of all LUNs are
    // unknown.
    m_settings.emplace();
    for (const auto& entry : list.entries)
        m_settings->emplace(loadLe<FcpLun>(entry.fcpLun), getStateAndPriority(entry));
}

OasSettings::OasSettings(const TargetPath& path)
{
    if (!supportsFeature(path.host, path.port, FEATURE_OAS_SUPPORTED))
        return;
    const HBA_NAME initiator = getInitiator(path);
    // Older drivers have a list without priorities. Because `retryCodes` is empty, LUNs that do not fit into the buffer
    // are not read, and OAS appears to be off for them.
    if (supportsFeature(path.host, path.port, FEATURE_QUORVAL_SUPPORTED)) {
        // This list begins with its version, and its count follows. The list of older drivers begins with the count.
        constexpr FetchOptions OPTIONS = {.firstCapacity = LUN_DETAILS_CAPACITY,
                                          .retryCodes = {},
                                          .countOffset = offsetof(RM_OAS_LUN_LIST_V2, count)};
        copySettingsFromList(fetchList(&RM_OAS_LUN_LIST_V2::entries, OPTIONS, [&](RM_OAS_LUN_LIST_V2* list) {
            list->version = VERSION;
            return RM_GetOASLunListV2(path.host, path.port, initiator, path.target, OAS_CURRENT, list);
        }));
    } else {
        copySettingsFromList(
            fetchList(&RM_OAS_LUN_LIST::entries, {.firstCapacity = LUN_DETAILS_CAPACITY, .retryCodes = {}},
                      [&](RM_OAS_LUN_LIST* list) {
                          return RM_GetOASLunList(path.host, path.port, initiator, path.target, OAS_CURRENT, list);
                      }));
    }
}

OasSettings::Setting OasSettings::getSetting(const FcpLun& lun) const
{
    constexpr Setting OFF = {.state = 0, .priority = 0}, UNKNOWN = {.state = 2, .priority = 0};
    if (!m_settings)
        return UNKNOWN;
    const auto found = m_settings->find(lun);
    return found == m_settings->end() ? OFF : found->second;
}

// ---- Changing the OAS settings of a LUN

// Each change takes effect at once, and is also stored for the next start of the driver.
static constexpr OasOption NOW_AND_PERMANENTLY = OAS_BOTH;

static std::string formatUpperCaseWwn(const HBA_NAME& name)
{
    return upperCase(formatWwn(name));
}

// Prints the start of the trace. The caller adds the rest of the last line.
static void traceOasRequest(const char* call, const TargetPath& path, jint lun, jint state)
{
    jniTrace("  calling %s():\nobjectHbaWwpn = %s\ninitiatorHbaWwpn = %s\nSCSI target = %s, oslun=%d, state=%d, ", call,
             formatUpperCaseWwn(path.port).c_str(), formatUpperCaseWwn(getInitiator(path)).c_str(),
             formatUpperCaseWwn(path.target).c_str(), lun, state);
}

static RM_STATUS setOasState(const TargetPath& path, jint lun, jint state)
{
    const RM_STATUS status =
        RM_SetOASLunState(path.host, path.port, getInitiator(path), path.target, lun, state, NOW_AND_PERMANENTLY);
    jniTrace("  RM_SetOASLunState() returned status=%d\n", status);
    return status;
}

// Sets whether the driver gives priority to a LUN (OAS).
jint Java_RmApiJni_JniSetLunOASState(JNIEnv* env, jobject, jobject host, jobject port, jobject initiator,
                                     jobject target, jint lun, jint state)
{
    return runNative(env, [&](Java& java) {
        const TargetPath path = readTargetPath(java, host, port, initiator, target);
        traceOasRequest("RM_SetOASLunState", path, lun, state);
        jniTrace("option=%d\n", NOW_AND_PERMANENTLY);  // setOasState() passes this option to RM_SetOASLunState()
        return setOasState(path, lun, state);
    });
}

// Sets whether the driver gives priority to a LUN (OAS), and which level of priority.
jint Java_RmApiJni_JniSetLunOASInfo(JNIEnv* env, jobject, jobject host, jobject port, jobject initiator, jobject target,
                                    jint lun, jint state, jbyte priority)
{
    return runNative(env, [&](Java& java) {
        const TargetPath path = readTargetPath(java, host, port, initiator, target);
        traceOasRequest("RM_SetOASLunInfo", path, lun, state);
        jniTrace("priority=%d, option=%d\n", priority, NOW_AND_PERMANENTLY);
        // An older driver has no levels of priority. So only change the state of the LUN.
        if (!supportsFeature(path.host, path.port, FEATURE_QUORVAL_SUPPORTED))
            return setOasState(path, lun, state);
        const RM_OAS_LUN_INFO info{
            .version = VERSION, .priority = uint8_t(priority), .lun = uint32_t(lun), .state = uint32_t(state)};
        const RM_STATUS status =
            RM_SetOASLunInfo(path.host, path.port, getInitiator(path), path.target, NOW_AND_PERMANENTLY, &info);
        jniTrace("  RM_SetOASLunInfo() returned status=%d\n", status);
        return status;
    });
}
