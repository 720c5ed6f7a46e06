// CTest runs this file on a simulated host: --scenario none --net rrm-storage=10.61.0.1
// Compares requests with bytes that were written by hand, and checks the handling of wrong replies.
#include <functional>

#include "rmapi/adapters/boards/EntryList.h"
#include "rmapi/remote/ct/tests/AgentMessages.h"
#include "rmapi/remote/requests/storage/RrmApiBindings.h"
#include "rmapi/remote/requests/storage/RrmApiDhchap.h"
#include "rmapi/remote/requests/storage/RrmApiLuns.h"
#include "rmapi/remote/requests/storage/RrmApiMultipath.h"
#include "rmapi/remote/requests/storage/RrmApiPortServices.h"
#include "rmapi/remote/requests/storage/RrmApiScsi.h"

namespace {

using Call = std::function<RM_STATUS()>;

// Opcodes that only the tests in this file need. All other opcodes are in Opcodes.h.
constexpr char REMOVE_BINDINGS[] = "173", REMOVE_ALL_BINDINGS[] = "174", BINDING_CAPABILITY[] = "175",
               SET_LUN_INFO[] = "1eb", SET_BOOT_STATE[] = "118", DHCHAP_SETTINGS[] = "1f0",
               SET_DHCHAP_SETTINGS[] = "1f1", DELETE_DHCHAP_SETTINGS[] = "1f2", INITIATE_AUTHENTICATION[] = "1f3",
               SET_DHCHAP_SECRETS[] = "1f5", FREE_PATHS_OF_DEVICE[] = "194", FREE_PATH_COUNT_OF_DEVICE[] = "195",
               SET_ROUTE_CONTROL[] = "19e", PATH_STATUS[] = "19f", SET_PATH_STATUS[] = "1a0", MULTIPATH_PORTS[] = "1a6",
               PORT_NAME[] = "1a8", SET_MULTIPATH_PARAMETER[] = "1ab";

class RemoteStorage : public CtTest {
protected:
    RemoteStorage()
    {
        bindings->entries[0] = {.Type = 2, .targetID = 9, .FcpLun = 0x0102, .nodeState = NODE_STATE, .isNvme = 0x55};
        paths->routeId = route;
        paths->entries[0] = {path, route, 0x11, 0x22};
    }

    struct ExpectedRequest {
        Call call;
        std::string opcode;
        size_t size;          // of the whole request, in bytes; agents expect exactly this size
        std::string payload;  // without its first word, PAYLOAD_MARK; all further bytes are zero
    };
    // Makes each call, and compares the request with the expected bytes. The agent refuses all requests.
    void expectRequests(const std::vector<ExpectedRequest>& rows)
    {
        for (const ExpectedRequest& row : rows) {
            SCOPED_TRACE("opcode " + row.opcode);
            agent.replyNormally();
            agent.sendOrder(formatRefuseOrder(row.opcode, {}));
            EXPECT_NE(row.call(), RM_STATUS_OK) << "a refusal without a status must be a failure";
            const std::string request = agent.receivedRequests().at(0);
            // Only the request for priority levels has the long header of newer requests.
            const size_t header = row.opcode == opcodes::PRIORITY_LEVELS ? CT_GS4_HEADER_SIZE : CT_GS3_HEADER_SIZE;
            std::string expected = parseHex(PAYLOAD_MARK + row.payload);
            expected.resize(row.size - header);
            EXPECT_EQ(readOpcode(request), row.opcode);
            EXPECT_EQ(formatHex(request.substr(header)), formatHex(expected));
        }
    }

    struct Reply {
        const char* scenario;
        Call call;
        std::string order;  // tells the agent how to reply
        RM_STATUS status;
    };
    static constexpr char NO_REQUEST[] = "";  // in place of an order: the call must not send a request
    // Makes each call, and compares its status.
    void expectStatuses(const std::vector<Reply>& rows)
    {
        for (const Reply& row : rows) {
            SCOPED_TRACE(row.scenario);
            const bool mustSendRequest = row.order != NO_REQUEST;
            agent.replyNormally();
            if (mustSendRequest)
                agent.sendOrder(row.order);
            EXPECT_EQ(row.call(), row.status);
            EXPECT_EQ(!agent.receivedRequests().empty(), mustSendRequest);
        }
    }

    // The remote host has this address, and no adapters (the scenario "none").
    sim::TestAgent agent{"rrm-storage=10.61.0.2", "", "none"};
    const HBA_NAME host = agent.host();
    const HBA_NAME virtualPort = {{0x2F, 0, 0, 0, 0, 0, 0, 1}}, target = {{0x50, 0, 0, 0, 0, 0, 0, 2}};
    // The names of the ports in hexadecimal, as they are sent
    const std::string sentPort = formatHex(PORT), sentTarget = formatHex(target),
                      portAndHost = sentPort + formatHex(host),
                      virtualPortAndTarget = formatHex(virtualPort) + sentTarget;
    static constexpr uint32_t NODE_STATE = 0x77;
    const EntryList<RM_BindingList> bindings = makeEntryList(&RM_BindingList::NumberOfEntries, 1);

    // Two identifiers of the multipath driver, and a list with one path. The bytes of each 32-bit word are reversed
    // when they are sent, also in texts.
    const mplIdentifier route = {7, 1, 5, 0, "route"}, path = {8, 0, 0, 0, {1, 2, 3, 4}};
    const std::string sentRoute = "00010007 00000005 74756f72 00000065" + formatZeros(56),
                      sentPath = "00000008 00000000 04030201" + formatZeros(60);
    const EntryList<mplPathList> paths = makeEntryList(&mplPathList::pathCount, 1);
    const std::string sentPaths =
        sentRoute + formatWord(1) + formatWord(0) + sentPath + sentRoute + formatWord(0x11) + formatWord(0x22);
    static constexpr uint32_t MOST_PORTS = 203;  // the reply to a request for more ports would be too long

    // Variables and buffers into which the functions write what they have read
    static constexpr uint32_t SENSE_SIZE = 18;
    int32_t number = 77;
    uint32_t word = 77;
    char data[300] = {}, sense[SENSE_SIZE] = {};
};

}  // namespace

