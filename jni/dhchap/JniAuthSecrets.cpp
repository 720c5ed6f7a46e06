// Natives that read and change the DH-CHAP secrets of a pair of entities. Store a secret only in an object whose
// destructor overwrites it, such as JavaText or Wiped.
#include <algorithm>
#include <charconv>

#include "common/HexText.h"
#include "common/Settings.h"
#include "jni/dhchap/JniAuth.h"

static constexpr jint BAD_SECRET = 73;  // the front end expects this code
static constexpr size_t MAX_SECRET_LENGTH = sizeof _RM_DHCHAP_SECRET::value, DIGITS_PER_BYTE = 2;

// ---- Secrets from Java

// Returns the characters that the user has entered: two digits for each byte of a binary secret. For the type
// DHCHAP_SECRET_NONE, and for unknown types, the result is empty.
JavaText EnteredSecret::text(Java& java) const
{
    if (!isTextOrBinary())
        return JavaText(0);
    return java.readText(characters, type == DHCHAP_SECRET_BINARY ? length * jint(DIGITS_PER_BYTE) : length);
}

// Parses two hexadecimal digits for each byte. Returns false if the number of digits is wrong, or if the text contains
// another character.
static bool parseHexBytes(std::string_view digits, std::span<uint8_t> bytes)
{
    if (digits.size() != bytes.size() * DIGITS_PER_BYTE ||
        !std::ranges::all_of(digits, [](char digit) { return isxdigit(uint8_t(digit)); }))
        return false;
    constexpr int HEXADECIMAL = 16;
    const char* pair = digits.data();
    for (uint8_t& byte : bytes)
        pair = std::from_chars(pair, pair + DIGITS_PER_BYTE, byte, HEXADECIMAL).ptr;
    return true;
}

// Copies a secret to `slot`. Returns 0, or 1 if the secret is not valid.
int set_password_data(_RM_DHCHAP_SECRET& slot, jint type, jint length, std::string_view text)
{
    constexpr jint MIN_SECRET_LENGTH = 12;
    constexpr int ACCEPTED = 0, REFUSED = 1;
    slot.length = uint16_t(length);
    slot.kind = uint16_t(type);
    if (type == DHCHAP_SECRET_NONE)
        return ACCEPTED;
    if (length < MIN_SECRET_LENGTH || size_t(length) > MAX_SECRET_LENGTH)
        return REFUSED;
    if (type == DHCHAP_SECRET_BINARY)
        return parseHexBytes(text, {slot.value, size_t(length)}) ? ACCEPTED : REFUSED;
    if (type != DHCHAP_SECRET_TEXT || text.size() != size_t(length))
        return REFUSED;
    std::ranges::copy(text, slot.value);
    return ACCEPTED;
}

jint delayRefusal(jint status)
{
    constexpr uint32_t DELAY_MICROSECONDS = 3'000'000;  // as long as the refusal of a wrong password takes
    riz_usleep(DELAY_MICROSECONDS);
    return status;
}

// ---- Secrets to Java

namespace {

// A secret in the form in which Java receives it
struct JavaSecret {
    jint length, type;  // the length in bytes, and a value of RM_DhchapSecretKind
    char text[MAX_SECRET_LENGTH * DIGITS_PER_BYTE];
};

// Converts the secret in `slot` to the form for Java. `javaSecret` must contain zeros at first. It remains unchanged if
// `slot` contains no secret.
void convertToJavaSecret(const _RM_DHCHAP_SECRET& slot, JavaSecret& javaSecret)
{
    if (slot.kind == DHCHAP_SECRET_TEXT) {
        // If the driver reports a length that is too large, Java receives one character less than the field contains.
        // No reason is known for this, but the front end may rely on it.
        const size_t length = slot.length > MAX_SECRET_LENGTH ? MAX_SECRET_LENGTH - 1 : slot.length;
        std::copy_n(slot.value, length, javaSecret.text);
    } else if (slot.kind == DHCHAP_SECRET_BINARY) {
        // Convert each byte separately. A text with the whole secret would be stored on the heap, and remain there.
        for (size_t i = 0; i < std::min<size_t>(slot.length, MAX_SECRET_LENGTH); ++i)
            hexText(&slot.value[i], 1).copy(&javaSecret.text[i * DIGITS_PER_BYTE], DIGITS_PER_BYTE);
    } else {
        return;
    }
    javaSecret.length = slot.length;
    javaSecret.type = slot.kind;
}

// Stores secrets in Java objects of the class AuthenticateEntry.
class AuthenticateEntryWriter {
public:
    explicit AuthenticateEntryWriter(const JavaClass& type) : m_set(type.method<Setter>("setAuthenticateEntrySecrets"))
    {
        // If the version of the front end is not supported, throw a JavaFailure now, before any secret is read.
        type.throwIfFrontEndLacksConstructor();
    }

