using System.Globalization;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

/// <summary>Prints what happens in a match, with the time since the lobby opened, and later the match time.</summary>
sealed class Timeline
{
    readonly Session session;
    readonly TextWriter to;

    public int Winner { get; private set; } = -1;
    public int Kills { get; private set; }

    public Timeline(Session session, TextWriter to)
    {
        this.session = session;
        this.to = to;
        session.TickClosed += new LobbyTimeline(Line).Tell;
        session.Events.Subscribe<EventGameStarted>(this, _ => Started());
        session.Events.Subscribe<EventKillMessage>(this, Killed);
        session.Events.Subscribe<EventInventoryAction>(this, e =>
        {
            string action = e.ActionType == InventoryActionType.Purchase
                ? "buys equipment" : "sells the equipment in slot";
            Line($"{Name(e.Owner)} {action} {e.ItemIndex}");
        });
        session.Events.Subscribe<EventChangePlayerAITakeoverStatus>(this, e =>
            Line(e.IsAITakeover ? $"a bot takes over for {Name(e.Owner)}" : $"{Name(e.Owner)} is back"));
        session.Events.Subscribe<EventGameEnded>(this, e =>
        {
            Winner = e.VictoriousTeam;
            Line($"team {e.VictoriousTeam} wins");
        });
    }

    void Started()
    {
        var frame = session.Verified;
        foreach (var entity in frame.With<PlayerData, CharacterData>())
            Line($"team {frame.Get<CharacterData>(entity).TeamID}: {Name(entity)}");
    }

    void Killed(EventKillMessage e)
    {
        var unit = session.Verified.Exists(e.Target) ? session.Verified.Get<CharacterData>(e.Target) : default;
        if (unit.Type == UnitType.Hero) Kills++;
        string victim = unit.Type == UnitType.Hero ? Name(e.Target) : $"a {unit.Type} of team {unit.TeamID}";
        Line($"{Name(e.Owner)} kills {victim}");
    }

    string Name(EntityRef entity)
    {
        var frame = session.Verified;
        if (!frame.Has<PlayerData>(entity))
            return frame.Has<CharacterData>(entity) ? frame.Get<CharacterData>(entity).Type.ToString() : "unknown";
        ref var player = ref frame.Get<PlayerData>(entity);
        string hero = frame.Assets.Find(player.Info)?.HeroName ?? "?";
        return $"{player.Nickname} ({hero})";
    }

    void Line(string text) => Line(session.Verified.Global.GameTime.ToDouble(), text);

    void Line(double time, string text) =>
        to.WriteLine(string.Create(CultureInfo.InvariantCulture, $"{(int)time / 60:00}:{time % 60:00.0}  {text}"));
}