TEST_F(RemoteStorage, SendsRequestsForBindingsScsiAndLunsInTheAgreedFormat)
{
    // Each row of the tables below contains a call, and the opcode, size and payload of its request. The size includes
    // the header and PAYLOAD_MARK.
    //
    // These are the parts of the payloads. Further parts, such as portAndHost, are members of the fixture. Zeros are
    // unused fields.
    const std::string zeroWord = formatWord(0);
    // A binding as it is sent: the number of bindings and an unused word, and then the fields of RM_NodeInfoEntry. The
    // last field, isNvme, is not sent.
    const std::string type = formatWord(2), deviceNameAndPathId = formatZeros(256 + 4), targetId = formatWord(9),
                      lunAddressAndNames = formatZeros(28), fcpLun = "0000000000000102", luid = formatZeros(256),
                      nodeState = formatWord(NODE_STATE);
    const std::string sentBinding = formatWord(1) + zeroWord + type + deviceNameAndPathId + targetId +
                                    lunAddressAndNames + fcpLun + luid + nodeState;
    // A LUN is sent as it is in the memory of this host, where the lowest byte comes first.
    constexpr uint64_t LUN = 0x2C41;
    const std::string sentLun = "412c000000000000";
    const RM_OAS_LUN_INFO info{.version = 1, .priority = 9, .reserved = {0xEE, 0xEE}, .lun = 300, .state = 1};
    RM_BindingRange range;
    _RM_PRIORITY_LEVEL_LIST levels;

    // Bindings
    expectRequests({
        // This request contains a 2 for the bindings of the running driver.
        {[&] { return RRM_GetPersistentBinding(host, PORT, BINDINGS_CURRENT, bindings.get()); }, opcodes::BINDINGS, 136,
         formatWord(2) + formatZeros(8) + portAndHost},
        {[&] { return RRM_SetPersistentBinding(host, PORT, BIND_STORED | BIND_NOW, bindings.get()); },
         opcodes::SET_BINDINGS, 700, formatWord(3) + portAndHost + sentBinding},
        {[&] { return RRM_RemovePersistentBinding(host, PORT, bindings.get()); }, REMOVE_BINDINGS, 700,
         zeroWord + portAndHost + sentBinding},
        {[&] { return RRM_RemoveAllPersistentBindings(host, PORT); }, REMOVE_ALL_BINDINGS, 128, zeroWord + portAndHost},
        {[&] { return RRM_GetBindingCapability(host, PORT, &word); }, BINDING_CAPABILITY, 128, zeroWord + portAndHost},
        {[&] { return RRM_SetBindingSupport(host, PORT, 0x1002); }, opcodes::SET_BINDING_SUPPORT, 132,
         zeroWord + formatWord(0x1002) + portAndHost},
        {[&] { return RRM_GetRangeValue(host, PORT, &range); }, opcodes::TARGET_ID_RANGE, 128, zeroWord + portAndHost},
        {[&] { return RRM_AutoPBState(host, PORT, &number); }, opcodes::AUTOMATIC_BINDING, 128, zeroWord + portAndHost},
        {[&] { return RRM_AutoPBConfigure(host, PORT, 2); }, opcodes::SET_AUTOMATIC_BINDING, 132,
         zeroWord + formatWord(2) + portAndHost},
    });

    // SCSI commands
    expectRequests({
        {[&] {
             return RRM_GetFcpTargetMapping(host, PORT, makeEntryList(&RM_FcpTargetMapping::NumberOfEntries, 1).get());
         },
         opcodes::TARGET_MAPPING, 136, formatZeros(12) + portAndHost},
        {[&] { return RRM_ScsiReportLUNs(host, PORT, target, data, sizeof data, sense, SENSE_SIZE); },
         opcodes::SCSI_REPORT_LUNS, 136, zeroWord + portAndHost + sentTarget},
        {[&] { return RRM_ScsiInquiry(host, PORT, target, LUN, data, sizeof data, sense, SENSE_SIZE); },
         opcodes::SCSI_INQUIRY, 144, zeroWord + sentLun + portAndHost + sentTarget},
        {[&] { return RRM_ScsiReadCapacity(host, PORT, target, LUN, data, sizeof data, sense, SENSE_SIZE); },
         opcodes::SCSI_READ_CAPACITY, 144, zeroWord + sentLun + portAndHost + sentTarget},
        {[&] { return RRM_VpScsiReportLUNs(host, PORT, virtualPort, target, data, sizeof data, sense, SENSE_SIZE); },
         opcodes::VIRTUAL_SCSI_REPORT_LUNS, 144, zeroWord + portAndHost + virtualPortAndTarget},
        {[&] { return RRM_VpScsiInquiry(host, PORT, virtualPort, target, LUN, data, sizeof data, sense, SENSE_SIZE); },
         opcodes::VIRTUAL_SCSI_INQUIRY, 152, zeroWord + sentLun + portAndHost + virtualPortAndTarget},
        {[&] {
             return RRM_VpScsiReadCapacity(host, PORT, virtualPort, target, LUN, data, sizeof data, sense, SENSE_SIZE);
         },
         opcodes::VIRTUAL_SCSI_READ_CAPACITY, 152, zeroWord + sentLun + portAndHost + virtualPortAndTarget},
    });

    // LUN masks and priorities
    expectRequests({
        {[&] { return RRM_GetLunList(host, PORT, target, 1, makeEntryList(&RM_LUN_LIST::count, 1).get()); },
         opcodes::LUN_MASKS, 136, formatWord(1) + formatZeros(8) + sentPort + sentTarget},
        {[&] { return RRM_SetLunMask(host, PORT, target, 1, 2, 3, 0x80000001); }, opcodes::SET_LUN_MASK, 152,
         formatWord(1) + formatWord(2) + formatWord(3) + "80000001" + formatZeros(12) + sentPort + sentTarget},
        {[&] { return RRM_GetLunUnMaskByHba(host, PORT, 1, &number); }, opcodes::PORT_MASK, 128,
         formatWord(1) + formatZeros(8) + sentPort},
        {[&] { return RRM_GetLunUnMaskByTarget(host, PORT, target, 1, &number); }, opcodes::TARGET_MASK, 136,
         formatWord(1) + formatZeros(8) + sentPort + sentTarget},
        {[&] { return RRM_RescanLuns(host, PORT, target); }, opcodes::RESCAN_LUNS, 136,
         formatZeros(12) + sentPort + sentTarget},
        {[&] { return RRM_SetOASLunState(host, PORT, virtualPort, target, 300, 1, 2); }, opcodes::SET_LUN_STATE, 152,
         formatWord(300) + formatWord(1) + formatWord(2) + sentPort + formatZeros(8) + virtualPortAndTarget},
        {[&] {
             return RRM_GetOASLunList(host, PORT, virtualPort, target, 1,
                                      makeEntryList(&RM_OAS_LUN_LIST::count, 5).get());
         },
         opcodes::LUN_PRIORITIES, 144, formatWord(1) + zeroWord + formatWord(5) + sentPort + virtualPortAndTarget},
        // The second version sends little-endian numbers.
        {[&] {
             return RRM_GetOASLunListV2(host, PORT, virtualPort, target, 1,
                                        makeEntryList(&RM_OAS_LUN_LIST_V2::count, 5).get());
         },
         opcodes::OAS_LIST, 144, "01000000 00000000 05000000" + sentPort + virtualPortAndTarget},
        // This payload begins with the version, the priority, two reserved bytes that are sent as 0, the LUN, the
        // state, and the little-endian number 2.
        {[&] { return RRM_SetOASLunInfo(host, PORT, virtualPort, target, 2, &info); }, SET_LUN_INFO, 156,
         "01 09 0000" + formatWord(300) + formatWord(1) + "02000000" + sentPort + formatZeros(8) +
             virtualPortAndTarget},
    });

    // Booting, and priority levels. A missing text is sent as an empty text.
    expectRequests({
        {[&] { return RRM_SetBootBiosState(host, PORT, 1); }, SET_BOOT_STATE, 128, formatWord(1) + portAndHost},
        {[&] { return RRM_SetNetbootParams(host, PORT, 1, "PXE"); }, opcodes::SET_NETWORK_BOOT, 144,
         formatWord(1) + formatTextField("PXE", 16) + portAndHost},
        {[&] { return RRM_SetNetbootParams(host, PORT, 0, nullptr); }, opcodes::SET_NETWORK_BOOT, 144,
         zeroWord + formatTextField("", 16) + portAndHost},
        {[&] { return RRM_GetPriorityLevelList(host, PORT, &levels); }, opcodes::PRIORITY_LEVELS, 264,
         zeroWord + portAndHost},
    });
}

