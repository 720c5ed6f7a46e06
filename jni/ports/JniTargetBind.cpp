// Natives for the targets of a port and for persistent bindings. A bound target keeps its SCSI bus number and its SCSI
// target number when the host restarts.
#include <charconv>

#include "RmBindings.h"
#include "jni/support/JniSupport.h"
#include "jni/support/JniSupportFetch.h"

// ---- Binding options: how a port can recognise a bound target, and whether it binds targets automatically

// The binding options, in the order in which Java receives them. `getter` is the method of the Java class
// BindingCapability that returns whether the option is set.
constexpr struct {
    RM_BindingSupport bit;
    const char* getter;
} BINDING_OPTIONS[] = {
    {BIND_TO_WWPN, "canBindToWwpn"},        {BIND_TO_WWNN, "canBindToWwnn"},          {BIND_TO_D_ID, "canBindToDid"},
    {BIND_AUTOMAP, "isAutomappingEnabled"}, {BIND_CONFIGURED, "isBindingConfigured"},
};

// Reads the binding options of a port with `readOptions`, and passes them to the Java object `holder`. `Word` is the
// integer type that `readOptions` uses for the bits of RM_BindingSupport.
template <typename Word>
static RM_STATUS passBindingOptionsToJava(Java& java, jobject hostArg, jobject portArg, jobject holder,
                                          Callback<RM_STATUS(HBA_NAME host, HBA_NAME port, Word* options)> readOptions)
{
    const auto setOptions = java.method<void(jboolean, jboolean, jboolean, jboolean, jboolean)>("BindingCapability",
                                                                                                "SetBindingCapability");
    const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
    Word options = 0;
    const RM_STATUS status = readOptions(host, port, &options);
    const auto isSet = [&](size_t index) { return (options & BINDING_OPTIONS[index].bit) != 0; };
    if (status == RM_STATUS_OK)
        setOptions(holder, isSet(0), isSet(1), isSet(2), isSet(3), isSet(4));
    return status;
}

// Reads which binding options the port supports.
jint Java_RmApiJni_JniGetBindingCapability(JNIEnv* env, jobject, jobject host, jobject port, jobject holder)
{
    return runNative(env, [&](Java& java) {
        return passBindingOptionsToJava<uint32_t>(java, host, port, holder, RM_GetBindingCapability);
    });
}

// Reads which binding options the port uses. `source` selects the current or the configured options.
jint Java_RmApiJni_JniGetBindingSupport(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jint source,
                                        jobject holder)
{
    return runNative(env, [&](Java& java) {
        return passBindingOptionsToJava<int32_t>(java, hostArg, portArg, holder,
                                                 [&](HBA_NAME host, HBA_NAME port, int32_t* options) {
                                                     return RM_GetBindingSupport(host, port, source, options);
                                                 });
    });
}

jint Java_RmApiJni_JniSetBindingSupport(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject wanted)
{
    return runNative(env, [&](Java& java) {
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        uint32_t options = 0;
        for (const auto& option : BINDING_OPTIONS)
            if (java.method<jboolean()>("BindingCapability", option.getter)(wanted))
                options |= option.bit;
        return RM_SetBindingSupport(host, port, options);
    });
}

// Reads the lowest and the highest SCSI bus and target numbers for bindings. Java also receives a fifth number, whose
// meaning only the remote host defines.
jint Java_RmApiJni_JniGetRangeValues(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject holder)
{
    return runNative(env, [&](Java& java) {
        const auto setRanges = java.method<void(jint, jint, jint, jint, jint)>("BindingCapability", "SetScsiRanges");
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        RM_BindingRange range{};
        const RM_STATUS status = RM_GetRangeValue(host, port, &range);
        if (status == RM_STATUS_OK)
            setRanges(holder, range.minBus, range.maxBus, range.minTarget, range.maxTarget, range.extra);
        return status;
    });
}

// ---- Automatic binding

// Bits of the state of automatic binding, as RM_AutoPBState() reads it
constexpr int32_t AUTO_STATE_ON = 0x3, AUTO_STATE_NOT_OFFERED = 0x4;
// The numbers that Java uses for this state
enum AutoBind : jint { AUTO_BIND_NOT_OFFERED = 0, AUTO_BIND_ON = 1, AUTO_BIND_OFF = 2 };

jint Java_RmApiJni_JniGetAutoBind(JNIEnv* env, jobject, jobject hostArg, jobject portArg)
{
    return runNative(env, [&](Java& java) {
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        int32_t state = 0;
        if (RM_AutoPBState(host, port, &state) != RM_STATUS_OK || (state & AUTO_STATE_NOT_OFFERED))
            return AUTO_BIND_NOT_OFFERED;
        return (state & AUTO_STATE_ON) == AUTO_STATE_ON ? AUTO_BIND_ON : AUTO_BIND_OFF;
    });
}

