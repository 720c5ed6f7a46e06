#include "rmapi/adapters/commands/SliConfig.h"

#include "common/Log.h"
#include "rmapi/adapters/commands/ConfigMailbox.h"
#include "rmapi/adapters/flash/ObjectStore.h"

// ---- Conversion of outcomes to status codes

// Converts the outcome of a configuration command to a status code. The same rules apply to all commands.
RM_STATUS SC_ProcessSliConfigResponseStatus(int kdlStatus, uint32_t mailboxStatus, uint32_t responseStatus,
                                            uint32_t additionalStatus)
{
    constexpr uint32_t ANY = 0xFFFFFFFF;
    // Values of mailboxStatus. ACCEPTED means that the adapter has processed the command.
    constexpr uint32_t FAILED = 1, ACCEPTED = 0x4001;
    // Values of responseStatus
    constexpr uint32_t REFUSED = 1, NOT_SUPPORTED = 2, BAD_FIELD = 3, MORE_DATA = 4, OLD_FIRMWARE = 68, BUSY = 126;
    // Values of additionalStatus: why the adapter has refused the command
    constexpr uint32_t OLD_SWITCH = 28, UNKNOWN_FEATURE = 30, NO_FEATURE = 75, ALREADY_SET = 103, NO_SWITCH = 167;

    // The first row that matches determines the status. ALREADY_SET is usually a success. But after the mailbox status
    // FAILED, the callers of SC_Perform_FCSetTrunkMode() need RM_STATUS_ERROR_TRUNKING_SAME_MODE.
    constexpr struct {
        uint32_t kdl, mailbox, response, additional;
        RM_STATUS status;
    } OUTCOMES[] = {
        {KDL_OK, ANY, 0, ANY, RM_STATUS_OK},
        {KDL_OK, ANY, ANY, ALREADY_SET, RM_STATUS_OK},
        {KDL_OK, ANY, ANY, ANY, RM_STATUS_ERROR_MAILBOX_FAILED},
        {KDL_MAILBOX_FAILED, ACCEPTED, REFUSED, ALREADY_SET, RM_STATUS_OK},
        {KDL_MAILBOX_FAILED, FAILED, BUSY, ANY, RM_STATUS_ERROR_TEST_RUNNING},
        {KDL_MAILBOX_FAILED, FAILED, MORE_DATA, ANY, RM_STATUS_ERROR_MORE_DATA},
        {KDL_MAILBOX_FAILED, FAILED, REFUSED, NO_SWITCH, RM_STATUS_ERROR_NO_SWITCH_CONNECTION},
        {KDL_MAILBOX_FAILED, FAILED, NOT_SUPPORTED, UNKNOWN_FEATURE, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED},
        {KDL_MAILBOX_FAILED, FAILED, REFUSED, OLD_SWITCH, RM_STATUS_ERROR_SWITCH_NOT_SUPPORTED},
        {KDL_MAILBOX_FAILED, FAILED, REFUSED, ALREADY_SET, RM_STATUS_ERROR_TRUNKING_SAME_MODE},
        {KDL_MAILBOX_FAILED, FAILED, BAD_FIELD, ANY, RM_STATUS_ERROR_HW_NOT_SUPPORTED},
        {KDL_MAILBOX_FAILED, ANY, OLD_FIRMWARE, ANY, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED},
        {KDL_MAILBOX_FAILED, FAILED, REFUSED, NO_FEATURE, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED},
        // All other outcomes with the mailbox status 0, FAILED or ACCEPTED are failures, even with ALREADY_SET.
        {KDL_MAILBOX_FAILED, 0, ANY, ANY, RM_STATUS_ERROR_INTERNAL_CALL},
        {KDL_MAILBOX_FAILED, FAILED, ANY, ANY, RM_STATUS_ERROR_INTERNAL_CALL},
        {KDL_MAILBOX_FAILED, ACCEPTED, ANY, ANY, RM_STATUS_ERROR_INTERNAL_CALL},
        // Any other mailbox status
        {KDL_MAILBOX_FAILED, ANY, ANY, ALREADY_SET, RM_STATUS_OK},
    };
    const auto matches = [](uint32_t value, uint32_t expected) { return expected == ANY || value == expected; };
    for (const auto& row : OUTCOMES) {
        if (static_cast<uint32_t>(kdlStatus) == row.kdl && matches(mailboxStatus, row.mailbox) &&
            matches(responseStatus, row.response) && matches(additionalStatus, row.additional))
            return row.status;
    }
    return RM_STATUS_ERROR_INTERNAL_CALL;
}

