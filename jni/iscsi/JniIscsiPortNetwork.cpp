// Natives for the network settings of an iSCSI function: its addresses, its bandwidth limits, its routes, and its ARP
// table (the MAC addresses of other hosts in the network).
#include <algorithm>

#include "common/HostAddress.h"
#include "jni/iscsi/JniIscsi.h"

namespace {

using AddressGetter = Method<TcpIpInfo()>;

// An IP address of a record, and the Java getter for the object that contains the same address.
template <typename Field>
struct AddressRow {
    const char* getter;  // returns a Java TcpIpInfo
    Field field;
};

template <typename Field, size_t N>
std::array<AddressGetter, N> lookUpAddressGetters(const JavaClass& type, const AddressRow<Field> (&rows)[N])
{
    std::array<AddressGetter, N> getters;
    std::ranges::transform(rows, getters.begin(),
                           [&](const auto& row) { return type.method<TcpIpInfo()>(row.getter); });
    return getters;
}

// Looks up the Java setter for an IP address. Use this setter only if the IP version is not stored in the address
// itself, and otherwise Java::setIpAddress().
auto lookUpIpAddressSetter(Java& java)
{
    return java.method<void(ByteArray, jint port, jint version)>("TcpIpInfo", "setTcpIpInfo");
}

}  // namespace

// ---- Addresses

static constexpr size_t IPV4_ADDRESS_COUNT = 3;  // the first rows of ADDRESSES are IPv4 addresses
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
        const auto getters = lookUpAddressGetters(type, ADDRESSES);
        const auto setNetwork = type.method<SetNetwork>("SetIscsiNicConfigBrief");
        const auto setAddress = lookUpIpAddressSetter(java);
        const auto [host, port] = readHostAndMac(java, hostArg, portArg);
        _RM_NIC_CONFIG config{};  // if the port does not support IPv6, the IPv6 members remain 0
        if (const RM_STATUS failed = RM_Ini_GetNetworkProperties(host, port, &config))
            return failed;

        jobject addresses[std::size(ADDRESSES)];
        for (size_t i = 0; i < std::size(ADDRESSES); ++i) {
            const RM_IP_INFO& address = config.*ADDRESSES[i].field;
            // For the IPv6 rows of ADDRESSES, Java receives all 16 bytes, even if the host has not marked the address
            // as IPv6.
            constexpr jint IPV4 = 0;
            const jint version = getIpVersionForJava(address);
            const bool hasAllBytes = i >= IPV4_ADDRESS_COUNT || version != IPV4;
            addresses[i] = getters[i](holder);
            setAddress(addresses[i], getAddressBytes(address.address, hasAllBytes), jint(address.port), version);
        }
        // ADDRESSES has the same order as the arguments. The meaning of `nicByteA` and `nicByteB` is not known, and
        // Java expects nicByteB first.
        setNetwork(holder, addresses[0], addresses[1], addresses[2], addresses[3], addresses[4], addresses[5],
                   addresses[6], jint(config.VLANID), config.VLANPriority, config.DHCPEnabled, config.Ipv4Available,
                   config.Ipv6Available, config.Ipv6AutoAssign, config.nicByteB, config.nicByteA, config.VLANEnabled);
        return RM_STATUS_OK;
    });
}

// Changes the settings of the iSCSI function that the user can edit. All other fields keep their present values, such
// as the TCP port of each address.
jint Java_RmApiJni_JniSetIscsiNicConfig(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject from)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const JavaClass type = java.lookUpClass("IscsiNicConfig");
        const auto getters = lookUpAddressGetters(type, ADDRESSES);
        const auto getVlan = type.method<jint()>("getVLANID");
        const auto getPriority = type.method<jbyte()>("getPriority");
        const auto isDhcpEnabled = type.method<jboolean()>("isDHCPEnabled");
        const auto isVlanEnabled = type.method<jboolean()>("isVLANEnabled");
        // Refuse unsupported versions of the front end, which lack the next two methods. Their values are not needed,
        // because the adapter reports whether IPv6 is available.
        type.throwIfFrontEndLacksMethod<jboolean()>("isIpv4Available");
        type.throwIfFrontEndLacksMethod<jboolean()>("isIpv6Available");
        const auto isAutoAssigned = type.method<jboolean()>("isIpv6AutoAssign");
        const auto [host, port] = readHostAndMac(java, hostArg, portArg);
        _RM_NIC_CONFIG config{};
        if (const RM_STATUS failed = RM_Ini_GetNetworkProperties(host, port, &config))
            return failed;

        constexpr bool IS_IPV6 = true;
        const auto copyAddress = [&](size_t row, const RM_IP_INFO& address) {
            std::copy_n(address.address, addressLength(getIpVersionForJava(address)),
                        (config.*ADDRESSES[row].field).address);
        };
        for (size_t row = 0; row < IPV4_ADDRESS_COUNT; ++row)
            copyAddress(row, java.readIpAddress(getters[row](from)));
        if (config.Ipv6Available)
            config.Ipv6AutoAssign = isAutoAssigned(from);
        // Read the IPv6 addresses only if the user has set them. They always count as IPv6 addresses, whatever version
        // the Java object contains.
        if (config.Ipv6Available && !config.Ipv6AutoAssign) {
            for (size_t row = IPV4_ADDRESS_COUNT; row < std::size(ADDRESSES); ++row)
                copyAddress(row, java.readIpAddress(getters[row](from), IS_IPV6));
        }
        config.VLANID = uint16_t(getVlan(from));
        config.VLANPriority = uint8_t(getPriority(from));
        config.DHCPEnabled = isDhcpEnabled(from);
        config.VLANEnabled = isVlanEnabled(from);
        return RM_Ini_SetNetworkProperties(host, port, &config);
    });
}

