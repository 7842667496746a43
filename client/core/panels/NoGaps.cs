namespace Velmora.Client.Core;

/// <summary>Buttons in a line. When one of them goes, those behind it close up.</summary>
/// <param name="step">from one place to the next</param>
/// <param name="buttons">in their order; two of them may share a place</param>
public sealed class NoGaps(Vector2 step, params Node[] buttons) : Component
{
    readonly int[] places = [.. buttons.Select(button => (int)MathF.Round(Vector2.Dot(button.At - buttons[0].At, step) / step.LengthSquared()))];

    protected override void OnUpdate(float time)
    {
        int next = 0;
        for (int i = 0; i < buttons.Length; i++)
        {
            if (!buttons[i].Visible) continue;
            if (places[i] != next)
            {
                // Motion may have the whole line elsewhere at this moment, so it goes by steps.
                buttons[i].At += step * (next - places[i]);
                places[i] = next;
            }
            next++;
        }
    }
}
