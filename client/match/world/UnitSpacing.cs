using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>
/// Units don't push each other: in the match two mice often stand in the very same spot, and so does a hero with the one at
/// whom he has leapt. So that both are seen, each is shown a little aside of the other. Mice give way to heroes. The own hero stays: his player aims from there.
/// </summary>
public sealed class UnitSpacing : Component
{
    /// <summary>Units between two heroes, and between a mouse and anybody; how quickly they make room.</summary>
    const float HeroRoom = 1.7f, MouseRoom = .9f, Haste = 6;

    /// <summary>Who stands before another needs so many times the room: seen from above, he would still cover his face.</summary>
    const float Depth = 1.4f;

    /// <summary>Who came first steps this way: in one spot there is no other direction.</summary>
    static readonly Vector2 first = new(.25f, .12f);

    readonly List<CharacterEntityView> units = [];
    readonly List<Vector2> ways = [];

    protected override void OnUpdate(float time)
    {
        Gather();
        for (int i = 0; i < units.Count; i++)
            for (int k = i + 1; k < units.Count; k++) Part(i, k);
        for (int i = 0; i < units.Count; i++) units[i].Aside += (ways[i] - units[i].Aside) * Math.Min(1, time * Haste);
    }

    /// <summary>The own hero first.</summary>
    void Gather()
    {
        units.Clear();
        ways.Clear();
        if (EntityViews.Instance is not { } views) return;
        for (int i = 0; i < views.Count; i++)
            if (views[i] is CharacterEntityView { Type: UnitType.Minion or UnitType.Hero } unit)
            {
                units.Insert(IsOwn(unit) ? 0 : units.Count, unit);
                ways.Add(default);
            }
    }

    static bool IsOwn(CharacterEntityView unit) => unit.Type == UnitType.Hero && GameManager.IsLocalPlayer(unit.Entity, true);

    static bool IsSeen(CharacterEntityView unit) => unit is { LookAlpha: > 0, Player.Alpha: > 0 };

    void Part(int i, int k)
    {
        var (one, other) = (units[i], units[k]);
        if (!IsSeen(one) || !IsSeen(other)) return;                                     // or who hides would be found by it
        var way = (one.Spot - other.Spot) / new Vector2(1, Depth);
        float apart = way.Length(), room = one.Type == UnitType.Hero && other.Type == UnitType.Hero ? HeroRoom : MouseRoom;
        if (apart >= room) return;
        // A hero has before him whom he strikes.
        bool isRight = one.Type == UnitType.Hero ? !one.FaceRight : one.Entity.Index < other.Entity.Index;
        way = Vector2.Normalize(way + (isRight ? first : -first)) * (room - apart) * new Vector2(1, Depth);
        float share = IsOwn(one) ? 0 : one.Type == other.Type ? .5f : one.Type == UnitType.Hero ? 0 : 1;
        (ways[i], ways[k]) = (ways[i] + way * share, ways[k] - way * (1 - share));
    }
}
