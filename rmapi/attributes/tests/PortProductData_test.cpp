// CTest runs this file on a simulated host: --net product-data=10.82.0.1
// Reads the product data of ports and the attributes of LUNs, on this host and on a remote host.
#include "rmapi/attributes/PortProductData.h"

#include <gmock/gmock.h>

#include <map>

#include "RmLunAttributes.h"
#include "common/AttributeList.h"
#include "rmapi/adapters/boards/ProductData.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "simulation/testing/ConvergedTest.h"
#include "simulation/testing/LocalAdapters.h"
#include "simulation/testing/Processes.h"

namespace {

constexpr HBA_NAME LOCAL_HOST = {};
using Entries = std::map<std::string, std::string>;

// Reads the product data of a port into a buffer that has exactly the given size. `kind` is VPD_KIND_ADAPTER or
// VPD_KIND_FRU for a call of RM_GetVPDV2(), or USE_RM_GET_VPD.
struct Vpd {
    Vpd(HBA_NAME host, HBA_NAME port, int32_t kind, uint32_t size = RM_VPD_SIZE) : data(size, 0xAA), length(size)
    {
        data.reserve(1);
        status = kind == USE_RM_GET_VPD ? RM_GetVPD(host, port, data.data(), &length)
                                        : RM_GetVPDV2(host, port, kind, data.data(), &length);
    }

    // Returns the entries without the spaces at their ends. If reading failed, the only entry is the status.
    Entries entries() const
    {
        if (status != RM_STATUS_OK && status != RM_STATUS_ERROR_HBA_OVERHEAT)
            return {{"status", std::to_string(status)}};
        Entries all;
        char key[4];
        uint8_t text[256];
        for (const uint8_t* next = data.data(); (next = GetNextVpdEntry(next, key, sizeof key, text, sizeof text));)
            all[key] = reinterpret_cast<char*>(text);
        for (auto& [unused, value] : all)
            value.erase(value.find_last_not_of(' ') + 1);
        return all;
    }

    // If the constructor receives this value as `kind`, it calls RM_GetVPD(), which has no such parameter. For all
    // other values, it calls RM_GetVPDV2().
    static constexpr int32_t USE_RM_GET_VPD = -1;
    std::vector<uint8_t> data;
    uint32_t length;
    RM_STATUS status;
};
constexpr int32_t USE_RM_GET_VPD = Vpd::USE_RM_GET_VPD;

using LocalProductData = StartedAdapterTest;  // the product data of local ports

class RemoteProductData : public StartedAdapterTest {
protected:
    RemoteProductData() { OOB_RizOBTcpSockInit(); }
    ~RemoteProductData() override { OOB_RizOBTcpSockUninit(); }

    // Returns the name of the same port on the remote host, which has the same adapters.
    static HBA_NAME remoteNameOf(const sim::Port& port)
    {
        constexpr size_t HOST_NUMBER = 5;  // this byte of a simulated name differs between the hosts
        HBA_NAME name = wwpnOf(port);
        name.wwn[HOST_NUMBER] += 0x10;
        return name;
    }
    static constexpr char NETWORK[] = "product-data=10.82.0.2";
};

}  // namespace

