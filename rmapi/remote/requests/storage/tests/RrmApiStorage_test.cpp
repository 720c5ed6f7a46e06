// run: simhost --scenario none --net rrm-storage=10.61.0.1
// Compares requests with bytes that were written by hand, and checks the handling of wrong replies.
#include <functional>

#include "rmapi/adapters/boards/EntryList.h"
#include "rmapi/remote/requests/storage/RrmApiBindings.h"
#include "rmapi/remote/requests/storage/RrmApiDhchap.h"
#include "rmapi/remote/requests/storage/RrmApiLuns.h"
#include "rmapi/remote/requests/storage/RrmApiMultipath.h"
#include "rmapi/remote/requests/storage/RrmApiPortServices.h"
#include "rmapi/remote/requests/storage/RrmApiScsi.h"
#include "simulation/testing/CtTest.h"

namespace {

constexpr size_t OPCODE_POSITION = 8;  // in a request, as the agent receives it

using Call = std::function<RM_STATUS()>;

// Returns this number of zero bytes in hexadecimal.
std::string zeros(size_t count)
{
    return std::string(2 * count, '0');
}

class RemoteStorage : public CtTest {
protected:
    RemoteStorage()
    {
        bindings->entries[0] = {.Type = 2, .targetID = 9, .FcpLun = 0x0102, .nodeState = 0x77, .isNvme = 0x55};
        paths->routeId = first;
        paths->entries[0] = {second, first, 0x11, 0x22};
    }

    struct Layout {
        Call call;
        uint16_t opcode;
        size_t size;
        std::string payload;  // in hexadecimal, without the first word; all further bytes are zero
    };
    // Makes each call, and compares the request with the expected bytes. The agent refuses all requests.
    void expectLayouts(const std::vector<Layout>& rows)
    {
        for (const Layout& row : rows) {
            agent.sendOrder("normal");
            agent.sendOrder((testing::Message() << "refuse " << std::hex << row.opcode << " ff 0 0").GetString());
            SCOPED_TRACE(testing::Message() << std::hex << row.opcode);
            EXPECT_NE(row.call(), RM_STATUS_OK) << "a refusal without a status must be a failure";
            const std::string request = agent.receivedRequests().at(0);
            const size_t header = row.opcode == 0x750 ? 240 : 104;
            std::string expected = parseHex("000000c9" + row.payload);
            expected.resize(row.size - header);
            EXPECT_EQ(loadBe<uint16_t>(request.data() + OPCODE_POSITION), row.opcode);
            EXPECT_EQ(formatHex(request.substr(header)), formatHex(expected));
        }
    }

    struct Reply {
        Call call;
        std::string order;  // tells the agent how to reply; empty if the call must not send a request
        RM_STATUS status;
    };
    // Makes each call, and compares its status.
    void expectStatuses(const std::vector<Reply>& rows)
    {
        for (const Reply& row : rows) {
            agent.sendOrder("normal");
            if (!row.order.empty())
                agent.sendOrder(row.order);
            EXPECT_EQ(row.call(), row.status) << "row " << &row - rows.data();
            EXPECT_EQ(agent.receivedRequests().empty(), row.order.empty()) << "row " << &row - rows.data();
        }
    }

    sim::TestAgent agent{"rrm-storage=10.61.0.2", "", "none"};
    const HBA_NAME host = agent.host(), other = {{0x2F, 0, 0, 0, 0, 0, 0, 1}}, target = {{0x50, 0, 0, 0, 0, 0, 0, 2}};
    const std::string port = formatHex(PORT), names = port + formatHex(host),
                      otherAndTarget = formatHex(other) + formatHex(target);
    const EntryList<RM_BindingList> bindings = makeEntryList(&RM_BindingList::NumberOfEntries, 1);

