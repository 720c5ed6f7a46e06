// Demo mode lets the front end show and edit converged adapters that do not exist. A demo adapter consists only of the
// records that the management library would return.
#pragma once

#include <array>

#include "RmProfiles.h"

struct MockAdapterRecord {
    RM_CHANNEL_CNA_INFO cnaInfo;
    RM_CHANNEL_PORT_INFO portInfo[4];  // the channels of each port; `portConfig` lists the ports in the same order
    RM_ADAPTER_CONFIG_INFO portConfig;
    struct {
        uint32_t activeProfile, configuredProfile, count;
        RM_PROFILE_ENTRY entries[32];
    } profiles;
};

using MockAdapterList = std::array<MockAdapterRecord, 16>;

// Fills the table with 13 demo adapters. The last three entries are not used: they have no ports.
void initializeMockMorvaneStructures(MockAdapterList& adapters);
