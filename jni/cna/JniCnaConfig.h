// Gives the natives for channels and profiles access to the settings of a converged adapter, or of a demo adapter (see
// JniCnaDemo.h).
#pragma once

#include "RmProfiles.h"
#include "jni/support/JniSupport.h"
#include "jni/support/JniSupportFetch.h"

// Reads and writes the settings of one port and of its adapter. LibrarySettings in JniCnaConfig.cpp shows which library
// function belongs to each method.
class CnaSettings {
public:
    virtual ~CnaSettings() = default;

    virtual RM_STATUS readMode(RM_CHANNEL_CNA_INFO& mode) = 0;
    virtual RM_STATUS readChannels(RM_CHANNEL_PORT_INFO& channels) = 0;
    virtual RM_STATUS writeChannels(const RM_CHANNEL_PORT_INFO& channels) = 0;

    // Updates the SR-IOV flags of the configured profile from the flags of its functions. Only demo mode needs this
    // method, because the management library updates the flags itself.
    virtual void updateSriovFlags() {}
    virtual RM_STATUS readConfig(RM_ADAPTER_CONFIG_INFO& config) = 0;
    virtual RM_STATUS writeConfig(RM_ADAPTER_CONFIG_INFO& config) = 0;
    virtual RM_STATUS restoreDefaultConfig() = 0;
    virtual RM_STATUS setFunctionCount(int32_t count) = 0;
    virtual RM_STATUS listProfiles(RM_PROFILE_LIST* list) = 0;
};

// Returns an object that reads and writes the settings of a port. In demo mode, this port belongs to a demo adapter.
std::unique_ptr<CnaSettings> openCnaSettings(const PortAddress& address);
// Like openCnaSettings() above, but reads the address from Java objects. The native ends with an error if the Java
// class Mac has no getMacByte(): such a front end is not supported.
std::unique_ptr<CnaSettings> openCnaSettings(Java& java, jobject host, jobject port);
// Returns an object that reads and writes the settings of a port of the demo adapter that the front end has selected.
// Returns null if demo mode is not enabled.
std::unique_ptr<CnaSettings> openSettingsIfDemoMode(HBA_NAME port);

template <typename Profile>
auto getProfilePorts(Profile& profile)
{
    return getUsedEntries(profile.PortList.Port, profile.PortList.count);
}
template <typename Port>
auto getUsedFunctions(Port& port)
{
    return getUsedEntries(port.funcConfig.Function, port.functionCount);
}

// Returns the MAC address, followed by two zero bytes. Java stores MAC addresses in this form in a Wwn.
HBA_NAME convertMacToWwn(const uint8_t (&mac)[6]);

// These functions read and set a number in some bits of a profile's flags. `mask` is PROFILE_MAX_FUNCTIONS or
// PROFILE_IPL_MAX_FUNCTIONS. A number that is too large loses its upper bits.
uint32_t getNumberFromProfileFlags(const RM_PROFILE_CONFIG& profile, uint32_t mask);
void storeNumberInProfileFlags(RM_PROFILE_CONFIG& profile, uint32_t mask, uint32_t number);
