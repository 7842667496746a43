using System.Runtime.CompilerServices;
using Velmora.Simulation;

namespace Velmora.Sim.Tests;

public sealed class TakeOverTests
{
    const int Away = 60, Back = 90, End = 100, Rate = 60;

    /// <summary>Two people and four bots over a relay; one of the two is away for half a minute.</summary>
    [Fact]
    public void A_bot_plays_for_a_player_who_is_away_and_gives_his_hero_back()
    {
        var content = Content.Load(ContentCheckTests.Data);
        var config = content.NewConfig();
        config.Seed = 3;
        config.MatchModeType = MatchModeType.CreateRoom;
        config.TeamSize = 3;
        config.PlayersCount = 6;
        config.AiPlayerCount = 4;
        (config.IsFillAi, config.TotalField, config.LobbyTime) = (true, 3, 1);
        var relay = new Relay(new MatchRules());
        using var session = new RelaySession(new UnsteadyLink(relay, config.ToByteArray(), 1), content.NewMatch);
        var frame = session.Verified;
        var changes = new List<string>();
        session.Events.Subscribe<EventChangePlayerAITakeoverStatus>(this, e =>
            changes.Add($"{frame.Get<PlayerData>(e.Owner).Player.Slot} {e.IsAITakeover} {frame.Global.GameTime.RoundToInt}"));
        for (int slot = 0; slot < 2; slot++)
            session.SendRecord(slot, new RuntimePlayer
            {
                TeamID = slot, HeroIndex = 2 + slot, HeroPrototype = config.BotPrototypes[2 + slot], HeroName = config.BotName[2 + slot], Lock = true,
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
        Assert.True(walked > 10, $"he walked {walked}");
        Assert.True(lastBlow > leftAt, "he has hit nobody");
    }
}
