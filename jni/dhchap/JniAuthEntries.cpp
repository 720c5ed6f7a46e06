// Natives for the DH-CHAP entries of a port. An entry says how the port and a remote entity authenticate each other.
// The second version of these natives processes lists of entries.
#include <algorithm>

#include "jni/dhchap/JniAuth.h"
#include "jni/support/JniSupportFetch.h"

using Entry = _RM_DHCHAP_CONFIG_V2;
using EntryList = _RM_DHCHAP_CONFIG_LIST;

// ---- The Diffie-Hellman groups in their order of preference. In the front end, they are a text with a digit for each
// group, such as "54321".

static constexpr size_t MAX_GROUP_TEXT_LENGTH = 7;
static constexpr uint8_t HIGHEST_GROUP = DHCHAP_GROUP_2048;  // the groups have the numbers 1 to 5

// Converts the text of the front end to a list of groups. `groups` must contain zeros. If the text is too long, such as
// "default", the function stores all groups.
static void parseDhGroups(std::string_view text, std::span<uint8_t> groups)
{
    const std::string_view digits = text.size() < MAX_GROUP_TEXT_LENGTH ? text : "54321";
    for (size_t i = 0; i < std::min(digits.size(), groups.size()); ++i)
        groups[i] = uint8_t(digits[i] >= '0' && digits[i] <= '0' + HIGHEST_GROUP ? digits[i] - '0' : 0);
}

// Parses the groups that the user has entered. Stores them in `config`, an entry of the first version of the natives.
static void setDhGroup(std::string_view text, _RM_DHCHAP_CONFIG& config)
{
    parseDhGroups(text, config.groupPriority);
}

// Parses the groups that the user has entered. Stores them in `entry`, an entry of the second version of the natives.
static void setDhGroupV2(std::string_view text, Entry& entry)
{
    parseDhGroups(text, entry.groupPriority);
}

static std::string formatDhGroups(std::span<const uint8_t> groups)
{
    std::string text;
    const auto end = std::ranges::find(groups, 0);  // the list ends at the first 0
    for (const uint8_t group : std::span(groups.begin(), end))
        if (group <= HIGHEST_GROUP)  // the front end does not know other groups
            text += char('0' + group);
    return text.substr(0, MAX_GROUP_TEXT_LENGTH);
}

// ---- Converting entries between records and Java objects

namespace {

// The settings that the user has chosen for an entry, except for the Diffie-Hellman groups
struct EnteredSettings {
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

// Creates Java objects of the class AuthenticateEntry.
struct EntryFactory {
    explicit EntryFactory(const JavaClass& type)
        : newEntry(type.constructor()), setEntry(type.method<Setter>("setAuthenticateEntry"))
    {
    }

    template <typename Config>
    jobject operator()(const Config& config, RM_STATUS status) const
    {
        const jobject entry = newEntry();
        setEntry(entry, config.localEntity, config.remoteEntity, jint(config.timeout), jint(config.mode),
                 bool(config.flags & DHCHAP_BIDIRECTIONAL), jint(config.typePriority[0]),
                 config.hashPriority[0] != DHCHAP_SHA1, formatDhGroups(config.groupPriority), config.reauthInterval,
                 status);
        return entry;
    }