TEST_F(RemoteStorage, SendsDhchapRequestsInTheAgreedFormat)
{
    // Each row below contains a call, and the request that it must send. All requests have the same size. They begin
    // with the port, which is followed by one or two records.
    constexpr size_t SIZE = 704;

    // The settings for a pair of ports
    _RM_DHCHAP_CONFIG config{.localEntity = virtualPort,
                             .remoteEntity = target,
                             .timeout = 300,
                             .mode = 2,
                             .flags = 1,
                             .typePriority = {1},
                             .hashPriority = {2, 1},
                             .groupPriority = {5, 4},
                             .reauthInterval = 1000};
    const std::string timeout = "012c", modeAndFlags = "0201", lists = "01000000 02010000 0504000000000000";
    const std::string sentConfig = virtualPortAndTarget + timeout + modeAndFlags + lists + formatWord(1000);

    // A secret: its length, its kind, and its value in a field of 128 bytes
    const _RM_DHCHAP_SECRET secret{3, 1, "abc"};
    const std::string sentSecret = "0003 0001" + formatTextField("abc", 128);
    _RM_DHCHAP_PASSWORD password{virtualPort, target, secret, secret, secret, secret};
    const std::string sentPassword = virtualPortAndTarget + sentSecret + sentSecret + sentSecret + sentSecret;

    // The request contains the capacity of the list twice: as a number, and in the caller's list, which is sent as it
    // is in memory, but without its last word. This looks like a mistake, but agents have always received this form.
    // The list has space for two entities.
    uint32_t list[5] = {2, 0x11111111, 0x22222222, 0x33333333, 0x44444444};
    const std::string sentList = formatWord(2) + "02000000 11111111 22222222 33333333";

    constexpr uint8_t NOT_SENT = 9;
    _RM_DHCHAP_STATE state{virtualPort, target, NOT_SENT, NOT_SENT};
    expectRequests({
        {[&] { return RRM_GetAuthConfigList(host, PORT, reinterpret_cast<_RM_DHCHAP_ENTITY_LIST*>(list)); },
         opcodes::DHCHAP_ENTITIES, SIZE, sentPort + sentList},
        {[&] { return RRM_GetAuthenticationConfig(host, PORT, &config); }, DHCHAP_SETTINGS, SIZE,
         sentPort + sentConfig},
        {[&] { return RRM_SetAuthenticationConfig(host, PORT, &config, &secret); }, SET_DHCHAP_SETTINGS, SIZE,
         sentPort + sentConfig + sentSecret},
        {[&] { return RRM_DeleteAuthenticationConfig(host, PORT, target, &secret); }, DELETE_DHCHAP_SETTINGS, SIZE,
         sentPort + sentTarget + sentSecret},
        {[&] { return RRM_InitiateAuthentication(host, PORT, target); }, INITIATE_AUTHENTICATION, SIZE,
         sentPort + sentTarget},
        {[&] { return RRM_GetAuthenticationPassWord(host, PORT, &password); }, opcodes::DHCHAP_SECRETS, SIZE,
         sentPort + sentPassword},
        {[&] { return RRM_SetAuthenticationPassWord(host, PORT, &password); }, SET_DHCHAP_SECRETS, SIZE,
         sentPort + sentPassword},
        {[&] { return RRM_GetAuthenticationState(host, PORT, &state); }, opcodes::DHCHAP_STATE, SIZE,
         sentPort + virtualPortAndTarget},
    });
}

TEST_F(RemoteStorage, RejectsSecretsThatAreLongerThanTheirField)
{
    // A secret is sent as its length and a field of 128 bytes. The agent sends lengths that are larger than this field.
    constexpr uint16_t FIELD_SIZE = 128, UNCHANGED = 7;
    _RM_DHCHAP_PASSWORD password{virtualPort, target, {UNCHANGED}, {UNCHANGED}};
    const Call readPassword = [&] { return RRM_GetAuthenticationPassWord(host, PORT, &password); };
    // Returns an order for the test agent: it replies with two secrets of these lengths.
    const auto formatPasswordReply = [&](uint16_t localLength, uint16_t remoteLength) {
        const auto formatSecret = [](uint16_t length) {
            constexpr uint32_t KIND = 1;  // the length and the kind have 16 bits each
            return formatWord(uint32_t(length) << 16 | KIND) + formatZeros(FIELD_SIZE);
        };
        constexpr size_t SECRET_SIZE = 4 + FIELD_SIZE;
        constexpr size_t NEW_SECRETS = 2 * SECRET_SIZE;  // at the end of the record
        return formatOrderToReplyWithPayload(opcodes::DHCHAP_SECRETS,
                                             PAYLOAD_MARK + formatWord(RM_STATUS_OK) + virtualPortAndTarget +
                                                 formatSecret(localLength) + formatSecret(remoteLength) +
                                                 formatZeros(NEW_SECRETS));
    };

    // One of the two secrets is too long.
    expectStatuses({
        {"local secret", readPassword, formatPasswordReply(FIELD_SIZE + 1, 0), RM_STATUS_ERROR_BAD_DATA},
        {"remote secret", readPassword, formatPasswordReply(0, FIELD_SIZE + 1), RM_STATUS_ERROR_BAD_DATA},
    });
    EXPECT_EQ(password.currentLocal.length, UNCHANGED);
    EXPECT_EQ(password.currentRemote.length, UNCHANGED);

    // Both secrets fill their fields.
    expectStatuses({
        {"longest secrets", readPassword, formatPasswordReply(FIELD_SIZE, FIELD_SIZE), RM_STATUS_OK},
    });
    EXPECT_EQ(password.currentLocal.length, FIELD_SIZE);
    EXPECT_EQ(password.currentRemote.length, FIELD_SIZE);
}

