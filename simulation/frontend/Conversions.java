import java.lang.reflect.Array;
import java.lang.reflect.Executable;
import java.nio.charset.StandardCharsets;
import java.util.ArrayList;
import java.util.Arrays;
import java.util.List;
import java.util.Map;
import java.util.function.IntFunction;
import java.util.function.LongFunction;
import java.util.stream.Collectors;
import java.util.stream.IntStream;

/**
 * Converts values, so that tests need not use the exact types of parameters. These conversions are possible:
 *
 * - between all types of numbers and booleans
 * - from a list to an array
 * - from a text to an array of bytes
 * - between a Wwn or Mac and an array of bytes
 */
final class Conversions {
    // Length of the arrays that createEmpty() creates. Most arrays of the front end contain an address of 8 bytes.
    private static final int DEFAULT_ARRAY_LENGTH = 8;
    private static final Map<Class<?>, LongFunction<Object>> WHOLE_NUMBERS = Map.of(boolean.class,
        n -> n != 0, byte.class, n -> (byte) n, char.class, n -> (char) n, int.class, n -> (int) n, long.class, n -> n);

    static boolean isPossible(Class<?> type, Object value)
    {
        if (type.isPrimitive())
            return isNumber(value);
        if (value == null || type.isInstance(value))
            return true;
        if (type == byte[].class && (value instanceof String || value instanceof Address))
            return true;
        return type.isArray() ? value instanceof List : Address.class.isAssignableFrom(type) && value instanceof byte[];
    }

    static Object convert(Class<?> type, Object value)
    {
        if (type.isPrimitive() && value == null)
            return convert(type, 0);
        if (!isPossible(type, value))
            throw new IllegalArgumentException(describe(value) + " is no " + type.getSimpleName());
        if (type == float.class)
            return toNumber(value).floatValue();
        if (type == double.class)
            return toNumber(value).doubleValue();
        if (type.isPrimitive())
            return WHOLE_NUMBERS.get(type).apply(toNumber(value).longValue());
        if (value == null || type.isInstance(value))
            return value;
        if (value instanceof String text)
            return text.getBytes(StandardCharsets.UTF_8);
        if (value instanceof Address address)
            return address.bytes().clone();
        if (value instanceof List<?> list)
            return createArray(
                type.getComponentType(), list.size(), i -> convert(type.getComponentType(), list.get(i)));
        return ((Address) createEmpty(type)).setBytes((byte[]) value);
    }

    /** Creates a zero, an array of zeros, or an object whose constructor receives such values. */
    static Object createEmpty(Class<?> type)
    {
        if (type.isPrimitive())
            return convert(type, 0);
        if (type.isArray())
            return createArray(
                type.getComponentType(), DEFAULT_ARRAY_LENGTH, i -> createEmpty(type.getComponentType()));
        if (type == ArrayList.class)
            return new StandInList<>();
        if (type == Long.class)
            return 0L;
        Executable constructor = Members.of(type).overloadsOf("<init>").get(0);
        for (Executable other : Members.of(type).overloadsOf("<init>")) {
            if (other.getParameterCount() == 0)
                constructor = other;
        }
        return Members.invoke(
            constructor, null, Arrays.stream(constructor.getParameterTypes()).map(Conversions::createEmpty).toArray());
    }

    /** Returns a copy of an array, and of all arrays that it contains. Returns all other values unchanged. */
    static Object copy(Object value)
    {
        if (value instanceof byte[] bytes)
            return bytes.clone();
        if (value == null || !value.getClass().isArray())
            return value;
        return createArray(value.getClass().getComponentType(), Array.getLength(value), i -> copy(Array.get(value, i)));
    }

    /** Returns the elements of a list or array, or the bytes of a Wwn or Mac. Returns null for all other values. */
    static List<?> elementsOf(Object value)
    {
        if (value instanceof List<?> list)
            return list;
        if (value instanceof Address address)
            return elementsOf(address.bytes());
        if (value == null || !value.getClass().isArray())
            return null;
        return IntStream.range(0, Array.getLength(value)).mapToObj(i -> Array.get(value, i)).toList();
    }

    /**
     * Compares two values, which can have different types. A byte is equal to both its signed and its unsigned value:
     * the byte 0xFF is equal to -1 and to 255. The same is true for an int.
     */
    static boolean areEqual(Object one, Object other)
    {
        if (isNumber(one) && isNumber(other))
            return areEqualNumbers(one, other) || areEqualNumbers(other, one);
        List<?> these = elementsOf(one), those = elementsOf(other);
        if (these != null && those != null)
            return these.size() == those.size()
                && IntStream.range(0, these.size()).allMatch(i -> areEqual(these.get(i), those.get(i)));
        if (one == null || other == null)
            return one == other;
        return describe(one).equals(describe(other));
    }

    static String describe(Object value)
    {
        if (value instanceof CharSequence)
            return "\"" + value + "\"";
        List<?> elements = value instanceof Address ? null : elementsOf(value);
        if (elements == null)
            return String.valueOf(value);
        return elements.stream().map(Conversions::describe).collect(Collectors.joining(", ", "[", "]"));
    }

    private static boolean areEqualNumbers(Object one, Object other)
    {
        if (one instanceof Float)
            return toNumber(one).floatValue() == toNumber(other).floatValue();
        if (one instanceof Double || other instanceof Double || other instanceof Float)
            return toNumber(one).doubleValue() == toNumber(other).doubleValue();
        long signed = toNumber(one).longValue(), unsigned = signed;
        if (one instanceof Byte)
            unsigned = signed & 0xFF;
        else if (one instanceof Integer)
            unsigned = signed & 0xFFFFFFFFL;
        return signed == toNumber(other).longValue() || unsigned == toNumber(other).longValue();
    }

    private static boolean isNumber(Object value)
    {
        return value instanceof Number || value instanceof Boolean || value instanceof Character;
    }

    private static Number toNumber(Object value)
    {
        if (value instanceof Boolean flag)
            return flag ? 1 : 0;
        return value instanceof Character letter ? Integer.valueOf(letter) : (Number) value;
    }

    private static Object createArray(Class<?> type, int length, IntFunction<Object> element)
    {
        Object array = Array.newInstance(type, length);
        for (int i = 0; i < length; ++i)
            Array.set(array, i, element.apply(i));
        return array;
    }
}