    using Setter = void(Wwn, Wwn, jint, jint, jboolean, jint, jboolean, String, jint, jint);
    const Constructor<> newEntry;
    const Method<Setter> setEntry;
};

}  // namespace

// ---- The second version of the natives, which processes lists of entries

// Calls a function of the management API with a list that has space for `count` entries. This must be enough, because
// the call is not repeated with a larger list.
static auto callWithNewDhchapEntryList(uint32_t count, Callback<RM_STATUS(EntryList*)> call)
{
    return fetchList(&EntryList::entries,
                     {.firstCapacity = count, .retryCodes = {}, .countOffset = offsetof(EntryList, count)}, call);
}

// Reads the entries that `selector` selects (see RM_DhchapSelector). Some selectors also need `key`: the local entity,
// or the pair. `driverFlag` is passed on to the driver, which defines its meaning.
static auto readDhchapConfigEntries(const PortAddress& address, jint selector, const EntityPair& key,
                                    uint8_t driverFlag)
{
    return runAndPrintIfOutOfMemory("\nError: Unable to allocate (malloc) memory for configuration data.", [&] {
        return callWithNewDhchapEntryList(selector == DHCHAP_OF_PAIR ? 1 : DHCHAP_MAX_ENTRIES, [&](EntryList* list) {
            list->selector = uint32_t(selector);
            list->entries[0] = {key.local, key.remote};  // the management API expects the key in the first entry
            return RM_GetAuthenticationConfigV2(address.host, address.port, list, driverFlag);
        });
    });
}

// Reads a list of DH-CHAP entries. `selector` selects all entries, those of a port, or one pair of entities (see
// RM_DhchapSelector). The driver defines the meaning of `driverFlag`.
jint Java_RmApiJni_JniGetAuthenticationCfgV2(JNIEnv* env, jobject, jbyteArray hostArg, jbyteArray portArg,
                                             jbyteArray local, jbyteArray remote, jobject entriesArg,
                                             jboolean driverFlag, jint selector)
{
    return runNative(env, DHCHAP_OPTIONS, [&](Java& java) -> jint {
        const JavaClass type = java.lookUpClass(ENTRY_CLASS);
        const EntryFactory createEntry(type);
        const auto setLocal = type.method<void(Wwn)>("setLocalEntity");
        const auto setRemote = type.method<void(Wwn)>("setRemoteEntity");
        const auto setStatus = type.method<void(jint)>("setStatus");
        const JavaList entries = java.wrapList(entriesArg);
        const PortAddress address = java.readHostAndWwpn(hostArg, portArg);
        constexpr jint ALL_ENTRIES = 0;  // this selector uses no names of entities
        const bool isPair = selector == DHCHAP_OF_PAIR;
        const EntityPair key = {selector != ALL_ENTRIES ? java.readWwnFromBytes(local) : HBA_NAME{},
                                isPair ? java.readWwnFromBytes(remote) : HBA_NAME{}};

        const auto read = readDhchapConfigEntries(address, selector, key, driverFlag);
        entries.fill(read.entries, [&](const Entry& entry) { return createEntry(entry, entry.status); });
        if (!read.entries.empty())
            return RM_STATUS_OK;

        // The front end expects at least one entry. So add an entry that contains only the status.
        const jobject statusEntry = createEntry.newEntry();
        if (isPair) {
            setLocal(statusEntry, key.local);
            setRemote(statusEntry, key.remote);
        }
        setStatus(statusEntry, read.status);
        entries.insert(0, statusEntry);
        // If the entries could not be read, the count is still the capacity of the list. So 0 always means that the
        // adapter has no matching entries.
        const bool hasNoSuchEntries = read.list->count == 0;
        return hasNoSuchEntries ? DHCHAP_STATUS_NOT_CONFIGURED : jint(read.status);
    });
}

namespace {

// Changes or deletes all entries of a Java list with a single call of the management API. This call returns one status
// for the whole list, and one for each entry.
class DhchapListChange {
public:
    DhchapListChange(Java& java, jobject entries)
        : m_java(java),
          m_readEntities(java),
          m_setStatus(java.method<void(jint)>(ENTRY_CLASS, "setStatus")),
          m_entries(java.wrapList(entries)),
          m_count(m_entries.size())
    {
    }

    // Passes the Java entries to `call`, as records that `fillSettings` has filled. After a partial failure, stores the
    // status of each entry in its Java object.
    RM_STATUS sendEntries(Callback<void(jobject from, Entry& entry)> fillSettings, Callback<RM_STATUS(EntryList*)> call,
                          bool storesStatusOnSuccess) const
    {
        const auto sent = callWithNewDhchapEntryList(uint32_t(m_count), [&](EntryList* list) {
            forEach(*list, [&](jobject from, Entry& entry) {
                const auto [local, remote] = m_readEntities(from);
                entry = {local, remote};
                fillSettings(from, entry);
            });
            return call(list);
        });
        if (sent.status == DHCHAP_STATUS_PARTLY_DONE || (sent.status == RM_STATUS_OK && storesStatusOnSuccess))
            forEach(*sent.list, [&](jobject to, Entry& entry) { m_setStatus(to, entry.status); });
        return sent.status;
    }

private:
    void forEach(EntryList& list, Callback<void(jobject, Entry&)> step) const
    {
        for (jint i = 0; i < m_count; ++i)
            m_java.runInReferenceScope([&] { step(m_entries.at(i), list.entries[i]); });
    }

    Java& m_java;
    const EntityPairReader m_readEntities;
    const Method<void(jint)> m_setStatus;
    const JavaList m_entries;
    const jint m_count;  // the length of the Java list when this object was created; the length can change later
};

}  // namespace

// Adds or changes DH-CHAP entries. Each Java entry receives its own status.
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
        const PortAddress address = java.readHostAndWwpn(hostArg, portArg);
        const auto fillSettings = [&](jobject from, Entry& entry) {
            const EnteredSettings settings = {.timeout = getTimeout(from),
                                              .mode = getMode(from),
                                              .bidirectional = bool(getBidirectional(from)),
                                              .interval = getInterval(from),
                                              .reauthenticates = bool(getReauthenticate(from)),
                                              .prefersMd5 = bool(getHash(from))};
            settings.storeIn(entry);
            setDhGroupV2(getGroups(from), entry);
        };
        constexpr bool STORES_STATUS_ON_SUCCESS = true;
        return DhchapListChange(java, entries)
            .sendEntries(
                fillSettings,
                [&](EntryList* list) { return RM_SetAuthenticationConfigV2(address.host, address.port, list); },
                STORES_STATUS_ON_SUCCESS);
    });
}

