using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Uses a dash that is ready, towards the foe's palace or home.</summary>
public sealed unsafe class Drift : BotAction
{
    /// <summary>Where it leads: "Farm" towards the foe's palace, "Retreat" home.</summary>
    public FindPlaceMode Mode = FindPlaceMode.Farm;

    public override void Update(Frame frame, EntityRef entity)
    {
        if (!frame.Has<CharacterData>(entity) || !frame.Has<Abilities>(entity) || !frame.Has<PlayerData>(entity) || !frame.Has<AiConfig>(entity)) return;
        for (var skill = AbilityType.Skill_1; skill <= AbilityType.Skill_3; skill++)
        {
            var ability = frame.Get<Abilities>(entity).GetAbility(frame, skill);
            if (ability == null || ability->Drift.Distance <= 0 || !ability->TimeControl.Enabled) continue;
            Fp range = ability->Data.Field == AbilityData.SKILLSHOT ? ability->Data.SkillShot.AttackRange : AIUtils.RangeOf(ability);
            ref var bot = ref frame.Get<AiConfig>(entity);
            bot.Input.Clear();
            AIUtils.Cast(ref bot.Input, skill, Direction(frame, entity) * range);
            return;
        }
    }

    FpVec2 Direction(Frame frame, EntityRef entity)
    {
        var place = frame.Get<Transform2D>(entity).Position;
        return Mode switch
        {
            FindPlaceMode.Farm => (frame.LanePaths.GetTowerPoint(Globals.FoesOf(frame.Get<CharacterData>(entity).TeamID), 0) - place).Normalized,
            FindPlaceMode.Retreat => (AIUtils.SpawnPoint(frame, entity) - place).Normalized,
            _ => FpVec2.Zero,
        };
    }
}
