// Natives that list, create and delete the virtual ports of a Fibre Channel port (NPIV).
#include <array>

#include "RmVirtualPorts.h"
#include "jni/support/JniSupport.h"
#include "jni/support/JniSupportFetch.h"
#include "jni/support/JniSupportMembers.h"

// ---- The checklist. It has a flag for each of the eight conditions that must be met before a virtual
// port can be created.

// Signatures of Java methods that receive the eight flags of the checklist: followed by arguments of the types `More`,
// or after two names.
template <typename... More>
using SetChecklist = void(jboolean, jboolean, jboolean, jboolean, jboolean, jboolean, jboolean, jboolean, More...);
using SetNamesAndChecklist = void(Wwn, Wwn, jboolean, jboolean, jboolean, jboolean, jboolean, jboolean, jboolean,
                                  jboolean);

// Converts bits of RM_VportReadiness to a checklist. The flags have the order of the Java arguments, and not the order
// of the bits.
static std::array<bool, 8> convertVportReadinessToFlags(uint32_t readiness)
{
    const auto isMet = [&](RM_VportReadiness condition) { return (readiness & condition) != 0; };
    return {isMet(VPORT_READY_SUPPORTED),         isMet(VPORT_READY_ENABLED),         isMet(VPORT_READY_SLI3),
            isMet(VPORT_READY_ADAPTER_RESOURCES), isMet(VPORT_READY_LINK_UP),         isMet(VPORT_READY_FABRIC),
            isMet(VPORT_READY_FABRIC_SUPPORTS),   isMet(VPORT_READY_FABRIC_RESOURCES)};
}

// Reads which of the conditions for virtual ports (NPIV) are met.
jint Java_RmApiJni_JniGetNpivSupport(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject attributes)
{
    return runNative(env, [&](Java& java) {
        const auto setSupport = java.method<SetChecklist<jboolean, jboolean>>("HbaAttributes", "SetNpivSupport");
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        uint32_t readiness = 0;
        int32_t support = 0;
        const RM_STATUS status = RM_VPReadyStatus(host, port, &readiness, &support);
        // Java also receives bits 1 and 2 of `support`. Their meaning is not known. Ports of this host only set bit 0.
        const bool hasBit1 = (support & 0x2) != 0, hasBit2 = (support & 0x4) != 0;
        const auto isMet = convertVportReadinessToFlags(readiness);
        if (status == RM_STATUS_OK)
            setSupport(attributes, isMet[0], isMet[1], isMet[2], isMet[3], isMet[4], isMet[5], isMet[6], isMet[7],
                       hasBit1, hasBit2);
        return status;
    });
}

// ---- Existing virtual ports

jint Java_RmApiJni_JniGetVportCount(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject holder)
{
    return runNative(env, {.noMemoryCode = RM_STATUS_ERROR_MEMORY}, [&](Java& java) {
        const IntHolder count = java.wrapIntHolder(holder);
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        const auto ports = fetchList(&RM_VPORT_LIST::entries, {.firstCapacity = 256},
                                     [&](RM_VPORT_LIST* list) { return RM_VPList(host, port, list); });
        if (ports.status == RM_STATUS_OK)
            count.set(jint(ports.entries.size()));
        return ports.status;
    });
}

jint Java_RmApiJni_JniGetVportInfo(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject virtualPort,
                                   jobject info)
{
    // If the VM cannot create an object, the front end expects BRIDGE_EXCEPTION from this native, not BRIDGE_NO_OBJECT.
    return runNative(env, {.noObjectCode = BRIDGE_EXCEPTION}, [&](Java& java) {
        const auto setInfo = java.method<void(jint, String, jboolean)>("VportInfo", "SetVportInfo");
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        RM_VPORT_ATTRIBUTES record{.version = RM_VPORT_VERSION};
        const RM_STATUS status = RM_VPGetAttributes(host, port, java.readWwn(virtualPort), &record);
        const bool hasLowestFlag = (record.flags & 0x1) != 0;  // the meaning of this flag is not documented
        if (status == RM_STATUS_OK)
            setInfo(info, record.fcId, record.name, hasLowestFlag);
        return status;
    });
}

