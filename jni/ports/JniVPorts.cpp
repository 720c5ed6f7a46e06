// Virtual ports of a Fibre Channel port.
#include <array>
#include <tuple>

#include "RmVirtualPorts.h"
#include "jni/support/JniSupport.h"
#include "jni/support/JniSupportRoom.h"

// ---- What a new virtual port needs

// A member that takes the checklist first, or after the names of a port.
template <typename... More>
using TakesChecklist = void(jboolean, jboolean, jboolean, jboolean, jboolean, jboolean, jboolean, jboolean, More...);
using TakesNamesAndChecklist = void(Wwn, Wwn, jboolean, jboolean, jboolean, jboolean, jboolean, jboolean, jboolean,
                                    jboolean);

// In the front end's order, which is not that of the bits.
static std::array<bool, 8> checklistOf(uint32_t readiness)
{
    const auto has = [&](RM_VportReadiness need) { return (readiness & need) != 0; };
    return {has(VPORT_READY_SUPPORTED),         has(VPORT_READY_ENABLED),         has(VPORT_READY_SLI3),
            has(VPORT_READY_ADAPTER_RESOURCES), has(VPORT_READY_LINK_UP),         has(VPORT_READY_FABRIC),
            has(VPORT_READY_FABRIC_SUPPORTS),   has(VPORT_READY_FABRIC_RESOURCES)};
}

jint Java_RmApiJni_JniGetNpivSupport(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject attributes)
{
    return runNative(env, [&](Java& java) {
        const auto setSupport = java.method<TakesChecklist<jboolean, jboolean>>("HbaAttributes", "SetNpivSupport");
        const auto [host, port] = java.address(hostArg, portArg);
        uint32_t readiness = 0;
        int32_t support = 0;
        const RM_STATUS status = RM_VPReadyStatus(host, port, &readiness, &support);
        if (status == RM_STATUS_OK)
            std::apply([&](auto... met) { setSupport(attributes, met..., (support & 0x2) != 0, (support & 0x4) != 0); },
                       checklistOf(readiness));
        return status;
    });
}

// ---- Those that there are

jint Java_RmApiJni_JniGetVportCount(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject holder)
{
    return runNative(env, {.noMemoryCode = RM_STATUS_ERROR_MEMORY}, [&](Java& java) {
        const IntHolder count = java.intHolder(holder);
        const auto [host, port] = java.address(hostArg, portArg);
        const auto ports = fetchList(&RM_VPORT_LIST::entries, {.first = 256},
                                     [&](RM_VPORT_LIST* list) { return RM_VPList(host, port, list); });
        if (ports.status == RM_STATUS_OK)
            count.set(jint(ports.entries.size()));
        return ports.status;
    });
}

jint Java_RmApiJni_JniGetVportInfo(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject virtualPort,
                                   jobject info)
{
    return runNative(env, {.noObjectCode = BRIDGE_EXCEPTION}, [&](Java& java) {
        const auto setInfo = java.method<void(jint, String, jboolean)>("VportInfo", "SetVportInfo");
        const auto [host, port] = java.address(hostArg, portArg);
        RM_VPORT_ATTRIBUTES record{.version = RM_VPORT_VERSION};
        const RM_STATUS status = RM_VPGetAttributes(host, port, java.wwn(virtualPort), &record);
        if (status == RM_STATUS_OK)
            setInfo(info, record.fcId, record.name, (record.flags & 0x1) != 0);
        return status;
    });
}

// ---- Creating and deleting

// A port that failed at a fabric which could take it is left to come up later.
static void removeIfHopeless(const PortAddress& address, const RM_VPORT_ATTRIBUTES& failed)
{
    constexpr uint32_t FABRIC_IS_READY = VPORT_READY_FABRIC_SUPPORTS | VPORT_READY_FABRIC_RESOURCES;
    if ((failed.readiness & FABRIC_IS_READY) != FABRIC_IS_READY)
        RM_VPDelete(address.host, address.port, failed.wwpn);
}

jint Java_RmApiJni_JniCreateVport(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject info)
{
    return runNative(env, [&](Java& java) {
        const JavaClass type = java.runStep({.code = BRIDGE_NO_METHOD}, [&] { return java.lookUpClass("VportCreateInfo"); });
        const auto getAutoCreate = type.method<jboolean()>("getAutoCreate");
        const auto getWwpn = type.method<Wwn()>("getVportWwpn");
        const auto getWwnn = type.method<Wwn()>("getVportWwnn");
        const auto getName = type.method<String()>("getVportName");
        const auto setOutcome = type.method<TakesNamesAndChecklist>("setVportCreateInfo");
        type.method<TakesChecklist<>>("setVportReadyStatusInfo");

        const PortAddress address = java.address(hostArg, portArg);
        const bool isGenerated = getAutoCreate(info);
        const jobject wwpn = getWwpn(info), wwnn = getWwnn(info);
        const JavaText name = getName(info).truncate(RM_VPORT_NAME_SIZE - 1);
        java.requireNotNull(wwpn);
        RM_VPORT_ATTRIBUTES record{
            .version = RM_VPORT_VERSION, .wwpn = isGenerated ? HBA_NAME{} : java.wwn(wwpn), .wwnn = java.wwn(wwnn)};

        const auto create = isGenerated ? RM_VPAutoGenCreate : RM_VPCreate;
        const RM_STATUS status = create(address.host, address.port, &record, name.c_str());
        if (status == RM_STATUS_ERROR_VPORT_FAILED)
            removeIfHopeless(address, record);
        if (status == RM_STATUS_OK)
            java.setWwn(wwnn, record.wwnn);
        if (status == RM_STATUS_OK && isGenerated)
            java.setWwn(wwpn, record.wwpn);
        std::apply([&](auto... met) { setOutcome(info, wwpn, wwnn, met...); }, checklistOf(record.readiness));
        return status;
    });
}

jint Java_RmApiJni_JniDeleteVport(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject virtualPort)
{
    return runNative(env, [&](Java& java) {
        const auto [host, port] = java.address(hostArg, portArg);
        return RM_VPDelete(host, port, java.wwn(virtualPort));
    });
}
