// How a port authenticates. No secret is read.
#pragma once

#include "RmDhchap.h"
#include "rmapi/reports/subjects/Identity.h"

namespace report {

Text asGroupPriority(Value value);

inline constexpr Format ENABLED_LOWER = {"enabled", {{0, "disabled"}}};

inline constexpr Field sAuth[] = {
    {"TargetWWN"},
    {"Mode",
     MEMBER(_RM_DHCHAP_CONFIG_V2, mode),
     {"disabled", {{DHCHAP_ENABLED, "enabled"}, {DHCHAP_PASSIVE, "passive"}}}},
    {"Timeout", MEMBER(_RM_DHCHAP_CONFIG_V2, timeout), DECIMAL, "TimeOut"},
    {"BiDirectional", MEMBER(_RM_DHCHAP_CONFIG_V2, flags), masked(ENABLED_LOWER, DHCHAP_BIDIRECTIONAL)},
    {"Re-authenticate", MEMBER(_RM_DHCHAP_CONFIG_V2, reauthInterval), ENABLED_LOWER},
    {"Re-authinterval", MEMBER(_RM_DHCHAP_CONFIG_V2, reauthInterval), {"%d Minutes", {{0, ""}}}},
    {"DHPriority", MEMBER(_RM_DHCHAP_CONFIG_V2, groupPriority), custom(asGroupPriority)},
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

// Adds a record when the configuration can be read. 86 without DH-CHAP, and for all entities but the fabric's.
RM_STATUS HBAINFO_GetAuthConfig(_FCPORT& port, const HBA_NAME& entity, _HOSTINFO& host);

RM_STATUS getDhchapSupport(const HBA_NAME& port, _HOSTINFO& host, bool& supported, bool& secondCapability);
RM_STATUS getGetAuthConfig(_HOSTINFO& host, const HBA_NAME& port, const HBA_NAME& entity, _RM_DHCHAP_CONFIG_V2& config);
RM_STATUS setDefaultAuthConfigData(_RM_DHCHAP_CONFIG_V2* config);  // 4 without one

}  // namespace report