TEST_F(LocalProductData, OfTheReplaceableUnitDescribeTheAdapter)
{
    constexpr uint32_t ENTRIES_SIZE = 256;

    // Two of the four ports belong to a card with two chips. The second chip has a firmware version of its own.
    sim::Port *firstChip = &port(DIREZOV_G5, 2), *secondChip = &port(DIREZOV_G5, 3);
    if (RizGetAsicNumber(wwpnOf(*firstChip)) == 2)
        std::swap(firstChip, secondChip);
    for (const sim::Port* adapter : {&port(PELLIX), &port(ZEVUDE, 1), firstChip, secondChip}) {
        const sim::PortState& state = adapter->state();
        SCOPED_TRACE(state.model);
        const Vpd vpd(LOCAL_HOST, wwpnOf(*adapter), VPD_KIND_FRU);
        ASSERT_EQ(vpd.status, RM_STATUS_OK);
        EXPECT_EQ(vpd.length, ENTRIES_SIZE);
        EXPECT_EQ(std::count(vpd.data.begin() + ENTRIES_SIZE, vpd.data.end(), 0), RM_VPD_SIZE - ENTRIES_SIZE)
            << "the rest of the buffer must be zero";

        // SN is the serial number, and PN the model. The port names (PA) and the unique id (UU) are binary, and are not
        // compared. Values such as "RIZ" and "2531" are the same for all simulated adapters.
        Entries entries = vpd.entries();
        EXPECT_EQ(entries.erase("PA"), 1u);
        EXPECT_EQ(entries.erase("UU"), 1u);
        EXPECT_EQ(entries,
                  (Entries{{"SN", state.serialNumber},
                           {"PN", state.model},
                           {"MN", "RIZ"},
                           {"DM", "2531"},
                           {"CF", "1"},
                           {"RI", "A"},
                           {"FN", "F-" + std::string(state.model)},
                           {"FW", state.firmwareVersion + std::string(adapter == secondChip ? " (second)" : "")}}));
    }

    // Only the first port of an adapter can read the data of the replaceable unit. So the library sends its commands to
    // that port. The data begin with the list of all port names.
    constexpr size_t FIRST_TEXT = 3;  // after the key and the length
    sim::resetCallCounts();
    const Vpd vpd(LOCAL_HOST, wwpnOf(port(ZEVUDE, 1)), VPD_KIND_FRU);
    EXPECT_EQ(sim::callCount(port(ZEVUDE, 1)->board), 0u);
    EXPECT_EQ(loadLe<HBA_NAME>(&vpd.data[FIRST_TEXT]), wwpnOf(port(ZEVUDE, 0)));

    // The calls fail for an adapter that has no data of a replaceable unit, and for null pointers.
    EXPECT_EQ(Vpd(LOCAL_HOST, wwpnOf(port(DRAXIL)), VPD_KIND_FRU).status, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(RM_GetVPDV2(LOCAL_HOST, wwpnOf(port(PELLIX)), VPD_KIND_FRU, nullptr, nullptr),
              RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_GetVPD(LOCAL_HOST, wwpnOf(port(PELLIX)), nullptr, nullptr), RM_STATUS_ERROR_INVALID_ARG);
}

TEST_F(LocalProductData, DoNotOverrunBuffersOfAnySize)
{
    constexpr uint32_t UNIT_SIZE = 256;  // the data of the replaceable unit always have this size
    const HBA_NAME name = wwpnOf(port(PELLIX));
    const Vpd whole(LOCAL_HOST, name, USE_RM_GET_VPD);
    ASSERT_EQ(whole.status, RM_STATUS_OK);
    EXPECT_EQ(whole.entries().at("PN"), "KZ8000");

    // The address sanitizer finds writes beyond the buffer. A buffer that is only a little larger than whole.length can
    // be too small, because the function also writes an end mark.
    for (uint32_t size = 0; size <= UNIT_SIZE + 4; ++size) {
        SCOPED_TRACE("buffer size " + std::to_string(size));
        const Vpd adapter(LOCAL_HOST, name, VPD_KIND_ADAPTER, size);
        if (size < whole.length || adapter.status != RM_STATUS_OK) {
            EXPECT_THAT(adapter.status, testing::AnyOf(RM_STATUS_ERROR_MORE_DATA, RM_STATUS_ERROR_SMALL_BUFFER));
        } else {
            EXPECT_EQ(adapter.entries(), whole.entries());
        }
        const Vpd unit(LOCAL_HOST, name, VPD_KIND_FRU, size);
        EXPECT_EQ(unit.status, size < UNIT_SIZE ? RM_STATUS_ERROR_SMALL_BUFFER : RM_STATUS_OK);
    }
}

TEST_F(LocalProductData, HaveTheRightLengthIfTheLibraryConvertsBytesToText)
{
    // The adapter stores an identifier (tag 82) with the text "A", and a writable keyword (tag 91) with 20 bytes. Each
    // of these bytes becomes two hexadecimal digits and a blank. The tag 78 ends the data.
    constexpr uint32_t ENTRY_HEADER = 3, KEYWORD_SIZE = 20;
    constexpr char REGION_OF_PRODUCT_DATA[] = "region/14";
    const std::string identifier = parseHex("82 0100") + "A";
    const std::string keyword = std::string("YA") + char(KEYWORD_SIZE) + std::string(KEYWORD_SIZE, 1);
    const std::string raw = identifier + parseHex("91 1700") + keyword + parseHex("78");
    port(PELLIX).writeBlob(REGION_OF_PRODUCT_DATA, raw.data(), raw.size());

    const Vpd vpd(LOCAL_HOST, wwpnOf(port(PELLIX)), USE_RM_GET_VPD);
    EXPECT_EQ(vpd.status, RM_STATUS_OK);
    // The converted data have an entry for the identifier "A", and an entry for the keyword with its 20 bytes.
    constexpr uint32_t IDENTIFIER_ENTRY = ENTRY_HEADER + 1, KEYWORD_ENTRY = ENTRY_HEADER + 3 * KEYWORD_SIZE;
    EXPECT_EQ(vpd.length, IDENTIFIER_ENTRY + KEYWORD_ENTRY);
}

// Returns a command for the test agent. The agent then rejects requests with this opcode, but sends data nevertheless.
// `explanation` is the field of the reply from which the library takes the status.
static std::string formatRejectOrder(const std::string& opcode, uint8_t explanation, const std::string& data)
{
    constexpr size_t HEADER_SIZE = 108;
    const std::string revisionTypeAndOptions = "02000000 0a102000", reject = "8001", maximumSize = "4000",
                      vendorSpecificReason = "00ff";
    std::string header =
        parseHex(revisionTypeAndOptions + reject + maximumSize + vendorSpecificReason) + char(explanation);
    header.resize(HEADER_SIZE);
    return "reply " + opcode + " " + formatHex(header + data);
}

TEST_F(RemoteProductData, AreTheSameAsOnThisHostAndAreCheckedOnArrival)
{
    // The remote host has the same adapters as this host. So the product data must be the same.
    const sim::TestAgent agent(NETWORK);
    for (const uint16_t deviceId : {PELLIX, DIREZOV_G6}) {
        const sim::Port& port = this->port(deviceId);
        // USE_RM_GET_VPD stands for a call of RM_GetVPD(), and the two other kinds for calls of RM_GetVPDV2().
        for (const int32_t kind : {USE_RM_GET_VPD, int32_t{VPD_KIND_ADAPTER}, int32_t{VPD_KIND_FRU}}) {
            SCOPED_TRACE(testing::Message() << port->model << ", kind " << kind);
            const Vpd local(LOCAL_HOST, wwpnOf(port), kind), remote(agent.host(), remoteNameOf(port), kind);
            ASSERT_EQ(remote.status, RM_STATUS_OK);
            EXPECT_EQ(remote.length, local.length);

            // Only the serial number, the unique id and the port names are different.
            Entries localEntries = local.entries(), remoteEntries = remote.entries();
            for (const char* key : {"SN", "UU", "PA"})
                EXPECT_EQ(localEntries.erase(key), remoteEntries.erase(key));
            EXPECT_EQ(remoteEntries, localEntries);

            // The buffer is too small by one byte. The caller receives the size that is needed.
            const Vpd small(agent.host(), remoteNameOf(port), kind, remote.length - 1);
            EXPECT_EQ(small.status, RM_STATUS_ERROR_MORE_DATA);
            EXPECT_EQ(small.length, remote.length);
        }
    }
    EXPECT_EQ(Vpd(agent.host(), remoteNameOf(port(DRAXIL)), VPD_KIND_FRU).status, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);

    // The library must check the data that it receives. From now on, the test defines each reply of the agent. An entry
    // consists of its key, its length and its text.
    const auto readWithReply = [&](const std::string& reply, uint32_t bufferSize) {
        agent.sendOrder(reply);
        return Vpd(agent.host(), remoteNameOf(port(PELLIX)), USE_RM_GET_VPD, bufferSize);
    };
    const auto formatAcceptedReply = [](const std::string& entries) {
        const std::string unusedWord(4, '\0');
        return formatOrderToReplyWithPayload(opcodes::VITAL_PRODUCT_DATA, formatHex(unusedWord + entries));
    };
    const std::string entry = "PN\1A", incompleteEntry = "SN\377B";
    constexpr uint32_t TWO_ENTRIES = 8, LARGE_ENOUGH = 9;  // sizes of the caller's buffer

    // The second entry has only 1 of its 255 bytes. The library replaces the whole second entry by zeros, but still
    // counts these zeros in the length.
    const Vpd cut = readWithReply(formatAcceptedReply(entry + incompleteEntry), TWO_ENTRIES);
    EXPECT_EQ(cut.status, RM_STATUS_OK);
    EXPECT_EQ(cut.length, TWO_ENTRIES);
    EXPECT_EQ(cut.entries(), (Entries{{"PN", "A"}}));

    // The adapter is too hot, but its data are known.
    const Vpd hot = readWithReply(formatRejectOrder(opcodes::VITAL_PRODUCT_DATA, RM_STATUS_ERROR_HBA_OVERHEAT, entry),
                                  LARGE_ENOUGH);
    EXPECT_EQ(hot.status, RM_STATUS_ERROR_HBA_OVERHEAT);
    EXPECT_EQ(hot.entries(), (Entries{{"PN", "A"}}));

    // The agent sends no entries, and then more data than product data can have (RM_VPD_SIZE). The library refuses both
    // replies, although the buffer for the second one is large enough.
    const Vpd empty = readWithReply(formatAcceptedReply(""), TWO_ENTRIES);
    EXPECT_EQ(empty.status, RM_STATUS_ERROR_BAD_DATA);
    EXPECT_EQ(empty.length, 0u);
    constexpr uint32_t LARGE_BUFFER = 4000;
    const Vpd tooLong = readWithReply(formatAcceptedReply(std::string(RM_VPD_SIZE + 4, 'D')), LARGE_BUFFER);
    EXPECT_EQ(tooLong.status, RM_STATUS_ERROR_BAD_DATA);
}

TEST_F(RemoteProductData, OfConvergedFunctionsCanBeRead)
{
    const sim::TestAgent agent(NETWORK, "", "converged.scn");
    EXPECT_EQ(Vpd(agent.host(), ISCSI_FUNCTION, USE_RM_GET_VPD).entries().at("PN"), "KZ10102");
    EXPECT_EQ(Vpd(agent.host(), FCOE_FUNCTION, VPD_KIND_ADAPTER).entries().at("SN"), "KZ50217001");
    EXPECT_EQ(Vpd(agent.host(), SRIOV_NIC, VPD_KIND_FRU).entries().at("SN"), "KZ50217003");
    EXPECT_EQ(Vpd(agent.host(), FIRST_NIC, VPD_KIND_FRU).status, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED)
        << "the older adapter does not have these data";
}

using LunAttributes = RemoteProductData;

TEST_F(LunAttributes, AreTheSameOnBothHosts)
{
    // The ports of both hosts see the same target with two LUNs.
    sim::Port& adapter = port(DIREZOV_G6);
    const std::string addTarget = "add-target " + std::to_string(adapter->board) + " 50:00:00:00:00:00:00:01 2";
    ASSERT_EQ(runAdapterctl(addTarget), 0);
    const sim::TestAgent agent(NETWORK, "adapterctl " + addTarget);
    constexpr HBA_NAME TARGET = {{0x50, 0, 0, 0, 0, 0, 0, 1}};
    constexpr uint64_t LUN = 0x0100;  // the second LUN, in the format of FCP

    constexpr uint32_t BLOCK_SIZE = 4096, TOO_SMALL = 100;
    std::vector<uint32_t> sizes;
    for (const auto& [host, name] : {std::pair{LOCAL_HOST, wwpnOf(adapter)}, {agent.host(), remoteNameOf(adapter)}}) {
        SCOPED_TRACE(host == LOCAL_HOST ? "local" : "remote");
        std::vector<uint8_t> buffer(BLOCK_SIZE);
        auto* block = reinterpret_cast<RM_AttributeBlock*>(buffer.data());
        // The buffer is too small. The two hosts report this with different statuses.
        uint32_t size = TOO_SMALL;
        EXPECT_EQ(RM_GetLunAttributes(host, name, TARGET, LUN, block, &size),
                  host == LOCAL_HOST ? RM_STATUS_ERROR : RM_STATUS_ERROR_BUFFER_TOO_SMALL);

        size = BLOCK_SIZE;
        ASSERT_EQ(RM_GetLunAttributes(host, name, TARGET, LUN, block, &size), RM_STATUS_OK);
        const AttributeValues values(block, size);
        EXPECT_EQ(values.number(LunBlockLength), 512u);
        EXPECT_THAT(values.text(LunOSDeviceName), testing::StartsWith("/dev/sd"));
        sizes.push_back(size);
    }
    EXPECT_EQ(sizes[0], sizes[1]);

    // The request to the agent ends with the LUN, the port and the target. Before them, it has a header and 4 unused
    // bytes.
    constexpr size_t HEADER_SIZE = 108, LUN_OFFSET = HEADER_SIZE + 4;
    const std::string lun = "0001000000000000";  // the same LUN in the byte order of requests
    EXPECT_EQ(formatHex(agent.receivedRequests().back().substr(LUN_OFFSET)),
              lun + formatHex(remoteNameOf(adapter)) + formatHex(TARGET));

    // The agent accepts the request, but sends no attributes.
    uint32_t block[8], size = sizeof block;
    agent.sendOrder(formatOrderToReplyWithPayload(opcodes::LUN_ATTRIBUTES, "00000000"));
    EXPECT_EQ(RM_GetLunAttributes(agent.host(), remoteNameOf(adapter), TARGET, LUN,
                                  reinterpret_cast<RM_AttributeBlock*>(block), &size),
              RM_STATUS_ERROR_BAD_DATA);

    // RmLunAttributes.h also declares a function that mounts a LUN. It is never supported.
    constexpr uint32_t FIRST_TARGET = 0, MOUNT = 1;
    EXPECT_EQ(RM_MountRemoteLun(LOCAL_HOST, wwpnOf(adapter), FIRST_TARGET, LUN, MOUNT), RM_STATUS_ERROR_NOT_AVAILABLE);
}
