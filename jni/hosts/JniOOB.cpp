// Natives for hosts: they read the name and the address of this host, read the ports of any host, and change the list
// of hosts in which discovery searches.
#include "jni/hosts/JniOOB.h"

#include <deque>

#include "RmLibrary.h"
#include "common/Bytes.h"
#include "hbalist.h"
#include "jni/discovery/JniDiscoveryLocalHost.h"
#include "jni/settings/JniSettings.h"
#include "jni/support/JniSupportAttributes.h"
#include "jni/support/JniSupportFetch.h"

constexpr size_t MAX_HOST_NAME_LENGTH = 127;
constexpr uint32_t START_DISCOVERY_CYCLE = 1;  // for functions that add a host: then start a discovery cycle

// ---- This host

jint Java_RmApiJni_JniGetLocalIpAddress(JNIEnv* env, jobject)
{
    return runNative(env, {.failureResult = 0}, [](Java&) { return GetLocalIpAddress(); });
}

jstring Java_RmApiJni_JniGetLocalHostName(JNIEnv* env, jobject)
{
    return jstring(runNativeReturningObject(env, {.trace = NO_TRACE}, [](Java& java) {
        const auto name = findCanonicalHostName();
        return name ? java.make<String>(*name) : nullptr;
    }));
}

// ---- Any host

// Converts the name or the IP address of a remote host to a host address, which other natives need as an argument. The
// host does not have to be in the host list.
jint Java_RmApiJni_JniRemoteOOBHostAddr(JNIEnv* env, jobject, jstring name, jint tcpPort, jobject info)
{
    return runNative(env, [&](Java& java) {
        const auto setAddress = java.method<void(ByteArray)>("HostInfo", "setIpAddress");
        HBA_NAME host{};
        const RM_STATUS status =
            RM_RemoteOOBHostAddr(java.readText(name, MAX_HOST_NAME_LENGTH).c_str(), uint16_t(tcpPort), &host);
        if (status == RM_STATUS_OK)
            setAddress(info, host);
        return status;
    });
}

namespace {

struct PortKind {
    uint32_t adapterType;  // the family code of the adapter, and flags (see HBA_info::adapterType)
    char model[128] = "";
};

std::optional<PortKind> readAdapterTypeAndModel(HBA_NAME host, HBA_NAME port)
{
    constexpr uint32_t BLOCK_SIZE = 4096;  // in bytes
    AttributeBlock block(BLOCK_SIZE);
    if (block.read(RM_GetHBAAttributes, host, port) != RM_STATUS_OK)
        return std::nullopt;
    const auto family = block.values().findNumber32(FamilyCode);
    if (!family)
        return std::nullopt;
    PortKind kind{.adapterType = *family};
    if (isOnLocalHost(port))
        kind.adapterType |= ADAPTER_TYPE_LOCAL;
    // If the adapter does not report its model, use the model that belongs to its type.
    if (const auto model = block.values().findText(VpdModelName))
        copyText(kind.model, *model);
    else if (RM_GetAdapterType(kind.adapterType, kind.model) != RM_STATUS_OK)
        return std::nullopt;
    return kind;
}

}  // namespace

// Lists the ports of a host. Ports whose type cannot be read are left out.
jint Java_RmApiJni_JniGetAllNodeAddr(JNIEnv* env, jobject, jbyteArray hostArg, jobject portsArg)
{
    return runNative(env, [&](Java& java) {
        const JavaClass type = java.lookUpClass("PortInfo");
        const auto create = type.constructor<>();
        const auto setName = type.method<void(Wwn)>("SetPortWWN");
        const auto setFlags = type.method<void(jint)>("setFlags");
        const auto setModel = type.method<void(String)>("setHbaTypeString");
        const JavaList list = java.wrapList(portsArg);
        const HBA_NAME host = java.readWwnFromBytes(hostArg);

        const auto ports = fetchList(&RM_NodeAddrList::ports, {.firstCapacity = 256, .retryCodes = {}},
                                     [&](RM_NodeAddrList* buffer) { return RM_GetAllNodeAddr(host, buffer); });
        list.fill(ports.entries, [&](HBA_NAME port) -> jobject {
            const auto kind = readAdapterTypeAndModel(host, port);
            if (!kind)
                return nullptr;
            const jobject info = create();
            setName(info, port);
            setFlags(info, kind->adapterType);
            setModel(info, kind->model);
            return info;
        });
        return ports.status;
    });
}

// ---- Adding a host

int AddCIMHostWithDefaults(const char* host, uint32_t startsDiscoveryCycle)
{
    jniTrace(" JNI:AddCIMHostWithDefaults()\n");
    Wiped<CIMCredentials> credentials;
    readPCIMCredentials(&credentials);  // the credentials that the front end has stored, or the defaults
    copyText(credentials.address, host);
    copyText(credentials.hostName, host);
    return HBAList_AddCimHost(&credentials, startsDiscoveryCycle);
}

// Adds a host that has an agent. If no agent replies, tries to add the host as a CIM host.
static int AddTCPHost(Java& java, jobject from)
{
    jniTrace(" JNI: AddTCPHost()\n");
    const JavaText host =
        java.method<String()>("Host", "getHostName")(from).truncate(sizeof(CIMCredentials::address) - 1);
    const int result = HBAList_AddOOBHostA(host.data(), START_DISCOVERY_CYCLE);
    const bool hasAgent = result == OOB_HOST_ADDED || result == OOB_HOST_LISTED || result == OOB_HOST_LOCAL;
    return hasAgent ? result : AddCIMHostWithDefaults(host.c_str(), START_DISCOVERY_CYCLE);
}