// ---- The commands

namespace {

enum Subsystem : uint8_t { COMMON = 1, LINK = 11, FCOE = 12, VENDOR = 19 };

constexpr bool SEPARATE = true;  // for ConfigRequest::isOutsideMailbox

struct Command {
    const char* function;  // name of the function that sends the command, for traces
    const char* name;      // name of the command, for traces
    ConfigRequest request;
    bool needsExtendedMailbox = false;
    bool tracesSteps = false;
};

// clang-format off
constexpr Command
    // function, name, {subsystem, opcode, version, length, areaSize, isOutsideMailbox},
    // needsExtendedMailbox, tracesSteps
    GET_BOOT_CONFIG{"SC_PerformCommonGetBootConfig", "COMMON_GET_BOOT_CONFIG", {COMMON, 0x42}},
    SET_BOOT_CONFIG{"SC_PerformCommonSetBootConfig", "COMMON_SET_BOOT_CONFIG", {COMMON, 0x43, 0, 4}},
    GET_BOOT_TEXTS{"SC_PerformCommonGetCntlAddlAttributes", "COMMON_GET_CNTL_ADDL_ATTRIBUTES",
        {COMMON, 0x79, 0, 0, 620, SEPARATE}, true},
    GET_ATTRIBUTES{"SLI_CFG_GetFlashPart", "COMMON_GET_CNTL_ATTRIBUTES", {COMMON, 0x20, 0, 0, 556, SEPARATE}, true},
    GET_FEC_ERRORS{"SC_CommonGetFECErrRegs", "COMMON_GET_FEC_ERR_REGS", {LINK, 0x3F, 0, 88}},
    GET_PROFILE{"SC_CommonGetProfileConfig_V0", "COMMON_GET_PROFILE_CONFIG_V0", {COMMON, 0xA4, 0, 4, 0, SEPARATE}},
    SET_PROFILE{"SC_CommonSetProfileConfig_V0", "COMMON_SET_PROFILE_CONFIG_V0", {COMMON, 0xA5}},
    GET_VPD_V0{"SC_GetVPD_V0", "COMMON_GET_VPD_DATA_V0", {COMMON, 0x5B, 0, 0, 1040, SEPARATE}, true},
    GET_VPD_V1{"SC_GetVPD_V1", "COMMON_GET_VPD_DATA_V1", {COMMON, 0x5B, 1, 0, 1040, SEPARATE}, true},
    GET_PHY{"SC_GetPhyConfig", "COMMON_GET_PHY_DETAILS", {COMMON, 0x66}},
    SET_FEATURE{"SC_CommonSetFeature", "COMMON_SET_FEATURES", {COMMON, 0xBF}},
    GET_OEM{"SLI_CFG_GetOEMIndicator", "SLI_GET_OEM_IND_FEATURE", {COMMON, 0xBF, 0, 8}},
    GET_PORT_NUMBER{"SLI_CFG_GetPortNumber", "COMMON_GET_PORT_NUMBER", {COMMON, 0x3A, 0, 16}, true},
    GET_PORT_NAME{"SLI_CFG_GetPortName", "COMMON_GET_PORT_NAME", {COMMON, 0x4D, 1, 4}, true},
    SET_LINK_DIAG{"SC_Perform_FcoeSetLinkDiagState", "FCOE_SET_LINK_DIAG_STATE", {FCOE, 0x22, 0, 4, 20}, false, true},
    SET_DPORT_MODE{"SC_Perform_FcoeSetDPortMode", "FCOE_SET_DPORT_MODE", {FCOE, 0x27, 0, 20, 36}, false, true},
    GET_DPORT_RESULTS{"SC_Perform_FcoeGetDPortResults", "FCOE_GET_DPORT_RESULTS", {FCOE, 0x28, 0, 4}, false, true},
    SET_TRUNK_MODE{"SC_Perform_FcSetTrunkMode", "FCOE_SET_TRUNK_MODE", {FCOE, 0x42, 0, 12, 28}, false, true},
    READ_FRU{"SC_GetFRUVPD", "VENDOR_READ_FRU_EEPROM", {VENDOR, 0x03, 0, 8}};
// clang-format on

// Sends a command and contains its response. The response is valid if send() returns RM_STATUS_OK.
class Exchange : public ConfigMailbox {
public:
    explicit Exchange(const Command& command, size_t size = 0) : Exchange(command, command.request, size) {}
    // Use this constructor if the size of the command varies: `request` replaces command.request, for example to set
    // another length.
    Exchange(const Command& command, const ConfigRequest& request, size_t size = 0)
        : ConfigMailbox(request, size), m_command(command)
    {
    }

