using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>State of the match that doesn't belong to an entity.</summary>
[Record, State]
public partial struct Globals
{
    /// <summary>The current phase of the match.</summary>
    public GamePlayStatus Status;
    /// <summary>Number of heroes that have been created.</summary>
    public int ActivePlayerCount;
    /// <summary>Heroes that the bots of team 0 have chosen, by seat. -1: none yet.</summary>
    public Array3<int> AiPlayersTeamAHeroIndex;
    /// <summary>Heroes that the bots of team 1 have chosen, by seat. -1: none yet.</summary>
    public Array3<int> AiPlayersTeamBHeroIndex;
    /// <summary>Number of players who have confirmed the match.</summary>
    public int ConfirmStartGameCount;

    /// <summary>Players who have declined the match, one bit per slot.</summary>
    public int RefusedBy;

    /// <summary>Number of heroes of team 0, which may vote on a surrender.</summary>
    public int PlayersTeamACount;
    /// <summary>Number of heroes of team 1, which may vote on a surrender.</summary>
    public int PlayersTeamBCount;
    /// <summary>Number of towers that team 0 still has.</summary>
    public int TowersTeam0;
    /// <summary>Number of towers that team 1 still has.</summary>
    public int TowersTeam1;
    /// <summary>Lane that gets no tank minions in the current round.</summary>
    public LaneType TankLaneType;
    /// <summary>Whether the bots of team 0 have locked their heroes, by seat.</summary>
    public Array3<bool> AiPlayersTeamALock;
    /// <summary>Whether the bots of team 1 have locked their heroes, by seat.</summary>
    public Array3<bool> AiPlayersTeamBLock;
    /// <summary>Whether the teams take turns to choose their heroes.</summary>
    public bool isBanPick;
    /// <summary>Bots that fill the empty seats of team 0.</summary>
    public ListOf<RuntimePlayerData> AIPlayersTeamA;
    /// <summary>Bots that fill the empty seats of team 1.</summary>
    public ListOf<RuntimePlayerData> AIPlayersTeamB;
    /// <summary>The latest record of each player, by slot.</summary>
    public MapOf<int, RuntimePlayerData> CallbackPlayers;
    /// <summary>Slots of the players whose turn to choose a hero is over.</summary>
    public ListOf<int> CompleteBanPickPlayer;
    /// <summary>Heroes that were chosen automatically, because a player's turn was over.</summary>
    public ListOf<int> HelpSelectedHeroIndexes;
    /// <summary>Players whose hero was locked automatically, by slot.</summary>
    public MapOf<int, RuntimePlayerData> LockedPlayers;
    /// <summary>Number of the current turn in hero selection, from 1 to 4.</summary>
    public Fp BanPickStep;
    /// <summary>Seconds left of the current turn.</summary>
    public Fp BanPickTime;
    /// <summary>Seconds for which the palace of team 0 takes half damage.</summary>
    public Fp BaseTeam0ProtectDuration;
    /// <summary>Seconds for which the palace of team 1 takes half damage.</summary>
    public Fp BaseTeam1ProtectDuration;
    /// <summary>Seconds after which bots change their heroes again during hero selection.</summary>
    public Fp ChangeAiHeroSelectRandomTime;
    /// <summary>Match time: seconds since play began. Before that, seconds since the current phase began.</summary>
    public Fp GameTime;
    /// <summary>Seconds for which the towers of team 0 take half damage.</summary>
    public Fp TowerTeam0ProtectDuration;
    /// <summary>Seconds for which the towers of team 1 take half damage.</summary>
    public Fp TowerTeam1ProtectDuration;
    /// <summary>Position of each team's last pin of the type Attack.</summary>
    public Array2<FpVec2> AttackLocations;
    /// <summary>
    /// Position of each team's last pin of the type Defend. Buildings under attack also set such pins.
    /// </summary>
    public Array2<FpVec2> DefendLocations;
    /// <summary>The last call for the bots of each team.</summary>
    public Array2<BotCall> Calls;
    /// <summary>Point between the two minions that have fought last.</summary>
    public FpVec2 FarmingCellCenter;
    /// <summary>Each player's input in the current tick, by slot.</summary>
    public Array10<Input> input;
    public NoviceGuidanceDate NoviceGuidance;
    public SurrenderData SurrenderDataTeam0;
    public SurrenderData SurrenderDataTeam1;
    /// <summary>Statistics of each team.</summary>
    public Array2<Score> TeamScores;
}

