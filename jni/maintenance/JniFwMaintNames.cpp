// The names of a port and its node.
#include "RmNames.h"
#include "jni/support/JniSupport.h"

constexpr jint ALL_KINDS = 99;  // beside the kinds of RM_WwnReadKind

namespace {

struct Reading {
    HBA_NAME wwpn{}, wwnn{};
    RM_WWN_STATUS status = RM_WWN_STATUS_NONE;
};

// Kinds that were not asked for stay empty.
struct Names {
    Reading current, pending, nonVolatile, factory;
    Reading last;
    uint32_t capability = 0;
    RM_STATUS result = RM_STATUS_OK;  // of the last call, which may be that for the capability
};

}  // namespace

// A read that fails ends the native.
static Names readNames(const PortAddress& address, jint which)
{
    Names names;
    const auto read = [&](RM_WwnReadKind kind, Reading& to) {
        if (which != kind && which != ALL_KINDS)
            return;
        names.result = RM_ReadWWN(address.host, address.port, kind, &to.wwpn, &to.wwnn, &to.status);
        requireSuccess(names.result);
        names.last = to;
    };
    read(WWN_READ_CURRENT, names.current);
    names.result = RM_GetWWNCapability(address.host, address.port, &names.capability);
    read(WWN_READ_PENDING, names.pending);
    read(WWN_READ_NON_VOLATILE, names.nonVolatile);
    read(WWN_READ_FACTORY, names.factory);
    return names;
}

jint Java_RmApiJni_JniReadWWN(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject info, jint which,
                              jboolean threadFlag)
{
    using TakesNames = void(Wwn, Wwn, Wwn, Wwn, Wwn, Wwn, Wwn, Wwn, Wwn, Wwn, jboolean, jboolean, jboolean, jboolean,
                            jboolean, jboolean, jint);
    return runNative(env, {.threadFlag = threadFlag}, [&](Java& java) -> jint {
        java.lookUpClass("WWNMgmtInfo").constructor<>();
        const auto setNames = java.method<TakesNames>("WWNMgmtInfo", "setWWNMgmtReadInfo");
        const Names names = readNames(java.address(hostArg, portArg), which);
        if (which != ALL_KINDS && (which < WWN_READ_NON_VOLATILE || which > WWN_READ_PENDING))
            return RM_STATUS_ERROR_WWN_NOT_SUPPORTED;

        // A single kind fills all places.
        const auto shown = [&](const Reading& reading) { return which == ALL_KINDS ? reading : names.last; };
        const Reading current = shown(names.current), pending = shown(names.pending),
                      nonVolatile = shown(names.nonVolatile), factory = shown(names.factory);
        const auto awaits = [&](auto... statuses) { return ((names.pending.status == statuses) || ...); };
        const bool runsVolatile = names.current.status == RM_WWN_STATUS_CURRENT_VOLATILE;
        const bool needsReboot = awaits(RM_WWN_STATUS_VOLATILE_AFTER_REBOOT, RM_WWN_STATUS_NON_VOLATILE_AFTER_REBOOT);
        const bool needsRestart =
            awaits(RM_WWN_STATUS_VOLATILE_AFTER_RESTART, RM_WWN_STATUS_NON_VOLATILE_AFTER_RESTART);
        const bool willBeVolatile = awaits(RM_WWN_STATUS_VOLATILE_AFTER_REBOOT, RM_WWN_STATUS_VOLATILE_AFTER_RESTART);
        setNames(info, current.wwpn, current.wwnn, pending.wwpn, pending.wwnn, nonVolatile.wwpn, nonVolatile.wwnn,
                 current.wwpn, current.wwnn, factory.wwpn, factory.wwnn, runsVolatile, needsReboot || needsRestart,
                 willBeVolatile, needsReboot, needsRestart, runsVolatile || (names.capability & WWN_CAN_BE_VOLATILE),
                 names.last.status);
        return names.result;
    });
}

jint Java_RmApiJni_JniChangeWWN(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject wwpnArg,
                                jobject wwnnArg, jobject info, jint kind, jboolean threadFlag)
{
    return runNative(env, {.threadFlag = threadFlag, .isAwaited = true}, [&](Java& java) {
        java.lookUpClass("WWNMgmtInfo").constructor<>();
        const auto setOutcome = java.method<void(jint)>("WWNMgmtInfo", "setWWNMgmtChangeInfo");
        const auto [host, port] = java.address(hostArg, portArg);
        const HBA_NAME wwpn = java.wwn(wwpnArg), wwnn = java.wwn(wwnnArg);
        java.requireNotNull(info);
        RM_WWN_STATUS outcome = RM_WWN_STATUS_NONE;
        const RM_STATUS status = RM_ChangeWWN(host, port, wwpn, wwnn, uint32_t(kind), &outcome);
        setOutcome(info, outcome);
        return status;
    });
}