    RM_STATUS send(int board);
    RM_STATUS read(int board);
    RM_STATUS insertPortNumberAndSend(int board, size_t offset, uint8_t linkType);
    int kdlStatus() const { return m_kdlStatus; }
    // Returns true if the adapter has executed the command. Check this, because send() returns RM_STATUS_OK for some
    // commands that the adapter has refused.
    bool succeeded() const { return m_kdlStatus == KDL_OK && status() == 0 && responseStatus() == 0; }

private:
    void traceStep(const char* step) const
    {
        if (m_command.tracesSteps)
            trace(TRACE_ADAPTER, "[%s] %s\n", m_command.function, step);
    }

    const Command& m_command;
    int m_kdlStatus = KDL_FAILED;
};

RM_STATUS Exchange::send(int board)
{
    if (m_command.needsExtendedMailbox)
        if (const RM_STATUS failed = checkExtendedMailboxSupport(board))
            return failed;
    traceStep("Entered");
    m_kdlStatus = ConfigMailbox::send(board);
    const RM_STATUS result =
        SC_ProcessSliConfigResponseStatus(m_kdlStatus, status(), responseStatus(), additionalStatus());
    if (result)
        trace(TRACE_ADAPTER, "[%s]Error issuing %s: kdlStatus x%04x, rsp status x%04x, rsp additionalStatus x%04x\n",
              m_command.function, m_command.name, m_kdlStatus, responseStatus(), additionalStatus());
    else
        traceStep("Success");
    traceStep("Exit");
    return result;
}

// Sends a command that reads something. If the buffer still contains the request afterwards, the adapter may not have
// written a response. In this case the function sends the command once more.
RM_STATUS Exchange::read(int board)
{
    const ConfigMailbox request = *this;
    RM_STATUS status = send(board);
    if (succeeded() && hasSameContent(request)) {
        ConfigMailbox::operator=(request);
        status = send(board);
    }
    // send() also returns RM_STATUS_OK if the adapter refuses a command because it already has the requested setting.
    // Then there is no response.
    return status == RM_STATUS_OK && !succeeded() ? RM_STATUS_ERROR_MAILBOX_FAILED : status;
}

// The link type in the upper two bits of a port number.
constexpr uint8_t NO_LINK_TYPE = 0, FIBRE_CHANNEL_LINK = 0x40;

// Writes the number of the physical port into the payload, and sends the request. If the adapter refuses to report the
// number, sends an invalid number. The caller then receives the adapter's status for the request itself.
RM_STATUS Exchange::insertPortNumberAndSend(int board, size_t offset, uint8_t linkType)
{
    constexpr uint8_t NUMBER_MASK = 0x3F;
    const int number = SLI_CFG_GetPortNumber(board);
    if (number < 0)
        if (const RM_STATUS noResponse = getReasonForNoReplyToLastCommand())
            return noResponse;
    payload()[offset] = linkType | (number & NUMBER_MASK);
    return send(board);
}

// Copies the text at this offset up to the first blank.
template <size_t N>
void copyTextUntilBlank(ByteReader& in, size_t offset, char (&to)[N])
{
    in.seek(offset);
    const std::string text = in.text(N);
    copyText(to, std::string_view(text).substr(0, text.find(' ')));
}

}  // namespace

