using System.Runtime.CompilerServices;

namespace Velmora.Engine;

/// <summary>
/// Refers to an entity. The version distinguishes it from earlier entities with the same index. The default value
/// refers to none.
/// </summary>
public readonly record struct EntityRef(int Index, int Version)
{
    public static EntityRef None => default;

    public bool IsNone => Version == 0;

    public override string ToString() => IsNone ? "no entity" : $"entity {Index}.{Version}";
}

/// <summary>Refers to a player by slot. The default value refers to nobody.</summary>
public readonly record struct PlayerRef
{
    readonly int number;    // slot + 1, so that the default value refers to nobody

    PlayerRef(int number) => this.number = number;

    public static PlayerRef Of(int slot) => new(slot + 1);

    public bool IsNone => number == 0;

    /// <summary>The slot's index, or -1 for nobody.</summary>
    public int Slot => number - 1;

    public override string ToString() => IsNone ? "nobody" : $"player {Slot}";
}

/// <summary>Refers to an asset by ID; 0 = none.</summary>
public readonly record struct AssetRef<T>(long Id)
{
    public bool IsNone => Id == 0;

    public override string ToString() => $"Id: [{Id:X16}]";
}

[InlineArray(2)]
public struct Array2<T> { T first; }

[InlineArray(3)]
public struct Array3<T> { T first; }

[InlineArray(10)]
public struct Array10<T> { T first; }
