// Reads and changes LUN masks, which hide LUNs from a host. Also lets the driver search for LUNs again.
#include <algorithm>

#include "RmAttributes.h"
#include "common/Bytes.h"
#include "common/Settings.h"
#include "jni/luns/JniLun.h"

// ---- The two lists of masks

// These selectors of RM_GetLunList() choose one of the two lists of masks. Each remote host decides what its lists
// mean: for example, the masks now and after a restart.
enum MaskSelector : uint32_t { FIRST_LIST = 0, SECOND_LIST = 1 };

static auto readMaskList(const TargetPath& path, MaskSelector selector, LunMaskLists::IfNotSupported ifNotSupported)
{
    auto masks =
        fetchList(&RM_LUN_LIST::entries, {.firstCapacity = LUN_DETAILS_CAPACITY, .retryCodes = {}},
                  [&](RM_LUN_LIST* list) { return RM_GetLunList(path.host, path.port, path.target, selector, list); });
    const bool isNotSupported = masks.status == RM_STATUS_ERROR || masks.status == RM_STATUS_ERROR_NOT_SUPPORTED;
    if (isNotSupported && ifNotSupported == LunMaskLists::USE_EMPTY_LIST)
        return masks;  // the list is empty after a failure
    throwIfFailed(masks.status);
    return masks;
}

LunMaskLists::LunMaskLists(const TargetPath& path, IfNotSupported ifNotSupported)
    : m_lists{readMaskList(path, FIRST_LIST, ifNotSupported), readMaskList(path, SECOND_LIST, ifNotSupported)}
{
}

// Returns true if the list marks the LUN as masked. The list must be sorted by the 8 bytes of each LUN.
static bool isMasked(std::span<const RM_LunEntry> entries, const FcpLun& lun)
{
    const auto lunOf = [](const RM_LunEntry& entry) { return loadLe<FcpLun>(entry.fcpLun); };
    const auto found = std::ranges::lower_bound(entries, lun, {}, lunOf);
    constexpr uint8_t MASKED = 0;  // all other flags mean that the LUN is not masked
    return found != entries.end() && lunOf(*found) == lun && found->flags == MASKED;
}

// Reports to Java whether each of the two lists contains a mask for this LUN. The front end numbers the lists in the
// reverse order.
void LunMaskLists::passMaskStateToJava(const MaskSetter& setMasked, jobject lunInfo, const FcpLun& lun) const
{
    constexpr jint JAVA_SECOND_LIST = 1, JAVA_FIRST_LIST = 2;
    setMasked(lunInfo, isMasked(m_lists[SECOND_LIST].entries, lun), JAVA_SECOND_LIST);
    setMasked(lunInfo, isMasked(m_lists[FIRST_LIST].entries, lun), JAVA_FIRST_LIST);
}

bool LunMaskLists::isLunZeroMaskable() const
{
    constexpr uint32_t LUN_ZERO_MASKABLE = 0x1;  // a bit in the field `reserved` (see RM_LUN_LIST)
    return m_lists[FIRST_LIST].list->reserved & LUN_ZERO_MASKABLE;
}

// Reads the masks of the LUNs in a Java list, and stores them in the objects of this list.
static RM_STATUS GetLunMaskList(Java& java, const TargetPath& path, jobject listArg)
{
    jniTrace(LUN_LIST_TRACE);
    const JavaClass type = java.lookUpClass(LUN_CLASS);
    type.throwIfFrontEndLacksMethod<jint()>("getScsiOSLun");  // refuses unsupported front ends
    const auto setMasked = type.method<void(jboolean, jint)>("setMasked");
    const FcpLunReader readFcpLun(type);
    const JavaList list = java.wrapList(listArg);

    // This call only checks that the driver of the port replies. Its type is not used.
    uint32_t driver = 0;
    throwIfFailed(RM_GetDriverType(path.host, path.port, &driver));
    const LunMaskLists masks(path, LunMaskLists::END_NATIVE);
    list.forEach([&](jobject info) { masks.passMaskStateToJava(setMasked, info, readFcpLun(info)); });
    return RM_STATUS_OK;
}

jint Java_RmApiJni_JniGetLunMaskList(JNIEnv* env, jobject, jobject host, jobject port, jobject target, jobject list)
{
    return runNative(env,
                     [&](Java& java) { return GetLunMaskList(java, readTargetPath(java, host, port, target), list); });
}