TEST_F(RemoteStorage, SendsMultipathRequestsInTheAgreedFormat)
{
    // Each row of the tables below contains a call, and the opcode, size and payload of its request. The size includes
    // the header and PAYLOAD_MARK. It also includes space for at least one entry of a list, and for the longest control
    // record.
    const std::string zeroWord = formatWord(0);

    const auto makeRouteList = [] { return makeEntryList(&mplRouteList::routeCount, 2); };
    expectRequests({
        {[&] { return RRM_mplGetRouteList(host, PORT, makeRouteList().get()); }, opcodes::ROUTES, 268,
         zeroWord + formatWord(2)},
        {[&] { return RRM_mplGetRouteListCount(host, PORT, &number); }, opcodes::ROUTE_COUNT, 108, ""},
        {[&] { return RRM_mplGetFreeRouteList(host, PORT, makeRouteList().get()); }, opcodes::FREE_ROUTES, 264,
         formatWord(2)},
    });

    // Lists of paths. The last argument of some functions selects which paths.
    constexpr int32_t FREE = 2, EXPORTED = 0;
    expectRequests({
        {[&] { return RRM_mplGetPathList(host, PORT, paths.get()); }, opcodes::PATHS_OF_ROUTE, 344,
         zeroWord + sentPaths},
        {[&] { return RRM_mplGetDevicePathList(host, PORT, paths.get(), FREE); }, FREE_PATHS_OF_DEVICE, 344,
         zeroWord + sentPaths},
        {[&] { return RRM_mplGetDevicePathList(host, PORT, paths.get(), EXPORTED); }, opcodes::EXPORTED_PATHS_OF_DEVICE,
         344, zeroWord + sentPaths},
        {[&] { return RRM_mplGetDevicePathListCount(host, PORT, &route, &number, FREE); }, FREE_PATH_COUNT_OF_DEVICE,
         180, sentRoute},
        {[&] { return RRM_mplGetDevicePathListCount(host, PORT, &route, &number, EXPORTED); },
         opcodes::EXPORTED_PATH_COUNT_OF_DEVICE, 180, sentRoute},
        {[&] { return RRM_mplGetFreePathList(host, PORT, paths.get()); }, opcodes::FREE_PATHS, 344,
         zeroWord + sentPaths},
        {[&] { return RRM_mplGetFreePathListCount(host, PORT, &number); }, opcodes::FREE_PATH_COUNT, 108, ""},
    });

    // A control record without paths has four words: the type, the options (0x21) with three unused bytes, and two
    // reserved words. Further bytes of the caller's record must not be sent.
    constexpr uint32_t TYPE_WITHOUT_PATHS = 3;
    mplRouteControl control;
    memset(&control, 0xEE, sizeof control);
    control.controlType = TYPE_WITHOUT_PATHS;
    control.optionBits = 0x21;
    const std::string sentControl = formatWord(TYPE_WITHOUT_PATHS) + "eeeeee21 eeeeeeee eeeeeeee";
    constexpr size_t SPACE_FOR_PATHS = 8192, HEADER_OF_PATHS = 80, PATH_SIZE = 152;
    constexpr size_t SIZE_OF_SENT_PATHS = HEADER_OF_PATHS + PATH_SIZE;
    expectRequests({
        // The request always contains the largest possible number of control types.
        {[&] { return RRM_mplGetRouteControlTypes(host, PORT, makeEntryList(&_RM_MPL_CONTROL_TYPES::count, 1).get()); },
         opcodes::CONTROL_TYPES, 356, formatWord(32)},
        {[&] { return RRM_mplAddPathListToRoute(host, PORT, paths.get()); }, opcodes::ADD_PATHS_TO_ROUTE, 340,
         sentPaths},
        {[&] { return RRM_mplRemovePathListFromRoute(host, PORT, paths.get()); }, opcodes::REMOVE_PATHS_FROM_ROUTE, 340,
         sentPaths},
        {[&] { return RRM_mplCreateRoute(host, PORT, paths.get(), &control); }, opcodes::CREATE_ROUTE, 10348,
         sentPaths + formatZeros(SPACE_FOR_PATHS - SIZE_OF_SENT_PATHS) + sentControl},
        {[&] { return RRM_mplDeleteRoute(host, PORT, &route); }, opcodes::DELETE_ROUTE, 180, sentRoute},
        {[&] { return RRM_mplGetRouteControl(host, PORT, &route, &control, 16); }, opcodes::ROUTE_CONTROL, 180,
         sentRoute},
        {[&] { return RRM_mplSetRouteControl(host, PORT, &route, &control); }, SET_ROUTE_CONTROL, 1420,
         sentRoute + sentControl},
    });

    // Single paths. The status of a path begins with three numbers, which can have any value here.
    mplPathStatus status{48, 1, 5};
    mplPathInfo info;
    expectRequests({
        {[&] { return RRM_mplGetPathStatus(host, PORT, &route, &path, &status); }, PATH_STATUS, 252,
         sentRoute + sentPath},
        {[&] { return RRM_mplSetPathStatus(host, PORT, &route, &path, &status); }, SET_PATH_STATUS, 300,
         sentRoute + sentPath + formatWord(48) + formatWord(1) + formatWord(5)},
        {[&] { return RRM_mplGetPathInfo(host, PORT, &route, &path, &info); }, opcodes::PATH_INFO, 252,
         sentRoute + sentPath},
        {[&] { return RRM_mplGetExportedPaths(host, PORT, paths.get()); }, opcodes::EXPORTED_PATHS, 344,
         zeroWord + sentPaths},
        {[&] { return RRM_mplExportPaths(host, PORT, paths.get()); }, opcodes::EXPORT_PATHS, 344, zeroWord + sentPaths},
        {[&] { return RRM_mplImportPaths(host, PORT, makeEntryList(&mplPathList::pathCount, 0).get()); },
         opcodes::IMPORT_PATHS, 344, ""},
    });

    // The multipath driver and its settings
    const std::string portInReversedWords = "d0020010 030201f0";
    const std::string longestName(31, 'D');
    mplCfgParamEntry params[3];
    uint32_t paramCount = std::size(params);
    HBA_NAME name;
    expectRequests({
        {[&] { return RRM_IsHostRendlowEnabled(host, PORT, &number, data); }, opcodes::MULTIPATH_DRIVER_KIND, 112, ""},
        {[&] { return RRM_mplGetPortList(host, PORT, makeEntryList(&_RM_MPL_PORT_LIST::count, MOST_PORTS).get()); },
         MULTIPATH_PORTS, 196, formatWord(MOST_PORTS)},
        {[&] { return RRM_mplGetAdapterDriverDeviceInstance(host, PORT, &number); }, opcodes::DEVICE_INSTANCE, 116,
         portInReversedWords},
        {[&] { return RRM_mplGetAdapterWwn(host, PORT, 3, &name); }, PORT_NAME, 112, formatWord(3)},
        // The length of the device name, and the name. The bytes of each word are reversed, so "2:0:1" becomes ":0:2",
        // three zeros and "1".
        {[&] { return RRM_getUdevDeviceName(host, PORT, "2:0:1", data); }, opcodes::UDEV_NAME, 144,
         formatWord(5) + formatHex(":0:2") + "000000" + formatHex("1")},
        {[&] { return RRM_getUdevDeviceName(host, PORT, longestName.c_str(), data); }, opcodes::UDEV_NAME, 144,
         formatWord(31) + formatHex(std::string(28, 'D')) + "00" + formatHex("DDD")},
        {[&] { return RRM_mplGetCfgParam(host, PORT, params, &paramCount); }, opcodes::MULTIPATH_PARAMETERS, 112,
         formatWord(std::size(params))},
        {[&] { return RRM_mplSetCfgParam(host, PORT, 255, 7); }, SET_MULTIPATH_PARAMETER, 116,
         formatWord(255) + formatWord(7)},
    });
}

