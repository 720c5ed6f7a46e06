// The commands of the test console that list the tags of nodes, and that read and change controllers, ports, PCI
// functions and channels.
#include "common/Log.h"
#include "rmapi/cna/channels/MalChannels.h"
#include "rmapi/cna/console/Listing.h"
#include "rmapi/cna/console/Routines.h"
#include "rmapi/cna/mal/MalNic.h"
#include "rmapi/cna/mal/MalPersonality.h"
#include "rmapi/cna/mal/MalPort.h"
#include "rmapi/cna/mal/TagList.h"

// ---- Lists of nodes

// Prints a title and the tags that `enumerate` lists. makeTitle(count) returns the title; `count` is the number of
// tags.
template <typename MakeTitle, typename Enumerate, typename... Arguments>
static RM_STATUS printTagsWithTitle(MakeTitle makeTitle, Enumerate enumerate, Arguments... arguments)
{
    const TagList tags(enumerate, arguments...);
    if (tags.status)
        return tags.status;
    const auto count = uint32_t(tags.size());
    rm_printf("%s%s", makeTitle(count).c_str(), count ? "" : " No instances found\n");
    for (uint32_t i = 0; i < count; ++i)
        rm_printf(" Instance=%d, Tag=%d\n", i, tags[i]);
    return RM_STATUS_OK;
}

template <typename Enumerate, typename... Arguments>
static RM_STATUS printTags(const std::string& title, Enumerate enumerate, Arguments... arguments)
{
    return printTagsWithTitle([&](uint32_t /* count */) { return title; }, enumerate, arguments...);
}

// Returns the title for a kind of nodes. Returns an empty title for an unknown kind. This title is never printed,
// because the search for the nodes then fails.
static std::string chooseTitle(int kind, std::initializer_list<const char*> titles)
{
    return size_t(kind) < titles.size() ? titles.begin()[kind] : "";
}

// Prints the tags of all controllers.
RM_STATUS MALTST_EnumerateBandcores()
{
    return printTags("Band Cores:\n", MAL_EnumerateBandcores);
}

// Prints the tags of the ports or of the functions below a node. `kind` is a MalFunctionKind: the order of the titles
// is the order of its values.
RM_STATUS MALTST_EnumerateHba(int32_t tag, int kind)
{
    return printTags(chooseTitle(kind, {"PDisco ", "Nic Physical ", "iSCSI Physical ", "iSCSI Logical "}) + "HBAs:\n",
                     MAL_EnumerateHbas, tag, kind);
}

// Prints the tags of the targets of an iSCSI initiator.
RM_STATUS MALTST_EnumerateTargets(int32_t tag)
{
    return printTags("Targets:\n", MAL_EnumerateTargets, tag);
}

// Prints the tags of the discovery portals (SendTargets portals) of an iSCSI initiator.
RM_STATUS MALTST_EnumerateSendTargetPortals(int32_t tag)
{
    return printTags("SendTarget Portals:\n", MAL_EnumerateSendTargetPortals, tag);
}

// Prints the tags of the portals, the sessions or the LUNs of an iSCSI target. `part` is a MalTargetPart: the order of
// the titles is the order of its values.
RM_STATUS MALTST_EnumerateTargetSubGroup(int32_t tag, int part)
{
    return printTags(chooseTitle(part, {"Target Portals:\n", "Sessions:\n", "LUNs:\n"}), MAL_EnumerateTargetSubGroup,
                     tag, part);
}

// Prints the tags of the firmware modules that write to the log of a controller.
RM_STATUS MALTST_EnumerateExtFatModules(int32_t tag)
{
    return printTags("ExtFatModules:\n", MAL_EnumerateExtFatModules, tag);
}

// Prints the tags of the channels of a port.
RM_STATUS MALTST_EnumerateChannels(int32_t tag)
{
    return printTagsWithTitle([](uint32_t count) { return formatText("Number of Channels: %d\nChannels:\n", count); },
                              MAL_EnumerateChannels, tag);
}

// ---- Controllers

