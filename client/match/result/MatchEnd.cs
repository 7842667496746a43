using Velmora.Client.Lobby;
using Velmora.Screen.Storage;
using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>
/// The result of a match for the local player. The server calculates the rewards. Until they arrive, this device shows
/// the rewards that it expects. Spectators get nothing. This class works without a window.
/// </summary>
/// <param name="matchId">the match's ID at the server; empty if it was played on this device</param>
public sealed class MatchEnd(MatchScores scores, bool isWatching, Preferences preferences, string matchId = "")
{
    public MatchScores Scores => scores;
    public bool IsWatching => isWatching;
    public DateTime StartTime { get; } = DateTimeUtil.GetLocalTime().AddSeconds(-scores.Seconds);

    /// <summary>The rewards to show: at first the expected rewards, later the rewards from the server.</summary>
    public MatchOutcome Rewards { get; private set; } = new();

    /// <summary>
    /// Whether the match has no result, for example because the server was updated during it. Such a match changes
    /// nothing for its players.
    /// </summary>
    public bool CountsForNobody { get; private set; }

    /// <summary>Raised when the server's rewards differ from the expected ones.</summary>
    public event Action? RewardsCorrected;

    /// <summary>The rewards from the server; null if they are unknown.</summary>
    public Task<MatchOutcome?> ServerRewards { get; private set; } = Task.FromResult<MatchOutcome?>(null);

    /// <summary>The room to which the player can return; null if it is unknown, or if the mode has none.</summary>
    public LobbyState.Team? TeamRoom { get; private set; }

    static TapDataStorage Store => TapDataStorage.Instance;

    MatchModeType Mode => scores.Mode;
    MatchMode Rules => MatchMode.Of(Mode);

    /// <summary>
    /// Requests the rewards, or completes the tutorial, and finds the way back to the player's friends.
    /// </summary>
    public void Settle()
    {
        if (isWatching || scores.LocalHero == null) return;
        if (Rules.Rewards.HasFlag(Sim.MatchRewards.Tutorial)) FinishTutorial();
        else if (matchId != "")
        {
            Rewards = Store.PredictRewards(Result);
            ServerRewards = CorrectRewards(Store.EndMatch(matchId));
        }
        if (Rules.HasTeamRoom) _ = Cloud.RunAndLogErrors(SetTeamRoom);
    }

    async Task<MatchOutcome?> CorrectRewards(Task<ActionResult<MatchOutcome>?> request)
    {
        var result = await request;
        if (result == null) return null;
        var serverRewards = result.Result;
        bool wasPredictionRight = serverRewards == Rewards;
        Rewards = serverRewards;
        CountsForNobody = serverRewards == new MatchOutcome();
        if (!wasPredictionRight) RewardsCorrected?.Invoke();
        return serverRewards;
    }

    /// <summary>Reports a player. The server handles it as soon as it knows the result of the match.</summary>
    public void ReportPlayer(string player, int[] reasons, string explanation)
    {
        if (matchId != "") Outbox.Instance.Post(new Accuse(matchId, player, reasons, explanation), "举报没有送达");
    }

    /// <summary>The result according to this device, from which it predicts the rewards.</summary>
    MatchResult Result
    {
        get
        {
            var heroes = scores.Heroes.Select(static hero =>
                hero with { Role = GameData.HeroOf(hero.Info)?.Role ?? 0 });
            var players = scores.Heroes.Where(static hero => hero.UserId != LobbySystem.BotUserId)
                .Select(static hero => new MatchParticipant(hero.UserId, WasReady: true, SawEnd: true,
                    CameWithFriends: false, Curses: 0, hero.Raise.FloorToInt));
            return new(matchId, Mode, scores.GameTime, scores.WinTeam, scores.Kills, [.. heroes], [.. players])
            {
                Towers = scores.Towers,
            };
        }
    }

    /// <summary>
    /// Sets the room of the player's team. If the lobby doesn't know the room, it is in the record of the team's search
    /// for a match.
    /// </summary>
    async Task SetTeamRoom()
    {
        TeamRoom = GameLobby.Instance.FindTeamRoom();
        if (TeamRoom != null) return;
        var search = await Store.GetMatchingForm();
        if (search?.teamingRoomName is { Length: > 0 } room) TeamRoom = new(Mode, room);
    }

    void FinishTutorial()
    {
        UserManager.Instance.isCompletedNoviceGuidanceGame = true;
        preferences.SetInt(LoginManager.TutorialCompletedKey, 1);
        preferences.SetText(LoginManager.TutorialPlayerKey, UserManager.Instance.ObjectId);
        if (UserManager.Instance.Account.isCompletedNoviceGuidance) return;             // the reward is only given once
        Rewards = new(RewardCalculator.TutorialReward.Coin, RewardCalculator.TutorialReward.Xp);
        _ = Store.Execute(new CompleteTutorial());
    }
}
