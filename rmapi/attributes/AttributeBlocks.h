// Builds the attribute blocks of local ports.
//
// A builder fills the buffer of its caller. A block begins with the number of its entries (32 bits). The parameters:
// - entries points to the first byte after this number.
// - count receives the number of entries.
// - used receives the size of the block in bytes.
// - size is the size of the buffer, including the number at the beginning.
//
// A block has no entry for a value that cannot be read. The builders return
// - RM_STATUS_OK if the block is complete,
// - RM_STATUS_ERROR_NOT_FOUND if the port is unknown,
// - RM_STATUS_ERROR_HBA_BUSY if another program uses the adapter,
// - RM_STATUS_ERROR_BUFFER_TOO_SMALL if there is space only for the first entries,
// - or a status of the HBA API.
//
// Agents send only the low byte of the status of buildServerAttributes(), buildPortAttributes() and
// buildPortStatistics(). So callers on this host must also use only the low byte.
//
// The caller must not hold the semaphore of the port, because the builders acquire it.
#pragma once

#include "RmAttributes.h"
#include "common/AttributeList.h"
#include "rmapi/adapters/boards/HbaApiHelpers.h"
#include "rmapi/adapters/readings/Readings.h"

RM_STATUS buildServerAttributes(const HBA_NAME* unused, void* entries, uint32_t* count, uint16_t* used, uint16_t size);
// Also returns RM_STATUS_ERROR if the model of the adapter is unknown, and RM_STATUS_ERROR_HBA_OVERHEAT if the adapter
// is too hot. Then the block ends with the temperature.
RM_STATUS buildHbaAttributes(const HBA_NAME* port, void* entries, uint32_t* count, uint16_t* used, uint16_t size);
RM_STATUS buildPortAttributes(const HBA_NAME* port, void* entries, uint32_t* count, uint16_t* used, uint16_t size);
// If extended is 1, the block also contains the counters that only diagnostics need. Returns
// RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port has no statistics.
RM_STATUS buildPortStatistics(const HBA_NAME* port, void* entries, uint32_t* count, uint16_t* used, uint16_t size,
                              int extended);
// Returns RM_STATUS_ERROR_HBA_OVERHEAT if the adapter is too hot. The block is complete nevertheless.
RM_STATUS buildDiscoveryAttributes(const HBA_NAME* port, void* entries, uint32_t* count, uint16_t* used, uint16_t size);

// Builds an attribute block of a port, and finds attributes in it.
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

// These functions build version 2 of the blocks. The tags of this version differ from those of the blocks above. The
// functions treat all ports as Fibre Channel ports of SLI-3 adapters.
RM_API RM_STATUS buildHbaAttributes2(const HBA_NAME* port, void* entries, uint32_t* count, uint16_t* used,
                                     uint16_t size);
RM_API RM_STATUS buildPortAttributes2(const HBA_NAME* port, void* entries, uint32_t* count, uint16_t* used,
                                      uint16_t size);
RM_API RM_STATUS buildPortStatistics2(const HBA_NAME* port, void* entries, uint32_t* count, uint16_t* used,
                                      uint16_t size, int extended);

// Appends the attribute PortState and, for a converged function, PhysicalPortState. The caller must set *count to 0.
// `size` does not include the 4 bytes of *count.
RM_STATUS RizCNAGetPortState(HBA_NAME port, void* entries, uint32_t* count, uint16_t size);
// Sets an attribute of a port. Returns RM_STATUS_ERROR_INVALID_ARG if the attribute cannot be set or if the value has a
// wrong size, and RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not support the attribute.
RM_STATUS LocalSetAdapterAttribute(const HBA_NAME* port, uint32_t tag, const void* value, uint32_t size);
// Both functions return the value of the first entry with the tag. If there is none, they return null, and *status
// receives RM_STATUS_ERROR_INVALID_ARG. status can be null.
RM_API void* CRM_GetAttributeValue(const void* block, uint32_t tag, uint16_t* length, uint32_t* status);
RM_API void* GetAttributeValue(const void* block, uint16_t tag, uint16_t* length, uint32_t* status);
// Resets the counters of a port's PHY. Returns RM_STATUS_ERROR_NOT_SUPPORTED if the port has no PHY.
RM_API RM_STATUS CRM_Clear10GBaseTCounters(HBA_NAME port);

// Appends the same entries as buildPortStatistics() with extended = 1, but from counters that the caller has read.
void appendStatistics(AttributeWriter& block, const HBA_PORTSTATISTICS& counters,
                      const AddlHbaStatistics& adapterCounters);

// Reads whether the port uses forward error correction: *fecState becomes 1 if it is enabled, 0 if it is disabled, and
// -1 if this is unknown.
RM_STATUS getAddlPortAttributesSLI4(const HBA_NAME* port, HBA_HANDLE handle, int32_t* fecState, const void* unused,
                                    int unused2);
