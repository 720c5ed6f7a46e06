// Lists the LUNs that a target offers to a port or to a virtual port, and reads the attributes of a LUN.
#include "jni/luns/JniLun.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "RmLunAttributes.h"
#include "RmParams.h"
#include "common/Bytes.h"
#include "jni/support/JniSupportAttributes.h"

static constexpr uint32_t ATTRIBUTE_BLOCK_SIZE = 4096;  // in bytes

// ---- Settings of a port that change its LUN list

// Reads the LUN masks. Returns nothing if the driver of the port does not support masks. If only the remote host does
// not support them, the returned lists are empty.
static std::optional<LunMaskLists> readMasksIfSupported(const TargetPath& path)
{
    constexpr uint64_t SUPPORTS_LUN_MASKS = 0x2;
    AttributeBlock block(ATTRIBUTE_BLOCK_SIZE);
    throwIfFailed(block.read(RM_GetHBAAttributes, path.host, path.port));
    if (!(block.values().findNumber64(DriverFeatureList).value_or(0) & SUPPORTS_LUN_MASKS))
        return std::nullopt;
    return std::optional<LunMaskLists>(std::in_place, path, LunMaskLists::USE_EMPTY_LIST);
}

// Returns the highest LUN that the native may list. A Linux driver ignores all LUNs above its parameter "max-luns". The
// list of a virtual port has no limit.
static jint readHighestSupportedLun(const TargetPath& path)
{
    constexpr uint32_t LINUX_DRIVERS[] = {LINUX_UP_TO_7, LINUX_FROM_8};
    constexpr jint NO_LIMIT = INT32_MAX;
    uint32_t driver = 0;
    throwIfFailed(RM_GetDriverType(path.host, path.port, &driver));
    if (path.virtualPort || !std::ranges::count(LINUX_DRIVERS, driver))
        return NO_LIMIT;

    // If the parameters of this port do not fit into the buffer, the second call reads the global parameters instead.
    // The reason is not known, but this must not change.
    bool isRepeated = false;
    const auto params =
        fetchEntries<RM_DriverParam>({.firstCapacity = 256, .retryCodes = {RM_STATUS_ERROR_BUFFER_TOO_SMALL}},
                                     [&](RM_DriverParam* buffer, uint32_t* count) {
                                         const auto read = isRepeated ? RM_GetDriverParamsGlobal : RM_GetDriverParams;
                                         isRepeated = true;
                                         return read(path.host, path.port, buffer, count);
                                     });
    throwIfFailed(params.status);
    for (const RM_DriverParam& param : params.entries)
        if (getTextView(param.name) == "max-luns")
            return jint(param.current);
    return NO_LIMIT;
}

// ---- Lists

// The numbers that the front end uses for the types of LUNs
enum LunType : jint { LUN_CONTROLLER = 1, LUN_DISK = 2, LUN_TAPE = 3, LUN_CHANGER = 4 };

// The device types that a native distinguishes. It reports all other devices, and LUNs that do not reply, as disks.
using LunTypes = std::initializer_list<std::pair<DeviceType, LunType>>;

// Returns the type that `types` contains for this device. Other devices, and LUNs that do not reply, count as disks.
static LunType findLunType(const std::optional<InquiryData>& inquiry, LunTypes types)
{
    for (const auto& [device, type] : types)
        if (inquiry && inquiry->type() == device)
            return type;
    return LUN_DISK;
}

// Returns the number of a LUN. It is stored in the first two bytes, after two bits for the addressing method.
static jint getLunNumber(const FcpLun& lun)
{
    constexpr uint16_t NUMBER_MASK = 0x3FFF;
    return loadBe<uint16_t>(lun.data()) & NUMBER_MASK;
}

