using Velmora.Screen.Motion;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>How a unit's drawing reacts to events.</summary>
public sealed unsafe partial class AnimationSystem
{
    /// <summary>
    /// Minimum and maximum angle, in degrees, between the direction that a hero faces and the aim, for which attacks
    /// have separate clips: just above 45 and just below 135.
    /// </summary>
    static readonly Fp minSteepAngle = Fp.FromRaw(2949121), maxSteepAngle = Fp.FromRaw(8847359);

    /// <summary>Seconds for which a tower collapses before dust appears, and the radius of the dust.</summary>
    const float CollapseTime = .75f, DustRadius = 3.2f;

    internal const float DustScale = DustRadius * World.PixelsPerUnit / PooledEntityView.AreaRadius;

    /// <summary>
    /// The clouds of dust, which appear from bottom to top: seconds between two clouds, offset to the side, size and
    /// spacing.
    /// </summary>
    const float NextCloudDelay = .05f, CloudOffset = .7f, CloudSize = 2.2f, CloudSpacing = .8f;
    const int CloudCount = 6;

    static readonly Random random = Random.Shared;

    internal static void Subscribe(UnitEvents events)
    {
        events.Route<AnimationSystem, EventStrike>(e => e.Target, (component, e) => component.OnStrike(e.Type));
        events.Route<AnimationSystem, EventStunned>(e => e.Target,
            (component, e) => component.OnStunned(e.StunnedTime));
        events.Route<AnimationSystem, EventHideHeroImage>(e => e.Owner,
            (component, e) => component.OnHideHeroImage(e.IsHide));
        events.Route<AnimationSystem, EventCharacterState>(e => e.Owner, (component, e) =>
        {
            // The match removes minions and creatures in the next tick, too early for ReadDeath.
            if (component.neverRespawns) component.SetDead(e.IsDead, e.Type);
        });
        events.Route<AnimationSystem, EventAbilityTriggered>(e => e.Owner,
            (component, e) => component.OnAbilityTriggered(e));
        events.Route<AnimationSystem, EventAbilityTriggeredPre>(e => e.Owner,
            (component, e) => component.OnAbilityTriggeredPre(e.Type, e.AnimationTime));
        events.Route<AnimationSystem, EventPlayCompositeAnimation>(e => e.Owner,
            (component, e) => component.OnPlayCompositeAnimation(e));
        events.RouteToAll<AnimationSystem, EventGameEnded>((component, e) => component.OnGameEnded(e.VictoriousTeam));
    }

    // ---- hits

    void OnStrike(StrikeEffectType type)
    {
        EndStrike();
        if (type == StrikeEffectType.Vibration)
            App.Tweens.Run(this, .5f, t => View.Stretch = Vector2.Lerp(new(1.25f, .75f), Vector2.One, t),
                Ease.OutElastic);
        else
            App.Tweens.Run(this, 1.2f, t => View.Rotation = Swing(t * 3 % 1) * 10 * MathF.PI / 180, Ease.Linear);
    }

    /// <summary>Ends the animation of the last strike.</summary>
    void EndStrike()
    {
        App.Tweens.Kill(this);
        View.Rotation = 0;
        View.Stretch = Vector2.One;
    }

    /// <summary>Swings to one side, to the other and back, in 0.1, 0.2 and 0.1 s.</summary>
    static float Swing(float t) => t switch
    {
        < .25f => t * 4,
        < .75f => 2 - t * 4,
        _ => t * 4 - 4,
    };

    void OnStunned(Fp time)
    {
        if (Clip.ClipName == "airborne") Clip.Play("idle");
        Clip.IsPaused = true;
        isStunned = true;
        animationTime = time;
        ShowHeroImage();
    }

    void OnHideHeroImage(bool mustHide)
    {
        if (isDead || isAirborne || isStunned || mustHide == isHide) return;
        Clip.Alpha = mustHide ? 0 : 1;
        isHide = mustHide;
    }

    // ---- attacks and skills

    void OnAbilityTriggered(in EventAbilityTriggered e)
    {
        if (isDead) return;
        if (View.Rotation != 0) EndStrike();
        reductionFactor = e.ReductionFactor;
        if (View.Frame is not { } frame) return;
        if (InterruptsAttack(frame, e.Type)) animationTime = 0;
        var data = frame.Find<CharacterData>(View.Entity);
        bool isSecondForm = data != null && data->IsSecondForm;
        switch (e.Type)
        {
            case AbilityType.None: animationTime = e.AnimationTime; break;
            case AbilityType.Move when IsContains("move"):
                animationTime = 0;                      // lets the clip interrupt any other
                PlayAnim("move", 0, false);
                animationTime = e.AnimationTime;        // also if the clip was already playing
                break;
            case AbilityType.Move or AbilityType.Killing or AbilityType.Assist: break;
            case AbilityType.Skill_1: PlaySkill1(frame, e); break;
            default: PlayAnim(ClipOf(e.Type, isSecondForm, e.FireDirection), e.AnimationTime, false); break;
        }
        isPlayPreAnim = false;
    }

