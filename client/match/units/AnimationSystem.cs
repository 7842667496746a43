using Velmora.Screen.Puppets;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// Plays the clips of a unit. It reads the unit's movement and state for every rendered frame, and reacts to
/// its events. <see cref="PlayAnim"/> has the rules for starting a clip.
/// </summary>
public sealed unsafe partial class AnimationSystem : Component
{
    /// <summary>Units slower than this are shown standing.</summary>
    public static readonly Fp MinMovingSpeed = Fp.FromRaw(3276);   // 0.05

    /// <summary>
    /// A walking speed, and the rate of the walk clip that fits this speed: the feet don't slide over the ground.
    /// </summary>
    static readonly Fp moveSpeed = 4, baseMoveAnimSpeed = (Fp)1.6;

    /// <summary>The rate of clips whose ability sets no other rate.</summary>
    const float rateScale = 1;

    /// <summary>
    /// The end of the names of drawings that show a hero's second form, and the scale of these drawings.
    /// </summary>
    internal const string SecondFormSuffix = "_form";
    internal const float SecondFormScale = EntityView.HeroScale * 1.7f;

    /// <summary>Whether the unit is a player's hero, and therefore may be the local hero.</summary>
    public bool playerCharacter { get; private set; }

    /// <summary>Whether an ability hides the hero.</summary>
    public bool isHide { get => View.IsHiddenByAbility; private set => View.IsHiddenByAbility = value; }
    public bool isDead { get; private set; }

    /// <summary>Whether the unit is a dead minion or creature, which fades out and never respawns.</summary>
    internal bool IsFading => neverRespawns && (isDead || hasLostEntity);

    Fp frameTime;
    Fp moveAnimSpeed;                                   // rate of the walk clip
    Fp animationTime;                                   // seconds for which the current clip blocks less important ones
    Fp abilityDuration;                                 // seconds for which the hero runs with skill 1
    Fp reductionFactor;                                 // bonus to the attack speed, or the cooldown reduction
    bool isStunned, isAirborne, neverRespawns, hasLostEntity, hasMatchEnded;
    bool isPlayPreAnim;                                 // whether the wind-up of an attack or skill is playing
    bool isScreenView;                                  // whether a spectator looks around by dragging the map

    EntityView View => (EntityView)Node;
    SpriteClipPlayer Clip => View.ClipPlayer!;
    bool IsLocal => GameManager.IsLocalPlayer(View.Entity, playerCharacter);

    protected override void OnCreate()
    {
        playerCharacter = View.Has<PlayerData>();
        var type = View.Get<CharacterData>().Type;
        neverRespawns = type is UnitType.Minion or UnitType.NPC;
        if (neverRespawns)
        {
            // The match removes the unit soon after its death, but the view must stay until it has faded.
            View.OutlivesEntity = true;
            View.Unbound += () => hasLostEntity = true;
        }
        if (!playerCharacter) return;
        Node.Attach(new Listener(EventTypeName.SCREEN_VIEW, OnScreenView));
        Node.Attach(new Listener(EventTypeName.CHANGE_PLAYER, OnChangePlayer));
    }

    protected override void OnStart() => BindToLocalHero();

    protected override void OnDestroy() => App.Tweens.Kill(this);

    /// <summary>
    /// If this is the local hero, points the camera and the controls at it, and mirrors the map for the second team.
    /// </summary>
    void BindToLocalHero()
    {
        if (!IsLocal) return;
        if (TopDownCameraController.Instance is { } camera) camera.Target = View;
        // All players see their own palace on the left.
        View.World.IsMirrored = View.Get<CharacterData>().TeamID == 1 && !MatchSimulation.IsWatching;
        InputManager.Instance?.Init(View.Entity);
    }

