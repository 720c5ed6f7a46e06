// run: simhost --net product-data=10.82.0.1
// Reads the product data of ports and the attributes of LUNs, on this host and on a remote host.
#include "rmapi/attributes/PortProductData.h"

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

// Reads the product data of a port into a buffer that has exactly the given size.
struct Vpd {
    Vpd(HBA_NAME host, HBA_NAME port, int32_t kind, uint32_t size = RM_VPD_SIZE) : data(size, 0xAA), length(size)
    {
        data.reserve(1);
        status = kind == FIRST_VERSION ? RM_GetVPD(host, port, data.data(), &length)
                                       : RM_GetVPDV2(host, port, kind, data.data(), &length);
    }

    // Returns the entries without the spaces at their ends. If the data could not be read, the only entry is the
    // status.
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

    static constexpr int32_t FIRST_VERSION = -1;  // for RM_GetVPD(), which has no kind
    std::vector<uint8_t> data;
    uint32_t length;
    RM_STATUS status;
};
constexpr int32_t FIRST_VERSION = Vpd::FIRST_VERSION;

using ProductDataHere = StartedAdapterTest;

class ProductDataThere : public StartedAdapterTest {
protected:
    ProductDataThere() { OOB_RizOBTcpSockInit(); }
    ~ProductDataThere() override { OOB_RizOBTcpSockUninit(); }

    // Returns the name of the same port on the remote host, which has the same adapters.
    static HBA_NAME remoteNameOf(const sim::Port& port)
    {
        HBA_NAME name = wwpnOf(port);
        name.wwn[5] += 0x10;
        return name;
    }
    static constexpr char NETWORK[] = "product-data=10.82.0.2";
};

}  // namespace

