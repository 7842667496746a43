/*
 * Produces the player's input each time the session polls for it, as packed bits. Fight steers by
 * the verified frame, while inputCount paces detours, skill upgrades and attacks. Outside the game
 * phase, or without a hero, it returns 0 and the count stands still.
 */
using System.Runtime.CompilerServices;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Tools;

// A simple way to play, so that matches have scores: the player walks along the lane, attacks, and returns to the
// base when the hero is hurt.
sealed partial class PlayerWithoutWindow
{
    const int InputsPerAttack = 25, InputsPerSkillUpgrade = 300, InputsPerDetour = 120;

    /// <summary>
    /// Indexed by team ID: a healthy hero of team 0 heads for the second position, a hurt one for
    /// the first.
    /// </summary>
    static readonly FpVec2[] palaces = [new(-69, 5), new(39, 5)];

    int inputCount;
    FpVec2 detour;

    UInt128 Fight()
    {
        var frame = session!.Verified;
        if (Status != GamePlayStatus.Game) return 0;
        var hero = HeroMovementSystem.GetHeroEntity(frame, Slot);
        if (!frame.Has<CharacterData>(hero)) return 0;
        ref var unit = ref frame.Get<CharacterData>(hero);
        if (inputCount % InputsPerDetour == 0) detour = new(random.Next(-6, 7), random.Next(-12, 13));
        if (inputCount % InputsPerSkillUpgrade == 0)
            session.SendCommand(Slot, new OptionSkillCommand { LevelUpSkillId = random.Next(1, 4) });
        // Hurt means below a third of full health: of 1000, 333 counts as hurt, 334 doesn't.
        bool isHurt = unit.BaseStats.Health.Value * 3 < unit.BaseStats.Health.MaxValue;
        var offset = palaces[isHurt ? unit.TeamID : 1 - unit.TeamID] + detour - frame.Get<Transform2D>(hero).Position;
        var input = new Input { Direction = Input.ConvertDirectionSet(offset.Normalized) };
        if (inputCount % InputsPerAttack == 0)
        {
            var ability = (AbilityType)random.Next((int)AbilityType.Attack, (int)AbilityType.Skill_3 + 1);
            AIUtils.Cast(ref input, ability, offset.Normalized * 4);
        }
        inputCount++;
        return Unsafe.BitCast<Input, UInt128>(input);
    }
}