    // `status` says whether the two secrets could be read. If it is not RM_STATUS_OK, the entry receives no secrets.
    void storeSecrets(jobject entry, RM_STATUS status, const _RM_DHCHAP_SECRET& localSlot,
                      const _RM_DHCHAP_SECRET& remoteSlot) const
    {
        Wiped<JavaSecret> local, remote;
        local.type = remote.type = DHCHAP_SECRET_NONE;
        if (status == RM_STATUS_OK) {
            convertToJavaSecret(localSlot, local);
            convertToJavaSecret(remoteSlot, remote);
        }
        m_set(entry, local.length, local.type, local.text, remote.length, remote.type, remote.text);
    }

private:
    using Setter = void(jint, jint, String, jint, jint, String);
    const Method<Setter> m_set;
};

}  // namespace

// ---- The second version of the natives, which receives the two entities in an entry of a Java list

// Reads the two secrets of the entry `index` in `entries`, and stores them in this entry. The driver defines the
// meaning of `driverFlag`.
jint Java_RmApiJni_JniGetAuthenticationSecret(JNIEnv* env, jobject, jbyteArray hostArg, jbyteArray portArg,
                                              jobject entries, jint index, jboolean driverFlag)
{
    return runNative(env, [&](Java& java) {
        const AuthenticateEntryWriter writer(java.lookUpClass(ENTRY_CLASS));
        const EntityPairReader readEntities(java);
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        const jobject entry = getEntryOrThrow(java.wrapList(entries), index);
        const auto [local, remote] = readEntities(entry);

        Wiped<_RM_DHCHAP_SECRETS_V2> secrets;
        secrets.localEntity = local;
        secrets.remoteEntity = remote;
        const RM_STATUS status = RM_GetAuthenticationSecret(host, port, &secrets, driverFlag);
        writer.storeSecrets(entry, status, secrets.localSecret, secrets.remoteSecret);  // after a failure: no secrets
        return status;
    });
}

namespace {

// The Java getters for the new secret of an entity. The names of the getters begin with `prefix`, which says whether it
// is the local or the remote entity.
struct SecretGetters {
    SecretGetters(const JavaClass& entry, const std::string& prefix)
        : type(entry.method<jint()>((prefix + "Type").c_str())),
          length(entry.method<jint()>((prefix + "Len").c_str())),
          characters(entry.method<ByteArray()>((prefix + "Bytes").c_str()))
    {
    }

    const Method<jint()> type, length;
    const Method<ByteArray()> characters;
};

}  // namespace

// Changes the local or the remote secret of an entry. If the user has entered both, this native changes only the local
// secret. To change the remote secret, the front end must call the native again.
jint Java_RmApiJni_JniSetAuthenticationSecret(JNIEnv* env, jobject, jbyteArray hostArg, jbyteArray portArg,
                                              jobject entries, jint index)
{
    return runNative(env, [&](Java& java) -> jint {
        const JavaClass type = java.lookUpClass(ENTRY_CLASS);
        const SecretGetters localGetters(type, "getNewLocalSecret"), remoteGetters(type, "getNewRemoteSecret");
        const EntityPairReader readEntities(java);
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        const jobject entry = getEntryOrThrow(java.wrapList(entries), index);
        const auto [local, remote] = readEntities(entry);

        // If the user has entered no local secret, read the remote secret.
        const jint localType = localGetters.type(entry);
        const bool isLocal = localType != DHCHAP_SECRET_NONE;
        const SecretGetters& get = isLocal ? localGetters : remoteGetters;
        const jint enteredType = isLocal ? localType : remoteGetters.type(entry);
        const EnteredSecret secret = {enteredType, get.length(entry), get.characters(entry)};
        // A length or type that no secret can have is refused at once. All other refusals are delayed, because they
        // must take as long as the refusal of a wrong password.
        if (!secret.hasValidLength() || !secret.isTextOrBinary())
            return BAD_SECRET;

        Wiped<_RM_DHCHAP_SECRETS_V2> secrets;
        secrets.localEntity = local;
        secrets.remoteEntity = remote;
        secrets.localSecret.kind = secrets.remoteSecret.kind = DHCHAP_SECRET_NONE;
        _RM_DHCHAP_SECRET& slot = isLocal ? secrets.localSecret : secrets.remoteSecret;
        const bool isRefused = set_password_data(slot, secret.type, secret.length, secret.text(java)) != 0;
        if (isRefused)
            return delayRefusal(BAD_SECRET);
        return RM_SetAuthenticationSecret(host, port, &secrets);
    });
}

