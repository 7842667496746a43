using Velmora.Client.Core;
using Velmora.Client.Match;
using Velmora.Client.Ranks;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Tools;

// The player's matches, with other players who are searching.
sealed partial class MonthPlayer
{
    static readonly MatchModeType[] modes = [MatchModeType.Matching, MatchModeType.Qualifying];

    PlayerWithoutWindow? matchPlayer;

    /// <summary>Waits until all players who have another match today are ready, so that they find each other.</summary>
    static async Task WaitForOthers()
    {
        Console.WriteLine(ReadyMark);
        await ReadLine();
    }

    /// <param name="team">number of friends who search together; the player leads them, or follows</param>
    async Task Play(MatchModeType mode, int team = 1, bool follows = false, string? friend = null)
    {
        if (mode == MatchModeType.Qualifying) await Qualifying.LoadRank();
        var ownedHeroes = GameData.Heroes.Where(static hero => hero.CanBeRandom
            && Player.unlockHero.GetValueOrDefault(hero.HeroName, hero.Price == null))
            .Select(static hero => hero.Index).ToArray();
        do
        {
            while (Player.SuspensionTime > 0) await Task.Delay(PollMilliseconds);
            matchPlayer = new(app, mode, random.Next())
            {
                TeamSize = team, IsFollower = follows, Heroes = ownedHeroes, GetInvitation = WaitForInvitation,
                GetNextFriendId = () => Task.FromResult(friend), Substitute = FinishMatch
            };
            // If the search fails, the player continues alone.
            team = 1;
            follows = false;
        }
        while (!await TryPlay(matchPlayer));
        // The match may have been over when the player returned to it.
        if (matchPlayer.Result == null || await matchPlayer.Result.ServerRewards is not { } gains)
        {
            await balances.Resync(Currency.Coins, Currency.Tickets, Currency.Keys);
            return;
        }
        AddGains(gains);
    }

    void AddGains(MatchOutcome gains)
    {
        Earn(gains.Coin ?? 0);
        balances.AddChange(Currency.Tickets, gains.Cash ?? 0);
        balances.AddChange(Currency.Keys, gains.Keys ?? 0);
    }

    /// <returns>false if the match was called off or not found</returns>
    async Task<bool> TryPlay(PlayerWithoutWindow player)
    {
        try { return await player.Play(); }
        catch (TimeoutException exception)
        {
            report.RepeatedActions.Add($"day {clock.Days + 1}: {exception.Message}");
            string match = Client.Match.ServerMatch.IdOf(RunningMatches.Current);
            GameManager.Leave(app);
            // The server may have settled the match without the player.
            if (match != "" && await Store.EndMatch(match) is { } outcome) AddGains(outcome.Result);
            return false;
        }
    }

    static async Task<string?> WaitForInvitation() =>
        await ReadLine() is { Length: > 0 } room ? room
            : throw new TimeoutException("timed out waiting for the friend's invitation");

    async Task<Frame> FinishMatch(string match, Session session)
    {
        report.MatchesPlayed++;
        report.OtherPlayersMet += Enumerable.Range(0, session.Verified.PlayerCount)
            .Count(slot => session.Verified.GetPlayerData(slot) != null) - 1;
        if (finisher.HandOver(match, session)) Console.WriteLine(MatchMark + match);
        var today = DateTimeUtil.GetBeiJingTime().Date;
        var season = Season.At(DateTimeUtil.GetWorldTime());
        var lastFrame = await finisher.WaitForEnd(match, session);
        if (today != DateTimeUtil.GetBeiJingTime().Date || season != Season.At(DateTimeUtil.GetWorldTime()))
            report.MatchesPastMidnight++;
        return lastFrame;
    }

    void Earn(int coins)
    {
        report.Coins += coins;
        balances.AddChange(Currency.Coins, coins);
    }
}
