/*
 * Raises simulation events or dispatches client events in a silent match, runs it for a short time
 * and checks which sounds were recorded. The tests share one field, the current match, which is
 * replaced where a test needs another hero. Reading the trace also empties it, so an assertion
 * sees only what was played since the previous reading. Where speech depends on chance, the tests
 * repeat the trigger or accept a recorded skip.
 */
using Velmora.Client.Match;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Tests.Match;

public sealed class SoundTests : IDisposable
{
    /// <summary>
    /// xUnit creates a new instance of the class for each test case, so a case starts with its own
    /// match. A test may replace it, and Dispose then releases the replacement.
    /// </summary>
    TestMatch match = new();

    public void Dispose() => match.Dispose();

    [Fact]
    public void Heroes_say_one_line_at_a_time_and_heroes_of_other_players_speak_half_as_often()
    {
        var ownSounds = match.Component<CharacterSound>(match.Me);
        // Both kills are collected before the match runs on, so they compete for the same moment
        // and only one line may be heard.
        match.RaiseEvent(new EventKillEnemy { Owner = match.Me, Enemy = match.Opponent });
        match.RaiseEvent(new EventKillEnemy { Owner = match.Me, Enemy = match.Opponent });
        match.Run(.1f);
        Assert.Equal(["heroes/dianmao/kill"], match.TakeTrace("sound").Where(s => s.StartsWith("heroes")));

        var line = FeedbackPlayer.OfSound(match.App, "heroes/dianmao/idle");
        // The second round shows that the chance is worked out from the 60 passed in, not from
        // what the last call left behind: 30 for the opponent, 60 for the own hero, then 30 and 60
        // again.
        for (int i = 0; i < 2; i++)
        {
            match.RunUntil(() => !ownSounds.IsPlayVoiceover() && !line.IsPlaying);
            ownSounds.PlayVoiceover(line, match.Opponent, 60);
            Assert.Equal(30, line.Feedbacks[0].Chance);
            match.RunUntil(() => !ownSounds.IsPlayVoiceover() && !line.IsPlaying);
            ownSounds.PlayVoiceover(line, match.Me, 60);
            Assert.Equal(60, line.Feedbacks[0].Chance);
        }
        var teamMate = match.Heroes.Last(hero => hero != match.Me && match.Frame.Get<CharacterData>(hero).TeamID == 0);
        // At its old place, the hero may be too far away to be heard.
        match.Frame.Get<Transform2D>(teamMate).Position = match.Frame.Get<Transform2D>(match.Me).Position;
        match.RunUntil(() => !match.Component<CharacterSound>(teamMate).IsPlayVoiceover() && !line.IsPlaying);
        var call = new UEvent(EventTypeName.PLAY_VOICEOVER, new PlayVoiceoverEventData(line, teamMate));
        ObjectEventDispatcher.dispatcher.DispatchEvent(call, this);
        // With a chance of 60 the line may be left out, so either playing or a recorded skip
        // proves that the event reached it.
        Assert.True(line.IsPlaying || line.Feedbacks[0].WasSkipped);
        Assert.Equal(60, line.Feedbacks[0].Chance);             // the event hasn't changed the chance of the line
    }

    [Theory]
    [InlineData(AbilityType.Skill_1)]
    [InlineData(AbilityType.Attack)]
    public void Heroes_sometimes_speak_when_they_attack_or_use_a_skill(AbilityType type) =>
        match.RunUntil(() => SpeaksWhenUsing(type));

    /// <summary>
    /// Used as a polled condition with side effects: each call raises the event anew, runs a tenth
    /// of a second and empties the trace, so a call that stays silent is simply followed by another
    /// try.
    /// </summary>
    bool SpeaksWhenUsing(AbilityType type)
    {
        match.RaiseEvent(new EventAbilityTriggered { Owner = match.Me, Type = type });
        match.Run(.1f);
        return match.TakeTrace("sound").Contains("heroes/dianmao/press");
    }

    [Fact]
    public void Kill_and_death_interrupt_the_call_of_a_hero()
    {
        foreach (string line in (string[])["press", "kill", "death"]) match.LoadSound("heroes/dianmao/" + line);
        // Returns at most a tenth of a second after the call was recorded, so the kill raised next
        // falls into a line that has only just started.
        match.RunUntil(() => SpeaksWhenUsing(AbilityType.Skill_1));
        match.RaiseEvent(new EventKillEnemy { Owner = match.Me, Enemy = match.Opponent });
        match.Run(.1f);
        Assert.Contains("heroes/dianmao/kill", match.TakeTrace("sound"));
        // No death event is raised here. The health is written into the frame, and the simulation
        // has to notice the death itself.
        match.Frame.Get<CharacterData>(match.Me).BaseStats.Health.Value = 0;
        match.Run(.1f);
        Assert.Contains("heroes/dianmao/death", match.TakeTrace("sound"));
    }

