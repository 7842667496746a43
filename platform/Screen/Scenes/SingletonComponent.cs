using Velmora.Running;

namespace Velmora.Screen.Scenes;

/// <summary>
/// Gives access to a component of which a running game has only one:
/// <code>
/// static readonly SingletonComponent&lt;Shop&gt; shop = new();
/// public static Shop? Instance { get => shop.Value; private set => shop.Value = value; }     // set in Shop.OnCreate
/// </code>
/// </summary>
public sealed class SingletonComponent<T> where T : Component
{
    readonly PerGame<T?> current = new();

    /// <summary>The newest component, or null if it has ended.</summary>
    public T? Value
    {
        get => current.Value;
        set
        {
            current.Value = value;
            if (value != null) value.Ended += () => { if (current.Value == value) current.Value = null; };
        }
    }
}
