// Natives for the FIP settings of an FCoE function. With FIP, the function finds its FCoE switch (FCF). In the names of
// Java methods, "CIN" means the FIP parameters. "CEE" means the first entry of the connect list, which says to which
// switches the function may connect.
//
// This file also contains the native that changes the dump directory, because it handles Java exceptions in the same
// way.
#include "RmDiag.h"
#include "RmFcoe.h"
#include "jni/support/JniSupportMembers.h"

namespace {

constexpr char INFO_CLASS[] = "JxFcoeFipInfo";
constexpr uint32_t VLAN_IS_VALID = 0x20;  // a flag of an entry in the connect list

// Runs a native of this file, and prints each Java exception. If a Java method does not exist, the front end expects
// BRIDGE_EXCEPTION from these natives, and not BRIDGE_NO_METHOD.
jint runNativeAndPrintExceptions(JNIEnv* env, Callback<jint(Java&)> body)
{
    return runNative(env, {.trace = NO_TRACE, .noMemoryCode = RM_STATUS_ERROR_MEMORY}, [&](Java& java) {
        java.printExceptions();
        jint result = RM_STATUS_OK;
        // `failure` is RM_STATUS_OK if the body has finished. Only then `result` is valid.
        const jint failure = java.runCatchingFailure([&] { result = body(java); });
        if (failure == BRIDGE_NO_METHOD)
            return jint{BRIDGE_EXCEPTION};
        return failure ? failure : result;
    });
}

// ---- The records

void freeFIPMemory(RM_FCOE_FIP_PARAMS* params, RM_FCF_CONNECT_ENTRY* entry, RM_FCF_CONNECT_LIST* list)
{
    free(params);
    free(entry);
    free(list);
}

// Pointers to the records for the management API. The records contain zeros at first. `list` has a capacity of one
// entry.
struct FipRecords {
    FipRecords()
    {
        if (!params || !entry || !list) {
            freeFIPMemory(params, entry, list);
            throw std::bad_alloc();
        }
    }
    ~FipRecords() { freeFIPMemory(params, entry, list); }
    FipRecords(const FipRecords&) = delete;
    FipRecords& operator=(const FipRecords&) = delete;

    RM_FCOE_FIP_PARAMS* const params = static_cast<RM_FCOE_FIP_PARAMS*>(calloc(1, sizeof *params));
    RM_FCF_CONNECT_ENTRY* const entry = static_cast<RM_FCF_CONNECT_ENTRY*>(calloc(1, sizeof *entry));
    RM_FCF_CONNECT_LIST* const list = static_cast<RM_FCF_CONNECT_LIST*>(calloc(1, sizeof *list + sizeof *entry));
};

// Returns `status`, the result of a call of the management API. If the call has failed, also prints a trace.
RM_STATUS traceIfFailed(RM_STATUS status, const char* operation)
{
    if (status != RM_STATUS_OK)
        jniTrace(" Error in %s Params invocation ", operation);
    return status;
}

// ---- Reading records from Java objects

struct FipGetters {
    const JavaClass type;
    const Method<jboolean()> isEntryChanged = lookUp(type, "getCeeChangedFlag"),
                             areParamsChanged = lookUp(type, "getCinChangedFlag");
    const Method<jint()> getListVersion = lookUp(type, "getCeeVersion"), getFlags = lookUp(type, "getCeeFlags"),
                         getEntryVlan = lookUp(type, "getCEEVlanId"),
                         getEntryVlanValid = lookUp(type, "getCEEVlanIDValid");
    const Method<jbyte(jint)> getFabricByte = lookUp(type, "getFabricNameByte"),
                              getSwitchByte = lookUp(type, "getSwitchNameByte");
    const Method<jint()> getVersion = lookUp(type, "getVersion"), getFcMap = lookUp(type, "getFcMap"),
                         getVlan = lookUp(type, "getCINVlanId"), getVlanValid = lookUp(type, "getCINVlanIDValid");

    RM_FCF_CONNECT_ENTRY readEntry(jobject info) const
    {
        const auto readName = [&](const Method<jbyte(jint)>& getByte) {
            HBA_NAME name;
            readBytes(getByte, info, name.wwn);
            return name;
        };
        const auto vlan = uint16_t(getEntryVlan(info));
        const uint32_t otherFlags = getFlags(info) & ~VLAN_IS_VALID;
        return {.flags = otherFlags | (getEntryVlanValid(info) == 1 ? VLAN_IS_VALID : 0),
                .vlan_id = vlan,
                .fabric_name = readName(getFabricByte),
                .switch_name = readName(getSwitchByte)};
    }

