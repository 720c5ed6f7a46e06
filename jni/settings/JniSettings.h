// What the natives of settings share with each other and with those that add hosts.
#pragma once

#include "RmCim.h"
#include "common/SettingsLines.h"
#include "jni/support/JniSupport.h"

// ---- The front end's own files of keys and values. A value of the key "password" or "PassWord" stands there masked.

// At most so many characters, and a NUL. 178: no file, 186: no such key, 193: no output; it is empty after a failure.
RM_STATUS getCfgFileValue(const char* path, char separator, const char* key, char* value, size_t longest);
// Creates the file. 0, or 200 and the file is as it was.
RM_STATUS setCfgFileValue(const char* path, char separator, std::string_view key, std::string_view value);
RM_STATUS setCfgFileValues(const char* path, char separator, std::span<const KeyValue> values);  // all or none

// ---- Services

// Stops the management services and discovery, and starts both. The exit status of the last script, -1 when it did not
// run.
int restartServices();
void restartManagementServices();
void setServiceEnabled(const char* unit, bool isEnabled);  // at boot

// ---- Credentials for CIM hosts. The records are zero before, and hold the password in the clear (see Wiped).

RM_STATUS readPCIMCredentials(CIMCredentials* credentials);  // the stored ones, or the defaults; 0
// Of a CIMHostCredentials; a text that is null there stays empty. 0, 1 without a record, or a code of the bridge.
jint LoadPCIMCredentials(Java& java, jobject from, CIMCredentials* credentials);
RM_STATUS savePCIMCredentials(const CIMCredentials& credentials);              // 0 or 200
void traceCredentials(const char* caller, const CIMCredentials& credentials);  // all but the password