jint Java_RmApiJni_JniSetAutoBind(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jint enable)
{
    return runNative(env, [&](Java& java) {
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        return RM_AutoPBConfigure(host, port, enable == AUTO_BIND_ON ? AUTO_STATE_ON : 0);
    });
}

// ---- Lists of targets and bindings

namespace {
struct BindingState {
    uint32_t bindType;
    uint32_t flags;  // flags of RM_NodeState
};
}  // namespace

// Creates a Java text. If the VM cannot create it, the front end expects BRIDGE_EXCEPTION.
static jstring createDeviceName(Java& java, const RM_NodeInfoEntry& entry)
{
    return jstring(java.runStep({.code = BRIDGE_EXCEPTION}, [&] { return java.make<String>(entry.OSDeviceName); }));
}

// Reads targets or bindings with `readEntries`, and adds a Java object for each to a list, unless `getState` returns
// nothing.
static RM_STATUS listTargets(Java& java, jobject hostArg, jobject portArg, jobject listArg,
                             Callback<RM_STATUS(HBA_NAME host, HBA_NAME port, RM_NodeInfo* buffer)> readEntries,
                             std::optional<BindingState> (*getState)(const RM_NodeInfoEntry&))
{
    constexpr FetchOptions FETCH_OPTIONS = {
        .firstCapacity = 16, .retryCodes = {RM_STATUS_ERROR_MORE_DATA, RM_STATUS_ERROR_BUFFER_TOO_SMALL}};
    const JavaList list = java.wrapList(listArg);
    const auto newTarget = java.lookUpClass("TargetMapping").constructor<>();
    using SetTarget = void(Wwn, Wwn, jint, jint, jint, jint, jlong, String, jint, jboolean, jboolean, jboolean,
                           jboolean, jboolean, jint);
    const auto setTarget = java.method<SetTarget>("TargetMapping", "SetTargetMapping");

    const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
    const auto found = fetchList(&RM_NodeInfo::entries, FETCH_OPTIONS,
                                 [&](RM_NodeInfo* buffer) { return readEntries(host, port, buffer); });
    list.fill(found.entries, [&](const RM_NodeInfoEntry& entry) -> jobject {
        const std::optional<BindingState> state = getState(entry);
        if (!state)
            return nullptr;  // adds nothing to the list
        // Java receives the lowest five bits of the state as separate values. RM_NodeState explains some of them. The
        // meaning of the others is not known.
        const auto bit = [&](int number) { return (state->flags >> number & 1) != 0; };
        const jobject target = newTarget();
        const jstring device = createDeviceName(java, entry);
        setTarget(target, entry.wwnn, entry.wwpn, entry.pathID, entry.targetID, entry.lun, entry.d_id, entry.FcpLun,
                  device, state->bindType, bit(0), bit(1), bit(2), bit(3), bit(4), jint(uint8_t(entry.nodeState)));
        return target;
    });
    return found.status;
}

// Returns the state of a SCSI target. Other targets, such as NVMe targets, must not be listed. Java receives
// NODE_UNBOUND even if the target has a binding: only JniGetPersistentBindings() lists bindings.
static std::optional<BindingState> getStateOfScsiTarget(const RM_NodeInfoEntry& node)
{
    return node.nodeState & NODE_STATE_FCP ? std::optional(BindingState{NODE_UNBOUND, node.nodeState}) : std::nullopt;
}

jint Java_RmApiJni_JniGetAllNodes(JNIEnv* env, jobject, jobject host, jobject port, jobject list, jboolean isNewThread)
{
    return runNative(env, {.registersThread = isNewThread}, [&](Java& java) {
        return listTargets(java, host, port, list, RM_GetAllNodeInfo, getStateOfScsiTarget);
    });
}

static RM_STATUS readConfiguredBindings(HBA_NAME host, HBA_NAME port, RM_BindingList* buffer)
{
    return RM_GetPersistentBinding(host, port, BINDINGS_CONFIGURED, buffer);
}

// Returns the state that Java receives for a binding. Unlike getStateOfScsiTarget(), this function always returns a
// value, because JniGetPersistentBindings() leaves out no binding.
static std::optional<BindingState> getBindingState(const RM_NodeInfoEntry& binding)
{
    // The front end expects the same state for all bindings. (The flag 0x10 has no name in RM_NodeState.)
    constexpr uint32_t STATE_OF_BINDINGS = NODE_STATE_PORT_NAME | 0x10;
    return BindingState{binding.Type, STATE_OF_BINDINGS};
}

