using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>
/// Draws units that stand in the same spot a little apart, so that all are visible. The match itself lets units
/// overlap. Minions make room for heroes. The local hero stays in place, because its player aims from there.
/// </summary>
public sealed class UnitSpacing : Component
{
    /// <summary>
    /// Minimum distances in ground units: two heroes of normal size, a hero and a minion, two minions.
    /// CatchUpRate is the share of an offset that is applied per second.
    /// </summary>
    const float HeroRoom = 1.7f, MixedRoom = 1.15f, MinionRoom = .9f, CatchUpRate = 12;

    /// <summary>
    /// Extra distance for each hero after the second within Nearby units, so that players can tell heroes in a crowd
    /// apart.
    /// </summary>
    const float MoreRoom = .2f, Nearby = 5;

    /// <summary>
    /// Factor for distances in depth: seen from above, a unit in front would still cover the face of the one behind.
    /// </summary>
    const float Depth = 1.4f;

    /// <summary>
    /// Extra distance behind a hero that has grown, per unit of its size: it hides more behind it than in front.
    /// </summary>
    const float Behind = 2;

    /// <summary>
    /// Between two units closer than this there is no clear direction, so they part along a fixed one.
    /// </summary>
    const float TooClose = .3f;
    static readonly Vector2 first = new(.25f, .12f);

    /// <summary>
    /// Share of its last offset from which a unit starts. Computed anew, the offset would flip from side to side when
    /// another unit walks past.
    /// </summary>
    const float Memory = .8f;

    /// <summary>
    /// Passes per rendered frame, because a unit that makes room may stand in another's way, and the largest offset in
    /// ground units.
    /// </summary>
    const int Rounds = 4;
    const float MaxOffset = 2.5f;

    readonly List<CharacterEntityView> units = [];
    readonly List<Vector2> places = [];
    readonly List<float> crowd = [];

    protected override void OnUpdate(float time)
    {
        Gather();
        for (int round = 0; round < Rounds; round++)
            for (int i = 0; i < units.Count; i++)
                for (int k = i + 1; k < units.Count; k++) SeparateUnits(i, k);
        for (int i = 0; i < units.Count; i++)
        {
            var aside = places[i] - units[i].MatchPosition;
            if (aside.Length() > MaxOffset) aside *= MaxOffset / aside.Length();
            if (units[i].Post is { } post) units[i].DisplayOffset = post - units[i].MatchPosition;
            else units[i].DisplayOffset += (aside - units[i].DisplayOffset) * Math.Min(1, time * CatchUpRate);
        }
    }

    /// <summary>Collects all heroes and minions, the local hero first.</summary>
    void Gather()
    {
        units.Clear();
        places.Clear();
        if (EntityViews.Instance is not { } views) return;
        for (int i = 0; i < views.Count; i++)
            if (views[i] is CharacterEntityView { Type: UnitType.Minion or UnitType.Hero } unit)
                units.Insert(IsOwn(unit) ? 0 : units.Count, unit);
        crowd.Clear();
        foreach (var unit in units)
        {
            places.Add(unit.MatchPosition + unit.DisplayOffset * Memory);
            int others = 0;
            if (unit.Type == UnitType.Hero)
                foreach (var other in units)
                    if (other.Type == UnitType.Hero && other != unit && IsSeen(other)
                        && Vector2.Distance(unit.MatchPosition, other.MatchPosition) < Nearby)
                        others++;
            crowd.Add(Math.Max(0, others - 1) * MoreRoom);
        }
    }

    static bool IsOwn(CharacterEntityView unit) =>
        unit.Type == UnitType.Hero && GameManager.IsLocalPlayer(unit.Entity, true);

    static bool IsSeen(CharacterEntityView unit) => unit is { LookAlpha: > 0, ClipPlayer.Alpha: > 0, HasFallen: false };

    void SeparateUnits(int i, int k)
    {
        var (one, other) = (units[i], units[k]);
        bool areHeroes = one.Type == UnitType.Hero && other.Type == UnitType.Hero;
        var (size, otherSize) = areHeroes ? (one.LookScale / EntityView.HeroScale,
            other.LookScale / EntityView.HeroScale) : (1, 1);
        float room = areHeroes ? HeroRoom * (size + otherSize) / 2 + Math.Min(crowd[i], crowd[k])
            : one.Type == other.Type ? MinionRoom : MixedRoom;
        if (Math.Abs(places[i].X - places[k].X) >= room) return;
        if (!IsSeen(one) || !IsSeen(other)) return;                               // a gap would give away a hidden unit
        var offset = (places[i] - places[k] + new Vector2(0, Behind * (size - otherSize))) / new Vector2(1, Depth);
        // Heroes are wide, so each has a rounded square to itself.
        float apart = areHeroes ? MathF.Sqrt((offset * offset).Length()) : offset.Length();
        if (apart >= room) return;
        // The target stays in front of the hero, even if the hero turns to attack it.
        bool isRight = one.Type == UnitType.Hero ? !one.FaceRight : one.Entity.Index < other.Entity.Index;
        bool isBehind = offset.X > 0 != isRight && Vector2.Distance(one.MatchPosition, other.MatchPosition) < TooClose;
        if (apart < TooClose || isBehind) offset = isRight ? first : -first;
        offset = Vector2.Normalize(offset) * (isBehind ? room + apart : room - apart) * new Vector2(1, Depth);
        float share = IsOwn(one) ? 0 : one.Type == other.Type ? .5f : one.Type == UnitType.Hero ? 0 : 1;
        (places[i], places[k]) = (places[i] + offset * share, places[k] - offset * (1 - share));
    }
}