// Prints the properties of a controller. In the management service, the node of a controller has the type "Bandcore".
RM_STATUS MALTST_GetBandcoreProp(int32_t tag)
{
    MAL_ControllerProperties properties{};
    if (const RM_STATUS failed = MAL_GetBCProperties(tag, &properties))
        return failed;
    return Listing("Band Core Properties\n")
        .addSection("Base Properties", {{"ActiveFirmwareVer", properties.ActiveFirmwareVersion},
                                        MEMBERS(&properties, BIOSVersion, BootCodeVersion, Capabilities,
                                                ControllerStatus, Description, FirmwareStatus),
                                        {"FirmwareVerOnFlash", properties.FirmwareVersionOnFlash},
                                        MEMBERS(&properties, Manufacturer, ModelNumber, OEMSerialNumber),
                                        {"OnDieTemperature", properties.BandcoreOnDieTemperature}})
        .addSection("FAT Properties", {MEMBERS(&properties, FATDataValid)})
        .addSection("OEM Properties", {MEMBERS(&properties, DovoveSerialNumber),
                                       {"PersonalityMgmtWrd", formatText("%x", properties.PersonalityManagementWord)},
                                       MEMBERS(&properties, SerialNumber)})
        .addSection("NICCIM Properties", {MEMBERS(&properties, ControllerType),
                                          {"MaxSuppController", properties.MaxSupportedController},
                                          MEMBERS(&properties, PortControllerName, ProtocolSupported)})
        .print();
}

// The service does not report how many entries the event log has. So a listing of all entries stops at the first failed
// read, and returns its status.
RM_STATUS MALTST_GetEventLog(int32_t tag, int32_t selector)
{
    const char* title = "Event Log\n";
    RM_STATUS status = RM_STATUS_ERROR_INVALID_ARG;  // returned if `selector` is not the index of a possible entry
    for (uint32_t i = 0; i < MAL_MAX_INSTANCES; ++i) {
        if (!isSelected(selector, i))
            continue;
        MAL_EventLogEntry entry{};
        status = MAL_GetEventLogEntry(tag, i, &entry);
        if (status)
            break;
        Listing(title)
            .addSection(formatText("Entry = %d", i),
                        {MEMBERS(&entry, SequenceNumber, TimeStamp, Severity, Description, ErrorCode)})
            .print();
        title = "";  // print the title only before the first entry
    }
    return status;
}

// Prints the current, the configured and the available personalities of an adapter.
RM_STATUS MALTST_GetAdapterPersonalityInfo(int32_t tag)
{
    PersonalityProp properties{};
    if (const RM_STATUS failed = MAL_GetAdapterPersonalityInfo(tag, &properties))
        return failed;
    rm_printf("Adapter Personality Information\n");
    rm_printf("  Current Personality          = %s\n", copyFieldText(properties.current).c_str());
    rm_printf("  Configured Personality       = %s\n", copyFieldText(properties.configured).c_str());
    rm_printf("  # of Available Personalities = %d\n\n", properties.count);
    rm_printf("  Available Personalities:\n");
    for (uint32_t i = 0; i < properties.count; ++i)
        rm_printf("    Available Personality[%d] = %s\n", i, copyFieldText(properties.available[i]).c_str());
    return RM_STATUS_OK;
}

RM_STATUS MALTST_ChangeAdapterPersonality(int32_t tag, const char* name)
{
    if (!name)
        return RM_STATUS_ERROR_INVALID_ARG;
    // No personality has a longer name than PersonalityProp::current. So a name that is cut here is unknown to the
    // service, which refuses it.
    return MAL_ChangeAdapterPersonality(tag, std::string(name, strnlen(name, sizeof PersonalityProp::current)).c_str());
}

// ---- Ports

