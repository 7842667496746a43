using System.Runtime.CompilerServices;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Tools;

/// <summary>
/// Plays a hero without simulating the match: walks from one palace to the other and back, attacks, and uses skills.
/// </summary>
sealed class BlindFighter(int hero)
{
    const int TicksPerWay = 40 * RelayPackets.TicksPerSecond, TicksPerSkill = 30 * RelayPackets.TicksPerSecond;
    const int InputsPerAttack = 4, AimDistance = 4, Skills = 3;

    /// <summary>How far the hero walks sideways at most, relative to the way forward.</summary>
    static readonly Fp maxDetour = (Fp)0.5;

    readonly Random random = new();
    int learnedSkills;

    /// <summary>The hero, and the confirmation that the player is ready.</summary>
    public PlayerChoice Choice => new() { HeroIndex = hero, Lock = true, IsConfirmStartGame = true };

    public UInt128 CreateInput(int tick)
    {
        int side = tick / TicksPerWay % 2 == 0 ? 1 : -1;
        var direction = new FpVec2(side, maxDetour * random.Next(-1, 2)).Normalized;
        var input = new Input { Direction = Input.ConvertDirectionSet(direction) };
        if (random.Next(InputsPerAttack) == 0)
        {
            var ability = (AbilityType)random.Next((int)AbilityType.Attack, (int)AbilityType.Skill_3 + 1);
            AIUtils.Cast(ref input, ability, direction * AimDistance);
        }
        return Unsafe.BitCast<Input, UInt128>(input);
    }

    /// <returns>the command that learns or improves a skill; null if it isn't time yet</returns>
    public OptionSkillCommand? LearnSkill(int tick)
    {
        if (tick < learnedSkills * TicksPerSkill) return null;
        learnedSkills++;
        return new() { LevelUpSkillId = learnedSkills % Skills + 1 };
    }
}
