#include "rmapi/cna/mal/MalPort.h"

#include "rmapi/cna/CnaRecords.h"
#include "rmapi/cna/mal/MalActions.h"

// ---- State

RM_STATUS MAL_GetGroup_PortDiscoveryAndConfiguration(int32_t port, MAL_PortProperties* properties)
{
    // Each member receives the property that has the same name.
    return readProperties(MalNode(port),
                          {{MAL_TEXTS,
                            {MEMBERS(properties, PhysicalLinkStatus, PortName, FCoEWWPN, InterfaceType, FCoELinkSpeed)},
                            MAL_IGNORE_FAILURE},
                           {MAL_FLAGS, {MEMBERS(properties, PortState, BeaconState)}, MAL_IGNORE_FAILURE},
                           {MAL_INTEGERS, {MEMBERS(properties, PortNumber)}, MAL_IGNORE_FAILURE},
                           {MAL_HEX, {MEMBERS(properties, PHYType)}, MAL_IGNORE_FAILURE}});
}

RM_STATUS MAL_Dump_Transceiver(int32_t port, const char* page, uint32_t words[MAL_TRANSCEIVER_WORDS])
{
    std::string text;
    if (const RM_STATUS failed = MalAction(MalNode(port), "DumpTransceiverData").runAndReadResultText({page}, text))
        return failed;
    parseHexNumberList(text, words, MAL_TRANSCEIVER_WORDS);
    return RM_STATUS_OK;
}

RM_STATUS MAL_GetPortPhysicalProperties(int32_t port, MAL_PortProperties* properties)
{
    MAL_GetGroup_PortDiscoveryAndConfiguration(port, properties);  // always returns RM_STATUS_OK
    if (const RM_STATUS failed = MAL_Dump_Transceiver(port, "A0", properties->pageA0))
        return failed;
    return MAL_Dump_Transceiver(port, "A2", properties->pageA2);
}

RM_STATUS MAL_GetPhysicalLinkStatus(int32_t tag, char link[MAL_TEXT_SIZE], int32_t* state)
{
    const MalNode port(tag);
    readProperties(port, {{MAL_TEXTS, {{"PhysicalLinkStatus", link, MAL_TEXT_SIZE}}}});
    std::string word;  // remains empty if the state cannot be read
    const RM_STATUS status = port.get("PortState", word);
    if (equalsAnyIgnoringCase(word, {"disabled"}))
        *state = MAL_DISABLED;
    else if (equalsAnyIgnoringCase(word, {"enabled"}))
        *state = MAL_ENABLED;
    else if (equalsAnyIgnoringCase(word, {"Not Supported", "NA", "N/A", ""}))
        *state = MAL_STATE_UNKNOWN;
    else
        return RM_STATUS_ERROR_MAL;
    return status;  // a failure if the state could not be read
}

RM_STATUS MAL_SetPortPhysicalProperties(int32_t tag, const MAL_PortSettings* settings)
{
    constexpr int32_t BEACON_SECONDS = 60;
    constexpr int32_t OTHER_BEACON_ACTIVE = 236;  // recorded by the service if the beacon of another port is on
    const MalNode port(tag);
    if (settings->PortState == MAL_ENABLED || settings->PortState == MAL_DISABLED)
        if (const RM_STATUS failed = writeFlagProperties(port, MAL_ENABLED_DISABLED, {MEMBERS(settings, PortState)}))
            return failed;

    // The parameters of the action "Beacon" are the duration in seconds, an interval, and the new state.
    if (settings->Beacon == MAL_ENABLED)
        return MalAction(port, "Beacon")
            .run({BEACON_SECONDS, "0", "Enabled"}, {.codes = {{OTHER_BEACON_ACTIVE, RM_STATUS_ERROR_BEACON_ONE_PORT}},
                                                    .fallbackStatus = RM_STATUS_ERROR_MAL});
    if (settings->Beacon == MAL_DISABLED)
        return MalAction(port, "Beacon").run({"0", "0", "Disabled"});
    return RM_STATUS_OK;
}

// ---- Speed

static constexpr struct {
    int mode;
    const char* name;
} SPEED_MODES[] = {{PHY_SPEED_DEFAULT, "Default"}, {PHY_SPEED_AUTO, "Auto-Negotiate"}, {PHY_SPEED_FORCE, "Force"}};

