// run: simhost --scenario firmware.scn --speed 50
#include "rmapi/firmware/Keys.h"

#include "common/Log.h"
#include "simulation/testing/FirmwareTest.h"

class Keys : public FirmwareTest {
protected:
    const sim::Port& quenor = port(0xF180);
};

// The library keeps secrets that it has read. So this test comes first, when it has not read any.
TEST_F(Keys, AdapterGetsNoKeyIfASecretIsMissing)
{
    const std::string keys = contentOf(SECRET_SETTINGS_FILE);
    ASSERT_TRUE(replaceFile(SECRET_SETTINGS_FILE, keys.substr(0, keys.find("DownloadKek2Params"))));
    EXPECT_EQ(downloadFirmware(quenor, "new.prg", createPrgImage(0xF180, Firmware, SIGNED_RELEASE)),
              RM_STATUS_ERROR_FW_SIGNATURE);
    EXPECT_EQ(flashOf(quenor).keyChangeCount, 0u);
    ASSERT_TRUE(replaceFile(SECRET_SETTINGS_FILE, keys));
}

TEST_F(Keys, AdapterGetsAllKeysOfTheChainAndNoneIsLogged)
{
    LogFp = fopen(folder.path("log").c_str(), "w");
    Options.traceFlags = ~0u;
    testing::internal::CaptureStdout();
    EXPECT_EQ(downloadFirmware(quenor, "new.all", image::createAllFile(0xF180, SIGNED_RELEASE)), RM_STATUS_OK);
    std::string log = testing::internal::GetCapturedStdout();
    Options.traceFlags = 0;
    fclose(std::exchange(LogFp, nullptr));

    // The adapter has received two keys, and has deleted them again after the download.
    EXPECT_EQ(flashOf(quenor).keyChangeCount, 2u);
    EXPECT_EQ(flashOf(quenor).key, 0u) << "the security data must be deleted after the download";
    EXPECT_STREQ(quenor->firmwareVersion, "3.21a5");

    // The log contains the steps, but no word of a key, whatever its byte order.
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

TEST_F(Keys, AdapterOnlyGetsLaterKeysOfTheChain)
{
    const auto board = uint32_t(quenor->board);
    const auto installKey = [&](const std::string& id) {
        const uint32_t result = ProcessKek(board, id.c_str());
        return std::pair(result, flashOf(quenor).keyChangeCount);
    };
    constexpr uint32_t INSTALLED = 0;
    const std::string first = sim::DOWNLOAD_KEYS[1].name, second = sim::DOWNLOAD_KEYS[2].name;
    // Each result is followed by the number of keys that the adapter has received so far.
    EXPECT_EQ(installKey("SOME OTHER KEK"), std::pair(KEY_FAILED, 0u));
    EXPECT_EQ(installKey(first), std::pair(INSTALLED, 1u));
    EXPECT_EQ(installKey(first), std::pair(INSTALLED, 1u));
    EXPECT_EQ(installKey(second + "b"), std::pair(KEY_FAILED, 2u));
    EXPECT_EQ(installKey(first), std::pair(KEY_FAILED, 2u)) << "the adapter must not get an earlier key";
    quenor.changeSetting("key-name", "SOME OTHER KEK");
    EXPECT_EQ(installKey(second), std::pair(KEY_FAILED, 2u));
}

TEST_F(Keys, AdapterWithoutKeyCommandsAcceptsSignedFirmware)
{
    quenor.changeSetting("key-commands", "0");
    EXPECT_EQ(downloadFirmware(quenor, "new.dwc", image::createDwcImage(0xF180, SIGNED_RELEASE)), RM_STATUS_OK);
    EXPECT_STREQ(quenor->firmwareVersion, "3.21a5");
}

TEST_F(Keys, AdapterThatRestartsAfterDeletingItsKeysNeedsNoReset)
{
    quenor.changeSetting("restart-ms", "0");
    EXPECT_EQ(downloadFirmware(quenor, "new.prg", createPrgImage(0xF180, Firmware, SIGNED_RELEASE)), RM_STATUS_OK);
    EXPECT_STREQ(quenor->firmwareVersion, "3.21a5");
    EXPECT_EQ(countResets(quenor), 0u);
}

TEST_F(Keys, ForgedProgramDeletesNothing)
{
    // The adapter refuses the signature of a changed program. The download is tried four times.
    std::string forged = createPrgImage(0xF180, Firmware, SIGNED_RELEASE);
    ++forged[100];
    image::updateChecksum(forged);
    EXPECT_EQ(downloadFirmware(quenor, "forged.prg", forged), RM_STATUS_ERROR_FW_SIGNATURE_INVALID);
    constexpr uint32_t ATTEMPTS = 4, PIECES = 1024 / 64, ERASE_COMMANDS = 1;
    EXPECT_EQ(sim::callCount(quenor->board, "", MBX_LOAD_PROGRAM), ATTEMPTS * (ERASE_COMMANDS + PIECES));

    // A program without a signature is not sent at all.
    EXPECT_EQ(downloadFirmware(quenor, "plain.prg", createPrgImage(0xF180, Firmware)), RM_STATUS_ERROR_FW_SIGNATURE);
    EXPECT_EQ(programVersions(quenor, Firmware), "2.10a4");
    EXPECT_EQ(countResets(quenor), 0u);
}
