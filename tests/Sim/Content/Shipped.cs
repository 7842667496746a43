namespace Velmora.Sim.Tests;

/// <summary>The game's data as they are. They are read once for all tests: no match changes them.</summary>
static class Shipped
{
    static readonly Lazy<Content> content = new(Content.Load);

    public static Content Content => content.Value;
}
