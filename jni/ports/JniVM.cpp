// Virtual machines of a host, their virtual ports, and the virtual functions of a converged port.
//
// The library passes the texts of machines on as the agent encodes them. Here they are bytes, with zeros behind them.
#include "HbaApi.h"
#include "RmCna.h"
#include "RmServices.h"
#include "RmVirtualMachines.h"
#include "jni/support/JniSupport.h"
#include "jni/support/JniSupportRoom.h"

using VMHostInfo = Object<"VMHostInfo">;

template <size_t N>
static std::string_view byteText(const wchar_t (&field)[N])
{
    const char* bytes = reinterpret_cast<const char*>(field);
    return {bytes, strnlen(bytes, sizeof field)};
}

// Here a missing class of lists counts as a missing member.
static JavaList resultList(Java& java, jobject list)
{
    java.runStep({.code = BRIDGE_NO_METHOD}, [&] { return java.lookUpClass("java/util/ArrayList"); });
    return java.list(list);
}

constexpr FetchOptions withRoomFor(uint32_t entries)
{
    return {.first = entries, .retryCodes = {RM_STATUS_ERROR_MORE_DATA, RM_STATUS_ERROR_BUFFER_ALLOC}};
}

// ---- The host

jboolean Java_RmApiJni_JniRunningInVM(JNIEnv* env, jobject)
{
    return runBoolNative(env, {.trace = NO_TRACE}, [](Java&) { return RM_RunningInVM() == 1; });
}

jint Java_RmApiJni_JniGetVMHostInfo(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject holder)
{
    return runNative(env, [&](Java& java) {
        const auto makeInfo =
            java.lookUpClass("VMHostInfo").constructor<String, String, String, Object<"java/lang/Long">>();
        const auto makeLong = java.lookUpClass("java/lang/Long").constructor<jlong>();
        std::optional<Method<void(VMHostInfo)>> setInfo;  // not every holder has it
        if (holder)
            java.runCatchingFailure([&] { setInfo = java.classOf(holder).method<void(VMHostInfo)>("setVMHostInfo"); });

        const auto [host, port] = java.address(hostArg, portArg);
        RM_VM_HOST_INFO record{};
        const RM_STATUS status = RM_VMGetHostInfo(host, port, &record);
        if (status == RM_STATUS_OK && setInfo)
            (*setInfo)(holder, makeInfo(byteText(record.texts[0]), byteText(record.texts[1]), byteText(record.texts[2]),
                                        makeLong(jlong(record.number))));
        return status;
    });
}

// ---- Machines

jint Java_RmApiJni_JniGetVMachineList(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject listArg)
{
    return runNative(env, [&](Java& java) {
        const JavaList list = resultList(java, listArg);
        const auto [host, port] = java.address(hostArg, portArg);
        const auto machines = fetchList(&RM_VM_LIST::entries, withRoomFor(1),
                                        [&](RM_VM_LIST* room) { return RM_ListVM(host, port, room); });
        list.fill(machines.entries, [&](const RM_VM_ID& machine) { return java.make<String>(byteText(machine.text)); });
        return machines.status;
    });
}

static auto setterOfMachine(Java& java)
{
    return java.method<void(jint, VMHostInfo, String, jint, jint, String)>("VMInfo", "setVMInfo");
}

jint Java_RmApiJni_JniGetVMachineInfo(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jstring machine,
                                      jobject info)
{
    constexpr size_t LONGEST_NAME = 255;
    return runNative(env, {.noMemoryCode = RM_STATUS_ERROR_MEMORY}, [&](Java& java) {
        const auto setInfo = setterOfMachine(java);
        const auto [host, port] = java.address(hostArg, portArg);
        RM_VM_ID id{};
        java.text(machine).view().copy(reinterpret_cast<char*>(id.text), LONGEST_NAME);
        RM_VM_INFO record{};
        const RM_STATUS status = RM_GetVMInfo(host, port, id.text, &record);
        if (status == RM_STATUS_OK)
            setInfo.callLeavingException(info, record.number, nullptr, byteText(record.name), record.memory,
                                         record.state, byteText(record.guestOs));
        return status;
    });
}

// ---- Machines and virtual ports

// Null when it cannot be made.
static jobject GetWWNJObject(Java& java, HBA_NAME name)
{
    jobject wwn = nullptr;
    java.runCatchingFailure([&] { wwn = java.make<Wwn>(name); });
    return wwn;
}

