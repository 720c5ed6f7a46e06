// Converts an event to Java objects: the port, its targets, its virtual ports and its virtual functions.
#include "RmIscsi.h"
#include "RmLibrary.h"
#include "common/Bytes.h"
#include "jni/discovery/JniDiscoveryLocalHost.h"
#include "jni/discovery/JniDiscoveryQueues.h"
#include "jni/support/JniSupportAttributes.h"
#include "jni/support/JniSupportMembers.h"

namespace {

// An argument of the SetPortInfo() methods. Its meaning is not known, but the front end always expects a 1.
constexpr jint UNKNOWN_ARGUMENT = 1;

// Returns the model of an adapter: from the record, by the type of the adapter, or from the adapter itself. Returns an
// empty text if the model cannot be read.
std::string findAdapterModel(const HBA_info& info, uint32_t type, HBA_NAME host)
{
    if (*info.modelDescription)
        return std::string(getTextView(info.modelDescription));
    char shortName[128] = "";
    RM_GetAdapterType(type, shortName);
    if (*shortName)
        return shortName;
    constexpr uint32_t BLOCK_SIZE = 4096;  // in bytes
    AttributeBlock block(BLOCK_SIZE);
    const RM_STATUS status = block.read(RM_GetHBAAttributes, host, info.wwpn);
    // An adapter that is too hot still returns its attributes.
    const bool hasAttributes = status == RM_STATUS_OK || status == RM_STATUS_ERROR_HBA_OVERHEAT;
    return std::string(hasAttributes ? block.values().text(Model) : "");
}

// The arguments of the SetPortInfo() methods that are not simply copied from the record of the port.
struct PortValues {
    PortValues(const hba_discovery_info_V3& port, HBA_NAME host)
    {
        constexpr uint16_t NO_ADAPTER_ID = 0xFFFF;
        const bool isLocal = port.localPort == 1, isConverged = port.specialFeatures & FUNCTION_CNA;
        const bool hasAdapterId = port.specialFeatures & FUNCTION_HAS_ADAPTER_ID;
        const auto& numbers = port.portId.numbers;

        type = (port.info.adapterType & ~ADAPTER_TYPE_LOCAL) | (isLocal ? ADAPTER_TYPE_LOCAL : 0);
        model = findAdapterModel(port.info, type, host);
        // For a converged adapter, the lowest byte of `linkStatus` is the state of the function's own link. The next
        // byte is the state of the physical port.
        link = isConverged ? port.linkStatus & 0xFF : port.linkStatus;
        secondLink = isConverged ? port.linkStatus >> 8 & 0xFF : 0;
        localIp = isLocal ? GetLocalIpAddress() : 0;
        portNumber = isConverged ? numbers.portNumber : 0;
        pciBus = numbers.pciBus;
        if (isConverged || hasAdapterId) {
            pciFunction = numbers.pciFunction;
            subAdapterId = numbers.subAdapterId == NO_ADAPTER_ID ? 0 : numbers.subAdapterId;
        }
        if (!isConverged)
            slot = hasAdapterId ? std::to_string(numbers.portNumber) : std::string(getTextView(port.portId.text));
    }

    uint32_t type, link, secondLink;
    std::string model;
    jlong localIp;
    jint portNumber, pciBus, pciFunction = 0, subAdapterId = 0;
    std::optional<std::string> slot;
};

// Passes an event to Java. The constructor looks up all Java methods, even those that this event does not need. So if a
// Java method is missing, even the first event fails.
class EventWriter {
public:
    EventWriter(Java& java, const DiscoveryEvent& event) : m_java(java), m_event(event), m_port(event.port) {}

    void fillEvent(jobject to)
    {
        m_setEventId(to, m_event.type);
        if (!m_event.hasPort())
            return;
        // Find the address that the management library uses for the host now. Store it in m_host, and not in the event,
        // because other clients of discovery can receive the same event object.
        m_host = m_port.proxyHost;
        if (m_port.hasProxyIp && RM_AddOOBAddressToLookupTable(&m_host, m_port.proxyIp) != RM_STATUS_OK)
            return;
        addPortToEvent(to);

        const bool isIscsi = m_event.isCnaFunction(FUNCTION_ISCSI);
        if (!isIscsi && m_event.isCnaFunction(FUNCTION_NIC))
            addVirtualFunctions(m_java.wrapList(m_getFunctions(to)));
        const jobject targets = m_getTargets(to);
        if (isIscsi) {
            addIscsiTargets(m_java.wrapList(targets));
        } else if (!(m_port.specialFeatures & FUNCTION_CNA) || m_event.isCnaFunction(FUNCTION_FCOE)) {
            addTargets(m_java.wrapList(targets), m_port.info.wwpn, m_event.targets);
            addVirtualPorts(m_java.wrapList(m_getVports(to)));
        }
    }

private:
    // Creates the Java object for the port, and stores it in the event.
    void addPortToEvent(jobject event) const
    {
        const PortValues values(m_port, m_host);
        const jobject port = m_newPort(), address = m_getIpInfo(port);
        if (const RM_IP_INFO& ip = m_port.proxyIp; m_port.hasProxyIp)
            m_setIpInfo(address, ip.address, jint(ip.port), jint(ip.flags & RM_IP_V6));
        m_setPort(event, port);
        setPortInfo(port, values);
    }

