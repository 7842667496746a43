using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// The data that a client sends about its player: name and ID, hero, and the bonuses of the heirlooms. Never change a
/// record that the frame contains. Set a changed copy instead (<c>player with { … }</c>).
/// </summary>
[Wire]
public sealed partial record RuntimePlayer
{
    /// <summary>Prototype of the hero with its skin.</summary>
    public AssetRefEntityPrototype HeroPrototype;
    public string? Nickname;
    public string? UserId;
    public string? HeroName;
    public int TeamID;
    /// <summary>Unused.</summary>
    public bool ClickToMove;
    /// <summary>Whether the player is a bot.</summary>
    public bool AI;
    /// <summary>Index of the hero. -1: none yet.</summary>
    public int HeroIndex = -1;
    /// <summary>Whether the player's choice of a hero is final.</summary>
    public bool Lock;
    /// <summary>Address of the avatar. The name is misspelt: it should begin with "Avatar".</summary>
    public string? AvatrUrl;
    /// <summary>Whether the player has confirmed the match.</summary>
    public bool IsConfirmStartGame;
    /// <summary>Whether it is the player's turn to choose a hero.</summary>
    public bool IsBanPick;
    /// <summary>Seconds left of the player's turn.</summary>
    public Fp BanPickTime;
    /// <summary>Indices of the heroes that the player owns.</summary>
    public int[]? UnLockHero = [];

    // Total bonuses of the player's heirlooms. The hero gets an equal part of them with each level.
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

/// <summary>
/// The frame's copy of a player's record, or the record of a bot. The fields have the same
/// meaning as in <see cref="RuntimePlayer"/>.
/// </summary>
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
