// Natives for the virtual machines of a host, their virtual ports, and the virtual functions of a converged port.
#include <algorithm>

#include "HbaApi.h"
#include "RmCna.h"
#include "RmServices.h"
#include "RmVirtualMachines.h"
#include "common/WideText.h"
#include "jni/support/JniSupport.h"
#include "jni/support/JniSupportFetch.h"

using VMHostInfo = Object<"VMHostInfo">;

// Prepares the Java list that receives the result. If the class ArrayList does not exist, the native ends with
// BRIDGE_NO_METHOD, because the front end expects this code from these natives.
static JavaList wrapResultList(Java& java, jobject list)
{
    java.runStep({.code = BRIDGE_NO_METHOD}, [&] { return java.lookUpClass("java/util/ArrayList"); });
    return java.wrapList(list);
}

// Returns the options to fetch a list. The first buffer has space for `firstCapacity` entries.
constexpr FetchOptions createFetchOptions(uint32_t firstCapacity)
{
    return {.firstCapacity = firstCapacity, .retryCodes = {RM_STATUS_ERROR_MORE_DATA, RM_STATUS_ERROR_BUFFER_ALLOC}};
}

// ---- The host

jboolean Java_RmApiJni_JniRunningInVM(JNIEnv* env, jobject)
{
    return runNativeReturningBool(env, {.trace = NO_TRACE}, [](Java&) { return RM_RunningInVM() == 1; });
}

// Reads the description of a host that runs virtual machines.
jint Java_RmApiJni_JniGetVMHostInfo(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject holder)
{
    return runNative(env, [&](Java& java) {
        const auto newInfo =
            java.lookUpClass("VMHostInfo").constructor<String, String, String, Object<"java/lang/Long">>();
        const auto newLong = java.lookUpClass("java/lang/Long").constructor<jlong>();
        // In Java, `holder` can be null or any object. If it has no method setVMHostInfo(), `setInfo` remains empty.
        // The native then only checks that the host can be read.
        std::optional<Method<void(VMHostInfo)>> setInfo;
        if (holder)
            java.runCatchingFailure([&] { setInfo = java.getClass(holder).method<void(VMHostInfo)>("setVMHostInfo"); });

        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        // Java receives the three texts and the number in the order of the record. Only the documentation of the remote
        // host's agent says what they mean.
        RM_VM_HOST_INFO record{};
        const RM_STATUS status = RM_VMGetHostInfo(host, port, &record);
        if (status == RM_STATUS_OK && setInfo)
            (*setInfo)(holder, newInfo(readWideText(record.texts[0]), readWideText(record.texts[1]),
                                       readWideText(record.texts[2]), newLong(jlong(record.number))));
        return status;
    });
}

// ---- Virtual machines

static auto fetchMachines(HBA_NAME host, HBA_NAME port)
{
    // The first request usually only finds out the number of virtual machines. Then fetchList() repeats the request
    // with a buffer for all of them.
    constexpr uint32_t FIRST_CAPACITY = 1;
    return fetchList(&RM_VM_LIST::entries, createFetchOptions(FIRST_CAPACITY),
                     [&](RM_VM_LIST* buffer) { return RM_ListVM(host, port, buffer); });
}

jint Java_RmApiJni_JniGetVMachineList(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject listArg)
{
    return runNative(env, [&](Java& java) {
        const JavaList list = wrapResultList(java, listArg);
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        const auto machines = fetchMachines(host, port);
        list.fill(machines.entries,
                  [&](const RM_VM_ID& machine) { return java.make<String>(readWideText(machine.text)); });
        return machines.status;
    });
}

static auto lookUpVmInfoSetter(Java& java)
{
    return java.method<void(jint, VMHostInfo, String, jint, jint, String)>("VMInfo", "setVMInfo");
}

static RM_STATUS readMachine(HBA_NAME host, HBA_NAME port, std::string_view name, RM_VM_INFO& info)
{
    constexpr size_t MAX_NAME_LENGTH = 255;  // a request has space for this many bytes and a NUL
    RM_VM_ID id{};
    name.copy(reinterpret_cast<char*>(id.text), MAX_NAME_LENGTH);
    const RM_STATUS status = RM_GetVMInfo(host, port, id.text, &info);
    // After a timeout, another request would only make the caller wait again.
    if (status == RM_STATUS_OK || status == RM_STATUS_ERROR_OOB_TIMEOUT)
        return status;
    // The remote host can use 2 or 4 bytes for each character. Then it only accepts the name as it is in its list.
    const auto machines = fetchMachines(host, port);
    const auto hasName = [&](const RM_VM_ID& machine) { return readWideText(machine.text) == name; };
    const auto machine = std::ranges::find_if(machines.entries, hasName);
    const bool isUnique = std::ranges::count_if(machines.entries, hasName) == 1;
    return isUnique ? RM_GetVMInfo(host, port, machine->text, &info) : status;
}

