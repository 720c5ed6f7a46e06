// Natives that read and change how the physical links of an adapter are divided among its ports: by a link
// configuration, or by trunks (ports with several links).
#include <algorithm>

#include "RmNames.h"
#include "RmParams.h"
#include "RmProfiles.h"
#include "jni/support/JniSupport.h"
#include "jni/support/JniSupportFetch.h"

// ---- Link configurations

// Lists the link configurations of an adapter. They say how its physical links are divided among its ports.
jint Java_RmApiJni_JniGetLinkReConfigInfo(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject list)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) -> jint {
        const auto setHead = java.method<void(jint, jint, jint)>("LinkReconfigList", "SetConfigList");
        const auto addEntry = java.method<void(jint, String, jint)>("LinkReconfigList", "AddLCEntry");
        java.lookUpClass("LinkReconfigEntry");  // a front end without this class is not supported
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        RM_LINK_RECONFIG_INFO info{};
        if (const RM_STATUS failed = RM_GetPortLinkReConfigInfo(host, port, &info))
            return failed;
        const auto entries = getUsedEntries(info.entries, info.count);
        setHead(list, info.activeId, info.configuredId, jint(entries.size()));
        for (size_t i = 0; i < entries.size(); ++i)
            addEntry(list, entries[i].id, entries[i].description, jint(i));
        return RM_STATUS_OK;
    });
}

// Selects how the physical links are divided among the ports. JniGetLinkReConfigInfo lists the values for `id`. With
// `factoryDefaults`, the native ignores `id`, and selects the factory settings.
jint Java_RmApiJni_JniSetLinkReConfigInfo(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jint id,
                                          jboolean factoryDefaults)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        return RM_SetPortLinkReConfigInfo(host, port, uint32_t(id), factoryDefaults != 0);
    });
}

// ---- Trunks

// Creates a Java int[][] with a row for each port. The row contains the numbers of the port's links. Despite its name,
// the function reads no names. `intArrayType` is the Java class int[].
static jobjectArray readTrunkPortNames(Java& java, const JavaClass& intArrayType, const RM_TRUNK_INFO& info)
{
    const jobjectArray matrix = intArrayType.newArray(std::size(info.linkMap));
    for (size_t i = 0; i < std::size(info.linkMap); ++i) {
        jint row[sizeof info.linkMap[i]];
        std::ranges::copy(info.linkMap[i], row);
        java.setElement(matrix, i, java.make<IntArray>(row));
    }
    return matrix;
}

// Reads the trunks of an adapter. A trunk combines several physical links to one port.
jint Java_RmApiJni_JniGetTrunkInfo(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject holder)
{
    using SetLinks = void(jboolean, jboolean, jboolean, jboolean, jboolean, jboolean, jboolean, jboolean, jint);
    return runNative(env, [&](Java& java) -> jint {
        const JavaClass type = java.lookUpClass("TrunkInfo"), entryType = java.lookUpClass("TrunkEntry"),
                        intArrayType = java.lookUpClass("[I");
        const auto setInfo = type.method<void(jint, jint, jint, jboolean, jboolean, ArrayOf<IntArray>)>("setTrunkInfo");
        const auto getList = type.method<ArrayList()>("getTrunkList");
        const auto newEntry = entryType.constructor<>();
        const auto setEntry = entryType.method<SetLinks>("setTrunkEntry");

        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        RM_TRUNK_INFO info{.version = TRUNK_INFO_WITH_LINK_MAP};
        if (const RM_STATUS failed = RM_GetTrunkInfo(host, port, &info))
            return failed;
        // `inSync` is set if the configured mode is already in force. Java receives the mode that applies after a
        // reset.
        const auto trunks = getUsedEntries(info.trunks, info.portCount);
        setInfo(holder, jint(trunks.size()), info.linkCount, info.inSync ? info.trunkMode : info.configuredTrunkMode,
                info.inSync != 0, info.trunkMode != TRUNK_NONE, readTrunkPortNames(java, intArrayType, info));
        java.wrapList(getList(holder)).fill(trunks, [&](const RM_TrunkEntry& trunk) {
            const auto hasLink = [&](int link) { return (trunk.links >> link & 1) != 0; };
            const jobject entry = newEntry();
            setEntry(entry, hasLink(0), hasLink(1), hasLink(2), hasLink(3), hasLink(4), hasLink(5), hasLink(6),
                     hasLink(7), jint(trunk.speed));
            return entry;
        });
        return RM_STATUS_OK;
    });
}

jint Java_RmApiJni_JniSetTrunkMode(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jint mode)
{
    return runNative(env, [&](Java& java) -> jint {
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        if (const RM_STATUS failed = RM_SetTrunkMode(host, port, mode))
            return failed;
        // RM_ReadWWN() makes the management library read the state of the port again. The names that it returns are not
        // used.
        HBA_NAME wwpn{}, wwnn{};
        RM_WWN_STATUS pending = RM_WWN_STATUS_NONE;
        RM_ReadWWN(host, port, WWN_READ_PENDING, &wwpn, &wwnn, &pending);
        return RM_STATUS_OK;
    });
}