// ---- Bandwidth limits

// Reads the bandwidth limits of an iSCSI function.
jint Java_RmApiJni_JniGetQOSInfo(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject holder)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const auto setLimits = java.method<void(jint, jint, jint)>("QosInfo", "SetQosInfo");
        const auto [host, port] = readHostAndMac(java, hostArg, portArg);
        _RM_QOS_INFO qos{};
        const RM_STATUS status = RM_GetQoS(host, port, &qos);
        if (status == RM_STATUS_OK)
            setLimits(holder, jint(qos.MaxBytesPerSecond), jint(qos.MaxIOsPerSecond), jint(qos.MaxBitsPerSecond));
        return status;
    });
}

// Sets the bandwidth limits of an iSCSI function that `kind` selects. The adapter defines the units of these limits,
// which have only 16 bits.
jint Java_RmApiJni_JniSetQOSInfo(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jint kind, jobject from)
{
    constexpr uint16_t LIMIT_BYTES_AND_OPERATIONS = 2;
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const JavaClass type = java.lookUpClass("QosInfo");
        const auto getBytes = type.method<jint()>("getMaxBytesPerSecond");
        const auto getOperations = type.method<jint()>("getMaxIOsPerSecond");
        const auto getBits = type.method<jint()>("getMaxBitsPerSecond");
        const auto [host, port] = readHostAndMac(java, hostArg, portArg);
        _RM_QOS_INFO qos{.valid = 1, .kind = uint16_t(kind)};
        if (qos.kind == LIMIT_BYTES_AND_OPERATIONS) {
            qos.MaxBytesPerSecond = uint16_t(getBytes(from));
            qos.MaxIOsPerSecond = uint16_t(getOperations(from));
        } else {
            qos.MaxBitsPerSecond = uint16_t(getBits(from));
        }
        return RM_SetQoS(host, port, &qos);
    });
}

// ---- Routes

static constexpr jint ADD_ENTRY = 1;  // Java passes this number to add an entry, and any other number to delete it

static constexpr AddressRow<uint8_t (_RM_ROUTE_TABLE_ENTRY::*)[16]> ROUTE_ADDRESSES[] = {
    {"getDestination", &_RM_ROUTE_TABLE_ENTRY::IPAddress},
    {"getSubnetMask", &_RM_ROUTE_TABLE_ENTRY::SubNetMask},
    {"getGateway", &_RM_ROUTE_TABLE_ENTRY::Gateway},
};