// ---- Booting

// Reads whether booting from the adapter is enabled: *setting becomes 1 or 0. The function has the name of the command
// that it performs (COMMON_GET_BOOT_CONFIG).
RM_STATUS SC_PerformCommonGetBootConfig(int board, uint8_t* setting)
{
    if (!setting)
        return RM_STATUS_ERROR_INVALID_ARG;
    Exchange exchange(GET_BOOT_CONFIG);
    const RM_STATUS status = exchange.send(board);
    if (status == RM_STATUS_OK)
        *setting = exchange.payload()[0];
    return status;
}

RM_STATUS SC_PerformCommonSetBootConfig(int board, uint32_t setting)
{
    constexpr uint8_t CHANGE_SETTING = 1;
    Exchange exchange(SET_BOOT_CONFIG);
    exchange.payload()[0] = static_cast<uint8_t>(setting);
    exchange.payload()[1] = CHANGE_SETTING;
    return exchange.send(board);
}

// Reads texts about the boot code: the versions of its parts, and the name of the IPL file.
RM_STATUS SC_PerformCommonGetCntlAddlAttributes(int board, ControllerBootAttributes* record)
{
    if (!record)
        return RM_STATUS_ERROR_INVALID_ARG;
    Exchange exchange(GET_BOOT_TEXTS);
    if (const RM_STATUS failed = exchange.send(board))
        return failed;
    ByteReader in = exchange.responseBuffer();
    // Offsets in the response.
    constexpr size_t UNIVERSAL = 388, X86_BIOS = 420, EFI = 452, FCODE = 484, IPL_FILE = 524;
    copyTextUntilBlank(in, UNIVERSAL, record->universalVersion);
    copyTextUntilBlank(in, X86_BIOS, record->x86BiosVersion);
    copyTextUntilBlank(in, EFI, record->efiVersion);
    copyTextUntilBlank(in, FCODE, record->fcodeVersion);
    in.seek(IPL_FILE);
    copyText(record->iplFileName, in.text(sizeof record->iplFileName));
    return RM_STATUS_OK;
}

// ---- Identity of an adapter

// Reads the id of the adapter's flash chip.
RM_STATUS SLI_CFG_GetFlashPart(int board, uint32_t* id)
{
    constexpr size_t FLASH_PART = 70;  // offset in the response
    if (!id)
        return RM_STATUS_ERROR_INVALID_ARG;
    Exchange exchange(GET_ATTRIBUTES);
    const RM_STATUS status = exchange.send(board);
    if (status == RM_STATUS_OK)
        *id = exchange.payload()[FLASH_PART];
    return status;
}

RM_STATUS SC_GetOEMIndicator(int board, bool& isSet)
{
    constexpr size_t INDICATOR = 8;  // offset in the response
    Exchange exchange(GET_OEM);
    storeLe<uint32_t>(exchange.payload(), SLI_FEATURE_OEM_INDICATOR);
    const RM_STATUS status = exchange.read(board);
    isSet = exchange.succeeded() && exchange.payload()[INDICATOR] & 1;
    return status;
}

// Returns 1 if the OEM indicator of the adapter is set. Returns 0 if it is not set or cannot be read.
int SLI_CFG_GetOEMIndicator(int board)
{
    bool isSet = false;
    SC_GetOEMIndicator(board, isSet);
    return isSet;
}

int SLI_CFG_GetPortNumber(int board)
{
    constexpr size_t PORT_NUMBER = 8;  // offset in the response
    trace(TRACE_ADAPTER, "[SLI_CFG_GetPortNumber] Entered\n");
    Exchange exchange(GET_PORT_NUMBER);
    const RM_STATUS status = exchange.read(board);
    if (status == RM_STATUS_ERROR_NOT_SUPPORTED)
        return -1;
    trace(TRACE_ADAPTER, "[SLI_CFG_GetPortNumber] MBX: kdlStat=%x, sliConfigStat=%x, SubCmdStat=%d\n",
          exchange.kdlStatus(), exchange.status(), exchange.responseStatus());
    if (!exchange.succeeded()) {
        trace(TRACE_ADAPTER, "[SLI_CFG_GetPortNumber]: Failed to retrieve the physical port number\n");
        return -1;
    }
    return loadLe<int32_t>(exchange.payload() + PORT_NUMBER);
}