TEST_F(RemoteStorage, ChecksRepliesAndArgumentsForBindingsAndBooting)
{
    // Each row below contains a call, the reply of the agent, and the status that the call must return. NO_REQUEST
    // means that the call must not send a request.

    // These rows set bindings. In the request and in the reply, a binding has 564 bytes, because its last field,
    // isNvme, is not sent. The status in a refusal counts for any reason.
    constexpr size_t BEFORE_BINDINGS = 12, BINDING_SIZE = 564, MOST_BINDINGS = 114;
    const Call setBinding = [&] { return RRM_SetPersistentBinding(host, PORT, BIND_STORED, bindings.get()); };
    const auto setEmptyBindings = [&](uint32_t count) {
        return RRM_SetPersistentBinding(host, PORT, BIND_STORED,
                                        makeEntryList(&RM_BindingList::NumberOfEntries, count).get());
    };
    expectStatuses({
        {"a binding that is too short", setBinding,
         formatOrderToReplyWithPayload(opcodes::SET_BINDINGS, formatZeros(BEFORE_BINDINGS + BINDING_SIZE - 4)),
         RM_STATUS_ERROR_BAD_DATA},
        {"a refusal with a status, but without the reason REASON_VENDOR", setBinding,
         formatRefuseOrder(opcodes::SET_BINDINGS, {.reason = REASON_OTHER, .vendorByte = RM_STATUS_ERROR_SET_PBIND}),
         RM_STATUS_ERROR_SET_PBIND},
        {"too many bindings for a request", [&] { return setEmptyBindings(MOST_BINDINGS + 1); }, NO_REQUEST,
         RM_STATUS_ERROR_INVALID_ARG},
        // The status in the refusal shows that this request was sent.
        {"as many bindings as fit into a request", [&] { return setEmptyBindings(MOST_BINDINGS); },
         formatRefuseOrder(opcodes::SET_BINDINGS, {.vendorByte = RM_STATUS_ERROR_WWN_FORMAT}),
         RM_STATUS_ERROR_WWN_FORMAT},
    });
    EXPECT_EQ(bindings->entries[0].nodeState, NODE_STATE) << "the caller's binding must not change";

    // Read the range of target numbers. A reply contains an unused word and the seven words of the range. Replies of
    // older agents do not contain the last word (`extra`). The status in a refusal is ignored.
    constexpr uint32_t MAX_LUN = 6;
    const std::string unusedWord = formatZeros(4), fiveWords = formatZeros(5 * 4);
    const std::string rangeOfOlderAgent = unusedWord + fiveWords + formatWord(MAX_LUN);
    RM_BindingRange range{.extra = 77};
    const Call readRange = [&] { return RRM_GetRangeValue(host, PORT, &range); };
    expectStatuses({
        {"a range that is too short", readRange,
         formatOrderToReplyWithPayload(opcodes::TARGET_ID_RANGE, unusedWord + fiveWords), RM_STATUS_ERROR_BAD_DATA},
        {"a refusal whose status is ignored", readRange,
         formatRefuseOrder(opcodes::TARGET_ID_RANGE, {.vendorByte = RM_STATUS_ERROR_WWN_FORMAT}), RM_STATUS_ERROR},
        {"a range from an older agent", readRange,
         formatOrderToReplyWithPayload(opcodes::TARGET_ID_RANGE, rangeOfOlderAgent), RM_STATUS_OK},
    });
    EXPECT_EQ(range.maxLun, MAX_LUN);
    EXPECT_EQ(range.extra, 0u) << "the reply of an older agent does not contain this value";

    // Set the text for booting over the network. Its field has 16 bytes.
    expectStatuses({
        {"a text without space for its NUL", [&] { return RRM_SetNetbootParams(host, PORT, 1, "sixteen letters!"); },
         NO_REQUEST, RM_STATUS_ERROR_INVALID_ARG},
    });
}

