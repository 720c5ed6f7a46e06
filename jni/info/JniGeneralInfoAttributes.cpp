// Natives that read the attributes of a host, an adapter or a port, and pass them to a Java object.
#include <algorithm>
#include <cctype>

#include "jni/support/JniSupportAttributes.h"

using namespace row;

namespace {

// ---- Temperature. The attribute contains the current temperature (byte 0), and the limits for the states CRITICAL
// (byte 1) and WARNING (byte 2). It is 0 if the adapter has no sensor.

enum TemperatureState : jint { NO_SENSOR = 0, NORMAL = 1, WARNING = 2, CRITICAL = 3 };
constexpr uint32_t OVERHEATED = 0xFFFFFF;  // the adapter has stopped because it was too hot

jint getTemperature(const AttributeValues& values)
{
    // The upper bytes contain the two limits, which Java must not receive here. But Java must receive OVERHEATED
    // unchanged.
    const uint32_t value = values.number(HBATemperature);
    return jint(value == OVERHEATED ? value : value & 0xFF);
}

jint getTemperatureState(const AttributeValues& values)
{
    const std::optional<uint32_t> value = values.findNumber32(HBATemperature);
    if (!value) {
        jniTrace("JniGetAdapterAttributes: HA_BOARD_TEMP: 0. (Attribute NOT FOUND)\n");
        return NO_SENSOR;
    }
    jniTrace("JniGetAdapterAttributes: HA_BOARD_TEMP: 0x%x\n", *value);
    if (*value == 0) {
        jniTrace("JniGetAdapterAttributes: Temperature NOT SUPPORTED (0x0)\n");
        return NO_SENSOR;
    }
    if (*value == OVERHEATED) {
        // The number in this trace is wrong, but must not change, because somebody may search for the trace.
        jniTrace("JniGetAdapterAttributes: Temperature CRITICAL (0xFFFFFFFF)\n");
        return CRITICAL;
    }
    const uint8_t current = uint8_t(*value), critical = uint8_t(*value >> 8), warning = uint8_t(*value >> 16);
    // Below the limit for warnings, the state is always NORMAL, even if the critical limit is lower.
    const TemperatureState state = current < warning ? NORMAL : current < critical ? WARNING : CRITICAL;
    constexpr const char* WORDS[] = {"", "Normal", "Warning", "Critical"};
    jniTrace("currentTemp=%d (%s)\n", current, WORDS[state]);
    return state;
}

// ---- Attributes that must be converted, because Java expects a different form

jint getAdapterIdAsNumber(const AttributeValues& values)
{
    return parseAdapterId(values.text(AdapterIdString));
}

// Returns a character for each supported class of service, such as "23" for the classes 2 and 3.
std::string getClassesOfService(const AttributeValues& values)
{
    constexpr std::string_view CLASSES = "F123";
    constexpr uint32_t ONLY_CLASS_F = 1;  // for a port without this attribute
    const uint32_t mask = values.number(PortSupportedClassofService, ONLY_CLASS_F);
    std::string classes;
    for (size_t i = 0; i < CLASSES.size(); ++i)
        if (mask >> i & 1)
            classes += CLASSES[i];
    return classes;
}

// Returns the type of a converged adapter's function. Some hosts send this attribute with 16 bits, and others with 32.
jint getFunctionType(const AttributeValues& values)
{
    const auto bytes = values.findBytes(CNAType);
    if (bytes && bytes->size() == sizeof(uint16_t))
        return *values.findNumber16(CNAType);
    if (bytes && bytes->size() == sizeof(uint32_t))
        return jint(values.number(CNAType));
    return 0;  // the attribute is missing, or has a different size
}

// ---- The arguments of the Java setters. Each row names the attribute that an argument contains. Some rows also
// contain the value for a missing attribute, such as -1.

constexpr AttributeRow HOST[] = {
    text(ServerHostName),       text(ServerRepositoryDir), text(ServerRepositoryDirCopy),
    text(RemoteManagerVersion), text(OperatingSystem),     number(ServerLocalPortCount, -1),
};

constexpr AttributeRow ADAPTER[] = {
    wwn(NodeWWN),
    text(HostName),
    text(Manufacturer),
    text(SerialNumber),
    text(Model),
    text(VpdModelName),
    text(ModelDescription),
    text(NodeSymbolicName),
    text(HardwareVersion),
    text(DriverVersion),
    text(BootCodeVersion),
    text(FirmwareVersion),
    text(OperationalName),
    text(FirmwareVersionOnFlash),
    text(Sli1FwName, notAvail),
    text(Sli2FwName, notAvail),
    text(Sli3FwName, notAvail),
    number(VendorId),
    text(DriverName),
    number(BootBiosState),
    text(BootBiosVersion),
    number(DeviceId),
    number(DiagVersion),
    text(OpFwRevision, notAvail),
    text(KernelVersion, notAvail),
    bit64(DriverFeatureList, 0),
    bit64(DriverFeatureList, 1),
    bit64(DriverFeatureList, 2),
    bit64(DriverFeatureList, 7),
    bit64(DriverFeatureList, 3),
    bit(AttributeLevel, 0),
    bit(AttributeLevel, 1),
    bit64(DriverFeatureList, 10),
    computed(getTemperature),
    computed(getTemperatureState),
    number(SliMode, 3),
    number(FunctionType),
    text(SpFwVersion, notAvail),
    text(SpFwName, notAvail),
    text(UlpFwVersion, notAvail),
    text(UlpFwName, notAvail),
    number(FirmwareStatus, 2),
    number(SubsystemVendorId),
    number(SubsystemDeviceId),
    text(FCUniversalBIOSVersion, notAvail),
    text(FCx86BIOSVersion, notAvail),
    text(FCEFIBIOSVersion, notAvail),
    text(FCFCODEVersion, notAvail),
    text(FCoEUniversalVersion, notAvail),
    text(FCoEx86BIOSVersion, notAvail),
    text(FCoEEFIVersion, notAvail),
    text(FCoEFCODEVersion, notAvail),
    text(UEFIBIOSVersion, notAvail),
    text(UEFINICVersion, notAvail),
    text(UEFIFCODEVersion, notAvail),
    text(UEFIiSCSIVersion, notAvail),
    text(IPLFilename, notAvail),
    text(NCSIVersion, notAvail),
    number(VNTagState, -1),
    number(PciBusNumber, -1),
    text(PCIExpressLinkSpeed, notAvail),
    text(PCIExpressBusWidth, notAvail),
    computed(getAdapterIdAsNumber),
    number(PciFunctionNumber, -1),
    text(NicHbaAttr592),
    text(NicHbaAttr593),
    number(OemIndicator),
    number(SecureFwState, -1),
    number(ResetNeededState, -1),
};

constexpr AttributeRow PORT[] = {
    wwn(PortNodeWWN),
    wwn(PortWWN),
    number(PortFcId),
    number(PortType),
    number(PortState),
    number(PhysicalPortState),
    computed(getClassesOfService),
    bytes32(PortSupportedFc4Types),
    bytes32(PortActiveFc4Types),
    text(PortSymbolicName),
    text(OSDeviceName),
    number(PortSupportedSpeed),
    number(PortSpeed),
    text(CnaPortText842, notAvail),
    number(PortMaxFrameSize),
    wwn(PortFabricName),
    number(NumberofDiscoveredPorts),
    computed(getFunctionType),
    number(CnaPortAttr784),
    number(CnaPortAttr785),
    number(CnaPortAttr786),
    number(CnaPortAttr801),
    number(NicPortAttr805),
    text(NicPortText803),
    text(CnaPortText804),
    text(MacAddressText),
    text(PortSpeedText),
    text(MinBandwidthText),
    text(MaxBandwidthText),
    text(NicPortText812),
    text(NicPortText813),
    text(NicPortText814),
    text(NicPortText844),
    text(NicPortText843),
    text(NicPortText857, notAvail),
    flag(CnaPortAttr818),
    text(CnaPortText819),
    number(CnaPortAttr820),
    text(CnaPortText822),
    text(CnaPortText821),
    number(PfcThrottleState),
    flag(CnaPortStat824),
    flag(CnaPortStat840),
    flag(CnaPortStat841),
    number(CnaPortStat825),
    number(CnaPortStat826),
    number(CnaPortStat827),
    number(CnaPortStat828),
    number(CnaPortStat829),
    number(CnaPortStat830),
    number(CnaPortStat831),
    number(CnaPortStat832),
    number(CnaPortStat833),
    number(CnaPortStat834),
    number(CnaPortStat835),
    number(CnaPortStat836),
    number(CnaPortStat839),
    number(CnaPortStat855),
    number(CnaPortStat837),
    number(CnaPortStat838),
    text(CnaPortText846),
    text(CnaPortText845),
    number(CnaPortAttr852),
    text(CnaPortText847),
    text(CnaPortText848),
    text(ForcedLinkSpeed),
    number(CnaPortAttr850),
    number(CnaPortAttr851, -1),
    number(SriovState, 2),
    number(VepaState, 2),
    flag(IscsiBootBiosState),
    number(CnaPortAttr866),
};

struct AttributeView {
    const char* type;  // the Java class
    const char* setter;
    std::span<const AttributeRow> rows;
    RM_STATUS (*read)(HBA_NAME, HBA_NAME, RM_AttributeBlock*, uint32_t*);
    uint32_t blockSize;  // in bytes
};

jint readAttributes(Java& java, const AttributeView& view, jobject hostArg, jobject portArg, jobject holder)
{
    const JavaClass type = java.lookUpClass(view.type);
    type.throwIfFrontEndLacksConstructor();  // refuses unsupported front ends
    const AttributeSetter set(type, view.setter, view.rows);
    const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
    AttributeBlock block(view.blockSize);
    const RM_STATUS status = block.read(view.read, host, port);
    if (status == RM_STATUS_OK)
        set(holder, block.values());
    return jint(status);
}

}  // namespace

