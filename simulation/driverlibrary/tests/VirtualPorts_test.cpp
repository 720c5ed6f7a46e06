// CTest runs this file on a simulated host.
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
KdlVport makeVirtualPortRecord(uint8_t last)
{
    return {
        .version = RECORD_VERSION, .wwpn = {{0x28, 0, 0, 0, 0, 0, 0, last}}, .wwnn = {{0x28, 1, 0, 0, 0, 0, 0, last}}};
}

uint32_t countVirtualPorts(const sim::Port& port)
{
    // If the capacity is 0, the driver only writes the number of virtual ports. But it may also overwrite the memory
    // after the list, so this memory is larger than needed.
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
    const sim::Port& port = this->port(ZEVUDE);

    // Another process creates the first virtual port, and ends. This virtual port remains. Another adapter has no
    // virtual ports.
    KdlVport first = makeVirtualPortRecord(1), second = makeVirtualPortRecord(2);
    ASSERT_TRUE(runInOtherProcess([&] { return KDL_VPCreate(port->board, "first", &first) == KDL_OK; }));
    ASSERT_EQ(KDL_VPCreate(port->board, "second", &second), KDL_OK);
    EXPECT_EQ(countVirtualPorts(port), 2u);
    EXPECT_EQ(countVirtualPorts(this->port(ZEVUDE_PLUS)), 0u);

    // The driver reports the names and the state of the first virtual port.
    KdlVport attributes{.version = RECORD_VERSION};
    ASSERT_EQ(KDL_VPGetAttrib(port->board, &first.wwpn, &attributes), KDL_OK);
    EXPECT_STREQ(attributes.name, "first");
    EXPECT_EQ(attributes.wwnn, makeVirtualPortRecord(1).wwnn);
    EXPECT_EQ(attributes.readiness, ALL_READY);

    // After the first virtual port is deleted, only the second one exists.
    constexpr uint32_t DELETE_MODE = 2, RESERVED = 0;  // the driver requires these values
    EXPECT_EQ(KDL_VPDeleteV2(port->board, &first.wwpn, DELETE_MODE, RESERVED), KDL_OK);
    EXPECT_EQ(KDL_VPDeleteV2(port->board, &first.wwpn, DELETE_MODE, RESERVED), UNKNOWN_PORT);
    EXPECT_EQ(KDL_VPGetAttrib(port->board, &first.wwpn, &attributes), UNKNOWN_PORT);
    EXPECT_EQ(KDL_VPGetAttrib(port->board, &second.wwpn, &attributes), KDL_OK);

    // When the driver is loaded again, the second virtual port disappears.
    sim::reloadDriver();
    EXPECT_EQ(countVirtualPorts(port), 0u);
}

TEST_F(VirtualPorts, CreateReportsWhyItFails)
{
    sim::Port& port = this->port(ZEVUDE);
    const auto create = [&](KdlVport record) {
        constexpr char NO_TEXT[] = "";
        return KDL_VPCreate(port->board, NO_TEXT, &record);
    };

    // The name of a new virtual port must not be the name of another virtual port or of a target.
    EXPECT_EQ(create(makeVirtualPortRecord(1)), KDL_OK);
    EXPECT_EQ(create(makeVirtualPortRecord(1)), NAME_EXISTS);
    KdlVport withNameOfTarget = makeVirtualPortRecord(2);
    memcpy(&withNameOfTarget.wwpn, sim::targets(port)[0].wwpn, sizeof withNameOfTarget.wwpn);
    EXPECT_EQ(create(withNameOfTarget), NAME_EXISTS);

    // The names in the record must not be empty.
    EXPECT_EQ(create({.version = RECORD_VERSION}), BAD_NAME);

    const auto readReadiness = [&] {
        uint32_t readiness = 0;
        EXPECT_EQ(KDL_NPIVReadyTest(port->board, &readiness), KDL_OK);
        return readiness;
    };

    // A parameter of the driver disables virtual ports (NPIV). The readiness mask has a bit for each condition that is
    // fulfilled, so the bit KDL_NPIV_ENABLED is missing.
    port.changeSetting("npiv", "0");
    EXPECT_EQ(create(makeVirtualPortRecord(3)), NOT_READY);
    EXPECT_EQ(readReadiness(), ALL_READY & ~KDL_NPIV_ENABLED);

    // The cable is also unplugged. So the bits for the link and the fabric are missing too.
    sim::setLink(port, sim::LinkState::Unplugged);
    EXPECT_EQ(readReadiness(), ALL_READY & ~KDL_NPIV_ENABLED & ~LINK_BITS);
}

TEST_F(VirtualPorts, ListLunsAndFabricAddresses)
{
    sim::Port& port = this->port(ZEVUDE);
    KdlVport virtualPort = makeVirtualPortRecord(1);
    ASSERT_EQ(KDL_VPCreate(port->board, "", &virtualPort), KDL_OK);

    // The list has two disks on each of two targets, and two addresses of the fabric.
    constexpr uint32_t ENTRIES = 2 * 2 + 2;
    struct {
        uint32_t count;
        uint32_t reserved;
        KdlNode entries[ENTRIES + 1];  // the driver may overwrite one entry more than the capacity
    } list{.count = ENTRIES, .reserved = 0, .entries = {}};
    const auto readList = [&] {
        return KDL_GetAllNodeInfoByWWN(port->board, &virtualPort.wwpn, reinterpret_cast<KdlNodeList*>(&list));
    };
    ASSERT_EQ(readList(), KDL_OK);
    ASSERT_EQ(list.count, ENTRIES);

    // The second disk of the first target is LUN 1.
    const KdlNode& secondDisk = list.entries[1];
    EXPECT_EQ(secondDisk.scsiLun, 1u);
    EXPECT_EQ(loadBe<uint64_t>(&secondDisk.fcpLun), 0x0001'0000'0000'0000u);

    // The third disk is on the second target.
    EXPECT_EQ(list.entries[2].wwpn, loadLe<HBA_NAME>(sim::targets(port)[1].wwpn));

    constexpr uint32_t FABRIC_LOGIN = 0xFFFFFE;
    EXPECT_EQ(list.entries[ENTRIES - 1].portId, FABRIC_LOGIN);

    // A list that is too small receives the number of all entries.
    list.count = 1;
    EXPECT_EQ(readList(), KDL_MORE_DATA);
    EXPECT_EQ(list.count, ENTRIES);
}
