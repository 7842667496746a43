using Velmora.Simulation;

namespace Velmora.Sim;

/// <summary>What the rules know of the map beside its ground: spawn points, lanes, towers, super minions.</summary>
public sealed partial class LanePaths : Asset
{
    public Fp OpenGankTime = 180;
    public Fp OpenSecretTime = 60;
    public Fp MinDetectionRadius = 1;
    public int gridSize = 4;
    public int cellSize = 8;
    public int TowerCount = 2;

    /// <summary>By the numbers of the teams.</summary>
    public MapSide[] Sides = [];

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

    Dictionary<int, CommodityInfo>? byIndex;

    /// <summary>Looked up for every piece of every hero in every tick. Of two with the same index the first counts.</summary>
    public CommodityInfo? GetCommodityInfo(Frame frame, int index)
    {
        if (byIndex == null)
        {
            var found = new Dictionary<int, CommodityInfo>();
            foreach (var reference in ShopInfos)
                if (frame.Assets.Find(reference) is { } info) found.TryAdd(info.Index, info);
            byIndex = found;
        }
        return byIndex.GetValueOrDefault(index);
    }
}

/// <summary>A piece of equipment as the shop sells it.</summary>
public sealed partial class CommodityInfo : Asset
{
    public int Index = -1;
    public new string Name = "";
    public int Price;
    public string Detailed = "";
    public CommodityType Type = CommodityType.Defense;
    public string ComposableIndexs = "";
    public string SynthesisIndex = "";

    /// <summary>The pieces that it is built from.</summary>
    public List<int> SynthesisIndexs = [];
    public List<CommodityData> Datas = [];
    public List<EquipSkill> EquipSkills = [];
}

public struct CommodityData
{
    public StatsType ValueType;
    public Fp Value;
}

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
