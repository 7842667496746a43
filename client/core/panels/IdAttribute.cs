using System.Reflection;

namespace Velmora.Client.Core;

/// <summary>
/// Binds a field to the widget with the given ID. Without an ID, the name of the field is used. An array receives all
/// widgets with that ID. The fields of a panel are set before its OnCreate runs.
/// </summary>
[AttributeUsage(AttributeTargets.Field)]
public sealed class IdAttribute(string? id = null) : Attribute
{
    const BindingFlags DeclaredFields =
        BindingFlags.Instance | BindingFlags.Public | BindingFlags.NonPublic | BindingFlags.DeclaredOnly;

    static readonly MethodInfo findAll = typeof(Node).GetMethod(nameof(Node.FindAll))!;

    /// <summary>
    /// Fills the fields of an object with widgets from this node and its descendants. Throws if a widget is missing.
    /// </summary>
    public static void Bind(object owner, Node node)
    {
        for (var type = owner.GetType(); type != null; type = type.BaseType)
            foreach (var field in type.GetFields(DeclaredFields))
                if (field.GetCustomAttribute<IdAttribute>() is { } attribute)
                    field.SetValue(owner, attribute.Find(node, field));
    }

    object Find(Node node, FieldInfo field)
    {
        string name = id ?? field.Name;
        // Throw at once: a panel without one of its widgets might cover the screen and never close.
        var widget = node.FindOrNull(name)
            ?? throw new KeyNotFoundException($"{node.SourceFile} has no widget \"{name}\"");
        if (field.FieldType.GetElementType() is { } elementType)
        {
            var widgets = (System.Collections.IEnumerable)findAll.MakeGenericMethod(elementType).Invoke(node, [name])!;
            return widgets.GetType().GetMethod("ToArray")!.Invoke(widgets, null)!;
        }
        if (field.FieldType.IsInstanceOfType(widget)) return widget;
        throw new InvalidCastException($"{node.SourceFile}: \"{name}\" must be a {field.FieldType.Name}, "
            + $"as {field.DeclaringType!.Name} declares it");
    }
}