// ---- The first version of the natives, which receives only the name of the remote entity

// Reads the secrets of both entities, and stores them in the first entry of the list.
jint Java_RmApiJni_JniGetAuthenPassWord(JNIEnv* env, jobject, jbyteArray hostArg, jbyteArray portArg, jbyteArray remote,
                                        jobject entriesArg)
{
    return runNative(env, [&](Java& java) {
        const AuthenticateEntryWriter writer(java.lookUpClass(ENTRY_CLASS));
        const JavaList entries = java.wrapList(entriesArg);
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);

        Wiped<_RM_DHCHAP_PASSWORD> password;
        password.localEntity = port;
        password.remoteEntity = java.readWwnFromBytes(remote);
        const RM_STATUS status = RM_GetAuthenticationPassWord(host, port, &password);
        writer.storeSecrets(entries.at(0), status, password.currentLocal, password.currentRemote);
        return status;
    });
}

// Changes the password of the local or the remote entity, as `side` says. The current password has the type
// DHCHAP_SECRET_NONE if the entity has no password yet.
jint Java_RmApiJni_JniSetAuthenPassWord(JNIEnv* env, jobject, jbyteArray hostArg, jbyteArray portArg, jbyteArray remote,
                                        jbyteArray newBytes, jint newLength, jint newType, jbyteArray currentBytes,
                                        jint currentLength, jint currentType, jint side)
{
    enum { LOCAL_SIDE, REMOTE_SIDE };
    return runNative(env, [&](Java& java) -> jint {
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        Wiped<_RM_DHCHAP_PASSWORD> password;
        password.localEntity = port;
        password.remoteEntity = java.readWwnFromBytes(remote);
        if (side != LOCAL_SIDE && side != REMOTE_SIDE)
            return RM_STATUS_ERROR;

        // If several arguments are invalid, the order of these steps decides which code the front end receives. So the
        // order must not change. The new password needs characters, but the entity may have no current password yet.
        const EnteredSecret currentSecret = {currentType, currentLength, currentBytes};
        const EnteredSecret newSecret = {newType, newLength, newBytes};
        if (!currentSecret.hasValidLength() || !newSecret.hasValidLength())
            return BAD_SECRET;
        const JavaText currentText = currentSecret.text(java);
        if (!newSecret.isTextOrBinary())
            return BAD_SECRET;
        const JavaText newText = newSecret.text(java);

        // Only the entity on `side` has passwords. Those of the other entity keep the type DHCHAP_SECRET_NONE.
        password.currentLocal.kind = password.currentRemote.kind = DHCHAP_SECRET_NONE;
        password.newLocal.kind = password.newRemote.kind = DHCHAP_SECRET_NONE;
        _RM_DHCHAP_SECRET& currentSlot = side == LOCAL_SIDE ? password.currentLocal : password.currentRemote;
        _RM_DHCHAP_SECRET& newSlot = side == LOCAL_SIDE ? password.newLocal : password.newRemote;
        const bool isRefused = set_password_data(currentSlot, currentType, currentLength, currentText) != 0 ||
                               set_password_data(newSlot, newType, newLength, newText) != 0;
        if (isRefused)
            return delayRefusal(BAD_SECRET);  // as slow as the refusal of a wrong password
        return RM_SetAuthenticationPassWord(host, port, &password);
    });
}
