// CTest runs this file on a simulated host: --net boot=10.71.0.1
#include "rmapi/config/boot/tests/BootSamples.h"
#include "rmapi/remote/requests/RrmApiBoot.h"
#include "simulation/testing/CtTest.h"
#include "simulation/testing/LocalAdapters.h"

namespace {

constexpr HBA_NAME REMOTE_PORT = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 8}};  // belongs to the family DIREZOV_G6

// The payload follows the header of a request. It contains the kind of the settings, the names of the port and of the
// host, and the settings.
constexpr size_t HEADER_SIZE = 104, SETTINGS_OFFSET = 32;

class RemoteBoot : public StartedAdapterTest {
protected:
    RemoteBoot() { OOB_RizOBTcpSockInit(); }
    ~RemoteBoot() override { OOB_RizOBTcpSockUninit(); }

    // Writes the settings to a local and to a remote port, and checks that both return the same settings. Returns the
    // payload of the write request.
    template <typename Record>
    std::string writeLocallyAndRemotely(const Record& record, RM_STATUS (*set)(HBA_NAME, HBA_NAME, const Record*),
                                        RM_STATUS (*get)(HBA_NAME, HBA_NAME, Record*))
    {
        Record local{}, remote{};
        agent.replyNormally();  // also clears the list of received requests
        EXPECT_EQ(set(LOCAL_HOST, wwpnOf(port(DIREZOV_G6)), &record), RM_STATUS_OK);
        EXPECT_EQ(set(agent.host(), REMOTE_PORT, &record), RM_STATUS_OK);
        EXPECT_EQ(get(LOCAL_HOST, wwpnOf(port(DIREZOV_G6)), &local), RM_STATUS_OK);
        EXPECT_EQ(get(agent.host(), REMOTE_PORT, &remote), RM_STATUS_OK);
        EXPECT_EQ(loadLe<uint32_t>(&remote), 1u) << "Configured, the first field of all kinds of settings, must be 1";
        EXPECT_EQ(formatRecord(remote), formatRecord(local));
        return agent.receivedRequests().at(0).substr(HEADER_SIZE);
    }

    // Returns a part of the settings in a payload, as hexadecimal digits. The offset is counted from the first setting.
    static std::string formatPartOfSettings(const std::string& payload, size_t offsetInSettings, size_t size)
    {
        return formatHex(payload.substr(SETTINGS_OFFSET + offsetInSettings, size));
    }

    sim::TestAgent agent{"boot=10.71.0.2"};
};

}  // namespace