jint Java_RmApiJni_JniGetVPortListFromVM(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jstring machine,
                                         jobject listArg)
{
    // The request does not tell the agent of the room, and what exceeds it is cut off without a word.
    constexpr uint32_t MOST_PORTS = 256;
    constexpr size_t LONGEST_NAME = 511;
    return runNative(env, {.noMemoryCode = RM_STATUS_ERROR_MEMORY}, [&](Java& java) {
        const JavaList list = resultList(java, listArg);
        const JavaClass type = java.lookUpClass("VportInfo");
        const auto makeInfo = type.constructor<>();
        const auto setWwpn = type.method<void(Wwn)>("SetPortWWN");
        const auto setWwnn = type.method<void(Wwn)>("SetNodeWWN");
        const auto setHost = type.method<void(Wwn)>("SetProxyAddress");
        const auto setInfo = type.method<void(jint, String)>("SetVportInfo");

        const auto [host, port] = java.address(hostArg, portArg);
        const JavaText name = java.text(machine, LONGEST_NAME);
        const auto ports = fetchList(&RM_VPORT_LIST::entries, withRoomFor(MOST_PORTS), [&](RM_VPORT_LIST* room) {
            return RM_GetVPortFromVM(host, port, name.c_str(), room);
        });
        list.fill(ports.entries, [&](const RM_VPORT_ENTRY& entry) -> jobject {
            if (entry.wwpn == HBA_NAME{})  // zeros that fill the reply up
                return nullptr;
            const jobject wwpn = GetWWNJObject(java, entry.wwpn), wwnn = GetWWNJObject(java, entry.wwnn);
            const jobject info = makeInfo();
            setHost(info, hostArg);
            setWwnn(info, wwnn);
            setWwpn(info, wwpn);
            setInfo(info, entry.fcId, "");
            return info;
        });
        return ports.status;
    });
}

jstring Java_RmApiJni_JniGetVMachineFromVPort(JNIEnv* env, jobject, jobject hostArg, jobject portArg,
                                              jobject virtualPort)
{
    return jstring(runObjectNative(env, {}, [&](Java& java) -> jobject {
        const auto getPhysicalPort = java.method<Wwn()>("VportInfo", "getPhysicalPortWWN");
        const auto getWwpn = java.method<Wwn()>("VportInfo", "getPortWWN");
        const auto [host, port] = java.address(hostArg, portArg);
        const RM_VPORT_KEY key{{java.wwn(getPhysicalPort(virtualPort)), java.wwn(getWwpn(virtualPort))}};
        RM_VM_NAME machine{};
        return RM_GetVMFromVPort(host, port, &key, &machine) ? nullptr : java.make<String>(machine.name);
    }));
}

jint Java_RmApiJni_JniGetVMachineInfoFromVPort(JNIEnv* env, jobject self, jobject host, jobject port,
                                               jobject virtualPort, jobject info)
{
    return runNative(env, [&](Java& java) -> jint {
        setterOfMachine(java);  // missed before the first request, not after it
        const jstring machine = Java_RmApiJni_JniGetVMachineFromVPort(env, self, host, port, virtualPort);
        if (!machine)
            return RM_STATUS_ERROR;
        return Java_RmApiJni_JniGetVMachineInfo(env, self, host, port, machine, info);
    });
}

// ---- Virtual functions

static jint portStateOf(const RM_VF_PROPERTIES& function)
{
    constexpr int32_t DOWN = 0, UP = 1;
    if (function.linkStatus == UP)
        return HBA_PORTSTATE_ONLINE;
    return function.linkStatus == DOWN ? HBA_PORTSTATE_LINKDOWN : HBA_PORTSTATE_UNKNOWN;
}

jint Java_RmApiJni_JniGetVirtualFunctionProperties(JNIEnv* env, jobject, jobject hostArg, jobject portArg,
                                                   jobject virtualFunction, jobject info)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const auto setInfo = java.method<void(jint, jint, String)>("VFInfo", "setVFInfo");
        const HBA_NAME host = java.wwn(hostArg), port = java.mac(portArg), address = java.mac(virtualFunction);
        RM_VF_PROPERTIES function{.version = 1};
        const RM_STATUS status = RM_GetVirtualFunctionProperties(host, port, address, &function);
        if (status == RM_STATUS_OK)
            setInfo(info, function.vlanId, portStateOf(function), function.transmitRate);
        return status;
    });
}