    [Fact]
    public void Voices_play_one_at_a_time_and_calls_of_team_mates_before_announcements()
    {
        var lines = new List<string>();
        // The nonsense name must be passed over without holding up the queue, while the repeated
        // first blood must be played a second time.
        string[] announcements =
            ["announce_first_blood", "announce_nonsense", "announce_aced", "announce_first_blood"];
        foreach (string name in announcements)
            ObjectEventDispatcher.dispatcher.DispatchEvent(new(EventTypeName.ANNOUNCE_VOICE, name), this);
        match.RunUntil(() =>
        {
            string[] newVoices = TakeVoices();
            Assert.True(newVoices.Length <= 1);
            // The call is sent while the first announcement is heard, with others already waiting,
            // and must overtake them. The count is taken before the new voices are added, so the
            // second first blood, with three lines already stored, sends no further call.
            if (newVoices is ["announce_first_blood"] && lines.Count(s => s != "announce_welcome") == 0)
                ObjectEventDispatcher.dispatcher.DispatchEvent(new(EventTypeName.CALL_VOICE, "gather"), this);
            lines.AddRange(newVoices);
            return lines.Count(s => s != "announce_welcome") == 4;
        });
        Assert.Equal(["announce_first_blood", "gather", "announce_aced", "announce_first_blood"],
            lines.Where(s => s != "announce_welcome"));

        string[] TakeVoices()
        {
            var voices = match.TakeTrace("sound").Where(s => s.StartsWith("announcer") || s.StartsWith("signals"));
            return [.. voices.Select(s => s.Split('/')[^1])];
        }
    }

    [Fact]
    public void Fall_of_a_distant_palace_is_heard_because_the_camera_moves_there()
    {
        foreach (var unit in match.Frame.With<CharacterData>())
            if (match.Frame.Get<CharacterData>(unit) is { Type: UnitType.Base, TeamID: 1 })
                match.Frame.Get<CharacterData>(unit).BaseStats.Health.Value = 0;
        match.RaiseEvent(new EventGameEnded { VictoriousTeam = 0 });
        match.Run(.1f);
        // Other sounds may be in the trace, but this one must occur exactly once.
        Assert.Single(match.TakeTrace("sound"), "match/BaseFalls");
    }

    [Fact]
    public void Attack_sound_plays_on_impact_at_any_attack_speed()
    {
        const string blow = "heroes/dianmao/attack";
        match.LoadSound(blow);
        // Brackets the impact in time: without haste it falls between .2 and .3 seconds after the
        // event, with a haste of 1 between .1 and .2.
        foreach (var (haste, silence) in ((Fp, float)[])[(0, .2f), (1, .1f)])
        {
            match.RaiseEvent(new EventAbilityTriggered
                { Owner = match.Me, Type = AbilityType.Attack, ReductionFactor = haste });
            match.Run(silence);
            Assert.DoesNotContain(blow, match.TakeTrace("sound"));
            match.Run(.1f);
            Assert.Contains(blow, match.TakeTrace("sound"));
        }
    }

    [Fact]
    public void Aiming_a_skill_sounds_until_the_skill_is_used()
    {
        const string start = "heroes/lizi/skill_1_press", hold = "heroes/lizi/skill_1_hold";
        // The old match must go first: its Dispose sets the shared trace output to null, which
        // would cut off a new match created before it.
        match.Dispose();
        match = new("lizi");
        match.LoadSound(start);
        match.LoadSound(hold);
        for (int i = 0; i < 10; i++) Aim();
        // Ten aiming events in ten successive frames must start both sounds once, not ten times.
        Assert.Equal([start, hold], match.TakeTrace("sound").Where(static sound => sound is start or hold));
        match.RaiseEvent(new EventAbilityTriggered { Owner = match.Me, Type = AbilityType.Skill_1 });
        match.Run(.6f);
        var heardSounds = new List<string>();
        // The trace has shown the held sound only once during ten frames of aiming, so it can't
        // tell whether the sound goes on. The listener collects the voices reported from now on.
        match.App.Sound.Listener = voice => heardSounds.Add(voice.Source.SoundName);
        match.Run(.1f);
        Assert.DoesNotContain(hold, heardSounds);
        // Aiming again must bring the sound back within one frame, which also proves that the
        // listener would have caught it before.
        Aim();
        Assert.Contains(hold, heardSounds);

        void Aim()
        {
            match.RaiseEvent(new EventAbilityTriggeredPre { Owner = match.Me, Type = AbilityType.Skill_1 });
            match.Run(1 / 60f);
        }
    }

    [Fact]
    public void Second_form_plays_a_sound_when_it_ends()
    {
        match.Dispose();
        match = new("rongrong");
        match.LoadSound("heroes/rongrong/form_end");
        match.RaiseEvent(new EventPlayCompositeAnimation
            { Owner = match.Me, Type = AbilityType.Skill_3, State = CompositeAnimationState.End });
        match.Run(.1f);
        Assert.Contains("heroes/rongrong/form_end", match.TakeTrace("sound"));
    }
}
