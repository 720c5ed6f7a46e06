// run: simhost
#include "rmapi/adapters/boards/EntryList.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "simulation/adapters/Targets.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/Processes.h"

namespace {

constexpr uint8_t RECORD_VERSION = 3;

// Results of the calls for virtual ports.
constexpr int NOT_READY = 1, UNKNOWN_PORT = 4, NAME_EXISTS = 5, BAD_NAME = 6;

// Bits of the readiness mask.
constexpr uint32_t ALL_READY = 0xFF;
constexpr uint32_t LINK_BITS =
    KDL_NPIV_LINK_UP | KDL_NPIV_FABRIC | KDL_NPIV_FABRIC_SUPPORTS | KDL_NPIV_FABRIC_RESOURCES;

// Returns a record for a new virtual port. The parameter is the last byte of its names.
KdlVport makeRecord(uint8_t last)
{
    return {
        .version = RECORD_VERSION, .wwpn = {{0x28, 0, 0, 0, 0, 0, 0, last}}, .wwnn = {{0x28, 1, 0, 0, 0, 0, 0, last}}};
}

uint32_t countVirtualPorts(const sim::Port& port)
{
    // The driver may overwrite the memory after the list, even if the capacity is 0. So the list is larger than needed.
    const auto list = makeEntryList(&KdlVportList::count, 64);
    list->count = 0;
    const int result = KDL_VPGetList(port->board, list.get());
    EXPECT_EQ(result, list->count ? KDL_MORE_DATA : KDL_OK);
    return list->count;
}

}  // namespace

using VirtualPorts = AdapterTest;

TEST_F(VirtualPorts, ExistUntilDeletedOrDriverIsReloaded)
{
    // A virtual port remains when the process that has created it ends.
    const sim::Port& port = this->port(0xF400);
    KdlVport first = makeRecord(1), second = makeRecord(2);
    ASSERT_TRUE(runInOtherProcess([&] { return KDL_VPCreate(port->board, "first", &first) == KDL_OK; }));
    ASSERT_EQ(KDL_VPCreate(port->board, "second", &second), KDL_OK);
    EXPECT_EQ(countVirtualPorts(port), 2u);
    EXPECT_EQ(countVirtualPorts(this->port(0xF500)), 0u);

    KdlVport attributes{.version = RECORD_VERSION};
    ASSERT_EQ(KDL_VPGetAttrib(port->board, &first.wwpn, &attributes), KDL_OK);
    EXPECT_STREQ(attributes.name, "first");
    EXPECT_EQ(attributes.wwnn, makeRecord(1).wwnn);
    EXPECT_EQ(attributes.readiness, ALL_READY);

    // The first virtual port is deleted. The second one disappears when the driver is loaded again.
    constexpr uint32_t DELETE_MODE = 2;
    EXPECT_EQ(KDL_VPDeleteV2(port->board, &first.wwpn, DELETE_MODE, 0), KDL_OK);
    EXPECT_EQ(KDL_VPDeleteV2(port->board, &first.wwpn, DELETE_MODE, 0), UNKNOWN_PORT);
    EXPECT_EQ(KDL_VPGetAttrib(port->board, &first.wwpn, &attributes), UNKNOWN_PORT);
    EXPECT_EQ(KDL_VPGetAttrib(port->board, &second.wwpn, &attributes), KDL_OK);
    sim::reloadDriver();
    EXPECT_EQ(countVirtualPorts(port), 0u);
}

TEST_F(VirtualPorts, CreateReportsWhyItFails)
{
    sim::Port& port = this->port(0xF400);
    const auto create = [&](KdlVport record) { return KDL_VPCreate(port->board, "", &record); };

    // The name is already used by a virtual port or by a target, or it is empty.
    EXPECT_EQ(create(makeRecord(1)), KDL_OK);
    EXPECT_EQ(create(makeRecord(1)), NAME_EXISTS);
    KdlVport nameOfTarget = makeRecord(2);
    memcpy(&nameOfTarget.wwpn, sim::targets(port)[0].wwpn, sizeof nameOfTarget.wwpn);
    EXPECT_EQ(create(nameOfTarget), NAME_EXISTS);
    EXPECT_EQ(create({.version = RECORD_VERSION}), BAD_NAME);

    // The port is not ready. The readiness mask shows the reason.
    uint32_t readiness = 0;
    port.changeSetting("npiv", "0");
    EXPECT_EQ(create(makeRecord(3)), NOT_READY);
    EXPECT_EQ(KDL_NPIVReadyTest(port->board, &readiness), KDL_OK);
    EXPECT_EQ(readiness, ALL_READY & ~KDL_NPIV_ENABLED);
    sim::setLink(port, sim::LinkState::Unplugged);
    EXPECT_EQ(KDL_NPIVReadyTest(port->board, &readiness), KDL_OK);
    EXPECT_EQ(readiness, ALL_READY & ~KDL_NPIV_ENABLED & ~LINK_BITS);
}

TEST_F(VirtualPorts, ListLunsAndFabricAddresses)
{
    sim::Port& port = this->port(0xF400);
    KdlVport virtualPort = makeRecord(1);
    ASSERT_EQ(KDL_VPCreate(port->board, "", &virtualPort), KDL_OK);

    // The list has two disks on each of two targets, and two addresses of the fabric.
    struct {
        uint32_t count;
        uint32_t reserved;
        KdlNode entries[7];  // the driver may overwrite one entry more than the capacity of 6
    } list{6, 0, {}};
    ASSERT_EQ(KDL_GetAllNodeInfoByWWN(port->board, &virtualPort.wwpn, reinterpret_cast<KdlNodeList*>(&list)), KDL_OK);
    ASSERT_EQ(list.count, 6u);
    EXPECT_EQ(list.entries[1].scsiLun, 1u);
    EXPECT_EQ(list.entries[1].fcpLun, 0x0100u);
    EXPECT_EQ(memcmp(&list.entries[2].wwpn, sim::targets(port)[1].wwpn, 8), 0);
    EXPECT_EQ(list.entries[5].portId, 0xFFFFFEu);

    // The list is too small, and receives the number of all entries.
    list.count = 1;
    EXPECT_EQ(KDL_GetAllNodeInfoByWWN(port->board, &virtualPort.wwpn, reinterpret_cast<KdlNodeList*>(&list)),
              KDL_MORE_DATA);
    EXPECT_EQ(list.count, 6u);
}
