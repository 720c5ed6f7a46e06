// What the DH-CHAP natives share. Hosts, ports and entities come as byte arrays here.
#pragma once

#include "RmDhchap.h"
#include "jni/support/JniSupport.h"

constexpr char ENTRY_CLASS[] = "AuthenticateEntry";
constexpr NativeOptions DHCHAP_OPTIONS = {.noMemoryCode = RM_STATUS_ERROR};

// For a step that takes room from the heap: lack of it is told on standard output.
template <typename Step>
auto runWithNoMemoryMessage(const char* message, const Step& step)
try {
    return step();
} catch (const std::bad_alloc&) {
    jniPrint("%s", message);
    throw;
}

// ---- The two ends of an entry

struct EntityPair {
    HBA_NAME local, remote;
};

class EntityReader {
public:
    explicit EntityReader(Java& java);

    EntityPair operator()(jobject entry) const;

private:
    Java& m_java;
    const Method<ByteArray()> m_getLocal, m_getRemote;
};

// Ends the native with 1 when the list has no such entry.
jobject requireEntry(const JavaList& entries, jint index);

// ---- Secrets from Java

// As the front end enters it: a text, or two hexadecimal digits for each byte.
struct EnteredSecret {
    jint type;    // RM_DhchapSecretKind
    jint length;  // in bytes
    jbyteArray characters;

    bool hasBytes() const { return type == DHCHAP_SECRET_TEXT || type == DHCHAP_SECRET_BINARY; }
    bool hasValidLength() const { return length >= 0 && size_t(length) <= sizeof _RM_DHCHAP_SECRET::value; }
    JavaText text(Java& java) const;  // of one that fits; empty for one without bytes
};

// 0, or 1 when the secret is refused.
int set_password_data(_RM_DHCHAP_SECRET& slot, jint type, jint length, std::string_view text);

// A refusal takes its time, as a wrong password does.
jint refuseSlowly(jint status);