TEST_F(RemoteStorage, ChecksTheLengthOfScsiReplies)
{
    // These functions send SCSI commands. Each row below contains one of the functions, and the reply of the agent.
    constexpr uint32_t INQUIRY_SIZE = 252, CAPACITY_SIZE = 16, LUN_LIST_SIZE = 24;  // of the callers' buffers
    constexpr uint32_t LONGEST_INQUIRY = 255;                                       // in a reply
    const Call inquiry = [&] { return RRM_ScsiInquiry(host, PORT, target, 0, data, INQUIRY_SIZE, sense, SENSE_SIZE); };
    const Call virtualInquiry = [&] {
        return RRM_VpScsiInquiry(host, PORT, virtualPort, target, 0, data, sizeof data, sense, SENSE_SIZE);
    };
    const Call readCapacity = [&] {
        return RRM_ScsiReadCapacity(host, PORT, target, 0, data, CAPACITY_SIZE, sense, SENSE_SIZE);
    };
    const Call reportLuns = [&] {
        return RRM_ScsiReportLUNs(host, PORT, target, data, LUN_LIST_SIZE, sense, SENSE_SIZE);
    };
    const Call readMapping = [&] {
        return RRM_GetFcpTargetMapping(host, PORT, makeEntryList(&RM_FcpTargetMapping::NumberOfEntries, 1).get());
    };

    // All replies contain an unused word, and then data. If the target reports a check condition, these data are its
    // sense data.
    const std::string unused = formatWord(0);
    const auto formatCheckConditionOrder = [](const char* opcode, size_t senseSize, uint8_t reason = REASON_VENDOR,
                                              uint32_t explanation = 0) {
        constexpr uint8_t CHECK_CONDITION = 0x11;
        constexpr size_t DATA_POSITION = 108;
        return formatRefuseOrder(opcode, {.reason = reason,
                                          .explanation = explanation,
                                          .vendorByte = CHECK_CONDITION,
                                          // This word at the end of the reply only gives the sense data their size.
                                          .statusWord = 1,
                                          .statusWordPosition = DATA_POSITION + senseSize - 4});
    };
    expectStatuses({
        {"no data", inquiry, formatOrderToReplyWithPayload(opcodes::SCSI_INQUIRY, unused), RM_STATUS_ERROR_BAD_DATA},
        {"a byte more than the buffer", inquiry,
         formatOrderToReplyWithPayload(opcodes::SCSI_INQUIRY, unused + formatZeros(INQUIRY_SIZE + 1)),
         RM_STATUS_ERROR_BUFFER_TOO_SMALL},
        {"the longest reply", virtualInquiry,
         formatOrderToReplyWithPayload(opcodes::VIRTUAL_SCSI_INQUIRY, unused + formatZeros(LONGEST_INQUIRY)),
         RM_STATUS_OK},
        {"a reply that is too long", virtualInquiry,
         formatOrderToReplyWithPayload(opcodes::VIRTUAL_SCSI_INQUIRY, unused + formatZeros(LONGEST_INQUIRY + 1)),
         RM_STATUS_ERROR_BAD_DATA},

        // For real ports, a check condition must have the reason "vendor" and no explanation. For virtual ports, these
        // two fields are not checked.
        {"check condition", inquiry, formatCheckConditionOrder(opcodes::SCSI_INQUIRY, SENSE_SIZE),
         RM_STATUS_ERROR_CHECK_CONDITION},
        {"too many sense data", inquiry, formatCheckConditionOrder(opcodes::SCSI_INQUIRY, SENSE_SIZE + 1),
         RM_STATUS_ERROR_BUFFER_TOO_SMALL},
        {"check condition with another reason", inquiry,
         formatCheckConditionOrder(opcodes::SCSI_INQUIRY, SENSE_SIZE, REASON_OTHER), RM_STATUS_ERROR},
        {"check condition with an explanation", inquiry,
         formatCheckConditionOrder(opcodes::SCSI_INQUIRY, SENSE_SIZE, REASON_VENDOR, 1), RM_STATUS_ERROR},
        {"check condition of a virtual port", virtualInquiry,
         formatCheckConditionOrder(opcodes::VIRTUAL_SCSI_INQUIRY, SENSE_SIZE, REASON_OTHER, 1),
         RM_STATUS_ERROR_CHECK_CONDITION},

        // These replies contain the number of the last block, the size of a block, and the same number with 64 bits. It
        // is needed only if the first number is ffffffff.
        {"incomplete number of the last block", readCapacity,
         formatOrderToReplyWithPayload(opcodes::SCSI_READ_CAPACITY, unused + "ffffffff 00000200 00000002000000"),
         RM_STATUS_ERROR_BAD_DATA},
        {"complete capacity", readCapacity,
         formatOrderToReplyWithPayload(opcodes::SCSI_READ_CAPACITY, unused + "ffffffff 00000200 0000000200000000"),
         RM_STATUS_OK},
        {"blocks without a size", readCapacity,
         formatOrderToReplyWithPayload(opcodes::SCSI_READ_CAPACITY, unused + formatWord(999) + formatZeros(12)),
         RM_STATUS_ERROR_BAD_DATA},

        // A list of LUNs has a header of 8 bytes, which begins with the size of all LUNs. The list may be incomplete
        // only if it does not fit into the buffer.
        {"too many sense data for a list", reportLuns,
         formatCheckConditionOrder(opcodes::SCSI_REPORT_LUNS, SENSE_SIZE + 1), RM_STATUS_ERROR},
        {"incomplete list", reportLuns,
         formatOrderToReplyWithPayload(opcodes::SCSI_REPORT_LUNS,
                                       unused + formatWord(LUN_LIST_SIZE - 8) + formatZeros(12)),
         RM_STATUS_ERROR_BAD_DATA},
        {"list without LUNs", reportLuns,
         formatOrderToReplyWithPayload(opcodes::SCSI_REPORT_LUNS, unused + formatWord(LUN_LIST_SIZE - 8)),
         RM_STATUS_ERROR_BAD_DATA},
        // This list has 32 bytes, but the caller's buffer has only 24. So the caller must read the list again anyway,
        // and the missing LUNs do not matter.
        {"list that is larger than the buffer", reportLuns,
         formatOrderToReplyWithPayload(opcodes::SCSI_REPORT_LUNS, unused + formatWord(LUN_LIST_SIZE)), RM_STATUS_OK},
        {"largest list", reportLuns,
         formatOrderToReplyWithPayload(opcodes::SCSI_REPORT_LUNS, unused + "fffffff8" + formatZeros(100)),
         RM_STATUS_OK},

        // The function for the mapping of targets returns only a few statuses of the agent. It replaces all other
        // statuses with RM_STATUS_ERROR.
        {"permitted status", readMapping,
         formatRefuseOrder(opcodes::TARGET_MAPPING, {.vendorByte = RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED}),
         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED},
        {"other status", readMapping,
         formatRefuseOrder(opcodes::TARGET_MAPPING, {.vendorByte = RM_STATUS_ERROR_HBA_BUSY}), RM_STATUS_ERROR},
    });
}

TEST_F(RemoteStorage, IncompleteDhchapRepliesDoNotChangeTheRecord)
{
    // Two functions that read data. Each row below contains one of the functions, and the reply of the agent.
    constexpr uint8_t UNCHANGED = 9;
    _RM_DHCHAP_STATE state{virtualPort, target, UNCHANGED};
    const Call readState = [&] { return RRM_GetAuthenticationState(host, PORT, &state); };
    uint32_t list[5] = {2};  // the capacity, and space for two entities with two words each
    const Call readList = [&] {
        return RRM_GetAuthConfigList(host, PORT, reinterpret_cast<_RM_DHCHAP_ENTITY_LIST*>(list));
    };

    // A reply contains an unused word, a status, and the record.
    constexpr size_t BEFORE_RECORD = 8, RECORD_SIZE = 40, LONGEST_PAYLOAD = 9216 - CT_GS3_HEADER_SIZE;
    const std::string unused = formatWord(0);
    expectStatuses({
        {"refusal with a status", readState,
         formatRefuseOrder(opcodes::DHCHAP_STATE, {.vendorByte = RM_STATUS_ERROR_HBA_BUSY}), RM_STATUS_ERROR_HBA_BUSY},
        {"refusal with a status, but without the reason REASON_VENDOR", readState,
         formatRefuseOrder(opcodes::DHCHAP_STATE, {.reason = REASON_OTHER, .vendorByte = RM_STATUS_ERROR_HBA_BUSY}),
         RM_STATUS_ERROR},
        {"reply that ends within the status", readState,
         formatOrderToReplyWithPayload(opcodes::DHCHAP_STATE, formatZeros(BEFORE_RECORD - 1)), RM_STATUS_ERROR},
        {"reply that is too long", readState,
         formatOrderToReplyWithPayload(opcodes::DHCHAP_STATE, formatZeros(LONGEST_PAYLOAD + 1)), RM_STATUS_ERROR},
        {"failure in an accepted reply", readState,
         formatOrderToReplyWithPayload(opcodes::DHCHAP_STATE,
                                       unused + formatWord(RM_STATUS_ERROR_NOT_CONFIGURED) + formatZeros(RECORD_SIZE)),
         RM_STATUS_ERROR_NOT_CONFIGURED},
        {"reply that ends within the record", readState,
         formatOrderToReplyWithPayload(opcodes::DHCHAP_STATE, formatZeros(BEFORE_RECORD + RECORD_SIZE - 1)),
         RM_STATUS_ERROR_BAD_DATA},
        {"list with two entries that contains only one", readList,
         formatOrderToReplyWithPayload(opcodes::DHCHAP_ENTITIES,
                                       formatZeros(BEFORE_RECORD) + formatWord(2) + formatZeros(8)),
         RM_STATUS_ERROR_BAD_DATA},
    });
    EXPECT_EQ(state.state, UNCHANGED) << "none of these replies may change the caller's record";
}