// Prints the properties of a physical port, and the data of its transceiver.
RM_STATUS MALTST_GetPortPhyProp(int32_t tag)
{
    // An asterisk after the name of a field shows that another command can change this field.
    MAL_PortProperties properties{};
    if (const RM_STATUS failed = MAL_GetPortPhysicalProperties(tag, &properties))
        return failed;
    Listing("Port Physical Properties\n")
        .addSection("Base Properties", {WITH_ASTERISK(&properties, BeaconState),
                                        MEMBERS(&properties, PhysicalLinkStatus, InterfaceType, PortName, PortNumber),
                                        WITH_ASTERISK(&properties, PortState)})
        .print();
    rm_printf("\n TransceiverPageA0");
    DumpBytesAscii(properties.pageA0, sizeof properties.pageA0);
    rm_printf("\n TransceiverPageA2");
    DumpBytesAscii(properties.pageA2, sizeof properties.pageA2);
    return RM_STATUS_OK;
}

RM_STATUS MALTST_SetPortPhyProp(int32_t tag, const char* name, const char* value)
{
    MAL_PortSettings settings;  // initially, all members say "do not change this setting"
    const RM_STATUS status =
        setMemberByName(name, value, {MEMBERS(&settings, PortState), {"BeaconState", settings.Beacon}});
    return status ? status : MAL_SetPortPhysicalProperties(tag, &settings);
}

// ---- Functions

static void addDriverAndPci(Listing& listing, const MAL_DriverGroup& driver, const MAL_PciGroup& pci)
{
    listing.addSection("Driver Properties", {MEMBERS(&driver, DriverName, DriverVersion)})
        .addSection("PCI Properties", {SHOWN_AS("0x%x", &pci, BusNumber), SHOWN_AS("0x%x", &pci, DeviceID),
                                       SHOWN_AS("0x%x", &pci, DeviceNumber), SHOWN_AS("0x%x", &pci, FunctionNumber),
                                       SHOWN_AS("0x%x", &pci, SubsysDeviceID), SHOWN_AS("0x%x", &pci, SubsysVendorID),
                                       SHOWN_AS("0x%x", &pci, VendorID)});
}

// Prints the properties of an iSCSI function, and its PCI configuration space.
RM_STATUS MALTST_GetiSCSIPhyProp(int32_t tag)
{
    MAL_IscsiPhysicalProperties properties{};
    if (const RM_STATUS failed = MAL_GetiSCSIPhysicalProperties(tag, &properties))
        return failed;
    Listing listing("iSCSI Physical HBA Properties\n");
    listing.addSection("Base Properties",
                       {MEMBERS(&properties, DefaultETO), WITH_ASTERISK(&properties, iSCSIBIOSEnable),
                        MEMBERS(&properties, LDTO, MaxCDBLength, PortNumber)});
    addDriverAndPci(listing, properties.driver, properties.pci);
    listing.addText("\n PCI Config Region").print();
    DumpBytes(properties.pciConfig, sizeof properties.pciConfig);
    return RM_STATUS_OK;
}

// Changes the setting iSCSIBIOSEnable, the only one of an iSCSI function that this command can change.
RM_STATUS MALTST_SetiSCSIPhyProp(int32_t tag, const char* name, const char* value)
{
    int32_t enable = 0;
    const RM_STATUS status = setMemberByName(name, value, {{"iSCSIBIOSEnable", enable}});
    return status ? status : MAL_SetiSCSIPhysicalProperties(tag, &enable);
}

// Prints the properties of a NIC function, and its PCI configuration space.
RM_STATUS MALTST_GetNicPhyProp(int32_t tag)
{
    MAL_NicPhysicalProperties properties{};
    if (const RM_STATUS failed = MAL_GetNicPhysicalProperties(tag, &properties))
        return failed;
    Listing listing("NIC Physical HBA Properties\n");
    listing
        .addSection("Base Properties",
                    {MEMBERS(&properties, IfName), WITH_ASTERISK(&properties, MACAddress),
                     MEMBERS(&properties, PermanentMACAddress, LogicalLinkStatus),
                     WITH_ASTERISK(&properties, MinBitsPerSecond), WITH_ASTERISK(&properties, MaxBitsPerSecond),
                     MEMBERS(&properties, MaxMTUSize, MTUSize, PortNumber, PortSpeed)})
        .addSection("CIM Properties",
                    {MEMBERS(&properties.cim, Capabilities, EnabledCapabilities, AddressOrigin, IPProtocolEndPointName,
                             IPProtocolIfType, IPv4Address, SubnetMask, LinkTechnology, ProtocolIfType)});
    addDriverAndPci(listing, properties.driver, properties.pci);
    listing.addText(" PCI Config Region\n").print();
    DumpBytes(properties.pciConfig, sizeof properties.pciConfig);
    return RM_STATUS_OK;
}