// ---- Creating and deleting

namespace {

struct CreateInfoMethods {
    const JavaClass type;
    const Method<jboolean()> getAutoCreate = lookUp(type, "getAutoCreate");
    const Method<Wwn()> getWwpn = lookUp(type, "getVportWwpn"), getWwnn = lookUp(type, "getVportWwnn");
    const Method<String()> getName = lookUp(type, "getVportName");
    const Method<SetNamesAndChecklist> setResult = lookUp(type, "setVportCreateInfo");
};

}  // namespace

// Deletes a virtual port that could not log in to the fabric. Keeps this port if the fabric is ready, because the login
// may succeed later.
static void removeVirtualPortUnlessFabricIsReady(const PortAddress& address, const RM_VPORT_ATTRIBUTES& failed)
{
    constexpr uint32_t FABRIC_CONDITIONS = VPORT_READY_FABRIC_SUPPORTS | VPORT_READY_FABRIC_RESOURCES;
    if ((failed.readiness & FABRIC_CONDITIONS) != FABRIC_CONDITIONS)
        RM_VPDelete(address.host, address.port, failed.wwpn);
}

jint Java_RmApiJni_JniCreateVport(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject info)
{
    return runNative(env, [&](Java& java) {
        // If this class does not exist, the front end expects BRIDGE_NO_METHOD from this native.
        const JavaClass type =
            java.runStep({.code = BRIDGE_NO_METHOD}, [&] { return java.lookUpClass("VportCreateInfo"); });
        const CreateInfoMethods methods{type};
        type.throwIfFrontEndLacksMethod<SetChecklist<>>("setVportReadyStatusInfo");  // refuses unsupported front ends

        const PortAddress address = java.readHostAndWwpn(hostArg, portArg);
        const bool hasGeneratedNames = methods.getAutoCreate(info);
        const jobject wwpn = methods.getWwpn(info), wwnn = methods.getWwnn(info);
        const JavaText name = methods.getName(info).truncate(RM_VPORT_NAME_SIZE - 1);
        java.throwIfNull(wwpn);  // this object receives the WWPN if the driver generates the names
        RM_VPORT_ATTRIBUTES record{.version = RM_VPORT_VERSION,
                                   .wwpn = hasGeneratedNames ? HBA_NAME{} : java.readWwn(wwpn),
                                   .wwnn = java.readWwn(wwnn)};

        const auto create = hasGeneratedNames ? RM_VPAutoGenCreate : RM_VPCreate;
        const RM_STATUS status = create(address.host, address.port, &record, name.c_str());
        // After this failure, the virtual port exists, but has not logged in to the fabric. Keep it only if it may be
        // able to log in later.
        if (status == RM_STATUS_ERROR_VPORT_FAILED)
            removeVirtualPortUnlessFabricIsReady(address, record);
        // `record` now contains the names of the new virtual port.
        if (status == RM_STATUS_OK)
            java.setWwn(wwnn, record.wwnn);
        if (status == RM_STATUS_OK && hasGeneratedNames)
            java.setWwn(wwpn, record.wwpn);
        // Java always receives the checklist. After a failure, it shows which condition is not met.
        const auto isMet = convertVportReadinessToFlags(record.readiness);
        methods.setResult(info, wwpn, wwnn, isMet[0], isMet[1], isMet[2], isMet[3], isMet[4], isMet[5], isMet[6],
                          isMet[7]);
        return status;
    });
}

jint Java_RmApiJni_JniDeleteVport(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject virtualPort)
{
    return runNative(env, [&](Java& java) {
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        return RM_VPDelete(host, port, java.readWwn(virtualPort));
    });
}
