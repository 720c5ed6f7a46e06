// The network side of an iSCSI function: its addresses, its limits, and its tables of routes and of neighbours.
#include <algorithm>

#include "common/HostAddress.h"
#include "jni/iscsi/JniIscsi.h"

namespace {

using AddressGetter = Method<TcpIpInfo()>;

template <typename Field>
struct AddressRow {
    const char* getter;  // of the TcpIpInfo that stands for the field
    Field field;
};

template <typename Field, size_t N>
std::array<AddressGetter, N> lookUpGetters(const JavaClass& type, const AddressRow<Field> (&rows)[N])
{
    std::array<AddressGetter, N> getters;
    std::ranges::transform(rows, getters.begin(),
                           [&](const auto& row) { return type.method<TcpIpInfo()>(row.getter); });
    return getters;
}

// For addresses whose length does not follow from a flag of their own.
auto lookUpAddressSetter(Java& java)
{
    return java.method<void(ByteArray, jint port, jint version)>("TcpIpInfo", "setTcpIpInfo");
}

}  // namespace

// ---- Addresses

static constexpr size_t OF_IPV4 = 3;  // the first rows
static constexpr AddressRow<RM_IP_INFO _RM_NIC_CONFIG::*> ADDRESSES[] = {
    {"getIpv4Address", &_RM_NIC_CONFIG::IPAddress},
    {"getSubnetMask", &_RM_NIC_CONFIG::SubnetMask},
    {"getIpv4DefaultGateway", &_RM_NIC_CONFIG::Gateway},
    {"getIpv6LinkLocalAddress", &_RM_NIC_CONFIG::Ipv6LinkLocalAddress},
    {"getIpv6RoutableAddress1", &_RM_NIC_CONFIG::Ipv6RoutableAddress1},
    {"getIpv6RoutableAddress2", &_RM_NIC_CONFIG::Ipv6RoutableAddress2},
    {"getIpv6Gateway", &_RM_NIC_CONFIG::Ipv6Gateway},
};

jint Java_RmApiJni_JniGetIscsiNicConfig(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject holder)
{
    using SetNetwork = void(TcpIpInfo, TcpIpInfo, TcpIpInfo, TcpIpInfo, TcpIpInfo, TcpIpInfo, TcpIpInfo, jint, jbyte,
                            jboolean, jboolean, jboolean, jboolean, jbyte, jbyte, jboolean);
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) -> jint {
        const JavaClass type = java.lookUpClass("IscsiNicConfig");
        const auto getters = lookUpGetters(type, ADDRESSES);
        const auto setNetwork = type.method<SetNetwork>("SetIscsiNicConfigBrief");
        const auto setAddress = lookUpAddressSetter(java);
        const auto [host, port] = readFunctionAddress(java, hostArg, portArg);
        _RM_NIC_CONFIG config{};  // its IPv6 part stays zero unless the port has one
        if (const RM_STATUS failed = RM_Ini_GetNetworkProperties(host, port, &config))
            return failed;

        jobject all[std::size(ADDRESSES)];
        for (size_t i = 0; i < std::size(ADDRESSES); ++i) {
            const RM_IP_INFO& address = config.*ADDRESSES[i].field;
            const bool isWhole = i >= OF_IPV4 || getIpVersion(address);
            all[i] = getters[i](holder);
            setAddress(all[i], getAddressBytes(address.address, isWhole), jint(address.port), getIpVersion(address));
        }
        setNetwork(holder, all[0], all[1], all[2], all[3], all[4], all[5], all[6], jint(config.VLANID),
                   config.VLANPriority, config.DHCPEnabled, config.Ipv4Available, config.Ipv6Available,
                   config.Ipv6AutoAssign, config.nicByteB, config.nicByteA, config.VLANEnabled);
        return RM_STATUS_OK;
    });
}