    /// <summary>Returns whether an ability can be used during another one, and therefore interrupts its clip.</summary>
    bool InterruptsAttack(Frame frame, AbilityType type)
    {
        var abilities = frame.Find<Abilities>(View.Entity);
        var ability = abilities == null ? null : abilities->GetAbility(frame, type);
        return ability != null && ability->IsFree;
    }

    string ClipOf(AbilityType type, bool isSecondForm, FpVec2 aim) => type switch
    {
        AbilityType.Attack => AttackClip(isSecondForm, aim),
        AbilityType.Skill_2 => IsContains("skill_2") ? PickSteepClip("skill_2", "_60", "_-60", aim) : "Skill_2",
        AbilityType.Skill_3 => PickAvailableClip("skill_3", "Skill_3"),
        AbilityType.Attack_Strengthen => isSecondForm && IsContains("skill_3_loop_attack")
            ? "skill_3_loop_attack" : PickAvailableClip("attack_strengthen", "attack"),
        AbilityType.Skill_1_Strengthen => isSecondForm && IsContains("skill_3_loop_skill_1")
            ? "skill_3_loop_skill_1" : "skill_1_attack",
        AbilityType.Skill_2_Strengthen => isSecondForm && IsContains("skill_3_loop_skill_2")
            ? "skill_3_loop_skill_2" : "skill_2_attack",
        _ => "skill_3_attack",
    };

    string AttackClip(bool isSecondForm, FpVec2 aim)
    {
        if (isSecondForm && IsContains("skill_3_loop_attack")) return "skill_3_loop_attack";
        if (IsContains("attack") && IsContains("attack_2")) return PickRandomClip("attack_2", "attack");
        return PickSteepClip("attack", "60", "-60", aim);
    }

    string PickAvailableClip(string name, string fallback) => IsContains(name) ? name : fallback;
    static string PickRandomClip(string name, string otherName) => random.NextSingle() > .5f ? name : otherName;

    /// <summary>Returns the clip of an attack or skill. Some have separate clips for aiming up and down.</summary>
    string PickSteepClip(string name, string upSuffix, string downSuffix, FpVec2 aim)
    {
        if (!IsContains(name + upSuffix)) return name;
        Fp angle = FpVec2.Angle(new(View.FaceRight ? 1 : -1, 0), aim) * FpMath.Rad2Deg;
        if (angle < minSteepAngle || angle > maxSteepAngle) return name;
        return name + (aim.Y > 0 ? upSuffix : downSuffix);
    }

    void PlaySkill1(Frame frame, in EventAbilityTriggered e)
    {
        if (IsContains("skill_1_run")) abilityDuration = e.AbilityDuration;
        if (IsContains("skill_1") && IsContains("skill_1_walk"))
        {
            bool isMoving = ReadSpeed(CharacterProxy.Resolve(frame, View.Entity));
            if (isMoving) PlaySkill1OnTheMove(e.AnimationTime);
            else PlayAnim("skill_1", e.AnimationTime, false);
            return;
        }
        string name = PickAvailableClip("skill_1", "Skill_1");
        if (name == "skill_1" && IsContains("skill_1_variation")) name = PickRandomClip("skill_1_variation", "skill_1");
        PlayAnim(name, e.AnimationTime, false);
    }

    /// <summary>Plays the skill's clip that continues the current step of the walk clip.</summary>
    void PlaySkill1OnTheMove(Fp time)
    {
        int nextFrame = (int)Clip.Frame + 1;
        bool isMidStep = Clip.ClipName == "walk" && nextFrame < Clip.FrameCount - 1;
        string name = isMidStep ? "skill_1_walk_" + nextFrame : "skill_1_walk";
        PlayAnim(name, time, false);
        if (Clip.ClipName == name) Clip.Rate = moveAnimSpeed.ToFloat();
    }

    /// <summary>Plays the wind-up of an attack or skill, while the player holds the button.</summary>
    void OnAbilityTriggeredPre(AbilityType type, Fp time)
    {
        if (View.Frame is not { } frame) return;
        string skill = type switch
        {
            AbilityType.Attack => "attack",
            AbilityType.Skill_1 => "skill_1",
            AbilityType.Skill_2 => "skill_2",
            AbilityType.Skill_3 => "skill_3",
            _ => "",
        };
        if (skill == "" || !IsContains(skill + "_idlePre")) return;
        bool isWalking = IsContains(skill + "_walkPre") && ReadSpeed(CharacterProxy.Resolve(frame, View.Entity));
        PlayAnim(skill + (isWalking ? "_walkPre" : "_idlePre"), time, true);
        isPlayPreAnim = true;
        animationTime = time;
    }

