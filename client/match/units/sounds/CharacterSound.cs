using Velmora.Screen.Sound;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// Plays the sounds and voice lines of a hero, tower or palace. A hero says one line at a time. Other heroes speak half
/// as often as the local hero. Units that the fog hides are silent.
/// </summary>
public sealed unsafe class CharacterSound : Component
{
    static readonly Random random = Random.Shared;

    SoundBehavior[] SoundBehaviors = [];
    readonly List<FeedbackPlayer> voiceOvers = [], allSfx = [];
    AudioSource voiceAudioSource = null!;

    /// <summary>Played when the hero returns from its second form.</summary>
    FeedbackPlayer? sfxCompositeAnimationEnd;
    FogOfWarClient? fowClient;
    ChangeDetector<bool> isDead;
    bool isPress;                                       // whether the player holds an attack or skill
    float voiceoverMovePlayTimed;                       // seconds until the hero may say another line while walking
    float startVoiceTimeout;                            // seconds of play before the first such line
    float fadeDuration;                                 // seconds until the sound of a held skill has faded out

    EntityView View => (EntityView)Node;
    bool IsHidden => fowClient != null && !fowClient.IsVisibleForLocals() || !View.World.IsAudible(View.Ground);

    internal static void Subscribe(UnitEvents events)
    {
        events.Route<CharacterSound, EventCancelSkill>(e => e.Owner, (component, _) => component.OnCancelSkill());
        events.Route<CharacterSound, EventPlayCompositeAnimation>(e => e.Owner,
            (component, e) => component.OnPlayCompositeAnimation(e.State, e.Type));
        events.Route<CharacterSound, EventStopSound>(e => e.Owner, (component, _) => component.StopAllSfx());
        events.Route<CharacterSound, EventCharacterState>(e => e.Owner,
            (component, e) => component.OnCharacterState(e.IsDead, e.Type));
        events.Route<CharacterSound, EventAbilityTriggeredPre>(e => e.Owner,
            (component, e) => component.OnAbilityTriggeredPre(e.Type));
        events.Route<CharacterSound, EventAbilityTriggered>(e => e.Owner,
            (component, e) => component.OnAbilityTriggered(e.Type, e.ReductionFactor));
        events.Route<CharacterSound, EventKillEnemy>(e => e.Owner, (component, e) => component.OnKillEnemy(e.Enemy));
        events.RouteToAll<CharacterSound, EventGameEnded>((component, _) =>
        {
            if (component.View.Has<CharacterData>()
                && component.View.Get<CharacterData>() is { Type: UnitType.Base, IsDead: true })
                component.PlayPalaceFall();
        });
        // A hero that has respawned may speak as soon as it walks.
        events.Route<CharacterSound, EventOnRevive>(e => e.Owner,
            (component, _) => component.voiceoverMovePlayTimed = -1);
    }

    protected override void OnCreate()
    {
        fowClient = View.GetComponent<FogOfWarClient>();
        startVoiceTimeout = 6 + random.NextSingle() * 6;
        voiceAudioSource = new(App.Sound);
        string hero = HeroLooks.RemoveSkinSuffix(HeroLooks.GetDrawing(View.Entity));
        SoundBehaviors = View.Get<CharacterData>().Type switch
        {
            UnitType.Tower => UnitSounds.OfBuilding(App, "TowerFalls"),
            UnitType.Base => UnitSounds.OfBuilding(App, "BaseFalls"),
            _ => UnitSounds.OfHero(App, hero, GetAttackDelay()),
        };
        string end = $"heroes/{hero}/form_end";
        if (View.Has<PlayerData>() && App.Sound.Has(end))
        {
            sfxCompositeAnimationEnd = FeedbackPlayer.OfSound(App, end);
            allSfx.Add(sfxCompositeAnimationEnd);
        }
        foreach (var behavior in SoundBehaviors)
            foreach (var trigger in behavior.SoundTriggers)
                if (trigger.Feedbacks is { } feedbacks) RegisterTrigger(trigger, feedbacks);
        Node.Attach(new Listener(EventTypeName.PLAY_VOICEOVER, OnPlayVoiceover));
    }

    /// <summary>Returns the seconds from the start of an attack until it hits or its shot appears.</summary>
    float GetAttackDelay()
    {
        var attack = View.Get<Abilities>().GetAbility(View.Frame!, AbilityType.Attack);
        return attack->DelayInstantiateProjectile.ToFloat();
    }

    void RegisterTrigger(SoundTrigger trigger, FeedbackPlayer feedbacks)
    {
        if (!trigger.IsVoice)
        {
            allSfx.Add(feedbacks);
            return;
        }
        voiceOvers.Add(feedbacks);
        foreach (var feedback in feedbacks.Feedbacks)
            if (feedback is SoundFeedback sound) sound.Source = voiceAudioSource;
    }

