// Functions that the builders of attribute blocks share: they write to the block, and read values from several sources.
#pragma once

#include <cstdio>
#include <cstring>
#include <initializer_list>

#include "common/AttributeList.h"
#include "common/FieldText.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/attributes/AttributeBlocks.h"

// Writes an attribute block for a builder (see AttributeBlocks.h). Updates the caller's "count" with each entry, but
// sets the caller's "used" only in the destructor.
class CallerBlockWriter : public AttributeWriter {
public:
    CallerBlockWriter(void* entries, uint32_t* count, uint16_t* used, uint16_t size)
        : AttributeWriter(count, entries, size), m_callersUsed(used)
    {
    }
    ~CallerBlockWriter() { *m_callersUsed = uint16_t(listLength()); }
    CallerBlockWriter(const CallerBlockWriter&) = delete;
    CallerBlockWriter& operator=(const CallerBlockWriter&) = delete;

    // Returns the status that the builder must return: RM_STATUS_ERROR_BUFFER_TOO_SMALL if an entry did not fit, and
    // otherwise the given status.
    RM_STATUS finalStatus(RM_STATUS status = RM_STATUS_OK) const
    {
        return ok() ? status : RM_STATUS_ERROR_BUFFER_TOO_SMALL;
    }

private:
    uint16_t* m_callersUsed;
};

// ---- Sources that find values by their tag

// Functions that read the value of an attribute. There is one function for each type of value.
struct AttributeSource {
    RM_STATUS (*text)(HBA_NAME port, uint32_t tag, char* text, uint32_t size);
    RM_STATUS (*number32)(HBA_NAME port, uint32_t tag, uint32_t* value);
    RM_STATUS (*number64)(HBA_NAME port, uint32_t tag, uint64_t* value);
};
extern const AttributeSource CONVERGED_DATA;
extern const AttributeSource INVENTORY;  // the data of Fibre Channel adapters

// Appends each of the attributes for which the source has a value.
void appendAvailableAttributes(AttributeWriter& block, const HBA_NAME& port, const AttributeSource& source,
                               std::initializer_list<uint16_t> tags);

// Appends the port attributes that only converged functions have.
void appendConvergedPortAttributes(AttributeWriter& block, const HBA_NAME& function, PortKind kind);
// Converts the MAC address of a converged function from text to bytes, and appends it.
void appendMacAddress(AttributeWriter& block, const HBA_NAME& function);
void appendHostName(AttributeWriter& block, uint16_t tag);
// Appends the attribute ExtendedAttrSupport. Its value is 2 if the port has the additional counters of converged
// adapters, and otherwise 1.
void appendExtendedAttributeSupport(AttributeWriter& block, const HBA_NAME& port);

// ---- Values that are members of a record
//
//     constexpr RecordField<HBA_PORTATTRIBUTES> NAMES[] = {
//         {PortNodeWWN, appendMemberAsAttribute<&HBA_PORTATTRIBUTES::NodeWWN>},
//         ...
//     appendFieldsAsAttributes(block, attributes, NAMES);

template <typename Record>
struct RecordField {
    uint16_t tag;
    void (*append)(AttributeWriter& block, uint16_t tag, const Record& record);
    bool Record::*validFlag = nullptr;  // the value is appended only if this member of the record is true
};

// A text ends at its terminating zero or at the end of its field.
template <size_t N>
void appendValue(AttributeWriter& block, uint16_t tag, const char (&text)[N])
{
    block.addText(tag, fieldText(text));
}
template <size_t N>
void appendValue(AttributeWriter& block, uint16_t tag, const uint8_t (&bytes)[N])
{
    block.addBytes(tag, bytes, N);
}
inline void appendValue(AttributeWriter& block, uint16_t tag, const HBA_WWN& name)
{
    block.addBytes(tag, name.wwn, sizeof name.wwn);
}
inline void appendValue(AttributeWriter& block, uint16_t tag, const HBA_FC4TYPES& types)
{
    block.addBytes(tag, types.bits, sizeof types.bits);
}
inline void appendValue(AttributeWriter& block, uint16_t tag, uint32_t number)
{
    block.addNumber32(tag, number);
}

template <auto MEMBER, typename Record>
void appendMemberAsAttribute(AttributeWriter& block, uint16_t tag, const Record& record)
{
    appendValue(block, tag, record.*MEMBER);
}

template <typename Record, size_t N>
void appendFieldsAsAttributes(AttributeWriter& block, const Record& record, const RecordField<Record> (&fields)[N])
{
    for (const RecordField<Record>& field : fields)
        if (!field.validFlag || record.*field.validFlag)
            field.append(block, field.tag, record);
}

// ---- Data of an adapter

// The data of a Fibre Channel port or an FCoE function. The functions that build attribute blocks, such as
// buildHbaAttributes(), read these data first, and then write them to the block.
struct FcPort {
    HBA_HANDLE closedHandle = 0;  // only for traces; the handle is already closed
    HBA_ADAPTERATTRIBUTES adapter{};
    HBA_PORTATTRIBUTES port{};
    int board = -1;
    uint32_t family = 0;
    uint32_t temperature = 0;
    bool isOverheated = false;
    PciIds ids{};
    bool hasIds = false;
};
// Fills the record fc. Without needsPortState, fc.port.PortState does not show whether the port is out of service.
// Returns RM_STATUS_ERROR_NOT_FOUND if the port is unknown, RM_STATUS_ERROR_HBA_BUSY if it is in use, or a status of
// the HBA API.
RM_STATUS readFcPort(const HBA_NAME& port, const char* caller, bool needsPortState, FcPort& fc);
uint32_t getAdapterFamilyCode(const FcPort& fc, PortKind kind);
uint32_t getTargetMode(const FcPort& fc);

// Appends the serial number, the model and the description of a Fibre Channel port, and returns RM_STATUS_OK. If
// neither the VPD nor the PCI ids can be read, appends nothing, and returns RM_STATUS_ERROR.
RM_STATUS appendSerialNumberAndModel(AttributeWriter& block, const HBA_NAME& port, const FcPort& fc);
