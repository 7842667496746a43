using Velmora.Screen.Sound;

namespace Velmora.Client.Match;

public enum BehaviorType { Attack, Skill_1, Skill_2, Skill_3, Death, Move, Kill }

public enum TriggerType { SfxRelease, SfxPress, SfxHold, SfxStrengthen, VoiceoverPress, VoiceoverRelease, VoiceoverIdle, Explosion, VoiceoverStrengthen }

/// <summary>A sound and when it is heard. Later plays change the set; chance and delay stay as they were made.</summary>
public sealed record SoundTrigger(TriggerType Type, FeedbackPlayer? Feedbacks, float chance = 100, float delay = 0)
{
    /// <summary>It comes out of the hero's mouth.</summary>
    public bool IsVoice => Type is TriggerType.VoiceoverPress or TriggerType.VoiceoverRelease or TriggerType.VoiceoverIdle;
}

/// <summary>All sounds of one thing that a unit does.</summary>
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

/// <summary>The sounds of the data, put together for each kind of unit.</summary>
static class UnitSounds
{
    /// <param name="blow">seconds from the beginning of an attack until it strikes or leaves his paws: then it is heard</param>
    public static SoundBehavior[] OfHero(App app, string hero, float blow)
    {
        SoundTrigger Sound(TriggerType type, string name, float chance = 100, bool isOften = false, float delay = 0)
        {
            string clip = $"heroes/{hero}/{name}";
            var pitches = isOften ? new Pitches() : null;
            return new(type, app.Sound.Has(clip)
                ? new(app, new SoundFeedback { Clips = [clip], Pitches = pitches, Chance = chance, InitialDelay = delay }) : null, chance, delay);
        }

        // The strengthened form sounds like the plain one when it has no sound of its own.
        SoundTrigger Strengthened(string name, bool isOften = false, float delay = 0) =>
            Sound(TriggerType.SfxStrengthen, app.Sound.Has($"heroes/{hero}/{name}_strengthen") ? name + "_strengthen" : name, isOften: isOften, delay: delay);

        SoundBehavior Skill(BehaviorType type, string name) =>
            new(type, Sound(TriggerType.SfxRelease, name), Strengthened(name), Sound(TriggerType.VoiceoverRelease, "press", 60));

        return
        [
            new(BehaviorType.Attack, Sound(TriggerType.SfxRelease, "attack", isOften: true, delay: blow), Strengthened("attack", isOften: true, blow),
                Sound(TriggerType.VoiceoverRelease, "press", 12)),
            Skill(BehaviorType.Skill_1, "skill_1"), Skill(BehaviorType.Skill_2, "skill_2"), Skill(BehaviorType.Skill_3, "skill_3"),
            new(BehaviorType.Death, Sound(TriggerType.VoiceoverIdle, "death")), new(BehaviorType.Kill, Sound(TriggerType.VoiceoverIdle, "kill")),
            new(BehaviorType.Move, Sound(TriggerType.VoiceoverIdle, "idle", 50)),
        ];
    }

    /// <summary>Of towers and palaces one only hears how they fall.</summary>
    public static SoundBehavior[] OfBuilding(App app, string falls) =>
        [new(BehaviorType.Death, new SoundTrigger(TriggerType.Explosion, FeedbackPlayer.OfSound(app, "match/" + falls)))];
}
