// The commands of the test console for data centre bridging (DCB).
#include "rmapi/cna/console/Listing.h"
#include "rmapi/cna/console/Routines.h"

// ---- LLDP and DCBX

// Prints the LLDP settings of a port.
RM_STATUS MALTST_GetLldpProp(int32_t tag)
{
    // An asterisk after the name of a field shows that another command can change this field.
    MalLldpProps lldp{};
    if (const RM_STATUS failed = MAL_GetLldpProperties(tag, &lldp))
        return failed;
    return Listing("LLDP Properties\n")
        .addFields({WITH_ASTERISK(&lldp, PortDescriptionTLV), WITH_ASTERISK(&lldp, RxState),
                    WITH_ASTERISK(&lldp, SystemCapabilitiesTLV), WITH_ASTERISK(&lldp, SystemDescriptionTLV),
                    WITH_ASTERISK(&lldp, SystemNameTLV), WITH_ASTERISK(&lldp, TxState)})
        .print();
}

RM_STATUS MALTST_SetLldpProp(int32_t tag, const char* name, const char* value)
{
    auto lldp = createRecordThatChangesNothing<MalLldpProps>();
    const RM_STATUS status = setMemberByName(name, value,
                                             {MEMBERS(&lldp, PortDescriptionTLV, RxState, SystemCapabilitiesTLV,
                                                      SystemDescriptionTLV, SystemNameTLV, TxState)});
    return status ? status : MAL_SetLldpProperties(tag, &lldp);
}

// Prints the DCBX settings of a port.
RM_STATUS MALTST_GetDcbxProp(int32_t tag)
{
    MalDcbxPortVars dcbx{};
    if (const RM_STATUS failed = MAL_GetDcbxPortVars(tag, &dcbx))
        return failed;
    return Listing("DCBX PortVars\n")
        .addFields({WITH_ASTERISK(&dcbx, DCBXMode), WITH_ASTERISK(&dcbx, DCBXState),
                    MEMBERS(&dcbx, MaxVersion, OperatingVersion)})
        .print();
}

RM_STATUS MALTST_SetDcbxProp(int32_t tag, const char* name, const char* value)
{
    auto dcbx = createRecordThatChangesNothing<MalDcbxPortVars>();
    const RM_STATUS status = setMemberByName(name, value, {MEMBERS(&dcbx, DCBXState, DCBXMode)});
    return status ? status : MAL_SetDcbxPortVars(tag, &dcbx);
}

// ---- Priority flow control (PFC) and priority groups

// Adds the flags of the administrator. The asterisk shows that other commands can change them.
static Listing& addDcbFlags(Listing& listing, const MalDcbAdminFlags& flags)
{
    return listing.addSection("Administrator", {WITH_ASTERISK(&flags, Willing), WITH_ASTERISK(&flags, Advertise),
                                                WITH_ASTERISK(&flags, Enabled)});
}

static Listing& addDcbFlags(Listing& listing, const MalDcbOperationalFlags& flags)
{
    return listing.addSection("Operational", {MEMBERS(&flags, Synced, Error), {"OpMode", flags.OperationalMode}});
}

static RM_STATUS setDcbFlag(MalDcbAdminFlags& flags, const char* name, const char* value)
{
    return setMemberByName(name, value, {MEMBERS(&flags, Advertise, Enabled, Willing)});
}

// Prints the settings of a port for priority flow control.
RM_STATUS MALTST_GetPfcProp(int32_t tag)
{
    MalPriorityFlowProps pfc{};
    if (const RM_STATUS failed = MAL_GetPfcProperties(tag, &pfc))
        return failed;
    // The asterisk after "PriorityBitMap" shows that another command can change this field.
    Listing listing("PFC Properties\n");
    addDcbFlags(listing, pfc.admin.flags)
        .addFields({{"PriorityBitMap*", formatText("0x%02x", pfc.admin.PriorityBitMap)}});
    addDcbFlags(listing, pfc.operational.flags).addFields({SHOWN_AS("0x%02x", &pfc.operational, PriorityBitMap)});
    return listing.print();
}

RM_STATUS MALTST_SetPfcProp(int32_t tag, const char* name, const char* value)
{
    // Only the member with this name gets a new value. The service keeps all other settings.
    auto pfc = createRecordThatChangesNothing<MalPriorityFlowProps>();
    const RM_STATUS status = setMemberByName(
        name, value, {MEMBERS(&pfc.admin.flags, Advertise, Enabled, Willing), MEMBERS(&pfc.admin, PriorityBitMap)});
    return status ? status : MAL_SetPfcProperties(tag, &pfc);
}

// Adds the flags and the selected groups to the listing. `mark` stands after the names of the fields: "*" if another
// command can change these fields, and otherwise an empty text.
template <typename Settings>
static void addDcbFlagsAndPriorityGroups(Listing& listing, const Settings& settings, int32_t selector, const char* mark)
{
    addDcbFlags(listing, settings.flags);
    for (uint32_t i = 0; i < MAL_PRIORITY_GROUPS; ++i)
        if (isSelected(selector, i))
            listing.addText(formatText("  PG %d: PriorityMembership%s = 0x%02x, Bandwidth%s = %d\n", i, mark,
                                       settings.groups[i].PriorityMembership, mark, settings.groups[i].Bandwidth));
}

