using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// The data that a client sends about its player: name and ID, hero, and the bonuses of the heirlooms. Never change a
/// record that the frame holds, but set a copy (<c>player with { … }</c>).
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
    /// <summary>Address of the avatar. The name is misspelt, but others rely on it.</summary>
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

/// <summary>The frame's copy of a player's record, or the record of a bot.</summary>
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
