namespace Velmora.Sim.Tests;

/// <summary>The game's own data. All tests share it, because matches don't change it.</summary>
static class GameContent
{
    static readonly Lazy<Content> content = new(Content.Load);

    public static Content Content => content.Value;
}
