// The targets of a port, and their bindings to SCSI numbers.
#include <charconv>

#include "RmBindings.h"
#include "jni/support/JniSupport.h"
#include "jni/support/JniSupportRoom.h"

// ---- What a port can bind, and how

// In the front end's order.
constexpr struct {
    RM_BindingSupport bit;
    const char* getter;
} KINDS[] = {
    {BIND_TO_WWPN, "canBindToWwpn"},        {BIND_TO_WWNN, "canBindToWwnn"},          {BIND_TO_D_ID, "canBindToDid"},
    {BIND_AUTOMAP, "isAutomappingEnabled"}, {BIND_CONFIGURED, "isBindingConfigured"},
};

template <typename Word>
static RM_STATUS tellKinds(Java& java, jobject hostArg, jobject portArg, jobject holder,
                           Callback<RM_STATUS(HBA_NAME host, HBA_NAME port, Word* kinds)> ask)
{
    const auto setKinds = java.method<void(jboolean, jboolean, jboolean, jboolean, jboolean)>("BindingCapability",
                                                                                              "SetBindingCapability");
    const auto [host, port] = java.address(hostArg, portArg);
    Word kinds = 0;
    const RM_STATUS status = ask(host, port, &kinds);
    const auto has = [&](size_t place) { return (kinds & KINDS[place].bit) != 0; };
    if (status == RM_STATUS_OK)
        setKinds(holder, has(0), has(1), has(2), has(3), has(4));
    return status;
}

jint Java_RmApiJni_JniGetBindingCapability(JNIEnv* env, jobject, jobject host, jobject port, jobject holder)
{
    return runNative(env,
                  [&](Java& java) { return tellKinds<uint32_t>(java, host, port, holder, RM_GetBindingCapability); });
}

jint Java_RmApiJni_JniGetBindingSupport(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jint source,
                                        jobject holder)
{
    return runNative(env, [&](Java& java) {
        return tellKinds<int32_t>(java, hostArg, portArg, holder, [&](HBA_NAME host, HBA_NAME port, int32_t* kinds) {
            return RM_GetBindingSupport(host, port, source, kinds);
        });
    });
}

jint Java_RmApiJni_JniSetBindingSupport(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject wanted)
{
    return runNative(env, [&](Java& java) {
        const auto [host, port] = java.address(hostArg, portArg);
        uint32_t kinds = 0;
        for (const auto& kind : KINDS)
            if (java.method<jboolean()>("BindingCapability", kind.getter)(wanted))
                kinds |= kind.bit;
        return RM_SetBindingSupport(host, port, kinds);
    });
}

jint Java_RmApiJni_JniGetRangeValues(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject holder)
{
    return runNative(env, [&](Java& java) {
        const auto setRanges = java.method<void(jint, jint, jint, jint, jint)>("BindingCapability", "SetScsiRanges");
        const auto [host, port] = java.address(hostArg, portArg);
        RM_BindingRange range{};
        const RM_STATUS status = RM_GetRangeValue(host, port, &range);
        if (status == RM_STATUS_OK)
            setRanges(holder, range.minBus, range.maxBus, range.minTarget, range.maxTarget, range.extra);
        return status;
    });
}

// ---- Automatic binding

constexpr int32_t AUTO_STATE_ON = 0x3, AUTO_STATE_NOT_OFFERED = 0x4;  // as the library has it
enum AutoBind : jint { AUTO_BIND_NOT_OFFERED = 0, AUTO_BIND_ON = 1, AUTO_BIND_OFF = 2 };

jint Java_RmApiJni_JniGetAutoBind(JNIEnv* env, jobject, jobject hostArg, jobject portArg)
{
    return runNative(env, [&](Java& java) {
        const auto [host, port] = java.address(hostArg, portArg);
        int32_t state = 0;
        if (RM_AutoPBState(host, port, &state) != RM_STATUS_OK || (state & AUTO_STATE_NOT_OFFERED))
            return AUTO_BIND_NOT_OFFERED;
        return (state & AUTO_STATE_ON) == AUTO_STATE_ON ? AUTO_BIND_ON : AUTO_BIND_OFF;
    });
}

