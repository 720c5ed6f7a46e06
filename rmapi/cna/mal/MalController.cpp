#include "rmapi/cna/mal/MalController.h"

#include "rmapi/cna/mal/MalActions.h"

// ---- Properties

int MAL_isControllerAlive(int32_t controller)
{
    // If the state cannot be read, the text is empty, and the controller counts as alive.
    std::string state;
    MalNode(controller).get("ControllerStatus", state);
    return !equalsAnyIgnoringCase(state, {"Dead"});
}

// Makes a list of texts. If one of them cannot be read, all texts of the list that are empty become "Not Available".
static MalRowList makeTextPropertyList(std::initializer_list<MalRow> rows)
{
    return {MAL_TEXTS, rows, MAL_STOP_IF_BUSY, MAL_NOT_AVAILABLE_IF_EMPTY};
}

static RM_STATUS readPropertiesOfControllerNode(const MalNode& controller, MAL_ControllerProperties* properties)
{
    // These four lists of texts must remain separate: if a text cannot be read, the empty texts of the same list become
    // "Not Available" (see makeTextPropertyList()).
    const RM_STATUS status = readProperties(
        controller, {makeTextPropertyList(
                         {MEMBERS(properties, ActiveFirmwareVersion, BIOSVersion, BootCodeVersion, Capabilities,
                                  ControllerStatus, Description, FirmwareStatus, FirmwareVersionOnFlash, Manufacturer,
                                  ModelNumber, SerialNumber, PHYFirmwareVersion, PHYConfigurationId)}),
                     {MAL_INTEGERS, {MEMBERS(properties, BandcoreOnDieTemperature)}, MAL_STOP_IF_BUSY},
                     makeTextPropertyList({MEMBERS(properties, IPLFileName, FCoEUniversalVersion, FCoEx86BIOSVersion,
                                                   FCoEEFIVersion, FCoEFCODEVersion, UEFIBIOSVersion, UEFINICVersion,
                                                   UEFIFCODEVersion, UEFISCSIVersion, PXEBIOSVersion)}),
                     makeTextPropertyList({MEMBERS(properties, PCIExpressLinkSpeed, PCIExpressBusWidth)}),
                     makeTextPropertyList({MEMBERS(properties, FFVName)})});
    properties->BandcoreOnDieTemperature &= 0xFF;  // only the low byte contains the temperature
    return status;
}

// Like readProperties(), but returns RM_STATUS_OK if the node does not exist. The members then keep their values.
static RM_STATUS readPropertiesIfNodeExists(const MalNode& node, std::initializer_list<MalRowList> lists)
{
    return node.status() ? RM_STATUS_OK : readProperties(node, lists);
}

// "BC" stands for "Bandcore", which is the service's name for a controller. The function only fails if the controller
// is busy.
RM_STATUS MAL_GetBCProperties(int32_t tag, MAL_ControllerProperties* properties)
{
    const MalNode controller(tag);
    if (const RM_STATUS busy = readPropertiesOfControllerNode(controller, properties))
        return busy;
    if (const RM_STATUS busy = readPropertiesIfNodeExists(
            controller / "OEM",
            {{MAL_HEX, {MEMBERS(properties, PersonalityManagementWord)}, MAL_STOP_IF_BUSY},
             {MAL_TEXTS, {MEMBERS(properties, OEMSerialNumber, DovoveSerialNumber)}, MAL_STOP_IF_BUSY}}))
        return busy;

    properties->FATDataValid = MAL_DISABLED;  // the default if the controller does not have the node
    if (const RM_STATUS busy = readPropertiesIfNodeExists(
            controller / "FATData", {{MAL_FLAGS, {MEMBERS(properties, FATDataValid)}, MAL_STOP_IF_BUSY}}))
        return busy;

    // Defaults for a controller without the node "NICCIM".
    properties->MaxSupportedController = 0;
    properties->ControllerType[0] = properties->PortControllerName[0] = properties->ProtocolSupported[0] = '\0';
    if (const RM_STATUS busy = readPropertiesIfNodeExists(
            controller / "NICCIM", {{MAL_INTEGERS, {MEMBERS(properties, MaxSupportedController)}, MAL_STOP_IF_BUSY},
                                    {MAL_TEXTS,
                                     {MEMBERS(properties, ControllerType, PortControllerName, ProtocolSupported)},
                                     MAL_STOP_IF_BUSY}}))
        return busy;

    // If this node is missing, readPropertiesOrDefaults() sets the text to "Not Available".
    properties->NCSIVersion[0] = '\0';
    return readPropertiesOrDefaults(controller / "NCSI", {makeTextPropertyList({MEMBERS(properties, NCSIVersion)})});
}

RM_STATUS MAL_SetDizaDebugLevel(uint32_t level)
{
    return MalNode(MAL_ROOT).set("DIZADebugLevel", std::to_string(level));
}

// ---- Event log

