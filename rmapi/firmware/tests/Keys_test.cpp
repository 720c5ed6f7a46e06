// CTest runs this file on a simulated host: --scenario firmware.scn --clock-speed 50
#include "rmapi/firmware/Keys.h"

#include "common/Log.h"
#include "simulation/testing/FirmwareTest.h"

// An adapter accepts signed firmware only if it has the right key. There are two such keys. An adapter accepts the
// second key only if it already has the first one.
class Keys : public FirmwareTest {
protected:
    // Sends the adapter this key and its predecessors. Returns the result, and the number of keys that the adapter has
    // received since the start of the test.
    std::pair<uint32_t, uint32_t> installKeyAndCount(const std::string& id)
    {
        const uint32_t result = ProcessKek(uint32_t(adapter->board), id.c_str());
        return {result, flashOf(adapter).keyChangeCount};
    }

    // Returns whether the log contains any part of the secret. A part is a word of 8 hexadecimal digits, in either byte
    // order.
    static bool containsPartOf(const std::string& log, std::string_view secret)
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

    const sim::Port& adapter = port(PELLIX_S);
};

TEST_F(Keys, AdapterGetsNoKeyIfASecretIsMissing)
{
    // The file with the secrets lacks a secret of the second key. The firmware needs this key, so the download fails,
    // and the adapter must not even get the first key.
    //
    // This test must be the first one, because the library does not read a secret again that an earlier test has used.
    const std::string secrets = readFileContent(SECRET_SETTINGS_FILE);
    ASSERT_TRUE(replaceFile(SECRET_SETTINGS_FILE, secrets.substr(0, secrets.find("DownloadKek2Params"))));
    EXPECT_EQ(downloadFirmware(adapter, "new.prg", createPrgImage(PELLIX_S, Firmware, SIGNED_RELEASE)),
              RM_STATUS_ERROR_FW_SIGNATURE);
    EXPECT_EQ(flashOf(adapter).keyChangeCount, 0u);
    ASSERT_TRUE(replaceFile(SECRET_SETTINGS_FILE, secrets));
}

TEST_F(Keys, AdapterGetsBothKeysAndNoneIsLogged)
{
    // Downloads signed firmware with all traces switched on.
    LogFp = fopen(folder.path("log").c_str(), "w");
    Options.traceFlags = ~0u;
    testing::internal::CaptureStdout();
    EXPECT_EQ(downloadFirmware(adapter, "new.all", image::createCompleteFirmwareFile(PELLIX_S, SIGNED_RELEASE)),
              RM_STATUS_OK);
    std::string log = testing::internal::GetCapturedStdout();
    Options.traceFlags = 0;
    fclose(std::exchange(LogFp, nullptr));

    // The adapter has received two keys, and has deleted them again after the download.
    constexpr uint32_t FACTORY_KEY = 0;
    EXPECT_EQ(flashOf(adapter).keyChangeCount, 2u);
    EXPECT_EQ(flashOf(adapter).key, FACTORY_KEY);
    EXPECT_EQ(adapter->firmwareVersion, SIGNED_RELEASE.version);

    // The log contains the steps, but no part of a key.
    log += folder.read("log");
    EXPECT_NE(log.find("[ProcessKEK] HBA UPDATED TO TARGET KEK\n"), log.npos);
    std::erase(log, ' ');  // the log may contain the bytes of a mailbox with blanks between them
    for (const size_t key : {1, 2}) {
        EXPECT_FALSE(containsPartOf(log, sim::DOWNLOAD_KEYS[key].key)) << "key " << key;
        EXPECT_FALSE(containsPartOf(log, sim::DOWNLOAD_KEYS[key].parameters)) << "parameters of key " << key;
    }
}

