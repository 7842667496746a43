using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>
/// Units don't push each other: in the match two mice often stand in the very same spot, and so does a hero with the one at
/// whom he has leapt. So that both are seen, each is shown a little aside of the other. Mice give way to heroes. The own hero stays: his
/// player aims from there.
/// </summary>
public sealed class UnitSpacing : Component
{
    /// <summary>Units between two heroes, more for who has grown, a hero and a mouse, and two mice; how quickly they make room.</summary>
    const float HeroRoom = 1.7f, Respect = 1.15f, MouseRoom = .9f, Haste = 12;

    /// <summary>Where many heroes meet, each gets so much more for every one beyond the second who is so near: they are to be told apart at a glance.</summary>
    const float MoreRoom = .2f, Near = 5;

    /// <summary>Who stands before another needs so many times the room: seen from above, he would still cover his face.</summary>
    const float Depth = 1.4f;

    /// <summary>A giant hides who stands behind him much farther than before him: by so much for each size more.</summary>
    const float Behind = 2;

    /// <summary>Who came first steps this way: in one spot, so near to each other, there is no other direction.</summary>
    const float Same = .3f;
    static readonly Vector2 first = new(.25f, .12f);

    /// <summary>
    /// Whoever has made room stays on that side, and comes back slowly: looked for anew, it would be now on one side, now on the other
    /// of who walks past him.
    /// </summary>
    const float Memory = .8f;

    /// <summary>In a crowd whoever makes room stands in somebody else's: so many times all look again. Nobody is shown farther aside than that.</summary>
    const int Rounds = 4;
    const float Farthest = 2.5f;

    readonly List<CharacterEntityView> units = [];
    readonly List<Vector2> places = [];
    readonly List<float> crowd = [];

    protected override void OnUpdate(float time)
    {
        Gather();
        for (int round = 0; round < Rounds; round++)
            for (int i = 0; i < units.Count; i++)
                for (int k = i + 1; k < units.Count; k++) Part(i, k);
        for (int i = 0; i < units.Count; i++)
        {
            var aside = places[i] - units[i].Spot;
            if (aside.Length() > Farthest) aside *= Farthest / aside.Length();
            if (units[i].Post is { } post) units[i].Aside = post - units[i].Spot;
            else units[i].Aside += (aside - units[i].Aside) * Math.Min(1, time * Haste);
        }
    }

    /// <summary>The own hero first.</summary>
    void Gather()
    {
        units.Clear();
        places.Clear();
        if (EntityViews.Instance is not { } views) return;
        for (int i = 0; i < views.Count; i++)
            if (views[i] is CharacterEntityView { Type: UnitType.Minion or UnitType.Hero } unit) units.Insert(IsOwn(unit) ? 0 : units.Count, unit);
        crowd.Clear();
        foreach (var unit in units)
        {
            places.Add(unit.Spot + unit.Aside * Memory);
            int others = 0;
            if (unit.Type == UnitType.Hero)
                foreach (var other in units)
                    if (other.Type == UnitType.Hero && other != unit && IsSeen(other) && Vector2.Distance(unit.Spot, other.Spot) < Near) others++;
            crowd.Add(Math.Max(0, others - 1) * MoreRoom);
        }
    }

    static bool IsOwn(CharacterEntityView unit) => unit.Type == UnitType.Hero && GameManager.IsLocalPlayer(unit.Entity, true);

    static bool IsSeen(CharacterEntityView unit) => unit is { LookAlpha: > 0, Player.Alpha: > 0, HasFallen: false };

    void Part(int i, int k)
    {
        var (one, other) = (units[i], units[k]);
        bool areHeroes = one.Type == UnitType.Hero && other.Type == UnitType.Hero;
        var (size, otherSize) = areHeroes ? (one.LookScale / EntityView.HeroScale, other.LookScale / EntityView.HeroScale) : (1, 1);
        float room = areHeroes ? HeroRoom * (size + otherSize) / 2 + Math.Min(crowd[i], crowd[k]) : one.Type == other.Type ? MouseRoom : Respect;
        if (Math.Abs(places[i].X - places[k].X) >= room) return;
        if (!IsSeen(one) || !IsSeen(other)) return;                                     // or who hides would be found by it
        var way = (places[i] - places[k] + new Vector2(0, Behind * (size - otherSize))) / new Vector2(1, Depth);
        float apart = areHeroes ? MathF.Sqrt((way * way).Length()) : way.Length();      // heroes are broad: their room is a square with round corners
        if (apart >= room) return;
        // A hero has before him whom he strikes, also when he turns to strike.
        bool isRight = one.Type == UnitType.Hero ? !one.FaceRight : one.Entity.Index < other.Entity.Index;
        bool isBehind = way.X > 0 != isRight && Vector2.Distance(one.Spot, other.Spot) < Same;
        if (apart < Same || isBehind) way = isRight ? first : -first;
        way = Vector2.Normalize(way) * (isBehind ? room + apart : room - apart) * new Vector2(1, Depth);
        float share = IsOwn(one) ? 0 : one.Type == other.Type ? .5f : one.Type == UnitType.Hero ? 0 : 1;
        (places[i], places[k]) = (places[i] + way * share, places[k] - way * (1 - share));
    }
}
