/*
 * Checks that the simulation limits a cast whose requested distance is far too long. All heroes
 * and skills take turns in one frame: each round replaces the entities with a caster and an
 * opponent 85 units apart, holds the cast for a few ticks, then looks at how far the caster moved
 * and whether the opponent lost health. Breaches are collected and asserted together, so one
 * failure lists each hero and skill concerned.
 */
using System.Runtime.CompilerServices;
using Velmora.Engine;

namespace Velmora.Sim.Tests;

public class SkillRangeTests
{
    const byte Right = 136;     // as Input encodes this direction

    /// <summary>
    /// With a modified client, each of the game's heroes casts at an enemy on the other side of the map.
    /// </summary>
    [Theory]
    [InlineData(85)]
    [InlineData(1L << 36)]
    public void Skill_range_limits_the_distance_that_a_client_asks_for(long distance)
    {
        var content = GameContent.Content;
        using var frame = content.NewMatch(content.NewConfig()).FirstFrame();
        frame.Disable<LobbySystem>();
        frame.Enable<GameplaySystems>();
        frame.Global.Status = GamePlayStatus.Game;
        var input = new TickInput();
        var violations = new List<string>();
        foreach (var hero in content.Heroes)
            for (byte skill = 1; skill <= 3; skill++)
            {
                // The frame is shared by all rounds, so objects left from the last cast could
                // otherwise affect this one.
                foreach (var entity in frame.All()) frame.Destroy(entity);
                EntityRef caster = Spawn(hero, 0, new(-45, 5)), opponent = Spawn(content.Heroes[0], 1, new(40, 5));
                ref var unit = ref frame.Get<CharacterData>(caster);
                unit.InputInfo.Skill1Level = unit.InputInfo.Skill2Level = unit.InputInfo.Skill3Level = 1;
                Fp health = frame.Get<CharacterData>(opponent).BaseStats.Health.Value;
                // The shift turns whole units into raw fixed-point form, so 85 asks for exactly
                // the gap from x -45 to x 40.
                var castInput = new Input
                {
                    skillId = skill, AbilityDirection = Right, AbilityDistance = Fp.FromRaw(distance << Fp.Bits)
                };
                for (int tick = 0; tick < 150; tick++)
                {
                    // The skill is held for six ticks and then released. BitCast throws unless
                    // Input is exactly as large as UInt128, 16 bytes.
                    input.Slots[0].Input = tick is >= 5 and <= 10 ? Unsafe.BitCast<Input, UInt128>(castInput) : 0;
                    frame.Step(input, verified: true);
                }
                // The caster starts at x -45, so standing still gives 0 and a move to the left
                // gives a negative number, which passes.
                Fp distanceMoved = frame.Get<Transform2D>(caster).Position.X + 45;
                if (distanceMoved > 14 || frame.Get<CharacterData>(opponent).BaseStats.Health.Value < health)
                    violations.Add($"{hero.Folder} with skill {skill}, moved {distanceMoved}");
            }
        Assert.Empty(violations);

        EntityRef Spawn(HeroInfo hero, int slot, FpVec2 place)
        {
            var entity = frame.Create(hero.Prototype);
            frame.Remove<AiConfig>(entity);
            frame.Remove<HFSMAgent>(entity);
            frame.Get<PlayerData>(entity).Player = PlayerRef.Of(slot);
            frame.Get<Transform2D>(entity).Position = place;
            frame.Get<CharacterData>(entity).TeamID = slot;
            return entity;
        }
    }
}