// The codes that the service records if the action "SetPortSpeed" fails. The status in each row also explains the code.
// With code 240, the action counts as a success.
static const MalFailureRule SPEED_FAILURES = {.codes = {{6, RM_STATUS_ERROR_PHY_VALUES},
                                                        {7, RM_STATUS_ERROR_PHY_VALUES},
                                                        {222, RM_STATUS_ERROR_SET_PORT_SPEED},
                                                        {223, RM_STATUS_ERROR_PHY_VALUES},
                                                        {224, RM_STATUS_ERROR_CABLE_LENGTH_REQUIRED},
                                                        {225, RM_STATUS_ERROR_SPEED_REQUIRED},
                                                        {226, RM_STATUS_ERROR_HW_NOT_SUPPORTED},
                                                        {229, RM_STATUS_ERROR_HW_NOT_SUPPORTED},
                                                        {240, RM_STATUS_OK},
                                                        {260, RM_STATUS_ERROR_PORT_SPEED_NOT_SUPPORTED}},
                                              .fallbackStatus = RM_STATUS_ERROR_MAL};

RM_STATUS MAL_GetPhyPortSpeedSettings(int32_t port, MalPhySpeedSettings* settings)
{
    char mode[MAL_TEXT_SIZE] = "";
    settings->ConfiguredSpeed[0] = '\0';  // an old text must not be checked below if the read fails
    const RM_STATUS status = readProperties(
        MalNode(port),
        {{MAL_TEXTS, {MEMBERS(settings, ANSpeedsSupported, ForceSpeedsSupported, ConfiguredSpeed), {"Mode", mode}}},
         {MAL_INTEGERS, {MEMBERS(settings, DACCableLength)}}});
    if (equalsAnyIgnoringCase(settings->ConfiguredSpeed, {"n/a"}))
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    for (const auto& speedMode : SPEED_MODES)
        if (equalsAnyIgnoringCase(mode, {speedMode.name}))
            settings->mode = speedMode.mode;
    return status;
}

RM_STATUS MAL_SetPhyPortSpeedSettings(int32_t port, const char* speed, int mode, int8_t cableLength)
{
    const MalAction action(MalNode(port), "SetPortSpeed");
    if (action.status())
        return action.status();
    // Find the name that the service uses for this mode.
    for (const auto& speedMode : SPEED_MODES)
        if (speedMode.mode == mode)
            return action.run({passArgumentIf(speed && *speed, speed), speedMode.name,
                               passArgumentIf(cableLength >= 0, int32_t{cableLength})},
                              SPEED_FAILURES);
    return RM_STATUS_ERROR_INVALID_ARG;
}

RM_STATUS MAL_GetTxThrottle(int32_t port, int32_t* value)
{
    return readProperties(MalNode(port), {{MAL_INTEGERS, {{"TxThrottle", *value}}}});
}

RM_STATUS MAL_SetTxThrottle(int32_t port, int32_t value)
{
    return MalNode(port).set("TxThrottle", std::to_string(value));
}

// ---- VN-tags

RM_STATUS MAL_GetVNTagState(int32_t port, int32_t* enabled)
{
    std::string state;
    if (MalNode(port).get("VNTagState", state) != RM_STATUS_OK)
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;  // ports without VN-tags do not have this property
    *enabled = equalsAnyIgnoringCase(state, {"enabled"});
    return RM_STATUS_OK;
}

RM_STATUS MAL_SetVNTagState(int32_t port, int32_t enable)
{
    int32_t enabled = 0;
    if (const RM_STATUS failed = MAL_GetVNTagState(port, &enabled))
        return failed;
    if (const RM_STATUS failed = MalNode(port).set("VNTagState", MAL_ENABLED_DISABLED.wordFor(enable)))
        return failed;
    const bool wasAlreadySet = enabled == (enable != 0);
    return wasAlreadySet ? RM_STATUS_OK : RM_STATUS_ERROR_REBOOT_REQUIRED;
}

// Passes a file with settings for VN-tags to the profile of a PCI function.
RM_STATUS MAL_VNTagConfigProvisionInfo(int32_t tag, int32_t function, const char* configuration)
{
    constexpr char PROFILE[] = "VNTagProfile";
    const MalNode port(tag);
    std::vector<uint32_t> numbers;
    if (const RM_STATUS failed = port.listChildNumbers(PROFILE, numbers))
        return failed;
    for (const uint32_t number : numbers) {
        const MalNode profile = port.findChildByNumber(PROFILE, number);
        if (profile.status())
            continue;  // the service lists this profile, but cannot find it; try the next one
        int32_t profileFunction = 0;
        if (const RM_STATUS failed = readProperties(profile, {{MAL_INTEGERS, {{"FunctionNumber", profileFunction}}}}))
            return failed;
        if (profileFunction == function)
            return MalAction(profile, "ConfigureProvisionInfo").run({configuration}, MAL_IGNORE_FAILURE_WITHOUT_CODE);
    }
    return numbers.empty() ? RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED : RM_STATUS_ERROR_MAL;
}
