using Velmora.Engine;

namespace Velmora.Sim;

// Makes minions stop while they fight, and walk on afterwards.
public unsafe partial struct CharacterData
{
    /// <summary>Whether the unit can't walk, or stands still to attack a target.</summary>
    internal readonly bool IsHalted(Frame frame, Abilities* abilities)
    {
        if (IsDead || PlayerState is PlayerState.Airborne or PlayerState.Stunned or PlayerState.Unmovable) return true;
        var attack = abilities == null ? null : abilities->GetAbility(frame, AbilityType.Attack);
        return attack != null && attack->BlockMovement && attack->HasAttackTarget(frame, out _);
    }

    /// <summary>Stops a minion that fights, or lets it walk on.</summary>
    public readonly void UpdateMinionsNavigationState(Frame frame, EntityRef entity)
    {
        if (Type != UnitType.Minion) return;
        var abilities = frame.Find<Abilities>(entity);
        var agent = frame.Find<NavMeshPathfinder>(entity);
        var controller = frame.Find<KCC>(entity);
        if (abilities == null || agent == null || controller == null) return;
        if (!IsHalted(frame, abilities))
        {
            if (!agent->IsActive) agent->SetTarget(frame, agent->Target);
            return;
        }
        controller->Stop(frame, entity);
        // This step has no direction, but pulls and pushes can move the unit.
        if (frame.Assets.Find(controller->Settings) is not { } settings) return;
        var movement = settings.ComputeRawMovement(frame, entity, FpVec2.Zero);
        settings.SteerAndMove(frame, entity, movement, BaseStats.Speed.ModifiedValue);
    }
}