jint Java_RmApiJni_JniGetServerAttributes(JNIEnv* env, jobject, jobject host, jobject port, jobject holder)
{
    // If the VM cannot create an object, the front end expects BRIDGE_NO_METHOD from this native.
    return runNative(env, {.noObjectCode = BRIDGE_NO_METHOD}, [&](Java& java) {
        constexpr AttributeView VIEW = {.type = "HostInfo",
                                        .setter = "SetHostInfo",
                                        .rows = HOST,
                                        .read = RM_GetServerAttributes,
                                        .blockSize = 1024};
        return readAttributes(java, VIEW, host, port, holder);
    });
}

jint Java_RmApiJni_JniGetAdapterAttributes(JNIEnv* env, jobject, jobject host, jobject port, jobject holder,
                                           jboolean isNewThread)
{
    return runNative(env, {.registersThread = isNewThread}, [&](Java& java) {
        constexpr AttributeView VIEW = {.type = "HbaAttributes",
                                        .setter = "SetHbaAttributes",
                                        .rows = ADAPTER,
                                        .read = RM_GetHBAAttributes,
                                        .blockSize = 4096};
        return readAttributes(java, VIEW, host, port, holder);
    });
}

jint Java_RmApiJni_JniGetAdapterPortAttributes(JNIEnv* env, jobject, jobject host, jobject port, jobject holder,
                                               jboolean isNewThread)
{
    return runNative(env, {.registersThread = isNewThread}, [&](Java& java) {
        constexpr AttributeView VIEW = {.type = "HbaPortAttributes",
                                        .setter = "SetHbaPortAttributes",
                                        .rows = PORT,
                                        .read = RM_GetPortAttributes,
                                        .blockSize = 2048};
        return readAttributes(java, VIEW, host, port, holder);
    });
}
