/*
 * Hides the target at start and counts the public field down by the seconds of each update.
 */
using Velmora.Engine;

namespace Velmora.Client.Core;

/// <summary>Shows a node after a delay.</summary>
[PartnerApi]
public sealed class Timer : Component
{
    /// <summary>Remaining seconds.</summary>
    public Fp time;
    public required Node target { get; init; }

    protected override void OnStart() => target.Visible = false;

    protected override void OnUpdate(float seconds)
    {
        // The check precedes the subtraction, so the target appears one update after the count
        // reaches zero, and later updates show it again.
        if (time <= 0) target.Visible = true;
        else time -= (Fp)seconds;
    }
}