jint Java_RmApiJni_JniGetVMachineInfo(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jstring machine,
                                      jobject info)
{
    return runNative(env, {.noMemoryCode = RM_STATUS_ERROR_MEMORY}, [&](Java& java) {
        const auto setInfo = lookUpVmInfoSetter(java);
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        RM_VM_INFO record{};
        const RM_STATUS status = readMachine(host, port, java.readText(machine), record);
        // If this setter throws an exception, the Java code that has called the native must receive the exception.
        constexpr jobject NO_HOST_INFO = nullptr;  // only JniGetVMHostInfo() reads the description of the host
        if (status == RM_STATUS_OK)
            setInfo.callAndPropagateException(info, record.number, NO_HOST_INFO, readWideText(record.name),
                                              record.memory, record.state, readWideText(record.guestOs));
        return status;
    });
}

// ---- Virtual ports of virtual machines

// Creates a Java object of the class Wwn with this name. Returns null if this fails.
static jobject GetWWNJObject(Java& java, HBA_NAME name)
{
    jobject wwn = nullptr;
    java.runCatchingFailure([&] { wwn = java.make<Wwn>(name); });
    return wwn;
}

jint Java_RmApiJni_JniGetVPortListFromVM(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jstring machine,
                                         jobject listArg)
{
    // The request does not contain the size of the buffer. So if there are more than MAX_PORTS ports, the remaining
    // ports are missing from the list, and no error is reported.
    constexpr uint32_t MAX_PORTS = 256;
    constexpr size_t MAX_NAME_LENGTH = 511;
    return runNative(env, {.noMemoryCode = RM_STATUS_ERROR_MEMORY}, [&](Java& java) {
        const JavaList list = wrapResultList(java, listArg);
        const JavaClass type = java.lookUpClass("VportInfo");
        const auto newInfo = type.constructor<>();
        const auto setWwpn = type.method<void(Wwn)>("SetPortWWN");
        const auto setWwnn = type.method<void(Wwn)>("SetNodeWWN");
        const auto setHost = type.method<void(Wwn)>("SetProxyAddress");
        const auto setInfo = type.method<void(jint, String)>("SetVportInfo");

        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        const JavaText name = java.readText(machine, MAX_NAME_LENGTH);
        const auto ports =
            fetchList(&RM_VPORT_LIST::entries, createFetchOptions(MAX_PORTS),
                      [&](RM_VPORT_LIST* buffer) { return RM_GetVPortFromVM(host, port, name.c_str(), buffer); });
        list.fill(ports.entries, [&](const RM_VPORT_ENTRY& entry) -> jobject {
            if (entry.wwpn == HBA_NAME{})  // an unused entry
                return nullptr;
            // A name is null if Java could not create its object. The port is listed even without this name.
            const jobject wwpn = GetWWNJObject(java, entry.wwpn), wwnn = GetWWNJObject(java, entry.wwnn);
            const jobject info = newInfo();
            setHost(info, hostArg);
            setWwnn(info, wwnn);
            setWwpn(info, wwpn);
            setInfo(info, entry.fcId, "");
            return info;
        });
        return ports.status;
    });
}

// Returns the name of the virtual machine that uses this virtual port, or null if there is none.
jstring Java_RmApiJni_JniGetVMachineFromVPort(JNIEnv* env, jobject, jobject hostArg, jobject portArg,
                                              jobject virtualPort)
{
    return jstring(runNativeReturningObject(env, {}, [&](Java& java) -> jobject {
        const auto getPhysicalPort = java.method<Wwn()>("VportInfo", "getPhysicalPortWWN");
        const auto getWwpn = java.method<Wwn()>("VportInfo", "getPortWWN");
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        const RM_VPORT_KEY key{{java.readWwn(getPhysicalPort(virtualPort)), java.readWwn(getWwpn(virtualPort))}};
        RM_VM_NAME machine{};
        return RM_GetVMFromVPort(host, port, &key, &machine) ? nullptr : java.make<String>(machine.name);
    }));
}

// Reads the description of the virtual machine that uses this virtual port.
jint Java_RmApiJni_JniGetVMachineInfoFromVPort(JNIEnv* env, jobject self, jobject host, jobject port,
                                               jobject virtualPort, jobject info)
{
    return runNative(env, [&](Java& java) -> jint {
        lookUpVmInfoSetter(java);  // if the method does not exist, the native must end before the first request
        const jstring machine = Java_RmApiJni_JniGetVMachineFromVPort(env, self, host, port, virtualPort);
        if (!machine)
            return RM_STATUS_ERROR;
        return Java_RmApiJni_JniGetVMachineInfo(env, self, host, port, machine, info);
    });
}

// ---- Virtual functions

static jint getPortState(const RM_VF_PROPERTIES& function)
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
        const HBA_NAME host = java.readWwn(hostArg), port = java.readMac(portArg),
                       address = java.readMac(virtualFunction);
        RM_VF_PROPERTIES function{.version = 1};
        const RM_STATUS status = RM_GetVirtualFunctionProperties(host, port, address, &function);
        if (status == RM_STATUS_OK)
            setInfo(info, function.vlanId, getPortState(function), function.transmitRate);
        return status;
    });
}
