// CTest runs this file with: simhost --scenario firmware.scn --speed 50
#include "rmapi/firmware/Keys.h"

#include "common/Log.h"
#include "simulation/testing/FirmwareTest.h"

// An adapter that accepts only signed firmware needs the key for which the firmware was signed. There is a chain of two
// keys. The adapter must get them in their order.
class Keys : public FirmwareTest {
protected:
    // Calls ProcessKek(), which brings the adapter to a key, and returns the result and the number of keys that the
    // adapter has received so far.
    std::pair<uint32_t, uint32_t> installKey(const std::string& id)
    {
        const uint32_t result = ProcessKek(uint32_t(quenor->board), id.c_str());
        return {result, flashOf(quenor).keyChangeCount};
    }

    // Returns whether the log contains a word (8 hexadecimal digits) of the secret, whatever its byte order.
    static bool containsWordOf(const std::string& log, std::string_view secret)
    {
        constexpr size_t DIGITS = 8;
        for (size_t i = 0; i < secret.size(); i += DIGITS) {
            char word[DIGITS + 1], reversed[DIGITS + 1];
            const auto value = uint32_t(std::stoul(std::string(secret.substr(i, DIGITS)), nullptr, 16));
            snprintf(word, sizeof word, "%08x", value);
            snprintf(reversed, sizeof reversed, "%08x", byteSwap(value));
            if (strcasestr(log.c_str(), word) || strcasestr(log.c_str(), reversed))
                return true;
        }
        return false;
    }

    const sim::Port& quenor = port(PELLIX_S);
};

TEST_F(Keys, AdapterGetsNoKeyIfASecretIsMissing)
{
    // The library keeps secrets that it has read. So this test comes first, when it has not read any.

    // The last secret of the second key is missing. So the adapter must not even get the first key.
    const std::string secrets = contentOf(SECRET_SETTINGS_FILE);
    ASSERT_TRUE(replaceFile(SECRET_SETTINGS_FILE, secrets.substr(0, secrets.find("DownloadKek2Params"))));
    EXPECT_EQ(downloadFirmware(quenor, "new.prg", createPrgImage(PELLIX_S, Firmware, SIGNED_RELEASE)),
              RM_STATUS_ERROR_FW_SIGNATURE);
    EXPECT_EQ(flashOf(quenor).keyChangeCount, 0u);
    ASSERT_TRUE(replaceFile(SECRET_SETTINGS_FILE, secrets));
}

TEST_F(Keys, AdapterGetsAllKeysOfTheChainAndNoneIsLogged)
{
    // Downloads signed firmware with all traces switched on.
    LogFp = fopen(folder.path("log").c_str(), "w");
    Options.traceFlags = ~0u;
    testing::internal::CaptureStdout();
    EXPECT_EQ(downloadFirmware(quenor, "new.all", image::createAllFile(PELLIX_S, SIGNED_RELEASE)), RM_STATUS_OK);
    std::string log = testing::internal::GetCapturedStdout();
    Options.traceFlags = 0;
    fclose(std::exchange(LogFp, nullptr));

    // The adapter has received two keys, and has deleted them again after the download.
    constexpr uint32_t FACTORY_KEY = 0;
    EXPECT_EQ(flashOf(quenor).keyChangeCount, 2u);
    EXPECT_EQ(flashOf(quenor).key, FACTORY_KEY);
    EXPECT_STREQ(quenor->firmwareVersion, "3.21a5");

    // The log contains the steps, but no part of a key.
    log += folder.read("log");
    EXPECT_NE(log.find("[ProcessKEK] HBA UPDATED TO TARGET KEK\n"), log.npos);
    std::erase(log, ' ');
    for (const size_t key : {1, 2}) {
        EXPECT_FALSE(containsWordOf(log, sim::DOWNLOAD_KEYS[key].key)) << "key " << key;
        EXPECT_FALSE(containsWordOf(log, sim::DOWNLOAD_KEYS[key].parameters)) << "parameters of key " << key;
    }
}

TEST_F(Keys, AdapterOnlyGetsLaterKeysOfTheChain)
{
    constexpr uint32_t INSTALLED = 0;
    const std::string firstKey = sim::DOWNLOAD_KEYS[1].name, secondKey = sim::DOWNLOAD_KEYS[2].name;

    // Each result is followed by the number of keys that the adapter has received so far. A key that the adapter
    // already has is not sent again.
    EXPECT_EQ(installKey("SOME OTHER KEK"), std::pair(KEY_FAILED, 0u)) << "an unknown key";
    EXPECT_EQ(installKey(firstKey), std::pair(INSTALLED, 1u));
    EXPECT_EQ(installKey(firstKey), std::pair(INSTALLED, 1u));

    // This text only begins with the name of the second key. The adapter gets this key, but then has another name than
    // the requested one.
    EXPECT_EQ(installKey(secondKey + "b"), std::pair(KEY_FAILED, 2u));

    // The adapter must not get an earlier key, and no key at all if its own key is unknown.
    EXPECT_EQ(installKey(firstKey), std::pair(KEY_FAILED, 2u));
    quenor.changeSetting("key-name", "SOME OTHER KEK");
    EXPECT_EQ(installKey(secondKey), std::pair(KEY_FAILED, 2u));
}

TEST_F(Keys, AdapterWithoutKeyCommandsAcceptsSignedFirmware)
{
    quenor.changeSetting("key-commands", "0");
    EXPECT_EQ(downloadFirmware(quenor, "new.dwc", image::createDwcImage(PELLIX_S, SIGNED_RELEASE)), RM_STATUS_OK);
    EXPECT_STREQ(quenor->firmwareVersion, "3.21a5");
}

TEST_F(Keys, AdapterThatRestartsAfterDeletingItsKeysNeedsNoReset)
{
    // After the download, the keys are deleted, which restarts the adapter. In this test, the restart takes no time. So
    // the adapter is ready before the library would reset it.
    quenor.changeSetting("restart-ms", "0");
    EXPECT_EQ(downloadFirmware(quenor, "new.prg", createPrgImage(PELLIX_S, Firmware, SIGNED_RELEASE)), RM_STATUS_OK);
    EXPECT_STREQ(quenor->firmwareVersion, "3.21a5");
    EXPECT_EQ(countResets(quenor), 0u);
}

TEST_F(Keys, ForgedProgramDeletesNothing)
{
    // The adapter refuses the signature of a changed program. The download is tried four times.
    std::string forged = createPrgImage(PELLIX_S, Firmware, SIGNED_RELEASE);
    ++forged[100];
    image::updateChecksum(forged);
    EXPECT_EQ(downloadFirmware(quenor, "forged.prg", forged), RM_STATUS_ERROR_FW_SIGNATURE_INVALID);
    constexpr uint32_t ATTEMPTS = 4, PROGRAM_SIZE = 1024, PIECE_SIZE = 64, ERASE_COMMANDS = 1;
    EXPECT_EQ(sim::callCount(quenor->board, "", MBX_LOAD_PROGRAM),
              ATTEMPTS * (ERASE_COMMANDS + PROGRAM_SIZE / PIECE_SIZE));

    // A program without a signature is not sent at all.
    EXPECT_EQ(downloadFirmware(quenor, "plain.prg", createPrgImage(PELLIX_S, Firmware)), RM_STATUS_ERROR_FW_SIGNATURE);

    // The adapter keeps its old program, and is not reset.
    EXPECT_EQ(listProgramVersions(quenor, Firmware), "2.10a4");
    EXPECT_EQ(countResets(quenor), 0u);
}
