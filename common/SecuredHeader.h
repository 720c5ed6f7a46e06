// The headers of management requests, as far as secure management reads and writes them.
//
// In memory a header is 32-bit words in host order, and the transport turns each word into network order when it
// sends. So the fields within a word stand here in the reverse of their order on the wire. The digest and the
// credentials are byte strings: they lie in memory with the bytes of each word reversed, to travel as they are.
#pragma once

#include "RmTypes.h"
#include "common/Cipher.h"

struct CtPreamble {
    uint8_t inId[3];
    uint8_t revision;
    uint8_t reserved7;
    uint8_t options;
    uint8_t gsSubtype;
    uint8_t gsType;
    uint16_t maximumSize;
    uint16_t command;
    uint8_t vendorUnique;  // this word tells in replies why a request was refused
    uint8_t explanation;
    uint8_t reason;
    uint8_t reserved12;
};
static_assert(sizeof(CtPreamble) == 16);

constexpr uint8_t CT_REVISION_PLAIN = 2;
constexpr uint8_t CT_REVISION_SECURED = 3;
constexpr uint8_t CT_TYPE_MANAGEMENT = 0x0A;
constexpr uint8_t CT_SUBTYPE_MANAGEMENT = 0x10;
constexpr uint16_t CT_MAXIMUM_SIZE = 0x4000;
constexpr uint8_t CT_OPTION_VENDOR_HEADER = 0x20;
constexpr uint8_t CT_OPTION_SECURITY = 0x04;  // the header has the security fields

constexpr uint32_t PLAIN_HEADER_SIZE = 104;  // the payload follows
constexpr uint32_t SECURED_HEADER_SIZE = 240;

struct SecuredHeader {
    CtPreamble preamble;
    uint32_t reserved16;
    uint32_t transactionId;
    uint32_t reserved24[4];
    uint8_t digest[20];
    uint8_t reserved60[60];
    char user[USER_FIELD_SIZE];
    char password[PASSWORD_FIELD_SIZE];
    uint8_t requestKey[4];
    uint32_t credentialsPresent;
    uint32_t reserved224[4];
};
static_assert(offsetof(SecuredHeader, digest) == 40);
static_assert(offsetof(SecuredHeader, user) == 120);
static_assert(offsetof(SecuredHeader, password) == 152);
static_assert(offsetof(SecuredHeader, requestKey) == 216);
static_assert(offsetof(SecuredHeader, credentialsPresent) == 220);
static_assert(sizeof(SecuredHeader) == SECURED_HEADER_SIZE);
