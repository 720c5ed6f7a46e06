// run: simhost
#include <vector>

#include "common/Bytes.h"
#include "rmapi/adapters/flash/ObjectStore.h"
#include "rmapi/firmware/checks/Grp.h"
#include "simulation/images/Images.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/TestFolder.h"

namespace {

class ObjectFiles : public AdapterTest {
protected:
    const sim::Port& adapter = port(0xE300);
    TestFolder folder;
};

std::string grpHeader(uint32_t magic, uint32_t family)
{
    std::string header(140, '\0');
    storeBe(&header[4], magic);
    storeBe(&header[8], family << 16 | 0x1234);
    return header;
}

}  // namespace

TEST_F(ObjectFiles, VpdComesWithoutItsFrame)
{
    std::vector<uint8_t> object(1000);
    for (size_t i = 0; i < object.size(); ++i)
        object[i] = static_cast<uint8_t>(i * 3);
    const auto store = [&](size_t size) { adapter.writeBlob("object/vpd/fc_pf.vpd", object.data(), size); };
    uint8_t data[2048];
    uint32_t length = 0;
    store(1000);
    ASSERT_EQ(FFS_ReadVPD(adapter->board, "/vpd/fc_pf.vpd", data, 856, &length), 0u);
    ASSERT_EQ(length, 856u);
    EXPECT_TRUE(std::equal(data, data + length, &object[140]));
    EXPECT_EQ(FFS_ReadVPD(adapter->board, "/vpd/fc_pf.vpd", data, 855, &length), 7u);
    EXPECT_EQ(FFS_ReadVPD(adapter->board, "/vpd/none.vpd", data, 855, &length), 3u);
    EXPECT_EQ(FFS_ReadVPD(adapter->board, "", data, 855, &length), 4u);
    store(143);
    EXPECT_EQ(FFS_ReadVPD(adapter->board, "/vpd/fc_pf.vpd", data, sizeof data, &length), 1u);
}

TEST_F(ObjectFiles, FirmwareIsDownloaded)
{
    const std::string image = sim::image::createGrpImage(0xE300, "14.0.999.1");
    EXPECT_EQ(FFS_DownloadFirmware(adapter->board, folder.write("new.grp", image).c_str()), ACTIVATION_RESET);
    std::vector<uint8_t> stored;
    ASSERT_TRUE(adapter.readBlob("object/prg", stored));
    EXPECT_EQ(std::string(stored.begin(), stored.end()), image);

    EXPECT_EQ(FFS_DownloadFirmware(adapter->board, ""), 4u);
    EXPECT_EQ(FFS_DownloadFirmware(adapter->board, folder.path("none.grp").c_str()), 200u);
    EXPECT_EQ(FFS_DownloadFile(adapter->board, "/cfg/x.cfg", folder.write("odd", "12345").c_str()), 194u);
}

TEST_F(ObjectFiles, FirmwareIsKnownByItsHeader)
{
    constexpr RM_STATUS (*CHECKS[])(const char*) = {FFS_VerifyFirmwareV2, FFS_VerifyFirmwareG6,
                                                    FFS_VerifyFirmwareZevude, FFS_VerifyFirmwareZevudePlus};
    const struct {
        std::string content;
        RM_STATUS expected[4];
    } rows[] = {
        {grpHeader(0xFEAA0001, 0xF7A2), {0, 194, 194, 194}},   {grpHeader(0xFEAA0001, 0xF70C), {245, 194, 194, 194}},
        {grpHeader(0xFEAA0003, 0xF70C), {194, 0, 194, 194}},   {grpHeader(0xFEAA0005, 0xF7A4), {194, 194, 0, 194}},
        {grpHeader(0xFEAA0020, 0xF7A5), {194, 194, 194, 0}},   {grpHeader(0xFEAA0010, 0xF7A5), {194, 194, 194, 0}},
        {grpHeader(0xFEAA0010, 0xF7A4), {194, 194, 194, 245}}, {std::string(139, 'x'), {197, 197, 197, 197}},
    };
    for (const auto& row : rows) {
        const std::string path = folder.write("image.grp", row.content);
        for (size_t i = 0; i < std::size(CHECKS); ++i)
            EXPECT_EQ(CHECKS[i](path.c_str()), row.expected[i]) << &row - rows << ' ' << i;
        EXPECT_EQ(FFS_VerifyFirmware(nullptr, path.c_str()), row.expected[0]);
    }
    EXPECT_EQ(FFS_VerifyFirmwareG6(folder.path("none.grp").c_str()), 199u);
    ASSERT_EQ(mkfifo(folder.path("pipe.grp").c_str(), 0600), 0);
    EXPECT_EQ(FFS_VerifyFirmwareG6(folder.path("pipe.grp").c_str()), 199u);
}