    const mplIdentifier first = {7, 1, 5, 0, "route"}, second = {8, 0, 0, 0, {1, 2, 3, 4}};
    const std::string firstId = "00010007 00000005 74756f72 00000065" + zeros(56),
                      secondId = "00000008 00000000 04030201" + zeros(60);
    const EntryList<mplPathList> paths = makeEntryList(&mplPathList::pathCount, 1);
    const std::string onePath = firstId + "00000001 00000000" + secondId + firstId + "00000011 00000022";

    int32_t number = 77;
    uint32_t word = 77;
    char data[300] = {}, sense[18] = {};
};

}  // namespace

TEST_F(RemoteStorage, SendsRequestsForBindingsScsiAndLunsInTheAgreedFormat)
{
    constexpr uint64_t LUN = 0x2C41;
    const std::string binding = "00000001 00000000 00000002" + zeros(260) + "00000009" + zeros(28) +
                                "0000000000000102" + zeros(256) + "00000077";
    const RM_OAS_LUN_INFO info{1, 9, {0xEE, 0xEE}, 300, 1};
    RM_BindingRange range;
    _RM_PRIORITY_LEVEL_LIST levels;
    expectLayouts({
        {[&] { return RRM_GetPersistentBinding(host, PORT, 1, bindings.get()); }, 0x171, 136,
         "00000002" + zeros(8) + names},
        {[&] { return RRM_SetPersistentBinding(host, PORT, 3, bindings.get()); }, 0x172, 700,
         "00000003" + names + binding},
        {[&] { return RRM_RemovePersistentBinding(host, PORT, bindings.get()); }, 0x173, 700,
         zeros(4) + names + binding},
        {[&] { return RRM_RemoveAllPersistentBindings(host, PORT); }, 0x174, 128, zeros(4) + names},
        {[&] { return RRM_GetBindingCapability(host, PORT, &word); }, 0x175, 128, zeros(4) + names},
        {[&] { return RRM_SetBindingSupport(host, PORT, 0x1002); }, 0x177, 132, "00000000 00001002" + names},
        {[&] { return RRM_GetRangeValue(host, PORT, &range); }, 0x179, 128, zeros(4) + names},
        {[&] { return RRM_AutoPBState(host, PORT, &number); }, 0x17A, 128, zeros(4) + names},
        {[&] { return RRM_AutoPBConfigure(host, PORT, 2); }, 0x17B, 132, "00000000 00000002" + names},
        {[&] {
             return RRM_GetFcpTargetMapping(host, PORT, makeEntryList(&RM_FcpTargetMapping::NumberOfEntries, 1).get());
         },
         0x161, 136, zeros(12) + names},
        {[&] { return RRM_ScsiReportLUNs(host, PORT, target, data, 300, sense, 18); }, 0x162, 136,
         zeros(4) + names + formatHex(target)},
        {[&] { return RRM_ScsiInquiry(host, PORT, target, LUN, data, 300, sense, 18); }, 0x163, 144,
         "00000000 412c" + zeros(6) + names + formatHex(target)},
        {[&] { return RRM_ScsiReadCapacity(host, PORT, target, LUN, data, 300, sense, 18); }, 0x164, 144,
         "00000000 412c" + zeros(6) + names + formatHex(target)},
        {[&] { return RRM_VpScsiReportLUNs(host, PORT, other, target, data, 300, sense, 18); }, 0x165, 144,
         zeros(4) + names + otherAndTarget},
        {[&] { return RRM_VpScsiInquiry(host, PORT, other, target, LUN, data, 300, sense, 18); }, 0x166, 152,
         "00000000 412c" + zeros(6) + names + otherAndTarget},
        {[&] { return RRM_VpScsiReadCapacity(host, PORT, other, target, LUN, data, 300, sense, 18); }, 0x167, 152,
         "00000000 412c" + zeros(6) + names + otherAndTarget},
        {[&] { return RRM_GetLunList(host, PORT, target, 1, makeEntryList(&RM_LUN_LIST::count, 1).get()); }, 0x1E1, 136,
         "00000001" + zeros(8) + port + formatHex(target)},
        {[&] { return RRM_SetLunMask(host, PORT, target, 1, 2, 3, 0x80000001); }, 0x1E2, 152,
         "00000001 00000002 00000003 80000001" + zeros(12) + port + formatHex(target)},
        {[&] { return RRM_GetLunUnMaskByHba(host, PORT, 1, &number); }, 0x1E3, 128, "00000001" + zeros(8) + port},
        {[&] { return RRM_GetLunUnMaskByTarget(host, PORT, target, 1, &number); }, 0x1E4, 136,
         "00000001" + zeros(8) + port + formatHex(target)},
        {[&] { return RRM_RescanLuns(host, PORT, target); }, 0x1E5, 136, zeros(12) + port + formatHex(target)},
        {[&] { return RRM_SetOASLunState(host, PORT, other, target, 300, 1, 2); }, 0x1E6, 152,
         "0000012c 00000001 00000002" + port + zeros(8) + otherAndTarget},
        {[&] {
             return RRM_GetOASLunList(host, PORT, other, target, 1, makeEntryList(&RM_OAS_LUN_LIST::count, 5).get());
         },
         0x1E7, 144, "00000001 00000000 00000005" + port + otherAndTarget},
        {[&] {
             return RRM_GetOASLunListV2(host, PORT, other, target, 1,
                                        makeEntryList(&RM_OAS_LUN_LIST_V2::count, 5).get());
         },
         0x1E8, 144, "01000000 00000000 05000000" + port + otherAndTarget},
        {[&] { return RRM_SetOASLunInfo(host, PORT, other, target, 2, &info); }, 0x1EB, 156,
         "01090000 0000012c 00000001 02000000" + port + zeros(8) + otherAndTarget},
        {[&] { return RRM_SetBootBiosState(host, PORT, 1); }, 0x118, 128, "00000001" + names},
        {[&] { return RRM_SetNetbootParams(host, PORT, 1, "PXE"); }, 0x12E, 144, "00000001 505845" + zeros(13) + names},
        {[&] { return RRM_SetNetbootParams(host, PORT, 0, nullptr); }, 0x12E, 144, zeros(20) + names},
        {[&] { return RRM_GetPriorityLevelList(host, PORT, &levels); }, 0x750, 264, zeros(4) + names},
    });
}

