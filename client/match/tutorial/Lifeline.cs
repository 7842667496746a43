using Velmora.Screen.Drawing;

namespace Velmora.Client.Match;

/// <summary>
/// What saves the hero can be pressed whatever is being taught, and who needs it sees it through the dark. So can the settings, from which a
/// way leads out of the lesson.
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
