using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>Reddens the edge of the screen while the local hero has little health left, or loses it fast.</summary>
public sealed class LowHealthWarning : Component
{
    /// <summary>
    /// Shares of full health. The warning appears if the hero has less than LowHealth, or has lost more than HighLoss
    /// recently.
    /// </summary>
    const float LowHealth = .2f, HighLoss = .25f;

    /// <summary>
    /// Rates per second: how quickly a loss stops counting as recent, the edge changes its opacity, and the edge
    /// pulses.
    /// </summary>
    const float LossDecayRate = .7f, FadeRate = 9, PulseRate = 7;

    Node edge = null!;
    float lastHealth = 1, recentLoss, strength;

    protected override void OnCreate() => edge = Node.Find("danger");

    protected override void OnUpdate(float time)
    {
        var hero = GameManager.GetLocalPlayer();
        if (MatchSimulation.Predicted is not { } frame || !frame.Has<CharacterData>(hero)) return;
        ref readonly var unit = ref frame.Get<CharacterData>(hero);
        ref readonly var health = ref unit.BaseStats.Health;
        float healthShare = unit.IsDead ? 0 : Fp.SafeDiv(health.Value, health.MaxValue).ToFloat();
        recentLoss = recentLoss * MathF.Exp(-time * LossDecayRate) + Math.Max(0, lastHealth - healthShare);
        if (EntityViews.Instance is { HasJumped: true }) recentLoss = 0;
        lastHealth = healthShare;
        bool isFighting = !unit.IsDead && frame.Global.Status == GamePlayStatus.Game;
        float danger = isFighting ? GetDanger(healthShare) : 0;
        strength += (danger - strength) * Math.Min(1, time * FadeRate);
        edge.Visible = strength > .02f;
        edge.Alpha = strength * (.85f + .15f * MathF.Sin((float)App.Time * PulseRate));
    }

    /// <summary>Returns how strongly to warn, from 0 to 1.</summary>
    /// <param name="healthShare">share of full health that the hero still has</param>
    float GetDanger(float healthShare) =>
        healthShare < LowHealth ? 1 - healthShare / LowHealth * .4f
            : Math.Clamp((recentLoss - HighLoss) / HighLoss, 0, 1) * .8f;
}