TEST_F(RemoteStorage, SendsDhchapRequestsInTheAgreedFormat)
{
    _RM_DHCHAP_CONFIG config{other, target, 300, 2, 1, {1}, {2, 1}, {5, 4}, 1000};
    const _RM_DHCHAP_SECRET secret{3, 1, "abc"};
    _RM_DHCHAP_PASSWORD password{other, target, secret, secret, secret, secret};
    _RM_DHCHAP_STATE state{other, target, 9, 9};
    uint32_t list[5] = {2, 0x11111111, 0x22222222, 0x33333333, 0x44444444};
    const std::string entry = otherAndTarget + "012c0201 01000000 02010000 0504000000000000 000003e8";
    const std::string one = "00030001 616263" + zeros(125), four = otherAndTarget + one + one + one + one;
    expectLayouts({
        {[&] { return RRM_GetAuthConfigList(host, PORT, reinterpret_cast<_RM_DHCHAP_ENTITY_LIST*>(list)); }, 0x1EE, 704,
         port + "00000002 02000000 11111111 22222222 33333333"},
        {[&] { return RRM_GetAuthenticationConfig(host, PORT, &config); }, 0x1F0, 704, port + entry},
        {[&] { return RRM_SetAuthenticationConfig(host, PORT, &config, &secret); }, 0x1F1, 704, port + entry + one},
        {[&] { return RRM_DeleteAuthenticationConfig(host, PORT, target, &secret); }, 0x1F2, 704,
         port + formatHex(target) + one},
        {[&] { return RRM_InitiateAuthentication(host, PORT, target); }, 0x1F3, 704, port + formatHex(target)},
        {[&] { return RRM_GetAuthenticationPassWord(host, PORT, &password); }, 0x1F4, 704, port + four},
        {[&] { return RRM_SetAuthenticationPassWord(host, PORT, &password); }, 0x1F5, 704, port + four},
        {[&] { return RRM_GetAuthenticationState(host, PORT, &state); }, 0x1F6, 704, port + otherAndTarget},
    });
}

