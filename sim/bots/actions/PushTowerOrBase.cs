/*
 * Takes the first living enemy tower or base that FindAround yields within sight, and either walks
 * towards it or sets the input to attack it, so an update deals with one building at most.
 */
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Attacks the nearest enemy building.</summary>
public sealed unsafe class PushTowerOrBase : BotAction
{
    public override void Update(Frame frame, EntityRef entity)
    {
        if (!frame.Has<AiConfig>(entity) || !frame.Has<CharacterData>(entity) || !frame.Has<Abilities>(entity)) return;
        ref var bot = ref frame.Get<AiConfig>(entity);
        int team = frame.Get<CharacterData>(entity).TeamID;
        var attack = frame.Get<Abilities>(entity).GetAbility(frame, AbilityType.Attack);
        // The range stays 0 unless the basic attack is a skillshot, and then any distance above 0
        // makes the bot walk.
        Fp range = attack != null && attack->Data.Field == AbilityData.SKILLSHOT ? attack->Data.SkillShot.ViewRange : 0;
        foreach (ref readonly var hit in Ability.FindAround(frame, entity, AIUtils.Sight))
        {
            var building = frame.Find<CharacterData>(hit.Entity);
            if (building == null || building->IsDead || building->TeamID == team
                || building->Type is not (UnitType.Tower or UnitType.Base)) continue;
            var place = frame.Get<Transform2D>(hit.Entity).Position;
            // Cleared only after a match, so that the walk or attack starts from an empty input,
            // while a bot with no building in sight keeps its earlier input.
            bot.Input.Clear();
            if (FpVec2.Distance(place, frame.Get<Transform2D>(entity).Position) > range)
            {
                // Follow the path, because there may be a flower bed in between.
                AIUtils.Walk(frame, entity, ref bot, AIUtils.GetDirectionTo(frame, entity, place));
                return;
            }
            bot.Input.IsAttackTowerBase = 1;
            bot.Input.skillId = 4;
            return;
        }
    }
}
