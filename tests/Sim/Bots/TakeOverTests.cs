using System.Runtime.CompilerServices;
using Velmora.Engine;

namespace Velmora.Sim.Tests;

public sealed class TakeOverTests
{
    // the first three in seconds of play
    const int Away = 60, Back = 90, End = 100, Rate = 60;

    /// <summary>Two players and four bots on a relay. One of the players is away for half a minute.</summary>
    [Fact]
    public void Bot_takes_over_the_hero_of_an_absent_player_and_gives_it_back()
    {
        var relay = new Relay(new MatchRules());
        using var session = Begin(relay, people: [0, 1]);
        var frame = session.Verified;
        var changes = new List<string>();
        session.Events.Subscribe<EventChangePlayerAITakeoverStatus>(this, e =>
        {
            int slot = frame.Get<PlayerData>(e.Owner).Player.Slot;
            changes.Add($"{slot} {e.IsAITakeover} {frame.Global.GameTime.RoundToInt}");
        });
        var held = Unsafe.BitCast<Input, UInt128>(default);
        Fp walked = 0;
        int lastBlow = 0, leftAt = 0;
        FpVec2 place = default;
        while (frame.Global.GameTime < End || frame.Global.Status != GamePlayStatus.Game)
        {
            double time = frame.Global.Status == GamePlayStatus.Game ? frame.Global.GameTime.ToDouble() : 0;
            relay.Input(0, relay.Open, held);
            if (time is < Away or >= Back) relay.Input(1, relay.Open, held);
            relay.Close();
            session.Update(1.0 / Rate);
            if (time < Away) leftAt = frame.Tick;
            if (time is < Away + 2 or >= Back) continue;
            foreach (var hero in frame.With<PlayerData>())
                if (frame.Get<PlayerData>(hero).Player.Slot == 1)
                {
                    var now = frame.Get<Transform2D>(hero).Position;
                    if (place != default) walked += FpVec2.Distance(place, now);
                    place = now;
                    lastBlow = frame.Get<CharacterData>(hero).AttackingFrame;
                }
        }
        Assert.Equal([$"1 True {Away + 1}", $"1 False {Back}"], changes);
        Assert.True(walked > 10, $"the hero only walked {walked}");
        Assert.True(lastBlow > leftAt, "the hero has hit nobody");
    }

    /// <summary>
    /// In a team of two players and a bot, one player asks to surrender just after the other has lost the connection.
    /// </summary>
    [Fact]
    public void Bot_doesnt_vote_to_surrender_in_the_first_minute_after_taking_over()
    {
        var relay = new Relay(new MatchRules());
        using var session = Begin(relay, people: [0, 0]);
        var frame = session.Verified;
        var answers = new List<int>();
        session.Events.Subscribe<EventSurrender>(this, e => answers.Add(frame.Global.GameTime.RoundToInt));
        for (bool hasAsked = false; frame.Global.Status < GamePlayStatus.Finished; session.Update(1.0 / Rate))
        {
            bool plays = frame.Global.Status == GamePlayStatus.Game;
            relay.Input(0, relay.Open, 0);
            if (!plays || frame.Global.GameTime < 10) relay.Input(1, relay.Open, 0);
            else if (!hasAsked && frame.Global.GameTime > 12)
            {
                hasAsked = true;
                session.SendCommand(0, new SurrenderCommand { IsSurrender = true });
            }
            relay.Close();
            Assert.True(!plays || frame.Global.GameTime < 12 + 120, "the bot never agrees");
        }
        Assert.Equal(3, answers.Count);   // one event for each vote
        Assert.Equal(12, answers[0]);
        Assert.InRange(answers[1], 15, 21);
        Assert.InRange(answers[2], 10 + 60, 10 + 60 + 11);
    }

    /// <param name="people">teams of the players; bots take the other seats</param>
    static RelaySession Begin(Relay relay, int[] people)
    {
        var content = GameContent.Content;
        var config = content.NewConfig();
        config.Seed = 3;
        config.MatchModeType = MatchModeType.CreateRoom;
        config.TeamSize = 3;
        config.PlayersCount = 6;
        config.AiPlayerCount = 6 - people.Length;
        config.IsFillAi = true;
        config.TotalField = 3;
        config.LobbyTime = 1;
        var session = new RelaySession(new SimulatedLink(relay, config.ToByteArray(), 1), content.NewMatch);
        for (int slot = 0; slot < people.Length; slot++)
            session.SendRecord(slot, new RuntimePlayer
            {
                TeamID = people[slot], HeroIndex = 2 + slot, HeroPrototype = config.BotPrototypes[2 + slot],
                HeroName = config.BotName[2 + slot], Lock = true,
            });
        return session;
    }
}
