using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>
/// Draws units that stand on the same spot a little apart, so that all are visible. Minions make room for heroes. The
/// local hero isn't moved, because the player aims from its position.
/// </summary>
public sealed class UnitSpacing : Component
{
    /// <summary>
    /// Minimum distances in ground units between two heroes of normal size, a hero and a minion, and two minions.
    /// </summary>
    const float HeroDistance = 1.7f, MixedDistance = 1.15f, MinionDistance = .9f;

    /// <summary>Rate per second at which units move to their offset.</summary>
    const float CatchUpRate = 12;

    /// <summary>
    /// Extra distance between heroes for each further hero nearby, and the distance within which a hero is nearby, in
    /// ground units.
    /// </summary>
    const float CrowdDistance = .2f, NearbyDistance = 5;

    /// <summary>
    /// Factor for distances in depth. They must be larger, because a unit in front covers the face of a unit behind it.
    /// </summary>
    const float DepthFactor = 1.4f;

    /// <summary>
    /// Extra distance behind a hero that has grown, per unit of its size, because a large hero hides units behind it.
    /// </summary>
    const float DistanceBehindGrownHero = 2;

    /// <summary>
    /// Distance in ground units below which two units are moved apart in a fixed direction.
    /// </summary>
    const float SameSpotDistance = .3f;
    static readonly Vector2 defaultDirection = new(.25f, .12f);

    /// <summary>
    /// Share of a unit's last offset with which the next computation begins. If it began with no offset, the unit would
    /// jump from side to side when another unit walks past.
    /// </summary>
    const float KeptOffsetShare = .8f;

    /// <summary>
    /// Passes per rendered frame. One pass isn't enough, because a unit that has been moved may overlap a third unit.
    /// </summary>
    const int Passes = 4;

    /// <summary>Maximum offset of a unit, in ground units.</summary>
    const float MaxOffset = 2.5f;

    readonly List<CharacterEntityView> units = [];
    readonly List<Vector2> displayPositions = [];
    readonly List<float> crowdDistances = [];

    protected override void OnUpdate(float time)
    {
        CollectUnits();
        for (int round = 0; round < Passes; round++)
            for (int i = 0; i < units.Count; i++)
                for (int k = i + 1; k < units.Count; k++) SeparateUnits(i, k);
        for (int i = 0; i < units.Count; i++)
        {
            var offset = displayPositions[i] - units[i].MatchPosition;
            if (offset.Length() > MaxOffset) offset *= MaxOffset / offset.Length();
            if (units[i].EndPosition is { } endPosition) units[i].DisplayOffset = endPosition - units[i].MatchPosition;
            else units[i].DisplayOffset += (offset - units[i].DisplayOffset) * Math.Min(1, time * CatchUpRate);
        }
    }

    /// <summary>
    /// Collects all heroes and minions. The local hero comes first, because <see cref="GetMoveShare"/> only looks for
    /// it in the first place.
    /// </summary>
    void CollectUnits()
    {
        units.Clear();
        displayPositions.Clear();
        if (EntityViews.Instance is not { } views) return;
        for (int i = 0; i < views.Count; i++)
            if (views[i] is CharacterEntityView { Type: UnitType.Minion or UnitType.Hero } unit)
                units.Insert(IsLocalHero(unit) ? 0 : units.Count, unit);
        crowdDistances.Clear();
        foreach (var unit in units)
        {
            displayPositions.Add(unit.MatchPosition + unit.DisplayOffset * KeptOffsetShare);
            int nearbyHeroCount = unit.Type == UnitType.Hero ? CountHeroesNear(unit) : 0;
            crowdDistances.Add(Math.Max(0, nearbyHeroCount - 1) * CrowdDistance);
        }
    }

    int CountHeroesNear(CharacterEntityView unit)
    {
        int count = 0;
        foreach (var other in units)
        {
            if (other.Type != UnitType.Hero || other == unit || !IsVisible(other)) continue;
            if (Vector2.Distance(unit.MatchPosition, other.MatchPosition) < NearbyDistance) count++;
        }
        return count;
    }

    static bool IsLocalHero(CharacterEntityView unit) =>
        unit.Type == UnitType.Hero && GameManager.IsLocalPlayer(unit.Entity, true);

    static bool IsVisible(CharacterEntityView unit) =>
        unit is { LookAlpha: > 0, ClipPlayer.Alpha: > 0, HasFallen: false };

    void SeparateUnits(int i, int k)
    {
        var unit = units[i];
        var other = units[k];
        bool areHeroes = unit.Type == UnitType.Hero && other.Type == UnitType.Hero;
        float size = areHeroes ? unit.LookScale / EntityView.HeroScale : 1;
        float otherSize = areHeroes ? other.LookScale / EntityView.HeroScale : 1;
        float minDistance = unit.Type == other.Type ? MinionDistance : MixedDistance;
        if (areHeroes)
            minDistance = HeroDistance * (size + otherSize) / 2 + Math.Min(crowdDistances[i], crowdDistances[k]);
        if (Math.Abs(displayPositions[i].X - displayPositions[k].X) >= minDistance) return;
        if (!IsVisible(unit) || !IsVisible(other))
            return;                               // otherwise, a gap would reveal the hidden unit
        var offset = (displayPositions[i] - displayPositions[k]
            + new Vector2(0, DistanceBehindGrownHero * (size - otherSize))) / new Vector2(1, DepthFactor);
        // Heroes are wide, so the area around each is a rounded square instead of a circle.
        float distance = areHeroes ? MathF.Sqrt((offset * offset).Length()) : offset.Length();
        if (distance >= minDistance) return;
        // Moves the units so that a hero faces the other unit, which may be its target.
        bool isRight = unit.Type == UnitType.Hero ? !unit.FaceRight : unit.Entity.Index < other.Entity.Index;
        bool isOnWrongSide = offset.X > 0 != isRight
            && Vector2.Distance(unit.MatchPosition, other.MatchPosition) < SameSpotDistance;
        var direction = offset;
        if (distance < SameSpotDistance || isOnWrongSide) direction = isRight ? defaultDirection : -defaultDirection;
        // Units on the wrong sides must pass each other first.
        float missingDistance = isOnWrongSide ? minDistance + distance : minDistance - distance;
        var movement = Vector2.Normalize(direction) * missingDistance * new Vector2(1, DepthFactor);
        float share = GetMoveShare(unit, other);
        displayPositions[i] += movement * share;
        displayPositions[k] -= movement * (1 - share);
    }

    /// <summary>
    /// Returns the share of the offset by which the first unit moves. The other unit moves by the rest.
    /// </summary>
    static float GetMoveShare(CharacterEntityView unit, CharacterEntityView other)
    {
        if (IsLocalHero(unit)) return 0;
        if (unit.Type == other.Type) return .5f;
        return unit.Type == UnitType.Hero ? 0 : 1;
    }
}