// Users distinguish the ports of an adapter by these names. They are no WWNs, but single characters such as '0'.
RM_STATUS SLI_CFG_GetPortName(int board, uint8_t names[4], int linkType)
{
    if (!names)
        return RM_STATUS_ERROR_INVALID_ARG;
    memset(names, 0, 4);
    Exchange exchange(GET_PORT_NAME);
    constexpr uint8_t PORT_NAMES = 1, LINK_NAMES = 2;
    exchange.payload()[0] = linkType ? LINK_NAMES : PORT_NAMES;
    const RM_STATUS status = exchange.read(board);
    if (status == RM_STATUS_ERROR_NOT_SUPPORTED)  // the driver does not support the extended mailbox
        return RM_STATUS_ERROR;
    if (exchange.succeeded())
        memcpy(names, exchange.payload(), 4);
    trace(TRACE_ADAPTER,
          "[SLI_CFG_GetPortName] pSubRsp->port0_name=%d, pSubRsp->port1_name=%d, pSubRsp->port2_name=%d, "
          "pSubRsp->port3_name=%d\n",
          names[0], names[1], names[2], names[3]);
    return status;
}

RM_STATUS SC_GetPhyConfig(int board, PhyConfig* config)
{
    if (!config)
        return RM_STATUS_ERROR_INVALID_ARG;
    Exchange exchange(GET_PHY);
    if (const RM_STATUS failed = exchange.send(board))
        return failed;
    const uint8_t* details = exchange.payload();
    const auto read16Bits = [&](size_t offset) { return loadLe<uint16_t>(details + offset); };
    const auto read32Bits = [&](size_t offset) { return loadLe<uint32_t>(details + offset); };
    // Offsets in the reply. The meaning of the other fields is not known. PhyConfig has another order than the reply.
    constexpr size_t TRANSCEIVER_TYPE = 0, INTERFACE_TYPE = 2, SPEED = 10;
    *config = {{read16Bits(TRANSCEIVER_TYPE), read16Bits(INTERFACE_TYPE), read32Bits(4), read16Bits(SPEED),
                read16Bits(8), read16Bits(14), read16Bits(12)}};
    return RM_STATUS_OK;
}

// ---- Vital product data

// Sends a command that reads the vital product data (VPD), and copies the response.
static RM_STATUS readVpd(int board, Exchange& exchange, uint8_t* data, uint32_t capacity, uint32_t* length)
{
    constexpr uint32_t VPD_SIZE = 1024;
    if (!data || !length)
        return RM_STATUS_ERROR_INVALID_ARG;
    if (capacity < VPD_SIZE)
        return RM_STATUS_ERROR_SMALL_BUFFER;
    const RM_STATUS status = exchange.send(board);
    if (exchange.kdlStatus() != KDL_OK)  // after other failures, *length does not change
        *length = 0;
    if (status)
        return status;
    if (exchange.responseLength() < exchange.fullResponseLength())  // the adapter has more data than VPD_SIZE
        return RM_STATUS_ERROR_SMALL_BUFFER;
    memcpy(data, exchange.payload(), VPD_SIZE);
    *length = std::min(exchange.responseLength(), VPD_SIZE);
    return RM_STATUS_OK;
}

// Reads the vital product data (VPD) with version 0 of the command.
RM_STATUS SC_GetVPD_V0(int board, uint8_t* data, uint32_t capacity, uint32_t* length)
{
    Exchange exchange(GET_VPD_V0);
    exchange.payload()[2] = 2;  // the meaning of this value is not known
    return readVpd(board, exchange, data, capacity, length);
}