// In the payload of a request, all numbers are big-endian.
TEST_F(RemoteBoot, RemotePortsStoreTheSameSettingsAsLocalPorts)
{
    // Write x86 settings to a local port and to a remote port. Check the payload of the request to the remote host: the
    // part before the settings, and two fields of the settings.
    const std::string x86Payload = writeLocallyAndRemotely(sampleX86(), RM_SetBootParamsX86, RM_GetBootParamsX86);
    EXPECT_EQ(x86Payload.size(), SETTINGS_OFFSET + sizeof(RM_BOOT_PARAMS_X86));
    EXPECT_EQ(formatHex(x86Payload.substr(0, SETTINGS_OFFSET)),
              "000000c9"          // a fixed mark, with which the payload of each request begins
              "00000001"          // x86 settings
              "0000000000000000"  // unused
                  + formatHex(REMOTE_PORT) + formatHex(agent.host()));
    EXPECT_EQ(formatPartOfSettings(x86Payload, offsetof(RM_BOOT_PARAMS_X86, Configured), 4), "00000001");
    EXPECT_EQ(formatPartOfSettings(x86Payload, offsetof(RM_BOOT_PARAMS_X86, BootDevices), sizeof(RM_BOOT_DEVICE_X86)),
              formatHex(TARGET_A) + "000a0bef" + "00000011");  // WWPN, D_ID, LUN

    // The other kinds of settings follow in the same way. Check some fields of each.
    const std::string openBootPayload =
        writeLocallyAndRemotely(sampleOpenBoot(), RM_SetBootParamsOB, RM_GetBootParamsOB);
    constexpr size_t UP_TO_THE_END = std::string::npos;
    EXPECT_EQ(formatPartOfSettings(openBootPayload, offsetof(RM_BOOT_PARAMS_OB, EightByteLun), UP_TO_THE_END),
              "a8a7a6a5a4a3a2a1"  // EightByteLun is sent as one number
              "00001234"          // TargetId
              "00000000");        // reserved

    const std::string efiPayload = writeLocallyAndRemotely(sampleEfi(), RM_SetBootParamsEFI, RM_GetBootParamsEFI);
    EXPECT_EQ(efiPayload.size(), SETTINGS_OFFSET + sizeof(RM_BOOT_PARAMS_EFI));

    const std::string efiV2Payload =
        writeLocallyAndRemotely(sampleEfiV2(), RM_SetBootParamsEFI_V2, RM_GetBootParamsEFI_V2);
    EXPECT_EQ(efiV2Payload.size(), SETTINGS_OFFSET + sizeof(RM_BOOT_PARAMS_EFI_V2));
    constexpr size_t THREE_NUMBERS = 3 * sizeof(uint32_t);
    EXPECT_EQ(formatPartOfSettings(efiV2Payload, offsetof(RM_BOOT_PARAMS_EFI_V2, Nvme), THREE_NUMBERS),
              "454d564e"    // the signature "NVME", sent as a number
              "00000002"    // version
              "00000001");  // NVME_Enable

    // The NVMe boot devices come back unchanged.
    RM_BOOT_PARAMS_EFI_V2 received{};
    ASSERT_EQ(RM_GetBootParamsEFI_V2(agent.host(), REMOTE_PORT, &received), RM_STATUS_OK);
    EXPECT_EQ(formatRecord(received.Nvme), formatRecord(sampleEfiV2().Nvme));
}

// A write of one kind of settings also changes other kinds. So a program that restores saved settings must write the
// kind with which the host boots last.
TEST_F(RemoteBoot, TheKindOfSettingsThatIsRestoredLastIsComplete)
{
    const struct {
        HBA_NAME host, port;
    } ports[] = {{LOCAL_HOST, wwpnOf(port(DIREZOV_G6))}, {agent.host(), REMOTE_PORT}};
    for (const auto& [host, name] : ports) {
        SCOPED_TRACE(host == LOCAL_HOST ? "local" : "remote");
        const auto write = [&](auto set, const auto& record) { EXPECT_EQ(set(host, name, &record), RM_STATUS_OK); };
        const auto read = [&]<typename Record>(RM_STATUS (*get)(HBA_NAME, HBA_NAME, Record*)) {
            Record record{};
            EXPECT_EQ(get(host, name, &record), RM_STATUS_OK);
            return record;
        };

        // The x86 BIOS and EFI have different D_IDs for the same target.
        RM_BOOT_PARAMS_EFI efi = sampleEfi();
        efi.BootDevices[0].TargetWwpn = sampleX86().BootDevices[0].TargetWwpn;
        write(RM_SetBootParamsEFI, efi);
        write(RM_SetBootParamsX86, sampleX86());
        const RM_BOOT_PARAMS_X86 savedX86 = read(RM_GetBootParamsX86);
        const RM_BOOT_PARAMS_EFI savedEfi = read(RM_GetBootParamsEFI);
        ASSERT_NE(savedX86.BootDevices[0].TargetDid, savedEfi.BootDevices[0].TargetDid);

        // The host boots with EFI.
        write(RM_SetBootParamsEFI, sampleEfi());
        write(RM_SetBootParamsX86, savedX86);
        write(RM_SetBootParamsEFI, savedEfi);
        EXPECT_EQ(formatRecord(read(RM_GetBootParamsEFI)), formatRecord(savedEfi));

        // The host boots with the x86 BIOS.
        write(RM_SetBootParamsOB, sampleOpenBoot());
        write(RM_SetBootParamsEFI, savedEfi);
        write(RM_SetBootParamsX86, savedX86);
        EXPECT_EQ(formatRecord(read(RM_GetBootParamsX86)), formatRecord(savedX86));

        // The host boots with OpenBoot.
        write(RM_SetBootParamsOB, sampleOpenBoot());
        const RM_BOOT_PARAMS_OB savedOpenBoot = read(RM_GetBootParamsOB);
        write(RM_SetBootParamsX86, sampleX86());
        write(RM_SetBootParamsEFI, savedEfi);
        write(RM_SetBootParamsOB, savedOpenBoot);
        EXPECT_EQ(formatRecord(read(RM_GetBootParamsOB)), formatRecord(savedOpenBoot));
        EXPECT_EQ(formatRecord(read(RM_GetBootParamsEFI)), formatRecord(savedEfi));
    }
}

