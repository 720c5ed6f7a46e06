// The headers of CT requests, which are sent to agents. A GS3 header and a GS4 header begin with the same fields, the
// preamble. A GS4 header also contains the login for secure management.
//
// In memory, a header consists of 32-bit words in host byte order, which are converted to network byte order for
// sending. Therefore the fields within a word are declared in reverse order. The digest, the user and the password must
// arrive unchanged, so the bytes of each of their words are reversed in memory.
#pragma once

#include "RmTypes.h"
#include "common/security/Cipher.h"

struct CtPreamble {
    uint8_t inId[3];
    uint8_t revision;
    uint8_t reserved7;
    uint8_t options;
    uint8_t gsSubtype;
    uint8_t gsType;
    uint16_t maximumSize;
    uint16_t command;
    uint8_t vendorUnique;  // In a reply, this field and the next two say why the request was refused.
    uint8_t explanation;
    uint8_t reason;
    uint8_t reserved12;
};

constexpr uint32_t CT_PREAMBLE_SIZE = 16;
constexpr uint32_t CT_GS3_HEADER_SIZE = 104;
constexpr uint32_t CT_GS4_HEADER_SIZE = 240;
static_assert(sizeof(CtPreamble) == CT_PREAMBLE_SIZE);

constexpr uint8_t CT_REVISION_GS3 = 2;
constexpr uint8_t CT_REVISION_GS4 = 3;
constexpr uint8_t CT_TYPE_MANAGEMENT = 0x0A;
constexpr uint8_t CT_TYPE_FABRIC = 0xFA;
constexpr uint8_t CT_SUBTYPE_MANAGEMENT = 0x10;
constexpr uint16_t CT_MAXIMUM_SIZE = 0x4000;
constexpr uint8_t CT_OPTION_VENDOR_HEADER = 0x20;
constexpr uint8_t CT_OPTION_SECURITY = 0x04;  // the header contains the login

struct CtGs4Header {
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
static_assert(offsetof(CtGs4Header, digest) == 40);
static_assert(offsetof(CtGs4Header, user) == 120);
static_assert(offsetof(CtGs4Header, password) == 152);
static_assert(offsetof(CtGs4Header, requestKey) == 216);
static_assert(offsetof(CtGs4Header, credentialsPresent) == 220);
static_assert(sizeof(CtGs4Header) == CT_GS4_HEADER_SIZE);
