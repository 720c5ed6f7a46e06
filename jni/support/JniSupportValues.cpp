// Converts texts, arrays, names, addresses, numbers and lists between C++ and Java.
#include <algorithm>

#include "common/Bytes.h"
#include "common/HostAddress.h"
#include "jni/support/JniSupport.h"

// ---- Texts

void JavaText::Wipe::operator()(char* text) const
{
    explicit_bzero(text, size);
    delete[] text;
}

JavaText JavaText::truncate(size_t limit) &&
{
    if (view().size() > limit)
        m_text[limit] = 0;
    return std::move(*this);
}

JavaText Java::readText(jstring string, size_t limit)
{
    throwIfNull(string);
    JavaText text(size_t(m_env->GetStringUTFLength(string)));
    m_env->GetStringUTFRegion(string, 0, m_env->GetStringLength(string), text.data());
    if (m_env->ExceptionCheck())
        throwFailure(BRIDGE_NO_OBJECT);
    return std::move(text).truncate(limit);
}

JavaText Java::readText(jbyteArray bytes, jint length)
{
    throwIfShorterThan(bytes, size_t(length));  // a negative length becomes a very large size_t, and so fails too
    JavaText text{size_t(length)};
    readBytes(bytes, text.data(), size_t(length));
    return text;
}

// Removes the first character from the text, and returns it. In the VM's variant of UTF-8, a character has at most
// three bytes, and NUL has two. Invalid bytes are read as Latin-1.
static jchar takeCharacter(std::string_view& text)
{
    const auto byte = [&](size_t index) { return index < text.size() ? uint8_t(text[index]) : 0; };
    const auto isContinuation = [&](size_t index) { return (byte(index) & 0xC0) == 0x80; };
    const auto take = [&](size_t length, int character) {
        text.remove_prefix(length);
        return jchar(character);
    };
    const bool hasTwoBytes = (byte(0) & 0xE0) == 0xC0 && isContinuation(1);
    const bool hasThreeBytes = (byte(0) & 0xF0) == 0xE0 && isContinuation(1) && isContinuation(2);
    // A character that would fit into fewer bytes is not valid.
    if (hasTwoBytes) {
        const int character = (byte(0) & 0x1F) << 6 | (byte(1) & 0x3F);
        if (character >= 0x80 || character == 0)
            return take(2, character);
    } else if (hasThreeBytes) {
        const int character = (byte(0) & 0x0F) << 12 | (byte(1) & 0x3F) << 6 | (byte(2) & 0x3F);
        if (character >= 0x800)
            return take(3, character);
    }
    return take(1, byte(0));
}

jstring Java::newString(std::string_view text)
{
    text = text.substr(0, text.find('\0'));
    // The vector has one element more than the text, because NewString() fails for the null pointer of an empty vector.
    std::vector<jchar> characters(text.size() + 1);
    jsize length = 0;
    while (!text.empty()) {
        characters[size_t(length)] = takeCharacter(text);
        ++length;
    }
    const jstring string = m_env->NewString(characters.data(), length);
    explicit_bzero(characters.data(), characters.size() * sizeof(jchar));  // the text can be a password or a key
    return jstring(getCreatedObjectOrThrow(string));
}

// ---- Arrays

size_t Java::length(jarray array)
{
    throwIfNull(array);
    return size_t(m_env->GetArrayLength(array));
}

// The front end expects BRIDGE_NO_OBJECT for an array that is too short, as for a missing array.
void Java::throwIfShorterThan(jarray array, size_t count)
{
    if (length(array) < count)
        throwFailure(BRIDGE_NO_OBJECT);
}

void Java::readBytes(jbyteArray array, void* to, size_t count)
{
    throwIfShorterThan(array, count);
    m_env->GetByteArrayRegion(array, 0, jsize(count), static_cast<jbyte*>(to));
}

void Java::writeBytes(jbyteArray array, const void* from, size_t count)
{
    throwIfShorterThan(array, count);
    m_env->SetByteArrayRegion(array, 0, jsize(count), static_cast<const jbyte*>(from));
}

void Java::readInts(jintArray array, std::span<jint> to)
{
    throwIfShorterThan(array, to.size());
    m_env->GetIntArrayRegion(array, 0, jsize(to.size()), to.data());
}

void Java::writeInts(jintArray array, std::span<const jint> from)
{
    throwIfShorterThan(array, from.size());
    m_env->SetIntArrayRegion(array, 0, jsize(from.size()), from.data());
}

jobject Java::getElement(jobjectArray array, size_t index)
{
    throwIfShorterThan(array, index + 1);
    return m_env->GetObjectArrayElement(array, jsize(index));
}

void Java::setElement(jobjectArray array, size_t index, jobject element)
{
    throwIfShorterThan(array, index + 1);
    m_env->SetObjectArrayElement(array, jsize(index), element);
    if (m_env->ExceptionCheck())
        throwFailure(BRIDGE_EXCEPTION);
}

void readBytes(const Method<jbyte(jint)>& getByte, jobject object, std::span<uint8_t> to)
{
    for (size_t i = 0; i < to.size(); ++i)
        to[i] = uint8_t(getByte(object, jint(i)));
}