    // Calls the version of the Java method SetPortInfo() for this type of port. Each version has different parameters.
    void setPortInfo(jobject to, const PortValues& values) const
    {
        const HBA_info& info = m_port.info;
        const discovery_iscsi_names& names = m_event.iscsiNames;
        const bool isProxyOnly = uint8_t(m_port.proxyOnly), isTarget = info.adapterType & ADAPTER_TYPE_TARGET_MODE;
        if (m_event.isCnaFunction(FUNCTION_ISCSI)) {
            m_setIscsi(to, m_host, info.wwpn, info.wwnn, names.initiatorName, names.defaultName, names.alias,
                       values.type, info.hostName, info.manufacturer, values.model, UNKNOWN_ARGUMENT, isProxyOnly,
                       values.link, values.secondLink, values.localIp, m_port.specialFeatures, m_port.serialNumber,
                       values.portNumber, values.pciFunction, values.pciBus, values.subAdapterId);
        } else if (m_event.isCnaFunction(FUNCTION_NIC)) {
            m_setNic(to, m_host, info.wwpn, info.wwnn, values.type, info.hostName, info.manufacturer, values.model,
                     UNKNOWN_ARGUMENT, isProxyOnly, values.link, values.secondLink, values.localIp,
                     m_port.specialFeatures, m_port.serialNumber, values.portNumber, values.pciFunction, values.pciBus,
                     values.subAdapterId);
        } else if (m_event.isCnaFunction(FUNCTION_FCOE)) {
            m_setFcoe(to, m_host, info.wwpn, info.wwnn, info.fabricName, values.type, info.hostName, info.manufacturer,
                      values.model, UNKNOWN_ARGUMENT, isProxyOnly, values.link, values.secondLink,
                      m_port.targetBindType, values.localIp, m_port.specialFeatures, m_port.serialNumber, isTarget,
                      values.portNumber, values.pciFunction, values.pciBus, values.subAdapterId);
        } else {
            const auto slot = jstring(values.slot ? m_java.make<String>(*values.slot) : nullptr);
            m_setFc(to, m_host, info.wwpn, info.wwnn, info.fabricName, values.type, info.hostName, info.manufacturer,
                    values.model, UNKNOWN_ARGUMENT, isProxyOnly, values.link, m_port.targetBindType, values.localIp,
                    m_port.specialFeatures, m_port.serialNumber, slot, isTarget, values.pciBus, values.subAdapterId);
        }
    }

    // Creates a Java String. If this fails, the native ends with BRIDGE_EXCEPTION.
    jstring createTargetText(std::string_view text) const
    {
        return jstring(m_java.runStep({.code = BRIDGE_EXCEPTION}, [&] { return m_java.make<String>(text); }));
    }

    void addTargets(const JavaList& list, HBA_NAME port, const std::vector<RM_NodeInfoEntry>& targets) const
    {
        list.fill(targets, [&](const RM_NodeInfoEntry& target) {
            // Java receives the lowest five flags of the target. RM_NodeState explains the flags whose meaning is
            // known.
            const auto hasStateBit = [&](int number) { return bool(target.nodeState >> number & 1); };
            const jobject object = m_newTarget();
            m_setTarget(object, m_host, port, target.wwnn, target.wwpn, target.pathID, target.targetID, target.lun,
                        target.d_id, target.FcpLun, createTargetText(getTextView(target.OSDeviceName)), hasStateBit(0),
                        hasStateBit(1), hasStateBit(2), hasStateBit(3), hasStateBit(4));
            return object;
        });
    }

    // Adds only the targets with which the port has sessions.
    void addIscsiTargets(const JavaList& list) const
    {
        HBA_NAME mac = m_port.info.wwpn;
        mac.wwn[6] = mac.wwn[7] = 0;  // a MAC address has only six bytes
        list.fill(m_event.targets, [&](const RM_NodeInfoEntry& entry) -> jobject {
            // For an iSCSI function, each RM_NodeInfoEntry contains the bytes of an _RM_ISCSI_TARGET.
            const auto target = loadLe<_RM_ISCSI_TARGET>(&entry);
            if (!(target.flags & ISCSI_TARGET_SESSIONS))
                return nullptr;
            const jobject object = m_newIscsiTarget();
            m_setIscsiTarget(object, m_host, createTargetText(getTextView(target.name)),
                             createTargetText(getTextView(target.alias)), true,
                             bool(target.flags & ISCSI_TARGET_CONNECTED), mac);
            return object;
        });
    }

    void addVirtualPorts(const JavaList& list) const
    {
        list.fill(m_event.virtualPorts, [&](const DiscoveryEvent::VirtualPort& port) {
            const jobject object = m_newVport();
            m_setVport(object, m_host, m_port.info.wwpn, port.info.wwpn, port.info.wwnn);
            addTargets(m_java.wrapList(m_getVportTargets(object)), port.info.wwpn, port.targets);
            return object;
        });
    }

