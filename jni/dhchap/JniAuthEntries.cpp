// How a port authenticates with each entity. The records of both versions begin with the same members.
#include <algorithm>

#include "jni/dhchap/JniAuth.h"
#include "jni/support/JniSupportRoom.h"

using Entry = _RM_DHCHAP_CONFIG_V2;
using EntryList = _RM_DHCHAP_CONFIG_LIST;

// ---- The order of the groups, which the front end has as a text of their digits

static constexpr size_t LONGEST_GROUP_TEXT = 7;

// Into zeros. A text that is longer than a list can be stands for all groups.
static void storeGroups(std::string_view text, std::span<uint8_t> groups)
{
    const std::string_view digits = text.size() < LONGEST_GROUP_TEXT ? text : "54321";
    for (size_t i = 0; i < std::min(digits.size(), groups.size()); ++i)
        groups[i] = uint8_t(digits[i] >= '0' && digits[i] <= '0' + DHCHAP_GROUP_2048 ? digits[i] - '0' : 0);
}

static void setDhGroup(std::string_view text, _RM_DHCHAP_CONFIG& config)
{
    storeGroups(text, config.groupPriority);
}

static void setDhGroupV2(std::string_view text, Entry& entry)
{
    storeGroups(text, entry.groupPriority);
}

static std::string groupText(std::span<const uint8_t> groups)
{
    std::string text;
    for (const uint8_t group : std::span(groups.begin(), std::ranges::find(groups, 0)))
        if (group <= DHCHAP_GROUP_2048)
            text += char('0' + group);
    return text.substr(0, LONGEST_GROUP_TEXT);
}

// ---- Between records and Java

namespace {

// What the front end chooses, but for the groups.
struct Choices {
    jint timeout, mode;
    bool bidirectional;
    jint interval;
    bool reauthenticates, prefersMd5;

    template <typename Config>
    void storeIn(Config& config) const
    {
        constexpr uint8_t DHCHAP = 1;
        config.timeout = uint16_t(timeout);
        config.mode = uint8_t(mode);
        config.flags = bidirectional ? DHCHAP_BIDIRECTIONAL : 0;
        config.typePriority[0] = DHCHAP;
        config.hashPriority[0] = prefersMd5 ? DHCHAP_MD5 : DHCHAP_SHA1;
        config.hashPriority[1] = prefersMd5 ? DHCHAP_SHA1 : DHCHAP_MD5;
        config.reauthInterval = reauthenticates ? uint32_t(interval) : 0;
    }
};

struct EntryMaker {
    explicit EntryMaker(const JavaClass& type)
        : empty(type.constructor()), set(type.method<Setter>("setAuthenticateEntry"))
    {
    }

    template <typename Config>
    jobject operator()(const Config& config, RM_STATUS status) const
    {
        const jobject entry = empty();
        set(entry, config.localEntity, config.remoteEntity, jint(config.timeout), jint(config.mode),
            bool(config.flags & DHCHAP_BIDIRECTIONAL), jint(config.typePriority[0]),
            config.hashPriority[0] != DHCHAP_SHA1, groupText(config.groupPriority), config.reauthInterval, status);
        return entry;
    }

    using Setter = void(Wwn, Wwn, jint, jint, jboolean, jint, jboolean, String, jint, jint);
    const Constructor<> empty;
    const Method<Setter> set;
};

}  // namespace

// ---- The second version

static auto inListOf(uint32_t count, Callback<RM_STATUS(EntryList*)> call)
{
    return fetchList(&EntryList::entries, {.first = count, .retryCodes = {}, .countOffset = offsetof(EntryList, count)},
                     call);
}

static auto readEntries(const PortAddress& at, jint selector, const EntityPair& key, uint8_t flag)
{
    return runWithNoMemoryMessage("\nError: Unable to allocate (malloc) memory for configuration data.", [&] {
        return inListOf(selector == DHCHAP_OF_PAIR ? 1 : DHCHAP_MAX_ENTRIES, [&](EntryList* list) {
            list->selector = uint32_t(selector);
            list->entries[0] = {key.local, key.remote};
            return RM_GetAuthenticationConfigV2(at.host, at.port, list, flag);
        });
    });
}

