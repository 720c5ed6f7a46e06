// Reads the settings with which a port authenticates itself (DH-CHAP). The secrets are never read.
#pragma once

#include "RmDhchap.h"
#include "rmapi/reports/subjects/Identity.h"

namespace report {

Text formatDiffieHellmanGroups(Value value);  // the value is _RM_DHCHAP_CONFIG_V2::groupPriority

inline constexpr Format ENABLED_LOWER_CASE = {"enabled", {{0, "disabled"}}};

// For the columns, see Field in Fields.h. In a format, the first text is the default for all other numbers.
inline constexpr Field sAuth[] = {
    {"TargetWWN"},
    {"Mode",
     MEMBER(_RM_DHCHAP_CONFIG_V2, mode),
     {"disabled", {{DHCHAP_ENABLED, "enabled"}, {DHCHAP_PASSIVE, "passive"}}}},
    {"Timeout", MEMBER(_RM_DHCHAP_CONFIG_V2, timeout), DECIMAL, "TimeOut"},
    {"BiDirectional", MEMBER(_RM_DHCHAP_CONFIG_V2, flags), masked(ENABLED_LOWER_CASE, DHCHAP_BIDIRECTIONAL)},
    {"Re-authenticate", MEMBER(_RM_DHCHAP_CONFIG_V2, reauthInterval), ENABLED_LOWER_CASE},
    {"Re-authinterval", MEMBER(_RM_DHCHAP_CONFIG_V2, reauthInterval), {"%d Minutes", {{0, ""}}}},
    {"DHPriority", MEMBER(_RM_DHCHAP_CONFIG_V2, groupPriority), formattedBy(formatDiffieHellmanGroups)},
    {"HashPriority", MEMBER(_RM_DHCHAP_CONFIG_V2, hashPriority[0]), {"md5 : sha1", {{DHCHAP_SHA1, "sha1 : md5"}}}},
};

inline constexpr Field AUTHENTICATION_STATE[] = {
    {"AuthenticationState",
     MEMBER(_RM_DHCHAP_STATE, state),
     {"UNKNOWN",
      {{DHCHAP_INACTIVE, "INACTIVE"},
       {DHCHAP_AUTHENTICATING, "AUTHENTICATING"},
       {DHCHAP_AUTHENTICATED, "AUTHENTICATED"},
       {DHCHAP_FAILED, "AUTH FAILED"}}}},
};

inline constexpr View DCHAPHeader = {adapterName, portWwn, sAuth, AUTHENTICATION_STATE};

// Adds a record with the settings for the authentication between the port and the remote port `entity`, or with the
// defaults if there are none. The only supported entity is the fabric, whose name consists of bytes 0xFF.
//
// Returns
// - RM_STATUS_OK if the record was added, and is complete,
// - DHCHAP_STATUS_NOT_OFFERED if the port does not support DH-CHAP, or if the entity is not the fabric,
// - the status of the call that failed.
RM_STATUS HBAINFO_GetAuthConfig(_FCPORT& port, const HBA_NAME& entity, _HOSTINFO& host);

// Reads from the features of the driver whether the port supports DH-CHAP, and whether there is an unknown feature.
// Returns DHCHAP_STATUS_NOT_OFFERED if the driver does not report its features.
RM_STATUS getDhchapSupport(const HBA_NAME& port, _HOSTINFO& host, bool& supportsDhchap, bool& hasUnknownFeature);
// Reads the settings for the authentication between the port and the entity, with the function that the adapter
// supports.
RM_STATUS getGetAuthConfig(_HOSTINFO& host, const HBA_NAME& port, const HBA_NAME& entity, _RM_DHCHAP_CONFIG_V2& config);
// Replaces all settings by their defaults, but keeps the names of the port and of the entity. Returns
// RM_STATUS_ERROR_INVALID_ARG if config is null.
RM_STATUS setDefaultAuthConfigData(_RM_DHCHAP_CONFIG_V2* config);

}  // namespace report
