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
    const float HeroRoom = 1.7f, Respect = 1.15f, MouseRoom = .9f, Haste = 6;

    /// <summary>Who stands before another needs so many times the room: seen from above, he would still cover his face.</summary>
    const float Depth = 1.4f;

    /// <summary>Who came first steps this way: in one spot, so near to each other, there is no other direction.</summary>
    const float Same = .3f;
    static readonly Vector2 first = new(.25f, .12f);

    /// <summary>In a crowd whoever makes room stands in somebody else's: so many times all look again. Nobody is shown farther aside than that.</summary>
    const int Rounds = 4;
    const float Farthest = 2;

    readonly List<CharacterEntityView> units = [];
    readonly List<Vector2> places = [];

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
            units[i].Aside += (aside - units[i].Aside) * Math.Min(1, time * Haste);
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
        foreach (var unit in units) places.Add(unit.Spot);
    }

    static bool IsOwn(CharacterEntityView unit) => unit.Type == UnitType.Hero && GameManager.IsLocalPlayer(unit.Entity, true);

    static bool IsSeen(CharacterEntityView unit) => unit is { LookAlpha: > 0, Player.Alpha: > 0, HasFallen: false };

    void Part(int i, int k)
    {
        var (one, other) = (units[i], units[k]);
        float size = one.Type == UnitType.Hero && other.Type == UnitType.Hero ? (one.LookScale + other.LookScale) / 2 / EntityView.HeroScale : 1;
        if (Math.Abs(places[i].X - places[k].X) >= HeroRoom * size) return;
        if (!IsSeen(one) || !IsSeen(other)) return;                                     // or who hides would be found by it
        var way = (places[i] - places[k]) / new Vector2(1, Depth);
        float apart = way.Length(), room = one.Type != other.Type ? Respect : one.Type == UnitType.Hero ? HeroRoom * size : MouseRoom;
        if (apart >= room) return;
        // A hero has before him whom he strikes.
        bool isRight = one.Type == UnitType.Hero ? !one.FaceRight : one.Entity.Index < other.Entity.Index;
        if (apart < Same) way += isRight ? first : -first;
        way = Vector2.Normalize(way) * (room - apart) * new Vector2(1, Depth);
        float share = IsOwn(one) ? 0 : one.Type == other.Type ? .5f : one.Type == UnitType.Hero ? 0 : 1;
        (places[i], places[k]) = (places[i] + way * share, places[k] - way * (1 - share));
    }
}
