using Velmora.Simulation;

namespace Velmora.Sim;

/// <summary>A skill charges the next basic attack within 5 seconds.</summary>
public unsafe partial struct Inventory
{
    const int ChargeTime = 5;

    public void UpdateStrikeHard(Frame frame, EntityRef owner)
    {
        Fp since = frame.Tick - frame.TicksOf(ChargeTime);
        if (StrikeHard.FrameNumber > since && CauseDamage is { IsEnabled: true, IsOrdinaryAttack: true })
        {
            var strike = TryInstantiateProjectile(frame, owner, CauseDamage.Target, StrikeHard.Prototype);
            var item = frame.Find<ItemData>(strike);
            if (item != null) item->SetDamage(frame, StrikeDamage(frame.Get<CharacterData>(owner)));
            Slow(frame, owner, TryInstantiateProjectile(frame, owner, CauseDamage.Target, StrikeHard.WarriorSpeedPrototype));
            Discharge();
        }
        if (StrikeHard.FrameNumber != 0 && StrikeHard.FrameNumber < since) Discharge();
    }

    void Discharge()
    {
        StrikeHard.Type = StrikeHardType.No;
        StrikeHard.FrameNumber = 0;
    }

    readonly Fp StrikeDamage(in CharacterData unit)
    {
        Fp physical = unit.BaseStats.PhysicalDamage.ModifiedValue, magic = unit.BaseStats.MagicDamage.ModifiedValue;
        return StrikeHard.Type switch
        {
            StrikeHardType.Warrior => -(20 * unit.Level + 160),
            StrikeHardType.Physics => (unit.BaseStats.BaseDamage.ModifiedValue + physical) * Fp.FromRaw(52429),
            StrikeHardType.Magic when StrikeHard.IsSmallPieces => magic * EquipRun.Third + physical * Fp.Half,
            StrikeHardType.Magic => magic * (Fp)0.7 + physical * EquipRun.Third,
            _ => 0,
        };
    }

    static void Slow(Frame frame, EntityRef owner, EntityRef curse)
    {
        var item = frame.Find<ItemData>(curse);
        if (item == null) return;
        Fp slow = IsRemoteHero(frame, owner) ? -(Fp)0.2 : -(Fp)0.3;
        foreach (ref var effect in frame.Open(item->Active))
            if (effect.Field == EffectData.STATS && effect.Stats.Type == StatsType.Speed) effect.Stats.Value = slow;
    }
}