TEST_F(RemoteStorage, RejectsSecretsThatAreLongerThanTheirField)
{
    _RM_DHCHAP_PASSWORD password{other, target, {7}, {7}};
    const Call get = [&] { return RRM_GetAuthenticationPassWord(host, PORT, &password); };
    const auto formatPasswordReply = [&](const std::string& localLength, const std::string& remoteLength) {
        return formatAcceptOrder("1f4", "000000c9 00000000" + otherAndTarget + localLength + "0001" + zeros(128) +
                                            remoteLength + "0001" + zeros(128 + 264));
    };

    // One of the two secrets is longer than 128 bytes.
    expectStatuses({
        {get, formatPasswordReply("0081", "0000"), RM_STATUS_ERROR_BAD_DATA},
        {get, formatPasswordReply("0000", "0081"), RM_STATUS_ERROR_BAD_DATA},
    });
    EXPECT_EQ(std::pair(int(password.currentLocal.length), int(password.currentRemote.length)), std::pair(7, 7));

    // Both secrets fill their fields.
    expectStatuses({
        {get, formatPasswordReply("0080", "0080"), RM_STATUS_OK},
    });
    EXPECT_EQ(std::pair(int(password.currentLocal.length), int(password.currentRemote.length)), std::pair(128, 128));
}

