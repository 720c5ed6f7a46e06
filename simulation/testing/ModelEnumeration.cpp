// Replaces rmapi/cna/model/CnaEnumeration.cpp in tests. Creates the adapters, ports and NIC functions that are in the
// tree of the simulated management service.
#include "rmapi/cna/mal/MalNic.h"
#include "rmapi/cna/mal/MalPhy.h"
#include "rmapi/cna/mal/MalPort.h"
#include "rmapi/cna/model/CnaAdapter.h"
#include "simulation/testing/ModelTest.h"

// Finds the converged adapters. "Bandcore" is the name that the management service uses for a controller.
void CRizCNAMgmt::InitBandcoreMgmt()
{
    m_bInit = true;
    uint32_t tags[MAL_MAX_INSTANCES];
    uint32_t count = MAL_MAX_INSTANCES;
    if (MAL_EnumerateBandcores(&count, tags) != RM_STATUS_OK)
        return;
    for (uint32_t i = 0; i < count; ++i) {
        CnaAdapter& adapter = *m_CnaAdapterList.emplace_back(std::make_unique<CnaAdapter>(tags[i], m_pLog.get(), this));
        if (readsControllersBeforePorts) {
            adapter.GetProps();
            // GetProps() has read the generation, but has not set m_bMorvane. The library sets m_bMorvane when it reads
            // the functions, but only if the generation is unknown.
            adapter.m_bGenerationKnown = false;
            adapter.m_LastPropsTime = 0;  // lets the next refresh read the properties again: a test may change them
        }
    }
}

// ---- Ports

static HBA_NAME parseWwn(std::string_view text)
{
    HBA_NAME name{};
    const std::vector<std::string> bytes = splitText(text, ":");
    for (size_t i = 0; i < bytes.size() && i < sizeof name.wwn; ++i)
        name.wwn[i] = uint8_t(malParseLeadingHex(bytes[i]));
    return name;
}

// Stores the properties of a 10GBASE-T port. The library expects each property at a fixed index of the array
// m_Properties.
static void copyTwistedPairPropertiesToPort(CnaPort& port, const Mal10GBaseTAttributes& phy,
                                            const Mal10GBaseTStatistics& counters)
{
    constexpr size_t ESTIMATED_LENGTH = 3, LINK_STATE = 5, AUTO_NEGOTIATION = 8, REMOTE_FAULT = 10, ALL_ATTRIBUTES = 12,
                     PLL_EVENTS = 30, LINK_UP_TIME = 31, EMI_EVENTS = 32, PHY_FRAMES = 34, CRC_ERRORS = 36;
    constexpr uint32_t IS_TWISTED_PAIR = 1;
    auto& words = port.m_Properties;
    words[PORT_WORD_FLAGS] = IS_TWISTED_PAIR;
    words[ESTIMATED_LENGTH] = phy.status.EstimatedLength;
    words[LINK_STATE] = phy.status.LinkState;
    words[AUTO_NEGOTIATION] = phy.status.AutoNegStatus;
    words[REMOTE_FAULT] = phy.status.RemoteFaultDetected;
    memcpy(&words[ALL_ATTRIBUTES], &phy, sizeof phy);  // also contains the four values above
    words[PLL_EVENTS] = counters.MDIPLLEventCounter;
    words[LINK_UP_TIME] = counters.MDI10GLinkupTimeCounter;
    words[EMI_EVENTS] = counters.EMI10GEventCounter;
    memcpy(&words[PHY_FRAMES], &counters.PHYFrameCounter, sizeof counters.PHYFrameCounter);
    words[CRC_ERRORS] = counters.MDICRC8Counter;
}

