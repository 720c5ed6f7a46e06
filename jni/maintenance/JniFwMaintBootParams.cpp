#include "jni/maintenance/JniFwMaintBootParams.h"

// ---- The table of settings

using X86 = RM_BOOT_PARAMS_X86;
using Efi = RM_BOOT_PARAMS_EFI;
using Ob = RM_BOOT_PARAMS_OB;

namespace {
enum Type { BOOLEAN, NUMBER };

// Describes a setting: its getters in Java, and its member in the record of each kind. If a kind does not have the
// setting, its member is NONE.
struct Setting {
    Type type;
    const char* holderGetter;
    const char* valueGetter;
    RM_BOOT_PARAM X86::*x86;
    RM_BOOT_PARAM Efi::*efi;
    RM_BOOT_PARAM Ob::*openBoot;
};
}  // namespace

constexpr std::nullptr_t NONE = nullptr;
constexpr size_t COMMON_SETTING_COUNT = 4;  // the first rows of SETTINGS are the settings that all kinds have

// The order of the rows is the order in which the front end receives the settings.
// clang-format off
constexpr Setting SETTINGS[] = {
    {BOOLEAN, "getAdapterBootEnabled",      "isAdapterBootEnabled",        &X86::AdapterBootEnabled,      &Efi::AdapterBootEnabled,  &Ob::AdapterBootEnabled},
    {BOOLEAN, "getBootFromSanEnabled",      "isBootFromSanEnabled",        &X86::BootFromSanEnabled,      &Efi::BootFromSanEnabled,  &Ob::BootFromSanEnabled},
    {NUMBER,  "getTopology",                "getTopologyValue",            &X86::Topology,                &Efi::Topology,            &Ob::Topology},
    {NUMBER,  "getLinkSpeed",               "getLinkSpeedValue",           &X86::LinkSpeed,               &Efi::LinkSpeed,           &Ob::LinkSpeed},
    {BOOLEAN, "getFABLEnabled",             "isFABLEnabled",               NONE,                          &Efi::FABLEnabled,         NONE},
    {NUMBER,  "getDefaultAlpa",             "getDefaultAlpaValue",         &X86::DefaultAlpa,             &Efi::DefaultAlpa,         &Ob::DefaultAlpa},
    {NUMBER,  "getPlogiRetryTimer",         "getPlogiRetryTimerValue",     &X86::PlogiRetryTimer,         &Efi::PlogiRetryTimer,     &Ob::PlogiRetryTimer},
    {BOOLEAN, "getAutoBootSectorEnabled",   "isAutoBootSectorEnabled",     &X86::AutoBootSectorEnabled,   NONE,                      NONE},
    {NUMBER,  "getAutoScan",                "getAutoScanValue",            &X86::AutoScan,                NONE,                      NONE},
    {BOOLEAN, "getEdd30Enabled",            "isEdd30Enabled",              &X86::Edd30Enabled,            NONE,                      NONE},
    {BOOLEAN, "getEnvVarEnabled",           "isEnvVarEnabled",             &X86::EnvVarEnabled,           NONE,                      NONE},
    {BOOLEAN, "getSpinupDelayEnabled",      "isSpinupDelayEnabled",        &X86::SpinupDelayEnabled,      NONE,                      NONE},
    {BOOLEAN, "getStartUnitCommandEnabled", "isStartUnitCommandEnabled",   &X86::StartUnitCommandEnabled, NONE,                      NONE},
    {NUMBER,  "getBootTargetScan",          "getBootTargetScanValue",      NONE,                          &Efi::BootTargetScan,      NONE},
    {NUMBER,  "getDevicePathSelection",     "getDevicePathSelectionValue", NONE,                          &Efi::DevicePathSelection, NONE},
    {NUMBER,  "getMaxLunsPerTarget",        "getMaxLunsPerTargetValue",    NONE,                          &Efi::MaxLunsPerTarget,    NONE},
    {NUMBER,  "getResetDelayTimer",         "getResetDelayTimerValue",     NONE,                          &Efi::ResetDelayTimer,     NONE},
    {BOOLEAN, "getSfsEnabled",              "isSfsEnabled",                NONE,                          NONE,                      &Ob::SfsEnabled},
};
// clang-format on

