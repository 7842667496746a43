using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Timer that counts down to 0, for abilities, the repeated objects of a dash, and equipment skills.</summary>
public partial struct CooldownBehavior
{
    /// <summary>Whether the cooldown is over.</summary>
    public readonly bool Enabled => Time <= 0;

    public void Update(Frame frame)
    {
        if (Time > 0) Time -= frame.DeltaTime;
    }

    public void Reset() => Time = Cooldown;

    /// <summary>
    /// Restarts the timer. Attack speed shortens the cooldown of basic attacks. Cooldown reduction shortens the
    /// cooldown of skills.
    /// </summary>
    /// <param name="warmup">whether to wait for <see cref="Warmup"/> instead of the cooldown</param>
    public void Reset(bool warmup, Fp reductionFactor, AbilityType type, in CharacterData unit)
    {
        if (!warmup && type.IsAttack)
        {
            Time = Fp.SafeDiv(1, 1 + reductionFactor) * Cooldown;
            return;
        }
        int level = unit.InputInfo.LevelOf(type);
        Fp duration = Cooldown;
        if (warmup) duration = Warmup;
        else if (level >= 0) duration = GetCd(level);
        Time = duration * (1 - reductionFactor);
    }

    /// <summary>Returns the cooldown at a skill level, before any reduction.</summary>
    public readonly Fp GetCd(Fp skillLevel) => Cooldown + AddPerLevel * (skillLevel - 1);
}
