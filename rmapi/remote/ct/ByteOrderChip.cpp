// Converts the records of the FCoE chip to their packed form, and back.
#include "common/Bytes.h"
#include "rmapi/remote/ct/ByteOrder.h"
#include "rmapi/remote/ct/RecordFields.h"

// Writes a big-endian number, and moves the position to the next byte after the number.
void PackData16(uint8_t** position, uint16_t value)
{
    storeBe(*position, value);
    *position += sizeof value;
}

// Like PackData16(), for a number of 32 bits: also moves the position.
void PackData32(uint8_t** position, uint32_t value)
{
    storeBe(*position, value);
    *position += sizeof value;
}

// Reads a big-endian number, and moves the position to the next byte after the number.
uint16_t UnpackData16(const uint8_t** position)
{
    const auto value = loadBe<uint16_t>(*position);
    *position += sizeof value;
    return value;
}

// Like UnpackData16(), for a number of 32 bits: also moves the position.
uint32_t UnpackData32(const uint8_t** position)
{
    const auto value = loadBe<uint32_t>(*position);
    *position += sizeof value;
    return value;
}

// ---- Records
//
// A packed record consists of the fields in its list, in this order and without gaps.

// PfcFlag and the three reserved bytes after it are packed as one 32-bit number.
SENT_FIELDS(RM_CEE_ADDL_PARAMS, FIELD(version), WORDS_FROM_TO(PfcFlag, reserved), FIELD(DcbxMode))
SENT_FIELDS(RM_ETS_PG, FIELD(groupCount), FIELD(PgBitMap), FIELD(PgBandwidth))
// The members `operational` and `configured` are records that begin with a group count. The packed form contains each
// of these counts twice: once before the record, and once within the record.
SENT_FIELDS(RM_ETS_PG_INFO, FIELD(groupCount), FIELD(inSync), FIELD(operational.groupCount), FIELD(operational),
            FIELD(configured.groupCount), FIELD(configured), FIELD(priorities), FIELD(fixed), FIELD(fixed2))

namespace {
// FipMode says which member of the union is valid: `on` if the port uses the protocol FIP, and `off` if not. Each
// member has its own list.
FIELD_LIST(ChipFipHead, RM_CHIP_FIP_PARAMS, FIELD(version), FIELD(FipMode))
FIELD_LIST(ChipFipOff, RM_CHIP_FIP_PARAMS, FIELD(off.FcMap), FIELD(off.value))
FIELD_LIST(ChipFipOn, RM_CHIP_FIP_PARAMS, FIELD(on.FabricName), FIELD(on.SwitchName), FIELD(on.supportedAddressing),
           FIELD(on.preferredAddressing), FIELD(on.value), FIELD(on.VlanId))
FIELD_LIST(ChipFcfHead, RM_CHIP_FCF_LIST, FIELD(count), FIELD(value))
}  // namespace
// An FCoE forwarder. value7 is packed before value6. The meanings of name, value and the similar fields are not known.
SENT_FIELDS(RM_CHIP_FCF_ENTRY, FIELD(Mac), FIELD(value), FIELD(name), FIELD(name2), FIELD(value2), FIELD(value3),
            FIELD(value4), FIELD(value5), zeros(2), FIELD(value7), FIELD(value6))

// ---- Functions that pack and unpack the records above

// Packs the settings for priority flow control and DCBX ("additional CEE parameters").
void PackAddlCeeParams(const RM_CEE_ADDL_PARAMS* record, uint8_t* wire)
{
    packFields(wire, record, SentFields<RM_CEE_ADDL_PARAMS>::FIELDS);
}

// Unpacks the settings for priority flow control and DCBX ("additional CEE parameters").
void UnpackAddlCeeParams(const uint8_t* wire, RM_CEE_ADDL_PARAMS* record)
{
    unpackFields(wire, record, SentFields<RM_CEE_ADDL_PARAMS>::FIELDS);
}

// Packs a set of priority groups ("PG"). Returns the position after the packed record.
uint8_t* PackEtsPg(const RM_ETS_PG* record, uint8_t* wire)
{
    return packFields(wire, record, SentFields<RM_ETS_PG>::FIELDS);
}

// Unpacks a set of priority groups ("PG"). Returns the position after the packed record.
const uint8_t* UnpackEtsPg(const uint8_t* wire, RM_ETS_PG* record)
{
    return unpackFields(wire, record, SentFields<RM_ETS_PG>::FIELDS);
}

// Packs the record that contains the priority groups in force and the configured ones.
void PackEtsGetPgInfo(const RM_ETS_PG_INFO* record, uint8_t* wire)
{
    packFields(wire, record, SentFields<RM_ETS_PG_INFO>::FIELDS);
}

// Unpacks the record that contains the priority groups in force and the configured ones.
void UnpackEtsGetPgInfo(const uint8_t* wire, RM_ETS_PG_INFO* record)
{
    unpackFields(wire, record, SentFields<RM_ETS_PG_INFO>::FIELDS);
}

// Returns the fields of the valid member of the union. FipMode says whether this is the member `on` or `off`.
static std::span<const RecordField> getValidFieldsOfFipUnion(const RM_CHIP_FIP_PARAMS& record)
{
    constexpr uint32_t FIP_ON = 1;
    if (record.FipMode == FIP_ON)
        return ChipFipOn::FIELDS;
    return ChipFipOff::FIELDS;
}

// Packs the settings for FIP, the protocol by which a port finds the switches that support FCoE. The record ends with a
// union, of which only the valid member is packed.
void PackFCoEFIPParams(const RM_CHIP_FIP_PARAMS* record, uint8_t* wire)
{
    wire = packFields(wire, record, ChipFipHead::FIELDS);
    packFields(wire, record, getValidFieldsOfFipUnion(*record));
}

// Unpacks the settings for FIP, the protocol by which a port finds the switches that support FCoE. The first call reads
// FipMode, which says which member of the union follows.
void UnpackFCoEFIPParams(const uint8_t* wire, RM_CHIP_FIP_PARAMS* record)
{
    wire = unpackFields(wire, record, ChipFipHead::FIELDS);
    unpackFields(wire, record, getValidFieldsOfFipUnion(*record));
}

// Packs a list of FCoE forwarders (FCF).
void PackFcfList(const RM_CHIP_FCF_LIST* list, uint8_t* wire)
{
    wire = packFields(wire, list, ChipFcfHead::FIELDS);
    for (uint32_t entry = 0; entry < list->count; ++entry)
        wire = packFields(wire, &list->entries[entry], SentFields<RM_CHIP_FCF_ENTRY>::FIELDS);
}

// Unpacks a list of FCoE forwarders (FCF).
void UnpackFcfList(const uint8_t* wire, RM_CHIP_FCF_LIST* list)
{
    wire = unpackFields(wire, list, ChipFcfHead::FIELDS);
    for (uint32_t entry = 0; entry < list->count; ++entry)
        wire = unpackFields(wire, &list->entries[entry], SentFields<RM_CHIP_FCF_ENTRY>::FIELDS);
}