    protected override void OnDestroy() => voiceAudioSource.Stop();

    protected override void OnUpdate(float time)
    {
        if (View.Frame is not { } frame) return;
        if (fadeDuration > 0) fadeDuration -= time;
        else if (!isPress) StopFeedbacks(Find(BehaviorType.Skill_1, TriggerType.SfxHold).Feedbacks);
        if (voiceoverMovePlayTimed > 0) voiceoverMovePlayTimed -= time;
        if (voiceoverMovePlayTimed > 0 || frame.Global.GameTime.ToFloat() <= startVoiceTimeout) return;
        var controller = frame.Find<KCC>(View.Entity);
        if (controller == null || controller->Velocity.Length < AnimationSystem.MinMovingSpeed) return;
        Speak(BehaviorType.Move, TriggerType.VoiceoverIdle);
        voiceoverMovePlayTimed = random.Next(15, 20);
    }

    // ---- playing

    SoundTrigger Find(BehaviorType behavior, TriggerType trigger) =>
        SoundBehavior.Find(SoundBehaviors, behavior, trigger);

    /// <param name="checkPlaying">whether to do nothing if the sound is playing</param>
    public void PlayFeedbacks(FeedbackPlayer? feedbacks, bool checkPlaying)
    {
        if (feedbacks != null && !IsHidden && !(checkPlaying && feedbacks.IsPlaying)) Play(feedbacks);
    }

    void Play(FeedbackPlayer feedbacks)
    {
        // The fall of a building is news for everybody.
        var kind = View.Has<PlayerData>() ? View.SoundKind : SoundKind.Screen;
        foreach (var feedback in feedbacks.Feedbacks)
            if (feedback is SoundFeedback sound) sound.Kind = kind;
        feedbacks.Play(View.World.ToSoundPosition(View.Ground));
    }

    /// <summary>Plays the fall of the palace even if it is far away, because the camera moves there.</summary>
    void PlayPalaceFall()
    {
        var fall = Find(BehaviorType.Death, TriggerType.Explosion).Feedbacks;
        if (fall is { IsPlaying: false }) fall.Play();
    }

    public static void StopFeedbacks(FeedbackPlayer? feedbacks)
    {
        if (feedbacks is { IsPlaying: true }) feedbacks.Stop();
    }

    public void StopAllSfx()
    {
        foreach (var feedbacks in allSfx) StopFeedbacks(feedbacks);
    }

    /// <summary>
    /// Returns whether the hero is saying a line. Lines that were skipped at random don't count.
    /// </summary>
    public bool IsPlayVoiceover()
    {
        foreach (var feedbacks in voiceOvers)
            if (feedbacks.IsPlaying && feedbacks.Feedbacks.Exists(static f => !f.WasSkipped)) return true;
        return false;
    }

    /// <summary>Plays a line with the given chance, unless the hero is saying one.</summary>
    public void PlayVoiceover(FeedbackPlayer? feedbacks, EntityRef entity, float chance)
    {
        if (!IsPlayVoiceover()) PlayLine(feedbacks, entity, chance);
    }

    /// <summary>
    /// Plays a line with the given chance. If it is played, it interrupts the line that the hero is saying.
    /// </summary>
    void PlayLine(FeedbackPlayer? feedbacks, EntityRef entity, float chance)
    {
        if (feedbacks == null || IsHidden) return;
        SetChance(feedbacks, GameManager.IsLocalPlayer(entity, true) ? chance : chance * .5f);
        Play(feedbacks);
    }

    static void SetChance(FeedbackPlayer feedbacks, float chance)
    {
        foreach (var feedback in feedbacks.Feedbacks)
            if (feedback is SoundFeedback) feedback.Chance = chance;
    }

    public static float GetChance(FeedbackPlayer? feedbacks) =>
        feedbacks?.Feedbacks.Find(static f => f is SoundFeedback)?.Chance ?? 0;

    void PlaySfx(BehaviorType behavior, TriggerType trigger, bool checkPlaying = true) =>
        PlayFeedbacks(Find(behavior, trigger).Feedbacks, checkPlaying);

    void Speak(BehaviorType behavior, TriggerType trigger)
    {
        var line = Find(behavior, trigger);
        // The line for a death interrupts all others. The line for a kill interrupts all others except itself.
        bool interrupts = behavior == BehaviorType.Death
            || behavior == BehaviorType.Kill && line.Feedbacks is { IsPlaying: false };
        if (interrupts) PlayLine(line.Feedbacks, View.Entity, line.chance);
        else PlayVoiceover(line.Feedbacks, View.Entity, line.chance);
    }

    // ---- events

    static BehaviorType? BehaviorOf(AbilityType type) => type switch
    {
        AbilityType.Attack => BehaviorType.Attack,
        AbilityType.Skill_1 => BehaviorType.Skill_1,
        AbilityType.Skill_2 => BehaviorType.Skill_2,
        AbilityType.Skill_3 => BehaviorType.Skill_3,
        _ => null,
    };

