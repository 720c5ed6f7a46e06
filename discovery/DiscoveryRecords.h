// These functions fill the records of hbadisc.h with data from the lists of discovery.
#pragma once

#include "discovery/HbaList.h"

void FillInHbaDiscoveryInfo(hba_discovery_info* record, const CHbaEntry& port);
void FillInHbaDiscoveryInfoV2(hba_discovery_info_V2* record, const CHbaEntry& port);
void FillInHbaDiscoveryInfoV3(hba_discovery_info_V3* record, const CHbaEntry& port);
void FillInSystemDiscoveryInfo(system_discovery_info* record, const CSystemEntry& host);
