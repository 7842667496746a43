namespace Velmora.Client.Match;

/// <summary>Something to read on the battle screen, which its button takes away.</summary>
/// <param name="close">the button</param>
sealed class Note(string close) : Component
{
    protected override void OnCreate() => Node.Find<Widget>(close).Clicked += () => Node.Visible = false;
}
