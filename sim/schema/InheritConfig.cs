using Velmora.Simulation;

namespace Velmora.Sim;

/// <summary>Every piece of inherited gear. The match never reads it: clients add up what a player wears.</summary>
public sealed class InheritConfig : Asset
{
    public List<AssetRef<InheritInfoAsset>> InheritInfos = [];
}

public sealed class InheritInfoAsset : Asset
{
    public int PieceId;
    public string Title = "";
    public InheritQuality Quality;
    public InheritType Type;
    public List<AttributeInfo> AttributeInfos = [];
}

/// <summary>One attribute of a piece: <see cref="Value"/> at level 1, and more with each further level.</summary>
public sealed class AttributeInfo
{
    public AttributeType Type;
    public Fp Value, GrowthValue;

    /// <summary>What an upgrade would add: only set in the copies that the upgrade preview makes.</summary>
    public Fp UpgradeableValue;

    public Fp At(int level) => Value + GrowthValue * (level - 1);
}