TEST_F(RemoteBoot, InvalidSettingsAreNotSentAndInvalidRepliesAreRejected)
{
    // The library itself rejects an invalid setting, missing records, an unknown kind of settings, and an invalid flag.
    // So the agent must receive no request.
    constexpr uint32_t X86_TYPE = 1, UNKNOWN_TYPE = 4;
    RM_BOOT_PARAMS_X86 x86 = sampleX86();
    x86.AutoScan.Value = 4;  // the maximum is 3
    const std::string before = formatRecord(x86);
    EXPECT_EQ(RM_SetBootParamsX86(agent.host(), REMOTE_PORT, &x86), RM_STATUS_ERROR_PARAM_VALUE);
    EXPECT_EQ(RM_SetBootParamsX86(agent.host(), REMOTE_PORT, nullptr), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_GetBootParamsX86(agent.host(), REMOTE_PORT, nullptr), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RRM_SetBootParams_V2(agent.host(), REMOTE_PORT, &x86, UNKNOWN_TYPE), RM_STATUS_ERROR_INVALID_ARG);
    // BFS_XfrBootParams() copies settings into a request, and converts their byte order if its last argument is 1.
    constexpr int INVALID_SWAP_FLAG = 2;
    EXPECT_EQ(BFS_XfrBootParams(&x86, &x86, X86_TYPE, INVALID_SWAP_FLAG), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_TRUE(agent.receivedRequests().empty());

    // The agent sends replies without complete settings. The call must fail, and leave the caller's record unchanged.
    // An order tells the agent how to reply to the next request.
    const std::string opcode = opcodes::BOOT_SETTINGS;
    const std::string shortPayload(SETTINGS_OFFSET + sizeof x86 - 4, '\x11');
    // The reason, the explanation and the vendor code of a refusal, in hexadecimal digits. The vendor code 0x40 is
    // RM_STATUS_ERROR_HBA_BUSY.
    constexpr char PORT_IS_BUSY[] = " 9 0 40", NO_VENDOR_CODE[] = " 1 0 0";
    const struct {
        const char* title;
        std::string order;
        RM_STATUS expectedStatus;
    } rows[] = {
        {"the reply is 4 bytes too short", formatOrderToReplyWithPayload(opcode, formatHex(shortPayload)),
         RM_STATUS_ERROR_BAD_DATA},
        {"the agent refuses the request because the port is busy", "refuse " + opcode + PORT_IS_BUSY,
         RM_STATUS_ERROR_HBA_BUSY},
        {"the agent refuses the request without a vendor code", "refuse " + opcode + NO_VENDOR_CODE, RM_STATUS_ERROR},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        agent.replyNormally();
        agent.sendOrder(row.order);
        EXPECT_EQ(RM_GetBootParamsX86(agent.host(), REMOTE_PORT, &x86), row.expectedStatus);
    }
    EXPECT_EQ(formatRecord(x86), before);

    // A reply that is longer than the record is accepted. All bytes of this reply are 0x11.
    const std::string longPayload(9500, '\x11');
    agent.sendOrder(formatOrderToReplyWithPayload(opcode, formatHex(longPayload)));
    EXPECT_EQ(RM_GetBootParamsX86(agent.host(), REMOTE_PORT, &x86), RM_STATUS_OK);
    EXPECT_EQ(x86.BootDevices[7].Lun, 0x11111111u);
}
