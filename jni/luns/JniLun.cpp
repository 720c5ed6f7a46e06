// The LUNs that a target shows to a port or a virtual port, and what each tells of itself.
#include "jni/luns/JniLun.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "RmLunAttributes.h"
#include "RmParams.h"
#include "common/Bytes.h"
#include "jni/support/JniSupportAttributes.h"

static constexpr uint32_t BLOCK_ROOM = 4096;

// ---- What a port adds to a list

static std::optional<LunMaskLists> masksOf(const TargetPath& path)
{
    constexpr uint64_t DRIVER_MASKS_LUNS = 0x2;
    AttributeBlock block(BLOCK_ROOM);
    requireSuccess(block.read(RM_GetHBAAttributes, path.host, path.port));
    if (!(block.values().find64(DriverFeatureList).value_or(0) & DRIVER_MASKS_LUNS))
        return std::nullopt;
    return std::optional<LunMaskLists>(std::in_place, path, RM_STATUS_ERROR_NOT_SUPPORTED);
}

// The driver of Linux does not scan beyond its limit. Nothing is left out for a virtual port.
static jint highestLunOf(const TargetPath& path)
{
    constexpr uint32_t LINUX_DRIVERS[] = {LINUX_UP_TO_7, LINUX_FROM_8};
    constexpr jint NO_LIMIT = INT32_MAX;
    uint32_t driver = 0;
    requireSuccess(RM_GetDriverType(path.host, path.port, &driver));
    if (path.virtualPort || !std::ranges::count(LINUX_DRIVERS, driver))
        return NO_LIMIT;

    auto* read = RM_GetDriverParams;
    const auto params = fetchEntries<RM_DriverParam>(
        {.first = 256, .retryCodes = {RM_STATUS_ERROR_BUFFER_TOO_SMALL}}, [&](RM_DriverParam* room, uint32_t* count) {
            return std::exchange(read, RM_GetDriverParamsGlobal)(path.host, path.port, room, count);
        });
    requireSuccess(params.status);
    for (const RM_DriverParam& param : params.entries)
        if (textOf(param.name) == "max-luns")
            return jint(param.current);
    return NO_LIMIT;
}

// ---- Lists

// As the front end counts.
enum LunType : jint { LUN_CONTROLLER = 1, LUN_DISK = 2, LUN_TAPE = 3, LUN_CHANGER = 4 };

// What is not named, or does not answer, passes for a disk.
using LunTypes = std::initializer_list<std::pair<DeviceType, LunType>>;

static LunType typeOf(const std::optional<InquiryData>& inquiry, LunTypes types)
{
    for (const auto& [device, type] : types)
        if (inquiry && inquiry->type() == device)
            return type;
    return LUN_DISK;
}

// That of the first level, without the bits of the addressing method.
static jint numberOf(const FcpLun& lun)
{
    return loadBe<uint16_t>(lun.data()) & 0x3FFF;
}

static RM_STATUS listLuns(Java& java, const TargetPath& path, LunTypes types, jobject listArg)
{
    jniTrace(LUN_LIST_TRACE);
    const JavaClass type = java.lookUpClass(LUN_CLASS);
    const auto make = type.constructor();
    const auto setLun = type.method<void(ByteArray, jint)>("SetLunInfo");
    type.method<void(ByteArray, jint, jint, String)>("SetLunInfo");
    const auto setMasked = type.method<void(jboolean, jint)>("setMasked");
    const auto setMaskable = type.method<void(jboolean)>("setLunMaskable");
    const auto setType = type.method<void(jint)>("setLunType");
    const auto setOasState = type.method<void(jint)>("setOasStatus");
    const auto setPriority = type.method<void(jbyte)>("setFramePriority");
    const JavaList list = java.list(listArg);

    const std::vector<FcpLun> luns = path.readLuns();
    const std::optional<LunMaskLists> masks = path.virtualPort ? std::nullopt : masksOf(path);
    const OasSettings priorities(path);
    const jint highest = highestLunOf(path);
    list.fill(luns, [&](const FcpLun& lun) -> jobject {
        const jint number = numberOf(lun);
        if (number > highest)
            return nullptr;
        const jobject info = make();
        setType(info, typeOf(path.readInquiryData(lun), types));
        if (masks) {
            masks->fillLunInfo(setMasked, info, lun);
            setMaskable(info, number != 0 || masks->isLunZeroMaskable());
        }
        const auto [state, priority] = priorities.getSetting(lun);
        setOasState(info, state);
        setPriority(info, priority);
        setLun(info, lun, number);
        return info;
    });
    return RM_STATUS_OK;
}

