// Where the natives of channels and profiles get and put their records: the management library has them, or in demo
// mode a table of invented adapters.
#pragma once

#include "RmProfiles.h"
#include "jni/support/JniSupport.h"
#include "jni/support/JniSupportRoom.h"

// Those of one port and its adapter. The calls are as the library's.
class CnaRecords {
public:
    virtual ~CnaRecords() = default;

    virtual RM_STATUS readMode(RM_CHANNEL_CNA_INFO& mode) = 0;
    virtual RM_STATUS readChannels(RM_CHANNEL_PORT_INFO& channels) = 0;
    virtual RM_STATUS writeChannels(const RM_CHANNEL_PORT_INFO& channels) = 0;

    virtual void updateSriovFlags() {}  // in the flags of the configured profile; the library does so at each read
    virtual RM_STATUS readConfig(RM_ADAPTER_CONFIG_INFO& config) = 0;
    virtual RM_STATUS writeConfig(RM_ADAPTER_CONFIG_INFO& config) = 0;
    virtual RM_STATUS restoreConfig() = 0;
    virtual RM_STATUS setFunctionCount(int32_t count) = 0;
    virtual RM_STATUS listProfiles(RM_PROFILE_LIST* list) = 0;
};

std::unique_ptr<CnaRecords> createCnaRecords(const PortAddress& address);
std::unique_ptr<CnaRecords> createCnaRecords(Java& java, jobject host, jobject port);  // for natives that also ask for Mac
std::unique_ptr<CnaRecords> createDemoRecords(HBA_NAME port);                          // none before demo mode

template <typename Profile>
auto getUsedPorts(Profile& profile)
{
    return getUsedEntries(profile.PortList.Port, profile.PortList.count);
}
template <typename Port>
auto getUsedFunctions(Port& port)
{
    return getUsedEntries(port.funcConfig.Function, port.functionCount);
}

// As the front end carries it in a Wwn: with two zeros behind it.
HBA_NAME paddedMac(const uint8_t (&mac)[6]);

// The numbers among the flags of a profile: PROFILE_MAX_FUNCTIONS and PROFILE_IPL_MAX_FUNCTIONS.
uint32_t getProfileField(const RM_PROFILE_CONFIG& profile, uint32_t mask);
void setProfileField(RM_PROFILE_CONFIG& profile, uint32_t mask, uint32_t number);  // as many of its bits as fit
