using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Minions stand while they fight, and walk on when nobody is left.</summary>
public unsafe partial struct CharacterData
{
    /// <summary>The unit can't walk, or has somebody to strike where it stands.</summary>
    internal readonly bool IsHalted(Frame frame, Abilities* abilities)
    {
        if (IsDead || PlayerState is PlayerState.Airborne or PlayerState.Stunned) return true;
        var attack = abilities == null ? null : abilities->GetAbility(frame, AbilityType.Attack);
        return attack != null && attack->BlockMovement && attack->HasAttackTarget(frame, out _);
    }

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
        // One step without a wish: a push still moves the unit.
        if (frame.Assets.Find(controller->Settings) is not { } settings) return;
        var movement = settings.ComputeRawMovement(frame, entity, FpVec2.Zero);
        settings.SteerAndMove(frame, entity, movement, BaseStats.Speed.ModifiedValue);
    }
}