TEST_F(RemoteStorage, RejectsInvalidRepliesAndArgumentsForMultipathRequests)
{
    constexpr HBA_NAME HOST_WITHOUT_AGENT = {};
    const std::string unused = formatWord(0);

    // Each row below contains a call, the reply of the agent, and the status that the call must return. NO_REQUEST
    // means that the call must not send a request.

    // These rows read the number of routes, which must be the last word of the reply.
    expectStatuses({
        {"a reply that is too long", [&] { return RRM_mplGetRouteListCount(host, PORT, &number); },
         formatOrderToReplyWithPayload(opcodes::ROUTE_COUNT, formatZeros(12)), RM_STATUS_ERROR_BAD_DATA},
        {"a refusal without the reason REASON_VENDOR, whose status is ignored",
         [&] { return RRM_mplGetRouteListCount(host, PORT, &number); },
         formatRefuseOrder(opcodes::ROUTE_COUNT, {.reason = REASON_OTHER, .vendorByte = 5}), RM_STATUS_ERROR},
        {"a host without an agent", [&] { return RRM_mplGetRouteListCount(HOST_WITHOUT_AGENT, PORT, &number); },
         NO_REQUEST, RM_STATUS_ERROR},
        {"a null pointer", [&] { return RRM_mplGetRouteListCount(host, PORT, nullptr); }, NO_REQUEST,
         RM_STATUS_ERROR_INVALID_ARG},
    });

    // A list consists of the number of routes, a zero word, and the routes. Each reply contains an unused word, the
    // position of a chunk in the list, and the chunk.
    constexpr size_t ROUTE_SIZE = 148;
    const std::string zeroWord = formatWord(0), emptyRoute = formatZeros(ROUTE_SIZE), surplusWord = formatWord(0);
    const Call readRoutes = [&] {
        return RRM_mplGetRouteList(host, PORT, makeEntryList(&mplRouteList::routeCount, 2).get());
    };
    const auto formatChunkOrder = [&](uint32_t position, const std::string& content) {
        return formatOrderToReplyWithPayload(opcodes::ROUTES, unused + formatWord(position) + content);
    };
    expectStatuses({
        {"more data than the list can contain", readRoutes,
         formatChunkOrder(0, formatWord(2) + zeroWord + emptyRoute + emptyRoute + surplusWord),
         RM_STATUS_ERROR_BAD_DATA},
        {"more data than the number says", readRoutes,
         formatChunkOrder(0, formatWord(1) + zeroWord + emptyRoute + surplusWord), RM_STATUS_ERROR_BAD_DATA},
        {"a chunk from another position than the requested one", readRoutes,
         formatChunkOrder(4, formatWord(1) + zeroWord + emptyRoute), RM_STATUS_ERROR_BAD_DATA},
        // The chunk contains only a part of the list, so the library requests the next one.
        {"the first chunk again instead of the next one", readRoutes,
         formatChunkOrder(0, formatWord(2) + formatZeros(100)), RM_STATUS_ERROR_BAD_DATA},
        {"a chunk that ends within the header of the list", readRoutes, formatChunkOrder(0, formatZeros(4)),
         RM_STATUS_ERROR_BAD_DATA},
        // The list of free routes is not sent in chunks, but in one reply.
        {"two free routes, of which one is missing",
         [&] { return RRM_mplGetFreeRouteList(host, PORT, makeEntryList(&mplRouteList::routeCount, 2).get()); },
         formatOrderToReplyWithPayload(opcodes::FREE_ROUTES, unused + formatWord(2) + zeroWord + emptyRoute),
         RM_STATUS_ERROR_BAD_DATA},
    });

    // A reply contains the number of control types, a header, and the types. There are at most 32 types. Agents always
    // send at least one entry.
    constexpr uint32_t MOST_TYPES = 32;
    constexpr size_t HEADER_SIZE = 204, TYPE_SIZE = 40;
    const auto readTypes = [](const HBA_NAME& from) {
        return RRM_mplGetRouteControlTypes(from, PORT, makeEntryList(&_RM_MPL_CONTROL_TYPES::count, 40).get());
    };
    const auto formatTypesOrder = [&](uint32_t reportedCount, uint32_t sentCount) {
        return formatOrderToReplyWithPayload(
            opcodes::CONTROL_TYPES,
            unused + formatWord(reportedCount) + formatZeros(HEADER_SIZE + sentCount * TYPE_SIZE));
    };
    expectStatuses({
        {"as many types as possible", [&] { return readTypes(host); }, formatTypesOrder(MOST_TYPES, MOST_TYPES),
         RM_STATUS_OK},
        {"too many types", [&] { return readTypes(host); }, formatTypesOrder(MOST_TYPES + 1, MOST_TYPES + 1),
         RM_STATUS_ERROR_BAD_DATA},
        {"two types, of which one is missing", [&] { return readTypes(host); }, formatTypesOrder(2, 1),
         RM_STATUS_ERROR_BAD_DATA},
        {"an incomplete entry", [&] { return readTypes(host); },
         formatOrderToReplyWithPayload(opcodes::CONTROL_TYPES,
                                       unused + formatWord(0) + formatZeros(HEADER_SIZE) + formatZeros(TYPE_SIZE - 4)),
         RM_STATUS_ERROR_BAD_DATA},
        {"a host without an agent", [&] { return readTypes(HOST_WITHOUT_AGENT); }, NO_REQUEST,
         RM_STATUS_ERROR_BAD_DATA},
    });

    // Ports and paths that do not fit into a request, or into the reply
    const auto makePathList = [](uint32_t count) { return makeEntryList(&mplPathList::pathCount, count); };
    constexpr uint32_t MOST_PATHS_OF_ROUTE = 8;
    constexpr uint32_t MOST_EXPORTED_PATHS = 106;  // a request has at most 16383 bytes, and a path has 152
    mplRouteControl control{};
    expectStatuses({
        {"too many ports",
         [&] { return RRM_mplGetPortList(host, PORT, makeEntryList(&_RM_MPL_PORT_LIST::count, MOST_PORTS + 1).get()); },
         NO_REQUEST, RM_STATUS_ERROR},
        {"too many paths for a route",
         [&] { return RRM_mplCreateRoute(host, PORT, makePathList(MOST_PATHS_OF_ROUTE + 1).get(), &control); },
         NO_REQUEST, RM_STATUS_ERROR_BAD_DATA},
        {"no path to add", [&] { return RRM_mplAddPathListToRoute(host, PORT, makePathList(0).get()); }, NO_REQUEST,
         RM_STATUS_ERROR_BAD_DATA},
        {"too many paths to export",
         [&] { return RRM_mplExportPaths(host, PORT, makePathList(MOST_EXPORTED_PATHS + 1).get()); }, NO_REQUEST,
         RM_STATUS_ERROR_BAD_DATA},
        {"as many exported paths as possible",
         [&] { return RRM_mplExportPaths(host, PORT, makePathList(MOST_EXPORTED_PATHS).get()); },
         formatOrderToReplyWithPayload(opcodes::EXPORT_PATHS, formatZeros(8)), RM_STATUS_OK},
    });

    // A control record begins with its type, which is a word. The record in the reply ends one word too early.
    constexpr uint32_t CONTROL_HEADER = 16, CONTROL_SIZE_OF_TYPE_1 = 160;  // in bytes
    const std::string type1 = formatWord(1), restWithoutLastWord = formatZeros(CONTROL_SIZE_OF_TYPE_1 - 4 - 4);
    expectStatuses({
        {"a buffer that is smaller than the header of a control record",
         [&] { return RRM_mplGetRouteControl(host, PORT, &route, &control, CONTROL_HEADER - 1); }, NO_REQUEST,
         RM_STATUS_ERROR_BAD_DATA},
        {"a reply whose control record of type 1 is one word too short",
         [&] { return RRM_mplGetRouteControl(host, PORT, &route, &control, CONTROL_SIZE_OF_TYPE_1); },
         formatOrderToReplyWithPayload(opcodes::ROUTE_CONTROL, unused + type1 + restWithoutLastWord),
         RM_STATUS_ERROR_BAD_DATA},
    });

    // Arguments that are too large
    constexpr uint32_t LONGEST_INTERVAL = 255, LONGEST_DEVICE_NAME = 31;
    expectStatuses({
        {"an interval that is too long", [&] { return RRM_mplSetCfgParam(host, PORT, 0, LONGEST_INTERVAL + 1); },
         NO_REQUEST, RM_STATUS_ERROR},
        {"a device name that is too long",
         [&] { return RRM_getUdevDeviceName(host, PORT, std::string(LONGEST_DEVICE_NAME + 1, 'D').c_str(), data); },
         NO_REQUEST, RM_STATUS_ERROR},
    });

    // These replies contain the name of a device: two unused words, the length of the name, and the name in whole
    // words.
    constexpr uint32_t LONGEST_UDEV_NAME = 249;  // the limit that RmMultipath.h documents
    const Call readUdevName = [&] { return RRM_getUdevDeviceName(host, PORT, "sda", data); };
    expectStatuses({
        {"a name that is too long", readUdevName,
         formatOrderToReplyWithPayload(opcodes::UDEV_NAME,
                                       formatZeros(8) + formatWord(LONGEST_UDEV_NAME + 1) + formatZeros(252)),
         RM_STATUS_ERROR},
        {"a name that is shorter than its length", readUdevName,
         formatOrderToReplyWithPayload(opcodes::UDEV_NAME, formatZeros(8) + formatWord(5) + formatZeros(4)),
         RM_STATUS_ERROR_BAD_DATA},
    });

    // The multipath driver reports a failure, but also sends a number.
    expectStatuses({
        {"a failure with a number", [&] { return RRM_mplGetAdapterDriverDeviceInstance(host, PORT, &number); },
         formatOrderToReplyWithPayload(opcodes::DEVICE_INSTANCE,
                                       unused + formatWord(RM_STATUS_ERROR_INVALID_HANDLE) + formatWord(5)),
         RM_STATUS_ERROR_INVALID_HANDLE},
    });
    EXPECT_EQ(number, 5) << "the number must be copied even if the status is a failure";
}

