// run: simhost --scenario firmware.scn --speed 50
#include "rmapi/firmware/Keys.h"

#include "common/Log.h"
#include "simulation/testing/FirmwareTest.h"

class Keys : public FirmwareTest {
protected:
    const sim::Port& quenor = port(0xF180);
};

// Keys that were read are kept, so this comes first.
TEST_F(Keys, MissingOneIsFoundBeforeAnyIsSet)
{
    const std::string keys = contentOf(SECRET_SETTINGS_FILE);
    ASSERT_TRUE(replaceFile(SECRET_SETTINGS_FILE, keys.substr(0, keys.find("DownloadKek2Params"))));
    EXPECT_EQ(downloadFirmware(quenor, "new.prg", createPrgImage(0xF180, Firmware, SIGNED_RELEASE)), 245u);
    EXPECT_EQ(flashOf(quenor).keyChangeCount, 0u);
    ASSERT_TRUE(replaceFile(SECRET_SETTINGS_FILE, keys));
}

TEST_F(Keys, TwoAreSetAndNoneIsLogged)
{
    LogFp = fopen(folder.path("log").c_str(), "w");
    Options.traceFlags = ~0u;
    testing::internal::CaptureStdout();
    EXPECT_EQ(downloadFirmware(quenor, "new.all", image::createAllFile(0xF180, SIGNED_RELEASE)), 0u);
    std::string log = testing::internal::GetCapturedStdout();
    Options.traceFlags = 0;
    fclose(std::exchange(LogFp, nullptr));

    EXPECT_EQ(flashOf(quenor).keyChangeCount, 2u);
    EXPECT_EQ(flashOf(quenor).key, 0u) << "zeroized";
    EXPECT_STREQ(quenor->firmwareVersion, "3.21a5");
    log += folder.read("log");
    EXPECT_NE(log.find("[ProcessKEK] HBA UPDATED TO TARGET KEK\n"), log.npos);
    std::erase(log, ' ');
    for (const size_t key : {1, 2}) {
        for (const std::string_view secret : {sim::DOWNLOAD_KEYS[key].key, sim::DOWNLOAD_KEYS[key].parameters}) {
            for (size_t i = 0; i < secret.size(); i += 8) {
                char word[9], reversed[9];
                const auto value = uint32_t(std::stoul(std::string(secret.substr(i, 8)), nullptr, 16));
                snprintf(word, sizeof word, "%08x", value);
                snprintf(reversed, sizeof reversed, "%08x", byteSwap(value));
                EXPECT_FALSE(strcasestr(log.c_str(), word) || strcasestr(log.c_str(), reversed));
            }
        }
    }
}

TEST_F(Keys, WayAlongTheChain)
{
    const auto board = uint32_t(quenor->board);
    const auto reach = [&](const std::string& id) {
        const uint32_t result = ProcessKek(board, id.c_str());
        return std::pair(result, flashOf(quenor).keyChangeCount);
    };
    const std::string first = sim::DOWNLOAD_KEYS[1].name, second = sim::DOWNLOAD_KEYS[2].name;
    EXPECT_EQ(reach("SOME OTHER KEK"), std::pair(93u, 0u));
    EXPECT_EQ(reach(first), std::pair(0u, 1u));
    EXPECT_EQ(reach(first), std::pair(0u, 1u));
    EXPECT_EQ(reach(second + "b"), std::pair(93u, 2u));
    EXPECT_EQ(reach(first), std::pair(93u, 2u)) << "there is no way back";
    quenor.changeSetting("key-name", "SOME OTHER KEK");
    EXPECT_EQ(reach(second), std::pair(93u, 2u));
}

TEST_F(Keys, AdapterWithoutThemTakesSignedFirmware)
{
    quenor.changeSetting("key-commands", "0");
    EXPECT_EQ(downloadFirmware(quenor, "new.dwc", image::createDwcImage(0xF180, SIGNED_RELEASE)), 0u);
    EXPECT_STREQ(quenor->firmwareVersion, "3.21a5");
}

TEST_F(Keys, AdapterThatIsBackAfterTheZeroizeNeedsNoReset)
{
    quenor.changeSetting("restart-ms", "0");
    EXPECT_EQ(downloadFirmware(quenor, "new.prg", createPrgImage(0xF180, Firmware, SIGNED_RELEASE)), 0u);
    EXPECT_STREQ(quenor->firmwareVersion, "3.21a5");
    EXPECT_EQ(countResets(quenor), 0u);
}

TEST_F(Keys, ForgedProgramCostsNothing)
{
    std::string forged = createPrgImage(0xF180, Firmware, SIGNED_RELEASE);
    ++forged[100];
    image::updateChecksum(forged);
    EXPECT_EQ(downloadFirmware(quenor, "forged.prg", forged), 203u);
    EXPECT_EQ(sim::callCount(quenor->board, "", MBX_LOAD_PROGRAM), 4 * (1 + 1024 / 64u));
    EXPECT_EQ(downloadFirmware(quenor, "plain.prg", createPrgImage(0xF180, Firmware)), 245u);
    EXPECT_EQ(programVersions(quenor, Firmware), "2.10a4");
    EXPECT_EQ(countResets(quenor), 0u);
}
