/*
 * Watches from each tower or base for the local player's hero, and tells the client which range
 * circle and button highlight to show. Update calls the search in every tick, but a building only
 * acts in its own share of them. It looks within the attack range first and then in a slightly
 * wider ring. Outside the tutorial, the hero found depends on whose client runs this, so the
 * result only feeds events; frame.Global changes only in the tutorial.
 */
using Velmora.Engine;

namespace Velmora.Sim;

// Shows the local player the range of enemy towers and palaces. In the tutorial, the local player's hero is the one in
// team 0.
public unsafe partial struct CharacterData
{
    /// <summary>Distance from the building's range at which the warning begins.</summary>
    const int WarningRing = 2;

    /// <summary>Looks for the local player's hero near this building, and notifies the client.</summary>
    public readonly void SearchPlayerInTowerBaseRange(Frame frame, EntityRef entity)
    {
        if (Type is not (UnitType.Tower or UnitType.Base)) return;
        var abilities = frame.Find<Abilities>(entity);
        // Spreads the searches of different buildings over the ticks: with an interval of 5, the
        // building with index 12 acts when Tick % 5 is 2.
        if (abilities == null || frame.Tick % abilities->ScheduleInterval != entity.Index % abilities->ScheduleInterval)
            return;
        if (IsDead)
        {
            // Dead buildings still get here, and the empty target with range 0 clears their
            // circle.
            frame.Events.ShowRangeCircle(entity, EntityRef.None, 0, nearRange: false, inRange: false,
                safeInRange: false);
            frame.Events.ShowPushTowerButtonHighlight(entity, false);
            return;
        }
        var attack = abilities->GetAbility(frame, AbilityType.Attack);
        if (attack == null || attack->Data.Field != AbilityData.AUTOABILITY) return;
        Fp range = attack->Data.AutoAbility.Range;
        var victim = attack->Data.AutoAbility.Target;

        var hero = FindPlayer(frame, entity, range);
        if (!hero.IsNone)
        {
            // A hero in range counts as safe while the building aims at something else.
            bool isAttacked = hero == victim;
            if (isAttacked && frame.IsTutorial)
                frame.CompleteStep(ref frame.Global.NoviceGuidance.LeaveTowerAttackRange, hero,
                    TutorialLesson.TowerAims);
            frame.Events.ShowRangeCircle(entity, hero, range, nearRange: false, inRange: true,
                safeInRange: !isAttacked);
            frame.Events.ShowPushTowerButtonHighlight(entity, true);
            return;
        }
        frame.Events.ShowPushTowerButtonHighlight(entity, false);
        // Nobody was found within the range, so a hit now is in the outer ring: with a range of 8,
        // between 8 and 10.
        hero = FindPlayer(frame, entity, range + WarningRing);
        // A target other than the hero keeps the building busy. The tutorial step waits until it
        // isn't.
        bool isBusy = !victim.IsNone && victim != hero;
        if (!hero.IsNone && !isBusy && frame.IsTutorial)
            frame.CompleteStep(ref frame.Global.NoviceGuidance.CarefulTower, hero, TutorialLesson.TowerNear);
        frame.Events.ShowRangeCircle(entity, hero, range, nearRange: !hero.IsNone, inRange: false,
            safeInRange: !hero.IsNone && isBusy);
    }

    readonly EntityRef FindPlayer(Frame frame, EntityRef entity, Fp range)
    {
        foreach (ref readonly var hit in Ability.FindAround(frame, entity, range))
        {
            var player = frame.Find<PlayerData>(hit.Entity);
            if (player == null || !Ability.ValidateTarget(frame, TeamID, BehaviorConditions.EnemyTeam, hit.Entity))
                continue;
            bool isLocal = frame.IsTutorial
                ? frame.Get<CharacterData>(hit.Entity).TeamID == 0 : frame.IsLocal(player->Player.Slot);
            if (isLocal) return hit.Entity;
        }
        return EntityRef.None;
    }
}