    void addVirtualFunctions(const JavaList& list) const
    {
        list.fill(m_event.virtualFunctions, [&](HBA_NAME address) {
            const jobject object = m_newFunction();
            m_setFunction(object, m_host, m_port.info.wwpn, address);
            return object;
        });
    }

    MethodLookUp lookUpMethod(const char* type, const char* name) { return lookUp(m_java.lookUpClass(type), name); }
    Constructor<> lookUpConstructor(const char* type) { return m_java.lookUpClass(type).constructor<>(); }

    Java& m_java;
    const DiscoveryEvent& m_event;
    const hba_discovery_info_V3& m_port;
    HBA_NAME m_host{};

    const Method<void(jint)> m_setEventId = lookUpMethod("DiscoveryEvent", "setEventID");
    const Method<void(Object<"PortInfo">)> m_setPort = lookUpMethod("DiscoveryEvent", "setPort");
    const Method<ArrayList()> m_getTargets = lookUpMethod("DiscoveryEvent", "getTargetList");
    const Method<ArrayList()> m_getVports = lookUpMethod("DiscoveryEvent", "getVportList");
    const Method<ArrayList()> m_getFunctions = lookUpMethod("DiscoveryEvent", "getVFList");

    const Constructor<> m_newPort = lookUpConstructor("PortInfo");
    const Method<Object<"IPInfo">()> m_getIpInfo = lookUpMethod("PortInfo", "getIPInfo");
    const Method<void(Wwn, Wwn, Wwn, Wwn, jint, String, String, String, jint, jboolean, jint, jint, jlong, jint, String,
                      String, jboolean, jint, jint)>
        m_setFc = lookUpMethod("PortInfo", "SetPortInfo");
    const Method<void(Wwn, Wwn, Wwn, Wwn, jint, String, String, String, jint, jboolean, jint, jint, jint, jlong, jint,
                      String, jboolean, jint, jint, jint, jint)>
        m_setFcoe = lookUpMethod("PortInfo", "SetPortInfo");
    const Method<void(Wwn, Mac, Mac, String, String, String, jint, String, String, String, jint, jboolean, jint, jint,
                      jlong, jint, String, jint, jint, jint, jint)>
        m_setIscsi = lookUpMethod("PortInfo", "SetPortInfo");
    const Method<void(Wwn, Mac, Mac, jint, String, String, String, jint, jboolean, jint, jint, jlong, jint, String,
                      jint, jint, jint, jint)>
        m_setNic = lookUpMethod("PortInfo", "SetPortInfo");
    const Method<void(ByteArray, jint, jint)> m_setIpInfo = lookUpMethod("IPInfo", "setIpInfo");

    const Constructor<> m_newIscsiTarget = lookUpConstructor("IscsiTargetInfo");
    const Method<void(Wwn, String, String, jboolean, jboolean, Mac)> m_setIscsiTarget =
        lookUpMethod("IscsiTargetInfo", "SetIscsiTargetInfo");
    const Constructor<> m_newTarget = lookUpConstructor("ScsiTargetInfo");
    const Method<void(Wwn, Wwn, Wwn, Wwn, jint, jint, jint, jint, jlong, String, jboolean, jboolean, jboolean, jboolean,
                      jboolean)>
        m_setTarget = lookUpMethod("ScsiTargetInfo", "SetScsiTargetInfo");
    const Constructor<> m_newVport = lookUpConstructor("VportInfo");
    const Method<void(Wwn, Wwn, Wwn, Wwn)> m_setVport = lookUpMethod("VportInfo", "SetVportInfo");
    const Method<ArrayList()> m_getVportTargets = lookUpMethod("VportInfo", "getTargetList");
    const Constructor<> m_newFunction = lookUpConstructor("VFInfo");
    const Method<void(Wwn, Mac, Mac)> m_setFunction = lookUpMethod("VFInfo", "setVFInfo");
};

}  // namespace

jboolean Java_RmApiJni_JniAreDiscoveryEntriesAvailable(JNIEnv* env, jobject, jint queue)
{
    return runNativeReturningBool(env, {.trace = NO_TRACE},
                                  [&](Java&) { return !terminating && hasDiscoveryEvent(queue); });
}

// Removes the next event from an event queue, and stores it in a Java object. If the event cannot be stored, it is
// lost.
jint Java_RmApiJni_JniGetNextDiscoveryItem(JNIEnv* env, jobject, jobject eventObject, jint queue)
{
    return runNative(env, [&](Java& java) -> jint {
        if (terminating)
            return RM_STATUS_ERROR;
        java.throwIfNull(eventObject);
        const DiscoveryEventPtr event = getNextDiscEvent(queue);
        if (!event)
            return BRIDGE_NO_EVENT;
        EventWriter(java, *event).fillEvent(eventObject);
        return RM_STATUS_OK;
    });
}