static RM_STATUS GetLunList(Java& java, const TargetPath& path, jobject list)
{
    return listLuns(java, path,
                    {{DEVICE_TAPE, LUN_TAPE}, {DEVICE_CHANGER, LUN_CHANGER}, {DEVICE_ARRAY_CONTROLLER, LUN_CONTROLLER}},
                    list);
}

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
    return runNative(env, {.trace = "JniGetLunList"},
                  [&](Java& java) { return GetVpLunList(java, readTargetPath(java, host, port, virtualPort, target), list); });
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
    std::optional<Capacity> capacity = {};  // of a disk that tells it
    std::string deviceName = "Unavailable";
};
}  // namespace

// From the LUN itself, which does not know the system's name for it.
static LunDescription askLun(const TargetPath& path, const FcpLun& lun)
{
    const std::optional<InquiryData> inquiry = path.readInquiryData(lun);
    if (!inquiry)
        throw JavaFailure{RM_STATUS_ERROR_LINK_UNAVAILABLE};
    return {*inquiry, inquiry->type() == DEVICE_DISK ? path.readCapacity(lun) : std::nullopt};
}

static LunDescription askHostOrLun(const TargetPath& path, const FcpLun& lun)
{
    const auto block = fetchEntries<uint8_t>({.first = BLOCK_ROOM, .retryCodes = {}}, [&](uint8_t* room, uint32_t* size) {
        return RM_GetLunAttributes(path.host, path.port, path.target, std::bit_cast<uint64_t>(lun),
                                   reinterpret_cast<RM_AttributeBlock*>(room), size);
    });
    if (block.status != RM_STATUS_OK)
        return askLun(path, lun);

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

static RM_STATUS describeLun(Java& java, const TargetPath& path, decltype(askLun) ask, jobject info)
{
    constexpr char NO_VENDOR[] = "Inquiry data not available for RendLow non-presentation path.";
    const JavaClass type = java.lookUpClass(LUN_CLASS);
    const auto setInfo = type.method<void(String, String, String, jlong, jlong, String)>("SetLunInfo");
    const FcpLunReader lunOf(type);

    const auto [inquiry, told, deviceName] = ask(path, lunOf(info));
    const Capacity capacity = told.value_or(Capacity{});
    setInfo(info, inquiry.type() == DEVICE_PROCESSOR ? NO_VENDOR : textOf(inquiry.vendor), inquiry.product,
            inquiry.revision, capacity.lastBlock, jlong(capacity.blockLength), deviceName);
    return RM_STATUS_OK;
}

static RM_STATUS GetLunAttributes(Java& java, const TargetPath& path, jobject info)
{
    return describeLun(java, path, askHostOrLun, info);
}

static RM_STATUS GetVpLunAttributes(Java& java, const TargetPath& path, jobject info)
{
    return describeLun(java, path, askLun, info);
}

jint Java_RmApiJni_JniGetLunAttributes(JNIEnv* env, jobject, jobject host, jobject port, jobject target, jobject info,
                                       jboolean)
{
    return runNative(env, [&](Java& java) { return GetLunAttributes(java, readTargetPath(java, host, port, target), info); });
}

jint Java_RmApiJni_JniGetVpLunAttributes(JNIEnv* env, jobject, jobject host, jobject port, jobject virtualPort,
                                         jobject target, jobject info, jboolean)
{
    return runNative(env, {.trace = "JniGetLunAttributes"}, [&](Java& java) {
        return GetVpLunAttributes(java, readTargetPath(java, host, port, virtualPort, target), info);
    });
}
