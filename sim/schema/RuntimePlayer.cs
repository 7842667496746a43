using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// What a client tells of its player: who he is, which hero he takes, what his inherited gear adds.
/// Never change one that the frame holds: set a copy (<c>player with { … }</c>).
/// </summary>
[Wire]
public sealed partial record RuntimePlayer
{
    public AssetRefEntityPrototype HeroPrototype;
    public string? Nickname;
    public string? UserId;
    public string? HeroName;
    public int TeamID;
    public bool ClickToMove;
    public bool AI;
    public int HeroIndex = -1;
    public bool Lock;
    public string? AvatrUrl;
    public bool IsConfirmStartGame;
    public bool IsBanPick;
    public Fp BanPickTime;
    public int[]? UnLockHero = [];
    public Fp MaxHealth;
    public Fp HealthRegen;
    public Fp PhysicalDamage;
    public Fp MagicDamage;
    public Fp PhysicalResistance;
    public Fp MagicResistance;
    public Fp Speed;
    public Fp AttackSpeedAddition;
    public Fp CDReduction;
    public Fp PhysicalPierceThrough;
    public Fp MagicPierceThrough;
    public Fp CriticalHitProbability;
    public Fp CriticalHitEffect;
    public Fp PhysicalBloodSucking;
    public Fp MagicBloodSucking;

    public byte[] ToByteArray() => BitStream.Write(this);

    public static RuntimePlayer FromByteArray(ReadOnlySpan<byte> bytes) => BitStream.Read(new RuntimePlayer(), bytes);
}

/// <summary>The frame's own copy of a player's record, and the record of a bot's seat.</summary>
[Record, State]
public partial struct RuntimePlayerData
{
    public int HeroIndex;
    public int TeamID;
    public bool AI;
    public bool ClickToMove;
    public bool IsBanPick;
    public bool Lock;
    public ListOf<int> UnLockHero;
    public AssetRefEntityPrototype HeroPrototype;
    public Fp BanPickTime;
    public QString64 HeroName;
    public QString64 Nickname;
    public QString64 UserId;
}
