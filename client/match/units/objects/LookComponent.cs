using System.Text.Json;
using System.Text.Json.Serialization;
using System.Text.Json.Serialization.Metadata;
using Velmora.Screen.Puppets;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// Behaviour of an effect besides its clips. The drawing's JSON file names the component and fills its public
/// fields. Views are reused, so reset all state in <see cref="Begin"/>.
/// </summary>
public abstract class LookComponent : Component
{
    static readonly IReadOnlyDictionary<string, Type> types =
        typeof(LookComponent).Assembly.GetTypes().Where(t => t.IsSubclassOf(typeof(LookComponent)) && !t.IsAbstract)
            .ToDictionary(t => t.Name);

    static readonly JsonSerializerOptions jsonOptions = new()
    {
        IncludeFields = true, UnmappedMemberHandling = JsonUnmappedMemberHandling.Disallow,
        Converters = { new JsonStringEnumConverter() },
        TypeInfoResolver = new DefaultJsonTypeInfoResolver { Modifiers = { RemoveNonFields } },
    };

    /// <summary>Data files set public fields, but not properties such as the node of a component.</summary>
    static void RemoveNonFields(JsonTypeInfo type)
    {
        for (int i = type.Properties.Count - 1; i >= 0; i--)
            if (type.Properties[i].AttributeProvider is not System.Reflection.FieldInfo) type.Properties.RemoveAt(i);
    }

    protected PooledEntityView View => (PooledEntityView)Node;

    /// <summary>Creates the components of a drawing. Invalid components are logged and left out.</summary>
    public static IEnumerable<LookComponent> CreateFor(Puppet puppet)
    {
        foreach (var (name, fields) in puppet.Components)
            if (Create(puppet, name, fields) is { } component) yield return component;
    }

    static LookComponent? Create(Puppet puppet, string name, JsonElement fields)
    {
        if (!types.TryGetValue(name, out var type))
        {
            string knownNames = string.Join(", ", types.Keys.Order());
            Log.Error($"{puppet.Name}.json: unknown component {name}; known are {knownNames}");
            return null;
        }
        try
        {
            return (LookComponent?)fields.Deserialize(type, jsonOptions);
        }
        catch (JsonException e)
        {
            Log.Error($"{puppet.Name}.json: {name}: {e.Message}");
            return null;
        }
    }

    /// <summary>
    /// Name of an additional drawing that this component shows; null for none. This drawing is prepared in advance.
    /// </summary>
    public virtual string? ExtraDrawing => null;

    protected override void OnCreate()
    {
        View.Bound += Begin;
        View.Unbound += End;
    }

    /// <summary>Called when the view has got its object.</summary>
    protected virtual void Begin() { }

    /// <summary>Called when the object has disappeared. The view then plays its closing clip.</summary>
    protected virtual void End() { }

    private protected unsafe ItemData* Item => View.Frame == null ? null : View.Frame.Find<ItemData>(View.Entity);
}
