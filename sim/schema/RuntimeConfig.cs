using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>The settings of one match. Whoever starts it makes them; every client gets this one copy.</summary>
[Wire]
public sealed partial class RuntimeConfig
{
    /// <summary>Seconds in which people choose their heroes.</summary>
    public const int ChoosingTime = 30;

    /// <summary>Seconds of play in which stakes are raised; what a player pays in the last of them arrives a little later.</summary>
    public const int RaiseUntil = 30, RaiseGrace = 3;

    /// <summary>By how many tickets a stake is raised at a time.</summary>
    public static ReadOnlySpan<int> RaiseSteps => [100, 200, 500];

    /// <summary>Seconds that the way home by magic takes.</summary>
    public static Fp RecallTime => (Fp)5.5;

    /// <summary>By so much cooldowns get shorter at most.</summary>
    public static Fp MostCooldownReduction => (Fp)0.4;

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

    /// <summary>Matches that the starter has played: newcomers meet easy bots.</summary>
    public Fp TotalField;
    public string? LanguagesCode = "en";

    /// <summary>The prototype of each hero, for people and bots alike; a hero's index is its place here.</summary>
    public AssetRefEntityPrototype[] BotPrototypes = [];
    public string?[] BotName = [];

    MatchMode? rules;

    /// <summary>What follows from the mode; tests play by rules that no mode has.</summary>
    public MatchMode Mode
    {
        get => rules ?? MatchMode.Of(MatchModeType);
        set => rules = value;
    }

    public byte[] ToByteArray() => BitStream.Write(this);

    public static RuntimeConfig FromByteArray(ReadOnlySpan<byte> bytes) => BitStream.Read(new RuntimeConfig(), bytes);
}
