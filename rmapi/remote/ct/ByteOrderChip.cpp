// Converts the packed records of the FCoE chip.
#include "common/Bytes.h"
#include "rmapi/remote/ct/ByteOrder.h"
#include "rmapi/remote/ct/RecordFields.h"

void PackData16(uint8_t** cursor, uint16_t value)
{
    storeBe(*cursor, value);
    *cursor += sizeof value;
}

void PackData32(uint8_t** cursor, uint32_t value)
{
    storeBe(*cursor, value);
    *cursor += sizeof value;
}

uint16_t UnpackData16(const uint8_t** cursor)
{
    *cursor += sizeof(uint16_t);
    return loadBe<uint16_t>(*cursor - sizeof(uint16_t));
}

uint32_t UnpackData32(const uint8_t** cursor)
{
    *cursor += sizeof(uint32_t);
    return loadBe<uint32_t>(*cursor - sizeof(uint32_t));
}

// ---- Records

// PfcFlag and the bytes behind it are sent as one 32-bit number.
TRAVELS(RM_CEE_ADDL_PARAMS, FIELD(version), fieldsAt<uint32_t>(offsetof(Record, PfcFlag), offsetof(Record, DcbxMode)),
        FIELD(DcbxMode))
TRAVELS(RM_ETS_PG, FIELD(groupCount), FIELD(PgBitMap), FIELD(PgBandwidth))
// The packed record contains each group count twice: before the priority groups, and as their first field.
TRAVELS(RM_ETS_PG_INFO, FIELD(groupCount), FIELD(inSync), FIELD(operational.groupCount), FIELD(operational),
        FIELD(configured.groupCount), FIELD(configured), FIELD(priorities), FIELD(fixed), FIELD(fixed2))

namespace {
SELECTION(ChipFip, RM_CHIP_FIP_PARAMS, FIELD(version), FIELD(FipMode))
SELECTION(ChipFipOff, RM_CHIP_FIP_PARAMS, FIELD(off.FcMap), FIELD(off.value))
SELECTION(ChipFipOn, RM_CHIP_FIP_PARAMS, FIELD(on.FabricName), FIELD(on.SwitchName), FIELD(on.supportedAddressing),
          FIELD(on.preferredAddressing), FIELD(on.value), FIELD(on.VlanId))
SELECTION(ChipFcfHead, RM_CHIP_FCF_LIST, FIELD(count), FIELD(value))
}  // namespace
TRAVELS(RM_CHIP_FCF_ENTRY, FIELD(Mac), FIELD(value), FIELD(name), FIELD(name2), FIELD(value2), FIELD(value3),
        FIELD(value4), FIELD(value5), zeros(2), FIELD(value7), FIELD(value6))

void PackAddlCeeParams(const RM_CEE_ADDL_PARAMS* record, uint8_t* wire)
{
    packFields(wire, record, Travels<RM_CEE_ADDL_PARAMS>::FIELDS);
}

void UnpackAddlCeeParams(const uint8_t* wire, RM_CEE_ADDL_PARAMS* record)
{
    unpackFields(wire, record, Travels<RM_CEE_ADDL_PARAMS>::FIELDS);
}

uint8_t* PackEtsPg(const RM_ETS_PG* record, uint8_t* wire)
{
    return packFields(wire, record, Travels<RM_ETS_PG>::FIELDS);
}

const uint8_t* UnpackEtsPg(const uint8_t* wire, RM_ETS_PG* record)
{
    return unpackFields(wire, record, Travels<RM_ETS_PG>::FIELDS);
}

void PackEtsGetPgInfo(const RM_ETS_PG_INFO* record, uint8_t* wire)
{
    packFields(wire, record, Travels<RM_ETS_PG_INFO>::FIELDS);
}

void UnpackEtsGetPgInfo(const uint8_t* wire, RM_ETS_PG_INFO* record)
{
    unpackFields(wire, record, Travels<RM_ETS_PG_INFO>::FIELDS);
}

static std::span<const RecordField> findFipFields(const RM_CHIP_FIP_PARAMS& record)
{
    if (record.FipMode == 1)
        return ChipFipOn::FIELDS;
    return ChipFipOff::FIELDS;
}

void PackFCoEFIPParams(const RM_CHIP_FIP_PARAMS* record, uint8_t* wire)
{
    wire = packFields(wire, record, ChipFip::FIELDS);
    packFields(wire, record, findFipFields(*record));
}

void UnpackFCoEFIPParams(const uint8_t* wire, RM_CHIP_FIP_PARAMS* record)
{
    wire = unpackFields(wire, record, ChipFip::FIELDS);
    unpackFields(wire, record, findFipFields(*record));
}

void PackFcfList(const RM_CHIP_FCF_LIST* list, uint8_t* wire)
{
    wire = packFields(wire, list, ChipFcfHead::FIELDS);
    for (uint32_t entry = 0; entry < list->count; ++entry)
        wire = packFields(wire, &list->entries[entry], Travels<RM_CHIP_FCF_ENTRY>::FIELDS);
}

void UnpackFcfList(const uint8_t* wire, RM_CHIP_FCF_LIST* list)
{
    wire = unpackFields(wire, list, ChipFcfHead::FIELDS);
    for (uint32_t entry = 0; entry < list->count; ++entry)
        wire = unpackFields(wire, &list->entries[entry], Travels<RM_CHIP_FCF_ENTRY>::FIELDS);
}