TEST_F(RemoteStorage, SendsMultipathRequestsInTheAgreedFormat)
{
    const auto routes = [] { return makeEntryList(&mplRouteList::routeCount, 2); };
    mplRouteControl control;
    memset(&control, 0xEE, sizeof control);  // the bytes behind the fields of this control type must not be sent
    control.controlType = 3, control.optionBits = 0x21;
    const std::string head = "00000003 eeeeee21 eeeeeeee eeeeeeee";
    mplPathStatus status{48, 1, 5};
    mplPathInfo info;
    mplCfgParamEntry params[3];
    HBA_NAME name;
    word = 3;
    expectLayouts({
        {[&] { return RRM_mplGetRouteList(host, PORT, routes().get()); }, 0x190, 268, "00000000 00000002"},
        {[&] { return RRM_mplGetRouteListCount(host, PORT, &number); }, 0x191, 108, ""},
        {[&] { return RRM_mplGetFreeRouteList(host, PORT, routes().get()); }, 0x192, 264, "00000002"},
        {[&] { return RRM_mplGetPathList(host, PORT, paths.get()); }, 0x193, 344, zeros(4) + onePath},
        {[&] { return RRM_mplGetDevicePathList(host, PORT, paths.get(), 2); }, 0x194, 344, zeros(4) + onePath},
        {[&] { return RRM_mplGetDevicePathList(host, PORT, paths.get(), 0); }, 0x1AD, 344, zeros(4) + onePath},
        {[&] { return RRM_mplGetDevicePathListCount(host, PORT, &first, &number, 2); }, 0x195, 180, firstId},
        {[&] { return RRM_mplGetDevicePathListCount(host, PORT, &first, &number, 0); }, 0x1AC, 180, firstId},
        {[&] { return RRM_mplGetFreePathList(host, PORT, paths.get()); }, 0x196, 344, zeros(4) + onePath},
        {[&] { return RRM_mplGetFreePathListCount(host, PORT, &number); }, 0x197, 108, ""},
        {[&] { return RRM_mplGetRouteControlTypes(host, PORT, makeEntryList(&_RM_MPL_CONTROL_TYPES::count, 1).get()); },
         0x198, 356, "00000020"},
        {[&] { return RRM_mplAddPathListToRoute(host, PORT, paths.get()); }, 0x199, 340, onePath},
        {[&] { return RRM_mplRemovePathListFromRoute(host, PORT, paths.get()); }, 0x19A, 340, onePath},
        {[&] { return RRM_mplCreateRoute(host, PORT, paths.get(), &control); }, 0x19B, 10348,
         onePath + zeros(8192 - 232) + head},
        {[&] { return RRM_mplDeleteRoute(host, PORT, &first); }, 0x19C, 180, firstId},
        {[&] { return RRM_mplGetRouteControl(host, PORT, &first, &control, 16); }, 0x19D, 180, firstId},
        {[&] { return RRM_mplSetRouteControl(host, PORT, &first, &control); }, 0x19E, 1420, firstId + head},
        {[&] { return RRM_mplGetPathStatus(host, PORT, &first, &second, &status); }, 0x19F, 252, firstId + secondId},
        {[&] { return RRM_mplSetPathStatus(host, PORT, &first, &second, &status); }, 0x1A0, 300,
         firstId + secondId + "00000030 00000001 00000005"},
        {[&] { return RRM_mplGetPathInfo(host, PORT, &first, &second, &info); }, 0x1A1, 252, firstId + secondId},
        {[&] { return RRM_mplGetExportedPaths(host, PORT, paths.get()); }, 0x1A2, 344, zeros(4) + onePath},
        {[&] { return RRM_mplExportPaths(host, PORT, paths.get()); }, 0x1A3, 344, zeros(4) + onePath},
        {[&] { return RRM_mplImportPaths(host, PORT, makeEntryList(&mplPathList::pathCount, 0).get()); }, 0x1A4, 344,
         ""},
        {[&] { return RRM_IsHostRendlowEnabled(host, PORT, &number, data); }, 0x1A5, 112, ""},
        {[&] { return RRM_mplGetPortList(host, PORT, makeEntryList(&_RM_MPL_PORT_LIST::count, 203).get()); }, 0x1A6,
         196, "000000cb"},
        {[&] { return RRM_mplGetAdapterDriverDeviceInstance(host, PORT, &number); }, 0x1A7, 116, "d0020010 030201f0"},
        {[&] { return RRM_mplGetAdapterWwn(host, PORT, 3, &name); }, 0x1A8, 112, "00000003"},
        {[&] { return RRM_getUdevDeviceName(host, PORT, "2:0:1", data); }, 0x1A9, 144, "00000005 3a303a32 00000031"},
        {[&] { return RRM_getUdevDeviceName(host, PORT, std::string(31, 'D').c_str(), data); }, 0x1A9, 144,
         "0000001f" + std::string(56, '4') + "00444444"},
        {[&] { return RRM_mplGetCfgParam(host, PORT, params, &word); }, 0x1AA, 112, "00000003"},
        {[&] { return RRM_mplSetCfgParam(host, PORT, 255, 7); }, 0x1AB, 116, "000000ff 00000007"},
    });
}

TEST_F(RemoteStorage, ShortBindingRepliesDoNotChangeTheRecord)
{
    RM_BindingRange range{.extra = 77};
    const Call set = [&] { return RRM_SetPersistentBinding(host, PORT, 1, bindings.get()); };
    const Call getRange = [&] { return RRM_GetRangeValue(host, PORT, &range); };
    expectStatuses({
        {set, formatAcceptOrder("172", zeros(12 + 560)), RM_STATUS_ERROR_BAD_DATA},
        {set, "refuse 172 9 0 e4", RM_STATUS_ERROR_SET_PBIND},
        {[&] {
             return RRM_SetPersistentBinding(host, PORT, 1, makeEntryList(&RM_BindingList::NumberOfEntries, 115).get());
         },
         "", RM_STATUS_ERROR_INVALID_ARG},
        {[&] {
             return RRM_SetPersistentBinding(host, PORT, 1, makeEntryList(&RM_BindingList::NumberOfEntries, 114).get());
         },
         "refuse 172 ff 0 5", RM_STATUS_ERROR_WWN_FORMAT},
        {getRange, formatAcceptOrder("179", zeros(24)), RM_STATUS_ERROR_BAD_DATA},
        {getRange, "refuse 179 ff 0 5", RM_STATUS_ERROR},
        {getRange, formatAcceptOrder("179", zeros(24) + "00000006"), RM_STATUS_OK},
        {[&] { return RRM_SetNetbootParams(host, PORT, 1, "sixteen letters!"); }, "", RM_STATUS_ERROR_INVALID_ARG},
    });
    EXPECT_EQ(bindings->entries[0].nodeState, 0x77u);
    EXPECT_EQ(std::pair(range.maxLun, range.extra), std::pair(6u, 0u));
}