jint Java_RmApiJni_JniGetIscsiRoutingTable(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject listArg)
{
    constexpr jint NO_PORT = 0;
    return runNative(env, [&](Java& java) {
        const JavaClass type = java.lookUpClass("RoutingInfo");
        const auto newRoute = type.constructor<>();
        const auto getters = lookUpAddressGetters(type, ROUTE_ADDRESSES);
        const auto setRoute = type.method<void(TcpIpInfo, TcpIpInfo, TcpIpInfo, jint)>("setRoutingInfo");
        const auto setAddress = lookUpIpAddressSetter(java);
        const JavaList list = java.wrapList(listArg);
        const auto [host, port] = readHostAndMac(java, hostArg, portArg);

        const auto routes = fetchList(&_RM_ROUTE_TABLE::entries, ROUTE_FETCH_OPTIONS, [&](_RM_ROUTE_TABLE* buffer) {
            return RM_Ini_GetRouteTable(host, port, buffer);
        });
        list.fill(routes.entries, [&](const _RM_ROUTE_TABLE_ENTRY& route) {
            // A new RoutingInfo already contains three address objects. Fill them, and then pass them to the setter of
            // the whole route, which also expects them.
            const jobject info = newRoute();
            jobject addresses[std::size(ROUTE_ADDRESSES)];
            for (size_t i = 0; i < std::size(ROUTE_ADDRESSES); ++i) {
                addresses[i] = getters[i](info);
                setAddress(addresses[i], getAddressBytes(route.*ROUTE_ADDRESSES[i].field, route.isIpv6), NO_PORT,
                           route.isIpv6);
            }
            setRoute(info, addresses[0], addresses[1], addresses[2], route.isIpv6);  // destination, mask, gateway
            return info;
        });
        return routes.status;
    });
}

// Adds a route if `action` is ADD_ENTRY. Any other action deletes the route.
jint Java_RmApiJni_JniAddOrDeleteRoute(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject from,
                                       jint action)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const JavaClass type = java.lookUpClass("RoutingInfo");
        const auto getters = lookUpAddressGetters(type, ROUTE_ADDRESSES);
        const auto getVersion = type.method<jint()>("getIpVersion");
        const auto [host, port] = readHostAndMac(java, hostArg, portArg);
        _RM_ROUTE_TABLE_ENTRY route{.isIpv6 = uint32_t(getVersion(from))};
        for (size_t i = 0; i < std::size(ROUTE_ADDRESSES); ++i)
            std::ranges::copy(java.readIpAddress(getters[i](from), route.isIpv6).address,
                              route.*ROUTE_ADDRESSES[i].field);
        const auto change = action == ADD_ENTRY ? RM_Ini_AddRouteTableEntry : RM_Ini_DeleteRouteTableEntry;
        return change(host, port, &route);
    });
}

// ---- ARP table

jint Java_RmApiJni_JniGetIscsiArpTable(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject listArg)
{
    return runNative(env, [&](Java& java) {
        const JavaClass type = java.lookUpClass("ArpInfo");
        const auto newEntry = type.constructor<>();
        const auto getAddress = type.method<TcpIpInfo()>("getIpAddress");
        const auto getMac = type.method<Mac()>("getMac");
        const auto setEntry = type.method<void(TcpIpInfo, Mac)>("setArpInfo");
        const JavaList list = java.wrapList(listArg);
        const auto [host, port] = readHostAndMac(java, hostArg, portArg);

        const auto table = fetchList(&_RM_ARP_TABLE::entries, NEIGHBOUR_FETCH_OPTIONS,
                                     [&](_RM_ARP_TABLE* buffer) { return RM_Ini_GetARPTable(host, port, buffer); });
        list.fill(table.entries, [&](_RM_ARP_TABLE_ENTRY entry) {
            entry.IPAddress.port = 0;   // Java must not receive a TCP port, because ARP has none
            HBA_NAME macWithPadding{};  // the 6 bytes of the MAC address, followed by two zero bytes
            std::ranges::copy(entry.MACAddress.address, macWithPadding.wwn);

            const jobject info = newEntry();
            const jobject address = getAddress(info);
            java.setIpAddress(address, entry.IPAddress);
            const jobject mac = getMac(info);
            java.setMac(mac, macWithPadding);
            setEntry(info, address, mac);
            return info;
        });
        return table.status;
    });
}

// Adds an entry to the ARP table if `action` is ADD_ENTRY. Any other action deletes the entry.
jint Java_RmApiJni_JniAddOrDeleteArp(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject from, jint action)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const JavaClass type = java.lookUpClass("ArpInfo");
        const auto getAddress = type.method<TcpIpInfo()>("getIpAddress");
        const auto getMac = type.method<Mac()>("getMac");
        const auto [host, port] = readHostAndMac(java, hostArg, portArg);
        _RM_ARP_TABLE_ENTRY entry{.IPAddress = java.readIpAddress(getAddress(from))};
        // Copy only the first 6 of 8 bytes, because a MAC address is not longer.
        std::copy_n(java.readMac(getMac(from)).wwn, sizeof entry.MACAddress.address, entry.MACAddress.address);
        const auto change = action == ADD_ENTRY ? RM_Ini_AddARPTableEntry : RM_Ini_DeleteARPTableEntry;
        return change(host, port, &entry);
    });
}
