import java.lang.reflect.Executable;
import java.lang.reflect.Method;
import java.lang.reflect.Modifier;
import java.nio.charset.StandardCharsets;
import java.util.Arrays;
import java.util.List;

/**
 * The methods that simulation/testing/Java.cpp calls. They all have the same signature, so one C++ function can call
 * all of them. The name of the parameter says which arguments the array contains.
 */
final class TestAccess {
    private static final RmApiJni BRIDGE = new RmApiJni();

    // ---- Native methods

    static Object callNative(Object[] nameAndArguments)
    {
        Object[] given = withoutFirst(nameAndArguments, 1);
        Executable method = Members.of(RmApiJni.class).findOverload((String) nameAndArguments[0], given);
        Object[] arguments = Members.convertArguments(method, given);
        return Calls.whileRecording(() -> {
            try {
                return Members.invoke(method, BRIDGE, arguments);
            } catch (UnsatisfiedLinkError libraryNotLoaded) {
                return Members.invoke(method, RmApiJni.load(), arguments);
            }
        });
    }

    static Object listNatives(Object[] none)
    {
        return Arrays.stream(RmApiJni.class.getDeclaredMethods())
            .filter(method -> Modifier.isNative(method.getModifiers()))
            .map(TestAccess::declarationOf)
            .toList();
    }

    static Object makeCallFail(Object[] memberAndNumber)
    {
        Calls.fail((String) memberAndNumber[0], ((Number) memberAndNumber[1]).intValue());
        return null;
    }

    static Object listCallsIntoJava(Object[] none) { return Calls.recordedCalls(); }

    // ---- Objects

    static Object createObject(Object[] nameAndArguments) throws ClassNotFoundException
    {
        String name = (String) nameAndArguments[0];
        String fullName = name;
        if (name.equals("ArrayList"))
            fullName = "java.util.ArrayList";
        else if (List.of("Object", "String", "StringBuffer").contains(name))
            fullName = "java.lang." + name;
        Class<?> type = Class.forName(fullName);
        Object[] arguments = withoutFirst(nameAndArguments, 1);
        if (arguments.length == 0)
            return Conversions.createEmpty(type);
        if (Address.class.isAssignableFrom(type))
            return Conversions.convert(type, arguments[0]);
        return Members.invoke(Members.of(type).findOverload("<init>", arguments), null, arguments);
    }

    static Object call(Object[] objectNameAndArguments)
    {
        Object object = objectNameAndArguments[0];
        Object[] arguments = withoutFirst(objectNameAndArguments, 2);
        Executable method = Members.of(object.getClass()).findOverload((String) objectNameAndArguments[1], arguments);
        return Members.invoke(method, object, arguments);
    }

    static Object value(Object[] objectAndName) { return firstObject(objectAndName).value((String) objectAndName[1]); }
    static Object calls(Object[] objectAndName) { return firstObject(objectAndName).calls((String) objectAndName[1]); }

    static Object set(Object[] objectNameAndValue)
    {
        firstObject(objectNameAndValue).set((String) objectNameAndValue[1], objectNameAndValue[2]);
        return null;
    }

    // ---- Values

    static Object createList(Object[] elements)
    {
        List<Object> list = new StandInList<>();
        list.addAll(Arrays.asList(elements));
        return list;
    }

    static Object size(Object[] list) { return elements(list[0]).size(); }
    static Object element(Object[] listAndIndex)
    {
        return elements(listAndIndex[0]).get(((Number) listAndIndex[1]).intValue());
    }

    static Object areEqual(Object[] both) { return Conversions.areEqual(both[0], both[1]); }
    static Object describe(Object[] value) { return Conversions.describe(value[0]); }
    static Object asLong(Object[] value) { return Conversions.convert(long.class, requireNotNull(value[0])); }
    static Object asDouble(Object[] value) { return Conversions.convert(double.class, requireNotNull(value[0])); }
    static Object asBytes(Object[] value) { return Conversions.convert(byte[].class, requireNotNull(value[0])); }

    static Object asText(Object[] value)
    {
        if (value[0] instanceof byte[] bytes)
            return new String(bytes, StandardCharsets.UTF_8);
        return requireNotNull(value[0]).toString();
    }

    private static List<Object> declarationOf(Method method)
    {
        return List.of(method.getName(), method.getReturnType().getSimpleName(),
            Arrays.stream(method.getParameters())
                .map(parameter -> List.of(parameter.getType().getSimpleName(), parameter.getName()))
                .toList());
    }

    private static Object[] withoutFirst(Object[] all, int count) { return Arrays.copyOfRange(all, count, all.length); }
    private static StandIn firstObject(Object[] all) { return (StandIn) requireNotNull(all[0]); }

    private static List<?> elements(Object value)
    {
        List<?> elements = Conversions.elementsOf(value);
        if (elements == null)
            throw new IllegalArgumentException(Conversions.describe(value) + " has no elements");
        return elements;
    }

    private static Object requireNotNull(Object value)
    {
        if (value == null)
            throw new IllegalArgumentException("the value is null");
        return value;
    }
}