TEST_F(RemoteStorage, ChecksTheLengthOfScsiReplies)
{
    const Call inquiry = [&] { return RRM_ScsiInquiry(host, PORT, target, 0, data, 252, sense, 18); };
    const Call virtualInquiry = [&] { return RRM_VpScsiInquiry(host, PORT, other, target, 0, data, 300, sense, 18); };
    const Call capacity = [&] { return RRM_ScsiReadCapacity(host, PORT, target, 0, data, 16, sense, 18); };
    const Call report = [&] { return RRM_ScsiReportLUNs(host, PORT, target, data, 24, sense, 18); };
    const Call mapping = [&] {
        return RRM_GetFcpTargetMapping(host, PORT, makeEntryList(&RM_FcpTargetMapping::NumberOfEntries, 1).get());
    };
    // The sense buffer has 18 bytes. A refusal with a word at byte 122 contains 18 bytes of sense data, and a refusal
    // with a word at byte 123 contains 19 bytes.
    expectStatuses({
        {inquiry, formatAcceptOrder("163", zeros(4)), RM_STATUS_ERROR_BAD_DATA},
        {inquiry, formatAcceptOrder("163", zeros(4 + 253)), RM_STATUS_ERROR_BUFFER_TOO_SMALL},
        {virtualInquiry, formatAcceptOrder("166", zeros(4 + 255)), RM_STATUS_OK},
        {virtualInquiry, formatAcceptOrder("166", zeros(4 + 256)), RM_STATUS_ERROR_BAD_DATA},
        {inquiry, "refuse 163 ff 0 11 122 1", RM_STATUS_ERROR_CHECK_CONDITION},
        {inquiry, "refuse 163 ff 0 11 123 1", RM_STATUS_ERROR_BUFFER_TOO_SMALL},
        {inquiry, "refuse 163 9 0 11 122 1", RM_STATUS_ERROR},
        {inquiry, "refuse 163 ff 1 11 122 1", RM_STATUS_ERROR},
        {virtualInquiry, "refuse 166 9 1 11 122 1", RM_STATUS_ERROR_CHECK_CONDITION},
        {capacity, formatAcceptOrder("164", "00000000 ffffffff 00000200 00000002" + zeros(3)),
         RM_STATUS_ERROR_BAD_DATA},
        {capacity, formatAcceptOrder("164", "00000000 ffffffff 00000200 00000002" + zeros(4)), RM_STATUS_OK},
        {capacity, formatAcceptOrder("164", "00000000 000003e7" + zeros(12)), RM_STATUS_ERROR_BAD_DATA},
        {report, "refuse 162 ff 0 11 123 1", RM_STATUS_ERROR},
        {report, formatAcceptOrder("162", "00000000 00000010" + zeros(12)), RM_STATUS_ERROR_BAD_DATA},
        {report, formatAcceptOrder("162", "00000000 00000010"), RM_STATUS_ERROR_BAD_DATA},
        {report, formatAcceptOrder("162", "00000000 00000018"), RM_STATUS_OK},
        {report, formatAcceptOrder("162", "00000000 fffffff8" + zeros(100)), RM_STATUS_OK},
        {mapping, "refuse 161 ff 0 fb", RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED},
        {mapping, "refuse 161 ff 0 40", RM_STATUS_ERROR},
    });
}

