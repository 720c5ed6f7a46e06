// How an FCoE function finds its forwarder: its FIP parameters ("CIN" to the front end) and the one entry of its
// connect list ("CEE"). And the dump directory of its host.
#include "RmDiag.h"
#include "RmFcoe.h"
#include "jni/support/JniSupportMembers.h"

namespace {

constexpr char INFO_CLASS[] = "JxFcoeFipInfo";
constexpr uint32_t VLAN_IS_VALID = 0x20;  // among the flags of an entry

// These natives tell of a missing member by the exception that the VM has for it, and have each exception described.
jint describingNative(JNIEnv* env, Callback<jint(Java&)> body)
{
    return runNative(env, {.trace = NO_TRACE, .noMemoryCode = RM_STATUS_ERROR_MEMORY}, [&](Java& java) {
        java.printExceptions();
        jint result = RM_STATUS_OK;
        const jint failure = java.runCatchingFailure([&] { result = body(java); });
        return failure == BRIDGE_NO_METHOD ? BRIDGE_EXCEPTION : failure ? failure : result;
    });
}

// ---- The records

int freeFIPMemory(RM_FCOE_FIP_PARAMS* params, RM_FCF_CONNECT_ENTRY* entry, RM_FCF_CONNECT_LIST* list)
{
    free(params);
    free(entry);
    free(list);
    return 0;
}

// Zeros at first. The list has room for one entry.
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

RM_STATUS traced(RM_STATUS status, const char* what)
{
    if (status != RM_STATUS_OK)
        jniTrace(" Error in %s Params invocation ", what);
    return status;
}

// ---- From Java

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

    RM_FCF_CONNECT_ENTRY entryOf(jobject info) const
    {
        const auto nameBy = [&](const Method<jbyte(jint)>& getByte) {
            HBA_NAME name;
            readBytes(getByte, info, name.wwn);
            return name;
        };
        const auto vlan = uint16_t(getEntryVlan(info));
        const uint32_t otherFlags = getFlags(info) & ~VLAN_IS_VALID;
        return {.flags = otherFlags | (getEntryVlanValid(info) == 1 ? VLAN_IS_VALID : 0),
                .vlan_id = vlan,
                .fabric_name = nameBy(getFabricByte),
                .switch_name = nameBy(getSwitchByte)};
    }

    // The user chooses only the last byte of the FC-MAP, and the VLAN always counts.
    RM_FCOE_FIP_PARAMS paramsOf(jobject info) const
    {
        return {.version = uint8_t(getVersion(info)),
                .FCMap = {0x0E, 0xFC, uint8_t(getFcMap(info))},
                .VLanValid = 1,
                .VLanId = uint16_t(getVlan(info))};
    }
};

}  // namespace

// Without the connect list the front end still gets the parameters.
jint Java_RmApiJni_JniGetFip(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject info)
{
    return describingNative(env, [&](Java& java) {
        const auto setInfo = java.method<void(jint, jint, jint, jint, jint, jint, jint, ByteArray, ByteArray, jint)>(
            INFO_CLASS, "SetFcoeFipInfo");
        const auto [host, port] = java.address(hostArg, portArg);
        const FipRecords records;
        const auto& [params, entry, list] = records;
        if (const RM_STATUS failed = traced(RM_CNA_FCOE_GetFIPParams(host, port, params), "get CEE and CIN"))
            return failed;
        const RM_STATUS status = traced(RM_CNA_FCOE_GetFCFConnectList(host, port, list), "get FCF");
        if (status == RM_STATUS_OK)
            *entry = list->entries[0];
        else
            list->version = 0;
        setInfo(info, jint(params->version), jint(list->version), jint(params->FCMap[2]), jint(params->VLanId), 1,
                jint(entry->vlan_id), jint((entry->flags & VLAN_IS_VALID) != 0), entry->fabric_name, entry->switch_name,
                entry->flags);
        return status;
    });
}

jint Java_RmApiJni_JniSetFip(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject info)
{
    return describingNative(env, [&](Java& java) -> jint {
        constexpr jint ENTRY_NOT_WRITTEN = 100;  // the front end's own code
        const FipGetters getters{java.lookUpClass(INFO_CLASS)};
        const auto [host, port] = java.address(hostArg, portArg);
        const FipRecords records;
        const auto& [params, entry, list] = records;
        const bool isEntryChanged = getters.isEntryChanged(info), areParamsChanged = getters.areParamsChanged(info);
        if (isEntryChanged) {
            list->entries[0] = getters.entryOf(info);
            list->version = uint8_t(getters.getListVersion(info));
            list->numberOfEntries = 1;
        }
        if (areParamsChanged)
            *params = getters.paramsOf(info);

        const bool entryFailed = isEntryChanged && traced(RM_CNA_FCOE_SetFCFConnectList(host, port, list), "set FCF");
        if (areParamsChanged)
            if (const RM_STATUS failed = traced(RM_CNA_FCOE_SetFIPParams(host, port, params), "set FIP"))
                return jint(failed);
        return entryFailed ? ENTRY_NOT_WRITTEN : jint(RM_STATUS_OK);
    });
}

// A path is never cut: that would be another directory.
jint Java_RmApiJni_JniChangeCIMDumpDirectory(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jstring pathArg)
{
    return describingNative(env, [&](Java& java) -> jint {
        constexpr size_t LONGEST = 255;
        const auto [host, port] = java.address(hostArg, portArg);
        const JavaText path = java.text(pathArg);
        if (path.view().size() > LONGEST)
            return RM_STATUS_ERROR_INVALID_ARG;
        return jint(RM_SetDumpDirectory(host, port, path.c_str()));
    });
}
