/*
 * Turns the events of a running session into readable lines of text and keeps the winner and the
 * number of hero kills. The constructor does all the wiring, so the object needs no further calls:
 * its handlers run when the session raises events. They look up names, teams and the match time in
 * the session's verified frame at that moment, so a line reflects the frame's state when the
 * handler runs.
 */
using System.Globalization;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

/// <summary>Prints what happens in a match, with the time since the lobby opened, and later the match time.</summary>
sealed class Timeline
{
    readonly Session session;
    readonly TextWriter output;

    /// <summary>The winning team; -1 if no team has won.</summary>
    public int Winner { get; private set; } = -1;
    public int Kills { get; private set; }

    public Timeline(Session session, TextWriter output)
    {
        this.session = session;
        this.output = output;
        session.TickVerified += new LobbyTimeline(Print).OnTickClosed;
        session.Events.Subscribe<EventGameStarted>(this, _ => PrintTeams());
        session.Events.Subscribe<EventKillMessage>(this, PrintKill);
        session.Events.Subscribe<EventInventoryAction>(this, e =>
        {
            string action = e.ActionType == InventoryActionType.Purchase
                ? "buys equipment" : "sells the equipment in slot";
            Print($"{GetName(e.Owner)} {action} {e.ItemIndex}");
        });
        session.Events.Subscribe<EventChangePlayerAITakeoverStatus>(this, e =>
            Print(e.IsAITakeover ? $"a bot takes over for {GetName(e.Owner)}" : $"{GetName(e.Owner)} is back"));
        session.Events.Subscribe<EventGameEnded>(this, e =>
        {
            Winner = e.VictoriousTeam;
            Print($"team {e.VictoriousTeam} wins");
        });
    }

    void PrintTeams()
    {
        var frame = session.Verified;
        foreach (var entity in frame.With<PlayerData, CharacterData>())
            Print($"team {frame.Get<CharacterData>(entity).TeamID}: {GetName(entity)}");
    }

    void PrintKill(EventKillMessage e)
    {
        // The target may no longer exist in the verified frame, so its data is read only after the
        // check; otherwise default values stand in.
        var unit = session.Verified.Exists(e.Target) ? session.Verified.Get<CharacterData>(e.Target) : default;
        // Other units get a line too, but only heroes count.
        if (unit.Type == UnitType.Hero) Kills++;
        string victim = unit.Type == UnitType.Hero ? GetName(e.Target) : $"a {unit.Type} of team {unit.TeamID}";
        Print($"{GetName(e.Owner)} kills {victim}");
    }

    /// <summary>
    /// Checks for player data first, because a hero has character data as well and would otherwise
    /// be named by its unit type.
    /// </summary>
    string GetName(EntityRef entity)
    {
        var frame = session.Verified;
        if (!frame.Has<PlayerData>(entity))
            return frame.Has<CharacterData>(entity) ? frame.Get<CharacterData>(entity).Type.ToString() : "unknown";
        ref var player = ref frame.Get<PlayerData>(entity);
        string hero = frame.Assets.Find(player.Info)?.HeroName ?? "?";
        return $"{player.Nickname} ({hero})";
    }

    void Print(string text) => Print(session.Verified.Global.GameTime.ToDouble(), text);

    /// <summary>
    /// The cast applies before the division, so minutes are whole: 75.5 seconds gives 75 / 60 = 1
    /// and a rest of 15.5, printed as 01:15.5.
    /// </summary>
    void Print(double time, string text) =>
        output.WriteLine(string.Create(CultureInfo.InvariantCulture, $"{(int)time / 60:00}:{time % 60:00.0}  {text}"));
}