/// <summary>The last place to which a player has called the bots of the team.</summary>
[Record, State]
public partial struct BotCall
{
    /// <summary>Match time at which the call expires.</summary>
    public Fp Until;
    /// <summary>The place to which the bots should come.</summary>
    public FpVec2 Place;
}

/// <summary>A player's input in one tick.</summary>
[Record, State]
public partial struct Input
{
    /// <summary>Direction in which the player aims, encoded by <see cref="ConvertDirectionSet"/>.</summary>
    public byte AbilityDirection;
    /// <summary>Direction of the stick, encoded by <see cref="ConvertDirectionSet"/>.</summary>
    public byte Direction;
    /// <summary>1: the player holds the button that only attacks minions.</summary>
    public byte IsAttackMinion;
    /// <summary>1: the player holds the button that only attacks towers and palaces.</summary>
    public byte IsAttackTowerBase;
    /// <summary>The enemy hero that the player has chosen as the target: its player slot plus 1. 0: none.</summary>
    public byte LockHeroId;
    /// <summary>Ability that the player has stopped aiming, numbered as in <see cref="skillId"/>.</summary>
    public byte cancelSkillId;
    /// <summary>Ability that the player is aiming, numbered as in <see cref="skillId"/>.</summary>
    public byte curPressedSkillId;
    /// <summary>Ability to cast. 1 to 3: the skills, 4: the basic attack, 0: none.</summary>
    public byte skillId;
    /// <summary>Distance from the hero to the point at which the player aims.</summary>
    public Fp AbilityDistance;
}

/// <summary>A team's vote to surrender.</summary>
[Record, State]
public partial struct SurrenderData
{
    /// <summary>The team that votes. Nothing reads it.</summary>
    public int SurrenderTeam;
    /// <summary>Whether the vote is open.</summary>
    public bool IsSurrender;
    /// <summary>By seat: the number of the seat if it has voted, otherwise -1.</summary>
    public Array3<Fp> Players;
    /// <summary>Votes by seat. 1: agreed, 2: refused, -1: not voted yet.</summary>
    public Array3<Fp> Results;
    /// <summary>Match time in seconds at which the vote began.</summary>
    public Fp SurrenderTime;
}

/// <summary>
/// Steps of the tutorial that the player has completed. The name is misspelt: it should end in "Data".
/// </summary>
[Record, State]
public partial struct NoviceGuidanceDate
{
    /// <summary>Number of enemy minions that have died near the player's hero. Counting stops at 4.</summary>
    public int KillMinionCount;
    public bool Attack;
    /// <summary>Whether the hero has come close to the range of an enemy tower.</summary>
    public bool CarefulTower;
    /// <summary>Unused.</summary>
    public bool DestroyBase;
    public bool DestroyTower;
    public bool LearningSkill;
    /// <summary>Whether an enemy tower has attacked the hero.</summary>
    public bool LeaveTowerAttackRange;
    public bool Move;
    /// <summary>Unused.</summary>
    public bool MoveCamera;
    public bool PurchaseEquipment;
    public bool PurchaseEquipmentAgain;
    public bool ReleaseSkill;
    /// <summary>Unused.</summary>
    public bool ViewMatchInfo;
}

/// <summary>A quick message, free text or emoticon to display.</summary>
[Record, State]
public partial struct InputMessageData
{
    /// <summary>Number of the quick message or emoticon.</summary>
    public int Index;
    /// <summary>The recipients, as an <see cref="InputMessageTeamType"/>.</summary>
    public int TeamType;
    /// <summary>Type of the message, as an <see cref="InputMessageType"/>.</summary>
    public int Type;
    public bool IsEnabled;
    /// <summary>The text that the player has written, for free text.</summary>
    public QString64 Content;
}