TEST_F(RemoteStorage, RequestsTheRestAfterAShortChunk)
{
    // A list of 70 routes is sent in two chunks. The first one fills the longest possible reply, after a header, an
    // unused word and the position of the chunk.
    constexpr uint32_t ROUTES = 70, LONGEST_REPLY = 9216;
    constexpr uint32_t SECOND_CHUNK = LONGEST_REPLY - CT_GS3_HEADER_SIZE - 2 * sizeof(uint32_t);  // its position
    const auto list = makeEntryList(&mplRouteList::routeCount, ROUTES);
    const std::string headOfSecondChunk = formatWord(0) + formatWord(SECOND_CHUNK);

    // The second chunk is empty. The last order makes the agent reply normally to the first request, and then send the
    // empty chunk.
    agent.sendOrder("routes " + std::to_string(ROUTES));
    agent.sendOrder(formatOrderToReplyWithPayload(opcodes::ROUTES, headOfSecondChunk));
    agent.sendOrder(formatSkipOrder(opcodes::ROUTES, 1));
    EXPECT_EQ(RRM_mplGetRouteList(host, PORT, list.get()), RM_STATUS_ERROR_BAD_DATA);

    // Only 8 of the 10 bytes in the second chunk are complete words. So the third request begins after these 8 bytes.
    // The agent sends this chunk only once, as its second reply.
    agent.replyNormally();
    agent.sendOrder(formatOrderToReplyWithPayload(opcodes::ROUTES, headOfSecondChunk + formatZeros(10)));
    agent.sendOrder(formatSkipOrder(opcodes::ROUTES, 1));
    agent.sendOrder(formatLimitOrder(opcodes::ROUTES, 1));
    ASSERT_EQ(RRM_mplGetRouteList(host, PORT, list.get()), RM_STATUS_OK);
    constexpr size_t CHUNK_POSITION = 108;  // in a request
    EXPECT_EQ(formatHex(agent.receivedRequests().at(2).substr(CHUNK_POSITION, 4)), formatWord(SECOND_CHUNK + 8));
    // The agent names the routes "device 0" to "device 69".
    EXPECT_STREQ(reinterpret_cast<char*>(list->entries[ROUTES - 1].validationId.value), "device 69");
}
