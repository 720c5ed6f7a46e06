// Builders of the attribute blocks of local ports.
//
// A builder gets the block behind its 32-bit entry count, the count and the used size to maintain, and the size of the
// whole block. Entries whose source fails are left out. The statuses of the port, statistics and server builders
// travel as one byte: compare the low byte (191 is 0xBF, 251 is 0xFB).
//
// 0; 72 the port is unknown, 64 its adapter is busy, 191 the room is too small, or a status of the HBA API. With 191
// the block holds the entries that fit. None may be called while the port's semaphore is held.
#pragma once

#include "RmAttributes.h"
#include "common/AttributeList.h"
#include "rmapi/adapters/boards/HbaApiHelpers.h"
#include "rmapi/adapters/readings/Readings.h"

RM_STATUS buildServerAttributes(const HBA_NAME* unused, void* entries, uint32_t* count, uint16_t* used, uint16_t size);
// 231: the adapter is overheated, and its temperature is the last entry. 1: its model is unknown.
RM_STATUS buildHbaAttributes(const HBA_NAME* port, void* entries, uint32_t* count, uint16_t* used, uint16_t size);
RM_STATUS buildPortAttributes(const HBA_NAME* port, void* entries, uint32_t* count, uint16_t* used, uint16_t size);
// extended: 1 adds the counters that only diagnostics need. 251: the port has no statistics.
RM_STATUS buildPortStatistics(const HBA_NAME* port, void* entries, uint32_t* count, uint16_t* used, uint16_t size,
                              int extended);
// 231: the adapter is overheated; the block is complete.
RM_STATUS buildDiscoveryAttributes(const HBA_NAME* port, void* entries, uint32_t* count, uint16_t* used, uint16_t size);

// One attribute block of a port, to look something up in.
class PortAttributeBlock {
public:
    using Builder = RM_STATUS (*)(const HBA_NAME* port, void* entries, uint32_t* count, uint16_t* used, uint16_t size);

    PortAttributeBlock(Builder build, const HBA_NAME& port)
        : m_status(build(&port, m_list.entries, &m_list.count, &m_used, sizeof m_list))
    {
    }

    RM_STATUS status() const { return m_status; }
    bool find(uint16_t tag, Attribute& entry) const { return AttributeReader(&m_list, m_used).find(tag, entry); }

private:
    struct {
        uint32_t count = 0;
        uint8_t entries[4092];
    } m_list;
    uint16_t m_used = 0;
    RM_STATUS m_status;
};

// The same with tags of their own, and every port as an FC port below SLI-4.
RM_API RM_STATUS buildHbaAttributes2(const HBA_NAME* port, void* entries, uint32_t* count, uint16_t* used,
                                     uint16_t size);
RM_API RM_STATUS buildPortAttributes2(const HBA_NAME* port, void* entries, uint32_t* count, uint16_t* used,
                                      uint16_t size);
RM_API RM_STATUS buildPortStatistics2(const HBA_NAME* port, void* entries, uint32_t* count, uint16_t* used,
                                      uint16_t size, int extended);

// PortState, and PhysicalPortState of a converged function. The size is that of the entries alone, without their count,
// which the caller sets to 0.
RM_STATUS RizCNAGetPortState(HBA_NAME port, void* entries, uint32_t* count, uint16_t size);
// One of the attributes that can be set: 4 for others, and for a value of another size than the attribute has; 251 when
// the port lacks it.
RM_STATUS LocalSetAdapterAttribute(const HBA_NAME* port, uint32_t tag, const void* value, uint32_t size);
// The value of the first entry with the tag, or null; status (may be null) is 0 or 4.
RM_API void* CRM_GetAttributeValue(const void* block, uint32_t tag, uint16_t* length, uint32_t* status);
RM_API void* GetAttributeValue(const void* block, uint16_t tag, uint16_t* length, uint32_t* status);
// Sets the counters of a port's PHY back. 2: it has none.
RM_API RM_STATUS CRM_Clear10GBaseTCounters(HBA_NAME port);

// The entries of buildPortStatistics with its extended ones, from counters that were read before.
void appendStatistics(AttributeWriter& block, const HBA_PORTSTATISTICS& counters, const AddlHbaStatistics& own);

// Forward error correction: 1 on, 0 off, -1 unknown.
RM_STATUS getAddlPortAttributesSLI4(const HBA_NAME* port, HBA_HANDLE handle, int32_t* fecState, const void* unused,
                                    int unused2);
