// Hiding LUNs from a host, and having its driver look for them anew.
#include <algorithm>

#include "RmAttributes.h"
#include "common/Bytes.h"
#include "common/Settings.h"
#include "jni/luns/JniLun.h"

// ---- The lists

static auto readMasks(const TargetPath& path, uint32_t selector, RM_STATUS tolerated)
{
    auto read = fetchList(&RM_LUN_LIST::entries, {.first = LUN_DETAILS_CAPACITY, .retryCodes = {}}, [&](RM_LUN_LIST* list) {
        return RM_GetLunList(path.host, path.port, path.target, selector, list);
    });
    if (read.status > tolerated)
        throw JavaFailure{jint(read.status)};
    return read;
}

LunMaskLists::LunMaskLists(const TargetPath& path, RM_STATUS tolerated)
    : m_lists{readMasks(path, 0, tolerated), readMasks(path, 1, tolerated)}
{
}

// The entries ascend by their 8 bytes.
static bool isMasked(std::span<const RM_LunEntry> entries, const FcpLun& lun)
{
    const auto lunOf = [](const RM_LunEntry& entry) { return loadLe<FcpLun>(entry.fcpLun); };
    const auto found = std::ranges::lower_bound(entries, lun, {}, lunOf);
    return found != entries.end() && lunOf(*found) == lun && found->flags == 0;
}

// The front end has other numbers for the lists.
void LunMaskLists::fillLunInfo(const MaskSetter& setMasked, jobject lunInfo, const FcpLun& lun) const
{
    setMasked(lunInfo, isMasked(m_lists[1].entries, lun), 1);
    setMasked(lunInfo, isMasked(m_lists[0].entries, lun), 2);
}

bool LunMaskLists::isLunZeroMaskable() const
{
    constexpr uint32_t LUN_ZERO_MASKABLE = 0x1;
    return m_lists[0].list->reserved & LUN_ZERO_MASKABLE;
}

static RM_STATUS GetLunMaskList(Java& java, const TargetPath& path, jobject listArg)
{
    jniTrace(LUN_LIST_TRACE);
    const JavaClass type = java.lookUpClass(LUN_CLASS);
    type.method<jint()>("getScsiOSLun");
    const auto setMasked = type.method<void(jboolean, jint)>("setMasked");
    const FcpLunReader lunOf(type);
    const JavaList list = java.list(listArg);

    uint32_t driver = 0;
    requireSuccess(RM_GetDriverType(path.host, path.port, &driver));
    const LunMaskLists masks(path, RM_STATUS_OK);
    list.forEach([&](jobject info) { masks.fillLunInfo(setMasked, info, lunOf(info)); });
    return RM_STATUS_OK;
}

jint Java_RmApiJni_JniGetLunMaskList(JNIEnv* env, jobject, jobject host, jobject port, jobject target, jobject list)
{
    return runNative(env, [&](Java& java) { return GetLunMaskList(java, readTargetPath(java, host, port, target), list); });
}

jint Java_RmApiJni_JniGetLunUnmaskOverride(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject target,
                                           jint level, jint selector, jobject result)
{
    constexpr jint OF_TARGET = 1;
    return runNative(env, [&](Java& java) {
        const IntHolder holder = java.intHolder(result);
        const auto [host, port] = java.address(hostArg, portArg);
        int32_t unmasked = 0;
        const RM_STATUS status = level == OF_TARGET
                                     ? RM_GetLunUnMaskByTarget(host, port, java.wwn(target), selector, &unmasked)
                                     : RM_GetLunUnMaskByHba(host, port, selector, &unmasked);
        if (status == RM_STATUS_OK)
            holder.set(unmasked);
        return status;
    });
}

// ---- Changes

enum MaskLevel : jint { MASK_LEVEL_HBA = 1, MASK_LEVEL_TARGET = 2, MASK_LEVEL_LUN = 3 };

// Only single LUNs are unmasked. An unknown level gives 0, which is the API's to refuse.
static uint32_t operationFor(jint level, bool masked)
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

jint Java_RmApiJni_JniSetLunMasking(JNIEnv* env, jobject, jobject host, jobject port, jobject target, jint scope,
                                    jint level, jint lun, jboolean masked)
{
    return runNative(env, [&](Java& java) {
        const TargetPath path = readTargetPath(java, host, port, target);
        const uint32_t count = level == MASK_LEVEL_LUN ? 1 : 0;
        const RM_STATUS status =
            RM_SetLunMask(path.host, path.port, path.target, scope, lun, count, operationFor(level, masked));
        jniTrace("  calling RM_SetLunMask(). Status=%d, scope=%d, osLun=%d, lunCount=%d \n", status, scope, lun, count);
        return status;
    });
}

// All but the oldest drivers scan in the background, and are given time for it.
jint Java_RmApiJni_JniRescanLuns(JNIEnv* env, jobject, jobject host, jobject port, jobject target)
{
    constexpr uint32_t LAST_PROMPT_DRIVER = 2, SCAN_MICROSECONDS = 3'000'000;
    return runNative(env, {.trace = "JniRescan"}, [&](Java& java) {
        const TargetPath path = readTargetPath(java, host, port, target);
        uint32_t driver = 0;
        const bool isPrompt =
            RM_GetDriverType(path.host, path.port, &driver) == RM_STATUS_OK && driver <= LAST_PROMPT_DRIVER;
        const RM_STATUS status = RM_RescanLuns(path.host, path.port, path.target);
        jniTrace("  calling RM_RescanLuns(). Status=%d\n", status);
        if (!isPrompt)
            riz_usleep(SCAN_MICROSECONDS);
        return status;
    });
}
