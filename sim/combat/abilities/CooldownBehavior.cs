using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>A timer that counts down to 0: of an ability, a dash's repeated objects or an equipment skill.</summary>
public partial struct CooldownBehavior
{
    /// <summary>The cooldown is over.</summary>
    public readonly bool Enabled => Time <= 0;

    public void Update(Frame frame)
    {
        if (Time > 0) Time -= frame.DeltaTime;
    }

    public void Reset() => Time = Cooldown;

    /// <summary>Attack speed divides the cooldown of basic attacks, cooldown reduction is taken off that of skills.</summary>
    public void Reset(bool warmup, Fp reductionFactor, AbilityType type, in CharacterData unit)
    {
        if (!warmup && type.IsAttack)
        {
            Time = Fp.SafeDiv(1, 1 + reductionFactor) * Cooldown;
            return;
        }
        int level = unit.InputInfo.LevelOf(type);
        Time = (warmup ? Warmup : level < 0 ? Cooldown : GetCd(level)) * (1 - reductionFactor);
    }

    /// <summary>The cooldown at a level of the skill, before any reduction.</summary>
    public readonly Fp GetCd(Fp skillLevel) => Cooldown + AddPerLevel * (skillLevel - 1);
}
