using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// Points on the map that the rules use, such as spawn points, lanes and towers. Also the teams' super minions.
/// </summary>
public sealed partial class LanePaths : Asset
{
    /// <summary>Match time in seconds at which the paths for attacks from behind open.</summary>
    public Fp OpenGankTime = 180;

    /// <summary>Match time in seconds at which the hidden paths open.</summary>
    public Fp OpenSecretTime = 60;

    /// <summary>Distance by which all columns begin further left than FirstColumn says.</summary>
    public Fp MinDetectionRadius = 1;

    [Unread] public int gridSize = 4;
    [Unread] public int cellSize = 8;

    /// <summary>Towers of each team, without its palace.</summary>
    public int TowerCount = 2;

    /// <summary>Data of each team, by team number.</summary>
    [State] public MapSide[] Sides = [];

    /// <summary>Goals of neutral units, by column.</summary>
    public FpVec2[] CellTargetsNPCs = [];

    /// <summary>
    /// The garden is divided into columns. FirstColumn: x at which the first column begins. ColumnWidth: width of each
    /// column.
    /// </summary>
    public Fp FirstColumn = -55, ColumnWidth = 10;

    /// <summary>
    /// y at which minions pass a tower that still stands. UpTowerY: on the upper lane. DownTowerY: on the lower lane.
    /// </summary>
    public Fp UpTowerY = 5, DownTowerY = 5;
}

/// <summary>A team's points on the map.</summary>
public sealed class MapSide
{
    /// <summary>Spawn points of the heroes, by seat.</summary>
    public FpVec2[] SpawnPoints = [];

    /// <summary>Positions of the palace and then the towers, from home to the front.</summary>
    public FpVec2[] TowerPoints = [];

    /// <summary>
    /// Goals of minions, by column counted from home. CellTargetsUp: on the upper lane. CellTargetsDown: on the lower
    /// lane.
    /// </summary>
    public FpVec2[] CellTargetsUp = [], CellTargetsDown = [];

    /// <summary>
    /// Minions that the team spawns once the enemy's last tower has fallen, in place of its usual minions.
    /// </summary>
    public AssetRefEntityPrototype[] SuperMinions = [];

    public FpVec2[] GetCellTargets(LaneType lane) => lane == LaneType.Down ? CellTargetsDown : CellTargetsUp;
}

/// <summary>The shop of a match.</summary>
public sealed partial class ShopInfo : Asset
{
    /// <summary>All equipment on offer.</summary>
    public List<AssetRefCommodityInfo> ShopInfos = [];

    CommodityInfo?[]? commoditiesByIndex;

    /// <summary>
    /// Returns a piece of equipment. Uses a table, because it is called for every piece in every tick.
    /// </summary>
    public CommodityInfo? GetCommodityInfo(Frame frame, int index)
    {
        commoditiesByIndex ??= CreateIndex(frame);
        return (uint)index < (uint)commoditiesByIndex.Length ? commoditiesByIndex[index] : null;
    }

    CommodityInfo?[] CreateIndex(Frame frame)
    {
        CommodityInfo[] infos = [.. ShopInfos.Select(reference => frame.Assets.Find(reference)).OfType<CommodityInfo>()
            .Where(static info => info.Index >= 0)];
        var table = new CommodityInfo?[infos.Select(static info => info.Index).DefaultIfEmpty().Max() + 1];
        foreach (var info in infos) table[info.Index] ??= info;
        return table;
    }
}

/// <summary>A piece of equipment in the shop.</summary>
public sealed partial class CommodityInfo : Asset
{
    /// <summary>Number of the piece of equipment.</summary>
    [State] public int Index = -1;

    /// <summary>Name in the shop.</summary>
    public new string Name = "";

    /// <summary>Price in gold, including the parts.</summary>
    public int Price;

    /// <summary>Description for the shop. A backslash separates the lines.</summary>
    [State] public string Detailed = "";
    [State] public CommodityType Type = CommodityType.Defense;

    /// <summary>Numbers of the equipment that this piece can be upgraded to, separated by commas.</summary>
    [Unread] public string ComposableIndexs = "";

    /// <summary>Numbers of the parts of this piece, separated by commas.</summary>
    [Unread] public string SynthesisIndex = "";

    /// <summary>Numbers of the parts of this piece.</summary>
    public List<int> SynthesisIndexs = [];

    /// <summary>Stat bonuses for the hero.</summary>
    public List<CommodityData> Datas = [];

    /// <summary>Skills of the equipment. Data files name them as in equipment/skills.json.</summary>
    public List<EquipSkill> EquipSkills = [];
}

/// <summary>A stat bonus of a piece of equipment.</summary>
public struct CommodityData
{
    /// <summary>Stat to change.</summary>
    public StatsType ValueType;

    /// <summary>Bonus to the stat. For physical and magic attack, it is a negative number.</summary>
    public Fp Value;
}

/// <summary>A skill of a piece of equipment.</summary>
[State]
public sealed partial class EquipSkill
{
    /// <summary>Number that all variants of the skill share.</summary>
    public int SkillId;
    /// <summary>Whether only one of the hero's skills with the same number works.</summary>
    public bool IsUnique;

    /// <summary>Whether this is the weaker variant, which cheaper equipment has.</summary>
    public bool IsSmallPieces;
    public EquipSkillName EquipSkillName;
    /// <summary>Cooldown of the skill.</summary>
    public CooldownBehavior Cd;
    public EquipSkillTriggerType TriggerType;
    /// <summary>Objects that the skill spawns.</summary>
    public List<AssetRefEntityPrototype> Projectiles = [];
}

/// <summary>Damage that bots expect from each hero.</summary>
public sealed partial class AiHeroConfig : Asset
{
    /// <summary>Expected damage of each hero.</summary>
    public Hero[] Heros = [];

    public struct Hero
    {
        public string Name;
        public Fp DamageAttack, DamageSkill1, DamageSkill2, DamageSkill3;
    }
}

/// <summary>Identifies a hero, whichever skin it wears.</summary>
public sealed class PlayerInfo : Asset
{
    public string Nickname = "";
    public string HeroName = "";
}

/// <summary>Empty. Only the unused field <see cref="MinionAI.Info"/> has this type.</summary>
public sealed class MinionInfo : Asset;

/// <summary>Empty. Only the unused field <see cref="TowerData.Info"/> has this type.</summary>
public sealed class TowerInfo : Asset;

/// <summary>A sound. Match rules only know its name.</summary>
public sealed class AudioPlaybackData : Asset;

public sealed partial class AIBlackboardInitializer : Asset;