    void OnAbilityTriggeredPre(AbilityType type)
    {
        if (BehaviorOf(type) is { } behavior)
        {
            if (!isPress)
            {
                PlaySfx(behavior, TriggerType.SfxPress);
                Speak(behavior, TriggerType.VoiceoverPress);
            }
            if (behavior == BehaviorType.Skill_1) SetFades(false);
            PlaySfx(behavior, TriggerType.SfxHold);
        }
        isPress = true;
    }

    /// <summary>
    /// Starts to fade out the sound of holding skill 1, or switches the fade off before the sound begins.
    /// </summary>
    void SetFades(bool isActive)
    {
        foreach (var feedback in Find(BehaviorType.Skill_1, TriggerType.SfxHold).Feedbacks?.Feedbacks ?? [])
        {
            if (feedback is not SoundFadeFeedback fade) continue;
            fade.Active = isActive;
            if (!isActive) continue;
            fade.Play(App, View.World.ToSoundPosition(View.Ground));
            fadeDuration = fade.FadeDuration;
        }
    }

    void OnAbilityTriggered(AbilityType type, Fp attackSpeedBonus)
    {
        if (isDead.Value) return;
        switch (type)
        {
            case AbilityType.Attack:
                var attackSound = Find(BehaviorType.Attack, TriggerType.SfxRelease);
                foreach (var feedback in attackSound.Feedbacks?.Feedbacks ?? [])
                    if (feedback is SoundFeedback)
                        feedback.InitialDelay = attackSound.delay / (1 + attackSpeedBonus.ToFloat());
                PlayFeedbacks(attackSound.Feedbacks, false);
                Speak(BehaviorType.Attack, TriggerType.VoiceoverRelease);
                break;
            case AbilityType.Skill_1 or AbilityType.Skill_2 or AbilityType.Skill_3:
                var skill = BehaviorOf(type)!.Value;
                PlaySfx(skill, TriggerType.SfxRelease);
                Speak(skill, TriggerType.VoiceoverRelease);
                if (skill == BehaviorType.Skill_1) SetFades(true);
                break;
            case AbilityType.Attack_Strengthen: PlaySfx(BehaviorType.Attack, TriggerType.SfxStrengthen, false); break;
            case AbilityType.Skill_1_Strengthen:
                PlaySfx(BehaviorType.Skill_1, TriggerType.SfxStrengthen);
                Speak(BehaviorType.Skill_1, TriggerType.VoiceoverStrengthen);
                break;
            case AbilityType.Skill_2_Strengthen: PlaySfx(BehaviorType.Skill_2, TriggerType.SfxStrengthen); break;
            case AbilityType.Skill_3_Strengthen: PlaySfx(BehaviorType.Skill_3, TriggerType.SfxStrengthen); break;
        }
        isPress = false;
    }

    void OnCancelSkill()
    {
        StopFeedbacks(Find(BehaviorType.Skill_1, TriggerType.SfxPress).Feedbacks);
        isPress = false;
    }

    void OnPlayCompositeAnimation(CompositeAnimationState state, AbilityType type)
    {
        if (state == CompositeAnimationState.End) PlayFeedbacks(sfxCompositeAnimationEnd, checkPlaying: true);
        if (state != CompositeAnimationState.Start || type == AbilityType.Attack) return;
        if (BehaviorOf(type) is not { } behavior) return;
        PlaySfx(behavior, TriggerType.SfxRelease);
        Speak(behavior, TriggerType.VoiceoverRelease);
    }

    void OnCharacterState(bool isUnitDead, UnitType type)
    {
        bool hasChanged = isDead.DetectChange(isUnitDead);
        if (!hasChanged || !isUnitDead) return;
        if (type is UnitType.Base or UnitType.Tower) PlaySfx(BehaviorType.Death, TriggerType.Explosion);
        else
        {
            StopAllSfx();
            Speak(BehaviorType.Death, TriggerType.VoiceoverIdle);
        }
    }

    void OnKillEnemy(EntityRef enemy)
    {
        var victim = View.Frame == null ? null : View.Frame.Find<CharacterData>(enemy);
        if (!isDead.Value && victim != null && victim->Type == UnitType.Hero)
            Speak(BehaviorType.Kill, TriggerType.VoiceoverIdle);
    }

    void OnPlayVoiceover(UEvent e)
    {
        if (e.eventParams is not PlayVoiceoverEventData line || line.entity != View.Entity) return;
        float originalChance = GetChance(line.voiceFeedbacks);
        PlayVoiceover(line.voiceFeedbacks, line.entity, originalChance);
        SetChance(line.voiceFeedbacks, originalChance);                  // the sender uses this line several times
    }
}
