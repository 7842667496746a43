using Velmora.Screen.Puppets;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// Predicts the sizes in which the effect of a skill object will be drawn, so that its pictures can be prepared.
/// </summary>
static unsafe class EffectSizes
{
    /// <summary>Maximum factor by which a picture can be enlarged without looking blurred.</summary>
    const float MaxEnlargement = 1.2f;

    /// <summary>Scales for a line, which is as long as the distance between two units.</summary>
    public static readonly float[] Line = [.3f, .37f, .45f, .55f, .66f, .8f, 1, 1.2f];

    /// <summary>Returns the scales in which the drawing may be shown.</summary>
    public static IReadOnlyList<float> Predict(Puppet puppet, EntityPrototype prototype)
    {
        var kind = PooledEntityView.KindOf(puppet);
        if (kind == EffectKind.Line) return Line;
        var body = prototype.Find<PhysicsCollider2D>();
        float? factor = LookComponent.CreateFor(puppet).OfType<ScaleWithCollider>().FirstOrDefault()?.Factor;
        if (kind == EffectKind.Area) factor ??= ScaleWithCollider.AreaFactor;
        if (factor is not { } scale || body == null) return [kind is EffectKind.OnUnit or EffectKind.Mark ? .3f : .5f];
        float radius = body->Radius.ToFloat();
        float maxRadius = radius + GetGrowth(prototype);
        var sizes = new List<float> { maxRadius * scale };
        for (; radius < maxRadius; radius *= MaxEnlargement) sizes.Add(radius * scale);
        return sizes;
    }

    /// <summary>Returns by how much the object's radius grows while it exists, in ground units.</summary>
    static float GetGrowth(EntityPrototype prototype)
    {
        var growCollider = prototype.Find<GrowCollider>();
        var item = prototype.Find<ItemData>();
        if (growCollider == null || item == null) return 0;
        foreach (ref var behavior in prototype.Open(item->BehaviorData))
            if (behavior.Field == BehaviorData.TIMEDDESTROY)
                return (growCollider->GrowthRate * behavior.TimedDestroy.Timeout).ToFloat();
        return 0;
    }
}
