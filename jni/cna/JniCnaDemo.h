// Demo mode lets the front end show and edit converged adapters on a machine that has none. Each invented adapter is
// the records that the management library would give for it.
#pragma once

#include <array>

#include "RmProfiles.h"

struct MockAdapterRecord {
    RM_CHANNEL_CNA_INFO cnaInfo;
    RM_CHANNEL_PORT_INFO portInfo[4];  // as the ports of the configured profile, of which there are no more
    RM_ADAPTER_CONFIG_INFO portConfig;
    struct {
        uint32_t activeProfile, configuredProfile, count;
        RM_PROFILE_ENTRY entries[32];
    } profiles;
};

using MockAdapterList = std::array<MockAdapterRecord, 16>;

// The first 13 get their adapters, the others have no ports.
void initializeMockMorvaneStructures(MockAdapterList& adapters);