    protected override void OnUpdate(float time)
    {
        frameTime = (Fp)(double)time;
        if (IsLocal && View.Has<Abilities>())
            View.World.Target = View.Get<CharacterData>().IsDead ? EntityRef.None : View.Get<Abilities>().ShotTarget;
        if (EntityViews.Instance!.HasJumped) Clip.ForgetPose();
        ReadDeath();
        OnAirborne();
        // Counts one rendered frame below 0. Only then, the clip counts as ended.
        if (animationTime > -frameTime) animationTime -= frameTime;
        else
        {
            Clip.IsPaused = false;
            isStunned = false;
        }
        if (abilityDuration > 0) abilityDuration -= frameTime;
        UpdateBaseDestruction();
        if (View.Frame is { } frame && frame.Has<KCC>(View.Entity))
            UpdateFromFrame(frame, CharacterProxy.Resolve(frame, View.Entity));
        // Towers and creatures don't walk.
        else if (Clip.ClipName == "attack" && Clip.IsEnded) PlayAnim("idle", 0, true);
        Clip.Update(time);
        bool hasDied = neverRespawns && isDead && Clip.IsEnded;
        // The entity has disappeared without a death, or the player has missed the death.
        bool hasDisappeared = hasLostEntity && (!isDead || EntityViews.Instance!.HasJumped);
        if (hasDied || hasDisappeared) FadeAway(time);
    }

    /// <summary>Fades out a minion or creature, which never respawns.</summary>
    void FadeAway(float time)
    {
        // If the player has missed the death, the unit disappears at once.
        if (EntityViews.Instance!.HasJumped) Clip.Alpha = 0;
        else if (Clip.Alpha == 1) PooledEntityViewUpdater.Instance?.ShowEffect("death_puff", View.Ground, 0);
        Clip.Alpha = Math.Max(0, Clip.Alpha - time * 4);
        if (Clip.Alpha == 0 && hasLostEntity) View.Destroy();
    }

    void UpdateFromFrame(Frame frame, in CharacterProxy unit)
    {
        ref readonly var data = ref *unit.CharacterData;
        View.FaceRight = unit.KCC->FaceRight;
        if (isStunned && data.PlayerState != PlayerState.Stunned)
        {
            isStunned = false;
            Clip.IsPaused = false;
            animationTime = 0;
        }
        if (isAirborne && data.PlayerState != PlayerState.Airborne)
        {
            Land();
            PlayAnim("idle", 0, true);
        }
        bool isMoving = ReadSpeed(unit);
        if (data.Airborne.IsEnabled && data.PlayerState == PlayerState.Airborne) TakeOff(data.Airborne);
        else if (isAirborne) Land();

        var formChange = IsSecondFormHero ? GetFormChangeState(frame, unit) : CompositeAnimationState.None;
        if (formChange == CompositeAnimationState.Loop && data.IsSecondForm) UpdateCompositeAnimation(frame, isMoving);
        else if (formChange != CompositeAnimationState.Start && frame.Global.Status != GamePlayStatus.Finished)
            Move(isMoving);
        ShowForm(data.IsSecondForm);                     // last, because the clip of the change must have ended
    }

    /// <summary>
    /// Returns the stage of a hero's change into its second form. None if the hero was stunned before the change began.
    /// </summary>
    static CompositeAnimationState GetFormChangeState(Frame frame, in CharacterProxy unit)
    {
        var ability = unit.Abilities == null ? null : unit.Abilities->GetAbility(frame, AbilityType.Skill_3);
        return ability == null ? CompositeAnimationState.None : ability->CompositeAnimation.State;
    }

    bool ReadSpeed(in CharacterProxy unit)
    {
        Fp speed = unit.KCC->Velocity.Length;
        moveAnimSpeed = speed / moveSpeed * baseMoveAnimSpeed;
        return speed >= MinMovingSpeed;
    }

