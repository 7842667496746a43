using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Every piece of inherited gear. The match never reads it: clients add up what a player wears.</summary>
public sealed class InheritConfig : Asset
{
    public List<AssetRef<InheritInfoAsset>> InheritInfos = [];
}

public sealed class InheritInfoAsset : Asset
{
    /// <summary>Players keep it: it never changes.</summary>
    public int PieceId;

    /// <summary>Key of its name.</summary>
    public string Title = "";

    /// <summary>How rare it is.</summary>
    public InheritQuality Quality;

    /// <summary>Where it is worn; one of each.</summary>
    public InheritType Type;

    /// <summary>What it adds to a hero.</summary>
    public List<AttributeInfo> AttributeInfos = [];
}

/// <summary>One attribute of a piece: <see cref="Value"/> at level 1, and more with each further level.</summary>
public sealed class AttributeInfo
{
    /// <summary>What gains.</summary>
    public AttributeType Type;

    /// <summary>At level 1, and what each further level adds.</summary>
    public Fp Value, GrowthValue;

    /// <summary>What an upgrade would add: only set in the copies that the upgrade preview makes.</summary>
    [State] public Fp UpgradeableValue;

    public Fp At(int level) => Value + GrowthValue * (level - 1);
}