// Adds a Java object to the list for each LUN of the target. `types` says which devices are not reported as disks.
static RM_STATUS listLuns(Java& java, const TargetPath& path, LunTypes types, jobject listArg)
{
    jniTrace(LUN_LIST_TRACE);
    const JavaClass type = java.lookUpClass(LUN_CLASS);
    const auto create = type.constructor();
    const auto setLun = type.method<void(ByteArray, jint)>("SetLunInfo");
    // The native does not call this version of the method. But each front end that the natives support has it.
    type.throwIfFrontEndLacksMethod<void(ByteArray, jint, jint, String)>("SetLunInfo");
    const auto setMasked = type.method<void(jboolean, jint)>("setMasked");
    const auto setMaskable = type.method<void(jboolean)>("setLunMaskable");
    const auto setType = type.method<void(jint)>("setLunType");
    const auto setOasState = type.method<void(jint)>("setOasStatus");
    const auto setPriority = type.method<void(jbyte)>("setFramePriority");
    const JavaList list = java.wrapList(listArg);

    const std::vector<FcpLun> luns = path.readLuns();
    const std::optional<LunMaskLists> masks = path.virtualPort ? std::nullopt : readMasksIfSupported(path);
    const OasSettings oasSettings(path);
    const jint highestLun = readHighestSupportedLun(path);
    list.fill(luns, [&](const FcpLun& lun) -> jobject {
        const jint number = getLunNumber(lun);
        if (number > highestLun)
            return nullptr;  // do not add this LUN to the list
        const jobject info = create();
        setType(info, findLunType(path.readInquiryData(lun), types));
        if (masks) {
            masks->passMaskStateToJava(setMasked, info, lun);
            setMaskable(info, number != 0 || masks->isLunZeroMaskable());  // some hosts refuse to mask LUN 0
        }
        const auto [state, priority] = oasSettings.getSetting(lun);
        setOasState(info, state);
        setPriority(info, priority);
        setLun(info, lun, number);
        return info;
    });
    return RM_STATUS_OK;
}

// Lists the LUNs that a target offers to a physical port. Tapes, tape changers and array controllers have their own
// types. All other devices are reported as disks.
static RM_STATUS GetLunList(Java& java, const TargetPath& path, jobject list)
{
    return listLuns(java, path,
                    {{DEVICE_TAPE, LUN_TAPE}, {DEVICE_CHANGER, LUN_CHANGER}, {DEVICE_ARRAY_CONTROLLER, LUN_CONTROLLER}},
                    list);
}

// Lists the LUNs that a target offers to a virtual port. The front end expects tapes and array controllers with their
// own types, and all other devices as disks.
static RM_STATUS GetVpLunList(Java& java, const TargetPath& path, jobject list)
{
    return listLuns(java, path, {{DEVICE_TAPE, LUN_TAPE}, {DEVICE_ARRAY_CONTROLLER, LUN_CONTROLLER}}, list);
}

jint Java_RmApiJni_JniGetLunList(JNIEnv* env, jobject, jobject host, jobject port, jobject target, jobject list)
{
    return runNative(env, [&](Java& java) { return GetLunList(java, readTargetPath(java, host, port, target), list); });
}

jint Java_RmApiJni_JniGetVpLunList(JNIEnv* env, jobject, jobject host, jobject port, jobject virtualPort,
                                   jobject target, jobject list)
{
    // The traces do not distinguish this native from JniGetLunList, which lists the LUNs of a physical port.
    return runNative(env, {.trace = "JniGetLunList"}, [&](Java& java) {
        return GetVpLunList(java, readTargetPath(java, host, port, virtualPort, target), list);
    });
}

// ---- One LUN

FcpLun FcpLunReader::operator()(jobject lunInfo) const
{
    FcpLun lun;
    readBytes(m_getByte, lunInfo, lun);
    return lun;
}

namespace {
struct LunDescription {
    InquiryData inquiry;
    std::optional<Capacity> capacity = {};  // only for disks that report their capacity
    std::string deviceName = "Unavailable";
};
}  // namespace

// Reads the description of a LUN with SCSI commands. These commands do not return the device name that
// the operating system uses.
static LunDescription readDescriptionFromLun(const TargetPath& path, const FcpLun& lun)
{
    const std::optional<InquiryData> inquiry = path.readInquiryData(lun);
    if (!inquiry)
        throw JavaFailure{RM_STATUS_ERROR_LINK_UNAVAILABLE};
    return {*inquiry, inquiry->type() == DEVICE_DISK ? path.readCapacity(lun) : std::nullopt};
}