jint Java_RmApiJni_JniGetAuthenticationCfgV2(JNIEnv* env, jobject, jbyteArray hostArg, jbyteArray portArg,
                                             jbyteArray local, jbyteArray remote, jobject entriesArg, jboolean flag,
                                             jint selector)
{
    return runNative(env, DHCHAP_OPTIONS, [&](Java& java) -> jint {
        const JavaClass type = java.lookUpClass(ENTRY_CLASS);
        const EntryMaker make(type);
        const auto setLocal = type.method<void(Wwn)>("setLocalEntity");
        const auto setRemote = type.method<void(Wwn)>("setRemoteEntity");
        const auto setStatus = type.method<void(jint)>("setStatus");
        const JavaList entries = java.list(entriesArg);
        const PortAddress at = java.address(hostArg, portArg);
        const bool isPair = selector == DHCHAP_OF_PAIR;
        const EntityPair key = {selector ? java.name(local) : HBA_NAME{}, isPair ? java.name(remote) : HBA_NAME{}};

        const auto read = readEntries(at, selector, key, flag);
        entries.fill(read.entries, [&](const Entry& entry) { return make(entry, entry.status); });
        if (!read.entries.empty())
            return RM_STATUS_OK;

        const jobject outcome = make.empty();  // the front end always gets an entry
        if (isPair) {
            setLocal(outcome, key.local);
            setRemote(outcome, key.remote);
        }
        setStatus(outcome, read.status);
        entries.insert(0, outcome);
        return read.list->count ? jint(read.status) : DHCHAP_STATUS_NOT_CONFIGURED;
    });
}

namespace {

// One call for all entries of a list, each of which has a status of its own then.
class ListChange {
public:
    ListChange(Java& java, jobject entries)
        : m_java(java),
          m_entitiesOf(java),
          m_setStatus(java.method<void(jint)>(ENTRY_CLASS, "setStatus")),
          m_entries(java.list(entries)),
          m_count(m_entries.size())
    {
    }

    // complete: fills in what the call needs beyond the two names.
    RM_STATUS make(Callback<void(jobject from, Entry& entry)> complete, Callback<RM_STATUS(EntryList*)> call,
                   bool tellsSuccess) const
    {
        const auto sent = inListOf(uint32_t(m_count), [&](EntryList* list) {
            forEach(*list, [&](jobject from, Entry& entry) {
                const auto [local, remote] = m_entitiesOf(from);
                entry = {local, remote};
                complete(from, entry);
            });
            return call(list);
        });
        if (sent.status == DHCHAP_STATUS_PARTLY_DONE || (sent.status == RM_STATUS_OK && tellsSuccess))
            forEach(*sent.list, [&](jobject to, Entry& entry) { m_setStatus(to, entry.status); });
        return sent.status;
    }

private:
    void forEach(EntryList& list, Callback<void(jobject, Entry&)> step) const
    {
        for (jint i = 0; i < m_count; ++i)
            m_java.runInScope([&] { step(m_entries.at(i), list.entries[i]); });
    }

    Java& m_java;
    const EntityReader m_entitiesOf;
    const Method<void(jint)> m_setStatus;
    const JavaList m_entries;
    const jint m_count;  // asked once: the record has room for just so many
};

}  // namespace

jint Java_RmApiJni_JniSetAuthenticationCfgV2(JNIEnv* env, jobject, jbyteArray hostArg, jbyteArray portArg,
                                             jobject entries)
{
    return runNative(env, DHCHAP_OPTIONS, [&](Java& java) {
        const JavaClass type = java.lookUpClass(ENTRY_CLASS);
        const auto getTimeout = type.method<jint()>("getTimeout");
        const auto getMode = type.method<jint()>("getMode");
        const auto getBidirectional = type.method<jboolean()>("getBidirectional");
        const auto getInterval = type.method<jint()>("getReauthInterval");
        const auto getReauthenticate = type.method<jboolean()>("getReauthenticate");
        const auto getHash = type.method<jboolean()>("getHashPriority");
        const auto getGroups = type.method<String()>("getDhPriority");
        const PortAddress at = java.address(hostArg, portArg);
        const auto complete = [&](jobject from, Entry& entry) {
            Choices{getTimeout(from),  getMode(from),           getBidirectional(from),
                    getInterval(from), getReauthenticate(from), getHash(from)}
                .storeIn(entry);
            setDhGroupV2(getGroups(from), entry);
        };
        return ListChange(java, entries)
            .make(
                complete, [&](EntryList* list) { return RM_SetAuthenticationConfigV2(at.host, at.port, list); }, true);
    });
}