// Returns the setting in row `index` of SETTINGS. Returns null if the kind of the record does not have this setting.
static RM_BOOT_PARAM* findBootParam(BootRecord& record, size_t index)
{
    const Setting& setting = SETTINGS[index];
    // A row of SETTINGS contains a pointer to a member for each kind of record. The pointer is null if this kind does
    // not have the setting.
    const auto findMember = [](auto& settings, auto member) { return member ? &(settings.*member) : nullptr; };
    if (record.kind == BOOT_EFI)
        return findMember(record.efi, setting.efi);
    if (record.kind == BOOT_OPEN_BOOT)
        return findMember(record.openBoot, setting.openBoot);
    // The record of an unknown kind stores the common settings in `x86`.
    const bool usesX86 = record.kind == BOOT_X86 || index < COMMON_SETTING_COUNT;
    return usesX86 ? findMember(record.x86, setting.x86) : nullptr;
}

void forEachBootDevice(Java& java, jobject list, size_t count, Callback<void(jobject, size_t)> visit)
{
    const JavaList devices = java.wrapList(list);
    for (size_t i = 0; i < count; ++i)
        java.runInReferenceScope([&] { visit(devices.at(jint(i)), i); });
}

// ---- Storing records in Java objects

BootParamsFiller::BootParamsFiller(Java& java, jobject params) : m_java(java), m_params(params)
{
    const JavaClass type = java.lookUpClass("BootParams");
    for (const Setting& setting : SETTINGS)
        m_getHolders.push_back(type.method<Object<"BootParam">()>(setting.holderGetter));
    m_setConfigured = type.method<void(jboolean)>("setConfigured");
    m_getDevices = type.method<ArrayList()>("getBootDevices");
    m_setBoolean = java.method<void(jboolean, jboolean)>("BootParam", "setBootParamBoolean");
    m_setNumber = java.method<void(jint, jint, jint, jint)>("BootParam", "setBootParam");
    m_setEfiDevice = java.method<void(Wwn, jint, jlong)>("BootDeviceParams", "setBootDeviceParamsEfi");
}

// `getHolder` returns the Java object of the class BootParam that contains this setting.
void BootParamsFiller::setBootParam(const GetHolder& getHolder, const RM_BOOT_PARAM& entry, bool isBoolean) const
{
    m_java.runInReferenceScope([&] {
        if (isBoolean)
            m_setBoolean(getHolder(m_params), entry.Value != 0, entry.Default != 0);
        else
            m_setNumber(getHolder(m_params), entry.Value, entry.Default, entry.Max, entry.Min);
    });
}

// Copies settings from the record to the Java object. These are the settings in the rows `firstRow` to `endRow` - 1 of
// the table SETTINGS.
void BootParamsFiller::storeSettingsInJava(BootRecord& record, size_t firstRow, size_t endRow) const
{
    for (size_t i = firstRow; i < endRow; ++i)
        if (const RM_BOOT_PARAM* entry = findBootParam(record, i))
            setBootParam(m_getHolders[i], *entry, SETTINGS[i].type == BOOLEAN);
}

void BootParamsFiller::fillCommonBootSettings(BootRecord record) const
{
    constexpr size_t FIRST_SETTING = 0;  // a row of SETTINGS
    storeSettingsInJava(record, FIRST_SETTING, COMMON_SETTING_COUNT);
    // Pass to Java whether the port has settings for this kind of boot code, such as EFI, unless the kind is unknown.
    if (record.isOfKnownKind())
        m_setConfigured(m_params, record.isConfigured());
}

void BootParamsFiller::fillBootKindSpecificSettings(BootRecord record) const
{
    // The front end always shows 256 as the default of MaxLunsPerTarget, whatever the adapter reports. Only EFI records
    // have this setting.
    constexpr int32_t DEFAULT_MAX_LUNS = 256;
    record.efi.MaxLunsPerTarget.Default = DEFAULT_MAX_LUNS;
    if (!record.isConfigured())
        record.efi.MaxLunsPerTarget.Value = DEFAULT_MAX_LUNS;
    storeSettingsInJava(record, COMMON_SETTING_COUNT, std::size(SETTINGS));
}

