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

TEST_F(ObjectFiles, ContainVpdBetweenHeaderAndTrailer)
{
    std::vector<uint8_t> object(1000);
    for (size_t i = 0; i < object.size(); ++i)
        object[i] = static_cast<uint8_t>(i * 3);
    const auto store = [&](size_t size) { adapter.writeBlob("object/vpd/fc_pf.vpd", object.data(), size); };
    uint8_t data[2048];
    uint32_t length = 0;
    // 1000 bytes contain a header of 140 bytes, 856 bytes of data, and a trailer of 4 bytes.
    store(1000);
    ASSERT_EQ(FFS_ReadVPD(adapter->board, "/vpd/fc_pf.vpd", data, 856, &length), RM_STATUS_OK);
    ASSERT_EQ(length, 856u);
    EXPECT_TRUE(std::equal(data, data + length, &object[140]));
    EXPECT_EQ(FFS_ReadVPD(adapter->board, "/vpd/fc_pf.vpd", data, 855, &length), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(FFS_ReadVPD(adapter->board, "/vpd/none.vpd", data, 855, &length), RM_STATUS_ERROR_INVALID_HANDLE);
    EXPECT_EQ(FFS_ReadVPD(adapter->board, "", data, 855, &length), RM_STATUS_ERROR_INVALID_ARG);
    store(143);
    EXPECT_EQ(FFS_ReadVPD(adapter->board, "/vpd/fc_pf.vpd", data, sizeof data, &length), RM_STATUS_ERROR);
}

TEST_F(ObjectFiles, AreWrittenFromFirmwareFile)
{
    const std::string image = sim::image::createGrpImage(0xE300, "14.0.999.1");
    EXPECT_EQ(FFS_DownloadFirmware(adapter->board, folder.write("new.grp", image).c_str()), ACTIVATION_RESET);
    std::vector<uint8_t> stored;
    ASSERT_TRUE(adapter.readBlob("object/prg", stored));
    EXPECT_EQ(std::string(stored.begin(), stored.end()), image);

    EXPECT_EQ(FFS_DownloadFirmware(adapter->board, ""), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(FFS_DownloadFirmware(adapter->board, folder.path("none.grp").c_str()), RM_STATUS_ERROR_OPENING_RESOURCE);
    EXPECT_EQ(FFS_DownloadFile(adapter->board, "/cfg/x.cfg", folder.write("odd", "12345").c_str()),
              RM_STATUS_ERROR_INCOMP_IMAGE);
}

TEST_F(ObjectFiles, AreCheckedByFirmwareHeader)
{
    constexpr RM_STATUS OK = RM_STATUS_OK, INCOMPATIBLE = RM_STATUS_ERROR_INCOMP_IMAGE,
                        WRONG_SIGNATURE = RM_STATUS_ERROR_FW_SIGNATURE, SHORT_FILE = RM_STATUS_ERROR_SHORT_FWIMAGE;
    constexpr RM_STATUS (*CHECKS[])(const char*) = {FFS_VerifyFirmwareV2, FFS_VerifyFirmwareG6,
                                                    FFS_VerifyFirmwareZevude, FFS_VerifyFirmwareZevudePlus};
    const struct {
        std::string content;
        RM_STATUS expected[4];
    } rows[] = {
        {grpHeader(0xFEAA0001, 0xF7A2), {OK, INCOMPATIBLE, INCOMPATIBLE, INCOMPATIBLE}},
        {grpHeader(0xFEAA0001, 0xF70C), {WRONG_SIGNATURE, INCOMPATIBLE, INCOMPATIBLE, INCOMPATIBLE}},
        {grpHeader(0xFEAA0003, 0xF70C), {INCOMPATIBLE, OK, INCOMPATIBLE, INCOMPATIBLE}},
        {grpHeader(0xFEAA0005, 0xF7A4), {INCOMPATIBLE, INCOMPATIBLE, OK, INCOMPATIBLE}},
        {grpHeader(0xFEAA0020, 0xF7A5), {INCOMPATIBLE, INCOMPATIBLE, INCOMPATIBLE, OK}},
        {grpHeader(0xFEAA0010, 0xF7A5), {INCOMPATIBLE, INCOMPATIBLE, INCOMPATIBLE, OK}},
        {grpHeader(0xFEAA0010, 0xF7A4), {INCOMPATIBLE, INCOMPATIBLE, INCOMPATIBLE, WRONG_SIGNATURE}},
        {std::string(139, 'x'), {SHORT_FILE, SHORT_FILE, SHORT_FILE, SHORT_FILE}},
    };
    for (const auto& row : rows) {
        const std::string path = folder.write("image.grp", row.content);
        for (size_t i = 0; i < std::size(CHECKS); ++i)
            EXPECT_EQ(CHECKS[i](path.c_str()), row.expected[i]) << &row - rows << ' ' << i;
        EXPECT_EQ(FFS_VerifyFirmware(nullptr, path.c_str()), row.expected[0]);
    }
    EXPECT_EQ(FFS_VerifyFirmwareG6(folder.path("none.grp").c_str()), RM_STATUS_ERROR_READING_RESOURCE);
    ASSERT_EQ(mkfifo(folder.path("pipe.grp").c_str(), 0600), 0);
    EXPECT_EQ(FFS_VerifyFirmwareG6(folder.path("pipe.grp").c_str()), RM_STATUS_ERROR_READING_RESOURCE);
}
