/*
 * Raises the values of the item's active effects tick by tick until MaxTime has passed.
 */
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Increases damage and stun duration the longer the object flies.</summary>
public partial struct DistanceIncreasesDamageBehavior
{
    /// <summary>
    /// Scales the stored range itself, so a second call would multiply by the level again.
    /// </summary>
    public void Init(ref ItemData item) => DamageRange.MinValue *= item.ItemLevel;

    public void Update(Frame frame, ref ItemData item)
    {
        Timed += frame.DeltaTime;
        if (Timed > MaxTime) return;
        // With MaxTime 2 and ticks of 0.05, each tick adds 1/40, in total about one full MinValue.
        var share = Fp.SafeDiv(frame.DeltaTime, MaxTime);
        foreach (ref var effect in frame.Open(item.Active))
        {
            if (effect.Field == EffectData.STATS) effect.Stats.Value += DamageRange.MinValue * share;
            if (effect.Field == EffectData.STUNNED) effect.Stunned.StunnedTime += StunnedRange.MaxValue * share;
        }
    }
}
