using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>
/// Mice don't push each other: in the match two often stand in the very same spot. So that both are seen, each is shown a
/// little aside of the others.
/// </summary>
public sealed class MinionSpacing : Component
{
    /// <summary>Units between two mice, and how quickly they make room.</summary>
    const float Room = .9f, Haste = 6;

    /// <summary>Who came first steps this way: in one spot there is no other direction.</summary>
    static readonly Vector2 first = new(.25f, .12f);

    readonly List<CharacterEntityView> mice = [];
    readonly List<Vector2> ways = [];

    protected override void OnUpdate(float time)
    {
        Gather();
        for (int i = 0; i < mice.Count; i++)
            for (int k = i + 1; k < mice.Count; k++) Part(i, k);
        for (int i = 0; i < mice.Count; i++) mice[i].Aside += (ways[i] - mice[i].Aside) * Math.Min(1, time * Haste);
    }

    void Gather()
    {
        mice.Clear();
        ways.Clear();
        if (EntityViews.Instance is not { } views) return;
        for (int i = 0; i < views.Count; i++)
            if (views[i] is CharacterEntityView { Type: UnitType.Minion } mouse)
            {
                mice.Add(mouse);
                ways.Add(default);
            }
    }

    void Part(int i, int k)
    {
        var way = mice[i].Spot - mice[k].Spot;
        float apart = way.Length();
        if (apart >= Room) return;
        way = Vector2.Normalize(way + (mice[i].Entity.Index < mice[k].Entity.Index ? first : -first)) * ((Room - apart) / 2);
        (ways[i], ways[k]) = (ways[i] + way, ways[k] - way);
    }
}