// Prints the flags for the priority groups of a port. Also prints the group with the number `selector`, or all groups
// if `selector` is -1.
RM_STATUS MALTST_GetPGProp(int32_t tag, int32_t selector)
{
    MalPgProps groups{};
    if (const RM_STATUS failed = MAL_GetPGProperties(tag, &groups))
        return failed;
    // The asterisk marks the fields that other commands can change.
    Listing listing("PG Properties\n");
    addDcbFlagsAndPriorityGroups(listing, groups.admin, selector, "*");
    addDcbFlagsAndPriorityGroups(listing, groups.operational, selector, "");
    return listing.print();
}

RM_STATUS MALTST_SetPGProp(int32_t tag, const char* name, const char* value)
{
    auto groups = createRecordThatChangesNothing<MalPgAdminProps>();
    const RM_STATUS status = setDcbFlag(groups.flags, name, value);
    return status ? status : MAL_SetPGProperties(tag, &groups);
}

// Writes the priorities or the bandwidth of one priority group. All other settings keep their values.
static RM_STATUS setFieldOfPriorityGroup(decltype(MAL_SetPGPriorities) write, int32_t tag, uint32_t group,
                                         int32_t MalPgEntry::*member, const char* value)
{
    if (group >= MAL_PRIORITY_GROUPS)
        return RM_STATUS_ERROR_ILLEGAL_INDEX;
    auto groups = createRecordThatChangesNothing<MalPgAdminProps>();
    groups.groups[group].*member = parseDecimal(value);
    return write(tag, &groups);
}

RM_STATUS MALTST_SetPGPriorities(int32_t tag, uint32_t group, const char* value)
{
    return setFieldOfPriorityGroup(MAL_SetPGPriorities, tag, group, &MalPgEntry::PriorityMembership, value);
}

RM_STATUS MALTST_SetPGBandwidths(int32_t tag, uint32_t group, const char* value)
{
    return setFieldOfPriorityGroup(MAL_SetPGBandwidths, tag, group, &MalPgEntry::Bandwidth, value);
}

// ---- Applications

// Prints the flags for the applications of a port, but not the applications. The asterisk marks the flags that another
// command can change.
RM_STATUS MALTST_GetAppTlvControlBits(int32_t tag)
{
    MalAppTlvProps applications{};
    if (const RM_STATUS failed = MAL_GetAppTlvProperties(tag, &applications))
        return failed;
    const MalDcbAdminFlags* adminFlags = &applications.admin.flags;
    const MalDcbOperationalFlags* operationalFlags = &applications.operational.flags;
    return Listing("Application TLV Control Bits\n")
        .addSection("Administrator", {WITH_ASTERISK(adminFlags, Advertise), WITH_ASTERISK(adminFlags, Enabled),
                                      WITH_ASTERISK(adminFlags, Willing)})
        .addSection("Operational",
                    {{"Enabled", operationalFlags->OperationalMode}, MEMBERS(operationalFlags, Error, Synced)})
        .print();
}

// Changes one of the flags for the applications of a port. An application is a protocol that has its own priorities,
// such as FCoE. The other flags keep their values.
RM_STATUS MALTST_SetAppTlvControlBit(int32_t tag, const char* name, const char* value)
{
    auto applications = createRecordThatChangesNothing<MalAppTlvProps>();
    const RM_STATUS status = setDcbFlag(applications.admin.flags, name, value);
    return status ? status : MAL_SetAppTlvProperties(tag, &applications);
}

static void addDcbApplications(Listing& listing, const MalAppTlvEntry* entries, int32_t selector)
{
    for (uint32_t i = 0; i < MAL_MAX_APP_TLVS; ++i)
        if (isSelected(selector, i))
            listing.addSection(
                formatText("Entry %d", i),
                {SHOWN_AS("0x%x", &entries[i], ProtocolSelector), SHOWN_AS("0x%x", &entries[i], ProtocolID),
                 SHOWN_AS("0x%x", &entries[i], PriorityBitMap), SHOWN_AS("0x%x", &entries[i], OUI)},
                SUBSECTION_INDENT);
}

// Prints one application of a port, or all applications if `selector` is -1.
RM_STATUS MALTST_GetAppTlv(int32_t tag, int32_t selector)
{
    MalAppTlvProps applications{};
    if (const RM_STATUS failed = MAL_GetAppTlvProperties(tag, &applications))
        return failed;
    Listing listing("Application TLV Entries\n");
    addDcbApplications(listing.addText(" Administrator\n"), applications.admin.entries, selector);
    addDcbApplications(listing.addText(" Operational\n"), applications.operational.entries, selector);
    return listing.print();
}

RM_STATUS MALTST_AddAppTlv(int32_t tag, int32_t selector, int32_t protocol, int32_t priorities, int32_t oui)
{
    const MalAppTlvAdd application = {selector, protocol, priorities, oui};
    return MAL_AddAppTlv(tag, &application);
}