TEST_F(ProductDataHere, DataOfTheReplaceableUnitDescribeTheAdapter)
{
    // A second ASIC has its own firmware version.
    sim::Port *firstChip = &port(0xE200, 2), *secondChip = &port(0xE200, 3);
    if (RizGetAsicNumber(wwpnOf(*firstChip)) == 2)
        std::swap(firstChip, secondChip);
    for (const sim::Port* adapter : {&port(0xF100), &port(0xF400, 1), firstChip, secondChip}) {
        const sim::PortState& state = adapter->state();
        const Vpd vpd(LOCAL_HOST, wwpnOf(*adapter), VPD_KIND_FRU);
        constexpr uint32_t ENTRIES_SIZE = 256;
        ASSERT_EQ(vpd.status, RM_STATUS_OK) << state.model;
        EXPECT_EQ(vpd.length, ENTRIES_SIZE);
        EXPECT_EQ(std::count(vpd.data.begin() + ENTRIES_SIZE, vpd.data.end(), 0), RM_VPD_SIZE - ENTRIES_SIZE);
        Entries entries = vpd.entries();
        EXPECT_EQ(entries.erase("PA") + entries.erase("UU"), 2u);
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

    // The data of the second port are read with PCI function 0, which is the first port.
    sim::resetCallCounts();
    const Vpd vpd(LOCAL_HOST, wwpnOf(port(0xF400, 1)), VPD_KIND_FRU);
    EXPECT_EQ(sim::callCount(port(0xF400, 1)->board), 0u);
    EXPECT_EQ(loadLe<HBA_NAME>(&vpd.data[3]), wwpnOf(port(0xF400, 0)));
    // Adapters without these data, and null pointers
    EXPECT_EQ(Vpd(LOCAL_HOST, wwpnOf(port(0xF900)), VPD_KIND_FRU).status, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(RM_GetVPDV2(LOCAL_HOST, wwpnOf(port(0xF100)), VPD_KIND_FRU, nullptr, nullptr),
              RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_GetVPD(LOCAL_HOST, wwpnOf(port(0xF100)), nullptr, nullptr), RM_STATUS_ERROR_INVALID_ARG);
}

TEST_F(ProductDataHere, BuffersOfAnySizeAreNotOverrun)
{
    const HBA_NAME name = wwpnOf(port(0xF100));
    const Vpd whole(LOCAL_HOST, name, FIRST_VERSION);
    ASSERT_EQ(whole.status, RM_STATUS_OK);
    EXPECT_EQ(whole.entries().at("PN"), "KZ8000");
    for (uint32_t size = 0; size <= 260; ++size) {
        const Vpd adapter(LOCAL_HOST, name, VPD_KIND_ADAPTER, size);
        if (size < whole.length || adapter.status != RM_STATUS_OK)
            EXPECT_TRUE(adapter.status == RM_STATUS_ERROR_MORE_DATA || adapter.status == RM_STATUS_ERROR_SMALL_BUFFER)
                << size;
        else
            EXPECT_EQ(adapter.entries(), whole.entries());
        EXPECT_EQ(Vpd(LOCAL_HOST, name, VPD_KIND_FRU, size).status,
                  size < 256 ? RM_STATUS_ERROR_SMALL_BUFFER : RM_STATUS_OK);
    }
}

TEST_F(ProductDataHere, LengthContainsEntriesThatAreLongerThanTheirSource)
{
    // An entry can become longer, because characters that cannot be printed are replaced.
    const std::string raw = parseHex("820100 41 911700 594114") + std::string(20, 1) + parseHex("78");
    port(0xF100).writeBlob("region/14", raw.data(), raw.size());
    const Vpd vpd(LOCAL_HOST, wwpnOf(port(0xF100)), FIRST_VERSION);
    EXPECT_EQ(vpd.status, RM_STATUS_OK);
    EXPECT_EQ(vpd.length, 4u + 63);
}

TEST_F(ProductDataThere, RemoteHostReturnsTheSameDataAsThisHost)
{
    const sim::TestAgent agent(NETWORK);
    for (const uint16_t device : {0xF100, 0xE300})
        for (const int32_t kind : {FIRST_VERSION, int32_t{VPD_KIND_ADAPTER}, int32_t{VPD_KIND_FRU}}) {
            const Vpd local(LOCAL_HOST, wwpnOf(port(device)), kind),
                remote(agent.host(), remoteNameOf(port(device)), kind);
            ASSERT_EQ(remote.status, RM_STATUS_OK);
            EXPECT_EQ(remote.length, local.length);
            // Serial number and names differ between the hosts.
            Entries localEntries = local.entries(), remoteEntries = remote.entries();
            for (const char* key : {"SN", "UU", "PA"})
                EXPECT_EQ(localEntries.erase(key), remoteEntries.erase(key));
            EXPECT_EQ(remoteEntries, localEntries);

            const Vpd small(agent.host(), remoteNameOf(port(device)), kind, remote.length - 1);
            EXPECT_EQ(small.status, RM_STATUS_ERROR_MORE_DATA);
            EXPECT_EQ(small.length, remote.length);
        }
    EXPECT_EQ(Vpd(agent.host(), remoteNameOf(port(0xF900)), VPD_KIND_FRU).status, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);

    // Replies of another agent: an incomplete entry, an overheated adapter, no entries, and too many bytes
    const auto readAfterOrder = [&](const std::string& order, uint32_t size) {
        agent.sendOrder(order);
        return Vpd(agent.host(), remoteNameOf(port(0xF100)), FIRST_VERSION, size);
    };
    const Vpd cut = readAfterOrder(formatAcceptOrder("10d", "00000000 504e0141 534eff42"), 8);
    EXPECT_EQ(cut.status, RM_STATUS_OK);
    EXPECT_EQ(cut.length, 8u);
    EXPECT_EQ(cut.entries(), (Entries{{"PN", "A"}}));
    const Vpd hot = readAfterOrder(
        "answer 10d " + formatHex(parseHex("02000000 0a102000 80014000 00ffe700") + std::string(92, 0) + "PN\1A"), 9);
    EXPECT_EQ(hot.status, RM_STATUS_ERROR_HBA_OVERHEAT);
    EXPECT_EQ(hot.entries(), (Entries{{"PN", "A"}}));
    const Vpd empty = readAfterOrder(formatAcceptOrder("10d", "00000000"), 8);
    EXPECT_EQ(empty.status, RM_STATUS_ERROR_BAD_DATA);
    EXPECT_EQ(empty.length, 0u);
    EXPECT_EQ(readAfterOrder(formatAcceptOrder("10d", std::string(4000, '4')), 4000).status, RM_STATUS_ERROR_BAD_DATA);
}

TEST_F(ProductDataThere, ReadsDataOfConvergedFunctions)
{
    const sim::TestAgent agent(NETWORK, "", "converged.scn");
    EXPECT_EQ(Vpd(agent.host(), ISCSI_FUNCTION, FIRST_VERSION).entries().at("PN"), "KZ10102");
    EXPECT_EQ(Vpd(agent.host(), FCOE_FUNCTION, VPD_KIND_ADAPTER).entries().at("SN"), "KZ50217001");
    EXPECT_EQ(Vpd(agent.host(), SRIOV_NIC, VPD_KIND_FRU).entries().at("SN"), "KZ50217003");
    EXPECT_EQ(Vpd(agent.host(), FIRST_NIC, VPD_KIND_FRU).status, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
}

TEST_F(ProductDataThere, LunAttributesAreTheSameOnBothHosts)
{
    sim::Port& adapter = port(0xE300);
    const std::string add = "add-target " + std::to_string(adapter->board) + " 50:00:00:00:00:00:00:01 2";
    ASSERT_EQ(adapterctl(add), 0);
    const sim::TestAgent agent(NETWORK, "adapterctl " + add);
    constexpr HBA_NAME TARGET = {{0x50, 0, 0, 0, 0, 0, 0, 1}};
    constexpr uint64_t LUN = 0x0100;

    std::vector<uint32_t> sizes;
    for (const auto& [host, name] : {std::pair{LOCAL_HOST, wwpnOf(adapter)}, {agent.host(), remoteNameOf(adapter)}}) {
        std::vector<uint8_t> buffer(4096);
        auto* block = reinterpret_cast<RM_AttributeBlock*>(buffer.data());
        // The buffer is too small.
        uint32_t size = 100;
        EXPECT_EQ(RM_GetLunAttributes(host, name, TARGET, LUN, block, &size),
                  host == LOCAL_HOST ? RM_STATUS_ERROR : RM_STATUS_ERROR_BUFFER_TOO_SMALL);
        size = 4096;
        ASSERT_EQ(RM_GetLunAttributes(host, name, TARGET, LUN, block, &size), RM_STATUS_OK);
        const AttributeValues values(block, size);
        EXPECT_EQ(values.number(LunBlockLength), 512u);
        EXPECT_TRUE(values.text(LunOSDeviceName).starts_with("/dev/sd"));
        sizes.push_back(size);
    }
    EXPECT_EQ(sizes[0], sizes[1]);
    EXPECT_EQ(agent.receivedRequests().back().substr(112),
              parseHex("0001000000000000" + formatHex(remoteNameOf(adapter)) + formatHex(TARGET)));

    // An empty reply, and a call that is not supported
    uint32_t block[8], size = sizeof block;
    agent.sendOrder(formatAcceptOrder("10a", "00000000"));
    EXPECT_EQ(
        RM_GetLunAttributes(agent.host(), TARGET, TARGET, LUN, reinterpret_cast<RM_AttributeBlock*>(block), &size),
        RM_STATUS_ERROR_BAD_DATA);
    EXPECT_EQ(RM_MountRemoteLun(LOCAL_HOST, wwpnOf(adapter), 0, LUN, 1), RM_STATUS_ERROR_NOT_AVAILABLE);
}