// Reads the vital product data (VPD) of a PCI function with version 1 of the command.
RM_STATUS SC_GetVPD_V1(int board, uint8_t function, uint8_t* data, uint32_t capacity, uint32_t* length)
{
    Exchange exchange(GET_VPD_V1);
    constexpr size_t FUNCTION = 3;  // offset in the header
    exchange.header()[FUNCTION] = function;
    return readVpd(board, exchange, data, capacity, length);
}

RM_STATUS SC_GetFRUVPD(int board, uint8_t* data, uint32_t* length)
{
    constexpr uint32_t EEPROM_SIZE = 1536;
    constexpr uint32_t CHUNK = 128;    // bytes that one command reads
    constexpr size_t CHUNK_START = 4;  // offset in the payload, which begins with the length of the chunk
    if (!data || !length)
        return RM_STATUS_ERROR_INVALID_ARG;

    uint32_t offset = 0;
    while (offset < EEPROM_SIZE) {
        Exchange exchange(READ_FRU);
        storeLe(exchange.payload(), CHUNK);
        storeLe(exchange.payload() + CHUNK_START, offset);
        const RM_STATUS status = exchange.send(board);
        if (exchange.kdlStatus() == KDL_NOT_SUPPORTED)
            return RM_STATUS_ERROR_NOT_SUPPORTED;
        if (status)
            return status;
        const uint32_t received = std::min(exchange.responseLength(), CHUNK);
        if (received == 0)  // the adapter has no more data
            break;
        if (*length < offset + received) {
            trace(TRACE_ADAPTER, "[SC_GetFRUVPD]Insufficient VPD Buffer Length");
            return RM_STATUS_ERROR_BUFFER_TOO_SMALL;
        }
        memcpy(data + offset, exchange.payload(), received);
        offset += received;
    }
    *length = offset;
    return RM_STATUS_OK;
}

// ---- Features

// Sets a feature. `lengthInHeader` is the length of the payload, except for SC_CommonSetFeatureNvmeBootDevice().
static RM_STATUS setFeature(int board, uint32_t feature, uint32_t length, const void* parameters,
                            uint32_t lengthInHeader)
{
    constexpr size_t LENGTH = 4, PARAMETERS = 8;  // offsets in the payload, which begins with the feature
    constexpr size_t SIZE_BEFORE_PARAMETERS =
        ConfigMailbox::EMBEDDED_HEADER_OFFSET + ConfigMailbox::HEADER_SIZE + PARAMETERS;
    if (!parameters || length > ConfigMailbox::MAX_AREA_SIZE)
        return RM_STATUS_ERROR_INVALID_ARG;
    ConfigRequest request = SET_FEATURE.request;
    request.length = lengthInHeader;
    Exchange exchange(SET_FEATURE, request, SIZE_BEFORE_PARAMETERS + length);
    storeLe(exchange.payload(), feature);
    storeLe(exchange.payload() + LENGTH, length);
    memcpy(exchange.payload() + PARAMETERS, parameters, length);
    return exchange.send(board);
}

RM_STATUS SC_CommonSetFeature(int board, uint32_t feature, uint32_t length, const void* parameters)
{
    constexpr uint32_t FIRST_WORDS_SIZE = 8;  // the words with the feature and the length of its parameters
    const uint32_t payloadLength = FIRST_WORDS_SIZE + length;
    return setFeature(board, feature, length, parameters, payloadLength);
}

RM_STATUS SC_CommonSetFeatureNvmeBootDevice(int board, uint32_t feature, uint32_t length, const void* parameters)
{
    // For this feature, the header must contain the length of the parameters, and not the length of the whole payload.
    const uint32_t lengthInHeader = length;
    return setFeature(board, feature, length, parameters, lengthInHeader);
}

// ---- Profile

