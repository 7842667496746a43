using Velmora.Screen.Sound;

namespace Velmora.Client.Match;

/// <summary>An action of a unit that has sounds.</summary>
public enum BehaviorType { Attack, Skill_1, Skill_2, Skill_3, Death, Move, Kill }

/// <summary>The moment of an action in which a sound is played. "Voiceover" marks the voice lines.</summary>
public enum TriggerType
{
    SfxRelease, SfxPress, SfxHold, SfxStrengthen, VoiceoverPress, VoiceoverRelease, VoiceoverIdle, Explosion,
    VoiceoverStrengthen,
}

/// <summary>
/// A sound and its trigger. Playing the sound may change the chance and delay in Feedbacks, but not the values here.
/// </summary>
public sealed record SoundTrigger(TriggerType Type, FeedbackPlayer? Feedbacks, float chance = 100, float delay = 0)
{
    /// <summary>
    /// Whether the sound uses the channel for voice lines. VoiceoverStrengthen doesn't, despite its name.
    /// </summary>
    public bool IsVoice =>
        Type is TriggerType.VoiceoverPress or TriggerType.VoiceoverRelease or TriggerType.VoiceoverIdle;
}

/// <summary>All sounds of one action of a unit.</summary>
public sealed record SoundBehavior(BehaviorType Type, params SoundTrigger[] SoundTriggers)
{
    static readonly SoundTrigger none = new(TriggerType.SfxRelease, null);

    public SoundTrigger Find(TriggerType type) => Array.Find(SoundTriggers, t => t.Type == type) ?? none;

    public static SoundTrigger Find(SoundBehavior[] behaviors, BehaviorType behavior, TriggerType trigger)
    {
        foreach (var b in behaviors)
            if (b.Type == behavior) return b.Find(trigger);
        return none;
    }
}

/// <summary>Builds the sounds of each kind of unit from the sound files.</summary>
static class UnitSounds
{
    /// <param name="hitDelay">
    /// seconds from the start of an attack until it hits or its shot appears, which is when the sound is played
    /// </param>
    public static SoundBehavior[] OfHero(App app, string hero, float hitDelay)
    {
        SoundTrigger Sound(TriggerType type, string name, float chance = 100, bool isOften = false, float delay = 0)
        {
            string clip = $"heroes/{hero}/{name}";
            if (!app.Sound.Has(clip)) return new(type, null, chance, delay);
            var sound = new SoundFeedback
            {
                Clips = [clip], Pitches = isOften ? new PitchVariation() : null, Chance = chance, InitialDelay = delay,
            };
            return new(type, new(app, sound), chance, delay);
        }

        // Strengthened attacks and skills without their own sound use the normal sound.
        SoundTrigger Strengthened(string name, bool isOften = false, float delay = 0)
        {
            bool hasOwn = app.Sound.Has($"heroes/{hero}/{name}_strengthen");
            return Sound(TriggerType.SfxStrengthen, hasOwn ? name + "_strengthen" : name, isOften: isOften,
                delay: delay);
        }

        // Played again and again while the player aims, then fades out.
        SoundTrigger Hold(string name)
        {
            var hold = Sound(TriggerType.SfxHold, name + "_hold");
            if (hold.Feedbacks?.Feedbacks is [SoundFeedback sound] feedbacks)
                feedbacks.Add(new SoundFadeFeedback(sound));
            return hold;
        }

        SoundBehavior Skill(BehaviorType type, string name, params SoundTrigger[] others) =>
            new(type, [Sound(TriggerType.SfxPress, name + "_press"), Sound(TriggerType.SfxRelease, name),
                Strengthened(name), Sound(TriggerType.VoiceoverPress, "aim", 40, isOften: true),
                Sound(TriggerType.VoiceoverRelease, "press", 60, isOften: true), .. others]);

        return
        [
            new(BehaviorType.Attack, Sound(TriggerType.SfxRelease, "attack", isOften: true, delay: hitDelay),
                Strengthened("attack", isOften: true, hitDelay),
                Sound(TriggerType.VoiceoverRelease, "press", 12, isOften: true)),
            Skill(BehaviorType.Skill_1, "skill_1", Hold("skill_1"),
                Sound(TriggerType.VoiceoverStrengthen, "press", 60, isOften: true)),
            Skill(BehaviorType.Skill_2, "skill_2"),
            Skill(BehaviorType.Skill_3, "skill_3"),
            new(BehaviorType.Death, Sound(TriggerType.VoiceoverIdle, "death")),
            new(BehaviorType.Kill, Sound(TriggerType.VoiceoverIdle, "kill")),
            new(BehaviorType.Move, Sound(TriggerType.VoiceoverIdle, "idle", 50)),
        ];
    }

    /// <summary>Returns the only sound of a tower or palace, for its fall.</summary>
    public static SoundBehavior[] OfBuilding(App app, string soundName)
    {
        var fall = new SoundTrigger(TriggerType.Explosion, FeedbackPlayer.OfSound(app, "match/" + soundName));
        return [new(BehaviorType.Death, fall)];
    }
}
