// Functions for the natives that read and write settings, and for the natives that add hosts.
#pragma once

#include "RmCim.h"
#include "common/SettingsLines.h"
#include "jni/support/JniSupport.h"

// ---- Files of the front end. Each line contains a key and a value. Passwords are masked in these files (see
// EncryptPwd()). The functions below receive and return plain text.

// Reads the value of a key. `value` receives at most `maxLength` characters and a NUL, and is empty after a failure.
// Returns RM_STATUS_ERROR_FILE_NOT_FOUND if the file cannot be read, or RM_STATUS_ERROR_NULL_BUFFER if the key is
// missing.
RM_STATUS getCfgFileValue(const char* path, char separator, const char* key, char* value, size_t maxLength);
// Stores the value of a key, or of several keys at once. Creates the file if it does not exist. Returns
// RM_STATUS_ERROR_OPENING_RESOURCE if the file could not be written. Then no value has changed. After success, if one
// of the values is a password, the file belongs to the caller, and only he, root and the group of the file can read it.
RM_STATUS setCfgFileValue(const char* path, char separator, std::string_view key, std::string_view value);
RM_STATUS setCfgFileValues(const char* path, char separator, std::span<const KeyValue> values);

// Call this function after a settings file could not be read. If the file is missing, or if the caller has no right to
// read it, the function does nothing, and the native can continue with defaults. Otherwise the function ends the native
// with RM_STATUS_ERROR_OPENING_RESOURCE: the front end must not show defaults in place of the real settings, because it
// would store them when the user presses OK.
void throwIfCallerMayRead(const char* path);

// ---- Services

// Restarts the management services and the discovery daemon. Returns the exit status of the script that starts the
// discovery daemon, or -1 if this script could not run.
int restartServices();
// Restarts only the management services, and not the discovery daemon.
void restartServicesExceptDiscovery();
// Sets whether the system starts a service when it boots. Does not start or stop the service now.
void setServiceEnabled(const char* unit, bool isEnabled);

// ---- Credentials for CIM hosts. The records of these functions contain the password as plain text. So declare such a
// record as Wiped<CIMCredentials>, whose destructor overwrites the record with zeros.

// Reads the stored credentials, which the front end suggests for new CIM hosts. Values that are not stored are replaced
// by their defaults. Always returns RM_STATUS_OK.
RM_STATUS readPCIMCredentials(CIMCredentials* credentials);
// Reads a Java object of the class CIMHostCredentials. A null text becomes an empty text. Returns RM_STATUS_OK, or a
// BridgeStatus if the Java object cannot be read.
jint LoadPCIMCredentials(Java& java, jobject from, CIMCredentials* credentials);
// Returns whether these credentials differ from those that readPCIMCredentials() returns.
bool haveCredentialsChanged(const CIMCredentials& credentials);
// Stores the credentials that the front end suggests for new CIM hosts. Returns RM_STATUS_OK, or
// RM_STATUS_ERROR_OPENING_RESOURCE if the file could not be written.
RM_STATUS writeCimCredentials(const CIMCredentials& credentials);
// Prints all values except for the password.
void traceCredentials(const char* caller, const CIMCredentials& credentials);
