// The headers of CT requests: a preamble, then a vendor header up to byte 104 (GS3 form) or up to byte 240 (GS4 form,
// with the security fields). The payload follows.
//
// In memory a header is 32-bit words in host order, and the transport turns each word into network order when it
// sends. So the fields within a word stand here in the reverse of their order on the wire. The digest and the
// credentials are byte strings: they lie in memory with the bytes of each word reversed, to travel as they are.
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
    uint8_t vendorUnique;  // this word tells in replies why a request was refused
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
constexpr uint8_t CT_OPTION_SECURITY = 0x04;  // the header has the security fields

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