TEST_F(RemoteStorage, IncompleteDhchapRepliesDoNotChangeTheRecord)
{
    _RM_DHCHAP_STATE state{other, target, 9};
    const Call readState = [&] { return RRM_GetAuthenticationState(host, PORT, &state); };
    uint32_t list[5] = {2};
    expectStatuses({
        {readState, "refuse 1f6 ff 0 40", RM_STATUS_ERROR_HBA_BUSY},
        {readState, "refuse 1f6 9 0 40", RM_STATUS_ERROR},
        {readState, formatAcceptOrder("1f6", zeros(7)), RM_STATUS_ERROR},
        {readState, formatAcceptOrder("1f6", zeros(9216 - 104 + 1)), RM_STATUS_ERROR},
        {readState, formatAcceptOrder("1f6", "00000000 00000046" + zeros(40)), RM_STATUS_ERROR_NOT_CONFIGURED},
        {readState, formatAcceptOrder("1f6", zeros(8 + 39)), RM_STATUS_ERROR_BAD_DATA},
        {[&] { return RRM_GetAuthConfigList(host, PORT, reinterpret_cast<_RM_DHCHAP_ENTITY_LIST*>(list)); },
         formatAcceptOrder("1ee", zeros(8) + "00000002" + zeros(8)), RM_STATUS_ERROR_BAD_DATA},
    });
    EXPECT_EQ(state.state, 9);
}

