/*
 * Loads the content and fails with one line for each fault that EquipmentCases.FindIdle reports.
 */
using Velmora.Tools;

namespace Velmora.Sim.Tests;

public sealed class EquipmentSkillTests
{
    [Fact]
    public void Every_skill_does_what_its_text_says()
    {
        var faults = EquipmentCases.FindIdle(Content.Load()).ToArray();
        Assert.True(faults.Length == 0, string.Join('\n', faults));
    }
}
