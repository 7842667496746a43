using Velmora.Engine;

namespace Velmora.Sim;

// Moves the hero by its player's input. If the hero is automatically walking to a target, it follows the input only
// after a moment, the grace time.
readonly unsafe ref partial struct Hero
{
    static readonly Fp RightAngle = Fp.FromRaw(102944);   // 90 degrees in radians, rounded up

    /// <summary>Distance to the target above which the hero turns back without a grace time.</summary>
    static readonly Fp TurnBackRange = (Fp)3.5;

    /// <summary>Maximum grace time in seconds if the player steers the hero away from its target.</summary>
    static readonly Fp TurnBackGrace = (Fp)0.2;

    /// <summary>Minimum grace time in seconds at a medium distance to the target.</summary>
    static readonly Fp ShortGrace = (Fp)0.25;

    /// <summary>The tutorial's lesson on walking ends when an enemy is within this distance.</summary>
    const int TutorialRange = 8;

    public void Steer(ref Input input)
    {
        // The order matters: IsMovementBlocked cuts animations short, so it must only be called if the hero wants to
        // move.
        bool isBlocked = input.Direction == 0 || Unit.IsDead || Abilities.IsMovementBlocked(frame, Entity)
            || Unit.PlayerState is PlayerState.Airborne or PlayerState.Stunned or PlayerState.Unmovable;
        if (isBlocked) input.Direction = 0;
        else Unit.IsBackToCity = false;

        if (input.Direction != 0)
        {
            if (Unit.TeamID == 0 && frame.IsTutorial && !frame.Global.NoviceGuidance.Move
                && HeroMovementSystem.IsEnemyExistRange(frame, Entity, Unit, TutorialRange))
                frame.CompleteStep(ref frame.Global.NoviceGuidance.Move, Entity, TutorialLesson.Attack);
            EndWalkToTarget(ref input);
        }

        bool isDrifting = Abilities.IsDrift(frame);
        bool isWalking = Abilities.IsPathFinding(frame, Entity);
        if (isDrifting && isWalking) Unit.IsBackToCity = false;
        var direction = input.direction;
        if (!isDrifting && !isWalking) Step(direction);

        Abilities.Direction = direction;
        if (direction == FpVec2.Zero) return;
        Abilities.MoveDirection = direction.X < 0 ? -1 : 1;
        frame.Get<KCC>(Entity).MaxSpeed = Unit.BaseStats.Speed.ModifiedValue;
    }

    /// <summary>Ticks between two checks whether the hero stands in an obstacle.</summary>
    const int StepOutInterval = 15;

    /// <summary>
    /// Moves the hero out of a tower or from behind a closed gate. The hero can get there by a jump, a knock-up or a
    /// pull.
    /// </summary>
    public void LeaveObstacle()
    {
        if ((frame.Tick + Entity.Index) % StepOutInterval != 0 || AIUtils.IsHelpless(Unit) || Abilities.IsDrift(frame))
            return;
        ref var place = ref frame.Get<Transform2D>(Entity).Position;
        var exit = frame.Navigation.Nearest(place);
        if (FpVec2.Distance(exit, place) > 1 && !MapControlSystem.IsBehindOpeningGate(frame, place)) place = exit;
    }

    /// <summary>Ends the hero's walk to its target after the grace time, and lets the input steer the hero.</summary>
    void EndWalkToTarget(ref Input input)
    {
        ref Fp grace = ref Abilities.EndOfPathFindingTime;
        if (!Abilities.IsPathFinding(frame, Entity))
        {
            grace = 0;
        }
        else
        {
            var offset = frame.Get<NavMeshPathfinder>(Entity).Target - frame.Get<Transform2D>(Entity).Position;
            Fp distance = offset.Length;
            if (grace <= 0) grace = ChooseGrace(distance);
            if (FpVec2.Angle(input.direction, offset) >= RightAngle)
            {
                if (distance > TurnBackRange) grace = 0;
                else if (grace > TurnBackGrace) grace = frame.Random.NextInclusive(0, TurnBackGrace);
            }
        }
        if (grace > 0) grace -= frame.DeltaTime;
        if (grace > 0)
        {
            input.Direction = 0;
            return;
        }
        Abilities.IsAutoAttack = false;
        Abilities.EndOfPathFinding(frame, Entity);
    }

    /// <summary>
    /// Returns the grace time: the seconds for which the hero keeps walking to its target against the player's input.
    /// </summary>
    Fp ChooseGrace(Fp distance)
    {
        if (distance < 5) return Fp.Half;
        return distance < 7 ? frame.Random.NextInclusive(ShortGrace, Fp.Half) : 0;
    }

    void Step(in FpVec2 direction)
    {
        ref var controller = ref frame.Get<KCC>(Entity);
        controller.MaxSpeed = Unit.BaseStats.Speed.ModifiedValue;
        var steering = frame.Find<NavMeshSteeringAgent>(Entity);
        if (steering != null && steering->Velocity != FpVec2.Zero)
        {
            steering->Velocity = FpVec2.Zero;   // the hero needs one tick to stop its walk to a target
            return;
        }
        if (frame.Assets.Find(controller.Settings) is not { } settings) return;
        var movement = settings.ComputeRawMovement(frame, Entity, direction);
        settings.SteerAndMove(frame, Entity, movement);
    }
}