RM_STATUS MALTST_SetNicPhyProp(int32_t tag, const char* name, const char* value)
{
    MAL_NicPhysicalSettings settings;  // initially, all members say "do not change this setting"
    const RM_STATUS status = setMemberByName(name, value, {{"MacAddress", settings.MACAddress}});
    return status ? status : MAL_SetNicPhysicalProperties(tag, &settings);
}

// ---- Channels

static constexpr char CHANNEL_TITLE[] = "Channel Management Channel Properties\n";

static Listing& addChannel(Listing& listing, const MalChannelInfo& channel)
{
    return listing.addFields(
        // This is the longest name, so it sets the width of the column. The space after it belongs to the format of
        // this listing.
        {{"FunctionNumber ", int32_t(channel.FunctionNumber)},
         {"MacAddress", channel.MACAddress},
         {"Max Bandwidth", channel.MaxBandwidth},
         {"Min Bandwidth", channel.MinBandwidth},
         {"Port Type", channel.Type},
         {"State", channel.LogicalLinkState},
         MEMBERS(&channel, LPVID, OuterVLANID),
         {"VNICName", channel.vNICName}});
}

// Prints the channel modes of an adapter.
RM_STATUS MALTST_CM_GetChannelMgmtCnaInfo(int32_t tag)
{
    MalChannelMgmtCnaInfo info{};
    if (const RM_STATUS failed = MAL_GetChannelMgmtCnaInfo(tag, &info))
        return failed;
    return Listing("Channel Management CNA Properties\n")
        .addFields({MEMBERS(&info, CurrentManagementType, ConfiguredManagementType)})
        .addText(formatText("  SupportedMCTypes  = %s\n", info.SupportedMCTypes))
        .print();
}

// Prints the settings of a channel.
RM_STATUS MALTST_CM_GetChannelMgmtChannelInfo(int32_t tag)
{
    MalChannelInfo channel{};
    if (const RM_STATUS failed = MAL_GetChannelMgmtChannelInfo(tag, &channel))
        return failed;
    Listing listing(CHANNEL_TITLE);
    return addChannel(listing, channel).print();
}

// Prints the settings of the first channels of a port.
RM_STATUS MALTST_CM_GetChannelMgmtPortInfo(int32_t tag)
{
    constexpr int PRINTED_CHANNELS = 4;  // always four: a channel that the port does not have is printed with zeros
    MalChannelInfo channels[MAL_MAX_CHANNELS] = {};
    if (const RM_STATUS failed = MAL_GetChannelMgmtPortInfo(tag, channels))
        return failed;
    Listing listing(CHANNEL_TITLE);
    for (int i = 0; i < PRINTED_CHANNELS; ++i)
        addChannel(listing.addText(formatText("Instance=%d\n", i)), channels[i]);
    return listing.print();
}

// Changes the channel mode of an adapter.
RM_STATUS MALTST_CM_SetChannelMgmtCnaInfo(int32_t tag, const char* name, const char* value)
{
    auto info = createRecordThatChangesNothing<MalChannelMgmtCnaInfo>();
    const RM_STATUS status = setMemberByName(name, value, {MEMBERS(&info, ConfiguredManagementType)});
    return status ? status : MAL_SetChannelMgmtCnaInfo(tag, &info);
}

// Not supported: the console cannot change the settings of a channel. So this command always returns RM_STATUS_ERROR.
RM_STATUS MALTST_CM_SetChannelMgmtChannelInfo(int32_t, const char*, const char*)
{
    return RM_STATUS_ERROR;
}
