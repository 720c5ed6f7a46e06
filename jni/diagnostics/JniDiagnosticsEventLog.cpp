// Natives for the event log of a converged adapter. For each module of its firmware, they read and set which events it
// logs, and to which destinations.
#include <algorithm>
#include <array>

#include "RmDiag.h"
#include "common/Bytes.h"
#include "jni/support/JniSupport.h"
#include "jni/support/JniSupportFetch.h"

namespace {

constexpr char MODULE_CLASS[] = "BCEventLogModuleInfo";

// The destinations of a module. Java and the adapter expect the destinations in this order.
constexpr struct {
    const char* name;
    const char *getPortMask, *getFunctionMask, *getTraceLevel;
} DESTINATIONS[] = {
    {"UART", "getUartPortMask", "getUartFunctionMask", "getUartTraceLevel"},
    {"RAM", "getRamPortMask", "getRamFunctionMask", "getRamTraceLevel"},
    {"NVRAM", "getNvramPortMask", "getNvramFunctionMask", "getNvramTraceLevel"},
    {"TFTP", "getTftpPortMask", "getTftpFunctionMask", "getTftpTraceLevel"},
};
constexpr size_t DESTINATION_COUNT = std::size(DESTINATIONS);

// Returns the destinations of a module in the order of DESTINATIONS. The adapter can report them in any order. If the
// adapter does not report a destination, its entry contains zeros.
std::array<RM_EVENTLOG_DEST, DESTINATION_COUNT> getLogDestinationsInFixedOrder(const RM_EVENTLOG_MODULE& module,
                                                                               size_t count)
{
    std::array<RM_EVENTLOG_DEST, DESTINATION_COUNT> ordered{};
    for (const RM_EVENTLOG_DEST& entry : getUsedEntries(module.destinations, count))
        for (size_t i = 0; i < DESTINATION_COUNT; ++i)
            if (getTextView(entry.Mode) == DESTINATIONS[i].name)
                ordered[i] = entry;
    return ordered;
}

// Reads the settings of a module from a Java object. DESTINATIONS contains the names of the Java methods to call.
RM_EVENTLOG_MODULE readLogSettingsFromJava(Java& java, jobject from)
{
    const JavaClass type = java.lookUpClass(MODULE_CLASS);
    const auto callGetter = [&](const char* getter) { return uint32_t(type.method<jint()>(getter)(from)); };
    RM_EVENTLOG_MODULE module{};
    for (size_t i = 0; i < DESTINATION_COUNT; ++i) {
        const auto& [name, getPortMask, getFunctionMask, getTraceLevel] = DESTINATIONS[i];
        module.destinations[i] = {callGetter(getPortMask), callGetter(getFunctionMask), callGetter(getTraceLevel)};
        copyText(module.destinations[i].Mode, name);
    }
    copyText(module.ModuleString, type.method<String()>("getModuleName")(from).view());
    return module;
}

}  // namespace

// Reads the settings of the event log of a converged adapter ("BC" in the names of this API). Each module of the
// firmware writes its events to up to four destinations.
jint Java_RmApiJni_JniGetBCEventLogInfo(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject info)
{
    using SetModule = void(String, jint, jint, jint, jint, jint, jint, jint, jint, jint, jint, jint, jint, jint);
    return runNative(env, [&](Java& java) -> jint {
        const JavaClass type = java.lookUpClass("BCEventLogInfo"), moduleType = java.lookUpClass(MODULE_CLASS);
        const auto setInfo = type.method<void(jint, jint, String, jint)>("setBCEventLogInfo");
        const auto getModules = type.method<ArrayList()>("getFatModuleList");
        const auto newModule = moduleType.constructor<>();
        const auto setModule = moduleType.method<SetModule>("setBCEventLogModuleInfo");
        const HBA_NAME host = java.readWwn(hostArg), port = java.readMac(portArg);
        RM_EVENTLOG_CONFIG_ALL config{};
        if (const RM_STATUS failure = RM_Get_BC_EventLogConfigDataAll(host, port, &config))
            return failure;

        setInfo(info, config.MaxLogEntries, config.LogEntrySize, config.LoggingType, config.destinations);
        java.wrapList(getModules(info))
            .fill(getUsedEntries(config.modules, config.moduleCount), [&](const RM_EVENTLOG_MODULE& module) {
                const size_t destinationCount = config.modeCount;
                const auto [uart, ram, nvram, tftp] = getLogDestinationsInFixedOrder(module, destinationCount);
                // Java expects three settings of each destination, in the order UART, RAM, NVRAM, TFTP.
                const jobject object = newModule();
                setModule(object, module.ModuleString, config.destinations,         //
                          uart.PortMask, uart.PCIFunctionMask, uart.traceLevel,     //
                          ram.PortMask, ram.PCIFunctionMask, ram.traceLevel,        //
                          nvram.PortMask, nvram.PCIFunctionMask, nvram.traceLevel,  //
                          tftp.PortMask, tftp.PCIFunctionMask, tftp.traceLevel);
                return object;
            });
        return RM_STATUS_OK;
    });
}

jint Java_RmApiJni_JniSetBCEventLogModuleInfo(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject moduleArg)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const HBA_NAME host = java.readWwn(hostArg), port = java.readMac(portArg);
        RM_EVENTLOG_MODULE module = readLogSettingsFromJava(java, moduleArg);
        return RM_Set_BC_EventLogConfigDataModule(host, port, &module);
    });
}

// Sets the trace level of all modules for each destination whose argument is 1.
jint Java_RmApiJni_JniSetBCEventLogTraceLevel(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jint level,
                                              jint uart, jint ram, jint nvram, jint tftp)
{
    return runNative(env, [&](Java& java) {
        const HBA_NAME host = java.readWwn(hostArg), port = java.readMac(portArg);
        return RM_Set_BC_EventLogTraceLevel(host, port, level, uart, ram, nvram, tftp);
    });
}

jint Java_RmApiJni_JniSetBCEventLogDefault(JNIEnv* env, jobject, jobject hostArg, jobject portArg)
{
    return runNative(env, [&](Java& java) {
        const HBA_NAME host = java.readWwn(hostArg), port = java.readMac(portArg);
        return RM_Set_BC_DefaultLoggingConfig(host, port);
    });
}
