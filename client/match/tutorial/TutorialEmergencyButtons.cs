using Velmora.Screen.Drawing;

namespace Velmora.Client.Match;

/// <summary>
/// Keeps important buttons usable during all lessons: healing, recall, and the settings, where players can leave the
/// tutorial. While the hero needs healing, that button isn't darkened.
/// </summary>
sealed class TutorialEmergencyButtons(Node heart, Node home, Node settings) : Node
{
    public bool IsNeeded;

    public override Node? HitTest(Vector2 at) =>
        Visible ? heart.HitTest(at) ?? home.HitTest(at) ?? settings.HitTest(at) : null;

    protected override void Draw(Painter painter)
    {
        if (IsNeeded) heart.DrawAll(painter);
    }
}
