// run: simhost --net product-data=10.82.0.1
// Product data and the attributes of LUNs, of this host and of others.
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

constexpr HBA_NAME HERE = {};
using Entries = std::map<std::string, std::string>;

// With exactly the room that it tells.
struct Vpd {
    Vpd(HBA_NAME host, HBA_NAME port, int32_t kind, uint32_t room = RM_VPD_SIZE) : data(room, 0xAA), length(room)
    {
        data.reserve(1);
        status = kind < 0 ? RM_GetVPD(host, port, data.data(), &length)
                          : RM_GetVPDV2(host, port, kind, data.data(), &length);
    }

    Entries entries() const
    {
        if (status != 0 && status != 231)
            return {{"status", std::to_string(status)}};
        Entries all;
        char key[4];
        uint8_t text[256];
        for (const uint8_t* next = data.data(); (next = GetNextVpdEntry(next, key, sizeof key, text, sizeof text));)
            all[key] = reinterpret_cast<char*>(text);
        for (auto& [each, value] : all)
            value.erase(value.find_last_not_of(' ') + 1);
        return all;
    }

    std::vector<uint8_t> data;
    uint32_t length;
    RM_STATUS status;
};
constexpr int32_t FIRST_VERSION = -1;

using ProductDataHere = StartedAdapterTest;

class ProductDataThere : public StartedAdapterTest {
protected:
    ProductDataThere() { OOB_RizOBTcpSockInit(); }
    ~ProductDataThere() override { OOB_RizOBTcpSockUninit(); }

    // The second host has the same adapters under names of its own.
    static HBA_NAME nameThere(const sim::Port& port)
    {
        HBA_NAME name = wwpnOf(port);
        name.wwn[5] += 0x10;
        return name;
    }
    static constexpr char NETWORK[] = "product-data=10.82.0.2";
};

}  // namespace

TEST_F(ProductDataHere, OfTheUnit)
{
    sim::Port *firstChip = &port(0xE200, 2), *secondChip = &port(0xE200, 3);
    if (RizGetAsicNumber(wwpnOf(*firstChip)) == 2)
        std::swap(firstChip, secondChip);
    for (const sim::Port* adapter : {&port(0xF100), &port(0xF400, 1), firstChip, secondChip}) {
        const sim::PortState& its = adapter->state();
        const Vpd vpd(HERE, wwpnOf(*adapter), VPD_KIND_FRU);
        ASSERT_EQ(vpd.status, 0u) << its.model;
        EXPECT_EQ(vpd.length, 256u);
        EXPECT_EQ(std::count(vpd.data.begin() + 256, vpd.data.end(), 0), RM_VPD_SIZE - 256);
        Entries entries = vpd.entries();
        EXPECT_EQ(entries.erase("PA") + entries.erase("UU"), 2u);
        EXPECT_EQ(entries,
                  (Entries{{"SN", its.serialNumber},
                           {"PN", its.model},
                           {"MN", "RIZ"},
                           {"DM", "2531"},
                           {"CF", "1"},
                           {"RI", "A"},
                           {"FN", "F-" + std::string(its.model)},
                           {"FW", its.firmwareVersion + std::string(adapter == secondChip ? " (second)" : "")}}));
    }

    sim::resetCallCounts();
    const Vpd vpd(HERE, wwpnOf(port(0xF400, 1)), VPD_KIND_FRU);
    EXPECT_EQ(sim::callCount(port(0xF400, 1)->board), 0u) << "function 0 is asked";
    EXPECT_EQ(loadLe<HBA_NAME>(&vpd.data[3]), wwpnOf(port(0xF400, 0)));
    EXPECT_EQ(Vpd(HERE, wwpnOf(port(0xF900)), VPD_KIND_FRU).status, 251u);
    EXPECT_EQ(RM_GetVPDV2(HERE, wwpnOf(port(0xF100)), VPD_KIND_FRU, nullptr, nullptr), 4u);
    EXPECT_EQ(RM_GetVPD(HERE, wwpnOf(port(0xF100)), nullptr, nullptr), 4u);
}

TEST_F(ProductDataHere, NoRoomIsOverrun)
{
    const HBA_NAME name = wwpnOf(port(0xF100));
    const Vpd whole(HERE, name, FIRST_VERSION);
    ASSERT_EQ(whole.status, 0u);
    EXPECT_EQ(whole.entries().at("PN"), "KZ8000");
    for (uint32_t room = 0; room <= 260; ++room) {
        const Vpd adapter(HERE, name, VPD_KIND_ADAPTER, room);
        if (room < whole.length || adapter.status != 0)
            EXPECT_TRUE(adapter.status == 7 || adapter.status == 29) << room;
        else
            EXPECT_EQ(adapter.entries(), whole.entries());
        EXPECT_EQ(Vpd(HERE, name, VPD_KIND_FRU, room).status, room < 256 ? 29u : 0u);
    }
}

TEST_F(ProductDataHere, TheLengthCoversEntriesThatAreLongerThanTheirSource)
{
    const std::string raw = parseHex("820100 41 911700 594114") + std::string(20, 1) + parseHex("78");
    port(0xF100).writeBlob("region/14", raw.data(), raw.size());
    const Vpd vpd(HERE, wwpnOf(port(0xF100)), FIRST_VERSION);
    EXPECT_EQ(vpd.status, 0u);
    EXPECT_EQ(vpd.length, 4u + 63);
}