    /// <summary>Plays the next clip of a skill whose animation has three parts: start, loop and end.</summary>
    void OnPlayCompositeAnimation(in EventPlayCompositeAnimation e)
    {
        if (View.Frame == null) return;
        string skill = e.Type switch
        {
            AbilityType.Skill_1 or AbilityType.Skill_1_Strengthen => "skill_1",
            AbilityType.Skill_2 or AbilityType.Skill_2_Strengthen => "skill_2",
            AbilityType.Skill_3 or AbilityType.Skill_3_Strengthen => "skill_3",
            _ => "",
        };
        float height = e.HealthBarHeight.ToFloat();
        switch (e.State)
        {
            case CompositeAnimationState.Start:
                PlayAnim(PickAvailableClip(skill + "_start", skill), e.AnimationTime, false);
                App.Scheduler.After(View, .05f, () => View.BarLift = height);
                break;
            case CompositeAnimationState.Loop:
                if (!IsContains(skill + "_loop_move")) PlayAnim(skill + "_loop", e.AnimationTime, true);
                break;
            case CompositeAnimationState.End:
                if (e.AnimationTime != 0) PlayAnim(skill + "_end", e.AnimationTime, false);
                App.Scheduler.After(View, IsInSecondForm ? e.AnimationTime.ToFloat() : 0, () => View.BarLift = height);
                break;
            case CompositeAnimationState.Attack:
                PlayAnim(skill + "_attack", e.AnimationTime, false);
                View.BarLift = height;
                break;
        }
        isPlayPreAnim = false;
    }

    // ---- death

    /// <summary>
    /// Reads from the frame whether the unit is dead. After the end of the match, and while it fast-forwards, deaths
    /// send no event.
    /// </summary>
    void ReadDeath()
    {
        if (!View.Has<CharacterData>()) return;
        ref readonly var unit = ref View.Get<CharacterData>();
        if (unit.IsDead != isDead)
        {
            SetDead(unit.IsDead, unit.Type);
            // If the player has missed the death, only the last frame is shown. Palaces always play the whole clip.
            if (isDead && EntityViews.Instance!.HasJumped && unit.Type != UnitType.Base) Clip.Frame = Clip.FrameCount;
        }
        if (IsLocal && !hasMatchEnded) ShowRespawnWait(isDead);
    }

    void SetDead(bool isUnitDead, UnitType type)
    {
        if (isUnitDead && !isDead)
        {
            if (type == UnitType.Base)
            {
                PlayAnim("death_loop", 0, true);
                basePreExplodeStart = true;
            }
            else if (type == UnitType.Tower)
            {
                PlayAnim("explosion", 0, false);
                if (!EntityViews.Instance!.HasJumped) App.Scheduler.After(View, CollapseTime, RaiseDust);
            }
            else
            {
                PlayAnim(IsInSecondForm && IsContains("skill_3_loop_death") ? "skill_3_loop_death" : "death", 0, false);
                ShowHeroImage();
            }
        }
        else if (isDead && !isUnitDead) Clip.ForgetPose();      // the hero respawns at its palace
        isDead = isUnitDead;
    }

    /// <summary>
    /// Shows clouds of dust as high as the tower was. They are drawn behind the units in front of the tower.
    /// </summary>
    void RaiseDust()
    {
        if (PooledEntityViewUpdater.Instance is not { } views) return;
        views.ShowEffect("rubble", View.Ground, 0).SetRadius(DustRadius);
        var ground = View.Ground + new Vector2(0, DustRadius / 2);
        float top = -Clip.Puppet.GetBounds().Y * View.LookScale / World.PixelsPerUnit;
        for (int i = 0; i < CloudCount; i++)
        {
            var offset = new Vector2(i % 2 == 0 ? -CloudOffset : CloudOffset,
                top * i / CloudCount * CloudSpacing - DustRadius / 2 * World.Depth);
            App.Scheduler.After(View, NextCloudDelay * i,
                () => views.ShowEffectInAir("death_puff", ground, offset, CloudSize));
        }
    }

    /// <summary>
    /// While the local hero is dead, shows the seconds until it respawns and lets the player look around.
    /// </summary>
    void ShowRespawnWait(bool isHeroDead)
    {
        bool isWatching = MatchSimulation.IsWatching;
        CountdownUI.Instance?.Show(isHeroDead && !isWatching);
        if (InputManager.Instance is not { } controls) return;
        // Spectators look around when they want to, players while their hero is dead.
        bool canDragMap = isWatching ? isScreenView : isHeroDead;
        if (canDragMap) controls.StartScreenView(!isWatching);
        else controls.EndScreenView();
    }

    /// <summary>Returns for how many seconds the losing team's palace explodes.</summary>
    static Fp GetExplosionTime(int winner) => winner == 0 ? (Fp)1.25 : (Fp)1.75;

    void OnGameEnded(int winner)
    {
        baseExplodeTime = GetExplosionTime(winner);
        hasMatchEnded = true;
        CountdownUI.Instance?.Show(false);
        if (!View.Has<CharacterData>()) return;
        // All units have stopped moving. Living heroes cheer or cry.
        ref readonly var unit = ref View.Get<CharacterData>();
        if (unit is { Type: UnitType.Hero, IsDead: false })
            Clip.Play(unit.TeamID == winner ? "cheers" : "cry", loops: true);
    }

    /// <summary>Called when a spectator starts or stops looking around by dragging the map.</summary>
    void OnScreenView(UEvent e) => isScreenView = e.eventParams is BoolData { value: true };

    /// <summary>Called when a spectator follows another hero.</summary>
    void OnChangePlayer(UEvent e)
    {
        BindToLocalHero();
        CountdownUI.Instance?.Show(false);
    }
}