// What the front end does not carry stays as it is read, the ports and flags of the addresses too.
jint Java_RmApiJni_JniSetIscsiNicConfig(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject from)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const JavaClass type = java.lookUpClass("IscsiNicConfig");
        const auto getters = lookUpGetters(type, ADDRESSES);
        const auto getVlan = type.method<jint()>("getVLANID");
        const auto getPriority = type.method<jbyte()>("getPriority");
        const auto hasDhcp = type.method<jboolean()>("isDHCPEnabled");
        const auto hasVlan = type.method<jboolean()>("isVLANEnabled");
        type.method<jboolean()>("isIpv4Available");
        type.method<jboolean()>("isIpv6Available");
        const auto isAssigned = type.method<jboolean()>("isIpv6AutoAssign");
        const auto [host, port] = readFunctionAddress(java, hostArg, portArg);
        _RM_NIC_CONFIG config{};
        if (const RM_STATUS failed = RM_Ini_GetNetworkProperties(host, port, &config))
            return failed;

        const auto take = [&](size_t row, const RM_IP_INFO& given) {
            std::copy_n(given.address, addressLength(getIpVersion(given)), (config.*ADDRESSES[row].field).address);
        };
        for (size_t row = 0; row < OF_IPV4; ++row)
            take(row, java.ipAddress(getters[row](from)));
        if (config.Ipv6Available)
            config.Ipv6AutoAssign = isAssigned(from);
        if (config.Ipv6Available && !config.Ipv6AutoAssign) {
            for (size_t row = OF_IPV4; row < std::size(ADDRESSES); ++row)
                take(row, java.ipAddress(getters[row](from), true));
        }
        config.VLANID = uint16_t(getVlan(from));
        config.VLANPriority = uint8_t(getPriority(from));
        config.DHCPEnabled = hasDhcp(from);
        config.VLANEnabled = hasVlan(from);
        return RM_Ini_SetNetworkProperties(host, port, &config);
    });
}

// ---- Limits

jint Java_RmApiJni_JniGetQOSInfo(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject holder)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const auto setLimits = java.method<void(jint, jint, jint)>("QosInfo", "SetQosInfo");
        const auto [host, port] = readFunctionAddress(java, hostArg, portArg);
        _RM_QOS_INFO qos{};
        const RM_STATUS status = RM_GetQoS(host, port, &qos);
        if (status == RM_STATUS_OK)
            setLimits(holder, jint(qos.MaxBytesPerSecond), jint(qos.MaxIOsPerSecond), jint(qos.MaxBitsPerSecond));
        return status;
    });
}

jint Java_RmApiJni_JniSetQOSInfo(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jint kind, jobject from)
{
    constexpr uint16_t BYTES_AND_OPERATIONS = 2;
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const JavaClass type = java.lookUpClass("QosInfo");
        const auto getBytes = type.method<jint()>("getMaxBytesPerSecond");
        const auto getOperations = type.method<jint()>("getMaxIOsPerSecond");
        const auto getBits = type.method<jint()>("getMaxBitsPerSecond");
        const auto [host, port] = readFunctionAddress(java, hostArg, portArg);
        _RM_QOS_INFO qos{.valid = 1, .kind = uint16_t(kind)};
        if (qos.kind == BYTES_AND_OPERATIONS) {
            qos.MaxBytesPerSecond = uint16_t(getBytes(from));
            qos.MaxIOsPerSecond = uint16_t(getOperations(from));
        } else {
            qos.MaxBitsPerSecond = uint16_t(getBits(from));
        }
        return RM_SetQoS(host, port, &qos);
    });
}

// ---- Routes

static constexpr jint ADD = 1;  // any other action deletes

static constexpr AddressRow<uint8_t (_RM_ROUTE_TABLE_ENTRY::*)[16]> OF_ROUTE[] = {
    {"getDestination", &_RM_ROUTE_TABLE_ENTRY::IPAddress},
    {"getSubnetMask", &_RM_ROUTE_TABLE_ENTRY::SubNetMask},
    {"getGateway", &_RM_ROUTE_TABLE_ENTRY::Gateway},
};

