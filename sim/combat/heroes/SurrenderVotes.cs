using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Surrender votes. A team surrenders when all of its heroes agree.</summary>
public static class SurrenderVotes
{
    /// <summary>Seconds for which a vote stays open.</summary>
    public const int Duration = 120;

    /// <summary>
    /// Seconds from the start of a vote until the same team can start another one. The delay applies to all players of
    /// the team.
    /// </summary>
    const int MinVoteInterval = 60;

    /// <summary>Maximum number of heroes that vote in a team.</summary>
    public const int MaxVoters = 3;

    public const int NotVoted = -1, Agreed = 1, Refused = 2;

    internal static void ExpireVote(ref SurrenderData vote, Fp time)
    {
        if (vote.IsSurrender && time - vote.SurrenderTime > Duration) vote.IsSurrender = false;
    }

    /// <summary>Whether the unit belongs to a team and may vote.</summary>
    internal static bool HasVote(in CharacterData unit) => unit.TeamID is 0 or 1;

    /// <summary>
    /// Returns the seconds until a team can start another vote; 0 or less: now. Practice mode has no such delay.
    /// </summary>
    public static Fp GetSecondsToNextVote(Frame frame, int team)
    {
        Fp lastStart = frame.Global.Vote(team).SurrenderTime;
        if (lastStart <= 0 || frame.Config.MatchModeType == MatchModeType.Practice) return 0;
        return lastStart + MinVoteInterval - frame.Global.GameTime;
    }

    internal static void HandleCommand(Frame frame, in Hero hero, SurrenderCommand command)
    {
        if (!HasVote(hero.Unit)) return;
        ref var vote = ref frame.Global.Vote(hero.Unit.TeamID);
        bool isNewVote = command.IsSurrender && !vote.IsSurrender && GetSecondsToNextVote(frame, hero.Unit.TeamID) <= 0;
        if (isNewVote)
        {
            for (int seat = 0; seat < MaxVoters; seat++)
            {
                vote.Players[seat] = NotVoted;
                vote.Results[seat] = NotVoted;
            }
            vote.IsSurrender = true;
            vote.SurrenderTime = frame.Global.GameTime;
            vote.SurrenderTeam = hero.Unit.TeamID;
        }
        if (!vote.IsSurrender) return;
        Vote(frame, hero.Entity, hero.Unit, hero.Player, isNewVote || command.IsAgree, command.IsRefuse);
    }

    /// <summary>Records a vote. Returns false if the player has already voted: votes can't be changed.</summary>
    static bool RecordVote(ref SurrenderData vote, int seat, int result)
    {
        if (seat is < 0 or >= MaxVoters || vote.Players[seat] != NotVoted) return false;
        vote.Players[seat] = seat;
        vote.Results[seat] = result;
        return true;
    }

    /// <summary>Records a vote, and ends the match if all heroes of the team have agreed.</summary>
    internal static void Vote(Frame frame, EntityRef hero, in CharacterData unit, in PlayerData player, bool isAgree,
        bool isRefuse)
    {
        ref var match = ref frame.Global;
        int team = unit.TeamID;
        ref var vote = ref frame.Global.Vote(team);
        int seat = (int)player.Index;
        if (!isAgree && !isRefuse) return;
        bool isCast = RecordVote(ref vote, seat, isAgree ? Agreed : Refused);
        if (!isCast) return;

        bool isUnanimous = true, isComplete = true;
        int voters = Math.Min(match.Voters(team), MaxVoters);
        for (int i = 0; i < voters; i++)
        {
            isUnanimous &= vote.Results[i] == Agreed;
            isComplete &= vote.Results[i] != NotVoted;
        }
        if (isComplete) vote.IsSurrender = false;
        if (isUnanimous)
        {
            frame.Events.SurrenderMessage(team);
            frame.Signals.GameEnded(Globals.GetOpposingTeam(team));
            if (frame.Config.MatchModeType != MatchModeType.Solo) DestroyPalace(frame, team);
        }
        frame.Events.Surrender(hero, team);
    }

    /// <summary>Counts the heroes of each team, if they haven't been counted yet. All of them must agree.</summary>
    internal static void CountTeams(Frame frame)
    {
        if (frame.Global.Voters(0) != 0 || frame.Global.Voters(1) != 0) return;
        foreach (var entity in frame.With<PlayerData, CharacterData>())
        {
            int team = frame.Get<CharacterData>(entity).TeamID;
            if (team is 0 or 1) frame.Global.Voters(team)++;
        }
    }

    internal static void DestroyPalace(Frame frame, int team)
    {
        foreach (var entity in frame.With<TowerData, CharacterData>().SkipCulled())
        {
            ref var unit = ref frame.Get<CharacterData>(entity);
            if (unit.TeamBase && unit.TeamID == team) unit.BaseStats.Health.Value = 0;
        }
    }
}
