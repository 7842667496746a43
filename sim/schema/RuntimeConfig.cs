using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// Settings of a match. The program that starts the match creates them, and sends them to all clients.
/// </summary>
[Wire]
public sealed partial class RuntimeConfig
{
    /// <summary>Seconds for hero selection.</summary>
    public const int ChoosingTime = 30;

    /// <summary>
    /// RaiseUntil: match time in seconds until which players can raise their stakes. RaiseGrace: additional seconds
    /// for commands that arrive late.
    /// </summary>
    public const int RaiseUntil = 30, RaiseGrace = 3;

    /// <summary>Amounts in tickets by which a stake can be raised.</summary>
    public static ReadOnlySpan<int> RaiseSteps => [100, 200, 500];

    /// <summary>Duration of a recall in seconds.</summary>
    public static Fp RecallTime => (Fp)5.5;

    /// <summary>Maximum cooldown reduction.</summary>
    public static Fp MaxCooldownReduction => (Fp)0.4;

    /// <summary>Seed of the random numbers.</summary>
    public int Seed;
    public AssetRefMap Map;
    /// <summary>Unused.</summary>
    public long SimulationConfig;
    /// <summary>Number of heroes per team.</summary>
    public int TeamSize;
    /// <summary>Whether the player can change the hero during the match, as in practice mode.</summary>
    public bool Playground;
    /// <summary>Seconds for hero selection.</summary>
    public Fp LobbyTime = 3;
    /// <summary>Object that appears when a hero reaches a new level.</summary>
    public AssetRefEntityPrototype Lvlup;
    /// <summary>Object that appears during a recall.</summary>
    public AssetRefEntityPrototype Recall;
    /// <summary>Whether minions appear.</summary>
    public bool IsSpawnMinion = true;
    public AssetRefShopInfo ShopInfo;
    public MatchModeType MatchModeType;
    /// <summary>
    /// Level of the match, which decides how strong the bots are in ranked matches, and which heroes they play in quick
    /// matches.
    /// </summary>
    public int MatchLevel;
    public GameNetMode GameNetMode;
    /// <summary>Whether bots fill the empty seats.</summary>
    public bool IsFillAi;
    /// <summary>Seconds in which players must confirm the match.</summary>
    public Fp ConfirmTime = 30;
    /// <summary>Number of seats for players and spectators.</summary>
    public Fp PlayersCount = 1;
    /// <summary>Number of these seats that were empty when the match was created.</summary>
    public Fp AiPlayerCount;
    /// <summary>Whether all heroes of a team are the same. This is called clone mode.</summary>
    public bool IsClone;

    /// <summary>
    /// Number of matches that the player who started this one has played. In matches that aren't ranked, it decides how
    /// strong the bots are.
    /// </summary>
    public Fp TotalField;
    /// <summary>Language of the bots' names, such as "zh-CN".</summary>
    public string? LanguagesCode = "en";

    /// <summary>Prototypes of all heroes, by hero index, for players and bots.</summary>
    public AssetRefEntityPrototype[] BotPrototypes = [];
    /// <summary>Names of all heroes, by hero index, for players and bots.</summary>
    public string?[] BotName = [];

    MatchMode? rules;

    /// <summary>Rules of the match mode. Tests can replace the rules.</summary>
    public MatchMode Mode
    {
        get => rules ?? MatchMode.Of(MatchModeType);
        set => rules = value;
    }

    public byte[] ToByteArray() => BitStream.Write(this);

    public static RuntimeConfig FromByteArray(ReadOnlySpan<byte> bytes) => BitStream.Read(new RuntimeConfig(), bytes);
}