// Reads the configuration profile of a port, which is a list of descriptors.
RM_STATUS SC_CommonGetProfileConfig_V0(int board, uint8_t first, uint8_t second, uint8_t third,
                                       ProfileDescriptor* descriptors, uint32_t* count)
{
    if (!descriptors || !count || *count == 0)
        return RM_STATUS_ERROR_INVALID_ARG;
    // The response consists of a header, the number of descriptors, and the descriptors.
    const size_t area = ConfigMailbox::HEADER_SIZE + sizeof(uint32_t) + size_t{*count} * sizeof(ProfileDescriptor);
    ConfigRequest request = GET_PROFILE.request;
    request.areaSize = static_cast<uint32_t>(std::min(area, ConfigMailbox::MAX_AREA_SIZE));
    Exchange exchange(GET_PROFILE, request);
    // The meaning of these three bytes in the header of the request is not known. All callers set them to 0.
    exchange.header()[15] = first;
    exchange.header()[14] = second;
    exchange.header()[3] = third;
    if (const RM_STATUS failed = exchange.send(board))
        return failed;

    ByteReader in = exchange.receivedResponse();
    const uint32_t available = in.u32le();
    const uint32_t limit = std::min(*count, available);
    uint32_t copied = 0;
    while (copied < limit && in.remaining() >= sizeof(ProfileDescriptor))
        descriptors[copied++] = in.raw<ProfileDescriptor>();
    *count = available;
    // Descriptors are missing if the caller's list is too short, or if the mailbox is too small for the whole response.
    const bool isComplete = copied == available && exchange.responseLength() >= exchange.fullResponseLength();
    return isComplete ? RM_STATUS_OK : RM_STATUS_ERROR_MORE_DATA;
}

// Writes descriptors to the profile of a port. The two parameters without a name are not used.
RM_STATUS SC_CommonSetProfileConfig_V0(int board, uint8_t, uint8_t, const ProfileDescriptor* descriptors,
                                       uint32_t count)
{
    constexpr uint32_t MAX_DESCRIPTORS = 2;       // as many as a mailbox can contain
    constexpr size_t COUNT = 4, DESCRIPTORS = 8;  // offsets in the payload
    if (!descriptors)
        return RM_STATUS_ERROR_INVALID_ARG;
    if (count > MAX_DESCRIPTORS)
        return RM_STATUS_ERROR_NOT_SUPPORTED;
    const size_t size = count * sizeof(ProfileDescriptor);
    ConfigRequest request = SET_PROFILE.request;
    request.length = static_cast<uint32_t>(DESCRIPTORS + size);
    Exchange exchange(SET_PROFILE, request);
    storeLe(exchange.payload() + COUNT, count);
    memcpy(exchange.payload() + DESCRIPTORS, descriptors, size);
    return exchange.send(board);
}

// ---- The link

// Reads the error registers of forward error correction (FEC). If `clear` is not 0, also resets them.
RM_STATUS SC_CommonGetFECErrRegs(int board, uint8_t* registers, int clear)
{
    constexpr size_t REGISTERS_SIZE = 144;
    if (!registers)
        return RM_STATUS_ERROR_INVALID_ARG;
    Exchange exchange(GET_FEC_ERRORS);
    constexpr size_t PORT_NUMBER = 0, CLEAR = 1;  // offsets in the payload
    exchange.payload()[CLEAR] = clear != 0;
    if (const RM_STATUS failed = exchange.insertPortNumberAndSend(board, PORT_NUMBER, NO_LINK_TYPE))
        return failed;
    memcpy(registers, exchange.payload(), std::min(exchange.receivedResponse().remaining(), REGISTERS_SIZE));
    return RM_STATUS_OK;
}

RM_STATUS SC_Perform_FcoeSetLinkDiagState(int board, uint8_t state)
{
    // IS_DIAGNOSTIC switches the diagnostic state on or off, but only together with CHANGE_STATE. END_SECOND_SETTING
    // switches off another setting, whose meaning is not known.
    constexpr uint8_t IS_DIAGNOSTIC = 0x1, CHANGE_STATE = 0x4, END_SECOND_SETTING = 0x8;
    Exchange exchange(SET_LINK_DIAG);
    uint8_t flags = state & END_SECOND_SETTING;
    if (state & CHANGE_STATE)
        flags |= state & (IS_DIAGNOSTIC | CHANGE_STATE);
    constexpr size_t FLAGS = 0, PORT_NUMBER = 2;  // offsets in the payload
    exchange.payload()[FLAGS] = flags;
    return exchange.insertPortNumberAndSend(board, PORT_NUMBER, FIBRE_CHANNEL_LINK);
}

