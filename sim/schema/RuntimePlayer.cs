using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// What a client tells of its player: who he is, which hero he takes, what his inherited gear adds.
/// Never change one that the frame holds: set a copy (<c>player with { … }</c>).
/// </summary>
public sealed record RuntimePlayer : IWire
{
    public AssetRefEntityPrototype HeroPrototype;
    public int TeamID;
    public int HeroIndex = -1;
    public bool ClickToMove;
    public bool AI;
    public bool Lock;
    public string? Nickname;
    public string? UserId;
    public string? HeroName;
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

    public void Serialize(BitStream stream)
    {
        stream.Serialize(ref HeroPrototype);
        stream.Serialize(ref Nickname);
        stream.Serialize(ref UserId);
        stream.Serialize(ref HeroName);
        stream.Serialize(ref TeamID);
        stream.Serialize(ref ClickToMove);
        stream.Serialize(ref AI);
        stream.Serialize(ref HeroIndex);
        stream.Serialize(ref Lock);
        stream.Serialize(ref AvatrUrl);
        stream.Serialize(ref IsConfirmStartGame);
        stream.Serialize(ref IsBanPick);
        stream.Serialize(ref BanPickTime);
        stream.Serialize(ref UnLockHero);
        stream.Serialize(ref MaxHealth);
        stream.Serialize(ref HealthRegen);
        stream.Serialize(ref PhysicalDamage);
        stream.Serialize(ref MagicDamage);
        stream.Serialize(ref PhysicalResistance);
        stream.Serialize(ref MagicResistance);
        stream.Serialize(ref Speed);
        stream.Serialize(ref AttackSpeedAddition);
        stream.Serialize(ref CDReduction);
        stream.Serialize(ref PhysicalPierceThrough);
        stream.Serialize(ref MagicPierceThrough);
        stream.Serialize(ref CriticalHitProbability);
        stream.Serialize(ref CriticalHitEffect);
        stream.Serialize(ref PhysicalBloodSucking);
        stream.Serialize(ref MagicBloodSucking);
    }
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