TEST_F(ProductDataThere, AreThoseThatTheHostReadsItself)
{
    const sim::TestAgent agent(NETWORK);
    for (const uint16_t device : {0xF100, 0xE300})
        for (const int32_t kind : {FIRST_VERSION, int32_t{VPD_KIND_ADAPTER}, int32_t{VPD_KIND_FRU}}) {
            const Vpd here(HERE, wwpnOf(port(device)), kind), there(agent.host(), nameThere(port(device)), kind);
            ASSERT_EQ(there.status, 0u);
            EXPECT_EQ(there.length, here.length);
            Entries own = here.entries(), its = there.entries();
            for (const char* ofTheHost : {"SN", "UU", "PA"})
                EXPECT_EQ(own.erase(ofTheHost), its.erase(ofTheHost));
            EXPECT_EQ(its, own);

            const Vpd small(agent.host(), nameThere(port(device)), kind, there.length - 1);
            EXPECT_EQ(small.status, 7u);
            EXPECT_EQ(small.length, there.length);
        }
    EXPECT_EQ(Vpd(agent.host(), nameThere(port(0xF900)), VPD_KIND_FRU).status, 251u);

    const auto answered = [&](const std::string& order, uint32_t room) {
        agent.sendOrder(order);
        return Vpd(agent.host(), nameThere(port(0xF100)), FIRST_VERSION, room);
    };
    const Vpd cut = answered(formatAcceptOrder("10d", "00000000 504e0141 534eff42"), 8);
    EXPECT_EQ(cut.status, 0u);
    EXPECT_EQ(cut.length, 8u);
    EXPECT_EQ(cut.entries(), (Entries{{"PN", "A"}}));
    const Vpd hot = answered(
        "answer 10d " + formatHex(parseHex("02000000 0a102000 80014000 00ffe700") + std::string(92, 0) + "PN\1A"), 9);
    EXPECT_EQ(hot.status, 231u);
    EXPECT_EQ(hot.entries(), (Entries{{"PN", "A"}}));
    const Vpd empty = answered(formatAcceptOrder("10d", "00000000"), 8);
    EXPECT_EQ(empty.status, 188u);
    EXPECT_EQ(empty.length, 0u);
    EXPECT_EQ(answered(formatAcceptOrder("10d", std::string(4000, '4')), 4000).status, 188u) << "longer than any";
}

TEST_F(ProductDataThere, OfConvergedFunctions)
{
    const sim::TestAgent agent(NETWORK, "", "converged.scn");
    EXPECT_EQ(Vpd(agent.host(), ISCSI_FUNCTION, FIRST_VERSION).entries().at("PN"), "KZ10102");
    EXPECT_EQ(Vpd(agent.host(), FCOE_FUNCTION, VPD_KIND_ADAPTER).entries().at("SN"), "KZ50217001");
    EXPECT_EQ(Vpd(agent.host(), SRIOV_NIC, VPD_KIND_FRU).entries().at("SN"), "KZ50217003");
    EXPECT_EQ(Vpd(agent.host(), FIRST_NIC, VPD_KIND_FRU).status, 251u);
}

TEST_F(ProductDataThere, ALunTellsTheSameOnBothHosts)
{
    sim::Port& adapter = port(0xE300);
    const std::string add = "add-target " + std::to_string(adapter->board) + " 50:00:00:00:00:00:00:01 2";
    ASSERT_EQ(adapterctl(add), 0);
    const sim::TestAgent agent(NETWORK, "adapterctl " + add);
    constexpr HBA_NAME TARGET = {{0x50, 0, 0, 0, 0, 0, 0, 1}};
    constexpr uint64_t LUN = 0x0100;

    std::vector<uint32_t> sizes;
    for (const auto& [host, name] : {std::pair{HERE, wwpnOf(adapter)}, {agent.host(), nameThere(adapter)}}) {
        std::vector<uint8_t> room(4096);
        auto* block = reinterpret_cast<RM_AttributeBlock*>(room.data());
        uint32_t size = 100;
        EXPECT_EQ(RM_GetLunAttributes(host, name, TARGET, LUN, block, &size), host == HERE ? 1u : 191u);
        size = 4096;
        ASSERT_EQ(RM_GetLunAttributes(host, name, TARGET, LUN, block, &size), 0u);
        const AttributeValues values(block, size);
        EXPECT_EQ(values.number(LunBlockLength), 512u);
        EXPECT_TRUE(values.text(LunOSDeviceName).starts_with("/dev/sd"));
        sizes.push_back(size);
    }
    EXPECT_EQ(sizes[0], sizes[1]);
    EXPECT_EQ(agent.receivedRequests().back().substr(112),
              parseHex("0001000000000000" + formatHex(nameThere(adapter)) + formatHex(TARGET)));

    uint32_t block[8], size = sizeof block;
    agent.sendOrder(formatAcceptOrder("10a", "00000000"));
    EXPECT_EQ(
        RM_GetLunAttributes(agent.host(), TARGET, TARGET, LUN, reinterpret_cast<RM_AttributeBlock*>(block), &size),
        188u);
    EXPECT_EQ(RM_MountRemoteLun(HERE, wwpnOf(adapter), 0, LUN, 1), 39u);
}
