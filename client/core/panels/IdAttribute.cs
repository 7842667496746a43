using System.Reflection;

namespace Velmora.Client.Core;

/// <summary>
/// This field holds the widget that has its name as an id in the table, or the one named here; an array holds all of that name.
/// Panels find theirs before their first step.
/// </summary>
[AttributeUsage(AttributeTargets.Field)]
public sealed class IdAttribute(string? id = null) : Attribute
{
    const BindingFlags Own = BindingFlags.Instance | BindingFlags.Public | BindingFlags.NonPublic | BindingFlags.DeclaredOnly;

    static readonly MethodInfo findAll = typeof(Node).GetMethod(nameof(Node.FindAll))!;

    /// <summary>Fills the fields of an owner with widgets in or below a node. One that is missing is named, with its table.</summary>
    public static void Bind(object owner, Node node)
    {
        for (var type = owner.GetType(); type != null; type = type.BaseType)
            foreach (var field in type.GetFields(Own))
                if (field.GetCustomAttribute<IdAttribute>() is { } wanted) field.SetValue(owner, wanted.Find(node, field));
    }

    object Find(Node node, FieldInfo field)
    {
        string name = id ?? field.Name;
        // A panel that lacks one is better not there than half there: it may lie over the screen and not go away.
        var found = node.Seek(name) ?? throw new KeyNotFoundException($"{node.Table} has no widget \"{name}\"");
        if (field.FieldType.GetElementType() is { } kind)
        {
            var all = (System.Collections.IEnumerable)findAll.MakeGenericMethod(kind).Invoke(node, [name])!;
            return all.GetType().GetMethod("ToArray")!.Invoke(all, null)!;
        }
        return field.FieldType.IsInstanceOfType(found)
            ? found : throw new InvalidCastException($"{node.Table}: \"{name}\" is no {field.FieldType.Name}, as {field.DeclaringType!.Name} expects");
    }
}
