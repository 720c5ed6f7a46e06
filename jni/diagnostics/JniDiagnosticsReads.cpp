// Natives for the PCI registers, the programs in flash memory, the loop map and the beacon of a port.
#include "RmDiag.h"
#include "common/Bytes.h"
#include "jni/support/JniSupport.h"
#include "jni/support/JniSupportFetch.h"

// ---- Registers

namespace {

// A PCI configuration header of type 0, as the PCI standard defines it
struct PciHeader {
    uint16_t vendorId, deviceId, command, status;
    uint8_t revision, programmingInterface, subclass, baseClass, cacheLineSize, latencyTimer, headerType, selfTest;
    uint32_t baseAddresses[6], cardBusPointer;
    uint16_t subsystemVendorId, subsystemId;
    uint32_t expansionRomBase;
    uint8_t capabilities, reserved[7], interruptLine, interruptPin, minimumGrant, maximumLatency;
};
static_assert(sizeof(PciHeader) == 64);

using SetRegisters = void(jint, jint, jint, jint, jbyte, jbyte, jbyte, jbyte, jbyte, jbyte, jbyte, jbyte, IntArray,
                          jint, jint, jint, jint, jbyte, jbyte, jbyte, jbyte, jbyte, IntArray, jint);

}  // namespace

jint Java_RmApiJni_JniReadPciRegisters(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject holder)
{
    return runNative(env, [&](Java& java) -> jint {
        const auto set = java.method<SetRegisters>("PciRegisters", "SetPciRegisters");
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        RM_PCI_REGISTERS_V2 registers{};
        if (const RM_STATUS failed = RM_DiagReadPCIRegistersV2(host, port, &registers))
            return failed;
        // The record begins with the PCI header. The PCI Express registers follow.
        const auto pci = loadLe<PciHeader>(registers.words);
        const auto expressRegisters = std::span(registers.words).subspan(sizeof pci / sizeof *registers.words);
        set(holder, jint(pci.vendorId), jint(pci.deviceId), jint(pci.command), jint(pci.status), pci.revision,
            pci.programmingInterface, pci.subclass, pci.baseClass, pci.cacheLineSize, pci.latencyTimer, pci.headerType,
            pci.selfTest, pci.baseAddresses, pci.cardBusPointer, jint(pci.subsystemVendorId), jint(pci.subsystemId),
            pci.expansionRomBase, pci.capabilities, pci.interruptLine, pci.interruptPin, pci.minimumGrant,
            pci.maximumLatency, expressRegisters, registers.expressKind);
        return RM_STATUS_OK;
    });
}

// ---- The programs in flash

// Lists the programs in the flash memory of the adapter. The load list is the list of these programs.
jint Java_RmApiJni_JniGetLoadListParams(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject listArg)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) -> jint {
        const JavaClass type = java.lookUpClass("LoadListParamsEntry");
        const auto newEntry = type.constructor<>();
        const auto set =
            type.method<void(jint, jint, jint, jint, IntArray, String, String, String, jint)>("SetLoadListParamsEntry");
        const JavaList list = java.wrapList(listArg);
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        enum Word { NEXT_NODE, UNUSED, ADDRESS, LENGTH };  // the indexes in RM_FLASHLOADLIST_ENTRY::words
        RM_FLASHLOADLIST_PARAMS programs{};
        if (const RM_STATUS failed = RM_DiagGetLoadListParams(host, port, &programs))
            return failed;
        list.fill(getUsedEntries(programs.entries, programs.count), [&](const RM_FLASHLOADLIST_ENTRY& program) {
            const jobject entry = newEntry();
            // The Java method expects the four words in a different order than the record contains them.
            set(entry, program.words[ADDRESS], program.words[LENGTH], program.words[NEXT_NODE], program.words[UNUSED],
                program.programId, program.type, program.revision, program.description, program.isWakeupImage);
            return entry;
        });
        return RM_STATUS_OK;
    });
}

// Reads which programs the adapter runs when it starts.
jint Java_RmApiJni_JniGetWakeupParams(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject holder)
{
    // The indexes of the entries in the record. FLAGS has one word, and each other entry has two.
    enum Word { INITIAL = 0, FLAGS = 2, BOOT_BIOS = 3, SLI_1 = 5, SLI_2 = 7, SLI_3 = 9, SLI_4 = 11, ROM = 13 };
    using Set = void(IntArray, jint, IntArray, IntArray, IntArray, IntArray, IntArray, IntArray, jint);
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) -> jint {
        const auto set = java.method<Set>("WakeupParams", "SetWakeupParams");
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        RM_WAKEUP_PARAMS params{};
        if (const RM_STATUS failed = RM_DiagGetWakeupParams(host, port, &params))
            return failed;
        const auto getProgramId = [&](Word first) { return std::span(params.words).subspan(first, 2); };
        set(holder, getProgramId(INITIAL), params.words[FLAGS], getProgramId(BOOT_BIOS), getProgramId(SLI_1),
            getProgramId(SLI_2), getProgramId(SLI_3), getProgramId(SLI_4), getProgramId(ROM), params.hasExpansionRom);
        return RM_STATUS_OK;
    });
}

// ---- The loop map

// Lists the ports that belong to the same arbitrated loop.
jint Java_RmApiJni_JniGetLoopMap(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject listArg)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) -> jint {
        const JavaClass type = java.lookUpClass("LoopMapEntry");
        const auto newEntry = type.constructor<>();
        const auto set = type.method<void(jbyte, jbyte)>("SetLoopMapEntry");
        const JavaList list = java.wrapList(listArg);
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        _RM_LOOPMAP map{};
        if (const RM_STATUS failed = RM_DiagGetLoopMap(host, port, &map))
            return failed;
        list.fill(getUsedEntries(map.entries, map.count), [&](const RM_LOOPMAP_ENTRY& member) {
            const jobject entry = newEntry();
            set(entry, member.kind, member.alpa);
            return entry;
        });
        return RM_STATUS_OK;
    });
}

// ---- The beacon

jint Java_RmApiJni_JniChangeBeaconState(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject stateArg)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        return RM_DiagBeacon(host, port, RM_BEACON_STATE(java.wrapIntHolder(stateArg).get()));
    });
}

// Switches the beacon on or off. The beacon can switch itself off after some time.
jint Java_RmApiJni_JniChangeBeaconStateV2(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject stateArg,
                                          jobject secondsArg)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        const auto state = RM_BEACON_STATE(java.wrapIntHolder(stateArg).get());
        const jint seconds = java.wrapIntHolder(secondsArg).get();
        // If there is no time limit, use the older function, because all adapters support it.
        return seconds ? RM_DiagBeaconV2(host, port, state, uint16_t(seconds)) : RM_DiagBeacon(host, port, state);
    });
}

jint Java_RmApiJni_JniGetBeaconState(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject stateArg)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const IntHolder holder = java.wrapIntHolder(stateArg);
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        RM_BEACON_STATE state = RM_BEACON_UNKNOWN;
        const RM_STATUS status = RM_DiagBeaconState(host, port, &state);
        if (status == RM_STATUS_OK)
            holder.set(state);
        return status;
    });
}
