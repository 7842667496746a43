using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>What the rules know of the map beside its ground: spawn points, lanes, towers, super minions.</summary>
public sealed partial class LanePaths : Asset
{
    /// <summary>Seconds until the ways open on which one comes from behind.</summary>
    public Fp OpenGankTime = 180;

    /// <summary>Seconds until the hidden ways open.</summary>
    public Fp OpenSecretTime = 60;

    /// <summary>So far before its edge a column begins to count.</summary>
    public Fp MinDetectionRadius = 1;

    [Unread] public int gridSize = 4;
    [Unread] public int cellSize = 8;

    /// <summary>Towers of each team, without its palace.</summary>
    public int TowerCount = 2;

    /// <summary>By the numbers of the teams.</summary>
    [State] public MapSide[] Sides = [];

    /// <summary>Where those walk who belong to neither team, by columns.</summary>
    public FpVec2[] CellTargetsNPCs = [];

    /// <summary>The garden is counted in columns, from this x on and so wide.</summary>
    public Fp FirstColumn = -55, ColumnWidth = 10;

    /// <summary>At this y minions pass by a tower that stands, on the upper and on the lower lane.</summary>
    public Fp UpTowerY = 5, DownTowerY = 5;
}

/// <summary>What a team has of the map.</summary>
public sealed class MapSide
{
    /// <summary>Where its heroes begin, by their seats.</summary>
    public FpVec2[] SpawnPoints = [];

    /// <summary>Its palace, and then its towers, from home to the front.</summary>
    public FpVec2[] TowerPoints = [];

    /// <summary>Where its minions walk from each column, counted from home.</summary>
    public FpVec2[] CellTargetsUp = [], CellTargetsDown = [];

    /// <summary>Its waves once the foes' last tower has fallen.</summary>
    public AssetRefEntityPrototype[] SuperMinions = [];

    public FpVec2[] Targets(LaneType lane) => lane == LaneType.Down ? CellTargetsDown : CellTargetsUp;
}

public sealed partial class ShopInfo : Asset
{
    public List<AssetRefCommodityInfo> ShopInfos = [];

    CommodityInfo?[]? byIndex;

    /// <summary>Looked up for every piece of every hero in every tick. Of two with the same index the first counts.</summary>
    public CommodityInfo? GetCommodityInfo(Frame frame, int index)
    {
        byIndex ??= ByIndex(frame);
        return (uint)index < (uint)byIndex.Length ? byIndex[index] : null;
    }

    CommodityInfo?[] ByIndex(Frame frame)
    {
        CommodityInfo[] all = [.. ShopInfos.Select(reference => frame.Assets.Find(reference)).OfType<CommodityInfo>().Where(static info => info.Index >= 0)];
        var found = new CommodityInfo?[all.Select(static info => info.Index).DefaultIfEmpty().Max() + 1];
        foreach (var info in all) found[info.Index] ??= info;
        return found;
    }
}

/// <summary>A piece of equipment as the shop sells it.</summary>
public sealed partial class CommodityInfo : Asset
{
    [State] public int Index = -1;

    /// <summary>As the shop calls it.</summary>
    public new string Name = "";

    /// <summary>Coins, with the pieces that it is built from.</summary>
    public int Price;

    [State] public string Detailed = "";
    [State] public CommodityType Type = CommodityType.Defense;

    /// <summary>What it can become: numbers of pieces, with commas.</summary>
    [Unread] public string ComposableIndexs = "";

    /// <summary>What it is built from, the same way.</summary>
    [Unread] public string SynthesisIndex = "";

    /// <summary>The pieces that it is built from.</summary>
    public List<int> SynthesisIndexs = [];

    /// <summary>What it adds to the stats of who carries it.</summary>
    public List<CommodityData> Datas = [];

    /// <summary>Its skills, by their names in equipment/skills.json.</summary>
    public List<EquipSkill> EquipSkills = [];
}

public struct CommodityData
{
    /// <summary>The stat.</summary>
    public StatsType ValueType;

    /// <summary>What it gains; attack and magic are negative.</summary>
    public Fp Value;
}

[State]
public sealed partial class EquipSkill
{
    public int SkillId;
    public bool IsUnique;

    /// <summary>The weaker form that a cheaper piece carries.</summary>
    public bool IsSmallPieces;
    public EquipSkillName EquipSkillName;
    public CooldownBehavior Cd;
    public EquipSkillTriggerType TriggerType;
    public List<AssetRefEntityPrototype> Projectiles = [];
}

/// <summary>How hard each hero hits, as bots judge it.</summary>
public sealed partial class AiHeroConfig : Asset
{
    public Hero[] Heros = [];

    public struct Hero
    {
        public string Name;
        public Fp DamageAttack, DamageSkill1, DamageSkill2, DamageSkill3;
    }
}

public sealed class PlayerInfo : Asset
{
    public string Nickname = "";
    public string HeroName = "";
}

public sealed class MinionInfo : Asset;

public sealed class TowerInfo : Asset;

public sealed class AudioPlaybackData : Asset;

public sealed partial class AIBlackboardInitializer : Asset;
