// Natives that create dumps of an adapter, list, download and delete the dump files, and read the firmware log.
#include "RmDiag.h"
#include "RmFirmwareLog.h"
#include "jni/support/JniSupport.h"
#include "jni/support/JniSupportFetch.h"

// ---- Dumps

jint Java_RmApiJni_JniGenerateDump(JNIEnv* env, jobject, jobject hostArg, jobject portArg)
{
    return runNative(env, [&](Java& java) {
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        return RM_GenerateDump(host, port);
    });
}

// Creates a dump of a converged adapter.
jint Java_RmApiJni_JniGenerateEfdDump(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jint snapshotMode)
{
    return runNative(env, [&](Java& java) {
        const HBA_NAME host = java.readWwn(hostArg), port = java.readMac(portArg);
        constexpr uint32_t UNUSED = 0;
        return RM_GenerateEfdDump(host, port, uint32_t(snapshotMode), UNUSED);
    });
}

jint Java_RmApiJni_JniDeleteDumpFiles(JNIEnv* env, jobject, jobject hostArg, jobject portArg)
{
    return runNative(env, [&](Java& java) {
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        return RM_DeleteDumpFiles(host, port);
    });
}

// ---- Directory and number of dump files

jstring Java_RmApiJni_JniGetDumpDirectory(JNIEnv* env, jobject, jobject hostArg, jobject portArg)
{
    return runNativeReturningText(env, {.trace = NO_TRACE}, [&](Java& java) {
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        char directory[256] = "";
        const RM_STATUS status = RM_GetDumpDirectoryA(host, port, directory, sizeof directory);
        // After any other failure, Java receives an empty text.
        return std::string(status == RM_STATUS_ERROR_NOT_CONFIGURED ? "<Not Configured>" : getTextView(directory));
    });
}

// Sets how many dumps of each adapter the host keeps. Traces show this native under a different name, which must not
// change.
jint Java_RmApiJni_JniSetDumpRetentionCount(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jint count)
{
    return runNative(env, {.trace = "JniSetDumpFileRetentionCount"}, [&](Java& java) {
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        return RM_SetDumpRetentionCount(host, port, uint32_t(count));
    });
}

jint Java_RmApiJni_JniGetDumpRetentionCount(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject countArg)
{
    return runNative(env, [&](Java& java) {
        const IntHolder holder = java.wrapIntHolder(countArg);
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        int32_t count = 0;
        const RM_STATUS status = RM_GetDumpRetentionCount(host, port, &count);
        if (status == RM_STATUS_OK)
            holder.set(count);
        return status;
    });
}

// ---- Dump files

static auto fetchDumpFileNames(HBA_NAME host, HBA_NAME port)
{
    constexpr uint32_t MAX_NAMES = 1 << 20;  // limits the memory, because a remote host can report any number
    constexpr FetchOptions FETCH_OPTIONS = {
        .firstCapacity = 4, .retryCodes = {RM_STATUS_ERROR_BUFFER_TOO_SMALL}, .maxEntries = MAX_NAMES};
    int calls = 0;
    try {
        auto names = fetchList(&RM_DUMP_FILE_LIST::names, FETCH_OPTIONS, [&](RM_DUMP_FILE_LIST* list) {
            ++calls;
            return RM_GetDumpFileNames(host, port, list);
        });
        // The first call often fails, because its buffer is small. So print only a failure of the second call.
        if (names.status != RM_STATUS_OK && calls > 1)
            printToStdout("\nERROR: GetDumpFileNames: RM_GetDumpFileNames call failed (%d)\n", names.status);
        return names;
    } catch (const std::bad_alloc&) {
        // The message says which buffer could not be allocated: the one for the first call, or the larger one for the
        // second call.
        printToStdout(calls == 0 ? "\nERROR:  Unable to allocate buffer\n"
                                 : "\nERROR: ZOZIRO_GetDumpFileNames: Unable to allocate buffer\n");
        throw;
    }
}

jint Java_RmApiJni_JniGetDumpFileNames(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject listArg)
{
    return runNative(env, {.trace = NO_TRACE, .noMemoryCode = RM_STATUS_ERROR}, [&](Java& java) {
        const JavaList list = java.wrapList(listArg);
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        const auto names = fetchDumpFileNames(host, port);
        for (const auto& entry : names.entries) {
            // The last byte of an entry is reserved for the terminating NUL, which a remote host can leave out.
            if (const std::string_view name = getTextView(entry).substr(0, RM_DUMP_NAME_SIZE - 1); !name.empty())
                java.runInReferenceScope([&] { list.append(java.make<String>(name)); });
        }
        return names.status;
    });
}

