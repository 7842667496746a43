using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>State of the match that doesn't belong to an entity.</summary>
[Record, State]
public partial struct Globals
{
    public GamePlayStatus Status;
    public int ActivePlayerCount;
    public Array3<int> AiPlayersTeamAHeroIndex;
    public Array3<int> AiPlayersTeamBHeroIndex;
    public int ConfirmStartGameCount;

    /// <summary>Players who have declined the match, one bit per slot.</summary>
    public int RefusedBy;

    public int PlayersTeamACount;
    public int PlayersTeamBCount;
    public int TowersTeam0;
    public int TowersTeam1;
    public LaneType TankLaneType;
    public Array3<bool> AiPlayersTeamALock;
    public Array3<bool> AiPlayersTeamBLock;
    public bool isBanPick;
    public ListOf<RuntimePlayerData> AIPlayersTeamA;
    public ListOf<RuntimePlayerData> AIPlayersTeamB;
    public MapOf<int, RuntimePlayerData> CallbackPlayers;
    public ListOf<int> CompleteBanPickPlayer;
    public ListOf<int> HelpSelectedHeroIndexes;
    public MapOf<int, RuntimePlayerData> LockedPlayers;
    public Fp BanPickStep;
    public Fp BanPickTime;
    public Fp BaseTeam0ProtectDuration;
    public Fp BaseTeam1ProtectDuration;
    public Fp ChangeAiHeroSelectRandomTime;
    public Fp GameTime;
    public Fp TowerTeam0ProtectDuration;
    public Fp TowerTeam1ProtectDuration;
    public Array2<FpVec2> AttackLocations;
    public Array2<FpVec2> DefendLocations;
    public Array2<BotCall> Calls;
    public FpVec2 FarmingCellCenter;
    public Array10<Input> input;
    public NoviceGuidanceDate NoviceGuidance;
    public SurrenderData SurrenderDataTeam0;
    public SurrenderData SurrenderDataTeam1;
    public Array2<Score> TeamScores;
}

/// <summary>The last place to which a player has called the bots of the team.</summary>
[Record, State]
public partial struct BotCall
{
    /// <summary>Match time at which the call expires.</summary>
    public Fp Until;
    public FpVec2 Place;
}

/// <summary>A player's input in one tick.</summary>
[Record, State]
public partial struct Input
{
    public byte AbilityDirection;
    public byte Direction;
    public byte IsAttackMinion;
    public byte IsAttackTowerBase;
    public byte LockHeroId;
    public byte cancelSkillId;
    public byte curPressedSkillId;
    public byte skillId;
    public Fp AbilityDistance;
}

/// <summary>A team's vote to surrender.</summary>
[Record, State]
public partial struct SurrenderData
{
    public int SurrenderTeam;
    public bool IsSurrender;
    public Array3<Fp> Players;
    public Array3<Fp> Results;
    public Fp SurrenderTime;
}

/// <summary>Progress of the tutorial. The name is misspelt ("Date" for "Data"), but others rely on it.</summary>
[Record, State]
public partial struct NoviceGuidanceDate
{
    public int KillMinionCount;
    public bool Attack;
    public bool CarefulTower;
    public bool DestroyBase;
    public bool DestroyTower;
    public bool LearningSkill;
    public bool LeaveTowerAttackRange;
    public bool Move;
    public bool MoveCamera;
    public bool PurchaseEquipment;
    public bool PurchaseEquipmentAgain;
    public bool ReleaseSkill;
    public bool ViewMatchInfo;
}

/// <summary>A quick message, free text or emoticon to display.</summary>
[Record, State]
public partial struct InputMessageData
{
    public int Index;
    public int TeamType;
    public int Type;
    public bool IsEnabled;
    public QString64 Content;
}