static RM_STATUS refreshEventLog(const MalNode& log)
{
    return MalAction(log, "RefreshEventLog").run();
}

RM_STATUS MAL_GetEventLogEntry(int32_t controller, uint32_t index, MAL_EventLogEntry* entry)
{
    const MalNode log = MalNode(controller) / "EventLog";
    // Before the first entry is read, the service must read the log from the controller again.
    if (const RM_STATUS failed = index == 0 ? refreshEventLog(log) : log.status())
        return failed;
    return readProperties(log.findChildByNumber("EventLogEntry", index),
                          {{MAL_TEXTS, {MEMBERS(entry, Severity, Description)}},
                           {MAL_INTEGERS, {MEMBERS(entry, SequenceNumber, TimeStamp, ErrorCode)}}});
}

RM_STATUS MAL_ClearEventLog(int32_t controller)
{
    // The service keeps a copy of the log. If this copy cannot be updated, the log is not cleared.
    const MalNode log = MalNode(controller) / "EventLog";
    if (const RM_STATUS failed = refreshEventLog(log))
        return failed;
    return MalAction(log, "ClearEventLog").run();
}

// ---- Data about failures

// Saves the controller's data about failures, which the service calls FAT data.
RM_STATUS MAL_GetFatData(int32_t controller, const char* path)
{
    // If the service does not report whether there are such data, try to retrieve them.
    const MalNode data = MalNode(controller) / "FATData";
    int32_t valid = MAL_STATE_UNKNOWN;
    if (readProperties(data, {{MAL_FLAGS, {{"FATDataValid", valid}}}}) == RM_STATUS_OK && valid == MAL_DISABLED)
        return MAL_NO_FAT_DATA;
    return MalAction(data, "RetrieveFATData").run({path});
}

RM_STATUS MAL_ClearFatData(int32_t controller)
{
    return MalAction(MalNode(controller) / "FATData", "ClearFATData").run();
}

// ---- Firmware and configuration

RM_STATUS MAL_UpgradeFlash(int32_t node, const char* path)
{
    const MalAction upgrade(MalNode(node), "UpgradeFlashROM");
    if (upgrade.status())
        return upgrade.status();
    int32_t code = MAL_NO_CODE;
    const RM_STATUS status = upgrade.runAndReadStatusCode({path}, code);
    const bool hasSucceededWithoutCode = status == RM_STATUS_OK && code == MAL_NO_CODE;
    if (hasSucceededWithoutCode)
        return MAL_NO_UPGRADE_STATUS;
    // Return the service's own code: 0 for a successful update, or the reason of a failure. If the reason cannot be
    // read, it is MAL_NO_CODE.
    return RM_STATUS(code);
}

RM_STATUS MAL_ResetFactoryDefaults(int32_t node)
{
    // The action has a parameter that is not used. It must be marked as omitted, and not be an empty text.
    int32_t code = MAL_NO_CODE;
    const RM_STATUS status =
        MalAction(MalNode(node), "ResetFactoryDefaults").runAndReadStatusCode({omittedArgument()}, code);
    // After a failure, return the code, which says why the action has failed. The code is MAL_NO_CODE if it cannot be
    // read.
    return status == RM_STATUS_OK || code == MAL_NO_CODE ? status : RM_STATUS(code);
}

RM_STATUS MAL_EraseConfiguration(int32_t node)
{
    // The action has a parameter that is not used. It must be marked as omitted, and not be an empty text.
    return MalAction(MalNode(node), "EraseConfiguration").run({omittedArgument()});
}

// Runs the action that erases the configuration of a node. Its name, and whether it needs a parameter, depend on the
// kind of the node.
RM_STATUS MAL_EraseConfig(int32_t node, const char* action, uint8_t marker)
{
    constexpr RM_STATUS AT_NEXT_REBOOT = 55;  // the service returns this if it erases the settings later
    // `marker` is the only byte of the parameter. With 0xFF, the parameter is omitted (see MalArgument::ABSENT). With
    // 0, the parameter is an empty text.
    const std::string parameter(1, char(marker));
    // Keep the service's own status, because AT_NEXT_REBOOT would otherwise become RM_STATUS_ERROR_MAL.
    const RM_STATUS status = MalAction(MalNode(node), action).run({parameter}, {.keepServiceStatus = true});
    if (status == AT_NEXT_REBOOT)
        return RM_STATUS_ERROR_REBOOT_REQUIRED;
    return status == RM_STATUS_OK ? RM_STATUS_OK : RM_STATUS_ERROR_MAL;
}

// Runs a command on the command line (CLI) of the firmware. `output` is the path of the file that receives the result.
RM_STATUS MAL_Run_FwCli(int32_t controller, const char* command, const char* output)
{
    if (!command || !*command || !output || !*output)
        return RM_STATUS_ERROR_INVALID_ARG;
    return MalAction(MalNode(controller), "RetrieveFwCliData").run({output, command}, {.keepServiceStatus = true});
}
