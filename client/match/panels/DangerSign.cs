using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>The edge of the screen reddens while the own hero has little life left, or loses it fast.</summary>
public sealed class DangerSign : Component
{
    /// <summary>Below this part of a life it begins; so much lost within a breath is as grave.</summary>
    const float Low = .2f, Loss = .25f;

    /// <summary>How quickly a loss is forgotten, the edge follows, and beats.</summary>
    const float Forget = .7f, Haste = 9, Beat = 7;

    Node edge = null!;
    float before = 1, lost, strength;

    protected override void OnCreate() => edge = Node.Find("danger");

    protected override void OnUpdate(float time)
    {
        var hero = GameManager.GetLocalPlayer();
        if (MatchSimulation.Predicted is not { } frame || !frame.Has<CharacterData>(hero)) return;
        ref readonly var unit = ref frame.Get<CharacterData>(hero);
        float left = unit.IsDead ? 0 : Fp.SafeDiv(unit.BaseStats.Health.Value, unit.BaseStats.Health.MaxValue).ToFloat();
        lost = EntityViews.Instance is { HasJumped: true } ? 0 : lost * MathF.Exp(-time * Forget) + Math.Max(0, before - left);
        before = left;
        float danger = unit.IsDead || frame.Global.Status != GamePlayStatus.Game ? 0
            : left < Low ? 1 - left / Low * .4f : Math.Clamp((lost - Loss) / Loss, 0, 1) * .8f;
        strength += (danger - strength) * Math.Min(1, time * Haste);
        edge.Visible = strength > .02f;
        edge.Alpha = strength * (.85f + .15f * MathF.Sin((float)App.Time * Beat));
    }
}