jint Java_RmApiJni_JniDeleteAuthenticationCfgV2(JNIEnv* env, jobject, jbyteArray hostArg, jbyteArray portArg,
                                                jobject entries, jboolean all)
{
    return runNative(env, DHCHAP_OPTIONS, [&](Java& java) -> jint {
        java.method<void(Wwn)>(ENTRY_CLASS, "setLocalEntity");
        java.method<void(Wwn)>(ENTRY_CLASS, "setRemoteEntity");
        const PortAddress at = java.address(hostArg, portArg);
        const ListChange change(java, entries);
        if (all)
            return RM_STATUS_ERROR;
        const auto remove = [&](EntryList* list) { return RM_DeleteAuthenticationConfigV2(at.host, at.port, list, 0); };
        return change.make([](jobject, Entry&) {}, remove, false);
    });
}

// ---- The first version, whose changes need the password

// Ends the native with the refusal when it is none.
static void takePassword(Java& java, const EnteredSecret& given, _RM_DHCHAP_SECRET& slot, jint refusal)
{
    if (!given.hasValidLength() || !(given.hasBytes() || given.type == DHCHAP_SECRET_NONE))
        throw JavaFailure{refusal};
    if (set_password_data(slot, given.type, given.length, given.text(java)))
        throw JavaFailure{refuseSlowly(refusal)};
}

jint Java_RmApiJni_JniGetAuthenticationCfg(JNIEnv* env, jobject, jbyteArray hostArg, jbyteArray portArg,
                                           jbyteArray remote, jboolean zeroLocal, jobject entriesArg)
{
    return runNative(env, [&](Java& java) {
        const EntryMaker make(java.lookUpClass(ENTRY_CLASS));
        const JavaList entries = java.list(entriesArg);
        const auto [host, port] = java.address(hostArg, portArg);
        _RM_DHCHAP_CONFIG config{zeroLocal ? HBA_NAME{} : port, java.name(remote)};
        const RM_STATUS status = RM_GetAuthenticationConfig(host, port, &config);
        entries.insert(0, make(config, status));
        return status;
    });
}

jint Java_RmApiJni_JniSetAuthenticationCfg(JNIEnv* env, jobject, jbyteArray hostArg, jbyteArray portArg,
                                           jbyteArray remote, jint mode, jint flags, jint timeout, jint reauthenticate,
                                           jint interval, jint firstHash, jstring groups, jboolean zeroLocal,
                                           jint passwordType, jint passwordLength, jbyteArray password)
{
    return runNative(env, [&](Java& java) {
        const auto [host, port] = java.address(hostArg, portArg);
        _RM_DHCHAP_CONFIG config{zeroLocal ? HBA_NAME{} : port, java.name(remote)};
        Choices{
            timeout, mode, bool(flags & DHCHAP_BIDIRECTIONAL), interval, reauthenticate != 0, firstHash != DHCHAP_SHA1}
            .storeIn(config);
        setDhGroup(java.text(groups), config);
        Wiped<_RM_DHCHAP_SECRET> secret;
        takePassword(java, {passwordType, passwordLength, password}, secret, RM_STATUS_ERROR);
        return RM_SetAuthenticationConfig(host, port, &config, &secret);
    });
}

jint Java_RmApiJni_JniDeleteAuthenticationCfg(JNIEnv* env, jobject, jbyteArray hostArg, jbyteArray portArg,
                                              jbyteArray remoteArg, jint passwordType, jint passwordLength,
                                              jbyteArray password)
{
    constexpr jint BAD_PASSWORD = 71;
    return runNative(env, [&](Java& java) {
        const auto [host, port] = java.address(hostArg, portArg);
        const HBA_NAME remote = java.name(remoteArg);
        Wiped<_RM_DHCHAP_SECRET> secret;
        takePassword(java, {passwordType, passwordLength, password}, secret, BAD_PASSWORD);
        return RM_DeleteAuthenticationConfig(host, port, remote, &secret);
    });
}