jint Java_RmApiJni_JniGetIscsiRoutingTable(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject listArg)
{
    return runNative(env, [&](Java& java) {
        const JavaClass type = java.lookUpClass("RoutingInfo");
        const auto newRoute = type.constructor<>();
        const auto getters = lookUpGetters(type, OF_ROUTE);
        const auto setRoute = type.method<void(TcpIpInfo, TcpIpInfo, TcpIpInfo, jint)>("setRoutingInfo");
        const auto setAddress = lookUpAddressSetter(java);
        const JavaList list = java.list(listArg);
        const auto [host, port] = readFunctionAddress(java, hostArg, portArg);

        const auto routes = fetchList(&_RM_ROUTE_TABLE::entries, ROUTE_FETCH_OPTIONS,
                                      [&](_RM_ROUTE_TABLE* room) { return RM_Ini_GetRouteTable(host, port, room); });
        list.fill(routes.entries, [&](const _RM_ROUTE_TABLE_ENTRY& route) {
            const jobject info = newRoute();
            jobject all[std::size(OF_ROUTE)];
            for (size_t i = 0; i < std::size(OF_ROUTE); ++i) {
                all[i] = getters[i](info);
                setAddress(all[i], getAddressBytes(route.*OF_ROUTE[i].field, route.isIpv6), 0, route.isIpv6);
            }
            setRoute(info, all[0], all[1], all[2], route.isIpv6);
            return info;
        });
        return routes.status;
    });
}

jint Java_RmApiJni_JniAddOrDeleteRoute(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject from,
                                       jint action)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const JavaClass type = java.lookUpClass("RoutingInfo");
        const auto getters = lookUpGetters(type, OF_ROUTE);
        const auto getVersion = type.method<jint()>("getIpVersion");
        const auto [host, port] = readFunctionAddress(java, hostArg, portArg);
        _RM_ROUTE_TABLE_ENTRY route{.isIpv6 = uint32_t(getVersion(from))};
        for (size_t i = 0; i < std::size(OF_ROUTE); ++i)
            std::ranges::copy(java.ipAddress(getters[i](from), route.isIpv6).address, route.*OF_ROUTE[i].field);
        return (action == ADD ? RM_Ini_AddRouteTableEntry : RM_Ini_DeleteRouteTableEntry)(host, port, &route);
    });
}

// ---- Neighbours

jint Java_RmApiJni_JniGetIscsiArpTable(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject listArg)
{
    return runNative(env, [&](Java& java) {
        const JavaClass type = java.lookUpClass("ArpInfo");
        const auto newEntry = type.constructor<>();
        const auto getAddress = type.method<TcpIpInfo()>("getIpAddress");
        const auto getMac = type.method<Mac()>("getMac");
        const auto setEntry = type.method<void(TcpIpInfo, Mac)>("setArpInfo");
        const JavaList list = java.list(listArg);
        const auto [host, port] = readFunctionAddress(java, hostArg, portArg);

        const auto table = fetchList(&_RM_ARP_TABLE::entries, NEIGHBOUR_FETCH_OPTIONS,
                                     [&](_RM_ARP_TABLE* room) { return RM_Ini_GetARPTable(host, port, room); });
        list.fill(table.entries, [&](_RM_ARP_TABLE_ENTRY entry) {
            entry.IPAddress.port = 0;
            HBA_NAME key{};
            std::ranges::copy(entry.MACAddress.address, key.wwn);

            const jobject info = newEntry();
            const jobject address = getAddress(info);
            java.setIpAddress(address, entry.IPAddress);
            const jobject mac = getMac(info);
            java.setMac(mac, key);
            setEntry(info, address, mac);
            return info;
        });
        return table.status;
    });
}

jint Java_RmApiJni_JniAddOrDeleteArp(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject from, jint action)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const JavaClass type = java.lookUpClass("ArpInfo");
        const auto getAddress = type.method<TcpIpInfo()>("getIpAddress");
        const auto getMac = type.method<Mac()>("getMac");
        const auto [host, port] = readFunctionAddress(java, hostArg, portArg);
        _RM_ARP_TABLE_ENTRY entry{.IPAddress = java.ipAddress(getAddress(from))};
        std::copy_n(java.mac(getMac(from)).wwn, sizeof entry.MACAddress.address, entry.MACAddress.address);
        return (action == ADD ? RM_Ini_AddARPTableEntry : RM_Ini_DeleteARPTableEntry)(host, port, &entry);
    });
}