RM_STATUS CnaPort::GetProps()
{
    MAL_PortProperties properties{};
    MalPhySpeedSettings speeds{};
    Mal10GBaseTAttributes phy{};
    Mal10GBaseTStatistics counters{};
    // If one of the first two calls fails, its properties keep their default values.
    MAL_GetGroup_PortDiscoveryAndConfiguration(m_PortTag, &properties);
    MAL_GetPhyPortSpeedSettings(m_PortTag, &speeds);
    const bool isTwistedPair = std::string_view(properties.InterfaceType).starts_with("BASET") &&
                               MAL_10GBaseT_GetAttributes(m_PortTag, &phy) == RM_STATUS_OK &&
                               MAL_10GBaseT_GetStatistics(m_PortTag, &counters) == RM_STATUS_OK;

    const auto fields = lockFields(m_pAdapter);
    // These values identify the port, and do not change after the adapter has been initialized. In the tree of the
    // management service, the name of a port is a number, too.
    if (!m_pAdapter->m_bAdapterInit) {
        m_PortNumber = properties.PortNumber;
        m_PortNameText = properties.PortName;
        m_PortName = Convert::StringToInt32(m_PortNameText);
        m_FCoEWWPN = parseWwn(properties.FCoEWWPN);
    }
    m_PortState = properties.PortState;
    m_BeaconState = properties.BeaconState;
    m_InterfaceType = properties.InterfaceType;
    m_InterfaceKind = properties.PHYType;
    m_PhysicalLinkStatus = parseLinkStatus(properties.PhysicalLinkStatus);
    m_LinkSpeedText = properties.FCoELinkSpeed;
    m_SpeedTexts = {speeds.ANSpeedsSupported, speeds.ForceSpeedsSupported, speeds.ConfiguredSpeed};
    m_Properties[PORT_WORD_SPEED_MODE] = speeds.mode;
    m_Properties[PORT_WORD_CABLE_LENGTH] = speeds.DACCableLength;
    if (isTwistedPair)
        copyTwistedPairPropertiesToPort(*this, phy, counters);
    return RM_STATUS_OK;
}

// ---- NIC functions

RM_STATUS NIC::GetProps(bool)
{
    MAL_NicPhysicalProperties nic{};
    MAL_GetNicPhysicalProperties(m_PhysicalTag, &nic);
    if (!Convert::isValidMACAddress(nic.MACAddress))
        return RM_STATUS_ERROR_MAL;  // an invalid address means that the service has not replied

    const auto fields = lockFields(m_pAdapter);
    // CnaAdapter::Init() needs this number to find the port of the function. Afterwards, the number does not change.
    if (!m_pAdapter->m_bAdapterInit)
        m_PortNumber = nic.PortNumber;
    CopyPciDriverAndVnicFrom(nic.pci, nic.pciConfig, nic.driver, nic.vnic);
    CopyMacAddressesFrom(nic.MACAddress, nic.PermanentMACAddress);
    m_LogicalLinkStatus = parseLinkStatus(nic.LogicalLinkStatus);
    m_MaxMTUSize = nic.MaxMTUSize;
    m_CurrentMTUSize = nic.MTUSize;
    m_IfName = nic.IfName;
    m_PortSpeedText = formatLinkSpeed(nic.PortSpeed).value_or(MAL_NOT_AVAILABLE);
    m_MinBitsPerSec = nic.MinBitsPerSecond;
    m_MaxBitsPerSec = nic.MaxBitsPerSecond;
    m_SRIOVEnable = nic.SRIOVState;
    m_VEPAState = nic.VEPAState;
    m_RoCEEnabled = nic.IsRoCEEnabled;
    m_AvailNetBootTypes = nic.boot.AvailableNetworkBootMethods;
    m_NetworkBootType = nic.boot.NetworkBootMethod;
    m_NetworkBootState = nic.boot.NetworkBootState;
    const MAL_CimGroup& cim = nic.cim;
    m_NicTexts = {formatIpv4Address(cim.SubnetMask),
                  formatIpv4Address(cim.GateWay),
                  formatIpv4Address(cim.IPv4Address),
                  cim.AddressOrigin,
                  cim.IPProtocolEndPointName,
                  cim.IPProtocolIfType,
                  cim.Capabilities,
                  cim.EnabledCapabilities,
                  cim.LinkTechnology,
                  cim.ProtocolIfType,
                  cim.IPv6Address.text,
                  cim.IPv6Gateway.text};
    return RM_STATUS_OK;
}