TEST_F(RemoteStorage, RejectsMultipathRepliesThatDoNotMatchTheRequest)
{
    const auto pathsOf = [](uint32_t count) { return makeEntryList(&mplPathList::pathCount, count); };
    const Call count = [&] { return RRM_mplGetRouteListCount(host, PORT, &number); };
    const Call routes = [&] {
        return RRM_mplGetRouteList(host, PORT, makeEntryList(&mplRouteList::routeCount, 2).get());
    };
    const Call types = [&] {
        return RRM_mplGetRouteControlTypes(host, PORT, makeEntryList(&_RM_MPL_CONTROL_TYPES::count, 40).get());
    };
    const Call udev = [&] { return RRM_getUdevDeviceName(host, PORT, "sda", data); };
    mplRouteControl control{};
    expectStatuses({
        {count, formatAcceptOrder("191", zeros(12)), RM_STATUS_ERROR_BAD_DATA},
        {count, "refuse 191 9 0 5", RM_STATUS_ERROR},
        {[&] { return RRM_mplGetRouteListCount({}, PORT, &number); }, "", RM_STATUS_ERROR},
        {[&] { return RRM_mplGetRouteListCount(host, PORT, nullptr); }, "", RM_STATUS_ERROR_INVALID_ARG},
        // More data than the list can contain
        {routes, formatAcceptOrder("190", zeros(8) + "00000002" + zeros(304)), RM_STATUS_ERROR_BAD_DATA},
        // More data than the count says
        {routes, formatAcceptOrder("190", zeros(8) + "00000001" + zeros(156)), RM_STATUS_ERROR_BAD_DATA},
        // A chunk from another position than the requested one
        {routes, formatAcceptOrder("190", "00000000 00000004 00000001" + zeros(152)), RM_STATUS_ERROR_BAD_DATA},
        // The agent sends the first chunk again instead of the next one
        {routes, formatAcceptOrder("190", zeros(8) + "00000002" + zeros(100)), RM_STATUS_ERROR_BAD_DATA},
        {routes, formatAcceptOrder("190", zeros(8 + 4)), RM_STATUS_ERROR_BAD_DATA},
        {[&] { return RRM_mplGetFreeRouteList(host, PORT, makeEntryList(&mplRouteList::routeCount, 2).get()); },
         formatAcceptOrder("192", "00000000 00000002" + zeros(152)), RM_STATUS_ERROR_BAD_DATA},
        {types, formatAcceptOrder("198", "00000000 00000020" + zeros(1484)), RM_STATUS_OK},
        {types, formatAcceptOrder("198", "00000000 00000021" + zeros(1524)), RM_STATUS_ERROR_BAD_DATA},
        {types, formatAcceptOrder("198", "00000000 00000002" + zeros(244)), RM_STATUS_ERROR_BAD_DATA},
        {types, formatAcceptOrder("198", zeros(248)), RM_STATUS_ERROR_BAD_DATA},
        {[&] { return RRM_mplGetRouteControlTypes({}, PORT, makeEntryList(&_RM_MPL_CONTROL_TYPES::count, 1).get()); },
         "", RM_STATUS_ERROR_BAD_DATA},
        {[&] { return RRM_mplGetPortList(host, PORT, makeEntryList(&_RM_MPL_PORT_LIST::count, 204).get()); }, "",
         RM_STATUS_ERROR},
        {[&] { return RRM_mplCreateRoute(host, PORT, pathsOf(9).get(), &control); }, "", RM_STATUS_ERROR_BAD_DATA},
        {[&] { return RRM_mplAddPathListToRoute(host, PORT, pathsOf(0).get()); }, "", RM_STATUS_ERROR_BAD_DATA},
        {[&] { return RRM_mplExportPaths(host, PORT, pathsOf(107).get()); }, "", RM_STATUS_ERROR_BAD_DATA},
        {[&] { return RRM_mplExportPaths(host, PORT, pathsOf(106).get()); }, formatAcceptOrder("1a3", zeros(8)),
         RM_STATUS_OK},
        {[&] { return RRM_mplGetRouteControl(host, PORT, &first, &control, 15); }, "", RM_STATUS_ERROR_BAD_DATA},
        {[&] { return RRM_mplGetRouteControl(host, PORT, &first, &control, 160); },
         formatAcceptOrder("19d", "00000000 00000001" + zeros(152)), RM_STATUS_ERROR_BAD_DATA},
        {[&] { return RRM_mplSetCfgParam(host, PORT, 0, 256); }, "", RM_STATUS_ERROR},
        {[&] { return RRM_getUdevDeviceName(host, PORT, std::string(32, 'D').c_str(), data); }, "", RM_STATUS_ERROR},
        {udev, formatAcceptOrder("1a9", zeros(8) + "000000fa" + zeros(252)), RM_STATUS_ERROR},
        {udev, formatAcceptOrder("1a9", zeros(8) + "00000005" + zeros(4)), RM_STATUS_ERROR_BAD_DATA},
        {[&] { return RRM_mplGetAdapterDriverDeviceInstance(host, PORT, &number); },
         formatAcceptOrder("1a7", "00000000 00000003 00000005"), RM_STATUS_ERROR_INVALID_HANDLE},
    });
    EXPECT_EQ(number, 5) << "the number must be copied even if the status is a failure";
}

TEST_F(RemoteStorage, ContinuesBehindAShortChunk)
{
    const auto list = makeEntryList(&mplRouteList::routeCount, 70);

    // The second chunk is empty.
    agent.sendOrder("routes 70");
    agent.sendOrder(formatAcceptOrder("190", "00000000 00002390"));
    agent.sendOrder("after 190 1");
    EXPECT_EQ(RRM_mplGetRouteList(host, PORT, list.get()), RM_STATUS_ERROR_BAD_DATA);

    // The second chunk contains 10 bytes, but only the first 8 bytes are complete words. So the third request begins
    // behind these 8 bytes.
    agent.sendOrder("normal");
    agent.sendOrder(formatAcceptOrder("190", "00000000 00002390" + zeros(10)));
    agent.sendOrder("after 190 1");
    agent.sendOrder("times 190 1");
    ASSERT_EQ(RRM_mplGetRouteList(host, PORT, list.get()), RM_STATUS_OK);
    EXPECT_EQ(formatHex(agent.receivedRequests().at(2).substr(108, 4)), "00002398");
    EXPECT_STREQ(reinterpret_cast<char*>(list->entries[69].validationId.value), "device 69");
}
