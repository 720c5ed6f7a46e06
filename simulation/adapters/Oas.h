// The LUNs with priority (optimised access storage, OAS). The driver has two lists of them. When it is loaded, the
// configured list replaces the current list.
#pragma once

#include "rmapi/adapters/commands/Kdl.h"
#include "simulation/adapters/Store.h"

namespace sim {

inline constexpr size_t MAX_OAS_ENTRIES = 1024;

struct OasSetting {
    uint8_t isListed;
    uint8_t state;
    uint8_t priority;
};

struct OasEntry {
    HBA_NAME initiator, target;
    uint64_t lun;
    OasSetting settings[2];  // the index is KDL_OAS_CURRENT or KDL_OAS_CONFIGURED
};

struct OasRecord {
    uint32_t count;
    OasEntry entries[MAX_OAS_ENTRIES];
};

// Returns the LUNs for which optimised access storage (OAS) was enabled or disabled. Keep the port locked while you use
// the record.
OasRecord& getOasRecord(const Port& port);

}  // namespace sim
