#include "rmapi/remote/ct/RecordFields.h"

#include <algorithm>
#include <cstring>

// The argument swapsBytes of convertFieldByteOrder() for packed records. Their numbers are in network order, so the
// bytes of each number must be reversed.
constexpr bool SWAPS_BYTES = true;

static void convertFieldByteOrder(uint8_t* to, const uint8_t* from, const RecordField& field, bool swapsBytes)
{
    switch (field.kind) {
        case RecordField::NUMBERS:
            memmove(to, from, field.size);
            if (!swapsBytes)
                break;
            for (uint8_t* number = to; number < to + field.size; number += field.unit)
                std::reverse(number, number + field.unit);
            break;
        case RecordField::TEXT: {  // field.unit is the largest number of characters
            const size_t length = strnlen(reinterpret_cast<const char*>(from), field.unit);
            memmove(to, from, length);
            memset(to + length, 0, field.size - length);
            break;
        }
        case RecordField::BITS:  // field.unit is the mask of the bits that are sent
            *to = uint8_t((*to & ~field.unit) | (*from & field.unit));
            break;
        case RecordField::RECORDS:
            for (size_t offset = 0; offset < field.size; offset += field.unit)
                convertFieldsByteOrder(to + offset, from + offset, {field.fields, field.fieldCount}, swapsBytes);
            break;
        case RecordField::ZEROS:
            memset(to, 0, field.size);
            break;
    }
}

void convertFieldsByteOrder(void* to, const void* from, std::span<const RecordField> fields, bool swapsBytes)
{
    for (const RecordField& field : fields)
        convertFieldByteOrder(static_cast<uint8_t*>(to) + field.offset,
                              static_cast<const uint8_t*>(from) + field.offset, field, swapsBytes);
}

// Writes the fields of a record in network order and without gaps. Returns the position after the last written byte.
uint8_t* packFields(uint8_t* wire, const void* record, std::span<const RecordField> fields)
{
    for (const RecordField& field : fields) {
        const uint8_t* const from = static_cast<const uint8_t*>(record) + field.offset;
        if (field.kind == RecordField::RECORDS) {  // field.unit is the size of one record
            for (size_t offset = 0; offset < field.size; offset += field.unit)
                wire = packFields(wire, from + offset, {field.fields, field.fieldCount});
            continue;
        }
        convertFieldByteOrder(wire, from, field, SWAPS_BYTES);
        wire += field.size;
    }
    return wire;
}

// Reads the fields that packFields() has written. Returns the position after the last byte that was read.
const uint8_t* unpackFields(const uint8_t* wire, void* record, std::span<const RecordField> fields)
{
    for (const RecordField& field : fields) {
        uint8_t* const to = static_cast<uint8_t*>(record) + field.offset;
        if (field.kind == RecordField::RECORDS) {  // field.unit is the size of one record
            for (size_t offset = 0; offset < field.size; offset += field.unit)
                wire = unpackFields(wire, to + offset, {field.fields, field.fieldCount});
            continue;
        }
        // Zeros are only in the packed form. The record itself has no field for them.
        if (field.kind != RecordField::ZEROS)
            convertFieldByteOrder(to, wire, field, SWAPS_BYTES);
        wire += field.size;
    }
    return wire;
}