static int AddCIMHost(Java& java, jobject from)
{
    jniTrace(" JNI:Java_RmApiJni_AddCIMHost()\n");
    const JavaClass type = java.lookUpClass("CIMHostCredentials");
    const auto getHostName = type.method<String()>("getHostName");
    const auto getProtocol = type.method<jint()>("getProtocol");
    const auto getPort = type.method<jint()>("getPort");
    const auto getUserName = type.method<String()>("getUserName");
    const auto getPassword = type.method<String()>("getPassWord");
    const auto getNameSpace = type.method<String()>("getNameSpace");

    Wiped<CIMCredentials> credentials;
    copyText(credentials.address, getHostName(from).view());
    copyText(credentials.hostName, credentials.address);
    getProtocol(from);  // the result is not used, but an exception of this method must end the native
    // An exception of getPort() does not end the native. The port is then 0.
    java.tryCallingJava([&] { credentials.port = uint16_t(getPort(from)); });
    copyText(credentials.userName, getUserName(from).view());
    copyText(credentials.password, getPassword(from).view());
    copyText(credentials.nameSpace, getNameSpace(from).view());
    traceCredentials("AddCimHost", credentials);
    return HBAList_AddCimHost(&credentials, START_DISCOVERY_CYCLE);
}

// Adds a host to the list of hosts that discovery searches for ports. `kind` says whether the host has an agent or a
// CIM server.
jint Java_RmApiJni_JniAddOOBHost(JNIEnv* env, jobject, jobject host, jint kind)
{
    enum { WITH_AGENT, WITH_CIM_SERVER };
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) -> jint {
        jniTrace(" JNI::: Java_RmApiJni_JniAddOOBHost()====%d \n", kind);
        if (kind == WITH_AGENT)
            return AddTCPHost(java, host);
        return kind == WITH_CIM_SERVER ? AddCIMHost(java, host) : jint{RM_STATUS_ERROR};
    });
}

// ---- The list of hosts

// Reads the list of hosts that discovery searches for ports. If this list cannot be read, Java receives an empty list,
// and the native method returns RM_STATUS_OK.
jint Java_RmApiJni_JniGetOOBHostList(JNIEnv* env, jobject, jobject hostsArg)
{
    return runNative(env, [&](Java& java) {
        const JavaClass type = java.lookUpClass("OOBHost");
        const auto create = type.constructor<>();
        const auto set = type.method<void(String, String)>("setOOBHost");
        const JavaList list = java.wrapList(hostsArg);

        const FetchOptions options{
            .firstCapacity = 16,
            // HBAList_GetOOBHostList() returns RM_STATUS_ERROR if the buffer is too small.
            .retryCodes = {RM_STATUS_ERROR, RM_STATUS_ERROR_MORE_DATA, RM_STATUS_ERROR_BUFFER_TOO_SMALL}};
        const auto hosts = fetchList(&hbadiscovery_oob_host_list::hosts, options, HBAList_GetOOBHostList);
        list.fill(hosts.entries, [&](const hbadiscovery_oob_host& host) {
            const jobject object = create();
            // If the VM cannot create one of the two texts, the front end expects BRIDGE_EXCEPTION from this native,
            // and not BRIDGE_NO_OBJECT.
            java.runStep({.code = BRIDGE_EXCEPTION}, [&] { set(object, host.hostName, host.address); });
            return object;
        });
        return RM_STATUS_OK;
    });
}

// Removes hosts from the list of hosts that discovery searches for ports.
jint Java_RmApiJni_JniRemoveOOBHosts(JNIEnv* env, jobject, jobject hosts)
{
    return runNative(env, [&](Java& java) {
        // An element that is not a String is an error: toString() then fails, and the native ends before it removes a
        // host.
        const auto toString = java.method<String()>("java/lang/String", "toString");
        std::vector<JavaText> texts;
        std::vector<char*> pointers;  // remain valid when `texts` grows, because each JavaText has its own buffer
        java.wrapList(hosts).forEach([&](jobject host) {
            pointers.push_back(texts.emplace_back(toString(host).truncate(MAX_HOST_NAME_LENGTH)).data());
        });
        return HBAList_RemoveOOBHostsA(pointers.data(), uint32_t(pointers.size()));
    });
}

// Removes CIM hosts. If an element of the list is not a CIMHostCredentials object, no host is removed. If the
// credentials of a host cannot be read, only this host remains.
jint Java_RmApiJni_JniRemoveOOBCIMHosts(JNIEnv* env, jobject, jobject hostsArg)
{
    return runNative(env, {.noMemoryCode = RM_STATUS_ERROR_MEMORY}, [&](Java& java) -> jint {
        const JavaList hosts = java.wrapList(hostsArg);
        if (hosts.size() < 1)
            return BRIDGE_NO_OBJECT;
        std::deque<Wiped<CIMCredentials>> records;
        std::vector<CIMCredentials*> pointers;
        hosts.forEach([&](jobject host) {
            const jint failed = LoadPCIMCredentials(java, host, &records.emplace_back());
            if (failed == BRIDGE_NO_OBJECT)  // the element is not a CIMHostCredentials object
                throw JavaFailure{failed};
            if (!failed)
                pointers.push_back(&records.back());
        });
        return HBAList_RemoveCimHosts(pointers.data(), uint32_t(pointers.size()));
    });
}
