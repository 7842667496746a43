/*
 * Turns parsed data into objects by reflection. Fill matches each name in the data with a public
 * field or property of the target, and CreateValue converts the value to that member's type. The
 * two are recursive: lists go through MakeArray, which converts element by element, and nested
 * objects come back to Fill. Mistakes go to the reader and the code then carries on, so one pass
 * can report several. A value that can't be converted becomes null and isn't assigned, so the
 * member keeps what it had.
 */
using System.Collections;
using System.Globalization;
using System.Numerics;
using System.Reflection;
using System.Text.Json;

namespace Velmora.Engine;

/// <summary>Fills the fields of class instances from data. For records, use <see cref="Shape.Fill"/>.</summary>
public static class AssetFill
{
    const BindingFlags Public = BindingFlags.Public | BindingFlags.Instance;

    /// <param name="skippedNames">field names that the caller reads itself, so they aren't reported as unknown</param>
    public static T Fill<T>(IDataReader reader, T target, DataNode data,
        params ReadOnlySpan<string> skippedNames) where T : class
    {
        if (!data.IsObject) reader.ReportError(data, $"a {target.GetType().Name} is written {{ … }}");
        // Nested calls pass the target as a plain object, so T says nothing about its members;
        // only the runtime type does.
        var type = target.GetType();
        foreach (var (name, value) in data.Fields)
        {
            if (skippedNames.Contains(name)) continue;
            // A field that fails IsSetting is treated like an unknown name and reported, unless a
            // settable property matches.
            if (type.GetField(name, Public) is { } field && IsSetting(field))
                Set(value, field.FieldType, newValue => field.SetValue(target, newValue));
            else if (type.GetProperty(name, Public) is { SetMethod.IsPublic: true } property)
                Set(value, property.PropertyType, newValue => property.SetValue(target, newValue));
            else
                reader.ReportError(value, $"{type.Name} has no \"{name}\"; "
                    + $"it has {string.Join(", ", NamesOf(type).Union([.. skippedNames]).Order())}");
        }
        return target;

        void Set(DataNode value, Type type, Action<object> set)
        {
            if (CreateValue(reader, type, value) is { } newValue) set(newValue);
        }
    }

    /// <summary>Whether data may set the field. State and unread fields can't be set.</summary>
    public static bool IsSetting(FieldInfo field) =>
        !field.IsDefined(typeof(StateAttribute)) && !field.IsDefined(typeof(UnreadAttribute))
            && !field.DeclaringType!.IsDefined(typeof(StateAttribute));

    /// <summary>
    /// Applies the same conditions as Fill, so the error message offers only names that Fill would
    /// accept.
    /// </summary>
    static IEnumerable<string> NamesOf(Type type) =>
        type.GetFields(Public).Where(IsSetting).Select(f => f.Name)
            .Concat(type.GetProperties(Public).Where(p => p.SetMethod is { IsPublic: true }).Select(p => p.Name));

    /// <summary>Returns a value of the given type, or null after reporting an error.</summary>
    static object? CreateValue(IDataReader reader, Type type, DataNode data)
    {
        if (type == typeof(string) && data.IsText) return data.Text;
        // A number such as 1.5, or one too large for an int, fails to parse here, matches no later
        // case and is reported at the end.
        if (type == typeof(int) && data.IsNumber
            && int.TryParse(data.Text, NumberStyles.AllowLeadingSign, CultureInfo.InvariantCulture, out int number))
            return number;
        if (type == typeof(Fp) && data.IsNumber) return Fp.Parse(data.Text);
        if (type == typeof(float) && data.IsNumber) return float.Parse(data.Text, CultureInfo.InvariantCulture);
        if (type == typeof(Vector2) && data.IsList
            && data.Items is [{ IsNumber: true } vectorX, { IsNumber: true } vectorY])
            return new Vector2(float.Parse(vectorX.Text, CultureInfo.InvariantCulture),
                float.Parse(vectorY.Text, CultureInfo.InvariantCulture));
        // "or" joins the two kinds within the pattern, so the type check applies to both.
        if (type == typeof(bool) && data.Kind is JsonTokenType.True or JsonTokenType.False)
            return data.Kind == JsonTokenType.True;
        if (type == typeof(FpVec2) && data.IsList && data.Items is [{ IsNumber: true } x, { IsNumber: true } y])
            return new FpVec2(Fp.Parse(x.Text), Fp.Parse(y.Text));
        if (type.IsEnum && data.IsText)
        {
            // IsDefined accepts only an exact name. Enum.Parse alone would also take "1" or a
            // comma-separated list.
            if (Enum.IsDefined(type, data.Text)) return Enum.Parse(type, data.Text);
            reader.ReportError(data,
                $"{type.Name} has no \"{data.Text}\"; it has {string.Join(", ", Enum.GetNames(type))}");
            // Returns here because falling through would report the same value twice.
            return null;
        }
        if (type.IsGenericType && type.GetGenericTypeDefinition() == typeof(AssetRef<>) && data.IsText)
            return Activator.CreateInstance(type, reader.Resolve(data.Text, type.GenericTypeArguments[0], data));
        if (type.IsArray && data.IsList) return MakeArray(reader, type.GetElementType()!, data);
        if (type.IsGenericType && type.GetGenericTypeDefinition() == typeof(List<>) && data.IsList)
            return Activator.CreateInstance(type, MakeArray(reader, type.GenericTypeArguments[0], data));
        if (type.IsGenericType && type.GetGenericTypeDefinition() == typeof(Dictionary<,>) && data.IsObject)
        {
            // Field names become the keys, so the key type must accept a string. Entries that fail
            // to convert are left out.
            var dictionary = (IDictionary)Activator.CreateInstance(type)!;
            foreach (var (name, value) in data.Fields)
                if (CreateValue(reader, type.GenericTypeArguments[1], value) is { } entry) dictionary[name] = entry;
            return dictionary;
        }
        // Builds a new object, which needs a public parameterless constructor. It replaces the
        // member's old object, so fields missing in the data get the class's defaults.
        if (type.IsClass && type != typeof(string) && data.IsObject)
            return Fill(reader, Activator.CreateInstance(type)!, data);
        reader.ReportError(data, $"expected {Describe(type)}");
        return null;
    }

    static string Describe(Type type)
    {
        if (type == typeof(string)) return "a text";
        if (type == typeof(int)) return "a whole number";
        if (type == typeof(Fp) || type == typeof(float)) return "a number";
        if (type == typeof(bool)) return "true or false";
        if (type == typeof(FpVec2) || type == typeof(Vector2)) return "[x, y]";
        return type.IsArray ? "a list" : $"a {type.Name}";
    }

    /// <summary>
    /// The return type matters to the List case: Activator would spread an object[] over several
    /// constructor arguments, but passes an Array as one.
    /// </summary>
    static Array MakeArray(IDataReader reader, Type element, DataNode data)
    {
        // Failed elements are dropped and later ones move up: [1, "x", 3] read as int gives [1,
        // 3].
        var items = data.Items.Select(item => CreateValue(reader, element, item)).OfType<object>().ToArray();
        // The array needs the exact element type, because reflection can't store an object[] in an
        // int[] field; CopyTo unboxes the items.
        var array = Array.CreateInstance(element, items.Length);
        items.CopyTo(array, 0);
        return array;
    }
}