// ---- Creating objects for arguments

// Returns a Java value for an argument of a Java method. Creates a Java object if the argument is C++ data.
jvalue Java::convertArgumentToJava(const JavaValue& value)
{
    if (value.count > INT32_MAX)
        throwFailure(m_noObjectCode);
    jobject object = nullptr;
    switch (value.kind) {
        case JavaValue::READY:  // already a Java value
            return value.value;
        case JavaValue::TEXT:
            object = newString({static_cast<const char*>(value.data), value.count});
            break;
        case JavaValue::BYTES:
            object = getCreatedObjectOrThrow(m_env->NewByteArray(jsize(value.count)));
            writeBytes(jbyteArray(object), value.data, value.count);
            break;
        case JavaValue::INTS:
            object = getCreatedObjectOrThrow(m_env->NewIntArray(jsize(value.count)));
            writeInts(jintArray(object), {static_cast<const jint*>(value.data), value.count});
            break;
        case JavaValue::WWN:
        case JavaValue::MAC: {
            const auto name = loadLe<HBA_NAME>(&value.value);  // value.value contains the 8 bytes of the name itself
            object = lookUpNameMembers(value.kind).constructor.construct({});
            if (value.kind == JavaValue::WWN)
                setWwn(object, name);
            else
                setMac(object, name);
            break;
        }
    }
    return {.l = object};
}

// Looks up the methods of the classes in this signature, such as Wwn. If one of them is missing, the native must fail
// before it calls the management API.
void Java::lookUpClassesInSignature(std::string_view signature)
{
    const auto containsType = [&](const auto& code) { return signature.find(code.text) != signature.npos; };
    if (containsType(CODE_OF<Wwn>))
        lookUpNameMembers(JavaValue::WWN);
    if (containsType(CODE_OF<Mac>))
        lookUpNameMembers(JavaValue::MAC);
    if (containsType(CODE_OF<TcpIpInfo>))
        lookUpAddressMembers();
    if (containsType(CODE_OF<ArrayList>))
        lookUpListMembers();
}

template <typename Signature>
static constexpr const char* SIGNATURE_OF = Method<Signature>::SIGNATURE.text;

// ---- Names

// Returns the methods of the Java class Wwn or Mac. Looks them up only once.
const Java::NameMembers& Java::lookUpNameMembers(JavaValue::Kind kind)
{
    const bool isWwn = kind == JavaValue::WWN;
    NameMembers& members = isWwn ? m_cachedMembers.wwn : m_cachedMembers.mac;
    if (!members.constructor.id) {
        const JavaClass type = lookUpClass(isWwn ? "Wwn" : "Mac");
        members = {type.lookUpMethodOrConstructor("<init>", SIGNATURE_OF<void()>),
                   type.lookUpMethodOrConstructor(isWwn ? "getWwnByte" : "getMacByte", SIGNATURE_OF<jbyte(jint)>),
                   type.lookUpMethodOrConstructor(isWwn ? "setWwn" : "setMac", SIGNATURE_OF<void(ByteArray)>)};
    }
    return members;
}

// Fills `to` with the bytes of a Java object. The Java method `getByte` returns the byte with a given index.
void Java::readBytesWithGetter(jobject object, const JavaMember& getByte, std::span<uint8_t> to)
{
    throwIfNotInstance(object, getByte.type);
    for (jvalue index{.i = 0}; size_t(index.i) < to.size(); ++index.i) {
        to[size_t(index.i)] = uint8_t(m_env->CallByteMethodA(object, getByte.id, &index));
        if (m_env->ExceptionCheck())
            throwFailure(BRIDGE_EXCEPTION);
    }
}

HBA_NAME Java::readWwn(jobject wwn)
{
    HBA_NAME name;
    readBytesWithGetter(wwn, lookUpNameMembers(JavaValue::WWN).getByte, name.wwn);
    return name;
}

// Returns the 6 bytes of a MAC address, and two zero bytes. The management API receives MAC addresses in this form.
HBA_NAME Java::readMac(jobject mac)
{
    HBA_NAME address;
    readBytesWithGetter(mac, lookUpNameMembers(JavaValue::MAC).getByte, address.wwn);
    return address;
}

// Reads a WWPN, a WWNN or the address of a host from the first 8 bytes of the array.
HBA_NAME Java::readWwnFromBytes(jbyteArray bytes)
{
    HBA_NAME name;
    readBytes(bytes, name.wwn, sizeof name);
    return name;
}

PortAddress Java::readHostAndWwpn(jobject hostWwn, jobject portWwn)
{
    return {readWwn(hostWwn), readWwn(portWwn)};
}

PortAddress Java::readHostAndWwpn(jbyteArray host, jbyteArray port)
{
    return {readWwnFromBytes(host), readWwnFromBytes(port)};
}

void Java::setWwn(jobject wwn, HBA_NAME name)
{
    // Call the method setWwn() of the Java object. lookUpNameMembers() returns the id of this method.
    Method<void(ByteArray)>(lookUpNameMembers(JavaValue::WWN).set)(wwn, name);
}

