// What the builders of attribute blocks share: the block that they fill, and where values come from.
#pragma once

#include <cstdio>
#include <cstring>
#include <initializer_list>

#include "common/AttributeList.h"
#include "common/FieldText.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/attributes/AttributeBlocks.h"

// The block that a builder was given. The caller's count is right at any time, his used size when this object goes.
class CallerBlockWriter : public AttributeWriter {
public:
    CallerBlockWriter(void* entries, uint32_t* count, uint16_t* used, uint16_t size)
        : AttributeWriter(count, entries, size), m_callersUsed(used)
    {
    }
    ~CallerBlockWriter() { *m_callersUsed = uint16_t(listLength()); }
    CallerBlockWriter(const CallerBlockWriter&) = delete;
    CallerBlockWriter& operator=(const CallerBlockWriter&) = delete;

    // What the builder returns: once an entry did not fit, that is all that counts.
    RM_STATUS finalStatus(RM_STATUS status = RM_STATUS_OK) const { return ok() ? status : RM_STATUS_ERROR_BUFFER_TOO_SMALL; }

private:
    uint16_t* m_callersUsed;
};

// ---- Values that a source finds by their tag

struct AttributeSource {
    RM_STATUS (*text)(HBA_NAME port, uint32_t tag, char* text, uint32_t size);
    RM_STATUS (*number32)(HBA_NAME port, uint32_t tag, uint32_t* value);
    RM_STATUS (*number64)(HBA_NAME port, uint32_t tag, uint64_t* value);
};
extern const AttributeSource CONVERGED_MODEL;
extern const AttributeSource INVENTORY;

// Appends those of the attributes that the source has, each as its tag is typed.
void appendAvailableAttributes(AttributeWriter& block, const HBA_NAME& port, const AttributeSource& source,
                     std::initializer_list<uint16_t> tags);

// What the model tells of the port of a converged function.
void appendConvergedPortAttributes(AttributeWriter& block, const HBA_NAME& function, PortKind kind);
// The address of a converged function, of which the model has a text.
void appendMacAddress(AttributeWriter& block, const HBA_NAME& function);
void appendHostName(AttributeWriter& block, uint16_t tag);
// Whether the model keeps more counters of the port than the others have.
void appendExtendedAttrSupport(AttributeWriter& block, const HBA_NAME& port);

// ---- Values of a record
//
//     constexpr RecordField<HBA_PORTATTRIBUTES> NAMES[] = {
//         {PortNodeWWN, field<&HBA_PORTATTRIBUTES::NodeWWN>},
//         ...
//     appendFields(block, attributes, NAMES);

template <typename Record>
struct RecordField {
    uint16_t tag;
    void (*append)(AttributeWriter& block, uint16_t tag, const Record& record);
    bool Record::*validFlag = nullptr;  // where it is false, the value could not be read and has no entry
};

// Texts end at their NUL or with their field.
template <size_t N>
void appendValue(AttributeWriter& block, uint16_t tag, const char (&text)[N])
{
    block.text(tag, fieldText(text));
}
template <size_t N>
void appendValue(AttributeWriter& block, uint16_t tag, const uint8_t (&bytes)[N])
{
    block.binary(tag, bytes, N);
}
inline void appendValue(AttributeWriter& block, uint16_t tag, const HBA_WWN& name)
{
    block.binary(tag, name.wwn, sizeof name.wwn);
}
inline void appendValue(AttributeWriter& block, uint16_t tag, const HBA_FC4TYPES& types)
{
    block.binary(tag, types.bits, sizeof types.bits);
}
inline void appendValue(AttributeWriter& block, uint16_t tag, uint32_t number)
{
    block.number32(tag, number);
}

template <auto MEMBER, typename Record>
void appendMember(AttributeWriter& block, uint16_t tag, const Record& record)
{
    appendValue(block, tag, record.*MEMBER);
}

template <typename Record, size_t N>
void appendFields(AttributeWriter& block, const Record& record, const RecordField<Record> (&fields)[N])
{
    for (const RecordField<Record>& field : fields)
        if (!field.validFlag || record.*field.validFlag)
            field.append(block, field.tag, record);
}

// ---- The adapter itself

// What is read of an FC port or an FCoE function before its block is written.
struct FcPort {
    HBA_HANDLE closedHandle = 0;  // closed by then; messages name it
    HBA_ADAPTERATTRIBUTES adapter{};
    HBA_PORTATTRIBUTES port{};
    int board = -1;
    uint32_t family = 0;
    uint32_t temperature = 0;
    bool isOverheated = false;
    PciIds ids{};
    bool hasIds = false;
};
// 0, 72, 64 or the HBA API's status. With withState the port state is the one that updateFCPortState tells.
RM_STATUS readFcPort(const HBA_NAME& port, const char* caller, bool withState, FcPort& fc);
uint32_t familyCodeOf(const FcPort& fc, PortKind kind);
uint32_t targetModeOf(const FcPort& fc);

// Serial number, model and description of an FC port. 0 or the status of the model lookup, which then is all there is.
RM_STATUS appendSerialNumberAndModel(AttributeWriter& block, const HBA_NAME& port, const FcPort& fc);
