using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// Settings of a match. The client that starts the match creates them, and all others get the same copy.
/// </summary>
[Wire]
public sealed partial class RuntimeConfig
{
    /// <summary>Seconds for hero selection.</summary>
    public const int ChoosingTime = 30;

    /// <summary>
    /// Match time in seconds until which stakes can be raised, and the extra time for raises that arrive late.
    /// </summary>
    public const int RaiseUntil = 30, RaiseGrace = 3;

    /// <summary>Amounts in tickets by which a stake can be raised.</summary>
    public static ReadOnlySpan<int> RaiseSteps => [100, 200, 500];

    /// <summary>Duration of a recall in seconds.</summary>
    public static Fp RecallTime => (Fp)5.5;

    /// <summary>Maximum cooldown reduction.</summary>
    public static Fp MaxCooldownReduction => (Fp)0.4;

    public int Seed;
    public AssetRefMap Map;
    public long SimulationConfig;
    public int TeamSize;
    public bool Playground;
    public Fp LobbyTime = 3;
    public AssetRefEntityPrototype Lvlup;
    public AssetRefEntityPrototype Recall;
    public bool IsSpawnMinion = true;
    public AssetRefShopInfo ShopInfo;
    public MatchModeType MatchModeType;
    public int MatchLevel;
    public GameNetMode GameNetMode;
    public bool IsFillAi;
    public Fp ConfirmTime = 30;
    public Fp PlayersCount = 1;
    public Fp AiPlayerCount;
    public bool IsClone;

    /// <summary>Number of matches that the player who started this one has played. New players get easy bots.</summary>
    public Fp TotalField;
    public string? LanguagesCode = "en";

    /// <summary>Prototypes of all heroes, by hero index, for players and bots.</summary>
    public AssetRefEntityPrototype[] BotPrototypes = [];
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