jint Java_RmApiJni_JniSetAutoBind(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jint enable)
{
    return runNative(env, [&](Java& java) {
        const auto [host, port] = java.address(hostArg, portArg);
        return RM_AutoPBConfigure(host, port, enable == AUTO_BIND_ON ? AUTO_STATE_ON : 0);
    });
}

// ---- Lists

namespace {
// What the front end is told of an entry beside its addresses.
struct Standing {
    uint32_t bindType;
    uint32_t state;  // its bits 0 to 4
};
}  // namespace

// standingOf gives none for an entry that is not to be listed.
static RM_STATUS listTargets(Java& java, jobject hostArg, jobject portArg, jobject listArg,
                             Callback<RM_STATUS(HBA_NAME host, HBA_NAME port, RM_NodeInfo* room)> ask,
                             std::optional<Standing> (*standingOf)(const RM_NodeInfoEntry&))
{
    using TakesTarget = void(Wwn, Wwn, jint, jint, jint, jint, jlong, String, jint, jboolean, jboolean, jboolean,
                             jboolean, jboolean, jint);
    constexpr FetchOptions RETRY = {.first = 16, .retryCodes = {RM_STATUS_ERROR_MORE_DATA, RM_STATUS_ERROR_BUFFER_TOO_SMALL}};
    const JavaList list = java.list(listArg);
    const auto makeTarget = java.lookUpClass("TargetMapping").constructor<>();
    const auto setTarget = java.method<TakesTarget>("TargetMapping", "SetTargetMapping");

    const auto [host, port] = java.address(hostArg, portArg);
    const auto found =
        fetchList(&RM_NodeInfo::entries, RETRY, [&](RM_NodeInfo* room) { return ask(host, port, room); });
    list.fill(found.entries, [&](const RM_NodeInfoEntry& entry) -> jobject {
        const std::optional<Standing> standing = standingOf(entry);
        if (!standing)
            return nullptr;
        const auto bit = [&](int place) { return (standing->state >> place & 1) != 0; };
        const jobject target = makeTarget();
        const jobject device =
            java.runStep({.code = BRIDGE_EXCEPTION}, [&] { return java.make<String>(entry.OSDeviceName); });
        setTarget(target, entry.wwnn, entry.wwpn, entry.pathID, entry.targetID, entry.lun, entry.d_id, entry.FcpLun,
                  jstring(device), standing->bindType, bit(0), bit(1), bit(2), bit(3), bit(4),
                  jint(uint8_t(entry.nodeState)));
        return target;
    });
    return found.status;
}

static std::optional<Standing> standingOfNode(const RM_NodeInfoEntry& node)
{
    return node.nodeState & NODE_STATE_FCP ? std::optional(Standing{NODE_UNBOUND, node.nodeState}) : std::nullopt;
}

jint Java_RmApiJni_JniGetAllNodes(JNIEnv* env, jobject, jobject host, jobject port, jobject list, jboolean threadFlag)
{
    return runNative(env, {.threadFlag = threadFlag},
                  [&](Java& java) { return listTargets(java, host, port, list, RM_GetAllNodeInfo, standingOfNode); });
}

static RM_STATUS askForBindings(HBA_NAME host, HBA_NAME port, RM_BindingList* room)
{
    return RM_GetPersistentBinding(host, port, BINDINGS_CONFIGURED, room);
}

static std::optional<Standing> standingOfBinding(const RM_NodeInfoEntry& binding)
{
    constexpr uint32_t OF_ANY_BINDING = 0x18;
    return Standing{binding.Type, OF_ANY_BINDING};
}

jint Java_RmApiJni_JniGetPersistentBindings(JNIEnv* env, jobject, jobject host, jobject port, jobject list,
                                            jboolean threadFlag)
{
    return runNative(env, {.threadFlag = threadFlag},
                  [&](Java& java) { return listTargets(java, host, port, list, askForBindings, standingOfBinding); });
}

// ---- One binding

namespace {
class OneBinding {
public:
    explicit OneBinding(const RM_NodeInfoEntry& entry)
    {
        list()->NumberOfEntries = 1;
        list()->entries[0] = entry;
    }