jint Java_RmApiJni_JniDeleteAuthenticationCfgV2(JNIEnv* env, jobject, jbyteArray hostArg, jbyteArray portArg,
                                                jobject entries, jboolean all)
{
    return runNative(env, DHCHAP_OPTIONS, [&](Java& java) -> jint {
        // This library only supports versions of the front end that have these methods. With another version, the
        // native must not delete anything.
        java.throwIfFrontEndLacksMethod<void(Wwn)>(ENTRY_CLASS, "setLocalEntity");
        java.throwIfFrontEndLacksMethod<void(Wwn)>(ENTRY_CLASS, "setRemoteEntity");
        const PortAddress address = java.readHostAndWwpn(hostArg, portArg);
        const DhchapListChange change(java, entries);
        if (all)  // this native can only delete the entries of the list, not all entries of the port
            return RM_STATUS_ERROR;
        constexpr uint8_t ONLY_LISTED_ENTRIES = 0;
        constexpr bool STORES_STATUS_ON_SUCCESS = false;  // after a success, none of the entries exists anymore
        const auto remove = [&](EntryList* list) {
            return RM_DeleteAuthenticationConfigV2(address.host, address.port, list, ONLY_LISTED_ENTRIES);
        };
        const auto fillNoSettings = [](jobject, Entry&) {};  // the two entities are sufficient to find an entry
        return change.sendEntries(fillNoSettings, remove, STORES_STATUS_ON_SUCCESS);
    });
}

// ---- The first version of the natives. Each change of an entry needs the password of the port.

// Stores the password in `slot`. If it is not valid, the native ends with `refusalCode`.
static void storePassword(Java& java, const EnteredSecret& password, _RM_DHCHAP_SECRET& slot, jint refusalCode)
{
    // A length or type that no password can have is refused at once. All other refusals are delayed, because they must
    // take as long as the refusal of a wrong password.
    const bool isValidType = password.isTextOrBinary() || password.type == DHCHAP_SECRET_NONE;
    if (!password.hasValidLength() || !isValidType)
        throw JavaFailure{refusalCode};
    const bool isRefused = set_password_data(slot, password.type, password.length, password.text(java)) != 0;
    if (isRefused)
        throw JavaFailure{delayRefusal(refusalCode)};
}

// Reads the DH-CHAP entry for a remote entity, and inserts it at the start of the Java list. If `ignoresLocalEntity` is
// set, the native reads an entry that has only a remote entity.
jint Java_RmApiJni_JniGetAuthenticationCfg(JNIEnv* env, jobject, jbyteArray hostArg, jbyteArray portArg,
                                           jbyteArray remote, jboolean ignoresLocalEntity, jobject entriesArg)
{
    return runNative(env, [&](Java& java) {
        const EntryFactory createEntry(java.lookUpClass(ENTRY_CLASS));
        const JavaList entries = java.wrapList(entriesArg);
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        _RM_DHCHAP_CONFIG config{ignoresLocalEntity ? HBA_NAME{} : port, java.readWwnFromBytes(remote)};
        const RM_STATUS status = RM_GetAuthenticationConfig(host, port, &config);
        entries.insert(0, createEntry(config, status));
        return status;
    });
}

// Changes the DH-CHAP entry for a remote entity. The password does not change. It only proves that the user may change
// the entry.
jint Java_RmApiJni_JniSetAuthenticationCfg(JNIEnv* env, jobject, jbyteArray hostArg, jbyteArray portArg,
                                           jbyteArray remote, jint mode, jint flags, jint timeout, jint reauthenticate,
                                           jint interval, jint firstHash, jstring groups, jboolean ignoresLocalEntity,
                                           jint passwordType, jint passwordLength, jbyteArray password)
{
    return runNative(env, [&](Java& java) {
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        _RM_DHCHAP_CONFIG config{ignoresLocalEntity ? HBA_NAME{} : port, java.readWwnFromBytes(remote)};
        const EnteredSettings settings = {.timeout = timeout,
                                          .mode = mode,
                                          .bidirectional = bool(flags & DHCHAP_BIDIRECTIONAL),
                                          .interval = interval,
                                          .reauthenticates = reauthenticate != 0,
                                          .prefersMd5 = firstHash != DHCHAP_SHA1};
        settings.storeIn(config);
        setDhGroup(java.readText(groups), config);
        Wiped<_RM_DHCHAP_SECRET> secret;
        storePassword(java, {passwordType, passwordLength, password}, secret, RM_STATUS_ERROR);
        return RM_SetAuthenticationConfig(host, port, &config, &secret);
    });
}

// Deletes the DH-CHAP entry for a remote entity. The password proves that the user may delete the entry.
jint Java_RmApiJni_JniDeleteAuthenticationCfg(JNIEnv* env, jobject, jbyteArray hostArg, jbyteArray portArg,
                                              jbyteArray remoteArg, jint passwordType, jint passwordLength,
                                              jbyteArray password)
{
    constexpr jint BAD_PASSWORD = 71;  // the front end expects this code
    return runNative(env, [&](Java& java) {
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        const HBA_NAME remote = java.readWwnFromBytes(remoteArg);
        Wiped<_RM_DHCHAP_SECRET> secret;
        storePassword(java, {passwordType, passwordLength, password}, secret, BAD_PASSWORD);
        return RM_DeleteAuthenticationConfig(host, port, remote, &secret);
    });
}