void BootParamsFiller::fillBootDevices(size_t count, Callback<void(jobject, size_t)> fill) const
{
    forEachBootDevice(m_java, m_getDevices(m_params), count, fill);
}

void BootParamsFiller::copyBootDeviceToJava(jobject device, const RM_BOOT_DEVICE_EFI& from) const
{
    m_setEfiDevice(device, from.TargetWwpn, from.TargetDid, from.Lun);
}

// ---- Reading records from Java objects

BootParamsReader::BootParamsReader(Java& java, jobject params) : m_java(java), m_params(params)
{
    const JavaClass type = java.lookUpClass("BootParams"), deviceType = java.lookUpClass("BootDeviceParams");
    for (const Setting& setting : SETTINGS) {
        if (setting.type == BOOLEAN)
            m_getValues.push_back({.boolean = type.method<jboolean(jboolean)>(setting.valueGetter)});
        else
            m_getValues.push_back({.number = type.method<jint(jboolean)>(setting.valueGetter)});
    }
    m_getDevices = type.method<ArrayList()>("getBootDevices");
    m_getWwpn = deviceType.method<Wwn(jboolean)>("getTargetWwpn");
    m_getDid = deviceType.method<jint(jboolean)>("getTargetDid");
    m_getLun = deviceType.method<jint(jboolean)>("getLun");
    m_getTargetId = deviceType.method<jint(jboolean)>("getTargetId");
    m_getLunByte = deviceType.method<jbyte(jint, jboolean)>("getLunByte");
    // A front end without this method is not supported. The reader does not call the method, because getLunByte()
    // returns the same bytes.
    deviceType.throwIfFrontEndLacksMethod<ByteArray(jboolean)>("getEightByteLun");
}

// Reads the address of a boot target that the user has entered. The LUN has 32 bits in Java, and up to 64 bits in the
// record. A negative number remains negative.
template <typename Device>
void BootParamsReader::readTargetAddressFromJava(jobject device, Device& to) const
{
    to.TargetWwpn = m_java.readWwn(m_getWwpn(device, ENTERED_VALUE));
    to.TargetDid = uint32_t(m_getDid(device, ENTERED_VALUE));
    to.Lun = decltype(to.Lun)(m_getLun(device, ENTERED_VALUE));
}

// Reads the boot device that the user has entered, and not the one that the front end has read from the port. The
// argument ENTERED_VALUE has this effect.
void BootParamsReader::readBootDeviceFromJava(jobject device, size_t index, BootRecord& record) const
{
    if (record.kind == BOOT_X86)
        readTargetAddressFromJava(device, record.x86.BootDevices[index]);
    if (record.kind == BOOT_EFI)
        readTargetAddressFromJava(device, record.efi.BootDevices[index]);
    if (record.kind != BOOT_OPEN_BOOT)
        return;
    readTargetAddressFromJava(device, record.openBoot);
    for (size_t i = 0; i < sizeof record.openBoot.EightByteLun; ++i)
        record.openBoot.EightByteLun[i] = uint8_t(m_getLunByte(device, jint(i), ENTERED_VALUE));
    record.openBoot.TargetId = uint16_t(m_getTargetId(device, ENTERED_VALUE));
}

// Returns the boot settings of this kind that the user has entered.
BootRecord BootParamsReader::read(jint kind) const
{
    BootRecord record{kind};
    for (size_t i = 0; i < std::size(SETTINGS); ++i) {
        const GetValue& get = m_getValues[i];
        if (RM_BOOT_PARAM* entry = findBootParam(record, i))  // null if this kind does not have the setting
            entry->Value = SETTINGS[i].type == BOOLEAN ? get.boolean(m_params, ENTERED_VALUE)
                                                       : get.number(m_params, ENTERED_VALUE);
    }
    forEachBootDevice(m_java, m_getDevices(m_params), getBootDeviceCount(kind),
                      [&](jobject device, size_t index) { readBootDeviceFromJava(device, index, record); });
    return record;
}