// Reads the names of the files from a Java list. The native does this before it downloads the first file. So if an
// element of the list is invalid, nothing is downloaded.
static std::vector<std::string> readFileNames(Java& java, jobject listArg, jint count)
{
    // An element that is not a String is an error: toString() then fails.
    const auto toString = java.method<String()>("java/lang/String", "toString");
    const JavaList list = java.wrapList(listArg);
    std::vector<std::string> names;
    for (jint i = 0; i < count; ++i) {
        java.runInReferenceScope([&] {
            // If one of these two steps fails, runStep() prints its message, and the native returns BRIDGE_NO_OBJECT.
            const jobject element =
                java.runStep({" unable to get Object val ", BRIDGE_NO_OBJECT}, [&] { return list.at(i); });
            names.emplace_back(
                java.runStep({" unable to get file Chars ", BRIDGE_NO_OBJECT}, [&] { return toString(element); })
                    .view());
        });
    }
    return names;
}

// Downloads the files from the host of the port. Returns the names of the files that could not be downloaded, each
// followed by a line end.
static std::string downloadDumpFilesAndListFailures(HBA_NAME host, HBA_NAME port, const std::vector<std::string>& names)
{
    std::string failedNames;
    for (const std::string& name : names) {
        if (RM_GetDumpFile(host, port, name.c_str()) != RM_STATUS_OK) {
            jniTrace(" Error transferring file :%s  ", name.c_str());
            failedNames += name + "\n";
        }
    }
    return failedNames;
}

// Returns the Java method StringBuffer.append(). Refuses unsupported front ends, which lack a class or method below.
static auto lookUpAppendMethodAndCheckFrontEnd(Java& java)
{
    const JavaClass integer = java.lookUpClass("java/lang/Integer", " unable to find integer class ");
    const auto append =
        java.lookUpClass("java/lang/StringBuffer", " unable to find StringBuffer class ")
            .method<Object<"java/lang/StringBuffer">(String)>("append", " unable to find append method");
    integer.throwIfFrontEndLacksMethod<jint()>("intValue", " unable to find intValue method ");
    java.lookUpClass("Wwn", " unable to find WWN class ")
        .throwIfFrontEndLacksMethod<jbyte(jint)>("getWwnByte", " unable to find getWwnByte method ");
    const JavaClass listType = java.lookUpClass("java/util/ArrayList");
    listType.throwIfFrontEndLacksMethod<Object<"java/lang/Object">(jint)>("get");
    listType.throwIfFrontEndLacksMethod<jint()>("size");
    return append;
}

// Downloads dump files from the host of the port. `failedNamesBuffer` is a StringBuffer, which receives the names of
// the files that could not be downloaded.
jint Java_RmApiJni_JniGetDumpFiles(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject listArg, jint count,
                                   jobject failedNamesBuffer)
{
    constexpr jint NOT_ALL_DOWNLOADED = -2;
    const jint result =
        runNative(env, {.trace = NO_TRACE, .noMemoryCode = RM_STATUS_ERROR_MEMORY}, [&](Java& java) -> jint {
            const auto append = lookUpAppendMethodAndCheckFrontEnd(java);
            const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
            if (count <= 0)  // without files, the native succeeds even if the two objects are null
                return RM_STATUS_OK;
            const std::vector<std::string> names = readFileNames(java, listArg, count);
            java.throwIfNull(failedNamesBuffer);

            const std::string failedNames = downloadDumpFilesAndListFailures(host, port, names);
            if (failedNames.empty())
                return RM_STATUS_OK;
            if (!java.tryCallingJava([&] { append(failedNamesBuffer, failedNames); }))
                printToStdout(" exception in environment , string buffer append method");
            return NOT_ALL_DOWNLOADED;
        });
    if (result == RM_STATUS_ERROR_MEMORY)
        jniTrace(" Error in allocating memory ");
    return result;
}

// ---- The firmware log

// Switches the firmware log on or off. `level` says how detailed it is.
jint Java_RmApiJni_JniSetFwLog(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jint action, jint level)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        return RM_SetFWLog(host, port, uint8_t(action), uint8_t(level));
    });
}

// Writes the firmware log to a file in the dump directory.
jint Java_RmApiJni_JniGetFwLog(JNIEnv* env, jobject, jobject hostArg, jobject portArg)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        return RM_GetFWLog(host, port);
    });
}

jint Java_RmApiJni_JniGetFwLogConfig(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject stateArg,
                                     jobject levelArg)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const IntHolder stateHolder = java.wrapIntHolder(stateArg), levelHolder = java.wrapIntHolder(levelArg);
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        uint8_t state = 0, level = 0;
        const RM_STATUS status = RM_GetFWLogConfig(host, port, &state, &level);
        if (status == RM_STATUS_OK) {
            stateHolder.set(jint(state));
            levelHolder.set(jint(level));
        }
        return status;
    });
}
