// CTest runs this file on a simulated host.
#include <vector>

#include "common/Bytes.h"
#include "rmapi/adapters/flash/ObjectStore.h"
#include "rmapi/firmware/checks/Grp.h"
#include "simulation/images/Images.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/TestFolder.h"

namespace {

using Bytes = std::vector<uint8_t>;

// Objects in the flash of an adapter begin with a header, and end with a checksum. So do firmware files.
constexpr uint32_t HEADER_SIZE = 140, CHECKSUM_SIZE = 4;

class ObjectFiles : public AdapterTest {
protected:
    const sim::Port& adapter = port(DIREZOV_G6);
    TestFolder folder;
};

// Returns a firmware file that consists only of its header.
std::string createHeader(uint32_t magicNumber, uint32_t family)
{
    constexpr uint32_t ANY_KIND = 0x1234;
    std::string header(HEADER_SIZE, '\0');
    storeBe(&header[4], magicNumber);
    storeBe(&header[8], family << 16 | ANY_KIND);
    return header;
}

}  // namespace

TEST_F(ObjectFiles, ContainVpdBetweenHeaderAndChecksum)
{
    // The object consists of a header, the VPD and a checksum. FFS_ReadVPD() returns only the VPD.
    constexpr char NAME[] = "/vpd/fc_pf.vpd";
    constexpr uint32_t VPD_SIZE = 856;
    Bytes object(HEADER_SIZE + VPD_SIZE + CHECKSUM_SIZE);
    for (size_t i = 0; i < object.size(); ++i)
        object[i] = static_cast<uint8_t>(i * 3);
    adapter.writeBlob("object/vpd/fc_pf.vpd", object.data(), object.size());

    uint8_t vpd[2048];
    uint32_t length = 0;
    ASSERT_EQ(FFS_ReadVPD(adapter->board, NAME, vpd, VPD_SIZE, &length), RM_STATUS_OK);
    ASSERT_EQ(length, VPD_SIZE);
    EXPECT_EQ(Bytes(vpd, vpd + VPD_SIZE), Bytes(&object[HEADER_SIZE], &object[HEADER_SIZE + VPD_SIZE]));

    // The buffer is too small by one byte, the object does not exist, or its name is empty.
    EXPECT_EQ(FFS_ReadVPD(adapter->board, NAME, vpd, VPD_SIZE - 1, &length), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(FFS_ReadVPD(adapter->board, "/vpd/none.vpd", vpd, VPD_SIZE, &length), RM_STATUS_ERROR_INVALID_HANDLE);
    EXPECT_EQ(FFS_ReadVPD(adapter->board, "", vpd, VPD_SIZE, &length), RM_STATUS_ERROR_INVALID_ARG);

    // The object is too short for a header and a checksum.
    adapter.writeBlob("object/vpd/fc_pf.vpd", object.data(), HEADER_SIZE + CHECKSUM_SIZE - 1);
    EXPECT_EQ(FFS_ReadVPD(adapter->board, NAME, vpd, sizeof vpd, &length), RM_STATUS_ERROR);
}

TEST_F(ObjectFiles, AreWrittenFromFirmwareFile)
{
    // The object /prg contains the firmware. After the download, it has the same contents as the file. The result says
    // that the adapter needs a reset before it runs the new firmware.
    const std::string image = sim::image::createSli4FirmwareImage(DIREZOV_G6, "14.0.999.1");
    EXPECT_EQ(FFS_DownloadFirmware(adapter->board, folder.write("new.grp", image).c_str()), ACTIVATION_RESET);
    Bytes stored;
    ASSERT_TRUE(adapter.readBlob("object/prg", stored));
    EXPECT_TRUE(std::string(stored.begin(), stored.end()) == image) << "the object must have the contents of the file";

    // The path is empty, the file does not exist, its length is not a multiple of 4, or it is empty.
    EXPECT_EQ(FFS_DownloadFirmware(adapter->board, ""), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(FFS_DownloadFirmware(adapter->board, folder.path("none.grp").c_str()), RM_STATUS_ERROR_OPENING_RESOURCE);
    EXPECT_EQ(FFS_DownloadFile(adapter->board, "/cfg/x.cfg", folder.write("odd", "12345").c_str()),
              RM_STATUS_ERROR_INCOMP_IMAGE);
    EXPECT_EQ(FFS_DownloadFile(adapter->board, "/cfg/x.cfg", folder.write("empty", "").c_str()),
              RM_STATUS_ERROR_INCOMP_IMAGE);
}

TEST_F(ObjectFiles, AreCheckedByFirmwareHeader)
{
    // Each function checks the magic number and the family number in the header of a firmware file. A wrong magic
    // number results in INCOMPATIBLE, and only a wrong family number in WRONG_SIGNATURE.
    constexpr uint32_t G5_MAGIC = 0xFEAA0001, G6_MAGIC = 0xFEAA0003, ZEVUDE_MAGIC = 0xFEAA0005, PLUS_MAGIC = 0xFEAA0020,
                       OTHER_PLUS_MAGIC = 0xFEAA0010;
    constexpr uint32_t G5_FAMILY = 0xF7A2, G6_FAMILY = 0xF70C, ZEVUDE_FAMILY = 0xF7A4, PLUS_FAMILY = 0xF7A5;
    constexpr RM_STATUS OK = RM_STATUS_OK, INCOMPATIBLE = RM_STATUS_ERROR_INCOMP_IMAGE,
                        WRONG_SIGNATURE = RM_STATUS_ERROR_FW_SIGNATURE, TOO_SHORT = RM_STATUS_ERROR_SHORT_FWIMAGE;
    const struct {
        const char* title;
        std::string content;
        RM_STATUS g5, g6, zevude, zevudePlus;  // the results of the checks for each family
    } rows[] = {
        {"G5", createHeader(G5_MAGIC, G5_FAMILY), OK, INCOMPATIBLE, INCOMPATIBLE, INCOMPATIBLE},
        {"G5 with wrong family", createHeader(G5_MAGIC, G6_FAMILY), WRONG_SIGNATURE, INCOMPATIBLE, INCOMPATIBLE,
         INCOMPATIBLE},
        {"G6", createHeader(G6_MAGIC, G6_FAMILY), INCOMPATIBLE, OK, INCOMPATIBLE, INCOMPATIBLE},
        {"Zevude", createHeader(ZEVUDE_MAGIC, ZEVUDE_FAMILY), INCOMPATIBLE, INCOMPATIBLE, OK, INCOMPATIBLE},
        {"Zevude Plus", createHeader(PLUS_MAGIC, PLUS_FAMILY), INCOMPATIBLE, INCOMPATIBLE, INCOMPATIBLE, OK},
        {"Zevude Plus, other number", createHeader(OTHER_PLUS_MAGIC, PLUS_FAMILY), INCOMPATIBLE, INCOMPATIBLE,
         INCOMPATIBLE, OK},
        {"Zevude Plus with wrong family", createHeader(OTHER_PLUS_MAGIC, ZEVUDE_FAMILY), INCOMPATIBLE, INCOMPATIBLE,
         INCOMPATIBLE, WRONG_SIGNATURE},
        {"incomplete header", std::string(HEADER_SIZE - 1, 'x'), TOO_SHORT, TOO_SHORT, TOO_SHORT, TOO_SHORT},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        const std::string path = folder.write("image.grp", row.content);
        EXPECT_EQ(FFS_VerifyFirmwareV2(path.c_str()), row.g5);
        EXPECT_EQ(FFS_VerifyFirmware(nullptr, path.c_str()), row.g5);
        EXPECT_EQ(FFS_VerifyFirmwareG6(path.c_str()), row.g6);
        EXPECT_EQ(FFS_VerifyFirmwareZevude(path.c_str()), row.zevude);
        EXPECT_EQ(FFS_VerifyFirmwareZevudePlus(path.c_str()), row.zevudePlus);
    }

    // The file does not exist, or it is a pipe. A function that reads a pipe would wait forever.
    EXPECT_EQ(FFS_VerifyFirmwareG6(folder.path("none.grp").c_str()), RM_STATUS_ERROR_READING_RESOURCE);
    ASSERT_EQ(mkfifo(folder.path("pipe.grp").c_str(), 0600), 0);
    EXPECT_EQ(FFS_VerifyFirmwareG6(folder.path("pipe.grp").c_str()), RM_STATUS_ERROR_READING_RESOURCE);
}
