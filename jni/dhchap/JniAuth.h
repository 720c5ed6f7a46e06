// Helpers for the natives for DH-CHAP, by which a local and a remote entity authenticate each other. Java passes all
// names as byte arrays.
#pragma once

#include "RmDhchap.h"
#include "jni/support/JniSupport.h"

constexpr char ENTRY_CLASS[] = "AuthenticateEntry";
constexpr NativeOptions DHCHAP_OPTIONS = {.noMemoryCode = RM_STATUS_ERROR};

// Calls `step` and returns its result. If there is not enough memory, prints `message`, and throws the exception again.
template <typename Step>
auto runAndPrintIfOutOfMemory(const char* message, const Step& step)
try {
    return step();
} catch (const std::bad_alloc&) {
    printToStdout("%s", message);
    throw;
}

// ---- Entries. Each AuthenticateEntry in Java contains the authentication settings for a pair of entities.

struct EntityPair {
    HBA_NAME local, remote;
};

// Reads the names of the local and the remote entity from a Java AuthenticateEntry.
class EntityPairReader {
public:
    explicit EntityPairReader(Java& java);

    EntityPair operator()(jobject entry) const;

private:
    Java& m_java;
    const Method<ByteArray()> m_getLocal, m_getRemote;
};

// Returns the AuthenticateEntry with this index in a Java list. If the list has no such entry, the native ends with
// RM_STATUS_ERROR.
jobject getEntryOrThrow(const JavaList& entries, jint index);

// ---- Secrets from Java

// A secret that the user has entered: as a text, or in binary form, with two hexadecimal digits for each byte.
struct EnteredSecret {
    jint type;    // a value of RM_DhchapSecretKind
    jint length;  // of the secret, in bytes; in binary form, each byte has two characters
    jbyteArray characters;

    bool isTextOrBinary() const { return type == DHCHAP_SECRET_TEXT || type == DHCHAP_SECRET_BINARY; }
    bool hasValidLength() const { return length >= 0 && size_t(length) <= sizeof _RM_DHCHAP_SECRET::value; }
    // Returns the characters, or an empty text if isTextOrBinary() is false. Call this function only if
    // hasValidLength() is true.
    JavaText text(Java& java) const;
};

// Stores a secret in `slot`. See EnteredSecret for `type` and `length`. Returns 0, or 1 if the secret is too short, too
// long or not valid for its type.
int set_password_data(_RM_DHCHAP_SECRET& slot, jint type, jint length, std::string_view text);

// Waits 3 seconds, and then returns `status`. The natives call this function if set_password_data() refuses a secret.
// So such a secret is refused as slowly as a wrong password.
jint delayRefusal(jint status);
