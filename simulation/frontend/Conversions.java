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
 * Converts values to the types of parameters and return values. All types of numbers and booleans can be converted to
 * each other, a list to an array, a text to a byte array, and a Wwn or Mac to a byte array and back.
 */
final class Conversions {
    private static final int USUAL_LENGTH = 8;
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

    static Object to(Class<?> type, Object value)
    {
        if (type.isPrimitive() && value == null)
            return to(type, 0);
        if (!isPossible(type, value))
            throw new IllegalArgumentException(describe(value) + " is no " + type.getSimpleName());
        if (type == float.class)
            return number(value).floatValue();
        if (type == double.class)
            return number(value).doubleValue();
        if (type.isPrimitive())
            return WHOLE_NUMBERS.get(type).apply(number(value).longValue());
        if (value == null || type.isInstance(value))
            return value;
        if (value instanceof String text)
            return text.getBytes(StandardCharsets.UTF_8);
        if (value instanceof Address address)
            return address.bytes().clone();
        if (value instanceof List<?> list)
            return array(type.getComponentType(), list.size(), i -> to(type.getComponentType(), list.get(i)));
        return ((Address) empty(type)).holding((byte[]) value);
    }

    static Object empty(Class<?> type)
    {
        if (type.isPrimitive())
            return to(type, 0);
        if (type.isArray())
            return array(type.getComponentType(), USUAL_LENGTH, i -> empty(type.getComponentType()));
        if (type == ArrayList.class)
            return new StandInList<>();
        if (type == Long.class)
            return 0L;
        Executable constructor = Members.of(type).named("<init>").get(0);
        for (Executable other : Members.of(type).named("<init>"))
            constructor = other.getParameterCount() == 0 ? other : constructor;
        return Members.invoke(
            constructor, null, Arrays.stream(constructor.getParameterTypes()).map(Conversions::empty).toArray());
    }

    /** Returns a copy of an array, including the arrays in it. Returns all other values unchanged. */
    static Object copy(Object value)
    {
        if (value instanceof byte[] bytes)
            return bytes.clone();
        if (value == null || !value.getClass().isArray())
            return value;
        return array(value.getClass().getComponentType(), Array.getLength(value), i -> copy(Array.get(value, i)));
    }

    /** Returns the elements of a list or array, or the bytes of a Wwn or Mac. Returns null for all other values. */
    static List<?> elements(Object value)
    {
        if (value instanceof List<?> list)
            return list;
        if (value instanceof Address address)
            return elements(address.bytes());
        if (value == null || !value.getClass().isArray())
            return null;
        return IntStream.range(0, Array.getLength(value)).mapToObj(i -> Array.get(value, i)).toList();
    }

    /**
     * Compares two values. A negative byte or int is equal to two numbers: its signed and its unsigned value. So the
     * byte -1 is equal to -1 and to 255.
     */
    static boolean same(Object one, Object other)
    {
        if (isNumber(one) && isNumber(other))
            return sameNumber(one, other) || sameNumber(other, one);
        List<?> these = elements(one), those = elements(other);
        if (these != null && those != null)
            return these.size() == those.size()
                && IntStream.range(0, these.size()).allMatch(i -> same(these.get(i), those.get(i)));
        return one == null || other == null ? one == other : describe(one).equals(describe(other));
    }

    static String describe(Object value)
    {
        if (value instanceof CharSequence)
            return "\"" + value + "\"";
        List<?> elements = value instanceof Address ? null : elements(value);
        if (elements == null)
            return String.valueOf(value);
        return elements.stream().map(Conversions::describe).collect(Collectors.joining(", ", "[", "]"));
    }

    private static boolean sameNumber(Object one, Object other)
    {
        if (one instanceof Float)
            return number(one).floatValue() == number(other).floatValue();
        if (one instanceof Double || other instanceof Double || other instanceof Float)
            return number(one).doubleValue() == number(other).doubleValue();
        long whole = number(one).longValue();
        long unsigned = one instanceof Byte ? whole & 0xFF : one instanceof Integer ? whole & 0xFFFFFFFFL : whole;
        return whole == number(other).longValue() || unsigned == number(other).longValue();
    }

    private static boolean isNumber(Object value)
    {
        return value instanceof Number || value instanceof Boolean || value instanceof Character;
    }

    private static Number number(Object value)
    {
        if (value instanceof Boolean flag)
            return flag ? 1 : 0;
        return value instanceof Character letter ? Integer.valueOf(letter) : (Number) value;
    }

    private static Object array(Class<?> type, int length, IntFunction<Object> element)
    {
        Object array = Array.newInstance(type, length);
        for (int i = 0; i < length; ++i)
            Array.set(array, i, element.apply(i));
        return array;
    }
}