    RM_BindingList* list() { return reinterpret_cast<RM_BindingList*>(m_bytes); }
    RM_STATUS status() { return list()->entries[0].nodeState; }

private:
    alignas(RM_BindingList) uint8_t m_bytes[sizeof(RM_BindingList) + sizeof(RM_NodeInfoEntry)] = {};
};
}  // namespace

// Of a text like 20:01:aa:bb:cc:dd:ee:ff, whatever stands between its pairs and behind them; none without all eight.
static std::optional<HBA_NAME> nameIn(const JavaText& text)
{
    constexpr size_t STEP = 3;
    HBA_NAME name;
    if (text.view().size() < STEP * sizeof name - 1)
        return std::nullopt;
    for (size_t i = 0; i < sizeof name; ++i) {
        const char *const pair = text.c_str() + STEP * i, *const end = pair + 2;
        if (std::from_chars(pair, end, name.wwn[i], 16).ptr != end)
            return std::nullopt;
    }
    return name;
}

// 4 when it lacks the name that it goes by.
static RM_NodeInfoEntry readBinding(const JavaClass& type, jobject binding)
{
    const auto getWwpn = type.method<String()>("getPortWwnString");
    const auto getWwnn = type.method<String()>("getNodeWwnString");
    const auto getFcId = type.method<jint()>("getFcId");
    const auto getType = type.method<jint()>("getConfigOpBindType");
    const auto getBus = type.method<jint(jint)>("getBoundScsiBusNumber");
    const auto getTarget = type.method<jint(jint)>("getBoundScsiTargetNumber");
    for (const char* unused : {"getScsiBusNumber", "getScsiTargetNumber", "getBindType"})
        type.method<jint()>(unused);

    const std::optional<HBA_NAME> wwpn = nameIn(getWwpn(binding)), wwnn = nameIn(getWwnn(binding));
    RM_NodeInfoEntry entry{.wwnn = wwnn.value_or(HBA_NAME{}), .wwpn = wwpn.value_or(HBA_NAME{})};
    entry.d_id = uint32_t(getFcId(binding));
    entry.Type = uint32_t(getType(binding));
    entry.pathID = uint32_t(getBus(binding, entry.Type));
    entry.targetID = uint32_t(getTarget(binding, entry.Type));
    if ((entry.Type == NODE_BY_WWPN && !wwpn) || (entry.Type == NODE_BY_WWNN && !wwnn))
        throw JavaFailure{RM_STATUS_ERROR_INVALID_ARG};
    return entry;
}

jint Java_RmApiJni_JniSetPersistentBinding(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject target,
                                           jboolean bindNow)
{
    return runNative(env, [&](Java& java) -> jint {
        const JavaClass type = java.lookUpClass("TargetMapping");
        const auto isNodeExist = type.method<jboolean()>("isNodeExist");
        type.method<void(jint)>("setStatus");
        const auto [host, port] = java.address(hostArg, portArg);
        OneBinding binding(readBinding(type, target));
        isNodeExist(target);

        if (const RM_STATUS failed = RM_SetPersistentBinding(host, port, BIND_STORED, binding.list()))
            return failed;
        if (binding.status() == RM_STATUS_OK && bindNow &&
            RM_SetPersistentBinding(host, port, BIND_NOW, binding.list()))
            return RM_STATUS_ERROR_BIND_IMMEDIATE;
        return binding.status();
    });
}

jint Java_RmApiJni_JniRemovePersistentBinding(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject target)
{
    return runNative(env, [&](Java& java) {
        const JavaClass type = java.lookUpClass("TargetMapping");
        const auto setStatus = type.method<void(jint)>("setStatus");
        const auto [host, port] = java.address(hostArg, portArg);
        OneBinding binding(readBinding(type, target));
        const RM_STATUS status = RM_RemovePersistentBinding(host, port, binding.list());
        if (status == RM_STATUS_OK)
            setStatus(target, binding.status());
        return status;
    });
}

jint Java_RmApiJni_JniRemoveAllPersistentBindings(JNIEnv* env, jobject, jobject hostArg, jobject portArg)
{
    return runNative(env, [&](Java& java) {
        const auto [host, port] = java.address(hostArg, portArg);
        return RM_RemoveAllPersistentBindings(host, port);
    });
}