// `address` contains the 6 bytes of the MAC address, followed by two zero bytes. Java receives all 8 bytes.
void Java::setMac(jobject mac, HBA_NAME address)
{
    Method<void(ByteArray)>(lookUpNameMembers(JavaValue::MAC).set)(mac, address);
}

// ---- IP addresses

using SetAddress = void(ByteArray, jint port, jint version);

const Java::AddressMembers& Java::lookUpAddressMembers()
{
    if (!m_cachedMembers.address.set.id) {
        const JavaClass type = lookUpClass("TcpIpInfo");
        m_cachedMembers.address = {type.lookUpMethodOrConstructor("getVersion", SIGNATURE_OF<jint()>),
                                   type.lookUpMethodOrConstructor("getIpAddrByte", SIGNATURE_OF<jbyte(jint)>),
                                   type.lookUpMethodOrConstructor("setTcpIpInfo", SIGNATURE_OF<SetAddress>)};
    }
    return m_cachedMembers.address;
}

RM_IP_INFO Java::readIpAddress(jobject tcpIpInfo)
{
    return readIpAddress(tcpIpInfo, Method<jint()>(lookUpAddressMembers().getVersion)(tcpIpInfo) != 0);
}

RM_IP_INFO Java::readIpAddress(jobject tcpIpInfo, bool isV6)
{
    RM_IP_INFO address{.flags = uint8_t(isV6 ? RM_IP_V6 : 0)};
    readBytesWithGetter(tcpIpInfo, lookUpAddressMembers().getByte, {address.address, addressLength(isV6)});
    return address;
}

void Java::setIpAddress(jobject tcpIpInfo, const RM_IP_INFO& address)
{
    const bool isV6 = address.flags & RM_IP_V6;
    uint8_t bytes[sizeof address.address] = {};
    std::copy_n(address.address, addressLength(isV6), bytes);
    Method<SetAddress>(lookUpAddressMembers().set)(tcpIpInfo, bytes, jint(address.port), jint(isV6));
}

// ---- Numbers

// Returns access to the number in a Java object of the class GenericInt.
IntHolder Java::wrapIntHolder(jobject genericInt)
{
    const JavaClass type = lookUpClass("GenericInt");
    IntHolder holder;
    holder.m_object = genericInt;
    holder.m_get = type.method<jint()>("getValue");
    holder.m_set = type.method<void(jint)>("setValue");
    throwIfNotInstance(genericInt, type.m_type);
    return holder;
}

jint IntHolder::get() const
{
    return m_get(m_object);
}

void IntHolder::set(Argument<jint> value) const
{
    m_set(m_object, value);
}

// ---- Lists

using Element = Object<"java/lang/Object">;

const JavaList& Java::lookUpListMembers()
{
    JavaList& list = m_cachedMembers.list;
    if (!list.m_java) {
        const JavaClass type = lookUpClass("java/util/ArrayList");
        type.throwIfFrontEndLacksConstructor();  // a VM without this constructor is not supported
        list.m_size = type.lookUpMethodOrConstructor("size", SIGNATURE_OF<jint()>);
        list.m_get = type.lookUpMethodOrConstructor("get", SIGNATURE_OF<Element(jint)>);
        list.m_insert = type.lookUpMethodOrConstructor("add", SIGNATURE_OF<void(jint, Element)>);
        list.m_append = type.lookUpMethodOrConstructor("add", SIGNATURE_OF<jboolean(Element)>);
        list.m_java = this;
    }
    return list;
}

// Returns access to the elements of an existing Java ArrayList.
JavaList Java::wrapList(jobject arrayList)
{
    JavaList list = lookUpListMembers();
    // m_size is the method size() of ArrayList. Its member `type` is the class ArrayList.
    throwIfNotInstance(arrayList, list.m_size.type);
    list.m_object = arrayList;
    return list;
}

jint JavaList::size() const
{
    return Method<jint()>(m_size)(m_object);
}

jobject JavaList::at(jint index) const
{
    const Method<Element(jint)> get(m_get);  // the method get() of ArrayList
    const jobject element = get(m_object, index);
    m_java->throwIfNull(element);
    return element;
}

void JavaList::insert(jint index, jobject element) const
{
    Method<void(jint, Element)>{m_insert}(m_object, index, element);
}

void JavaList::append(jobject element) const
{
    Method<jboolean(Element)>{m_append}(m_object, element);
}

// Calls `read` for each element. The scope releases the element afterwards, because the VM limits the number of
// references.
void JavaList::forEach(Callback<void(jobject)> read) const
{
    for (jint index = 0, count = size(); index < count; ++index)
        m_java->runInReferenceScope([&] { read(at(index)); });
}

// Creates an element for each index from 0 to `count` - 1, and inserts the elements at the start of the list. If `make`
// returns null, the index is skipped.
void JavaList::createAndInsertElements(size_t count, Callback<jobject(size_t)> make) const
{
    jint position = 0;
    for (size_t index = 0; index < count; ++index) {
        m_java->runInReferenceScope([&] {
            if (const jobject element = make(index)) {
                insert(position, element);
                ++position;
            }
        });
    }
}
