/*
 * Fails with the faults that PassiveCases.FindIdle yields for the loaded content, one per line.
 */
using Velmora.Tools;

namespace Velmora.Sim.Tests;

public sealed class PassiveCaseTests
{
    [Fact]
    public void Every_passive_does_what_its_text_says()
    {
        var faults = PassiveCases.FindIdle(Content.Load()).ToArray();
        Assert.True(faults.Length == 0, string.Join('\n', faults));
    }
}
