using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// All heirlooms. Match rules don't read them, because clients add up the bonuses of the heirlooms that a player wears.
/// </summary>
public sealed class InheritConfig : Asset
{
    public List<AssetRef<InheritInfoAsset>> InheritInfos = [];
}

/// <summary>An heirloom.</summary>
public sealed class InheritInfoAsset : Asset
{
    /// <summary>Number of the heirloom. It must never change, because players own heirlooms by their number.</summary>
    public int PieceId;

    /// <summary>Key of the heirloom's name in the texts.</summary>
    public string Title = "";

    /// <summary>Rarity of the heirloom.</summary>
    public InheritQuality Quality;

    /// <summary>Slot in which the heirloom is worn. A slot has space for one heirloom.</summary>
    public InheritType Type;

    /// <summary>Attributes that the heirloom adds to a hero.</summary>
    public List<AttributeInfo> AttributeInfos = [];
}

/// <summary>An attribute that an heirloom increases.</summary>
public sealed class AttributeInfo
{
    /// <summary>Attribute to increase.</summary>
    public AttributeType Type;

    /// <summary>Value: bonus at level 1. GrowthValue: bonus added with each further level.</summary>
    public Fp Value, GrowthValue;

    /// <summary>The bonus that an upgrade would add. Only set in the copies for the upgrade preview.</summary>
    [State] public Fp UpgradeableValue;

    public Fp GetValueAt(int level) => Value + GrowthValue * (level - 1);
}
