using Velmora.Screen.Drawing;

namespace Velmora.Client.Match;

/// <summary>
/// Keeps important buttons usable during all lessons: healing, recall, and the settings, where players can leave the
/// tutorial. The healing button shines through the dark while the hero needs it.
/// </summary>
sealed class Lifeline(Node heart, Node home, Node settings) : Node
{
    public bool IsNeeded;

    public override Node? Hit(Vector2 at) => Visible ? heart.Hit(at) ?? home.Hit(at) ?? settings.Hit(at) : null;

    protected override void Draw(Painter painter)
    {
        if (IsNeeded) heart.DrawAll(painter);
    }
}
