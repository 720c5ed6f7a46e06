// CTest runs this file on a simulated host: --scenario small_host.scn
#include "RmEncryption.h"
#include "rmapi/reports/tests/ReportTest.h"
#include "simulation/encryptionlibrary/Seal.h"

class ReportOfEncryption : public PlainReportTest {};

TEST_F(ReportOfEncryption, HasValidDocumentsAndFileNamesDespiteUnusualHostName)
{
    // The name of the host contains a path, characters with a meaning in CSV or XML, and a line break. In file names,
    // the slash is replaced.
    const std::string name = "../a,\"<&\x01\xE9\nb", nameInFiles = ".._a,\"<&\x01\xE9\nb";
    ASSERT_EQ(sethostname(name.data(), name.size()), 0);

    // The encryption library is faulty: its texts have no terminating zero, and it reports 1000 entries too many.
    // Reading the missing entries would crash this test.
    ASSERT_EQ(RM_LoadRizSecLibrary(), RM_STATUS_OK);
    seal::State& library = seal::getEncryptionSimulationState();
    library.parameters = "the parameters";
    library.policy = "the policy";
    library.returnsDamagedTexts = true;
    library.extraCount = 1000;

    // The reports are created in the working directory "work", and written to the folder above.
    const auto formerDirectory = std::filesystem::current_path();
    std::filesystem::create_directory(folder.path("work"));
    std::filesystem::current_path(folder.path("work"));
    EXPECT_EQ(RM_GenerateSANReport("../csv", CSV), RM_STATUS_OK);
    EXPECT_EQ(RM_GenerateSANReport("../xml", XML), RM_STATUS_OK);
    std::filesystem::current_path(formerDirectory);

    // The encryption library has written its files to the working directory.
    EXPECT_EQ(folder.read("work/" + nameInFiles + "_keymgr.txt"), "the parameters");
    EXPECT_EQ(folder.read("work/" + nameInFiles + "_policy.txt"), "the policy");

    // The CSV document contains the name up to the line break. The XML document omits the quote, < & and \x01, and
    // replaces \xE9 by "?", and the line break by a blank.
    //
    // HostId is the text with which the encryption library describes itself. It fills its whole buffer.
    std::string libraryText = "Simulated encryption";
    libraryText.resize(RM_RIZSEC_INFO_TEXT_SIZE - 1, 'x');
    EXPECT_THAT(Document(CSV, folder.path("csv")).findCells("HostInformation row", {"HostName", "HostId"}),
                ElementsAre("../a,\"<&\x01\xE9|" + libraryText));
    const Document xml(XML, folder.path("xml"));
    EXPECT_THAT(xml.findCells("Hosts/Host"), ElementsAre("../a,? b"));
    EXPECT_THAT(xml.findCells("/HostInformation", {"HostId"}), ElementsAre(libraryText));
}