// The mode decides which of the other parameters are used; see SliConfig.h.
RM_STATUS SC_Perform_FcoeSetDPortMode(int board, int mode, int enable, uint8_t* valid, uint8_t* dynamic)
{
    constexpr uint8_t MODE_MASK = 7, DYNAMIC = 0x10;
    if ((mode == DPORT_MODE_SET_DYNAMIC && !dynamic) || (mode == DPORT_MODE_QUERY && (!valid || !dynamic)))
        return RM_STATUS_ERROR_INVALID_ARG;

    Exchange exchange(SET_DPORT_MODE);
    exchange.payload()[0] = static_cast<uint8_t>((mode & MODE_MASK) << 1 | (enable != 0));
    if (mode == DPORT_MODE_SET_DYNAMIC && *dynamic)
        exchange.payload()[0] |= DYNAMIC;
    constexpr size_t PORT_NUMBER = 4;  // offset in the payload
    const RM_STATUS status = exchange.insertPortNumberAndSend(board, PORT_NUMBER, FIBRE_CHANNEL_LINK);
    if (mode == DPORT_MODE_QUERY) {
        // After a failure the buffer may still contain the request instead of a response.
        constexpr uint8_t IS_VALID = 1, IS_DYNAMIC = 2;
        const uint8_t flags = status ? 0 : exchange.payload()[0];
        *valid = flags & IS_VALID;
        *dynamic = *valid && flags & IS_DYNAMIC;
    }
    return status;
}

// Reads the results of the D_Port test, which tests the link between a port and its switch.
RM_STATUS SC_Perform_FcoeGetDPortResults(int board, _RM_DIAG_RESULTS_DPORT* results)
{
    // Offsets in the response
    constexpr size_t TEST_RESULT = 0, REPORTED_PHASES = 1, LATENCY = 4, DISTANCE = 8, FRAME_SIZE = 12, BUFFERS = 14,
                     PHASES = 16;
    constexpr size_t MAX_PHASES = 32;
    constexpr size_t SIZE = ConfigMailbox::EMBEDDED_HEADER_OFFSET + ConfigMailbox::HEADER_SIZE + PHASES +
                            MAX_PHASES * sizeof(RM_DPortPhase);
    if (!results)
        return RM_STATUS_ERROR_INVALID_ARG;
    Exchange exchange(GET_DPORT_RESULTS, SIZE);
    constexpr size_t PORT_NUMBER = 0;  // offset in the request
    if (const RM_STATUS failed = exchange.insertPortNumberAndSend(board, PORT_NUMBER, FIBRE_CHANNEL_LINK))
        return failed;

    const uint8_t* response = exchange.payload();
    results->OverallTestResult = response[TEST_RESULT];
    results->RoundTripLatency = loadLe<uint32_t>(response + LATENCY);
    results->LinkDistance = loadLe<uint32_t>(response + DISTANCE);
    results->FrameSize = loadLe<uint16_t>(response + FRAME_SIZE);
    results->BuffersRequired = loadLe<uint16_t>(response + BUFFERS);
    ByteReader phases = exchange.receivedResponse();
    phases.skip(PHASES);
    const size_t receivedPhases = phases.ok() ? phases.remaining() / sizeof(RM_DPortPhase) : 0;  // at most MAX_PHASES
    const size_t count = std::min<size_t>(response[REPORTED_PHASES], receivedPhases);
    results->NumPhases = static_cast<uint8_t>(count);
    memcpy(results->phases, response + PHASES, count * sizeof(RM_DPortPhase));
    return RM_STATUS_OK;
}

RM_STATUS SC_Perform_FCSetTrunkMode(int board, int mode)
{
    Exchange exchange(SET_TRUNK_MODE);
    exchange.payload()[0] = static_cast<uint8_t>(mode);
    return exchange.send(board);
}
