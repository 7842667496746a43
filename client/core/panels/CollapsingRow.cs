namespace Velmora.Client.Core;

/// <summary>Closes the gap when one of several buttons in a line is hidden.</summary>
/// <param name="step">distance from one button to the next</param>
/// <param name="buttons">the buttons in order; two of them may have the same position</param>
public sealed class CollapsingRow(Vector2 step, params Node[] buttons) : Component
{
    readonly int[] places = [.. buttons.Select(button =>
        (int)MathF.Round(Vector2.Dot(button.Position - buttons[0].Position, step) / step.LengthSquared()))];

    protected override void OnUpdate(float time)
    {
        int nextPlace = 0;
        for (int i = 0; i < buttons.Length; i++)
        {
            if (!buttons[i].Visible) continue;
            if (places[i] != nextPlace)
            {
                // An animation may be moving all buttons, so move them relative to their current positions.
                buttons[i].Position += step * (nextPlace - places[i]);
                places[i] = nextPlace;
            }
            nextPlace++;
        }
    }
}
