using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>
/// Draws units a little apart that stand on the same spot in the match, so that all are visible. Minions make room for
/// heroes. The local hero stays in place, because its player aims from there.
/// </summary>
public sealed class UnitSpacing : Component
{
    /// <summary>
    /// Minimum distances in ground units between two heroes of normal size, a hero and a minion, and two minions.
    /// </summary>
    const float HeroRoom = 1.7f, MixedRoom = 1.15f, MinionRoom = .9f;

    /// <summary>Rate per second at which units move to their offset.</summary>
    const float CatchUpRate = 12;

    /// <summary>
    /// Extra distance between heroes for each further hero nearby, and the distance within which a hero is nearby, in
    /// ground units.
    /// </summary>
    const float MoreRoom = .2f, Nearby = 5;

    /// <summary>
    /// Factor for distances in depth. They must be larger, because a unit in front covers the face of a unit behind it.
    /// </summary>
    const float Depth = 1.4f;

    /// <summary>
    /// Extra distance behind a hero that has grown, per unit of its size, because a large hero hides units behind it.
    /// </summary>
    const float Behind = 2;

    /// <summary>
    /// Distance in ground units below which two units are moved apart in a fixed direction.
    /// </summary>
    const float TooClose = .3f;
    static readonly Vector2 first = new(.25f, .12f);

    /// <summary>
    /// Share of a unit's last offset with which the next computation begins. Without it, the unit would jump from side
    /// to side when another unit walks past.
    /// </summary>
    const float Memory = .8f;

    /// <summary>
    /// Passes per rendered frame. One isn't enough, because a unit that is moved may overlap a third unit.
    /// </summary>
    const int Rounds = 4;

    /// <summary>Maximum offset of a unit, in ground units.</summary>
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
            int others = unit.Type == UnitType.Hero ? CountHeroesNear(unit) : 0;
            crowd.Add(Math.Max(0, others - 1) * MoreRoom);
        }
    }

    int CountHeroesNear(CharacterEntityView unit)
    {
        int count = 0;
        foreach (var other in units)
        {
            if (other.Type != UnitType.Hero || other == unit || !IsSeen(other)) continue;
            if (Vector2.Distance(unit.MatchPosition, other.MatchPosition) < Nearby) count++;
        }
        return count;
    }

    static bool IsOwn(CharacterEntityView unit) =>
        unit.Type == UnitType.Hero && GameManager.IsLocalPlayer(unit.Entity, true);

    static bool IsSeen(CharacterEntityView unit) => unit is { LookAlpha: > 0, ClipPlayer.Alpha: > 0, HasFallen: false };

    void SeparateUnits(int i, int k)
    {
        var one = units[i];
        var other = units[k];
        bool areHeroes = one.Type == UnitType.Hero && other.Type == UnitType.Hero;
        float size = areHeroes ? one.LookScale / EntityView.HeroScale : 1;
        float otherSize = areHeroes ? other.LookScale / EntityView.HeroScale : 1;
        float room = one.Type == other.Type ? MinionRoom : MixedRoom;
        if (areHeroes) room = HeroRoom * (size + otherSize) / 2 + Math.Min(crowd[i], crowd[k]);
        if (Math.Abs(places[i].X - places[k].X) >= room) return;
        if (!IsSeen(one) || !IsSeen(other)) return;                               // a gap would reveal a hidden unit
        var offset = (places[i] - places[k] + new Vector2(0, Behind * (size - otherSize))) / new Vector2(1, Depth);
        // Heroes are wide, so the area around each is a rounded square instead of a circle.
        float apart = areHeroes ? MathF.Sqrt((offset * offset).Length()) : offset.Length();
        if (apart >= room) return;
        // Moves the units so that a hero faces the other unit, which may be its target.
        bool isRight = one.Type == UnitType.Hero ? !one.FaceRight : one.Entity.Index < other.Entity.Index;
        bool isBehind = offset.X > 0 != isRight && Vector2.Distance(one.MatchPosition, other.MatchPosition) < TooClose;
        if (apart < TooClose || isBehind) offset = isRight ? first : -first;
        offset = Vector2.Normalize(offset) * (isBehind ? room + apart : room - apart) * new Vector2(1, Depth);
        float share = ShareOf(one, other);
        places[i] += offset * share;
        places[k] -= offset * (1 - share);
    }

    /// <summary>
    /// Returns the share of the offset by which the first unit moves. The other unit moves by the rest.
    /// </summary>
    static float ShareOf(CharacterEntityView one, CharacterEntityView other)
    {
        if (IsOwn(one)) return 0;
        if (one.Type == other.Type) return .5f;
        return one.Type == UnitType.Hero ? 0 : 1;
    }
}
