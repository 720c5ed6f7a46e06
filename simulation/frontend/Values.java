// These classes replace classes of the real front end (see StandIn). Many native methods use them, because their
// objects contain only an address or a single value.
import java.util.HexFormat;

/** An address of 8 bytes that identifies a host, a port or a function. */
abstract class Address extends StandIn {
    Address() { setBytes(new byte[8]); }

    final byte[] bytes() { return value(getClass().getName()); }

    final Address setBytes(byte[] bytes)
    {
        put(getClass().getName(), bytes.clone());
        return this;
    }

    static String textOf(Address address) { return address == null ? "" : address.toString(); }

    @Override public String toString() { return HexFormat.ofDelimiter(":").withUpperCase().formatHex(bytes()); }
}

class Wwn extends Address {
    public void setWwn(byte[] wwn) { store("setWwn", wwn); }

    public byte getWwnByte(int index) { return load("getWwnByte", index); }
    public Mac getMac() { return load("getMac"); }
}

class Mac extends Address {
    public void setMac(byte[] mac) { store("setMac", mac); }
    public void setSnsEnabled(int snsEnabled) { store("setSnsEnabled", snsEnabled); }

    public byte getMacByte(int index) { return load("getMacByte", index); }
}

class GenericInt extends StandIn {
    public void setValue(int value) { store("setValue", value); }

    public int getValue() { return load("getValue"); }
}

class GenericStringWrapper extends StandIn {
    public void setGenericStringWrapper(String text, int status) { store("setGenericStringWrapper", text, status); }
    public void setStatus(int status) { store("setStatus", status); }
}

class TcpIpInfo extends StandIn {
    public void setTcpIpInfo(byte[] ipAddr, int port, int version) { store("setTcpIpInfo", ipAddr, port, version); }

    public int getVersion() { return load("getVersion"); }
    public byte getIpAddrByte(int index) { return load("getIpAddrByte", index); }
}

class IPInfo extends StandIn {
    public void setIpInfo(byte[] ipAddress, int port, int ipVersion) { store("setIpInfo", ipAddress, port, ipVersion); }

    public byte getIpAddressByte(int index) { return load("getIpAddressByte", index); }
    public int getPort() { return load("getPort"); }
    public int getIpVersion() { return load("getIpVersion"); }
}
