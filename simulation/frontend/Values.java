// Addresses and single values, which many natives use.
import java.util.HexFormat;

/** An address of 8 bytes that identifies a host, a port or a function. */
abstract class Address extends StandIn {
    Address() { holding(new byte[8]); }

    final byte[] bytes() { return value(getClass().getName()); }

    final Address holding(byte[] bytes)
    {
        put(getClass().getName(), bytes.clone());
        return this;
    }

    static String textOf(Address address) { return address == null ? "" : address.toString(); }

    @Override public String toString() { return HexFormat.ofDelimiter(":").withUpperCase().formatHex(bytes()); }
}

class Wwn extends Address {
    public void setWwn(byte[] wwn) { keep("setWwn", wwn); }

    public byte getWwnByte(int index) { return give("getWwnByte", index); }
    public Mac getMac() { return give("getMac"); }
}

class Mac extends Address {
    public void setMac(byte[] mac) { keep("setMac", mac); }
    public void setSnsEnabled(int snsEnabled) { keep("setSnsEnabled", snsEnabled); }

    public byte getMacByte(int index) { return give("getMacByte", index); }
}

class GenericInt extends StandIn {
    public void setValue(int value) { keep("setValue", value); }

    public int getValue() { return give("getValue"); }
}

class GenericStringWrapper extends StandIn {
    public void setGenericStringWrapper(String text, int status) { keep("setGenericStringWrapper", text, status); }
    public void setStatus(int status) { keep("setStatus", status); }
}

class TcpIpInfo extends StandIn {
    public void setTcpIpInfo(byte[] ipAddr, int port, int version) { keep("setTcpIpInfo", ipAddr, port, version); }

    public int getVersion() { return give("getVersion"); }
    public byte getIpAddrByte(int index) { return give("getIpAddrByte", index); }
}

class IPInfo extends StandIn {
    public void setIpInfo(byte[] ipAddress, int port, int ipVersion) { keep("setIpInfo", ipAddress, port, ipVersion); }

    public byte getIpAddressByte(int index) { return give("getIpAddressByte", index); }
    public int getPort() { return give("getPort"); }
    public int getIpVersion() { return give("getIpVersion"); }
}
