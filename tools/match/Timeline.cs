/*
 * Writes a match as lines of text while a session plays it. The constructor subscribes to the
 * session's events and to its closed ticks, and from then on the session drives everything:
 * handlers turn an event into text, and Line puts the time of play before it. Names, teams and
 * times are looked up in the verified frame when the handler runs, not stored. Winner and Kills
 * are gathered on the way, for whoever needs the result afterwards.
 */
using System.Globalization;
using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Tools;

/// <summary>Prints what happens in a match, with the time of play.</summary>
sealed class Timeline
{
    readonly Session session;
    readonly TextWriter to;
    /// <summary>
    /// Starts with a value that is no phase, so that the first closed tick counts as a change and
    /// its phase is printed.
    /// </summary>
    GamePlayStatus phase = (GamePlayStatus)(-1);

    /// <summary>
    /// Stays -1 until the event for the end of the game arrives.
    /// </summary>
    public int Winner { get; private set; } = -1;
    /// <summary>
    /// Counts fallen heroes only, though the other fallen units are printed as well.
    /// </summary>
    public int Kills { get; private set; }

    public Timeline(Session session, TextWriter to)
    {
        (this.session, this.to) = (session, to);
        session.TickClosed += TellPhase;
        session.Events.Subscribe<EventGameStarted>(this, _ => Started());
        session.Events.Subscribe<EventKillMessage>(this, Killed);
        session.Events.Subscribe<EventInventoryAction>(this, e =>
            Line($"{Name(e.Owner)} {(e.ActionType == InventoryActionType.Purchase ? "buys" : "sells")} {e.ItemIndex}"));
        session.Events.Subscribe<EventChangePlayerAITakeoverStatus>(this, e =>
            Line(e.IsAITakeover ? $"a bot takes over for {Name(e.Owner)}" : $"{Name(e.Owner)} is back"));
        session.Events.Subscribe<EventConfirmCloneHero>(this, e => Line($"all of the team play hero {e.HeroIndex}"));
        session.Events.Subscribe<EventBPConfirmHero>(this, e => Line($"{e.UserId} gets hero {e.HeroIndex}"));
        session.Events.Subscribe<EventGameEnded>(this, e =>
        {
            Winner = e.VictoriousTeam;
            Line($"team {e.VictoriousTeam} wins");
        });
    }

    /// <summary>The lobby's phases, with who sits where when the heroes are fixed.</summary>
    void TellPhase(Frame frame)
    {
        // Called for each closed tick, but goes on only when the status has changed.
        if (frame.Global.Status == phase) return;
        phase = frame.Global.Status;
        // These two have their own lines, from the events for the start and the end. The phase is
        // stored before this return, so that a later change is still noticed.
        if (phase is GamePlayStatus.Game or GamePlayStatus.Finished) return;
        Line(phase switch { GamePlayStatus.ConfirmStartGame => "waiting for everybody", GamePlayStatus.Lobby => "heroes are chosen", _ => "heroes are fixed" });
        if (phase != GamePlayStatus.Prepare) return;
        for (int slot = 0; slot < frame.PlayerCount; slot++)
            if (frame.GetPlayerData(slot) is { } player) Line($"  team {player.TeamID}: {player.Nickname} takes hero {player.HeroIndex}");
        // Bots listed here come from a separate list for each team, not from the player slots
        // above.
        foreach (var seats in (ListOf<RuntimePlayerData>[])[frame.Global.AIPlayersTeamA, frame.Global.AIPlayersTeamB])
            foreach (ref var bot in frame.Open(seats)) Line($"  team {bot.TeamID}: {bot.Nickname} takes hero {bot.HeroIndex}");
    }

    void Started()
    {
        var frame = session.Verified;
        Line("play begins");
        foreach (var entity in frame.With<PlayerData, CharacterData>())
            Line($"team {frame.Get<CharacterData>(entity).TeamID}: {Name(entity)}");
    }

    void Killed(EventKillMessage e)
    {
        // The target may already be gone from the frame. Then the default value stands in, and the
        // line shows the type and team that zero means.
        var unit = session.Verified.Exists(e.Target) ? session.Verified.Get<CharacterData>(e.Target) : default;
        if (unit.Type == UnitType.Hero) Kills++;
        Line($"{Name(e.Owner)} fells {(unit.Type == UnitType.Hero ? Name(e.Target) : $"a {unit.Type} of team {unit.TeamID}")}");
    }

    /// <summary>
    /// Falls back in steps: nickname and hero for a player, the unit's type for anything else with
    /// character data, and "somebody" for the rest, such as an entity that no longer exists.
    /// </summary>
    string Name(EntityRef entity)
    {
        var frame = session.Verified;
        if (!frame.Has<PlayerData>(entity)) return frame.Has<CharacterData>(entity) ? frame.Get<CharacterData>(entity).Type.ToString() : "somebody";
        ref var player = ref frame.Get<PlayerData>(entity);
        string hero = frame.Assets.Find(player.Info)?.HeroName ?? "?";
        return $"{player.Nickname} ({hero})";
    }

    void Line(string text)
    {
        double time = session.Verified.Global.GameTime.ToDouble();
        // The cast comes before the division, so minutes are whole: 75.5 seconds become 01:15.5.
        // The invariant culture keeps the decimal point the same on every machine.
        to.WriteLine(string.Create(CultureInfo.InvariantCulture, $"{(int)time / 60:00}:{time % 60:00.0}  {text}"));
    }
}
