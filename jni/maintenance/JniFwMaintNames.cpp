// Natives that read and change the world-wide names of a port (WWPN) and of its node (WWNN).
#include "RmNames.h"
#include "jni/support/JniSupport.h"

constexpr jint ALL_KINDS = 99;  // Java passes this number or a value of RM_WwnReadKind to JniReadWWN()

namespace {

struct PortNames {
    HBA_NAME wwpn{}, wwnn{};
    RM_WWN_STATUS state = RM_WWN_STATUS_NONE;
};

// The names of a port. There are four kinds of names. If a kind has not been read, its names contain only zeros.
struct Names {
    PortNames current, pending, nonVolatile, factory;
    PortNames lastRead;  // the names that were read last; if Java has requested only one kind, the names of this kind
    uint32_t capability = 0;
    RM_STATUS resultOfNative = RM_STATUS_OK;
};

// What Java receives about the volatile names and the pending names of a port
struct NameFlags {
    bool isVolatile, canBeVolatile, willBeVolatile;
    bool needsReboot, needsRestart;  // before the pending names take effect
};

}  // namespace

// Reads the names of one kind, or of all kinds. If the names cannot be read, the native ends with the status of the
// failed call.
static Names readWwnsOfPort(const PortAddress& address, jint which)
{
    Names names;
    const auto readKind = [&](RM_WwnReadKind kind, PortNames& to) {
        if (which != kind && which != ALL_KINDS)
            return;
        throwIfFailed(RM_ReadWWN(address.host, address.port, kind, &to.wwpn, &to.wwnn, &to.state));
        names.resultOfNative = RM_STATUS_OK;
        names.lastRead = to;
    };
    readKind(WWN_READ_CURRENT, names.current);
    // This call reads whether the port supports volatile names. The native returns its failure only if no later
    // readKind() succeeds, for example because Java has requested only the current names.
    names.resultOfNative = RM_GetWWNCapability(address.host, address.port, &names.capability);
    readKind(WWN_READ_PENDING, names.pending);
    readKind(WWN_READ_NON_VOLATILE, names.nonVolatile);
    readKind(WWN_READ_FACTORY, names.factory);
    return names;
}

static NameFlags getVolatilityFlags(const Names& names)
{
    const RM_WWN_STATUS pending = names.pending.state;
    const bool isVolatile = names.current.state == RM_WWN_STATUS_CURRENT_VOLATILE;
    return {
        .isVolatile = isVolatile,
        .canBeVolatile = isVolatile || (names.capability & WWN_CAN_BE_VOLATILE),
        .willBeVolatile =
            pending == RM_WWN_STATUS_VOLATILE_AFTER_REBOOT || pending == RM_WWN_STATUS_VOLATILE_AFTER_RESTART,
        .needsReboot =
            pending == RM_WWN_STATUS_VOLATILE_AFTER_REBOOT || pending == RM_WWN_STATUS_NON_VOLATILE_AFTER_REBOOT,
        .needsRestart =
            pending == RM_WWN_STATUS_VOLATILE_AFTER_RESTART || pending == RM_WWN_STATUS_NON_VOLATILE_AFTER_RESTART,
    };
}

// Reads the WWPN and the WWNN of a port. `which` selects the kind of names, such as the current names or the names
// after the next restart.
jint Java_RmApiJni_JniReadWWN(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject info, jint which,
                              jboolean isNewThread)
{
    using SetNames = void(Wwn, Wwn, Wwn, Wwn, Wwn, Wwn, Wwn, Wwn, Wwn, Wwn, jboolean, jboolean, jboolean, jboolean,
                          jboolean, jboolean, jint);
    return runNative(env, {.registersThread = isNewThread}, [&](Java& java) -> jint {
        java.lookUpClass("WWNMgmtInfo").throwIfFrontEndLacksConstructor();  // refuses unsupported front ends
        const auto setNames = java.method<SetNames>("WWNMgmtInfo", "setWWNMgmtReadInfo");
        const Names names = readWwnsOfPort(java.readHostAndWwpn(hostArg, portArg), which);
        // If Java has passed an unknown kind, readWwnsOfPort() has not read any names.
        if (which != ALL_KINDS && (which < WWN_READ_NON_VOLATILE || which > WWN_READ_PENDING))
            return RM_STATUS_ERROR_WWN_NOT_SUPPORTED;

        // The Java method has parameters for the names of all kinds. If Java has requested only one kind, these
        // parameters all receive the names of this kind.
        const auto selectNames = [&](const PortNames& namesOfKind) {
            return which == ALL_KINDS ? namesOfKind : names.lastRead;
        };
        const PortNames current = selectNames(names.current), pending = selectNames(names.pending),
                        nonVolatile = selectNames(names.nonVolatile), factory = selectNames(names.factory);
        const NameFlags flags = getVolatilityFlags(names);
        // Java receives the current names twice: first as the names of the port, and later as the current names.
        setNames(info, current.wwpn, current.wwnn, pending.wwpn, pending.wwnn, nonVolatile.wwpn, nonVolatile.wwnn,
                 current.wwpn, current.wwnn, factory.wwpn, factory.wwnn, flags.isVolatile,
                 flags.needsReboot || flags.needsRestart, flags.willBeVolatile, flags.needsReboot, flags.needsRestart,
                 flags.canBeVolatile, names.lastRead.state);
        return names.resultOfNative;
    });
}

// Changes the WWPN and the WWNN of a port. `changeKind` is a value of RM_WwnChangeKind, and can also contain the flag
// WWN_UNCHECKED. `info` receives the new status of the names, an RM_WWN_STATUS.
jint Java_RmApiJni_JniChangeWWN(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject wwpnArg,
                                jobject wwnnArg, jobject info, jint changeKind, jboolean isNewThread)
{
    return runNative(env, {.registersThread = isNewThread, .delaysProcessEnd = true}, [&](Java& java) {
        java.lookUpClass("WWNMgmtInfo").throwIfFrontEndLacksConstructor();  // refuses unsupported front ends
        const auto setWwnStatus = java.method<void(jint)>("WWNMgmtInfo", "setWWNMgmtChangeInfo");
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        const HBA_NAME wwpn = java.readWwn(wwpnArg), wwnn = java.readWwn(wwnnArg);
        java.throwIfNull(info);  // the native must not change the names if it cannot store their new status
        RM_WWN_STATUS wwnStatus = RM_WWN_STATUS_NONE;
        const RM_STATUS status = RM_ChangeWWN(host, port, wwpn, wwnn, uint32_t(changeKind), &wwnStatus);
        setWwnStatus(info, wwnStatus);
        return status;
    });
}