// Reads whether all LUNs of a target (level 1) or of a port (all other levels) are masked. `result` receives 0 if they
// are masked. `selector` is a MaskSelector.
jint Java_RmApiJni_JniGetLunUnmaskOverride(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject target,
                                           jint level, jint selector, jobject result)
{
    constexpr jint LEVEL_TARGET = 1;  // all other levels mean the port
    return runNative(env, [&](Java& java) {
        const IntHolder holder = java.wrapIntHolder(result);
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        int32_t isNotMasked = 0;
        const RM_STATUS status = level == LEVEL_TARGET
                                     ? RM_GetLunUnMaskByTarget(host, port, java.readWwn(target), selector, &isNotMasked)
                                     : RM_GetLunUnMaskByHba(host, port, selector, &isNotMasked);
        if (status == RM_STATUS_OK)
            holder.set(isNotMasked);
        return status;
    });
}

// ---- Changes

enum MaskLevel : jint { MASK_LEVEL_HBA = 1, MASK_LEVEL_TARGET = 2, MASK_LEVEL_LUN = 3 };

// Returns the operation for RM_SetLunMask(), or 0 for an unknown level. A request to unmask all LUNs of a port or a
// target ends the native with RM_STATUS_ERROR_INVALID_ARG.
static uint32_t getMaskOperationOrThrow(jint level, bool masked)
{
    if (level == MASK_LEVEL_LUN) {
        jniTrace("  maskLevel: MASK_LEVEL_LUN\n");
        jniTrace(masked ? "  maskFlags = RM_MASKFLAG_MASK_LUN\n" : "  maskFlags = RM_MASKFLAG_UNMASK_LUN\n");
        return masked ? RM_MASKFLAG_MASK_LUN : RM_MASKFLAG_UNMASK_LUN;
    }
    if (level != MASK_LEVEL_HBA && level != MASK_LEVEL_TARGET)
        return 0;
    jniTrace(level == MASK_LEVEL_HBA ? "  maskLevel: MASK_LEVEL_HBA\n" : "  maskLevel: MASK_LEVEL_TARGET\n");
    if (!masked) {
        jniTrace("  masked == RIZ_FALSE. Return error\n");
        throw JavaFailure{RM_STATUS_ERROR_INVALID_ARG};
    }
    return level == MASK_LEVEL_HBA ? RM_MASKFLAG_MASK_HBA : RM_MASKFLAG_MASK_TARGET;
}

// Masks or unmasks a LUN, or masks all LUNs of a target or a port, depending on `level`. `scope` selects one of two
// lists of masks (see RM_SetLunMask()).
jint Java_RmApiJni_JniSetLunMasking(JNIEnv* env, jobject, jobject host, jobject port, jobject target, jint scope,
                                    jint level, jint lun, jboolean masked)
{
    return runNative(env, [&](Java& java) {
        const TargetPath path = readTargetPath(java, host, port, target);
        const uint32_t lunCount = level == MASK_LEVEL_LUN ? 1 : 0;  // RM_SetLunMask() expects 0 if it masks all LUNs
        const RM_STATUS status = RM_SetLunMask(path.host, path.port, path.target, scope, lun, lunCount,
                                               getMaskOperationOrThrow(level, masked));
        jniTrace("  calling RM_SetLunMask(). Status=%d, scope=%d, osLun=%d, lunCount=%d \n", status, scope, lun,
                 lunCount);
        return status;
    });
}

// Lets the driver search for LUNs again. Newer drivers search in the background, so the native waits 3 seconds for
// them.
jint Java_RmApiJni_JniRescanLuns(JNIEnv* env, jobject, jobject host, jobject port, jobject target)
{
    constexpr uint32_t LAST_SYNCHRONOUS_DRIVER = 2, SCAN_MICROSECONDS = 3'000'000;
    return runNative(env, {.trace = "JniRescan"}, [&](Java& java) {
        const TargetPath path = readTargetPath(java, host, port, target);
        uint32_t driver = 0;
        const bool isSynchronous =
            RM_GetDriverType(path.host, path.port, &driver) == RM_STATUS_OK && driver <= LAST_SYNCHRONOUS_DRIVER;
        const RM_STATUS status = RM_RescanLuns(path.host, path.port, path.target);
        jniTrace("  calling RM_RescanLuns(). Status=%d\n", status);
        if (!isSynchronous)
            riz_usleep(SCAN_MICROSECONDS);
        return status;
    });
}