// Reads the description of a LUN from the host of the port. If the host does not return a description, the function
// reads the description from the LUN itself.
static LunDescription readLunDescriptionFromHostOrLun(const TargetPath& path, const FcpLun& lun)
{
    // Without retry codes, fetchEntries() never makes a second call.
    const auto block = fetchEntries<uint8_t>(
        {.firstCapacity = ATTRIBUTE_BLOCK_SIZE, .retryCodes = {}}, [&](uint8_t* buffer, uint32_t* size) {
            return RM_GetLunAttributes(path.host, path.port, path.target, std::bit_cast<uint64_t>(lun),
                                       reinterpret_cast<RM_AttributeBlock*>(buffer), size);
        });
    if (block.status != RM_STATUS_OK)
        return readDescriptionFromLun(path, lun);

    const AttributeValues values(block.entries.data(), block.entries.size());
    const auto inquiry = values.findBytes(LunInquiryData, sizeof(InquiryData));
    if (!inquiry)
        throw JavaFailure{RM_STATUS_ERROR};
    LunDescription description = {loadLe<InquiryData>(inquiry->data())};
    if (const auto capacity = values.findBytes(LunCapacityData); capacity && description.inquiry.type() == DEVICE_DISK)
        description.capacity = parseCapacity(*capacity);
    if (const auto name = values.findText(LunOSDeviceName))
        description.deviceName = *name;
    return description;
}

// Passes the description of a LUN to Java. `readDescription` is readDescriptionFromLun() or
// readLunDescriptionFromHostOrLun().
static RM_STATUS passLunDescriptionToJava(Java& java, const TargetPath& path,
                                          decltype(readDescriptionFromLun) readDescription, jobject info)
{
    constexpr char NO_VENDOR[] = "Inquiry data not available for RendLow non-presentation path.";
    const JavaClass type = java.lookUpClass(LUN_CLASS);
    const auto setInfo = type.method<void(String, String, String, jlong, jlong, String)>("SetLunInfo");
    const FcpLunReader readFcpLun(type);

    const auto [inquiry, reportedCapacity, deviceName] = readDescription(path, readFcpLun(info));
    const Capacity capacity = reportedCapacity.value_or(Capacity{});
    // The front end expects this message in place of the vendor if the device is a processor, and not a disk or a tape.
    const std::string_view vendor = inquiry.type() == DEVICE_PROCESSOR ? NO_VENDOR : getTextView(inquiry.vendor);
    setInfo(info, vendor, inquiry.product, inquiry.revision, capacity.lastBlock, jlong(capacity.blockLength),
            deviceName);
    return RM_STATUS_OK;
}

static RM_STATUS GetLunAttributes(Java& java, const TargetPath& path, jobject info)
{
    return passLunDescriptionToJava(java, path, readLunDescriptionFromHostOrLun, info);
}

// Describes a LUN of a virtual port ("Vp"). Always reads the description from the LUN, because the management API
// supports the host's description only for physical ports.
static RM_STATUS GetVpLunAttributes(Java& java, const TargetPath& path, jobject info)
{
    return passLunDescriptionToJava(java, path, readDescriptionFromLun, info);
}

// The last argument has no effect. It is only part of the signature that Java declares.
jint Java_RmApiJni_JniGetLunAttributes(JNIEnv* env, jobject, jobject host, jobject port, jobject target, jobject info,
                                       jboolean /*unused*/)
{
    return runNative(
        env, [&](Java& java) { return GetLunAttributes(java, readTargetPath(java, host, port, target), info); });
}

// The last argument has no effect. It is only part of the signature that Java declares.
jint Java_RmApiJni_JniGetVpLunAttributes(JNIEnv* env, jobject, jobject host, jobject port, jobject virtualPort,
                                         jobject target, jobject info, jboolean /*unused*/)
{
    // The traces do not distinguish this native from JniGetLunAttributes, which describes a LUN of a physical port.
    return runNative(env, {.trace = "JniGetLunAttributes"}, [&](Java& java) {
        return GetVpLunAttributes(java, readTargetPath(java, host, port, virtualPort, target), info);
    });
}
