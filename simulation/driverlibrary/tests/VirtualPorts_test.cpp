// run: simhost
#include "rmapi/adapters/boards/EntryList.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "simulation/adapters/Targets.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/Processes.h"

namespace {

KdlVport record(uint8_t last)
{
    return {.version = 3, .wwpn = {{0x28, 0, 0, 0, 0, 0, 0, last}}, .wwnn = {{0x28, 1, 0, 0, 0, 0, 0, last}}};
}

uint32_t countOf(const sim::Port& port)
{
    const auto list = makeEntryList(&KdlVportList::count, 64);  // one without room may take as many bytes
    list->count = 0;
    const int result = KDL_VPGetList(port->board, list.get());
    EXPECT_EQ(result, list->count ? 7 : 0);
    return list->count;
}

}  // namespace

using VirtualPorts = AdapterTest;

TEST_F(VirtualPorts, LastUntilTheyAreRemovedOrTheDriverIsLoaded)
{
    const sim::Port& port = this->port(0xF400);
    KdlVport first = record(1), second = record(2);
    ASSERT_TRUE(runInOtherProcess([&] { return KDL_VPCreate(port->board, "first", &first) == 0; }));
    ASSERT_EQ(KDL_VPCreate(port->board, "second", &second), 0);
    EXPECT_EQ(countOf(port), 2u);
    EXPECT_EQ(countOf(this->port(0xF500)), 0u);

    KdlVport read{.version = 3};
    ASSERT_EQ(KDL_VPGetAttrib(port->board, &first.wwpn, &read), 0);
    EXPECT_STREQ(read.name, "first");
    EXPECT_EQ(read.wwnn, record(1).wwnn);
    EXPECT_EQ(read.readiness, 0xFFu);

    EXPECT_EQ(KDL_VPDeleteV2(port->board, &first.wwpn, 2, 0), 0);
    EXPECT_EQ(KDL_VPDeleteV2(port->board, &first.wwpn, 2, 0), 4);
    EXPECT_EQ(KDL_VPGetAttrib(port->board, &first.wwpn, &read), 4);
    EXPECT_EQ(KDL_VPGetAttrib(port->board, &second.wwpn, &read), 0);
    sim::reloadDriver();
    EXPECT_EQ(countOf(port), 0u);
}

TEST_F(VirtualPorts, RefusalsTellWhy)
{
    sim::Port& port = this->port(0xF400);
    const auto create = [&](KdlVport record) { return KDL_VPCreate(port->board, "", &record); };
    EXPECT_EQ(create(record(1)), 0);
    EXPECT_EQ(create(record(1)), 5);
    KdlVport taken = record(2);
    memcpy(&taken.wwpn, sim::targets(port)[0].wwpn, sizeof taken.wwpn);
    EXPECT_EQ(create(taken), 5);
    EXPECT_EQ(create({.version = 3}), 6);

    uint32_t readiness = 0;
    port.changeSetting("npiv", "0");
    EXPECT_EQ(create(record(3)), 1);
    EXPECT_EQ(KDL_NPIVReadyTest(port->board, &readiness), 0);
    EXPECT_EQ(readiness, 0xFEu);
    sim::setLink(port, sim::LinkState::Unplugged);
    EXPECT_EQ(KDL_NPIVReadyTest(port->board, &readiness), 0);
    EXPECT_EQ(readiness, 0x0Eu);
}

TEST_F(VirtualPorts, SeeTheLunsOfTheFabric)
{
    sim::Port& port = this->port(0xF400);
    KdlVport self = record(1);
    ASSERT_EQ(KDL_VPCreate(port->board, "", &self), 0);
    struct {
        uint32_t count;
        uint32_t reserved;
        KdlNode entries[7];  // one more than the room
    } list{6, 0, {}};
    ASSERT_EQ(KDL_GetAllNodeInfoByWWN(port->board, &self.wwpn, reinterpret_cast<KdlNodeList*>(&list)), 0);
    ASSERT_EQ(list.count, 6u);  // two disks on each of two targets, two addresses of the fabric
    EXPECT_EQ(list.entries[1].scsiLun, 1u);
    EXPECT_EQ(list.entries[1].fcpLun, 0x0100u);
    EXPECT_EQ(memcmp(&list.entries[2].wwpn, sim::targets(port)[1].wwpn, 8), 0);
    EXPECT_EQ(list.entries[5].portId, 0xFFFFFEu);
    list.count = 1;
    EXPECT_EQ(KDL_GetAllNodeInfoByWWN(port->board, &self.wwpn, reinterpret_cast<KdlNodeList*>(&list)), 7);
    EXPECT_EQ(list.count, 6u);
}
