using Velmora.Client;
using Velmora.Client.Core;
using Velmora.Client.Match;
using Velmora.Client.Ranks;
using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Tools;

/// <summary>Whole matches, as fast as the machine can: a bot's hands are his.</summary>
sealed partial class MonthPlayer
{
    const int Breath = 3600;

    static readonly MatchModeType[] modes = [MatchModeType.Matching, MatchModeType.Qualifying, MatchModeType.AIMatching];

    async Task Play(int round)
    {
        var mode = modes[(round + number) % modes.Length];
        if (mode == MatchModeType.Qualifying) await Qualifying.Load();
        var config = LocalMatch.Settings(mode, 1, chance.Next(), "en");
        config.GameNetMode = GameNetMode.Local;
        var session = new LocalSession(GameData.Content.NewMatch(config));
        var owned = GameData.Heroes.Where(static hero => LobbySystem.IsDrawn(hero.Index) && Player.unlockHero.GetValueOrDefault(hero.HeroName, hero.Price == null)).ToArray();
        session.SendRecord(0, LocalMatch.Player(owned[chance.Next(owned.Length)], chance.Next(2), Player.UserName));
        while (session.Verified.Global.Status != GamePlayStatus.Finished)
        {
            for (int i = 0; i < Breath && session.Verified.Global.Status != GamePlayStatus.Finished; i++) session.RunTick();
            await Task.Delay(1);
        }
        await Settle(session.Verified);
    }

    async Task Settle(Frame frame)
    {
        var own = HeroMovementSystem.GetHeroEntity(frame, 0);
        frame.Get<Score>(own).HangUpTime = 0;                     // the match takes him for somebody who has gone
        int winner = WatchedMatch.WinnerOf(frame);
        if (winner < 0) throw new InvalidOperationException("a match has ended without a fallen palace");
        var scores = MatchScores.Of(frame, winner, own);
        var end = new MatchEnd(scores, isWatching: false, app.Preferences);
        end.Settle();
        Earn(end.Coin ?? 0);
        books.Note(Goods.Tickets, end.Cash ?? 0);
        books.Note(Goods.Keys, end.Keys ?? 0);
        if (scores.Mode == MatchModeType.Qualifying) await Qualifying.Settle(scores);
    }

    void Earn(int coins)
    {
        report.Coins += coins;
        books.Note(Goods.Coins, coins);
    }
}