// Lists the persistent bindings of a port. Java passes isNewThread if it calls this native on a new thread. The thread
// must then be registered with the management API.
jint Java_RmApiJni_JniGetPersistentBindings(JNIEnv* env, jobject, jobject host, jobject port, jobject list,
                                            jboolean isNewThread)
{
    return runNative(env, {.registersThread = isNewThread}, [&](Java& java) {
        return listTargets(java, host, port, list, readConfiguredBindings, getBindingState);
    });
}

// ---- Single bindings

namespace {
// A list with one binding. The management API needs such a list to add or remove a binding.
class SingleBindingList {
public:
    explicit SingleBindingList(const RM_NodeInfoEntry& entry)
    {
        list()->NumberOfEntries = 1;
        list()->entries[0] = entry;
    }

    RM_BindingList* list() { return reinterpret_cast<RM_BindingList*>(m_bytes); }
    // Returns the status of the binding. The management API stores this status when it adds or removes the binding.
    RM_STATUS status() { return list()->entries[0].nodeState; }

private:
    alignas(RM_BindingList) uint8_t m_bytes[sizeof(RM_BindingList) + sizeof(RM_NodeInfoEntry)] = {};
};
}  // namespace

// Parses a name such as "20:01:aa:bb:cc:dd:ee:ff". Accepts any character between the bytes, and any text after them.
// Returns no value if one of the eight bytes is missing or invalid.
static std::optional<HBA_NAME> parseWwn(const JavaText& text)
{
    constexpr size_t CHARACTERS_PER_BYTE = 3;
    HBA_NAME name;
    if (text.view().size() < CHARACTERS_PER_BYTE * sizeof name - 1)
        return std::nullopt;
    for (size_t i = 0; i < sizeof name; ++i) {
        const char *const pair = text.c_str() + CHARACTERS_PER_BYTE * i, *const end = pair + 2;
        if (std::from_chars(pair, end, name.wwn[i], 16).ptr != end)
            return std::nullopt;
    }
    return name;
}

// Reads a binding from its Java object. If it binds a target by its WWPN or WWNN, but this name is invalid, the native
// ends with RM_STATUS_ERROR_INVALID_ARG.
static RM_NodeInfoEntry readBinding(const JavaClass& type, jobject binding)
{
    const auto getWwpn = type.method<String()>("getPortWwnString");
    const auto getWwnn = type.method<String()>("getNodeWwnString");
    const auto getFcId = type.method<jint()>("getFcId");
    const auto getType = type.method<jint()>("getConfigOpBindType");
    const auto getBus = type.method<jint(jint)>("getBoundScsiBusNumber");
    const auto getTarget = type.method<jint(jint)>("getBoundScsiTargetNumber");
    // A front end without the next three methods is not supported. The natives do not call these methods.
    for (const char* method : {"getScsiBusNumber", "getScsiTargetNumber", "getBindType"})
        type.throwIfFrontEndLacksMethod<jint()>(method);

    const std::optional<HBA_NAME> wwpn = parseWwn(getWwpn(binding)), wwnn = parseWwn(getWwnn(binding));
    RM_NodeInfoEntry entry{.wwnn = wwnn.value_or(HBA_NAME{}), .wwpn = wwpn.value_or(HBA_NAME{})};
    entry.d_id = uint32_t(getFcId(binding));
    entry.Type = uint32_t(getType(binding));
    // The Java getters for the SCSI numbers need the type of the binding.
    entry.pathID = uint32_t(getBus(binding, entry.Type));
    entry.targetID = uint32_t(getTarget(binding, entry.Type));
    if ((entry.Type == NODE_BY_WWPN && !wwpn) || (entry.Type == NODE_BY_WWNN && !wwnn))
        throw JavaFailure{RM_STATUS_ERROR_INVALID_ARG};
    return entry;
}

// Stores a binding. If `bindNow` is set, the binding also takes effect at once.
jint Java_RmApiJni_JniSetPersistentBinding(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject target,
                                           jboolean bindNow)
{
    return runNative(env, [&](Java& java) -> jint {
        const JavaClass type = java.lookUpClass("TargetMapping");
        const auto isNodeExist = type.method<jboolean()>("isNodeExist");
        type.throwIfFrontEndLacksMethod<void(jint)>("setStatus");  // refuses unsupported front ends
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        SingleBindingList binding(readBinding(type, target));
        // Only lets Java refuse the change: if isNodeExist() throws an exception, the native ends before it changes the
        // bindings. The result is not used.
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
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        SingleBindingList binding(readBinding(type, target));
        const RM_STATUS status = RM_RemovePersistentBinding(host, port, binding.list());
        if (status == RM_STATUS_OK)
            setStatus(target, binding.status());
        return status;
    });
}

jint Java_RmApiJni_JniRemoveAllPersistentBindings(JNIEnv* env, jobject, jobject hostArg, jobject portArg)
{
    return runNative(env, [&](Java& java) {
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        return RM_RemoveAllPersistentBindings(host, port);
    });
}
