#include "rmapi/remote/ct/ByteOrder.h"
#include "rmapi/remote/ct/tests/WireSamples.h"

// Checks that the record is packed into these bytes, and that the same record is unpacked from them.
template <typename Record, typename Pack, typename Unpack>
static void expectPacked(Pack pack, Unpack unpack, const Record& record, const std::string& digits)
{
    const Bytes expected = parseBytes(digits);
    Bytes wire(expected.size());
    pack(&record, wire.data());
    EXPECT_EQ(wire, expected);

    Record back{};
    unpack(wire.data(), &back);
    EXPECT_EQ(bytesOf(back), bytesOf(record));
}

TEST(ByteOrderChip, PacksTheSettingsOfPriorityGroups)
{
    // The flag and the three reserved bytes are packed as one 32-bit number, so these four bytes are packed in the
    // opposite order.
    const RM_CEE_ADDL_PARAMS params = {.version = 1, .PfcFlag = 2, .reserved = {3, 4, 5}, .DcbxMode = 0x80000000};
    expectPacked(PackAddlCeeParams, UnpackAddlCeeParams, params, "00000001 05040302 80000000");

    // The number of groups, and then 8 bytes with their priorities and 8 bytes with their shares of the bandwidth
    const RM_ETS_PG operational = {.groupCount = 3, .PgBitMap = {8, 16, 0xE7}, .PgBandwidth = {40, 40, 20}};
    const RM_ETS_PG configured = {.groupCount = 4, .PgBitMap = {1}, .PgBandwidth = {100}};
    const std::string packedOperational = "00000003 0810E700 00000000 28281400 00000000";
    const std::string packedConfigured = "00000004 01000000 00000000 64000000 00000000";
    expectPacked(PackEtsPg, UnpackEtsPg, operational, packedOperational);

    // The record that contains both sets of groups. The number of groups in a set is packed twice: before the set, and
    // as its first word.
    const RM_ETS_PG_INFO info = {.groupCount = 8,
                                 .inSync = 1,
                                 .operational = operational,
                                 .configured = configured,
                                 .priorities = {1, 2, 3, 4, 5, 6, 7, 8},
                                 .fixed = {1, 2},
                                 .fixed2 = {2, 3, 3}};
    expectPacked(PackEtsGetPgInfo, UnpackEtsGetPgInfo, info,
                 "00000008 00000001 00000003" + packedOperational + "00000004" + packedConfigured +
                     "0102030405060708 0102000000000000 0203030000000000");
}

TEST(ByteOrderChip, MovesThePositionAfterThePackedData)
{
    // Each function that packs data moves `end`, or returns the new end.
    constexpr size_t GROUPS_SIZE = 20;
    uint8_t wire[GROUPS_SIZE + sizeof(uint32_t) + sizeof(uint16_t)];
    const RM_ETS_PG groups{};
    uint8_t* end = PackEtsPg(&groups, wire);
    EXPECT_EQ(end, wire + GROUPS_SIZE);
    PackData32(&end, 0x01020304);
    PackData16(&end, 0x0506);
    EXPECT_EQ(end, std::end(wire));

    // Each function that unpacks data moves `from`, or returns the new position.
    RM_ETS_PG back;
    const uint8_t* from = UnpackEtsPg(wire, &back);
    EXPECT_EQ(UnpackData32(&from), 0x01020304u);
    EXPECT_EQ(UnpackData16(&from), 0x0506);
    EXPECT_EQ(from, std::end(wire));
}

TEST(ByteOrderChip, PacksTheFipParametersOfEachMode)
{
    // In mode 1, the parameters contain two names. The name of the fabric is packed first.
    RM_CHIP_FIP_PARAMS params{};
    params.version = 1;
    params.FipMode = 1;
    params.on = {.SwitchName = {{0x10, 1, 2, 3, 4, 5, 6, 7}},
                 .FabricName = {{0x20, 1, 2, 3, 4, 5, 6, 7}},
                 .supportedAddressing = 3,
                 .preferredAddressing = 2,
                 .value = 0xFFFF,
                 .VlanId = 1002};
    expectPacked(PackFCoEFIPParams, UnpackFCoEFIPParams, params,
                 "00000001 01 2001020304050607 1001020304050607 03 02 FFFF 03EA");

    // All other modes have shorter parameters: the version, the mode and two numbers.
    for (uint8_t mode : {0, 2}) {
        SCOPED_TRACE(testing::Message() << "mode " << int(mode));
        RM_CHIP_FIP_PARAMS shortParams{};
        shortParams.version = 1;
        shortParams.FipMode = mode;
        shortParams.off = {0x0EFC00, 0x1234};
        const std::string packedMode = "0" + std::to_string(mode);
        expectPacked(PackFCoEFIPParams, UnpackFCoEFIPParams, shortParams, "00000001" + packedMode + "000EFC00 1234");
    }
}

TEST(ByteOrderChip, PacksAListOfForwarders)
{
    // A list with space for two entries. RM_CHIP_FCF_LIST itself has no fixed number of entries.
    struct List {
        uint32_t count, value;
        RM_CHIP_FCF_ENTRY entries[2];
    };
    // The functions expect an RM_CHIP_FCF_LIST, which begins with the same members. So the pointers are converted.
    const auto pack = [](const List* list, uint8_t* wire) {
        PackFcfList(reinterpret_cast<const RM_CHIP_FCF_LIST*>(list), wire);
    };
    const auto unpack = [](const uint8_t* wire, List* list) {
        UnpackFcfList(wire, reinterpret_cast<RM_CHIP_FCF_LIST*>(list));
    };
    // The meaning of most members is not known. So they are called value2, value3, and so on.
    const RM_CHIP_FCF_ENTRY entry = {.Mac = {1, 2, 3, 4, 5, 6},
                                     .value = 0x0708,
                                     .name = {{0x10, 1}},
                                     .name2 = {{0x20, 2}},
                                     .value2 = 0x01020304,
                                     .value3 = 0x05060708,
                                     .value4 = 0x11,
                                     .value5 = 0x12,
                                     .value6 = 0x36,
                                     .value7 = 0x38};
    const std::string packedEntry =
        "010203040506 0708 "                    // Mac, value
        "10010000 00000000 20020000 00000000 "  // name, name2
        "01020304 05060708 0011 0012 "          // value2 to value5
        "0000 0038 0036";                       // two bytes that are always 0, value7, value6
    expectPacked(pack, unpack, List{2, 9, {entry, entry}}, "00000002 00000009" + packedEntry + packedEntry);
}