    void Move(bool isMoving)
    {
        if (!isMoving)
        {
            if (Clip.ClipName == "walk" || animationTime <= -frameTime) PlayAnim("idle", 0, true);
        }
        else if (abilityDuration > 0 && !IsSecondFormHero) PlayAnim("skill_1_run", 0, true);
        else
        {
            int nextFrame = GetCurrentFrame();
            PlayAnim("walk", 0, true);
            if (nextFrame >= 1 && Clip.ClipName == "walk") Clip.Frame = nextFrame;
        }
        if (!IsContains("skill_1_walk")) return;
        // When the hero starts or stops walking, the skill continues with the matching clip.
        if (isMoving && Clip.ClipName == "skill_1") SwitchClip("skill_1_walk");
        else if (!isMoving && Clip.ClipName == "skill_1_walk") SwitchClip("skill_1");
    }

    void SwitchClip(string name)
    {
        int nextFrame = (int)Clip.Frame + 1;
        Clip.Play(name, loops: Clip.Loops);
        Clip.Frame = nextFrame < Clip.FrameCount - 1 ? nextFrame : 0;
    }

    void UpdateCompositeAnimation(Frame frame, bool isMoving)
    {
        if (frame.Global.Status != GamePlayStatus.Finished)
            PlayAnim(isMoving ? "skill_3_loop_move" : "skill_3_loop_idle", 0, true);
    }

    bool IsSecondFormHero => IsContains("skill_3_loop_move");

    bool IsInSecondForm => Clip.Puppet.Name.EndsWith(SecondFormSuffix);

    /// <summary>Shows the hero's current form. Both forms have a drawing of their own, with the same clips.</summary>
    void ShowForm(bool isSecondForm)
    {
        if (!IsSecondFormHero || isDead || isSecondForm == IsInSecondForm || Clip.ClipName == "skill_3_start") return;
        string look = isSecondForm ? Clip.Puppet.Name + SecondFormSuffix
            : Clip.Puppet.Name[..^SecondFormSuffix.Length];
        if (!App.PuppetFiles.Exists(look)) return;
        Clip.Puppet = App.PuppetFiles.Get(look);
        View.LookScale = isSecondForm ? SecondFormScale : EntityView.HeroScale;
    }

    // ---- in the air

    Fp airborneGravity, airbornePower, airborneTime;

    void TakeOff(in AirborneData airborneData)
    {
        if (!isAirborne)
        {
            airborneGravity = airborneData.AirborneGravity;
            airbornePower = airborneData.AirbornePower;
            airborneTime = airborneData.AirborneTime;
        }
        isAirborne = true;
    }

    void Land()
    {
        isAirborne = false;
        View.Height = 0;
    }

    /// <summary>Moves the unit up and down while it is airborne. Called for each rendered frame.</summary>
    void OnAirborne()
    {
        if (!isAirborne) return;
        PlayAnim("airborne", 0, true);
        ShowHeroImage();
        // At the top, the unit stays in the air for a while.
        if (airbornePower < 0 && airborneTime > 0)
        {
            airborneTime -= frameTime;
            return;
        }
        View.Height += (airbornePower * frameTime).ToFloat();
        if (View.Height <= 0) Land();
        airbornePower += airborneGravity * frameTime;
    }

    // ---- the fall of a palace

    /// <summary>Whether a palace has lost all its health and will explode, and whether it is exploding.</summary>
    bool basePreExplodeStart, baseBrokenStart;

    /// <summary>Seconds until the palace explodes, and duration of the explosion.</summary>
    Fp preBaseExplodeTime = 3, baseExplodeTime = (Fp)1.75;

    void UpdateBaseDestruction()
    {
        if (basePreExplodeStart)
        {
            if (preBaseExplodeTime > 0) preBaseExplodeTime -= frameTime;
            else
            {
                basePreExplodeStart = false;
                baseBrokenStart = true;
                PlayAnim("death_explosion", baseExplodeTime, false);
            }
        }
        if (!baseBrokenStart || animationTime > 0) return;
        baseBrokenStart = false;
        PlayAnim("broken_loop", 0, true);
    }
}
