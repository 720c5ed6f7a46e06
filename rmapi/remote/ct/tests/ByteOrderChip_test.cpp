#include "rmapi/remote/ct/ByteOrder.h"
#include "rmapi/remote/ct/tests/WireSamples.h"

// Checks that the record is packed into these bytes, and that the same record is unpacked from them.
template <typename Record, typename Pack, typename Unpack>
static void expectPacked(Pack pack, Unpack unpack, const Record& record, const char* digits)
{
    const Bytes expected = WirePiece{0, digits}.bytes();
    Bytes wire(expected.size());
    pack(&record, wire.data());
    EXPECT_EQ(wire, expected);

    Record back{};
    unpack(wire.data(), &back);
    EXPECT_EQ(bytesOf(back), bytesOf(record));
}

TEST(ByteOrderChip, PacksTheSettingsOfPriorityGroups)
{
    expectPacked(PackAddlCeeParams, UnpackAddlCeeParams, RM_CEE_ADDL_PARAMS{1, 2, {3, 4, 5}, 0x80000000},
                 "00000001 05040302 80000000");

    const RM_ETS_PG groups = {3, {8, 16, 0xE7}, {40, 40, 20}};
    expectPacked(PackEtsPg, UnpackEtsPg, groups, "00000003 0810E700 00000000 28281400 00000000");
    expectPacked(PackEtsGetPgInfo, UnpackEtsGetPgInfo,
                 RM_ETS_PG_INFO{8, 1, groups, {4, {1}, {100}}, {1, 2, 3, 4, 5, 6, 7, 8}, {1, 2}, {2, 3, 3}},
                 "00000008 00000001 00000003 00000003 0810E700 00000000 28281400 00000000"
                 "00000004 00000004 01000000 00000000 64000000 00000000"
                 "01020304 05060708 01020000 00000000 02030300 00000000");
}

TEST(ByteOrderChip, MovesThePositionBehindThePackedData)
{
    constexpr size_t GROUPS_SIZE = 20;
    uint8_t wire[GROUPS_SIZE + sizeof(uint32_t) + sizeof(uint16_t)];
    const RM_ETS_PG groups{};
    uint8_t* end = PackEtsPg(&groups, wire);
    EXPECT_EQ(end, wire + GROUPS_SIZE);
    PackData32(&end, 0x01020304);
    PackData16(&end, 0x0506);
    EXPECT_EQ(end, std::end(wire));

    RM_ETS_PG back;
    const uint8_t* from = UnpackEtsPg(wire, &back);
    EXPECT_EQ(UnpackData32(&from), 0x01020304u);
    EXPECT_EQ(UnpackData16(&from), 0x0506);
    EXPECT_EQ(from, std::end(wire));
}

TEST(ByteOrderChip, PacksTheFipParametersOfEachMode)
{
    RM_CHIP_FIP_PARAMS on{};
    on.version = 1;
    on.FipMode = 1;
    on.on = {{{0x10, 1, 2, 3, 4, 5, 6, 7}}, {{0x20, 1, 2, 3, 4, 5, 6, 7}}, 3, 2, 0xFFFF, 1002};
    expectPacked(PackFCoEFIPParams, UnpackFCoEFIPParams, on,
                 "00000001 01 20010203 04050607 10010203 04050607 03 02 FFFF 03EA");

    // All other modes have shorter parameters.
    for (uint8_t mode : {0, 2}) {
        RM_CHIP_FIP_PARAMS off{};
        off.version = 1;
        off.FipMode = mode;
        off.off = {0x0EFC00, 0x1234};
        expectPacked(PackFCoEFIPParams, UnpackFCoEFIPParams, off,
                     mode ? "00000001 02 000EFC00 1234" : "00000001 00 000EFC00 1234");
    }
}

TEST(ByteOrderChip, PacksAListOfForwarders)
{
    struct List {
        uint32_t count, value;
        RM_CHIP_FCF_ENTRY entries[2];
    };
    const auto pack = [](const List* list, uint8_t* wire) {
        PackFcfList(reinterpret_cast<const RM_CHIP_FCF_LIST*>(list), wire);
    };
    const auto unpack = [](const uint8_t* wire, List* list) {
        UnpackFcfList(wire, reinterpret_cast<RM_CHIP_FCF_LIST*>(list));
    };
    const RM_CHIP_FCF_ENTRY entry = {{1, 2, 3, 4, 5, 6}, 0x0708, {{0x10, 1}}, {{0x20, 2}}, 0x01020304,
                                     0x05060708,         0x11,   0x12,        0x36,        0x38};
#define ENTRY                                                                            \
    "01020304 0506 0708 10010000 00000000 20020000 00000000 01020304 05060708 0011 0012" \
    "00000038 0036"
    expectPacked(pack, unpack, List{2, 9, {entry, entry}}, "00000002 00000009" ENTRY ENTRY);
}