    // An FC-MAP always begins with the bytes 0x0E and 0xFC, so the user can only choose its last byte. The VLAN is
    // always marked as valid.
    RM_FCOE_FIP_PARAMS readParams(jobject info) const
    {
        return {.version = uint8_t(getVersion(info)),
                .FCMap = {0x0E, 0xFC, uint8_t(getFcMap(info))},
                .VLanValid = 1,
                .VLanId = uint16_t(getVlan(info))};
    }
};

}  // namespace

// Reads the FIP settings. If only the connect list cannot be read, Java still receives the FIP parameters.
jint Java_RmApiJni_JniGetFip(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject info)
{
    return runNativeAndPrintExceptions(env, [&](Java& java) {
        const auto setInfo = java.method<void(jint, jint, jint, jint, jint, jint, jint, ByteArray, ByteArray, jint)>(
            INFO_CLASS, "SetFcoeFipInfo");
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        FipRecords records;
        auto& [params, entry, list] = records;
        if (const RM_STATUS failed = traceIfFailed(RM_CNA_FCOE_GetFIPParams(host, port, params), "get CEE and CIN"))
            return failed;
        const RM_STATUS status = traceIfFailed(RM_CNA_FCOE_GetFCFConnectList(host, port, list), "get FCF");
        // If the connect list cannot be read, all values of `entry` remain 0.
        if (status == RM_STATUS_OK)
            *entry = list->entries[0];
        else
            list->version = 0;
        // JniSetFip() always marks the VLAN of the parameters as valid. This native does the same, and does not use
        // `params->VLanValid`.
        constexpr jint VLAN_VALID = 1;
        const jint lastByteOfFcMap = params->FCMap[2];  // the other two bytes are always 0x0E and 0xFC
        const jint entryVlanValid = (entry->flags & VLAN_IS_VALID) != 0;
        setInfo(info, jint(params->version), jint(list->version), lastByteOfFcMap, jint(params->VLanId),
                VLAN_VALID,                            // VLAN of the parameters
                jint(entry->vlan_id), entryVlanValid,  // VLAN of the entry
                entry->fabric_name, entry->switch_name,
                entry->flags);  // Java passes all flags back to JniSetFip()
        return status;
    });
}

// Writes the FIP settings of an FCoE function. They have two parts, the parameters and the connect list. The native
// writes only the parts that the user has changed.
jint Java_RmApiJni_JniSetFip(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject info)
{
    return runNativeAndPrintExceptions(env, [&](Java& java) -> jint {
        constexpr jint ENTRY_NOT_WRITTEN = 100;  // the front end expects this code
        const FipGetters getters{java.lookUpClass(INFO_CLASS)};
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        FipRecords records;
        const bool isEntryChanged = getters.isEntryChanged(info), areParamsChanged = getters.areParamsChanged(info);
        if (isEntryChanged) {
            records.list->entries[0] = getters.readEntry(info);
            records.list->version = uint8_t(getters.getListVersion(info));
            records.list->numberOfEntries = 1;
        }
        if (areParamsChanged)
            *records.params = getters.readParams(info);

        // The native writes the parameters even if the entry cannot be written. If neither can be written, it returns
        // the status of the parameters.
        const bool entryFailed =
            isEntryChanged && traceIfFailed(RM_CNA_FCOE_SetFCFConnectList(host, port, records.list), "set FCF");
        if (areParamsChanged)
            if (const RM_STATUS failed = traceIfFailed(RM_CNA_FCOE_SetFIPParams(host, port, records.params), "set FIP"))
                return jint(failed);
        return entryFailed ? ENTRY_NOT_WRITTEN : jint(RM_STATUS_OK);
    });
}

// Changes the dump directory of a host. Returns RM_STATUS_ERROR_INVALID_ARG if the path is too long. The path is never
// shortened, because a shortened path would be a different directory.
jint Java_RmApiJni_JniChangeCIMDumpDirectory(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jstring pathArg)
{
    return runNativeAndPrintExceptions(env, [&](Java& java) -> jint {
        constexpr size_t MAX_PATH_LENGTH = 255;
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        const JavaText path = java.readText(pathArg);
        if (path.view().size() > MAX_PATH_LENGTH)
            return RM_STATUS_ERROR_INVALID_ARG;
        return jint(RM_SetDumpDirectory(host, port, path.c_str()));
    });
}
