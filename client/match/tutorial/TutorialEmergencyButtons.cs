using Velmora.Screen.Drawing;

namespace Velmora.Client.Match;

/// <summary>
/// Keeps important buttons usable during all lessons: healing, recall, and the settings, where players can leave the
/// tutorial. While the hero needs healing, the button for healing isn't darkened.
/// </summary>
sealed class TutorialEmergencyButtons(Node healButton, Node recallButton, Node settingsButton) : Node
{
    public bool IsHealingNeeded;

    public override Node? HitTest(Vector2 position) =>
        Visible ? healButton.HitTest(position) ?? recallButton.HitTest(position) ?? settingsButton.HitTest(position)
            : null;

    protected override void Draw(Painter painter)
    {
        if (IsHealingNeeded) healButton.DrawAll(painter);
    }
}