TEST_F(Keys, AreSentOnlyInTheirOrder)
{
    // The keys have an order, and an adapter accepts only the key that follows its present key.
    constexpr uint32_t INSTALLED = 0;
    const std::string firstKey = sim::DOWNLOAD_KEYS[1].name, secondKey = sim::DOWNLOAD_KEYS[2].name;

    // No key has this name. So the adapter gets none.
    EXPECT_EQ(installKeyAndCount("SOME OTHER KEK"), std::pair(KEY_FAILED, 0u));

    // The adapter gets the first key. If the same key is requested again, it is not sent a second time.
    EXPECT_EQ(installKeyAndCount(firstKey), std::pair(INSTALLED, 1u));
    EXPECT_EQ(installKeyAndCount(firstKey), std::pair(INSTALLED, 1u));

    // The requested name begins with the name of the second key. So the adapter gets this key, but the call fails,
    // because the two names are different.
    EXPECT_EQ(installKeyAndCount(secondKey + "b"), std::pair(KEY_FAILED, 2u));

    // The adapter has the second key, so it cannot get the first key again.
    EXPECT_EQ(installKeyAndCount(firstKey), std::pair(KEY_FAILED, 2u));

    // The adapter has an unknown key. So the library cannot know which key must follow, and sends no further key.
    adapter.changeSetting("key-name", "SOME OTHER KEK");
    EXPECT_EQ(installKeyAndCount(secondKey), std::pair(KEY_FAILED, 2u));
}

TEST_F(Keys, AdapterWithoutKeyCommandsAcceptsSignedFirmware)
{
    // The adapter does not support the commands for keys. So it cannot receive a key, and the download must not need
    // one.
    adapter.changeSetting("key-commands", "0");
    EXPECT_EQ(downloadFirmware(adapter, "new.dwc", image::createDwcImage(PELLIX_S, SIGNED_RELEASE)), RM_STATUS_OK);
    EXPECT_EQ(adapter->firmwareVersion, SIGNED_RELEASE.version);
}

TEST_F(Keys, AdapterThatRestartsAfterDeletingItsKeysNeedsNoReset)
{
    // After the download, the library deletes the keys of the adapter, which makes the adapter restart. So it already
    // runs the new firmware, and must not be reset.
    adapter.changeSetting("restart-ms", "0");
    EXPECT_EQ(downloadFirmware(adapter, "new.prg", createPrgImage(PELLIX_S, Firmware, SIGNED_RELEASE)), RM_STATUS_OK);
    EXPECT_EQ(adapter->firmwareVersion, SIGNED_RELEASE.version);
    EXPECT_EQ(countResets(adapter), 0u);
}

TEST_F(Keys, ForgedProgramDeletesNothing)
{
    // One byte of a signed program was changed, so the adapter refuses the signature. The library sends the program
    // four times. Each time, it first sends a command that erases free flash.
    constexpr size_t ANY_BYTE = 100;
    std::string forged = createPrgImage(PELLIX_S, Firmware, SIGNED_RELEASE);
    ++forged[ANY_BYTE];
    image::updateChecksum(forged);
    EXPECT_EQ(downloadFirmware(adapter, "forged.prg", forged), RM_STATUS_ERROR_FW_SIGNATURE_INVALID);
    constexpr uint32_t ATTEMPTS = 4, PROGRAM_SIZE = 1024, PIECE_SIZE = 64, ERASE_COMMANDS = 1;
    EXPECT_EQ(sim::callCount(adapter->board, "", MBX_LOAD_PROGRAM),
              ATTEMPTS * (ERASE_COMMANDS + PROGRAM_SIZE / PIECE_SIZE));

    // A program without a signature is not sent at all.
    EXPECT_EQ(downloadFirmware(adapter, "plain.prg", createPrgImage(PELLIX_S, Firmware)), RM_STATUS_ERROR_FW_SIGNATURE);

    // The adapter keeps its old program, and is not reset.
    EXPECT_EQ(listProgramVersions(adapter, Firmware), "2.10a4");
    EXPECT_EQ(countResets(adapter), 0u);
}
