namespace Velmora.Client.Match;

/// <summary>Something to read on the battle screen, which its button takes away.</summary>
/// <param name="close">the button</param>
sealed class Poster(string close) : Component
{
    protected override void OnCreate()
    {
        var button = Node.Find<Widget>(close);
        button.Clicked += () => Node.Visible = false;
        button.Attach(new WayOut());
    }
}
